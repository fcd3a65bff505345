// The bridge's configuration, the tree that sessions write, and backup pairs.

#include <sstream>

#include "Stp/StpStatus.h"
#include "tests/Outcome.h"
#include "tests/Records.h"
#include "tests/Reflection.h"

namespace {

namespace Input = Stp::Input;
using Mox::make;
using Mox::MoxType;
using Mox::Name;
using Mox::Ptr;
using Mox::String8;
using test::Bytes;
using test::number;
using test::text;
using test::operator+;
using test::list;
using test::wrap;
using Op = Mox::GenericIf::AttributeOp;

// One expected type: its full name, the name of its direct base, whether it can be made from a
// name alone, and the text that TypesStartAsDeclared must print for its attributes. Where isRoot
// is false, making it from a name must end in a TypeException that carries the short name.
struct Declared {
  char const* type;
  char const* base;
  bool isRoot;
  char const* attributes;  // number, name and first value; "-" is a collection, "!" cannot be set
};

// The attributes are compared as one exact string, so row order, spaces and the ", " behind the
// last entry all count. Inherited rows are left out: Stp::Config starts at 386 because 258 to 306
// stand under Stp::ConfigBase, and a type that adds none has "". EachTypeArrivesAsItself publishes
// an entity for every row as well, so a new row is also tested over the log.
Declared const declared[] = {
    {"Stp::BackupIntfConfig", "Mox::Entity", false,
     "258 backupIntfName 'Et2'!, 259 backupPreferredVlans -, 260 preemptionDelay 0, "
     "261 defaultPreemptionDelay 0!, 262 macMoveBurst 0, 263 defaultMacMoveBurst 0!, "
     "264 interMacMoveBurstDelay 20, 265 defaultInterMacMoveBurstDelay 20!, "
     "266 initialMacMoveDelay 0, 267 defaultInitialMacMoveDelay 0!, "
     "268 dstMacAddress ff:ff:ff:ff:ff:ff, 269 defaultDstMacAddress ff:ff:ff:ff:ff:ff!, "},
    {"Stp::BackupIntfStatus", "Mox::Entity", false,
     "258 backupIntfName 'Et2'!, 259 primaryState 'backupIntfInactive', "
     "260 backupState 'backupIntfInactive', 261 primaryActiveVlan -, 262 backupActiveVlan -, "},
    {"Stp::ConfigBase", "Mox::Entity", false,
     "258 maxAge 20, 259 maxAgeLow 6!, 260 maxAgeHigh 40!, 261 defaultMaxAge 20!, "
     "262 bridgeForwardDelay 15, 263 minBridgeForwardDelay 4!, 264 maxBridgeForwardDelay 30!, "
     "265 defaultBridgeForwardDelay 15!, 266 defaultForceProtocolVersion 'mstp'!, "
     "267 forceProtocolVersion 'mstp', 268 version 'none', 269 loopGuardEnabled false, "
     "270 loopGuardEnabledDefault false!, 271 portChannelGuardEnabledDefault false!, "
     "272 portChannelGuardEnabled false, 273 txHoldCount 6, 274 minTxHoldCount 1!, "
     "275 maxTxHoldCount 10!, 276 defaultTxHoldCount 6!, 277 maxHops 20, 278 maxHopsLow 1!, "
     "279 maxHopsHigh 40!, 280 defaultMaxHops 20!, 281 bridgeHelloTime 2000, "
     "282 minBridgeHelloTime 200!, 283 maxBridgeHelloTime 10000!, "
     "284 defaultBridgeHelloTime 2000!, 285 rateLimitInterval 0, 286 rateLimitMaxCount 0, "
     "287 rateLimitEnabled true, 288 rateLimitEnabledDefault true!, 289 bridgeAssurance true, "
     "290 bridgeAssuranceDefault true!, 291 portfastBpduguard false, "
     "292 portfastBpduguardDefault false!, 293 portfastBpdufilter false, "
     "294 portfastBpdufilterDefault false!, 295 mstConfigSpec Value('Stp::MstConfigSpec', "
     "** {'regionId': '', 'configRevision': 0, 'vidToMstiMap': ''}), "
     "296 spanTreeLogging 'loggingOff', 297 spanTreeLoggingDefault 'loggingOff'!, "
     "298 backupIntfConfig -, 299 backupToBackupIntfConfig -, 300 disabledVlan -, "
     "301 mstPvstBorder false, 302 mstPvstBorderDefault false!, 303 maxPvstPerPort 256, "
     "304 defaultMaxPvstPerPort 256!, 305 maxPvstPerPortLow 64!, 306 maxPvstPerPortHigh 1024!, "},
    {"Stp::Config", "Stp::ConfigBase", true,
     "386 bridgeAddr 00:00:00:00:00:00, 387 bridgeName '', 388 migrateTime 3, 389 portConfig -, "
     "390 stpiConfig -, 391 counterUpdateRequestTime 0, 392 rcvdInfoWhileReset 0, "
     "393 rcvdInfoWhileExpiry 0, "},
    {"Stp::Input::PortConfig", "Stp::PortConfigBase", true, ""},
    {"Stp::Input::MstiPortConfig", "Stp::MstiPortConfigBase", false, ""},
    {"Stp::Input::MstiConfig", "Stp::MstiConfigBase", false, "386 mstiPortConfig -, "},
    {"Stp::Input::StpiPortConfig", "Stp::StpiPortConfigBase", false, ""},
    {"Stp::Input::StpiConfig", "Mox::Entity", true, "258 stpiPortConfig -, 259 mstiConfig -, "},
    {"Stp::Input::Config", "Stp::ConfigBase", true,
     "386 portConfig -, 387 stpiConfig -, 388 bridgeAddr 00:00:00:00:00:00, "},
    {"Stp::Input::ConfigReq", "Mox::Entity", true, "258 counterUpdateRequestTime 0, "},
    {"Stp::Input::ExternalConfig", "Stp::Input::Config", true,
     "514 counterUpdateRequestTime 0, 515 rcvdInfoWhileReset 0, 516 rcvdInfoWhileExpiry 0, "
     "517 rcvdInfoWhileExpiryDefault 30, "},
};

/// An entity of the type with that full name, and named after it.
Ptr<Mox::Entity> newEntity(char const* type) {
  Mox::TypeTable const& table = Mox::ValidPtr<MoxType const>(MoxType::typeNode(type))->table();
  String8 const backup = "Et2";
  Stp::InstanceId const instance(7);
  // The argument is passed untyped, so it must point at the very type that the constructor
  // expects: an InstanceId if the table knows instanceId, else a String8. BackupIntfConfig shows
  // the latter as backupIntfName 'Et2'.
  void const* const argument =
      table.find("instanceId") ? static_cast<void const*>(&instance) : &backup;
  // The address of the single pointer serves as an argument array of length one. The full type
  // name becomes the entity's name, and EachTypeArrivesAsItself later looks up
  // "Stp::Input::Config" by it.
  return table.make(type, &argument);
}

// Prints the table of a fresh entity in the notation of the declarations, then tries both ways of
// creating the type from nothing but a name: newEntity, and the generic interface with an argument
// list.
TEST(Config, TypesStartAsDeclared) {
  for (Declared const& each : declared) {
    SCOPED_TRACE(each.type);
    Ptr<Mox::Entity> const entity = newEntity(each.type);
    MoxType const& type = *entity->fwkType();
    std::ostringstream found;
    for (Mox::MoxAttr const& row : type.table().attributes) {
      found << row.id << ' ' << row.name << ' ';
      // A collection has no single value to print, so only its number, name and kind are checked
      // here. A plain row comes out as, for example, "259 maxAgeLow 6!, ", with the mark taken
      // from isReadOnly.
      if (row.isCollection()) {
        found << "-, ";
      } else {
        found << row.type->text(row.field(entity.get())) << (row.isReadOnly() ? "!, " : ", ");
      }
    }
    EXPECT_EQ(found.str(), each.attributes);
    EXPECT_STREQ(type.base()->table().name, each.base);
    // Cuts behind the last colon, so "Stp::Input::Config" gives "Config". A declared type must
    // therefore be qualified: without a colon strrchr returns null.
    std::string const shortName = std::strrchr(each.type, ':') + 1;
    EXPECT_EQ(type.name().view(), shortName);

    // A root type yields its full name here; for another one the text is the exception, such as
    // "Mox::TypeException: MstiConfig".
    EXPECT_EQ(outcome([&] { return type.newEntity(Name("new"))->fwkType()->table().name; }),
              each.isRoot ? each.type : "Mox::TypeException: " + shortName);
    auto const fromList = [&] {
      return type.genericIf(list({wrap(Name("new"))}).get(), true)->type()->table().name;
    };
    // Compares two truth values, so it fails when a root cannot be made from the list and also
    // when another type can. The error text of this second way is left open.
    EXPECT_EQ(outcome(fromList) == each.type, each.isRoot);
  }
}

// The names, numbers and first values of the bridge's ports and instances; "-" is a collection.
std::map<std::string, std::string> const portsAndInstances = {
    {"PortConfigBase",
     "258 extPathCost 0, 259 defaultAdminPointToPoint 'autoDetect', "
     "260 adminPointToPointMac 'autoDetect', 261 adminEdgePort false, "
     "262 adminEdgePortDefault false, 263 autoEdgePort true, 264 autoEdgePortDefault true, "
     "265 networkPort false, 266 networkPortDefault false, 267 mcheckVer 0, "
     "268 bpduguard 'bpduguardDefault', 269 bpdufilter 'bpdufilterDefault', "
     "270 guard 'guardDefault', 271 rateLimitEnabled 'rateLimitDefault', 272 rateLimitInterval 0, "
     "273 rateLimitMaxCount 0, 274 portPriority 128, 275 spanTreeLogging 'loggingUseGlobal', "
     "276 spanTreeLoggingDefault 'loggingUseGlobal', 277 acceptTaggedPdu false, "
     "278 acceptTaggedPduDefault false, 279 allowedTag 0, 280 allowedTagDefault 0, "},
    {"PortConfig",
     "386 portNumber 0, 387 addr 00:00:00:00:00:00, 388 portChannelGuardEligible false, "
     "389 linkPathCost 2000, 390 portHelloTime 2, 391 minPortHelloTime 1, 392 maxPortHelloTime 10, "
     "393 defaultPortHelloTime 2, 394 restrictedRole false, 395 restrictedTcn false, "},
    {"PortModeConfig", "258 portMode -, "},
    {"MstiPortConfigBase", "258 intPathCost 0, 259 portPriority 255, "},
    {"MstiPortConfig", "386 enabled false, 387 enabledNonce 0, 388 portStateReflected false, "},
    {"MstiConfigBase", "258 instanceId 7, 259 bridgePriority 32768, "},
    {"MstiConfig", "386 enabled false, 387 mstiPortConfig -, "},
    {"StpiPortConfigBase", "258 extPathCost 0, "},
    {"StpiPortConfig",
     "386 useIeeeBpdus false, 387 usePvstBpdus false, 388 vlanId 0, 389 untagged false, "
     "390 portMode 'portModeUnknown', 391 mstiPortConfig -, "},
    {"StpiConfig", "258 stpiPortConfig -, 259 mstiConfig -, "},
};

// Does for the base types and the bridge's own ports and instances what TypesStartAsDeclared does
// for the others, but without the "!" mark, so whether an attribute can be set is not checked
// here. It also checks the state of a new entity: one reference, no owner.
TEST(Config, PortsAndInstancesStartFromTheirDefaults) {
  Stp::InstanceId const instance(7);
  // The same array goes to every maker in the loop. The instance shows up as "instanceId 7" under
  // MstiConfigBase.
  void const* const arguments[] = {&instance};
  for (auto const& [name, attributes] : portsAndInstances) {
    MoxType const* const type = MoxType::typeNode(("Stp::" + name).c_str());
    // An unknown name gives null, and the assertion ends the test before the pointer is used.
    ASSERT_NE(type, nullptr) << name;
    Ptr<Mox::Entity> const entity = type->table().make("new", arguments);
    std::ostringstream found;
    for (Mox::MoxAttr const& attribute : type->table().attributes) {
      found << attribute.id << " " << attribute.name << " "
            << (attribute.isCollection() ? String8("-")
                                         : attribute.type->text(attribute.field(entity.get())))
            << ", ";
    }
    EXPECT_EQ(found.str(), attributes) << name;
    EXPECT_EQ(type->name(), name.c_str());
    EXPECT_EQ(entity->fwkType(), type);
    // The local Ptr is the only holder, so making an entity must leave no further reference
    // behind.
    EXPECT_EQ(entity->references(), 1u);
    EXPECT_EQ(entity->parent(), nullptr);
    // 257 lies just below 258, the lowest number in the lists above, so it stands for a number
    // that the type does not have.
    EXPECT_EQ(entity->attributeString(257), "unknown");
  }
}

// Steps over each limit by one and expects an exception and an unchanged entity, then sets the
// limit itself and expects it to be taken.
TEST(Config, LimitsHoldAtBothEnds) {
  using Config = Stp::ConfigBase;
  struct {
    // The lambdas capture nothing, so they convert to this plain function pointer, and unsigned
    // covers the different parameter types. Some of them narrow the number: a value of 256 would
    // reach maxHopsIs as 0, so high + 1 has to fit the attribute's own type, as 41 does.
    void (*set)(Config&, unsigned);
    unsigned low, high;
    char const* message;
  } const cases[] = {
      {[](Config& c, unsigned n) { c.maxAgeIs(n); }, 6, 40,
       "ConfigBase::maxAge < ConfigBase::maxAgeLow or > ConfigBase::maxAgeHigh not allowed"},
      {[](Config& c, unsigned n) { c.bridgeForwardDelayIs(n); }, 4, 30,
       "ConfigBase::bridgeForwardDelay < ConfigBase::minBridgeForwardDelay or > "
       "ConfigBase::maxBridgeForwardDelay not allowed"},
      {[](Config& c, unsigned n) { c.txHoldCountIs(Stp::PacketsPerSecond(std::uint8_t(n))); }, 1,
       10,
       "ConfigBase::txHoldCount < ConfigBase::minTxHoldCount or > ConfigBase::maxTxHoldCount not "
       "allowed"},
      {[](Config& c, unsigned n) { c.maxHopsIs(std::uint8_t(n)); }, 1, 40,
       "ConfigBase::maxHops < ConfigBase::maxHopsLow or > ConfigBase::maxHopsHigh not allowed"},
      {[](Config& c, unsigned n) { c.bridgeHelloTimeIs(n); }, 200, 10000,
       "ConfigBase::bridgeHelloTime < ConfigBase::minBridgeHelloTime or > "
       "ConfigBase::maxBridgeHelloTime not allowed"},
      {[](Config& c, unsigned n) { c.maxPvstPerPortIs(std::uint16_t(n)); }, 64, 1024,
       "ConfigBase::maxPvstPerPort < ConfigBase::maxPvstPerPortLow or > "
       "ConfigBase::maxPvstPerPortHigh not allowed"},
  };
  auto const config = Stp::configFactory("bridge");
  // The predicate accepts whatever it is asked about, so the description is not narrowed to some
  // attributes and a stray change elsewhere would show as well.
  auto const state = [&] { return test::describe(*config, [](auto&) { return true; }); };
  for (auto const& each : cases) {
    SCOPED_TRACE(each.message);
    // For maxAge this gives (6, 5) and then (40, 41). The numbers are unsigned, so a low limit of
    // 0 would wrap around to the largest value instead of going below the range.
    for (auto const& [limit, beyond] :
         {std::pair(each.low, each.low - 1), std::pair(each.high, each.high + 1)}) {
      std::string const before = state();
      // The setter returns nothing; the comma expression gives the lambda the value "", which is
      // what would be compared if no exception came.
      EXPECT_EQ(outcome([&] { return each.set(*config, beyond), ""; }),
                std::string("Mox::RangeException: ") + each.message);
      EXPECT_EQ(state(), before);
      each.set(*config, limit);
      // This holds only if the limit differs from the value before it. The first values lie
      // strictly between the limits, as 20 does between 6 and 40, and the second round moves from
      // the low end to the high one.
      EXPECT_NE(state(), before);
    }
  }
}

// Without an owner the full name is the bare name, with no path in front of it.
TEST(Config, MakersGiveEntitiesWithoutAnOwner) {
  Ptr<Input::MstiConfig> const msti = Input::MstiConfig::MstiConfigIs("Mst7", Stp::InstanceId(7));
  EXPECT_EQ(msti->fullName(), "Mst7");
  EXPECT_EQ(msti->instanceId(), Stp::InstanceId(7));
  EXPECT_EQ(Input::MstiPortConfig::MstiPortConfigIs("Et1")->fullName(), "Et1");
  EXPECT_EQ(Input::StpiPortConfig::StpiPortConfigIs("Et1")->fullName(), "Et1");
}

// Stp::Config and Stp::Input::Config share the base ConfigBase but are not derived from one
// another. A reactor written for the first is attached to an entity of the second and may hear
// only changes of the base's attributes.
TEST(Config, AReactorOnTheTwinHearsOnlyWhatTheyShare) {
  struct Watch : Stp::Config::Notifiee {
    void onVersion() override { heard += "version "; }
    void onDefaultForceProtocolVersion() override { heard += "default "; }
    void onBridgeAddr() override { heard += "address "; }
    void onBridgeName() override { heard += "name "; }
    void onMigrateTime() override { heard += "time "; }
    std::string heard;
  };
  auto const config = Input::configFactory("session");
  auto const watch = Mox::watch<Watch>(config);
  // These three changes carry the numbers 386, 387 and 388, which Stp::Config uses for bridgeAddr,
  // bridgeName and migrateTime. If changes were passed on by number alone, the reactor would hear
  // "address name time ".
  config->portConfigIs("Et1");
  config->stpiConfigIs("Mst");
  config->bridgeAddrIs(Movra::EthAddr({2, 0, 0, 0, 0, 1}));
  config->versionIs(Stp::Version::rstp);
  config->defaultForceProtocolVersionIs(Stp::Version::rstp);
  // The text grows in the order of the calls, so this also checks that the two shared changes are
  // heard once each and in sequence.
  EXPECT_EQ(watch->heard, "version default ");
}

// The wrapped type is ExternalConfig, while disabledVlan comes from ConfigBase and portConfig from
// Input::Config, so the changes held back belong to two different levels above it.
TEST(Config, AWrapperReportsHeldBackChangesOfInheritedCollections) {
  auto const config = Input::externalConfigFactory("session");
  Ptr<Mox::GenericIfEntity> const wrapper(MoxType::genericIf(Ptr<Mox::Entity>(config), false));
  auto const client = make<test::Reports>();
  wrapper->clientIs(client);
  // Must come before the changes; the empty text below shows that nothing is reported until the
  // hold is lifted.
  wrapper->isHeldBackIs(true);
  config->disabledVlanIs(5, true);
  config->portConfigIs("Et1");
  EXPECT_EQ(client->heard, "");
  wrapper->isHeldBackIs(false);
  // Looks for number and key only, 300 with 5 and 386 with 'Et1', so the order of the reports and
  // the text around them stay open.
  EXPECT_NE(client->heard.find(" 300 5, "), std::string::npos) << client->heard;
  EXPECT_NE(client->heard.find(" 386 'Et1', "), std::string::npos) << client->heard;
}

using ConfigLog = test::LogTest;

// Publishes everything before the connection exists, so the types travel with the first state. The
// twins share their short names with types in Stp::Input; both kinds are present at once, so a
// mix-up by short name would show.
TEST_F(ConfigLog, EachTypeArrivesAsItself) {
  for (Declared const& each : declared) published->entityIs(newEntity(each.type));
  for (char const* const twin : {"Stp::PortConfig", "Stp::MstiPortConfig", "Stp::MstiConfig",
                                 "Stp::StpiPortConfig", "Stp::StpiConfig"}) {
    published->entityIs(newEntity(twin));
  }
  Ptr<Input::Config> const config(published->entity("Stp::Input::Config"));
  // Adds members at three nested levels, so that types which are normally owned also arrive inside
  // their owners.
  config->stpiConfigIs("Mst")->mstiConfigIs("Mst1", Stp::InstanceId(1))->mstiPortConfigIs("Et1");
  config->defaultForceProtocolVersionIs(Stp::Version::stp);
  connect();
  sync();
  expectInStep();  // the descriptions hold the full names of the types
  // The source was set to stp, but attribute 266 is not among those sent, so the copy keeps the
  // value it was constructed with.
  EXPECT_EQ(replicaOf<Input::Config>("Stp::Input::Config")->defaultForceProtocolVersion(),
            Stp::Version::mstp);
}

// Changes one attribute at a time and compares the bytes of the record. Plain numbers and VLAN
// entries have flag 0 and their length in the head; the other values here have flag 1 and a length
// of 0.
TEST_F(ConfigLog, OnlyPlainNumbersAndVlanEntriesHaveAFixedSize) {
  auto const config = Stp::configFactory("bridge");
  auto const pair = config->backupIntfConfigIs("Et1", "Et2");
  auto const status = make<Stp::BackupIntfStatus>("Et1", "Et2");
  published->entityIs(config);
  published->entityIs(status);
  connect();
  sync();
  // Behind length and entity id: number, flag, length of the value, five bytes of 0, payload.
  auto const expect = [&](Bytes head, Bytes const& payload) {
    // The added bytes are zero, which supplies the five that stand before the payload.
    head.resize(head.size() + 5);
    head.insert(head.end(), payload.begin(), payload.end());
    // Takes what is pending, so an expectation must follow each single change. A second record
    // would make the rest longer than the head and fail the comparison.
    Bytes const bytes = carry(*publisher, *replica);
    ASSERT_GE(bytes.size(), 12u);
    EXPECT_EQ(Bytes(bytes.begin() + 12, bytes.end()), head);
    expectInStep();
  };
  // 300 is 1 * 256 + 44, and the length 3 covers two bytes of key, high byte first, and one for
  // the flag of the entry.
  config->disabledVlanIs(0x1234, true);
  expect({0, 0, 1, 44, 0, 0, 0, 0, 3}, {0x12, 0x34, 1});
  // A removal carries the negated number: -300 is 0xfffffed4, or 255, 255, 254, 212. Only the key
  // follows, hence the length 2.
  config->disabledVlanDel(0x1234);
  expect({255, 255, 254, 212, 0, 0, 0, 0, 2}, {0x12, 0x34});
  // An entry with the value false is still an entry and is sent as one, unlike a removal.
  pair->backupPreferredVlansIs(0, false);
  expect({0, 0, 1, 3, 0, 0, 0, 0, 3}, {0, 0, 0});
  status->primaryActiveVlanIs(65535, true);
  expect({0, 0, 1, 5, 0, 0, 0, 0, 3}, {255, 255, 1});
  status->backupActiveVlanIs(1, false);
  expect({0, 0, 1, 6, 0, 0, 0, 0, 3}, {0, 1, 0});
  config->maxHopsIs(7);
  expect({0, 0, 1, 21, 0, 0, 0, 0, 1}, {7});
  // The payload is a single byte as for maxHops, yet PacketsPerSecond is a type of its own and not
  // a plain number, so the flag is 1 and the length stays 0.
  config->txHoldCountIs(Stp::PacketsPerSecond(7));
  expect({0, 0, 1, 17, 1, 0, 0, 0, 0}, {7});
  config->forceProtocolVersionIs(Stp::Version::none);
  expect({0, 0, 1, 11, 1, 0, 0, 0, 0}, {255, 255, 255, 255});
  // The active state has the value 0. The attribute starts as inactive, so this is a real change
  // although the payload is all zeros.
  status->primaryStateIs(Stp::BackupIntfStatus::BackupIntfState::backupIntfActive);
  expect({0, 0, 1, 3, 1, 0, 0, 0, 0}, {0, 0, 0, 0});
  pair->dstMacAddressIs(Movra::EthAddr({1, 2, 3, 4, 5, 6}));
  expect({0, 0, 1, 12, 1, 0, 0, 0, 0}, {1, 2, 3, 4, 5, 6});
  // A string key has a length of four bytes in front of its characters. The number is -298, again
  // for a removal.
  config->backupIntfConfigDel("Et1");
  expect({255, 255, 254, 214, 1, 0, 0, 0, 0}, {0, 0, 0, 3, 'E', 't', '1'});
}

// Reads the publisher's bytes right after connecting, without passing them to the replica, and
// lists the attribute numbers for each entity.
TEST_F(ConfigLog, TheFirstStateHasWhatIsSentInTheOrderOfItsNumbers) {
  auto const config = Stp::configFactory("bridge");
  auto const pair = config->backupIntfConfigIs("Et1", "Et2");
  auto const status = make<Stp::BackupIntfStatus>("Et1", "Et2");
  published->entityIs(config);
  published->entityIs(status);
  connect();
  std::vector<test::Record> const records = test::recordsOf(written(*publisher));
  auto const sent = [&](Mox::Entity const& entity) {
    std::string numbers;
    for (test::Record const& each : records) {
      if (each.entity != entity.entityId(publisher->out())) continue;
      bool const isMarker = each.attribute == Mox::NboAttrLog::markerId;
      // Markers enclose the members of a collection; the fifth payload byte tells the end, if not
      // 0, from the start. An empty collection thus gives "[ ] ".
      numbers += !isMarker ? std::to_string(each.attribute) + " " : each.payload[4] ? "] " : "[ ";
    }
    return numbers;
  };
  // Read-only attributes such as 259 to 261 are missing. 298 holds one pair; the empty brackets
  // behind it are 299 and 300, and those after 388 are 389 and 390.
  EXPECT_EQ(sent(*config),
            "6 258 262 267 268 269 272 273 277 281 285 286 287 289 291 293 295 296 "
            "[ 298 ] [ ] [ ] 301 303 386 387 388 [ ] [ ] 391 392 393 135 ");
  EXPECT_EQ(sent(*pair), "6 [ ] 260 262 264 266 268 ");
  EXPECT_EQ(sent(*status), "6 259 260 [ ] [ ] 135 ");
}

// Feeds hand-made records to the replica, since the setters at the source would refuse some of
// these values. Out of range keeps the old value and counts as refused; an enum number without a
// name is stored and counted as unknown.
TEST_F(ConfigLog, AReceiverKeepsLimitsAndStoresNumbersWithoutAName) {
  auto const config = Stp::configFactory("bridge");
  auto const status = make<Stp::BackupIntfStatus>("Et1", "Et2");
  published->entityIs(config);
  published->entityIs(status);
  connect();
  sync();
  struct {
    Mox::Entity const& entity;
    Mox::AttributeId id;
    Bytes payload;
    char const* held;
    unsigned refused, unknown;
  } const cases[] = {
      {*config, 258, number(50, 4), "20", 1, 0},
      {*config, 273, {11}, "6", 1, 0},
      {*config, 266, {1, 2, 3}, "'mstp'", 0, 0},
      {*config, 267, number(0xffffffff, 4), "'none'", 0, 0},
      {*config, 268, number(7, 4), "'Version(7)'", 0, 1},
      {*config, 296, number(7, 4), "'IntfLoggingMode(7)'", 0, 1},
      {*status, 260, number(7, 4), "'BackupIntfStatus::BackupIntfState(7)'", 0, 1},
  };
  for (auto const& each : cases) {
    SCOPED_TRACE(each.id);
    // The counters run on through all cases, so a copy is kept and only the difference is
    // compared.
    auto const before = replica->counters();
    replica->receivedIs(
        test::record(each.entity.entityId(publisher->out()), each.id, each.payload));
    auto const copy = MoxType::genericIf(replicas->entity(each.entity.name()), true);
    EXPECT_EQ(copy->attributeOp({each.id, Op::read}, nullptr, nullptr)->strRep(), each.held);
    EXPECT_EQ(replica->counters().refused - before.refused, each.refused);
    EXPECT_EQ(replica->counters().unknownEnums - before.unknownEnums, each.unknown);
    // Neither a refusal nor an unknown number makes the replica send something back.
    EXPECT_TRUE(written(*replica).empty());
  }
}

// Connects and empties the log first, so that the announcement is the first record written
// afterwards.
TEST_F(ConfigLog, AnAnnouncementNamesEachLevelOfTheType) {
  connect();
  sync();
  published->entityIs(Input::externalConfigFactory("session"));
  Bytes const names =
      text("Stp::Input::ExternalConfig") + text("Stp::Input::Config") + text("Stp::ConfigBase");
  // The section is a byte 1, the length of the names in four bytes, and the names from the type
  // itself up to ConfigBase. Mox::Entity, the base of that one, is not listed.
  Bytes const section = Bytes{1} + number(names.size(), 4) + names;
  Bytes payload = test::recordsOf(written(*publisher)).at(0).payload;
  // The payload goes on behind the names; the rest is cut off because only this section is
  // compared.
  payload.resize(section.size());
  EXPECT_EQ(payload, section);
}

// Detaches a member from the log, shows that its change no longer arrives, and attaches it again
// through the most derived type. None of the three collections is declared by ExternalConfig
// itself.
TEST_F(ConfigLog, ATypeAttachesTheMembersOfCollectionsThatItInherits) {
  auto const config = Input::externalConfigFactory("session");
  auto const pair = config->backupIntfConfigIs("Et1", "Et2");
  auto const port = config->portConfigIs("Et1");
  auto const msti = config->stpiConfigIs("Mst")->mstiConfigIs("Mst1", Stp::InstanceId(1));
  published->entityIs(config);
  connect();
  sync();
  struct {
    char const* collection;
    Ptr<Mox::Entity> member;
    std::function<void()> change;
  } const cases[] = {
      {"backupIntfConfig", pair, [&] { pair->macMoveBurstIs(9); }},
      {"portConfig", port, [&] { port->networkPortIs(true); }},
      {"stpiConfig", msti->parent(), [&] { msti->mstiPortConfigIs("Et1"); }},
  };
  MoxType const& type = *Input::ExternalConfig::_fwkType();
  for (auto const& each : cases) {
    SCOPED_TRACE(each.collection);
    each.member->moxNboAttrLogSaDel(publisher->out());
    each.change();
    sync();
    // Without this check the test would pass even if detaching had no effect.
    EXPECT_NE(describe(*published), describe(*replicas));
    type.childAttrLogIs(type.attr(each.collection), each.member, publisher->out());
    sync();
    expectInStep();
  }
}

// The map alone fills maxRecord, so together with the rest of its record it cannot fit. The port
// must arrive all the same, and the copy's map stays empty.
TEST_F(ConfigLog, ARegionTooLongForARecordHoldsUpNothing) {
  auto const config = Stp::configFactory("bridge");
  Stp::MstConfigSpec region;
  region.vidToMstiMapIs(String8(std::string(Mox::NboAttrLog::maxRecord, 'x')));
  config->mstConfigSpecIs(region);
  config->portConfigIs("Et1");
  published->entityIs(config);
  connect({.room = 100});
  sync();
  EXPECT_NE(replicaOf<Stp::Config>("bridge")->portConfig("Et1"), nullptr);
  EXPECT_EQ(replicaOf<Stp::Config>("bridge")->mstConfigSpec().vidToMstiMap(), "");

  // Longer than a piece, and still sent whole.
  region.vidToMstiMapIs(String8(std::string(3 * Mox::NboAttrLog::maxPiece, 'x')));
  config->mstConfigSpecIs(region);
  sync();
  EXPECT_TRUE(replicaOf<Stp::Config>("bridge")->mstConfigSpec() == region);
  // Shows that no attribute is left waiting, neither the long region nor its successor.
  EXPECT_FALSE(config->moxNboAttrLogSa(publisher->out())->hasDirtyAttributes());
}

// The reference must stay with the old pair after its owner dropped it, even though a new pair
// takes the same key "Et1". A copy that found its target by that key would show "Et3".
TEST_F(ConfigLog, ReferencesOutliveTheirPair) {
  auto const config = Stp::configFactory("bridge");
  config->backupToBackupIntfConfigIs("Et2", config->backupIntfConfigIs("Et1", "Et2"));
  published->entityIs(config);
  connect();
  sync();
  config->backupIntfConfigDel("Et1");
  config->backupIntfConfigIs("Et1", "Et3");
  config->backupToBackupIntfConfig("Et2")->macMoveBurstIs(9);
  // The first pass takes the changes over the open connection; the second follows a new connect,
  // so the same state must also come out of a first state.
  for (int connections = 0; connections < 2; ++connections, connect()) {
    sync();
    auto const copy = replicaOf<Stp::Config>("bridge");
    EXPECT_EQ(copy->backupIntfConfig("Et1")->backupIntfName(), "Et3");
    auto const entry = copy->moxBackupToBackupIntfConfig("Et2");
    ASSERT_NE(entry, nullptr);
    EXPECT_EQ(entry->value()->backupIntfName(), "Et2");
    EXPECT_EQ(entry->value()->macMoveBurst(), 9);
    EXPECT_EQ(entry->value()->parent(), nullptr);
    EXPECT_EQ(copy->moxBackupToBackupIntfConfig("Et3"), nullptr);
  }
}

// The pair belongs to a configuration that is not published yet, so the replica has no target for
// the reference. The other entries must still arrive.
TEST_F(ConfigLog, AReferenceToAnUnpublishedPairHoldsUpNothing) {
  auto const config = Stp::configFactory("bridge");
  auto const other = Stp::configFactory("other");
  config->backupToBackupIntfConfigIs("Et2", other->backupIntfConfigIs("Et1", "Et2"));
  config->disabledVlanIs(5, true);
  config->portConfigIs("Et1");
  config->stpiConfigIs("Mst");
  published->entityIs(config);
  connect({.room = 1});
  sync();
  expectInStep();
  published->entityIs(other);
  sync();
  // Compares pointers: once the owner is published, the reference must lead to the very pair in
  // the owner's copy, not to a second one with equal values.
  EXPECT_EQ(replicaOf<Stp::Config>("bridge")->backupToBackupIntfConfig("Et2"),
            replicaOf<Stp::Config>("other")->backupIntfConfig("Et1"));
}

}  // namespace
