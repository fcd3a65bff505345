// The copy handlers and their directories as entities: children, queue, reflection and log.

#include "Stp/StpCopy.h"
#include "tests/Outcome.h"
#include "tests/Records.h"
#include "tests/Reflection.h"

namespace {

using namespace test;
using Mox::Entity;
using Handler = Stp::StpConfigCopyHandler;
using Directory = Stp::StpConfigCopyHandlerDir;

TEST(CopyHandler, HasTheNumbersAndFlagsThatOthersRelyOn) {
  // One piece of text for each row, in the order of the table: number, name, both flag words in
  // hexadecimal, then the introspection flags. A row that is added, moved or renumbered therefore
  // changes the text.
  auto const rows = [](Mox::TypeTable const& table) {
    std::string text;
    for (Mox::MoxAttr const& row : table.attributes) {
      text += Mox::format("%d %s %x %x %u; ", row.id, row.name, row.flags(table).word0,
                          row.flags(table).word1, row.introspectionFlags())
                  .data();
    }
    return text;
  };
  // All three handler types have to give the same rows, so a number means the same whichever
  // handler it is used on. The directory below uses 258 for something else, its copyHandler.
  for (auto const* table : {&Handler::moxTable, &Stp::StpiConfigCopyHandler::moxTable,
                            &Stp::MstiConfigCopyHandler::moxTable}) {
    EXPECT_EQ(rows(*table),
              "258 handleEntity 22001 400 8; 514 filteredAttribute 8222143 11000400 2; "
              "515 initialize 20001 400 8; ");
    EXPECT_EQ(table->find("handleEntity"), &table->attributes.front());
    EXPECT_EQ(table->find("fwkKey"), nullptr);
  }
  EXPECT_EQ(rows(Directory::moxTable), "258 copyHandler 8220143 11000400 2; ");
  std::string names;
  // The rows above do not list these six numbers, yet nameOf finds them through the table of the
  // handler type.
  for (int id = 386; id <= 391; ++id) names += Handler::moxTable.nameOf(id) + std::string(" ");
  EXPECT_EQ(names,
            "sessionStatus copied handlerTable externalDest postAttributeCopyMetadata "
            "postAttributeCopy ");
}

TEST(CopyHandler, AllItsSettersCanBeOverriddenButThatOfTheMetadata) {
  struct Derived : Handler {
    void externalDestIs(Ptr<Entity> const&) override { asked += "externalDest "; }
    // This hides the function of the base and does not override it, so a call through Handler&
    // does not get here.
    void postAttributeCopyMetadataIs(PostAttributeCopyMetadata) { asked += "metadata "; }
    std::string asked;
  };
  auto const derived = make<Derived>();
  // The calls must go through the base type. On `derived` itself the hiding function would be
  // chosen too, and the test would prove nothing.
  Handler& handler = *derived;
  handler.externalDestIs(nullptr);
  handler.postAttributeCopyMetadataIs(Handler::PostAttributeCopyMetadata(1));
  EXPECT_EQ(derived->asked, "externalDest ");
  EXPECT_EQ(Handler::moxTable.find(390)->flags(Handler::moxTable).word0, 0x220143u);
}

TEST(CopyHandler, IsMadeWithoutAName) {
  auto const make = [](Mox::GenericIf::List const& arguments) {
    return outcome(
        [&] { return Handler::_fwkType()->genericIf(list(arguments).get(), true)->strRep(); });
  };
  EXPECT_EQ(make({}), "Entity('')");
  // Arguments are refused and not ignored, even one that would do as a name.
  EXPECT_EQ(make({Mox::Name::_fwkType()->genericIf("'x'", true)}),
            "Mox::UnknownArgException: StpConfigCopyHandler");
  EXPECT_THROW(Handler::_fwkType()->newEntity("x"), Mox::TypeException);
}

struct Watch : Directory::Notifiee {
  void onCopyHandler() override {
    // The same callback serves both events, so the reactor has to look whether a child is there
    // now.
    heard += notifier()->copyHandler() ? "came " : "went ";
    // Removing the child calls onCopyHandler again from within this call, hence "came went " for
    // one copyHandlerIs. The inner call removes once more, but by then there is no child and
    // nothing further is announced.
    if (removes) notifier()->copyHandlerDel();
  }
  std::string heard;
  bool removes = false;
};

struct FilterRemover : Handler::Notifiee {
  void onFilteredAttribute() override { notifier()->filteredAttributeDel(); }
};

TEST(CopyHandler, AChildIsAnnouncedWhenItComesAndGoes) {
  auto directory = Stp::stpConfigCopyHandlerDirFactory("dir");
  auto const watch = Mox::watch<Watch>(directory);
  // The reactor must not keep the directory alive, since dropping the last Ptr to it is meant to
  // end it further down.
  watch->isWeakReferenceIs(true);
  // newCopyHandler sets the parent and the attribute number but does not make the handler the
  // directory's child: copyHandler() stays null and no reactor is told.
  auto const loose = directory->newCopyHandler();
  EXPECT_EQ(loose->parent(), Ptr<Entity>(directory));
  EXPECT_EQ(loose->parentAttrId(), 258);
  EXPECT_EQ(directory->copyHandler(), nullptr);
  EXPECT_EQ(watch->heard, "");

  watch->removes = true;
  // The reactor removes the child before copyHandlerIs returns. The caller still gets the handler,
  // but without a parent.
  EXPECT_EQ(directory->copyHandlerIs()->parent(), nullptr);
  EXPECT_EQ(std::exchange(watch->heard, ""), "came went ");
  auto const remover = Mox::watch<FilterRemover>(loose);
  // Here too the reactor removes the child during the call, but filteredAttributeIs ends in an
  // exception and does not return the removed filter.
  EXPECT_EQ(outcome([&] { return loose->filteredAttributeIs()->name(); }),
            "Mox::RangeException: null ValidPtr");

  watch->removes = false;
  auto const handler = directory->copyHandlerIs();
  // The end of the directory counts as the going of its child and is announced. The handler itself
  // lives on because the test holds it, and its parent becomes null.
  directory = nullptr;
  EXPECT_EQ(watch->heard, "came went ");
  EXPECT_EQ(handler->parent(), nullptr);
}

TEST(CopyHandler, ItsFilterIsAnnouncedOnceAndAtItsEndWhateverReactorsRaise) {
  struct Thrower : Handler::Notifiee {
    void onFilteredAttribute() override { throw 7; }
    void onNotificationException(Mox::AttributeId id) override { raised.push_back(id); }
    std::vector<int> raised;
  };
  auto handler = Stp::stpConfigCopyHandlerFactory();
  // There are two reactors so that what one raises could keep the other from hearing. Each must
  // have its own exception handed back through onNotificationException.
  Ptr<Thrower> const reactors[] = {Mox::watch<Thrower>(handler), Mox::watch<Thrower>(handler)};
  for (auto const& reactor : reactors) reactor->isWeakReferenceIs(true);
  handler->initialize();
  // The second call finds the filter in place and announces nothing, so 514 has been raised once.
  handler->initialize();
  EXPECT_EQ(reactors[1]->raised, std::vector{514});
  auto const filter = handler->filteredAttribute();
  EXPECT_EQ(filter->attributeName().members(), 3u);
  // The end of the handler announces the filter a second time. The reactors are weak, or they
  // would keep the handler alive here.
  handler = nullptr;
  for (auto const& reactor : reactors) EXPECT_EQ(reactor->raised, (std::vector{514, 514}));
  EXPECT_EQ(filter->parent(), nullptr);
}

TEST(CopyHandler, TheTextOfAReferenceLeadsThroughSingleChildren) {
  auto const top = make<Mox::Dir>("top");
  auto const directory = Stp::stpConfigCopyHandlerDirFactory("dir");
  top->entityIs(directory);
  auto const handler = directory->copyHandlerIs();
  // A single child appears under the name of its attribute and not its own: the entity called "c"
  // is written as 'copied'. A member of the queue takes two steps, the attribute and its number,
  // here 0 as the first in an empty queue.
  std::pair<Ptr<Entity>, char const*> const cases[] = {
      {handler->filteredAttributeIs(), "Entity('top', 'dir', 'copyHandler', 'filteredAttribute')"},
      {handler->copiedIs("c"), "Entity('top', 'dir', 'copyHandler', 'copied')"},
      {handler->postAttributeCopyEnq(nullptr, nullptr, "", ""),
       "Entity('top', 'dir', 'copyHandler', 'postAttributeCopy', '0')"},
  };
  for (auto const& [entity, text] : cases) {
    EXPECT_EQ(Mox::valueToStrepOfRawPtr(entity.get()), text);
    EXPECT_EQ(Mox::strepToValue<Ptr<Entity>>(text), entity);
  }
  // This handler has the directory as its parent but is not listed there, so its text leads back
  // to nothing.
  Mox::String8 const loose = Mox::valueToStrepOfRawPtr(directory->newCopyHandler().get());
  Mox::String8 const junk = "Entity('top', 'dir', 'copyHandler', 'postAttributeCopy', '0x')";
  for (Mox::String8 const& text : {loose, junk}) {
    EXPECT_THROW(Mox::strepToValue<Ptr<Entity>>(text), Mox::RangeException) << text;
  }
}

TEST(CopyHandler, ItsQueueGoesByNumber) {
  auto const handler = Stp::stpConfigCopyHandlerFactory();
  EXPECT_EQ(handler->postAttributeCopyDeq(), nullptr);
  // Added as 4 and then 3, they are taken out as 3 and then 4: the number decides and not the time
  // of arrival.
  for (std::uint32_t const index : {4, 3}) {
    handler->postAttributeCopyIs(index, nullptr, nullptr, "", "");
  }
  EXPECT_THROW(handler->postAttributeCopyIs(3, handler, nullptr, "", ""), Mox::NameInUseException);
  // The next number is one above the highest present, so 5 after 3 and 4.
  EXPECT_EQ(handler->postAttributeCopyEnq(handler, nullptr, "p", "a")->index(), 5u);
  for (std::uint32_t const index : {3, 4, 5}) {
    EXPECT_EQ(handler->postAttributeCopyDeq()->index(), index);
  }
  // There is no number above this one. The queue raises and does not wrap round to 0.
  handler->postAttributeCopyIs(UINT32_MAX, nullptr, nullptr, "", "");
  EXPECT_THROW(handler->postAttributeCopyEnq(nullptr, nullptr, "", ""), Mox::RangeException);
}

TEST(CopyHandler, ReflectionKeepsTheMetadataToItself) {
  // A reactor of another handler's type hears all of the base that they share.
  struct Sibling : Stp::MstiConfigCopyHandler::Notifiee {
    void onPostAttributeCopyMetadata() override { ++heard; }
    // The filter has the number 514 in both handler types, yet it belongs to each type itself, so
    // a reactor of the other type must not hear of it.
    void onFilteredAttribute() override { ADD_FAILURE(); }
    int heard = 0;
  };
  for (bool const isHeldBack : {false, true}) {
    auto const handler = Stp::stpConfigCopyHandlerFactory();
    auto const sibling = Mox::watch<Sibling>(handler);
    Ptr<Mox::GenericIfEntity> const wrapper(Mox::MoxType::genericIf(Ptr<Entity>(handler), true));
    auto const client = make<Reports>();
    wrapper->clientIs(client);
    wrapper->isHeldBackIs(isHeldBack);
    // Three changes follow: 387, 390 and 514. The metadata, 390, has to be missing from the
    // reports in both runs.
    handler->copiedIs("c");
    handler->postAttributeCopyMetadataIs(Handler::PostAttributeCopyMetadata(1));
    handler->initialize();
    wrapper->isHeldBackIs(false);
    // Of several changes that were held back, all that may have changed is reported.
    EXPECT_EQ(client->heard, isHeldBack ? "386, 387, 388, 389, 514, " : "387, 514, ");
    // An ordinary reactor does hear of the metadata, and once in either run, as holding back
    // concerns the wrapper alone.
    EXPECT_EQ(sibling->heard, 1);
  }
}

class HandlerLog : public LogTest {
 protected:
  HandlerLog() { published->entityIs(directory); }

  // Looked up afresh at each call, because the replica's handler can be removed or replaced. It is
  // null while the directory has none.
  Ptr<Handler> copy() const { return replicaOf<Directory>("dir")->copyHandler(); }
  /// The payloads of the records with that number, which reach the replica.
  std::vector<Bytes> sent(Mox::AttributeId attribute) {
    // The bytes are carried over as well as examined, so each call covers what was written since
    // the last one. Sync before a change, or older records are counted with it.
    Bytes const bytes = carry(*publisher, *replica);
    std::vector<Bytes> found;
    for (Record const& record : recordsOf(bytes)) {
      if (record.attribute == attribute) found.push_back(record.payload);
    }
    return found;
  }

  // The order of these two matters: the handler is made from the directory. Both exist before the
  // body of the constructor publishes them.
  Ptr<Directory> const directory = Stp::stpConfigCopyHandlerDirFactory("dir");
  Ptr<Handler> const handler = directory->copyHandlerIs();
};

TEST_F(HandlerLog, RecordsCarryNoNameWhereThereIsNone) {
  connect();
  sync();
  auto const filter = handler->filteredAttributeIs();
  // A child without a name is announced by its id alone, 8 bytes. The copied child below has its
  // name in front of the id.
  EXPECT_EQ(sent(514), std::vector<Bytes>{number(id(*filter), 8)});
  auto const copied = handler->copiedIs("c");
  EXPECT_EQ(sent(387), std::vector<Bytes>{text("c") + number(id(*copied), 8)});
  auto const member = handler->postAttributeCopyIs(7, copied, nullptr, "p", "a");
  // In order: the number as key, the ids of both targets with 0 for null, the two texts, and last
  // the id of the member itself.
  EXPECT_EQ(sent(391), std::vector<Bytes>{number(7, 4) + number(id(*copied), 8) + number(0, 8) +
                                          text("p") + text("a") + number(id(*member), 8)});
  EXPECT_EQ(copy()->postAttributeCopy(7)->dest(), Ptr<Entity>(copy()->copied()));
  handler->filteredAttributeDel();
  // These bytes are only taken from the publisher, so they must be handed to the replica by hand
  // or it would miss the removal.
  Bytes const removal = written(*publisher);
  replica->receivedIs(removal);
  ASSERT_GE(removal.size(), 26u);
  // The length does not count its own 4 bytes: 8 for the id, 4 for the number and 10 zeros make
  // 22, and 26 with the length.
  EXPECT_EQ(Bytes(removal.begin(), removal.begin() + 26),
            number(22, 4) + number(id(*handler), 8) + number(-514, 4) + Bytes(10));

  // An orphan without a name, as the target of an argument.
  handler->postAttributeCopyEnq(nullptr, Stp::mstiConfigCopyHandlerFactory(), "", "");
  sync();
  // The member has number 8, following the 7 above. Its target was announced along with it and
  // keeps its own type on the replica.
  EXPECT_EQ(copy()->postAttributeCopy(8)->src()->fwkType(), Stp::MstiConfigCopyHandler::_fwkType());
  expectInStep();
}

TEST_F(HandlerLog, OnlyWhatHasKeysIsWrittenAgainByItsNegativeNumber) {
  handler->initialize();
  connect();
  sync();
  auto const adapter = handler->moxNboAttrLogSa(publisher->out());
  std::uint32_t const key = 7;
  // A positive number writes the present state: the filter is there and is announced, the copied
  // child is not and its removal is written, and a null reference is written like any other. Of
  // the negative numbers only that of the queue gives a record. No member 7 exists, so it is a
  // removal.
  std::pair<int, std::vector<int>> const cases[] = {
      {514, {514}}, {387, {-387}}, {389, {389}}, {-391, {-391}}, {-514, {}},
      {-387, {}},   {-389, {}},    {-390, {}},   {515, {}},
  };
  for (auto const& [number, expected] : cases) {
    adapter->doNotification(number, &key);
    std::vector<int> seen;
    for (Record const& record : recordsOf(written(*publisher))) {
      if (record.entity == id(*handler)) seen.push_back(record.attribute);
    }
    EXPECT_EQ(seen, expected) << number;
  }
}

TEST_F(HandlerLog, ARecordThatIsHandedInIsAnsweredWithWhatIsThere) {
  handler->initialize();
  connect();
  sync();
  std::string const before = describe(*published);
  // The two ends write the same id with one bit different, so the handler's own id has to be
  // turned round to look like the peer's.
  Bytes const itself = number(id(*handler) ^ 2, 8);  // as the peer writes it
  // The answer tells the peer what is there: the filter it wanted to remove is announced again,
  // while a child or member it wanted to add is answered with a removal, the negative number.
  struct {
    int number;
    Bytes payload;
    int answer;  // 0 for an error
  } const cases[] = {
      {-514, {}, 514},
      {387, text("c"), -387},
      {389, itself, 389},
      {388, itself, 0},
      {390, number(5, 4), 390},
      {391, number(7, 4) + itself + number(0, 8) + text("p") + text("a"), -391},
  };
  for (auto const& each : cases) {
    SCOPED_TRACE(each.number);
    Mox::NboAttrLog::In in(each.payload);
    auto const handIn = [&] {
      handler->moxNboAttrLogSa(publisher->out())
          ->handleAttrDeserialization(each.number, {}, static_cast<unsigned>(in.unread()), &in);
    };
    if (each.answer) {
      handIn();
      EXPECT_EQ(sent(each.answer).size(), 1u);
    } else {
      // A reference to an entity of the wrong type raises and is not answered. Its payload is
      // still read to the end, as the check below shows for every case.
      EXPECT_THROW(handIn(), Mox::AttrLogEntityException);
      EXPECT_EQ(written(*publisher), Bytes());
    }
    EXPECT_EQ(in.unread(), 0u);
    EXPECT_EQ(describe(*published), before);
  }
}

TEST_F(HandlerLog, AWrappedRecordMakesOrRemovesASingleChild) {
  connect();
  sync();
  auto const wrapped = [&](int child, Bytes const& rest) {
    Bytes const list = number(7, 4) + number(child, 4) + number(6, 4);
    replica->receivedIs(record(id(*handler), 144, number(16, 2) + number(0, 2) + list + rest));
  };
  wrapped(387, number(0, 4) + text("c") + number(4003, 8));
  ASSERT_TRUE(copy()->copied());
  EXPECT_EQ(copy()->copied()->name(), "c");
  wrapped(-387, {});
  EXPECT_FALSE(copy()->copied());
  // Both wrapped records must have been accepted.
  EXPECT_EQ(replica->counters().refused, 0u);
}

TEST_F(HandlerLog, ATypeObjectAttachesTheChildAgain) {
  connect();
  sync();
  // Without its adapter the handler writes nothing to this log, so the filter that initialize
  // makes does not reach the replica even after a sync.
  handler->moxNboAttrLogSaDel(publisher->out());
  handler->initialize();
  sync();
  EXPECT_NE(describe(*published), describe(*replicas));
  Mox::MoxType const& type = *Directory::_fwkType();
  // Attaching through the type object makes up for what was missed, and the filter arrives now.
  type.childAttrLogIs(type.attr("copyHandler"), handler, publisher->out());
  sync();
  expectInStep();
}

TEST_F(HandlerLog, AChildThatWasMadeAgainIsNewOnTheReplica) {
  handler->initialize();
  connect({.room = 1});
  sync();
  // Holding the old filter keeps its address in use, so the comparison below cannot mistake a new
  // entity for it.
  auto const old = copy()->filteredAttribute();
  // With the log full, the removal and the new filter are both owed. The replica must not take the
  // new one for the one it has.
  handler->copiedIs("fills the log");
  handler->filteredAttributeDel();
  handler->filteredAttributeIs();
  sync();
  EXPECT_NE(copy()->filteredAttribute(), old);
  expectInStep();

  cut();
  // The removal happens while there is no connection, so the replica can only learn of it from the
  // next one.
  directory->copyHandlerDel();
  connect();
  sync();
  EXPECT_EQ(copy(), nullptr);
}

TEST_F(HandlerLog, AReplicaMayRemoveTheFilterAsItArrives) {
  connect();
  sync();
  // The reactor runs while the replica is still taking in the announcement. Its removal has to
  // travel back and end the publisher's filter as well.
  auto const remover = Mox::watch<FilterRemover>(copy());
  handler->filteredAttributeIs();
  sync();
  EXPECT_EQ(handler->filteredAttribute(), nullptr);
}

TEST_F(HandlerLog, AChildThatGaveWayIsNotLeftAtThePublisherWhileItIsHeld) {
  connect({}, {.room = 1});
  sync();
  auto const held = copy()->filteredAttributeIs();
  copy()->filteredAttributeDel();  // owed: the announcement has filled the log
  handler->filteredAttributeIs();
  handler->filteredAttributeDel();
  // This direction goes first, so the replica reads about the publisher's filter before the
  // publisher has read anything about the replica's.
  deliver(*publisher, *replica);
  sync();
  expectInStep();
}

// The publisher's own child is gone again when the replica's arrives, so it takes that one and
// lists it before it reads the removal.
TEST_F(HandlerLog, AChildThatGaveWayDoesNotComeBackAfterItsRemoval) {
  connect({.room = 1}, {});
  sync();
  auto const held = copy()->filteredAttributeIs();
  // Taken from the log but not handed over yet. Meanwhile the publisher's own filter comes and
  // goes.
  Bytes const announcement = written(*replica);
  copy()->filteredAttributeDel();
  handler->filteredAttributeIs();
  handler->filteredAttributeDel();  // owed: the announcement has filled the log
  publisher->receivedIs(announcement);
  // The publisher's side is emptied completely while the replica's removal has yet to be
  // delivered; the sync then brings it.
  while (deliver(*publisher, *replica)) {
  }
  sync();
  expectInStep();
}

TEST_F(HandlerLog, AMemberWaitsForItsTargetsAndHoldsUpNothing) {
  handler->postAttributeCopyIs(9, nullptr, nullptr, "", "");
  connect();
  sync();
  cut();
  auto const elsewhere = make<Stp::Input::Config>("elsewhere");
  // Removed while cut off, so no removal is sent for it. The replica still has 9 when it connects
  // again.
  handler->postAttributeCopyDel(9);
  // The second one waits for the first, and the third for what a later attribute announces.
  auto const first =
      handler->postAttributeCopyIs(1, nullptr, elsewhere->portConfigIs("Et1"), "", "");
  handler->postAttributeCopyIs(0, first, nullptr, "", "");
  // The filter has number 514 and the queue 391, so this member's target is announced after the
  // queue.
  handler->postAttributeCopyIs(2, handler->filteredAttributeIs(), nullptr, "", "");
  connect();
  sync();
  // Only 2 has arrived. That 0 and 1 are still waiting must not delay the sweep.
  EXPECT_EQ(copy()->postAttributeCopy().members(), 1u) << "the closing marker has swept 9";
  ASSERT_TRUE(copy()->postAttributeCopy(2));

  // Publishing the entity resolves the target of 1, and the arrival of 1 in turn resolves that of
  // 0.
  published->entityIs(elsewhere);
  sync();
  ASSERT_TRUE(copy()->postAttributeCopy(0));
  EXPECT_EQ(copy()->postAttributeCopy(1)->src()->fullName(), "replicas/elsewhere/Et1");
  expectInStep();
}

TEST_F(HandlerLog, AMemberIsSentAgainWhenItsTargetHasEndedMeanwhile) {
  connect();
  for (bool const isFromReplica : {false, true}) {
    SCOPED_TRACE(isFromReplica);
    handler->copiedIs("c");
    sync();
    Ptr<Handler> const writer = isFromReplica ? copy() : handler;
    Ptr<Handler> const other = isFromReplica ? handler : copy();
    // The writer has not heard of this yet and refers to a child that the other end no longer has.
    other->copiedDel();
    writer->postAttributeCopyEnq(writer->copied(), nullptr, "", "");
    cross();
    sync();
    ASSERT_TRUE(other->postAttributeCopy(0));
    EXPECT_EQ(other->postAttributeCopy(0)->dest()->name(), "c");
    expectInStep();
    // Emptying the queue makes the next round start at number 0 again.
    handler->postAttributeCopyDeq();
  }
}

// The member waits for a target that the publisher has refused, and the reference for the member.
TEST_F(HandlerLog, ARefusedReferenceToAMemberThatWasNeverSentIsTakenBack) {
  connect({.flags = Mox::StreamAdapter::readOnlyRemote}, {});
  sync();
  auto const refused = make<Stp::Input::Config>("refused");
  // The entity is not published and the publisher accepts no writes, so the reference stays unset
  // there.
  copy()->externalDestIs(refused);
  sync();
  auto const member = copy()->postAttributeCopyEnq(refused, nullptr, "", "");
  // The publisher has not been sent this member, as the member waits for its own target. The
  // reference still has to go back to null, the publisher's value.
  copy()->externalDestIs(member);
  sync();
  EXPECT_FALSE(copy()->externalDest());
  expectInStep();
}

TEST_F(HandlerLog, ACircleLivesUntilItIsCleared) {
  handler->externalDestIs(handler);
  handler->postAttributeCopyEnq(handler, directory, "", "");
  connect();
  sync();
  Ptr<Handler> const held = copy();
  EXPECT_EQ(held->externalDest(), Ptr<Entity>(held));
  expectInStep();
  // The handler holds itself through this reference and through the queue. Both must be cleared,
  // or removing it from the directory would not end it.
  handler->externalDestIs(nullptr);
  handler->postAttributeCopyDelAll();
  directory->copyHandlerDel();
  sync();
  cut();
  // The one reference left is `held`, so neither the tree nor the connection has kept one.
  EXPECT_EQ(held->references(), 1u);
}

TEST_F(HandlerLog, RefusesWhatNoLogCarries) {
  handler->initialize();
  connect();
  sync();
  std::uint64_t const at = id(*handler);
  // The rest of a whole member: a null second target, two empty texts and an id. The case that is
  // cut short ends before these.
  Bytes const rest = number(0, 8) + text("") + text("") + number(4003, 8);
  std::pair<char const*, Bytes> const cases[] = {
      {"an action", record(at, 515, {})},
      {"an action that overrides", record(at, 258, {})},
      {"the removal of a reference", record(at, -389, {})},
      {"the removal of a setting", record(at, -390, {})},
      {"a reference to another type", record(at, 388, number(at, 8))},
      {"a child without an id", record(at, 514, {}, 151)},
      {"a child under its owner's id", record(at, 514, number(at, 8), 151)},
      {"a member cut short", record(at, 391, number(1, 4) + number(at, 8), 151)},
  };
  for (auto const& [what, bytes] : cases) {
    // Each bad record must raise the count by exactly one, which also shows that the records after
    // it are still read.
    std::uint64_t const refused = replica->counters().refused;
    replica->receivedIs(bytes);
    EXPECT_EQ(replica->counters().refused, refused + 1) << what;
  }
  // This record is whole, but 9003 is the id of nothing that the replica knows, so no member is
  // made.
  replica->receivedIs(record(at, 391, number(1, 4) + number(9003, 8) + rest, 151));
  EXPECT_EQ(copy()->postAttributeCopy().members(), 0u) << "its target is unknown";
  expectInStep();
}

TEST_F(HandlerLog, ASyncModePutsTheChildInQuestionAndNeverSweepsIt) {
  connect();
  sync();
  Ptr<Handler> const child = copy();
  // Both values that can follow the 2 have to release the child without sweeping it.
  for (int const closing : {0, 1}) {
    SCOPED_TRACE(closing);
    replica->receivedIs(record(id(*directory), 135, number(2, 4)));
    // Written while the child is in question, so the publisher must not see it until the mode has
    // ended.
    child->copiedIs("c");
    deliver(*replica, *publisher);
    EXPECT_FALSE(handler->copied());

    replica->receivedIs(record(id(*directory), 135, number(closing, 4)));
    // It is the same entity as before and not one made again.
    EXPECT_EQ(copy(), child);
    sync();
    EXPECT_TRUE(handler->copied());
    handler->copiedDel();
    sync();
  }
  EXPECT_EQ(replica->counters().refused, 0u);
  expectInStep();
}

TEST_F(HandlerLog, AChildInQuestionWritesAgainAfterAClosingMarkerOrAnAbort) {
  handler->initialize();
  connect();
  sync();
  for (Marker const ending : {Marker::abort, Marker::close}) {
    // Each round has its own name. With a shared one, the second round would find the name left by
    // the first.
    Mox::Name const name = ending == Marker::abort ? "aborted" : "closed";
    replica->receivedIs(marker(id(*handler), 514, Marker::open));
    // The filter is in question, so this stays on the replica. After either ending it must be
    // written without being set again.
    copy()->filteredAttribute()->attributeNameIs(name, true);
    deliver(*replica, *publisher);
    EXPECT_FALSE(handler->filteredAttribute()->attributeName(name));
    replica->receivedIs(marker(id(*handler), 514, ending));
    deliver(*replica, *publisher);
    EXPECT_TRUE(handler->filteredAttribute()->attributeName(name));
  }
}

}  // namespace
