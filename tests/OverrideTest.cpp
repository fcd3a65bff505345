// Nobody passes an override by: not callers, records, sweeps or reflection.

#include <sstream>

#include "Stp/StpHw.h"
#include "tests/LogFixture.h"
#include "tests/Reflection.h"
#include "tests/models/Pointing.h"

namespace {

namespace Input = Stp::Input;
using Mox::GenericIf;
using Mox::MoxAttr;
using Mox::MoxType;
using Mox::Name;
using Mox::String8;
using namespace test;
using Op = GenericIf::AttributeOp;

/// Notes the calls of its virtual operations on a collection of each kind. Ports with some names
/// are refused.
class Overrider : public Input::Config {
 public:
  // Keeps a reference, so the string must outlive the overrider.
  explicit Overrider(std::string& calls) : Config("session"), calls_(calls) {}

  Ptr<Input::PortConfig> portConfigIs(Name name) override {
    // Noted before either refusal below, so a refused call still shows in the list.
    note("is", name);
    if (name == "taken") Mox::throwNameInUseException(name);
    // For "none" the base is not called, so nothing is created and the caller gets null instead of
    // an error.
    return name == "none" ? nullptr : Config::portConfigIs(name);
  }
  Ptr<Input::PortConfig> portConfigDel(Name name) override {
    note("del", name);
    // Raised before the base call, so the member "kept" stays in the collection.
    if (name == "kept") Mox::throwRangeException(name);
    return Config::portConfigDel(name);
  }
  Ptr<Input::PortConfig> portConfigDel(PortConfigCollection::Iterator& at) override {
    // The comma makes the order certain: the name is read while the iterator still stands on the
    // member that the base call is about to delete.
    return note("delAt", at->name()), Config::portConfigDel(at);
  }
  void portConfigNotify(Name name) override {
    note("notify", name), Config::portConfigNotify(name);
  }

  using Pair = Ptr<Stp::BackupIntfConfig>;
  void backupToBackupIntfConfigIs(String8 key, Pair const& pair) override {
    note("is", key), Config::backupToBackupIntfConfigIs(key, pair);
  }
  Pair backupToBackupIntfConfigDel(String8 key) override {
    return note("del", key), Config::backupToBackupIntfConfigDel(key);
  }
  Pair backupToBackupIntfConfigDel(BackupToBackupIntfConfigCollection::Iterator& at) override {
    return note("delAt", at->key()), Config::backupToBackupIntfConfigDel(at);
  }
  void backupToBackupIntfConfigNotify(String8 key) override {
    note("notify", key), Config::backupToBackupIntfConfigNotify(key);
  }

  void disabledVlanIs(std::uint16_t vlan, bool value) override {
    note("is", vlan), Config::disabledVlanIs(vlan, value);
  }
  bool disabledVlanDel(std::uint16_t vlan) override {
    return note("del", vlan), Config::disabledVlanDel(vlan);
  }
  bool disabledVlanDel(Mox::HashMap<MoxDisabledVlan, std::uint16_t, bool>::Iterator& at) override {
    return note("delAt", at->key()), Config::disabledVlanDel(at);
  }
  void disabledVlanNotify(std::uint16_t vlan) override {
    note("notify", vlan), Config::disabledVlanNotify(vlan);
  }

 private:
  // The stream lets one function take names, strings and numbers. Each entry ends in ", ", also
  // the last, and the expected texts have to match that.
  void note(char const* what, auto const& key) {
    calls_ += (std::ostringstream() << what << ' ' << key << ", ").str();
  }

  std::string& calls_;
};

/// The overrider is the replica of a plain configuration.
class Overrides : public LogTest {
 protected:
  // Both configurations are named "session", so the overrider stands at the receiving end under
  // the name that plain has at the sending end.
  Overrides() {
    published->entityIs(plain);
    replicas->entityIs(overrider);
  }
  // This body runs before the members are destroyed, so the connection is cut while the overrider
  // and the string it writes to still exist.
  ~Overrides() override { cut(); }

  // Empties the list as well, so each check sees only the calls since the one before.
  std::string calls() { return std::exchange(calls_, ""); }
  static void fill(Input::Config& config) {
    // The pair has to exist before it can be referred to. Making it adds nothing to the list,
    // because the overrider does not override backupIntfConfigIs.
    config.backupToBackupIntfConfigIs("Et2", config.backupIntfConfigIs("Et1", "Et2"));
    config.disabledVlanIs(5, true);
    config.portConfigIs("Et1");
  }
  static void empty(Input::Config& config) {
    config.backupToBackupIntfConfigDelAll();
    config.disabledVlanDelAll();
    config.portConfigDelAll();
  }
  /// That operation and the notifier, for each key of `fill`.
  static std::string each(std::string const& operation) {
    // The order is that of `fill` and `empty`: reference, VLAN, port. For "is" it starts "is Et2,
    // notify Et2, is 5, notify 5" and ends with Et1.
    return operation + " Et2, notify Et2, " + operation + " 5, notify 5, " + operation +
           " Et1, notify Et1, ";
  }

  // Declared before the overrider, which refers to it, and therefore destroyed after it.
  std::string calls_;
  Ptr<Input::Config> const plain = Input::configFactory("session");
  Ptr<Overrider> overrider = make<Overrider>(calls_);
};

TEST_F(Overrides, AreCalledByRecordsAndSweeps) {
  connect();
  sync();
  fill(*plain);
  sync();
  EXPECT_EQ(calls(), each("is"));
  // Deletions that arrive as records use the overload with a key, hence "del" and not "delAt",
  // although the sender deletes everything at once.
  empty(*plain);
  sync();
  EXPECT_EQ(calls(), each("del"));

  cut();
  // Filled while disconnected, with plain empty: on connecting, the sweep must delete what the
  // sender does not have. The calls made by filling are thrown away first.
  fill(*overrider);
  calls();
  connect();
  sync();
  EXPECT_EQ(calls(), each("del"));
  expectInStep();
}

TEST_F(Overrides, AreCalledByReflectionAndDeleteAll) {
  auto const wrapper = MoxType::genericIf(Ptr<Mox::Entity>(overrider), false);
  // A write without a key passes a list of constructor arguments. The pair it answers becomes the
  // value that the next write puts under "Et2".
  auto const pair = wrapper->attributeOp({298, Op::write}, nullptr,
                                         list({wrap(Name("Et1")), wrap(String8("Et2"))}));
  Ptr<GenericIf> const vlan = wrap<std::uint16_t>(5);
  wrapper->attributeOp({299, Op::write}, wrap(String8("Et2")), pair);
  wrapper->attributeOp({300, Op::write}, vlan, wrap(true));
  wrapper->attributeOp({386, Op::write}, nullptr, list({wrap(Name("Et1"))}));
  EXPECT_EQ(calls(), each("is"));
  EXPECT_EQ(overrider->backupToBackupIntfConfig("Et2")->backupIntfName(), "Et2");

  EXPECT_NE(wrapper->attributeOp({299, Op::del}, wrap(String8("Et2")), nullptr), nullptr);
  // Deleting by reflection answers what stood there, here the true written above.
  EXPECT_EQ(wrapper->attributeOp({300, Op::del}, vlan, nullptr)->strRep(), "true");
  EXPECT_NE(wrapper->attributeOp({386, Op::del}, wrap(Name("Et1")), nullptr), nullptr);
  EXPECT_EQ(calls(), each("del"));

  fill(*overrider);
  calls();
  // Deleting everything directly walks the collection, so the overloads that take an iterator must
  // be called.
  empty(*overrider);
  EXPECT_EQ(calls(), each("delAt"));

  auto const none = [&] {
    // The "" is reached only if the write raises nothing. The null that the override answers for
    // "none" must come out as an error.
    return wrapper->attributeOp({386, Op::write}, nullptr, list({wrap(Name("none"))})), "";
  };
  EXPECT_EQ(outcome(none), "Mox::RangeException: null ValidPtr");
}

TEST_F(Overrides, LeaveAReceivedMemberItsAdapterBeforeReactorsHear) {
  struct Watch : Input::Config::Notifiee {
    // Changes the new port from within its own notification. The change can reach the sender only
    // if the port is already connected to the log by then.
    void onPortConfig(Name name) override { notifier()->portConfig(name)->networkPortIs(true); }
  };
  auto const watch = Mox::watch<Watch>(overrider);
  connect();
  sync();
  auto const port = plain->portConfigIs("Et1");
  sync();
  // The value was set on the replica's port, so seeing it here proves that it travelled back to
  // plain.
  EXPECT_TRUE(port->networkPort());
}

TEST_F(Overrides, ThatFailRefuseTheRecordAndNoOther) {
  connect();
  sync();
  // The parameter is unused: the change is made while the argument is evaluated, before the body
  // reads the counter and synchronizes.
  auto const isRefused = [&](auto const&) {
    std::uint64_t const before = replica->counters().refused;
    sync();
    return replica->counters().refused > before;
  };
  EXPECT_FALSE(isRefused(plain->portConfigIs("kept")));
  EXPECT_TRUE(isRefused(plain->portConfigIs("taken")));
  EXPECT_TRUE(isRefused(plain->portConfigIs("none")));
  EXPECT_TRUE(isRefused(plain->portConfigDel("kept")));
  EXPECT_FALSE(isRefused(plain->portConfigIs("Et1")));
  // The replica holds "kept", whose deletion was refused, and "Et1". The sender holds "taken",
  // "none" and "Et1", so the refusals leave the ends different.
  EXPECT_EQ(overrider->portConfig().members(), 2u);
  EXPECT_NE(overrider->portConfig("kept"), nullptr);
  EXPECT_EQ(plain->portConfig().members(), 3u);

  // A sweep takes the others.
  cut();
  plain->portConfigDelAll();
  // The replica now has "kept", "Et1" and "Et2" and the sender none. The sweep has to go on past
  // the refusal of "kept" and delete the other two.
  overrider->portConfigIs("Et2");
  connect();
  sync();
  // Three records were refused before the cut, so a count of 1 covers the new connection only.
  EXPECT_EQ(replica->counters().refused, 1u);
  EXPECT_EQ(overrider->portConfig().members(), 1u);
}

TEST_F(Overrides, ThatRaiseNameInUseForAReceivedPairDeleteNothing) {
  struct Refuser : Input::Config {
    using Config::Config;
    Ptr<Stp::BackupIntfConfig> backupIntfConfigIs(Name name, String8 backup) override {
      // The base makes the pair before the error is raised, unlike "taken" in the overrider. The
      // pair Et3 therefore exists when the receiver handles the error, and must survive that.
      auto const pair = Config::backupIntfConfigIs(name, backup);
      if (backup == "Et9") Mox::throwNameInUseException(name);
      return pair;
    }
  };
  auto const refuser = make<Refuser>("session");
  // The fixture's overrider has the same name, so it makes room for the refuser.
  replicas->entityDelAll();
  replicas->entityIs(refuser);
  plain->backupIntfConfigIs("Et1", "Et2");
  connect();
  sync();
  EXPECT_EQ(refuser->backupIntfConfig("Et1")->backupIntfName(), "Et2");
  plain->backupIntfConfigIs("Et3", "Et9");
  sync();
  EXPECT_EQ(replica->counters().refused, 1u);
  EXPECT_NE(refuser->backupIntfConfig("Et3"), nullptr);
}

TEST_F(Overrides, AreNotCalledAtTheEndWhereTheDerivedTypesMembersGoFirst) {
  struct Watch : Input::Config::Notifiee {
    void onPortConfig(Name) override { heard += "port "; }
    void onStpiConfig(Name) override { heard += "instance "; }
    void onBackupIntfConfig(Name) override { heard += "pair "; }
    void onBackupToBackupIntfConfig(String8) override { heard += "reference "; }
    void onDisabledVlan(std::uint16_t) override { heard += "VLAN "; }
    std::string heard;
  };
  fill(*overrider);
  overrider->stpiConfigIs("Mst");
  auto const watch = Mox::watch<Watch>(overrider);
  // The reactor must not keep the overrider alive, or clearing the last pointer below would not
  // destroy it.
  watch->isWeakReferenceIs(true);
  calls();
  // Drops the reference held by the replicas; the fixture's own goes next, and with it the object.
  replicas->entityDelAll();
  overrider = nullptr;
  EXPECT_EQ(watch->heard, "port instance pair ");
  // Once the derived part is destroyed, virtual calls from the base destructor no longer reach its
  // overrides, so nothing is noted. Reactors still hear of ports, instances and pairs, but not of
  // references or VLANs.
  EXPECT_EQ(calls(), "");
}

/// A forwarding plane that notes what it is asked.
class ForwardingPlane : public LogTest {
 protected:
  struct Hw : Stp::Hw {
    using Stp::Hw::Hw;
    Ptr<Stp::MstiHw> mstiHwIs(Mox::Name name) override {
      calls += "is " + name + ", ";
      return Stp::Hw::mstiHwIs(name);
    }
    Ptr<Stp::MstiHw> mstiHwDel(Mox::Name name) override {
      calls += "del " + name + ", ";
      return Stp::Hw::mstiHwDel(name);
    }
    Ptr<Stp::MstiHw> mstiHwDel(MstiHwCollection::Iterator& at) override {
      calls += "del at " + at->name() + ", ";
      return Stp::Hw::mstiHwDel(at);
    }
    void mstiHwNotify(Mox::Name name) override {
      calls += "notify " + name + ", ";
      Stp::Hw::mstiHwNotify(name);
    }
    String8 calls;
  };
  struct Port : Stp::MstiPortHw {
    using Stp::MstiPortHw::MstiPortHw;
    void portStateIs(Stp::PortState state) override {
      calls += stringValue(state) + ", ";
      Stp::MstiPortHw::portStateIs(state);
    }
    void activeIs(bool active) override {
      calls += active ? "on, " : "off, ";
      Stp::MstiPortHw::activeIs(active);
    }
    String8 calls;
  };

  std::string calls() {
    // The plane's calls come first and the port's after them, whatever order they were made in.
    // Both lists are emptied.
    return (std::exchange(hw->calls, "") + std::exchange(port->calls, "")).data();
  }

  Ptr<Hw> const hw = make<Hw>("hw");
  Ptr<Port> const port = make<Port>("port");
};

TEST_F(ForwardingPlane, CallersAndReflectionGoThroughItsOverrides) {
  // Calls go through references to the base types, so only virtual dispatch can reach the
  // overrides.
  Stp::Hw& plain = *hw;
  plain.mstiHwIs("Mst1");
  plain.mstiHwDelAll();
  static_cast<Stp::MstiPortHw&>(*port).activeIs(true);
  EXPECT_EQ(calls(), "is Mst1, notify Mst1, del at Mst1, notify Mst1, on, ");

  auto const wrapper = Mox::MoxType::genericIf(hw.get(), false);
  Ptr<GenericIf> const name = Mox::Name::_fwkType()->genericIf("Mst2", false);
  wrapper->attributeOp({258, Op::write}, nullptr, list({name}));
  // Reflection deletes by key and gives "del", where mstiHwDelAll above gave "del at".
  wrapper->attributeOp({258, Op::del}, name, nullptr);
  Mox::MoxType::genericIf(port.get(), false)
      ->attributeOp({258, Op::write}, nullptr,
                    Stp::_fwkType_PortState()->genericIf("learning", false));
  EXPECT_EQ(calls(), "is Mst2, notify Mst2, del Mst2, notify Mst2, learning, ");
}

TEST_F(ForwardingPlane, RecordsAndSweepsGoThroughItsOverrides) {
  auto const wanted = Stp::hwFactory("hw");
  auto const wantedPort = Stp::mstiPortHwFactory("port");
  published->entityIs(wanted);
  published->entityIs(wantedPort);
  replicas->entityIs(hw);
  replicas->entityIs(port);
  // Made without mstiHwIs, so no "is Stale" is noted. The sender has no such member, so the sweep
  // deletes it.
  hw->newMstiHw("Stale");
  connect();
  sync();
  // The port's state arrives through the setters although nothing has been set on wantedPort yet.
  EXPECT_EQ(calls(), "del Stale, notify Stale, discarding, off, ");

  wanted->mstiHwIs("Mst1");
  // Made and deleted before one synchronization: both records must still arrive, each with its
  // notification.
  wanted->mstiHwDel("Mst1");
  wantedPort->portStateIs(Stp::PortState::forwarding);
  wantedPort->activeIs(true);
  sync();
  EXPECT_EQ(calls(), "is Mst1, notify Mst1, del Mst1, notify Mst1, forwarding, on, ");
}

TEST(SingleReference, TheEngineGoesThroughAnOverriddenSetter) {
  struct Counting : Pointing::Pointer {
    using Pointer::Pointer;
    void targetIs(Ptr<Pointing::Target> const& given) override {
      ++calls;
      Pointer::targetIs(given);
    }
    int calls = 0;
  };
  auto const pointer = make<Counting>("pointer");
  auto const target = make<Pointing::Target>("target");
  MoxAttr const& row = *Counting::moxTable.find("target");
  MoxType::genericIf(pointer.get(), false)
      ->attributeOp({row.id, Op::write}, nullptr, MoxType::genericIf(target.get(), false));
  EXPECT_EQ(pointer->target(), target);
  // A single reference is handled as a collection without keys, so it is removed under noKey. That
  // has to go through targetIs as well, which makes the second of the two calls counted below.
  Mox::Collection::of(*pointer, row).remove(*pointer, row.id, &Mox::noKey);
  EXPECT_FALSE(pointer->target());
  EXPECT_EQ(pointer->calls, 2);
}

}  // namespace
