// The status of the bridge, the forwarding plane and the run mode within one process.

#include <gtest/gtest.h>

#include <cmath>

#include "Mox/base/Time.h"
#include "Mox/entity/Dir.h"
#include "Stp/StpHw.h"
#include "Stp/StpProtoStatus.h"
#include "Stp/StpStatus.h"
#include "tests/Outcome.h"
#include "tests/Reflection.h"

namespace {

using Movra::IntfId;
using Mox::GenericIf;
using Mox::make;
using Mox::MoxAttr;
using Mox::MoxType;
using Mox::Ptr;
using Mox::String8;
using test::list;
using test::Reports;
using test::wrap;
using Op = GenericIf::AttributeOp;

/// "258 U32 count = 0", or for a collection "259 Bool flags[U16]".
std::string line(Mox::Entity& entity, MoxAttr const& attribute) {
  // Builds the line from the attribute's id, type and name. A collection shows the type of its
  // keys as well, and a single attribute with a field shows the value that this entity holds,
  // which for a newly made one is the default.
  std::ostringstream text;
  text << attribute.id << " ";
  if (attribute.isCollection()) {
    auto& members = Mox::Collection::of(entity, attribute);
    Mox::TypeTable const& type =
        attribute.kind == MoxAttr::Kind::owned
            ? static_cast<Mox::EntityCollection&>(members).memberTable()
            : dynamic_cast<Mox::AnyValueCollection&>(members).memberOps().table();
    text << type.shortName() << " " << attribute.name << "[" << members.keyOps().table().shortName()
         << "]";
  } else {
    text << attribute.type->table().shortName() << " " << attribute.name;
    if (attribute.field) {
      void const* const value = attribute.field(&entity);
      // The digest type is recognised by attribute 262 of the bridge status. Its default is
      // shortened to a word; another digest would be printed in full.
      bool const isDigest = attribute.type == Stp::Status::moxTable.find(262)->type;
      text << " = "
           << (isDigest && attribute.type->isDefault(value) ? "zeros"
                                                            : attribute.type->text(value));
    }
  }
  return text.str() + (attribute.isVirtual ? " virtual" : "");
}

TEST(BridgeStatus, TypesHaveTheirAttributesAndDefaults) {
  // The map is ordered by the addresses of the names, not by their text, so the types come in no
  // fixed order, and nothing here depends on it. Within a type the order counts, because the rows
  // are compared as a list.
  std::map<char const*, std::vector<std::string>> const tables = {
      {"Stp::Status",
       {"258 Version version = 'none'",
        "259 StpiStatus stpiStatus[Name]",
        "260 String mstpConfigName = ''",
        "261 U16 mstpConfigRevisionLevel = 0",
        "262 MstpConfigDigest mstpConfigDigest = zeros",
        "263 Bool stable = false",
        "264 Double lastRestart = 0",
        "265 U32 stableCounter = 0",
        "266 StableCounterSyncer stableCounterSyncer[Name]",
        "267 Double stableDelay = 30",
        "268 Bool recentlyRestarted",
        "269 BackupIntfStatus backupIntfStatus[Name]",
        "270 Double counterUpdateTime = 0",
        "271 String overriddenBy = ''",
        "272 U32 overrideCount = 0",
        "273 Double rcvdInfoWhileResetWhen = 0",
        "274 Bool vlanMembershipDesired[IntfId]",
        "275 VlanMembership vlanMembership[IntfId]",
        "276 Bool mstPvstBorderEffective = false",
        "277 Bool txDoneByStpAgent = false",
        "278 Bool rxDoneByStpAgent = false"}},
      {"Stp::VlanMembership", {"258 IntfId intfId = Et1", "259 Bool vids[VlanId]"}},
      {"Stp::PortCounterDir", {"258 PortCounters portCounters[String]"}},
      {"Stp::StandbyStatus",
       {"258 U32 stableCounter = 0", "259 Bool standbyReady = false",
        "260 U32 restartCounter = 0"}},
      {"Stp::Topology::Status", {"258 U32 bridgeAddrChangeCount = 0"}},
      {"Stp::StableCounterSyncer", {}},
      {"Stp::Hw", {"258 MstiHw mstiHw[Name] virtual"}},
      {"Stp::MstiHw", {"258 MstiPortHw mstiPortHw[Name] virtual"}},
      {"Stp::MstiPortHw",
       {"258 PortState portState = 'discarding' virtual", "259 Bool active = false virtual"}},
      {"Stp::ProtoStatus", {"258 RunMode runMode = 'runModeNone'", "259 U32 overrideCount = 0"}},
  };
  IntfId const id("Et1");
  // Every type is made with the same arguments, one pointer for each. In the tables above the id
  // shows up in VlanMembership alone, as Et1 in row 258.
  void const* const arguments[] = {&id};
  for (auto const& [name, expected] : tables) {
    MoxType const* const type = MoxType::typeNode(name);
    ASSERT_NE(type, nullptr) << name;
    Ptr<Mox::Entity> const entity = type->table().make("new", arguments);
    std::vector<std::string> found;
    for (MoxAttr const& attribute : type->table().attributes) {
      found.push_back(line(*entity, attribute));
    }
    EXPECT_EQ(found, expected) << name;
  }
  EXPECT_EQ(Stp::ProtoStatus::RunModeInstance(1u), Stp::ProtoStatus::RunMode::runModeMstp);
  EXPECT_EQ(Stp::ProtoStatus::RunModeInstance(2u), Stp::ProtoStatus::RunMode::runModePvst);
}

TEST(BridgeStatus, OnlyMembersHaveAKeyAndOnlySomeTypesAreMadeByName) {
  // The second column is the type of attribute 0, empty for a type without a key. Having a key
  // does not settle how a type is made: MstiHw has one and is made from a name alone, while
  // VlanMembership, which also takes an interface id, is refused.
  struct {
    char const* type;
    char const* key;
    bool isMadeByName;
  } const cases[] = {
      {"Stp::Status", "", true},
      {"Stp::Topology::Status", "", true},
      {"Stp::StandbyStatus", "", true},
      {"Stp::PortCounterDir", "", true},
      {"Stp::ProtoStatus", "", true},
      {"Stp::Hw", "", true},
      {"Stp::MstiHw", "Name", true},
      {"Stp::MstiPortHw", "Name", true},
      {"Stp::VlanMembership", "IntfId", false},
      {"Stp::StableCounterSyncer", "Name", false},
      {"Stp::StpiStatus", "Name", false},
      {"Stp::BackupIntfStatus", "Name", false},
      {"Stp::PortConfig", "Name", false},
      {"Stp::PortConfigBase", "", false},
  };
  for (auto const& [name, key, isMadeByName] : cases) {
    SCOPED_TRACE(name);
    MoxType const* const type = MoxType::typeNode(name);
    MoxAttr const* const row = type->attr("fwkKey");
    EXPECT_EQ(row ? row->type->table().shortName() : "", key);
    EXPECT_EQ(type->table().find(0), row);
    std::string const expected =
        isMadeByName ? "x" : "Mox::TypeException: " + std::string(type->name().view());
    EXPECT_EQ(outcome([&] { return type->newEntity("x")->name(); }), expected);
    Ptr<GenericIf> const arguments = list({wrap(Mox::Name("x"))});
    // The generic way, with the name as the one argument in a list, must end in the same name or
    // the same error as newEntity.
    EXPECT_EQ(outcome([&] { return type->genericIf(arguments.get(), false)->name(); }), expected);
  }
  EXPECT_EQ(Mox::Dir::_fwkType()->attr("fwkKey"), nullptr);

  // Reads the key as attribute 0 through the generic interface. For MstiHw that is the name, in
  // quotes. For VlanMembership it is the interface id, so Et1 comes back although the member is
  // named any.
  auto const keyOf = [](Ptr<Mox::Entity> const& member) {
    return MoxType::genericIf(member, true)->attributeOp({0, Op::read}, nullptr, nullptr)->strRep();
  };
  EXPECT_EQ(keyOf(Stp::hwFactory("hw")->mstiHwIs("Mst1")), "'Mst1'");
  EXPECT_EQ(keyOf(make<Stp::VlanMembership>("any", IntfId("Et1"))), "Et1");
}

// True for a type on which overrideCountInc can be called. The expression depends on T, so a
// missing method makes the concept false instead of stopping the build. ProtoStatus has the
// attribute overrideCount but no increment for it.
template <class T>
concept CountsOverrides = requires(T& entity) {
  entity.overrideCountInc(1u);
};

TEST(BridgeStatus, CountersHaveIncrements) {
  static_assert(!CountsOverrides<Stp::ProtoStatus>);
  auto const status = Stp::statusFactory("bridge");
  status->stableCounterIs(UINT32_MAX);
  // An increment returns the new value and wraps around: 4294967295 + 1 gives 0.
  EXPECT_EQ(status->stableCounterInc(1), 0u);
  EXPECT_EQ(status->overrideCountInc(5), 5u);
  EXPECT_EQ(Stp::standbyStatusFactory("standby")->stableCounterInc(2), 2u);
  EXPECT_EQ(Stp::standbyStatusFactory("standby")->restartCounterInc(3), 3u);
  EXPECT_EQ(Stp::Topology::statusFactory("topology")->bridgeAddrChangeCountInc(4), 4u);
}

TEST(BridgeStatus, TheTwoTypesNamedStatusRefuseEachOther) {
  MoxType* const bridge = Stp::Status::_fwkType();
  MoxType* const topology = Stp::Topology::Status::_fwkType();
  EXPECT_EQ(bridge->name(), "Status");
  EXPECT_EQ(topology->name(), "Status");
  for (auto const& [one, other] : {std::pair(bridge, topology), std::pair(topology, bridge)}) {
    // The wrapper hands out its pointer for the type it was made from and throws for the other.
    // Both types are called Status, so a comparison by name would let the wrong one through.
    Ptr<GenericIf> const wrapper = MoxType::genericIf(one->newEntity("x"), false);
    EXPECT_NE(wrapper->voidPtrIs(one), nullptr);
    EXPECT_THROW(wrapper->voidPtrIs(other), Mox::TypeException);
  }
}

TEST(BridgeStatus, MembershipsGoByTheirInterfaceId) {
  struct Watch : Stp::Status::Notifiee {
    void onVlanMembership(IntfId id) override { heard.push_back(id); }
    std::vector<IntfId> heard;
  };
  auto const status = Stp::statusFactory("bridge");
  auto const watch = Mox::watch<Watch>(status);
  // The name of each of the first two is another one's id.
  std::vector<IntfId> const ids = {IntfId("Po 1"), IntfId(""), IntfId("'Po 1'"), IntfId("''"),
                                   IntfId("Et1")};
  // A lookup by name would confuse these ids: Po 1 is named 'Po 1' with the quotes, which is also
  // the third id. The second call with the same id finds the member and tells nobody, and
  // newVlanMembership refuses the id because it is taken.
  for (IntfId const& id : ids) {
    auto const member = status->vlanMembershipIs(id);
    EXPECT_EQ(member->intfId(), id);
    EXPECT_EQ(member->name(), valueToStrep(id));
    EXPECT_EQ(status->vlanMembershipIs(id), member);
    EXPECT_EQ(status->vlanMembership(id), member);
    EXPECT_THROW(status->newVlanMembership(id), Mox::NameInUseException);
    status->vlanMembershipDesiredIs(id, false);
  }
  // The exchange also empties the list, so that what is heard from here on is removals alone.
  EXPECT_EQ(std::exchange(watch->heard, {}), ids);

  // They stand in the order of their ids, as the entries of any other collection do.
  std::vector<IntfId> order;
  for (Stp::Status::VlanMembershipDesiredCollection::IteratorConst at(
           status->vlanMembershipDesired());
       at; at.advance()) {
    order.push_back(at->key());
  }
  ASSERT_EQ(order.size(), ids.size());
  // The first member is removed through an iterator and the others together. Heard one after the
  // other, they must give the same order as the walk over the values.
  EXPECT_EQ(status->vlanMembershipDel({status->vlanMembership(), order[0]})->intfId(), order[0]);
  status->vlanMembershipDelAll();
  EXPECT_EQ(watch->heard, order);
}

TEST(BridgeStatus, ReflectionMakesFindsWalksAndRemovesAMembershipByItsId) {
  auto const directory = make<Mox::Dir>("agent");
  auto const status = Stp::statusFactory("bridge");
  // The reference below is a path that starts at the directory, so the status has to be in one to
  // be found again.
  directory->entityIs(status);
  Ptr<GenericIf> const wrapper = MoxType::genericIf(Ptr<Mox::Entity>(status), false);
  IntfId const id("Po 1");
  status->vlanMembershipIs(IntfId("'Po 1'"));  // its id is the other one's name

  // A write without an index makes a member from the list of its constructor arguments. The name
  // is not among them, since it follows from the id.
  Ptr<GenericIf> const made = wrapper->attributeOp({275, Op::write}, nullptr, list({wrap(id)}));
  auto const member = status->vlanMembership(id);
  ASSERT_NE(member, nullptr);
  String8 const reference = made->strRep();
  // The path ends in the member's name, whose own quotes are escaped. The plain Po 1 in the next
  // lookup is the id and not a name, so it leads nowhere.
  EXPECT_EQ(reference, R"(Entity('agent', 'bridge', 'vlanMembership', '\'Po 1\''))");
  EXPECT_EQ(Mox::strepToValue<Ptr<Stp::VlanMembership>>(reference), member);
  EXPECT_THROW(Mox::strepToValue<Ptr<Stp::VlanMembership>>(
                   "Entity('agent', 'bridge', 'vlanMembership', 'Po 1')"),
               Mox::RangeException);
  EXPECT_EQ(wrapper->attributeOp({275, Op::read}, wrap(id), nullptr)->strRep(), reference);

  auto const at = wrapper->attributeIteratorKeyConst(275, wrap(id));
  EXPECT_EQ(*static_cast<IntfId*>(at.key()->voidPtrIs(IntfId::_fwkType())), id);
  EXPECT_EQ(at.obj()->strRep(), reference);
  EXPECT_FALSE(wrapper->attributeIteratorKeyConst(275, wrap(IntfId("Et9"))));

  auto const refusal = [&](Op::OpId op, Ptr<GenericIf> const& index, Ptr<GenericIf> const& value) {
    return outcome([&] { return wrapper->attributeOp({275, op}, index, value), "taken"; });
  };
  // This wraps a Name where an IntfId is due. A missing argument is reported as intfId, a wrong
  // one by its type, and one too many by the name of the collection. With a wrong type in front of
  // a second argument, the type is what gets reported.
  Ptr<GenericIf> const name = wrap(member->name());
  EXPECT_EQ(refusal(Op::read, nullptr, nullptr), "Mox::TypeException: intfId");
  EXPECT_EQ(refusal(Op::del, name, nullptr), "Mox::TypeException: Name");
  EXPECT_EQ(refusal(Op::write, nullptr, list({})), "Mox::TypeException: intfId");
  EXPECT_EQ(refusal(Op::write, nullptr, list({name, wrap(id)})), "Mox::TypeException: Name");
  EXPECT_EQ(refusal(Op::write, nullptr, list({wrap(id), wrap(id)})),
            "Mox::UnknownArgException: vlanMembership");
  EXPECT_EQ(outcome([&] { return wrapper->attributeIteratorKeyConst(275, nullptr), "taken"; }),
            "Mox::TypeException: intfId");

  EXPECT_NE(wrapper->attributeOp({275, Op::del}, wrap(id), nullptr), nullptr);
  // The member lives on through the test's own pointer but has no parent. The one left in the
  // collection is the member whose id is this one's name.
  EXPECT_EQ(member->parent(), nullptr);
  EXPECT_EQ(status->vlanMembership().members(), 1u);
}

TEST(BridgeStatus, AMemberIsNotFoundUnderAnotherArgument) {
  auto const status = Stp::statusFactory("bridge");
  auto const stpi = status->stpiStatusIs("Mst");
  status->backupIntfStatusIs("Et1", "Et2");
  stpi->stpiPortStatusIs("Et1", 5.5);
  auto const msti = stpi->mstiStatusIs("Mst3", Stp::InstanceId(3));
  msti->mstiPortStatusIs("Et1", 7);
  // Composes the refusal for a name that is taken with a different argument, such as Et1 asked for
  // with Et3 while it holds Et2. The message names the argument with a leading underscore and
  // gives both values in string form.
  auto const inUse = [](std::string name, char const* argument, char const* given,
                        char const* held) {
    return "Mox::NameInUseException: Reinstantiating the entity with name '" + name +
           "' where constructor parameter attribute " + argument + " has a different value of " +
           given + " than the current value of " + held + " not allowed";
  };
  EXPECT_EQ(outcome([&] { return status->backupIntfStatusIs("Et1", "Et3")->name(); }),
            inUse("Et1", "_backupIntfName", "'Et3'", "'Et2'"));
  EXPECT_EQ(outcome([&] { return stpi->stpiPortStatusIs("Et1", 6.5)->name(); }),
            inUse("Et1", "_creationTime", "6.5", "5.5"));
  EXPECT_EQ(outcome([&] { return stpi->mstiStatusIs("Mst3", Stp::InstanceId(4))->name(); }),
            inUse("Mst3", "_instanceId", "4", "3"));
  EXPECT_EQ(outcome([&] { return msti->mstiPortStatusIs("Et1", 8)->name(); }),
            inUse("Et1", "_enabledNonce", "8", "7"));
  // The name tells members apart, not the argument: instance 3 under another name is a second
  // member.
  EXPECT_NE(stpi->mstiStatusIs("another name", Stp::InstanceId(3)), msti);
}

TEST(BridgeStatus, AtItsEndTheOwnedMembersAreHeardToGoAndTheValuesAreNot) {
  struct Watch : Stp::Status::Notifiee {
    // The watch must not keep the status alive, or clearing the last pointer to it below would not
    // end it.
    Watch() { isWeakReferenceIs(true); }
    void onStpiStatus(Mox::Name name) override { heard += name + " "; }
    void onStableCounterSyncer(Mox::Name name) override { heard += name + " "; }
    void onBackupIntfStatus(Mox::Name name) override { heard += name + " "; }
    void onVlanMembership(IntfId id) override { heard += id.name() + " "; }
    void onVlanMembershipDesired(IntfId id) override { heard += id.name() + " "; }
    String8 heard;
  };
  auto status = Stp::statusFactory("bridge");
  // The members are made against the order of their attributes, from 275 down to 259, and the
  // watch comes after them, so it hears nothing of their making.
  auto const kept = status->vlanMembershipIs(IntfId("Po 1"));
  status->vlanMembershipDesiredIs(IntfId("desired"), true);
  status->backupIntfStatusIs("pair", "Et2");
  status->stableCounterSyncerIs("syncer");
  status->stpiStatusIs("instance");
  auto const watch = Mox::watch<Watch>(status);
  status = nullptr;
  // The order is that of the attributes 259, 266, 269 and 275. The value under 274 goes without a
  // word.
  EXPECT_EQ(watch->heard, "instance syncer pair Po 1 ");
  EXPECT_EQ(kept->parent(), nullptr);
  EXPECT_EQ(kept->parentAttrId(), 275);
}

TEST(BridgeStatus, PortCountersNameWhatTheyCannotRead) {
  std::string const start = "Value('Stp::PortCounters', ** {";
  // The first case gives bpduTx twice. The later one counts, and 4294967298 is 2^32 + 2, which
  // leaves 2 in 32 bits. In the last case the common start has 31 characters and the two brackets
  // bring it to 33, which is the column of the exclamation mark when counting from 0.
  std::pair<char const*, char const*> const cases[] = {
      {"'timestamp': 2.5, 'bpduTx': 1, 'bpduTx': 4294967298})", "2 at 2.5"},
      {"'bpduTX': 1})", "Mox::RangeException: PortCounters has no such attribute: bpduTX"},
      {"'bpduTx': 1", "Mox::RangeException: premature end of value type PortCounters"},
      {"'timestamp': soon})", "Mox::RangeException: timestamp"},
      {"})!", "Mox::RangeException: junk at column 33"},
  };
  for (auto const& [rest, expected] : cases) {
    std::string const found = outcome([&] {
      auto const read = Mox::strepToValue<Stp::PortCounters>(String8(start + rest));
      return Mox::valueToStrep(read.bpduTx()) + " at " + Mox::valueToStrep(read.timestamp());
    });
    EXPECT_TRUE(found.starts_with(expected)) << found;
  }
}

TEST(BridgeStatus, ReflectionChangesPortCountersAsAWhole) {
  auto const directory = Stp::portCounterDirFactory("counters");
  Ptr<GenericIf> const wrapper = MoxType::genericIf(directory.get(), false);
  Ptr<GenericIf> const key = wrap(String8("Et1"));
  // Reading a key without an entry gives default counters. The wrapper holds a value of its own,
  // so writing its attribute 6, the timestamp, leaves the directory empty until the whole value is
  // written back under the key.
  Ptr<GenericIf> const counters = wrapper->attributeOp({258, Op::read}, key, nullptr);
  // Attribute 0 stands for the value as a whole, and the operand goes where a collection takes its
  // index.
  auto const ask = [&](Op::OpId op, Ptr<GenericIf> const& other) {
    return outcome([&] { return counters->attributeOp({0, op}, other, nullptr)->strRep(); });
  };
  EXPECT_EQ(ask(Op::isDefault, nullptr), "true");
  counters->attributeOp({6, Op::write}, nullptr, wrap(1.5));
  EXPECT_EQ(ask(Op::isDefault, nullptr), "false");
  EXPECT_EQ(ask(Op::equal, counters), "true");
  EXPECT_EQ(ask(Op::equal, nullptr), "Mox::TypeException: moxOpArg");
  EXPECT_EQ(directory->portCounters().members(), 0u);
  wrapper->attributeOp({258, Op::write}, key, counters);
  EXPECT_EQ(directory->portCounters("Et1").timestamp(), 1.5);

  // NaN equals nothing, not even itself, so counters with such a timestamp differ from themselves
  // too.
  counters->attributeOp({6, Op::write}, nullptr, wrap(std::nan("")));
  EXPECT_EQ(ask(Op::equal, counters), "false");
  Ptr<GenericIf> const arguments = list({wrap(1u)});
  EXPECT_EQ(outcome([&] { return counters->type()->genericIf(arguments.get(), false)->strRep(); }),
            "Mox::UnknownArgException: PortCounters");
}

TEST(BridgeStatus, ARestartIsRecentForTwoMinutes) {
  auto const status = Stp::statusFactory("bridge");
  auto const wrapper = make<Stp::Status::GenericIf_>(status, false);
  auto const client = make<Reports>();
  wrapper->clientIs(client);
  for (auto const& [ago, isRecent] :
       {std::pair{0.0, true}, {120.0, false}, {100.0, true}, {std::nan(""), false}}) {
    // The extra microsecond puts the case of 120 beyond two minutes, whether or not the limit
    // itself still counts and even if the clock has not moved by the next line.
    status->lastRestartIs(Mox::now() - ago - 1e-6);
    EXPECT_EQ(status->recentlyRestarted(), isRecent) << ago;
    EXPECT_EQ(wrapper->attributeOp({268, Op::read}, nullptr, nullptr)->strRep(),
              Mox::valueToStrep(isRecent));
  }
  // Each change reports 264 and nothing else. Recency also fades with time alone, so a client has
  // to read 268 again for itself.
  EXPECT_EQ(client->take(), "264, 264, 264, 264, ");

  // Several changes that were held back are reported as all that there is to report.
  wrapper->isHeldBackIs(true);
  status->lastRestartIs(0);
  status->stableIs(true);
  wrapper->isHeldBackIs(false);
  // Letting go reports 263 among the rest. The computed 268 stays out of the full report too.
  EXPECT_NE(client->heard.find("263, "), std::string::npos);
  EXPECT_EQ(client->heard.find("268, "), std::string::npos);
}

}  // namespace
