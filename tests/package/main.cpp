// A user of the installed package. It spells out the names and signatures that users rely on, so a
// change of one stops it from compiling; what it checks when it runs is that overrides are reached.

#include <iostream>
#include <string>

#include "Movra/NetInt.h"
#include "Mox/entity/Dir.h"
#include "Mox/log/Connection.h"
#include "Mox/type/Introspection.h"
#include "Stp/StpBpdu.h"
#include "Stp/StpConfig.h"
#include "Stp/StpCopy.h"
#include "Stp/StpHw.h"
#include "Stp/StpProtoStatus.h"
#include "Stp/StpStatus.h"

namespace {

using Mox::GenericIf;
using Mox::Ptr;
using Notifiee = Mox::PtrInterface::NotifieeConst;
using PortMode = Stp::PortModeConfig::PortMode;

// Checks that failed so far. A failed check is counted and the run goes on, so one run reports
// them all.
int failures = 0;

// The default argument is evaluated where check is called, so the message gives the caller's line.
// A helper that wraps check would have to pass the line on, or its own line would be printed.
void check(bool holds, int line = __builtin_LINE()) {
  if (holds) return;
  std::cerr << "line " << line << " does not hold\n";
  ++failures;
}

// True only if the action throws Error, or a class derived from it, with exactly this text. A
// normal return gives false; an exception of another type passes through, and since main catches
// nothing, it ends the program.
template <class Error, class Action>
bool raises(char const* text, Action action) {
  try {
    action();
  } catch (Error const& error) {
    return error.text() == text;
  }
  return false;
}

/// A port that notes which of its setters are called.
class Port : public Stp::PortConfig {
 public:
  using Stp::PortConfig::PortConfig;

  // The suffix shows that the virtual function was reached: a port made as "Et1" has to appear as
  // "Et1/1" through an Entity pointer and through a generic wrapper.
  Mox::Name name() const override { return PortConfig::name() + "/1"; }
  Mox::String8 attributeString(Mox::AttributeId id) const override {
    return id == 999 ? "mine" : PortConfig::attributeString(id);
  }
  void isNondestructingIs(bool value) override { PortConfig::isNondestructingIs(value); }
  void zeroReferencesIs(bool value) override { PortConfig::zeroReferencesIs(value); }

// Each generated setter adds its name and a space before it forwards, so the order of calls is
// recorded as well. Type must match the base setter's parameter exactly, or override does not
// compile.
#define NOTES(attribute, Type)              \
  void attribute##Is(Type value) override { \
    called += #attribute " ";               \
    PortConfig::attribute##Is(value);       \
  }
  NOTES(extPathCost, Stp::PathCost)
  NOTES(adminEdgePort, bool)
  NOTES(mcheckVer, unsigned short)
  NOTES(guard, IntfGuardState)
  NOTES(rateLimitInterval, double const&)
  NOTES(rateLimitMaxCount, unsigned)
  NOTES(portPriority, Stp::PortPriority)
  NOTES(spanTreeLogging, Interface::IntfLoggingMode)
  NOTES(allowedTag, Bridging::VlanIdOrNone)
  NOTES(defaultAdminPointToPoint, AdminPointToPointMacType)
  unsigned short mcheckVerInc(unsigned short delta) override {
    return PortConfig::mcheckVerInc(delta);
  }

  // Setter names in call order, each followed by a space, which expected texts must include at the
  // end.
  std::string called;
};

// Reaches the overrides of Port through its base class and through a generic wrapper, then makes
// entities from their type objects alone.
void entities() {
  Ptr<Port> const port = Mox::make<Port>("Et1");
  Ptr<Mox::Entity const> const entity = port;
  check(entity->fullName() == "Et1/1" && entity->attributeString(999) == "mine");

  Ptr<GenericIf> const wrapper =
      Mox::MoxType::genericIf(static_cast<Mox::PtrInterface*>(port.get()), false);
  // The cast gives the null pointer a type, so that this call is resolved like the one above. A
  // null object has to yield a null wrapper.
  check(!Mox::MoxType::genericIf(static_cast<Mox::PtrInterface*>(nullptr), false));
  check(wrapper->name() == "Et1/1" && wrapper->attributeString(999) == "mine");
  // Writes an attribute as a generic client would: the name is looked up as an id, and the type
  // turns the text into a value, so "1.5" arrives at the setter as a double.
  auto const write = [&](char const* attribute, Mox::MoxType const* type, char const* text) {
    wrapper->attributeOp({wrapper->attributeId(attribute), 128}, nullptr,
                         type->genericIf(text, false));
  };
  write("rateLimitInterval", Mox::Builtin<double>::_fwkType(), "1.5");
  write("spanTreeLogging", Interface::_fwkType_IntfLoggingMode(), "loggingOff");
  write("allowedTag", Bridging::VlanIdOrNone::_fwkType(), "10");
  // Comparing the whole text shows that each write reached its override once and in order; the
  // next check shows that the override passed the value on.
  check(port->called == "rateLimitInterval spanTreeLogging allowedTag ");
  check(port->rateLimitInterval() == 1.5 && port->allowedTag().value() == 10);

  // The entity made below has to take its name "Et1" and its nonce 5 from these bytes.
  unsigned char const record[] = {0, 0, 0, 3, 'E', 't', '1', 0, 0, 0, 5};
  Mox::NboAttrLog::In in(record);
  auto const* const type =
      static_cast<Stp::MstiPortStatus::_Type const*>(Stp::MstiPortStatus::_fwkType());
  Ptr<Stp::MstiPortStatus> const made =
      type->newEntity(Ptr<Mox::NboAttrLog::In>(&in), Notifiee::Mox_BitSet(), 1, nullptr);
  check(made->name() == "Et1" && made->enabledNonce() == 5);
  check(Stp::PortModeConfig::_fwkType()->newEntity(Mox::Name("modes"), nullptr)->name() == "modes");
}

/// Notes its ways through directories.
class Child : public Mox::Entity {
 public:
  Ptr<Mox::Entity> parent() const override { return Entity::parent(); }
  Ptr<Mox::Entity> parent() override { return Entity::parent(); }
  void parentIs(Ptr<Mox::Entity> const& parent) override { Entity::parentIs(parent); }
  Ptr<Mox::MoxAttr const> parentAttr() const override { return Entity::parentAttr(); }
  Mox::AttributeId parentAttrId() const override { return Entity::parentAttrId(); }
  void parentAttrIdIs(Mox::AttributeId id) override { Entity::parentAttrIdIs(id); }
  Mox::String8 fullName() const override { return Entity::fullName() + "?"; }
  void handleParent(Ptr<Mox::Entity> const& now) override {
    noted += now ? fullName() + " in " + parentAttr()->name + ", " : Mox::String8("out");
  }

  Mox::String8 noted;
};

// Follows an entity into a directory and out again, then does the same for one that a keyed
// collection creates.
void parents() {
  Ptr<Mox::Dir> const dir = Mox::make<Mox::Dir>("dir");
  Ptr<Child> const child = Mox::make<Child>();
  dir->entityIs(child);
  child->parentIs(dir);
  dir->entityDel("");
  // The base class gives "dir/" and the override adds "?"; "entity" is the name of the parent
  // attribute. Adding the child takes two calls, entityIs and parentIs, yet must leave one note.
  // "out" comes from the null parent on deletion.
  check(child->noted == "dir/? in entity, out");

  Ptr<Stp::StpiConfig> const instance = Mox::make<Stp::StpiConfig>("Mst");
  // This pointer keeps the entity alive after mstiConfigDel, so that it can still be asked about
  // its parent.
  Ptr<Mox::Entity const> const tree = instance->mstiConfigIs("Mst1", Stp::InstanceId(1));
  check(tree->parentAttr() == instance->fwkType()->attr("mstiConfig"));
  instance->mstiConfigDel("Mst1");
  // Deletion has to clear the parent attribute, while the id must still read 259; neither can be
  // inferred from the other.
  check(!tree->parentAttr() && tree->parentAttrId() == 259);
}

// Overrides the notifiee's virtual functions and collects in heard what is delivered. One handler
// throws on purpose, to show that a failing reactor is told so and does not stop the setter that
// caused the notification.
class Reactor : public Stp::MstiConfig::Notifiee {
  using Base = Stp::MstiConfig::Notifiee;

 public:
  void isRegisteredNotifieeIs(bool value) const override { Base::isRegisteredNotifieeIs(value); }
  void notifierIs(Ptr<Mox::PtrInterface const> const& entity) override { Base::notifierIs(entity); }
  // Only "Cist" is renamed, so "common" shows both that the override was reached and that the base
  // found the notifier's name.
  Mox::String8 name() const override { return Base::name() == "Cist" ? "common" : Base::name(); }
  Ptr<Mox::PtrInterface::NotifieeConst> moxReactor() const override { return Base::moxReactor(); }
  Mox::PtrInterface::NotifieeConst* moxRawReactor() const override { return Base::moxRawReactor(); }
  bool isStreamAdapter() const override { return false; }
  void hasNotificationActiveIs(bool value) override { Base::hasNotificationActiveIs(value); }
  void handleNotification(Mox::ActivityConfig*) override {}
  void mox_bitSetIs(Mox_BitSet) override {}
  // A call would spoil the expected text: changes have to arrive at the handlers of their own
  // attributes instead.
  void onAttribute(Mox::AttributeId) override { heard += "never"; }
  void onNotificationException(Mox::AttributeId id) override { Base::onNotificationException(id); }
  void onNotificationException() override { heard += " failed"; }
  void onZeroReferences() override {}
  void onParent() override {}
  void onVersion() override {}
  void onIsNondestructing() override {}
  // The exception must not come out of bridgePriorityIs; it has to end up as a call of
  // onNotificationException, which adds " failed".
  void onBridgePriority() override { Mox::throwRangeException("no room"); }
  void onMstiPortConfig(Mox::Name key) override { heard += key; }
  void onMstiPortConfigmoxImmediate() override {}
  void onMstiPortConfig() override {}

  Mox::String8 heard;
};

// Registers a reactor through a const pointer, attaches it to a tree and then changes the tree
// twice.
void reactors() {
  Ptr<Stp::MstiConfig> const tree = Mox::make<Stp::MstiConfig>("Cist", Stp::InstanceId(0));
  Ptr<Reactor> const reactor = Mox::make<Reactor>();
  Ptr<Notifiee> const any = reactor;
  Ptr<Notifiee const> const fixed = any;
  fixed->isRegisteredNotifieeIs(true);
  any->notifierIs(tree);
  tree->mstiPortConfigIs("Et1");
  tree->bridgePriorityIs(Stp::BridgePriority(4096));
  // "Et1" is the key of the added port and " failed" follows from the handler that throws on the
  // new bridge priority.
  check(reactor->heard == "Et1 failed" && fixed->name() == "common");
  check(fixed->moxReactor() == any && !fixed->moxRawReactor()->isStreamAdapter());
  static_assert(Notifiee::Mox_BitSet::notificationBitMask() == 0xFA8FFFFF);
}

// Names the map types with all their parameters and deletes through iterators, from a map of plain
// values and from two maps of entities.
void maps() {
  using Modes = Mox::HashMap<Stp::PortModeConfig::MoxPortMode, Mox::String8, PortMode>;
  using Members = Mox::HashMap<Stp::MstiConfig, Mox::Name, Stp::MstiConfig>;
  using References =
      Mox::HashMap<Stp::StpiPortConfig::MoxMstiPortConfig, Stp::InstanceId, Stp::MstiPortConfig>;

  Ptr<Stp::PortModeConfig> const modes = Stp::portModeConfigFactory("modes");
  modes->portModeIs("Et1", PortMode::forceForwarding);
  Modes const& map = modes->portMode();
  // An iterator placed on a present key holds a bookmark; one made without a map is at its end
  // from the start.
  check(Modes::IteratorConst(map, "Et1").hasBookmark() && !Modes::IteratorConst(nullptr));
  Modes::TIterator mode(map);
  check(modes->portModeDel(mode) == PortMode::forceForwarding);
  // The iterator must survive the deletion of the entry it stands on. That was the only entry, so
  // one step leads to the end.
  mode.advance();
  check(!mode);

  Ptr<Stp::StpiConfig> const instance = Mox::make<Stp::StpiConfig>("Mst");
  Ptr<Stp::MstiConfig> const tree = instance->mstiConfigIs("Mst1", Stp::InstanceId(1));
  Ptr<Stp::StpiPortConfig> const port = instance->stpiPortConfigIs("Et1");
  // The tree creates this entity and the port gets a reference to the same one, under another key
  // type.
  port->mstiPortConfigIs(Stp::InstanceId(1), tree->mstiPortConfigIs("Et1"));
  References::Iterator reference(port->mstiPortConfig());
  // Deleting the port's reference returns the entity and leaves the tree's entry in place, so both
  // sides are equal in whichever order they are evaluated.
  check(port->mstiPortConfigDel(reference) == tree->mstiPortConfig("Et1"));
  Members::Iterator member(instance->mstiConfig(), Mox::Name("Mst1"));
  check(instance->mstiConfigDel(member) == tree);
}

// Notes the changes that the wrapped entity reports, and answers cloning and iteration with
// overrides that callers can tell from the base class.
class Wrapper : public Stp::PortModeConfig::GenericIf_ {
  using Base = Stp::PortModeConfig::GenericIf_;
  using At = Mox::GenericIf::AttributeIteratorConst;

 public:
  using Base::Base;

  Mox::AttributeId attributeId(Mox::String8 name) const override { return Base::attributeId(name); }
  Mox::String8 attributeString(Mox::AttributeId id) const override {
    return Base::attributeString(id);
  }
  // Without this override a clone would not be a Wrapper, and the conversion in wrappers() relies
  // on it being one.
  Ptr<GenericIf> clone() override { return Mox::make<Wrapper>(obj(), isConst()); }
  At attributeIteratorConst(Mox::AttributeId id) const override {
    return Base::attributeIteratorConst(id);
  }
  At attributeIteratorKeyConst(Mox::AttributeId id,
                               Ptr<GenericIf const> const& key) const override {
    return Base::attributeIteratorKeyConst(id, key);
  }
  // Hands out the key where the object is asked for, so a caller that gets "'Et1'" is known to
  // have come through here.
  Ptr<GenericIf> attributeIterator_iterObj(At const& at) override {
    return attributeIterator_iterKey(at);
  }
  Ptr<GenericIf> attributeIterator_iterClone(At const& at) const override {
    return Base::attributeIterator_iterClone(at);
  }
  void onAttribute(Mox::AttributeId id) override { heard += Mox::format("%d ", id); }
  void onAttribute(Mox::AttributeId id, Ptr<GenericIf const> const& key) override {
    // The key is written in its text form, where strings are quoted: a change at Et1 under id 258
    // adds "258 'Et1' ".
    heard += Mox::format("%d %s ", id, key->strRep());
  }

  Mox::String8 heard;
};

// Counts the changes of one attribute through its own handler, without going through onAttribute.
struct PortWrapper : Stp::PortConfig::GenericIf_ {
  explicit PortWrapper(Ptr<Stp::PortConfig> const& port) : GenericIf_(port, false) {}
  void onAdminEdgePort() override { ++heard; }

  int heard = 0;
};
struct StatusWrapper : Stp::Status::GenericIf_ {
  explicit StatusWrapper(Ptr<Stp::Status> const& status) : GenericIf_(status, false) {}
};
struct CostWrapper : Stp::PathCost::GenericIf_ {
  CostWrapper() : GenericIf_(Stp::PathCost(1), false) {}
};

// With override, the form of the parameter is part of the test: by value here, by const reference
// in SpecWrapper.
struct ModeWrapper : Stp::StpPortMode_GenericIf_ {
  void valIs(Stp::StpPortMode) override {}
};
struct SpecWrapper : Stp::MstConfigSpec::GenericIf_ {
  void valIs(Stp::MstConfigSpec const&) override {}
};

// Derives from the generated wrappers and checks that they hear changes of the entity and that
// const access leads to the overrides. The wrapper must exist before the change it is to hear.
void wrappers() {
  static_assert(std::is_base_of_v<Stp::PortConfigBase::GenericIf_, Stp::PortConfig::GenericIf_>);
  static_assert(std::is_base_of_v<Mox::GenericIfEntity, Stp::PortConfigBase::GenericIf_>);

  Ptr<Stp::PortConfig> const port = Mox::make<Stp::PortConfig>("Et1");
  Ptr<PortWrapper> const watch = Mox::make<PortWrapper>(port);
  port->adminEdgePortIs(true);
  check(watch->heard == 1 && Mox::make<CostWrapper>()->strRep() == "1");
  check(Mox::make<StatusWrapper>(Stp::statusFactory("status"))->name() == "status");

  Ptr<Stp::PortModeConfig> const modes = Stp::portModeConfigFactory("modes");
  Ptr<Wrapper> const wrapper = Mox::make<Wrapper>(modes, false);
  modes->portModeIs("Et1", PortMode::normal);
  check(wrapper->heard == "258 'Et1' ");

  Ptr<GenericIf const> const fixed = wrapper;
  // A const wrapper gives out only const clones, yet the call must still arrive at Wrapper::clone,
  // as the next check shows.
  static_assert(std::is_same_v<decltype(fixed->clone()), Ptr<GenericIf const>>);
  check(Ptr<Wrapper const>(fixed->clone()) != nullptr);
  GenericIf::AttributeIteratorConst const at = fixed->attributeIteratorConst(258);
  check(fixed->attributeIterator_iterObj(at)->strRep() == "'Et1'");
}

// Callers name the operators as members, too.
template <class T>
constexpr bool areEqual(T const& a, T const& b) {
  return a.operator==(b) && !a.operator!=(b);
}
// Asks all the comparisons in both directions, so that an operator that always answers true fails
// as well.
template <class T>
constexpr bool areInOrder(T const& low, T const& high) {
  return low.operator<(high) && low.operator<=(high) && high.operator>(low) &&
         high.operator>=(low) && !high.operator<(low) && !areEqual(low, high);
}

// Most of these checks run while compiling, so the constructors and operators involved have to
// stay constexpr.
void values() {
  using Stp::PortNumber, Stp::PortPriority;
  static_assert(areInOrder(Stp::PathCost(1), Stp::PathCost(2)));
  // The priority decides before the number: 16 with port 9 comes before 32 with port 1, although 9
  // is greater than 1.
  static_assert(areInOrder(Stp::PortId(PortPriority(16), PortNumber(9)),
                           Stp::PortId(PortPriority(32), PortNumber(1))));
  static_assert(areInOrder(Stp::RstpBpduFlags(1), Stp::RstpBpduFlags(128)));
  static_assert(areEqual(Stp::PriorityVector(), Stp::PriorityVector()));

  Ptr<Stp::PathCost::GenericIf_> const cost =
      Stp::PathCost::GenericIf_::GenericIf_Is(Stp::PathCost(1), true);
  // The wrapper was made const, but valIs still replaces its value: the text goes from "1" to "5"
  // while isConst stays true.
  cost->valIs(Stp::PathCost(5));
  check(cost->strRep() == "5" && cost->isConst());

  using Mode = Stp::ProtoStatus::RunMode;
  using ModeIf = Stp::ProtoStatus::RunMode_GenericIf_;
  Ptr<ModeIf> const mode = ModeIf::RunMode_GenericIf_Is(Mode(), false);
  // Both ways to a second wrapper must keep the concrete class: copying it, and writing the value
  // as text that the type reads back.
  check(Ptr<ModeIf>(mode->clone()) && Ptr<ModeIf>(mode->type()->genericIf(mode->strRep(), true)));
  check(Stp::Version_GenericIf_::Version_GenericIf_Is(Stp::Version(), true)->isConst());
}

// Looks types and attributes up by name and compares their flags with fixed values, so a change of
// the flag layout shows here.
void types() {
  Ptr<Mox::IntrospectionReactor> const service = Mox::IntrospectionReactor::global();
  check(service->isActive());

  Mox::MoxType const* const type = Stp::PortConfig::_fwkType();
  // Adds a further name for an existing type; the lookup has to return the same type object, not a
  // copy.
  Mox::MoxType::typeNodeIs(type, Mox::Name("Mine::Port"));
  check(Mox::MoxType::typeNode("Mine::Port") == type);
  Ptr<Mox::MoxAttr const> const guard = type->rootAttr()->attr(Mox::Name("guard"));
  // An attribute that is not a collection of others has nothing beneath it, and an unknown name
  // such as "gourd" gives null instead of an exception.
  check(guard->id == 270 && !guard->attr("guard") && !type->rootAttr()->attr("gourd"));
  Mox::MoxAttr::AttrFlags const flags = guard->flags(type->table());
  Mox::MoxAttr::MoxAttrIntrospectionFlags const more = guard->introspectionFlags();
  check(flags.word1 == 0x01000400 && more == 2);

  Movra::NetU16 const number(0x8001);
  // The high byte comes first: 0x8001 splits into 0x80 and 1.
  check(number.v0() == 0x80 && number.v1() == 1 && number.fwkType() == Movra::NetU16::_fwkType());
}

// Takes one adapter through its life: made for a stream, found by it, given changes to send and
// data to read, moved to a second stream and deleted there.
void logs() {
  using Adapter = Mox::StreamAdapter;
  using Mox::NboAttrLog::Out;
  static_assert(Adapter::inheritedFlagsMask() == 0xFFFFC3CF);
  static_assert(Notifiee::Mox_BitSet::notificationBitMask() == 0xFA8FFFFF);

  auto const entry = Mox::make<Mox::MsgChannel::Constrainer::MoxEntry>();
  Mox::NboAttrLog::Connection const first(nullptr, nullptr), second(nullptr, nullptr);
  Ptr<Out const> const log = first.out();
  auto const port = Mox::make<Port>("Et1");
  Mox::ValidPtr<Mox::Entity::MoxNboAttrLogSa> const made =
      port->moxNboAttrLogSaIs(Notifiee::Mox_BitSet(0x8000000), 1, first.out(), entry.get());
  // Adapters are found by their output stream, so asking with the stream used above must return
  // the same object.
  Ptr<Mox::Entity::MoxNboAttrLogSa> const adapter = port->moxNboAttrLogSa(log);
  Mox::EntityId const id = port->entityId(log, false, true, true);
  check(adapter.get() == made.get() && id != 0);
  check(!adapter->hasUnifiedEntityId() && !port->moxNboAttrLogSaForMsgChannel(adapter));

  adapter->doNotification(274, nullptr);
  Ptr<Stp::PortConfig::MoxNboAttrLogSa::FlowOut const> const owed = adapter->flowOut();
  check(owed->hasDirtyAttributes());
  unsigned char const record[] = {0, 10};
  Mox::ByteConnection::In in(record);
  adapter->handleAttrDeserialization(279, Adapter::DeserializationOptions(), sizeof record,
                                     Ptr<Mox::NboAttrLog::In>(&in));
  // Data read from the stream must not go through the setters that Port notes; the text was empty
  // before and has to stay so.
  check(port->called.empty());
  Adapter::SyncMode const mode = Adapter::SyncModeInstance(2);
  adapter->syncModeIs(mode);
  adapter->notificationFlagsIs(Notifiee::Mox_BitSet(0x2000000));
  // The mode set on the adapter stays with it: the entry it was made with still reads 0.
  check(adapter->syncMode() == mode && entry->mode() == 0);

  adapter->doRemountSelf(second.out());
  // After the move the first stream no longer knows the adapter. The left side runs first, so a
  // wrong deletion there would make the right side fail too.
  check(!port->moxNboAttrLogSaDel(log) && port->moxNboAttrLogSaDel(second.out()) == adapter);
  Stp::StpiConfig::_fwkType()->childAttrLogIs(nullptr, port, first.out());
}

/// A type's adapter and what it owes, by the names that they have within that type.
template <class T>
void adapterOf(Ptr<T> const& given) {
  using Adapter = typename T::MoxNboAttrLogSa;
  Mox::NboAttrLog::Connection connection(nullptr, nullptr);
  Mox::ValidPtr<Adapter> const adapter = given->moxNboAttrLogSaIs({}, 1, connection.out(), nullptr);
  Ptr<Mox::Entity> const any = adapter->notifier();
  Ptr<T> const entity(adapter->notifier());
  check(any && entity == given);
  // Reports all waiting bytes as sent. Only then is the adapter expected to owe nothing, which
  // shows as a null flowOut.
  connection.sentIs(connection.toSend().size());
  check(adapter->moxNotifierEntity() == entity.get() && !adapter->flowOut());

  // Makes the adapter hold back the next change, so that it appears as owed instead of being
  // written at once.
  static_cast<Notifiee*>(adapter.get())->mox_bitSetIs(Adapter::alwaysDefer);
  adapter->doNotification(Mox::Entity::isNondestructingId, nullptr);
  Ptr<typename Adapter::FlowOut const> const owed = adapter->flowOut();
  check(owed && owed->hasDirtyAttributes());
  connection.sentIs(connection.toSend().size());
  // The adapter has let go of the finished record, but the pointer held here keeps it alive, so it
  // can be seen to be clean.
  check(owed && !owed->hasDirtyAttributes() && !adapter->flowOut());
}

void adapters() {
  adapterOf(Mox::make<Stp::MstiConfig>("Mst1", Stp::InstanceId(1)));
  adapterOf(Mox::make<Stp::Input::Config>("session"));
  adapterOf(Mox::make<Stp::Status>("status"));
  adapterOf(Mox::make<Stp::MstiPortHw>("Et1"));
  adapterOf(Mox::make<Stp::ProtoStatus>("protocol"));
  adapterOf(Stp::stpConfigCopyHandlerFactory());
}

// Checks the exact texts of errors and what a pointer that may not be null does when it is moved
// from.
void errors() {
  Ptr<Mox::Entity> const none;
  check(raises<Mox::RangeException>("null ValidPtr", [&] { Mox::ValidPtr<Mox::Entity>{none}; }));
  Mox::ValidPtr<Stp::StpiConfig> valid = Mox::make<Stp::StpiConfig>("Mst");
  Ptr<Mox::Entity const> const plain = Mox::ValidPtr<Stp::StpiConfig>(std::move(valid));
  // A moved ValidPtr keeps its object, as it may not become null. The temporary is gone by now, so
  // valid and plain make up the two references.
  check(valid->name() == "Mst" && plain->references() == 2);
  // The text must come back unchanged: read as a format, its lone percent sign would be an
  // incomplete conversion.
  check(raises<Mox::InternalException>("100%", [] { Mox::throwInternalException("100%"); }));
}

}  // namespace

int main() {
  entities();
  parents();
  reactors();
  maps();
  wrappers();
  values();
  types();
  logs();
  adapters();
  errors();
  // Gives 0 or 1 and not the count, since POSIX systems keep only eight bits of an exit status and
  // 256 failures would look like success.
  return failures != 0;
}
