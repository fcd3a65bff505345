// The values of StpTypes.model: their forms, limits and comparisons, in C++ and by reflection.

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <sstream>

#include "Mox/type/Introspection.h"
#include "Stp/StpNaming.h"
#include "Stp/StpTypes.h"
#include "tests/AttributeFlags.h"
#include "tests/Outcome.h"
#include "tests/Reflection.h"
#include "tests/ValueForms.h"

namespace Stp {
namespace {

using Mox::GenericIf;
using Mox::MoxAttr;
using Mox::MoxType;
using Mox::Ptr;
using Mox::String8;
using test::ask;
using test::expectForms;
using test::wrap;
using Op = GenericIf::AttributeOp;

// The limit messages leave out the name of the exception, because a record's parser puts the path
// of the field between the two, as in "cistRootBridgeId: priority: " followed by this text.
std::string const priorityLimit =
    "BridgePriority::value < BridgePriority::minBridgePriority or > "
    "BridgePriority::maxBridgePriority not allowed";
std::string const portNumberLimit =
    "PortNumber::value < PortNumber::min or > PortNumber::max not allowed";
std::string const instanceIdLimit =
    "InstanceId::value < InstanceId::minInstanceId or > InstanceId::maxInternalInstanceId not "
    "allowed";

Movra::EthAddr const address({0, 0, 0, 0, 0, 1});

// Makes a wrapper around the default value of a type known only at run time. The cast selects the
// overload for a pointer to a value; a bare nullptr would fit the overload for argument lists just
// as well and be ambiguous.
Ptr<GenericIf> defaultOf(MoxType const* type) {
  return type->genericIf(static_cast<void const*>(nullptr), false);
}

template <class T>
T const& held(Ptr<GenericIf> const& wrapper) {
  // voidPtrIs throws a TypeException when asked for a type other than the wrapper's own, so the
  // cast is reached only with a matching T. The reference points into the wrapper, so use it only
  // while the wrapper lives.
  return *static_cast<T const*>(wrapper->voidPtrIs(Mox::tableOf<T>().type()));
}

// What the library registers. One line is a series of attributes with consecutive numbers; a name
// may carry the value of its constant, or the number of its enumerator.
// The letters of the kinds are those of AttributeFlags.h.
struct Series {
  // Series of one owner must stand next to each other, since a change of owner is what closes one
  // type and opens the next in the expected list.
  char const* owner;
  char const* type;
  // The tests below rely on this letter: M and R can be constructor arguments, M and P can be
  // written, E is an enumerator, and X needs an index.
  char kind;
  // Number of the first name; each further name gets the next one. For kind E it is not used,
  // because there the value after the equals sign is the number.
  int first;
  // Names are separated by blanks. With first = 3, "min=0 max=4095" describes min as attribute 3
  // with the constant 0 and max as attribute 4 with the constant 4095.
  char const* names;
};

// The order of types and attributes matters, because the registration test compares the whole
// sequence and not a set. A new attribute also changes the total that this test expects.
constexpr Series registered[] = {
    {"Stp::Version", "Stp::Version", 'E', 0,
     "none=-1 stp=0 rstp=2 mstp=3 backup=100 rapidPvstp=101"},
    {"Stp::PortState", "Stp::PortState", 'E', 0, "discarding=0 learning=1 forwarding=2"},
    {"Stp::BridgePriority", "U16", 'M', 2, "value"},
    {"Stp::BridgePriority", "U16", 'N', 3,
     "minBridgePriority=0 maxBridgePriority=61440 defaultBridgePriority=32768 "
     "primaryBridgePriority=8192 secondaryBridgePriority=16384"},
    {"Stp::BridgeSystemId", "U16", 'R', 2, "value"},
    {"Stp::BridgeId", "Stp::BridgePriority", 'M', 2, "priority"},
    {"Stp::BridgeId", "Stp::BridgeSystemId", 'M', 3, "systemId"},
    {"Stp::BridgeId", "Movra::EthAddr", 'M', 4, "address"},
    {"Stp::PortPriority", "U8", 'M', 2, "value"},
    {"Stp::PortPriority", "U8", 'N', 3,
     "minPortPriority=0 maxPortPriority=240 defaultPortPriority=128 "
     "invalidConfigurablePortPriority=255"},
    {"Stp::PortNumber", "U16", 'M', 2, "value"},
    {"Stp::PortNumber", "U16", 'N', 3, "min=0 max=4095"},
    {"Stp::PortId", "Stp::PortPriority", 'M', 2, "portPriority"},
    {"Stp::PortId", "Stp::PortNumber", 'M', 3, "portNumber"},
    {"Stp::PathCost", "U32", 'M', 2, "value"},
    {"Stp::PathCost", "U32", 'N', 3,
     "invalidConfigurablePathCost=0 minConfigurablePathCost=1 maxConfigurablePathCost=200000000 "
     "linkPathCost10Mbps=2000000 linkPathCost100Mbps=200000 linkPathCost1Gbps=20000 "
     "linkPathCost10Gbps=2000 linkPathCost25Gbps=800 linkPathCost40Gbps=500 "
     "linkPathCost50Gbps=400 linkPathCost100Gbps=200"},
    {"Stp::InstanceId", "U16", 'M', 2, "value"},
    {"Stp::InstanceId", "U16", 'H', 3, "hash"},
    {"Stp::InstanceId", "U16", 'N', 4,
     "minInstanceId=0 maxInstanceId=4094 maxInternalInstanceId=4095"},
    {"Stp::PacketsPerSecond", "U8", 'R', 2, "value"},
    {"Stp::PriorityVector", "Stp::BridgeId", 'P', 2, "cistRootBridgeId"},
    {"Stp::PriorityVector", "Stp::PathCost", 'P', 3, "extRootPathCost"},
    {"Stp::PriorityVector", "Stp::BridgeId", 'P', 4, "regionalRootBridgeId"},
    {"Stp::PriorityVector", "Stp::PathCost", 'P', 5, "intRootPathCost"},
    {"Stp::PriorityVector", "Stp::BridgeId", 'P', 6, "bridgeId"},
    {"Stp::PriorityVector", "Stp::PortId", 'P', 7, "portId"},
    {"Stp::TimerVal", "U8", 'M', 2, "seconds fraction"},
    {"Stp::TimesVector", "Stp::TimerVal", 'P', 2, "messageAge maxAge fwdDelay helloTime"},
    {"Stp::TimesVector", "U8", 'P', 6, "remainingHops"},
    {"Stp::MstpConfigDigest", "U8", 'P', 2,
     "configDigest0 configDigest1 configDigest2 configDigest3 configDigest4 configDigest5 "
     "configDigest6 configDigest7 configDigest8 configDigest9 configDigest10 configDigest11 "
     "configDigest12 configDigest13 configDigest14 configDigest15"},
    {"Stp::MstpConfigDigest", "U8", 'X', 18, "rawByte"},
};

/// Calls visit(series, name, number, value) for each attribute of the table above.
template <class Visit>
void forEachRegistered(Visit&& visit) {
  for (Series const& series : registered) {
    std::istringstream names(series.names);
    int id = series.first;
    for (std::string name; names >> name; ++id) {
      // Without an equals sign find gives npos: the value stays empty and substr(0, npos) is the
      // whole name, so one path serves both spellings.
      std::size_t const sign = name.find('=');
      std::string const value = sign == std::string::npos ? "" : name.substr(sign + 1);
      // An enumerator must carry a value, as std::stoi throws on an empty text. For "none=-1" the
      // visitor gets the number -1; for the three names of InstanceId that start at 4 it gets 4, 5
      // and 6, whatever their constants are.
      visit(series, name.substr(0, sign), series.kind == 'E' ? std::stoi(value) : id, value);
    }
  }
}

// Renders one attribute as text, so that the expected and the published side can be compared as
// plain strings and a mismatch shows up readable in the test's output.
std::string line(std::string const& type, std::string const& name, int id, std::string const& key,
                 bool argument, test::AttributeFlags const& w) {
  std::ostringstream out;
  // std::hex stays in force once it is set. It comes after the attribute number, so that number is
  // decimal and the flags that follow are hexadecimal.
  out << "  " << type << " " << name << " " << id << (key.empty() ? "" : " by " + key)
      << (argument ? " argument " : " ") << std::hex << w.flags.word0 << "/" << w.flags.word1 << "/"
      << w.introspection;
  return out.str();
}

// Builds two lists of lines, one from the table and one from what the registry recorded, and
// compares them as a whole. Both use the same nesting: a namespace or type opens a level and "end"
// closes it.
TEST(StpTypes, AreRegisteredWithTheirAttributes) {
  std::vector<std::string> expected = {"namespace Stp"};
  std::string owner;
  int attributes = 0;
  forEachRegistered([&](Series const& series, std::string const& name, int id, std::string const&) {
    // A new owner first closes the previous type. Nothing is open before the first owner, hence
    // the check for an empty name.
    if (owner != series.owner) {
      if (!owner.empty()) expected.push_back("end");
      owner = series.owner;
      expected.push_back(owner);
    }
    expected.push_back(line(series.type, name, id, series.kind == 'X' ? "U8" : "",
                            series.kind == 'M' || series.kind == 'R',
                            test::flagsOfKind.at(series.kind)));
    ++attributes;
  });
  // The loop closes a type only when another one follows, so the last type is still open here. The
  // first "end" closes it, the second one the namespace.
  expected.insert(expected.end(), {"end", "end"});
  // Guards the table itself: a name lost or run together with its neighbour in the long strings
  // would change this count.
  EXPECT_EQ(attributes, 77);

  using Entry = Mox::IntrospectionReactor::Entry;
  std::vector<std::string> published;
  int depth = 0;
  // Index in published at which the current outermost type begins, so that the type can be cut off
  // again with everything listed inside it.
  std::size_t typeStart = 0;
  auto const& entries = Mox::IntrospectionReactor::global()->entries();
  // Finds the first entry that belongs to Version. The loop starts one entry earlier, which has to
  // be the opening of the namespace; this holds as long as Version is the first type registered in
  // it.
  auto const first = std::ranges::find(entries, &Mox::tableOf<Stp::Version>(), &Entry::owner);
  for (Entry const& entry : std::span(first - 1, entries.end())) {  // from its namespace on
    switch (entry.call) {
      case Entry::Call::nameSpace:
        published.push_back("namespace " + std::string(entry.nameSpace.view()));
        ++depth;
        break;
      case Entry::Call::type:
        // Only a type directly inside the namespace sets the mark. A type nested in it lies deeper
        // and is kept or dropped together with the outer one.
        if (depth == 1) typeStart = published.size();
        published.push_back(entry.owner->name);
        ++depth;
        break;
      case Entry::Call::scopeExit:
        published.push_back("end");
        // Which types there are is for registry/types.txt to say.
        if (--depth == 1 && !std::count(expected.begin(), expected.end(), published[typeStart])) {
          // Back at depth 1, a type that the table does not list is removed with its attributes
          // and the "end" just added. When the namespace itself closes, depth is 0 and nothing is
          // cut.
          published.resize(typeStart);
        }
        break;
      // Leaves no line, because the expected list has no counterpart for it.
      case Entry::Call::attrContextExit:
        break;
      // The remaining calls describe attributes, so entry.attribute and entry.type are used
      // without a check. The key type is present only for indexed attributes and may be null.
      default: {
        MoxAttr const& attribute = *entry.attribute;
        published.push_back(line(entry.type->table().name, attribute.name, attribute.id,
                                 entry.keyType ? entry.keyType->table().name : "",
                                 attribute.argument,
                                 {entry.flags, attribute.introspectionFlags()}));
      }
    }
    // Depth returns to 0 when the namespace closes. Stopping there keeps entries registered later,
    // outside this namespace, out of the comparison.
    if (depth == 0) break;
  }
  EXPECT_EQ(published, expected);
}

// Looks up the type objects by name and checks that names and objects match one to one, and that
// the other ways to reach a type object lead to the same one.
TEST(StpTypes, HaveOneTypeObjectEach) {
  std::map<MoxType const*, std::string> types;
  for (Series const& series : registered) {
    MoxType const* const type = MoxType::typeNode(series.owner);
    ASSERT_NE(type, nullptr) << series.owner;
    // try_emplace keeps the first name stored for an object. If two types shared one object, the
    // second would find the name of the first and the next check would fail. If one name gave
    // several objects, the final count would exceed 15.
    std::string const& name = types.try_emplace(type, series.owner).first->second;
    EXPECT_EQ(name, series.owner);
    EXPECT_EQ("Stp::" + std::string(type->name().view()), series.owner);
    // One member that is the whole value stands for it.
    bool const hasValue = type->attr("value") != nullptr;
    EXPECT_EQ(type->valAttr(), hasValue ? type->attr("value") : nullptr) << series.owner;
  }
  EXPECT_EQ(types.size(), 15u);
  EXPECT_EQ(PathCost(1).fwkType(), PathCost::_fwkType());
  EXPECT_EQ(PathCost::_fwkType(), MoxType::typeNode("Stp::PathCost"));
  EXPECT_EQ(_fwkType_Version(), MoxType::typeNode("Stp::Version"));
}

std::string const noBridgeId =
    "Value('Stp::BridgeId', ** {'priority': 0, 'systemId': 0, 'address': 00:00:00:00:00:00})";
std::string const noTimer = "Value('Stp::TimerVal', ** {'seconds': 0, 'fraction': 0})";

// Each call gives a value, its text and the bytes it has in the log. Numbers go to the log with
// the high byte first: 32768 is 0x8000 and becomes 0x80, 0. Records are their fields one after the
// other without padding.
TEST(StpTypes, KeepTheirValueInTextAndLog) {
  expectForms(BridgePriority(), "0", {0, 0});
  expectForms(BridgePriority(32768), "32768", {0x80, 0});
  expectForms(BridgeSystemId(0xffff), "65535", {0xff, 0xff});
  expectForms(BridgeId(), noBridgeId, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
  expectForms(BridgeId(BridgePriority(32768), BridgeSystemId(1), address),
              "Value('Stp::BridgeId', ** {'priority': 32768, 'systemId': 1, 'address': "
              "00:00:00:00:00:01})",
              {0x80, 0, 0, 1, 0, 0, 0, 0, 0, 1});
  expectForms(PortPriority(255), "255", {255});
  expectForms(PortNumber(4095), "4095", {0x0f, 0xff});
  // Takes three bytes, one for the priority and two for the number: 4095 is 0x0fff.
  expectForms(PortId(PortPriority(128), PortNumber(4095)),
              "Value('Stp::PortId', ** {'portPriority': 128, 'portNumber': 4095})",
              {0x80, 0x0f, 0xff});
  // A default path cost is 1 and not 0, which is why the default PriorityVector below has bytes
  // that are not zero.
  expectForms(PathCost(), "1", {0, 0, 0, 1});
  expectForms(PathCost(0xfffefdfc), "4294901244", {0xff, 0xfe, 0xfd, 0xfc});
  expectForms(InstanceId(4095), "4095", {0x0f, 0xff});
  expectForms(PacketsPerSecond(7), "7", {7});
  expectForms(TimerVal(2, 128), "Value('Stp::TimerVal', ** {'seconds': 2, 'fraction': 128})",
              {2, 128});

  // Three bridge ids of 10 bytes, two costs of 4 and a port id of 3 make 41. The first cost fills
  // bytes 10 to 13 and the second 24 to 27, so their default of 1 appears in bytes 13 and 27.
  std::vector<unsigned char> bytes(41, 0);
  bytes[13] = bytes[27] = 1;
  expectForms(PriorityVector(),
              "Value('Stp::PriorityVector', ** {'cistRootBridgeId': " + noBridgeId +
                  ", 'extRootPathCost': 1, 'regionalRootBridgeId': " + noBridgeId +
                  ", 'intRootPathCost': 1, 'bridgeId': " + noBridgeId +
                  ", 'portId': Value('Stp::PortId', ** {'portPriority': 0, 'portNumber': 0})})",
              bytes);

  // Four timers of two bytes and the hop count make 9 bytes. maxAge is the second timer, so its 20
  // seconds stand at index 2.
  TimesVector times;
  times.maxAgeIs(TimerVal(20, 0));
  times.remainingHopsIs(19);
  expectForms(times,
              "Value('Stp::TimesVector', ** {'messageAge': " + noTimer +
                  ", 'maxAge': Value('Stp::TimerVal', ** {'seconds': 20, 'fraction': 0})"
                  ", 'fwdDelay': " +
                  noTimer + ", 'helloTime': " + noTimer + ", 'remainingHops': 19})",
              {0, 0, 20, 0, 0, 0, 0, 0, 19});

  MstpConfigDigest digest;
  std::string text = "Value('Stp::MstpConfigDigest', ** {";
  for (int i = 0; i < 16; ++i) {
    // Every byte gets a different value, so two swapped positions would show. Byte 15 holds 255 -
    // 15 = 240, which also ties the indexed setter to the named getter checked after the loop.
    digest.rawByteIs(static_cast<std::uint8_t>(i), static_cast<std::uint8_t>(255 - i));
    text +=
        (i ? ", " : "") + ("'configDigest" + std::to_string(i)) + "': " + std::to_string(255 - i);
  }
  EXPECT_EQ(digest.configDigest15(), 240);
  expectForms(digest, text + "})",
              {255, 254, 253, 252, 251, 250, 249, 248, 247, 246, 245, 244, 243, 242, 241, 240});
}

// A type with a limit holds it on every path that takes a bare number, save its own log reader.
template <class T>
void expectLimit(std::uint16_t highest, std::string const& message) {
  SCOPED_TRACE(message);
  // The setter path and the reflection path change these two objects, which outlive the single
  // calls. That lets the test see what a refused number leaves behind.
  T value(7);
  Ptr<GenericIf> const wrapper = wrap(T(7));
  std::pair<char const*, std::function<String8(std::uint16_t)>> const paths[] = {
      {"constructor", [](std::uint16_t number) { return valueToStrep(T(number)); }},
      {"setter",
       [&](std::uint16_t number) {
         value.valueIs(number);
         return valueToStrep(value);
       }},
      {"reflection",
       [&](std::uint16_t number) {
         // Attribute 2 is the value itself, as the table of registered attributes says.
         wrapper->attributeOp({2, Op::write}, nullptr, wrap(number));
         return wrapper->strRep();
       }},
      {"text",
       [](std::uint16_t number) {
         return valueToStrep(Mox::strepToValue<T>(Mox::valueToStrep(number)));
       }},
      {"argument list",
       [](std::uint16_t number) {
         return T::_fwkType()->genericIf(test::list({wrap(number)}).get(), true)->strRep();
       }},
  };
  // The first number that must be refused, for example 4096 for a limit of 4095. T's limit has to
  // lie below 65535, or the sum would wrap to 0.
  std::uint16_t const beyond = highest + 1;
  for (auto const& [name, path] : paths) {
    EXPECT_EQ(outcome([&] { return path(beyond); }), "Mox::RangeException: " + message) << name;
  }
  // Both objects still hold 7, so a refused write changes nothing. This must be checked before the
  // next loop, which stores the limit in them.
  EXPECT_EQ(value.value(), 7);
  EXPECT_EQ(wrapper->strRep(), "7");
  for (auto const& [name, path] : paths) {
    EXPECT_EQ(outcome([&] { return path(highest); }), std::to_string(highest)) << name;
  }

  // Read with the high byte first, this is 0xfffe = 65534, beyond the limit of each type tested.
  // The constructor that reads a log takes it as it is.
  unsigned char const bytes[] = {0xff, 0xfe};
  Mox::NboAttrLog::In in(bytes);
  T received(&in, Mox::StreamBogon(0));
  EXPECT_EQ(received.value(), 0xfffe);
  received.valueIs(0xfffe);  // what it holds already is no change, so nothing is refused
  EXPECT_EQ(ask(wrap(received), {2, Op::write}, nullptr, wrap<std::uint16_t>(0xfffe)), "stored");
}

TEST(StpTypes, RefuseNumbersBeyondTheirLimit) {
  expectLimit<BridgePriority>(61440, priorityLimit);
  expectLimit<PortNumber>(4095, portNumberLimit);
  expectLimit<InstanceId>(4095, instanceIdLimit);
}

// A limited type accepts any number from its own log reader, but a record checks each such field
// while reading. The position left in the log shows that reading stops right at the bad field.
TEST(StpTypes, CheckWhatALogBringsAsSoonAsItIsRead) {
  // As a BridgeId this starts with the priority 0xf010 = 61456, above 61440. As a PortId it is the
  // priority 0xf0 and then the number 0x1000 = 4096, above 4095. Twelve bytes are too few for a
  // digest of 16.
  unsigned char const bytes[] = {0xf0, 0x10, 0x00, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  // Declared outside the lambda, so that unread() can still be asked after the constructor has
  // thrown.
  Mox::NboAttrLog::In in;
  // The pointer argument only carries the type to construct and is not used. Each call starts
  // again at the first byte.
  auto const read = [&]<class T>(T*) {
    in = Mox::NboAttrLog::In(bytes);
    return outcome([&] { return valueToStrep(T(&in, Mox::StreamBogon(0))); });
  };
  EXPECT_EQ(read(static_cast<BridgeId*>(nullptr)), "Mox::RangeException: " + priorityLimit);
  // Two of the 12 bytes were consumed, those of the priority. For the PortId below it is three,
  // which leaves 9.
  EXPECT_EQ(in.unread(), 10u);
  EXPECT_EQ(read(static_cast<PriorityVector*>(nullptr)), "Mox::RangeException: " + priorityLimit);
  EXPECT_EQ(read(static_cast<PortId*>(nullptr)), "Mox::RangeException: " + portNumberLimit);
  EXPECT_EQ(in.unread(), 9u);
  EXPECT_EQ(read(static_cast<MstpConfigDigest*>(nullptr)),
            "Mox::RangeException: premature end of record");
}

// The order of the enumerators counts: expectComparison uses >= to decide whether a type offers an
// operator, so a type with an order must also offer equality.
enum class Compares { nothing, equality, order };

// The operators that a type offers, in C++ and through reflection.
template <class T>
void expectComparison(T const& low, T const& high, Compares what) {
  char const* const name = T::moxTable.name;
  SCOPED_TRACE(name);
  // Inside a template a requires expression turns a missing operator into false instead of a
  // compile error, so the absence of an operator can be tested too.
  constexpr bool equality = requires(T const& a) { a == a; };
  constexpr bool order = requires(T const& a) { a < a; };
  EXPECT_EQ(equality, what != Compares::nothing);
  EXPECT_EQ(order, what == Compares::order);

  // Each row holds the answers for low against high and for low against itself. Number 259, for
  // example, answers true and then false, as < does.
  struct {
    Op::OpId op;
    char const* lowToHigh;
    char const* toItself;
    Compares needs;
  } const operators[] = {
      {256, "false", "true", Compares::equality}, {257, "true", "false", Compares::equality},
      {258, "false", "false", Compares::order},   {259, "true", "false", Compares::order},
      {260, "false", "true", Compares::order},    {261, "true", "true", Compares::order},
  };
  Ptr<GenericIf> const wrapper = wrap(low);
  for (auto const& [op, lowToHigh, toItself, needs] : operators) {
    if (what >= needs) {
      EXPECT_EQ(ask(wrapper, {0, op}, wrap(high)), lowToHigh) << op;
      EXPECT_EQ(ask(wrapper, {0, op}, wrap(low)), toItself) << op;
      // A comparison without an operand is an error, not a comparison with some default.
      EXPECT_EQ(ask(wrapper, {0, op}), "Mox::TypeException: moxOpArg") << op;
    } else {
      // Only the first 25 characters are compared, which is exactly the name of the exception; the
      // rest of the message is left open.
      EXPECT_EQ(ask(wrapper, {0, op}, wrap(high)).substr(0, 25), "Mox::UnknownAttrException") << op;
    }
  }
  // This operation is true for a default value and false for high, so high must differ from T().
  // PathCost(1) equals the default and can therefore be passed as low only.
  EXPECT_EQ(ask(wrap(T()), {0, 262}), "true");
  EXPECT_EQ(ask(wrap(high), {0, 262}, wrap(high)), "false");
}

TEST(StpTypes, OfferTheirComparisons) {
  expectComparison(BridgePriority(1), BridgePriority(2), Compares::order);
  expectComparison(BridgeSystemId(1), BridgeSystemId(0xffff), Compares::order);
  expectComparison(PortPriority(1), PortPriority(255), Compares::order);
  // A port number alone has no comparison operators, neither in C++ nor by reflection, although
  // PortId orders by it.
  expectComparison(PortNumber(1), PortNumber(2), Compares::nothing);
  // The largest 32-bit number must count as high; compared as signed it would be -1 and lie below
  // 1.
  expectComparison(PathCost(1), PathCost(0xffffffff), Compares::order);
  expectComparison(InstanceId(1), InstanceId(2), Compares::order);
  expectComparison(PacketsPerSecond(1), PacketsPerSecond(200), Compares::order);

  // The first field that differs decides.
  expectComparison(BridgeId(BridgePriority(4096), BridgeSystemId(9), address),
                   BridgeId(BridgePriority(8192), BridgeSystemId(0), {}), Compares::order);
  // The addresses alone would give the opposite order, so this passes only if the system id is
  // compared before the address.
  expectComparison(BridgeId(BridgePriority(0), BridgeSystemId(1), address),
                   BridgeId(BridgePriority(0), BridgeSystemId(2), {}), Compares::order);
  expectComparison(BridgeId(), BridgeId(BridgePriority(0), BridgeSystemId(0), address),
                   Compares::order);
  expectComparison(PortId(PortPriority(16), PortNumber(4095)), PortId(PortPriority(32), {}),
                   Compares::order);
  // The priorities are equal, so the numbers decide, and they do so as numbers: as text, "10"
  // would come before "2".
  expectComparison(PortId(PortPriority(128), PortNumber(2)),
                   PortId(PortPriority(128), PortNumber(10)), Compares::order);
  expectComparison(TimerVal(2, 255), TimerVal(3, 0), Compares::order);
  expectComparison(TimerVal(2, 0), TimerVal(2, 1), Compares::order);

  // Differs from the default only in its last member, so equality has to look at all of them. The
  // same idea is behind the hop count and the last digest byte below.
  PriorityVector priorities;
  priorities.portIdIs(PortId({}, PortNumber(1)));
  expectComparison(PriorityVector(), priorities, Compares::equality);
  TimesVector times;
  times.remainingHopsIs(1);
  expectComparison(TimesVector(), times, Compares::equality);
  MstpConfigDigest digest;
  digest.configDigest15Is(1);
  expectComparison(MstpConfigDigest(), digest, Compares::equality);
}

TEST(StpTypes, ParseRecordsByName) {
  // Fields may come in any order, a repeated one keeps its last value and a missing one its
  // default. A number without a limit wraps to its width: 65537 - 65536 = 1 for 16 bits, and -1
  // becomes 4294967295 for 32. Columns in messages count from 0: the timer text has 56 characters,
  // so a letter after it is junk at column 56.
  struct {
    char const* type;
    std::string text;
    std::string answer;
  } const cases[] = {
      {"TimerVal", "Value('Stp::TimerVal', ** {'fraction': 128, 'seconds': 2})",
       "Value('Stp::TimerVal', ** {'seconds': 2, 'fraction': 128})"},
      {"TimerVal", "\tValue (\n'Stp::TimerVal' ,**{ 'seconds' :1,'seconds':2 } ) ",
       "Value('Stp::TimerVal', ** {'seconds': 2, 'fraction': 0})"},
      {"BridgeId", "Value('Stp::BridgeId', ** {})", noBridgeId},
      {"BridgeSystemId", "65537", "1"},
      {"PathCost", "-1", "4294967295"},

      {"BridgeId", "Value('Stp::BridgeId', ** {'prio': 0})",
       "Mox::RangeException: BridgeId has no such attribute: prio"},
      {"MstpConfigDigest", "Value('Stp::MstpConfigDigest', ** {'rawByte': 0})",
       "Mox::RangeException: MstpConfigDigest has no such attribute: rawByte"},
      {"BridgeId", "Value('Stp::BridgeId', ** {",
       "Mox::RangeException: premature end of value type BridgeId"},
      {"TimesVector", "Value('Stp::TimesVector', ** {'remainingHops': 1 ",
       "Mox::RangeException: premature end of value type TimesVector"},
      {"TimerVal", noTimer + "x",
       "Mox::RangeException: junk at column 56 deserializing " + noTimer + "x"},
      {"PriorityVector",
       "Value('Stp::PriorityVector', ** {'cistRootBridgeId': Value('Stp::BridgeId', ** "
       "{'priority': 61441})})",
       "Mox::RangeException: cistRootBridgeId: priority: " + priorityLimit},
      {"PortId", "Value('Stp::PortId', ** {'portNumber': })",
       "Mox::RangeException: portNumber: value: an integer expected at column 39 of "
       "Value('Stp::PortId', ** {'portNumber': })"},
      {"TimerVal", "Value('Stp::TimerVal', ** {'seconds': 1, })",
       "Mox::RangeException: a text expected at column 41 of "
       "Value('Stp::TimerVal', ** {'seconds': 1, })"},
      {"BridgeId", "Value('Stp::PortId', ** {})",
       "Mox::RangeException: \" 'Stp::BridgeId'\" expected at column 12 of "
       "Value('Stp::PortId', ** {})"},
      {"BridgeId", "Value('Stp::BridgeId', ** {'address': 00:00:00:00:00:0g})",
       "Mox::RangeException: address: no Ethernet address at column 38 of "
       "Value('Stp::BridgeId', ** {'address': 00:00:00:00:00:0g})"},
  };
  for (auto const& [type, text, answer] : cases) {
    MoxType const* const object = MoxType::typeNode(String8("Stp::") + type);
    // Parsing happens inside the lambda, so successful texts and exception messages can be
    // compared in the same way.
    EXPECT_EQ(outcome([&] { return object->genericIf(String8(text), false)->strRep(); }), answer);
  }
}

TEST(StpTypes, AreMadeFromArgumentLists) {
  using List = GenericIf::List;
  Ptr<GenericIf> const priority = wrap(BridgePriority(4096));
  Ptr<GenericIf> const system = wrap(BridgeSystemId(1));
  Ptr<GenericIf> const ethernet = wrap(address);
  Ptr<GenericIf> const byte = wrap<std::uint8_t>(3);
  // One above the highest bridge priority. It is a plain U16, so a BridgeId refuses it for its
  // type before any limit could matter.
  Ptr<GenericIf> const word = wrap<std::uint16_t>(61441);
  std::string const wrongType = "Mox::TypeException: ";
  std::string const surplus = "Mox::UnknownArgException: ";
  // Arguments go by position and are not converted. A missing or null argument is reported by the
  // name of its field, a wrong one by the type that came. Type errors come before surplus
  // arguments, and a surplus argument comes before the limit. A list may be empty only where the
  // type takes no arguments or has a default, as PathCost does.
  struct {
    char const* type;
    List arguments;
    std::string answer;
  } const cases[] = {
      {"BridgeId",
       {priority, system, ethernet},
       "Value('Stp::BridgeId', ** {'priority': 4096, 'systemId': 1, 'address': "
       "00:00:00:00:00:01})"},
      {"TimerVal", {byte, byte}, "Value('Stp::TimerVal', ** {'seconds': 3, 'fraction': 3})"},
      {"PathCost", {}, "1"},
      {"PriorityVector", {}, defaultOf(PriorityVector::_fwkType())->strRep().data()},

      {"BridgeId", {priority, system}, wrongType + "address"},
      {"BridgeId", {nullptr}, wrongType + "priority"},
      {"BridgeId", {system}, wrongType + "BridgeSystemId"},
      {"BridgeId", {word}, wrongType + "U16"},
      {"BridgeId", {priority, byte, ethernet, ethernet}, wrongType + "U8"},
      {"BridgeId", {priority, system, ethernet, ethernet}, surplus + "BridgeId"},
      {"BridgePriority", {word, word}, surplus + "BridgePriority"},  // before the limit
      {"TimesVector", {nullptr}, surplus + "TimesVector"},
  };
  for (auto const& [type, arguments, answer] : cases) {
    SCOPED_TRACE(type);
    MoxType const* const object = MoxType::typeNode(String8("Stp::") + type);
    Ptr<GenericIf> const list = Mox::make<GenericIf::List_>(arguments);
    EXPECT_EQ(outcome([&] {
                Ptr<GenericIf> const made = object->genericIf(list.get(), true);
                // The result can be modified even though the second argument is true.
                EXPECT_FALSE(made->isConst());
                return made->strRep();
              }),
              answer);
  }
  // Neither a null pointer nor a wrapper of another type passes for an empty list. The casts give
  // both elements one type, which the braced list needs.
  for (GenericIf const* const noList :
       {static_cast<GenericIf const*>(nullptr), static_cast<GenericIf const*>(byte.get())}) {
    EXPECT_EQ(outcome([&] { return PathCost::_fwkType()->genericIf(noList, false)->strRep(); }),
              wrongType + "Mox::GenericIf::List_");
  }
}

// Reflection answers each registered attribute under its number, with the access that its kind has.
TEST(StpTypes, ReflectWhatIsRegistered) {
  forEachRegistered([](Series const& series, std::string const& name, int id,
                       std::string const& constant) {
    // Enumerators are not attributes of a wrapper in this sense, and an indexed attribute cannot
    // be read without an index. Both have tests of their own below.
    if (series.kind == 'E' || series.kind == 'X') return;
    SCOPED_TRACE(series.owner + ("::" + name));
    Ptr<GenericIf> const wrapper = defaultOf(MoxType::typeNode(series.owner));
    EXPECT_EQ(wrapper->attributeId(String8(name)), id);
    // The type of the answer must match the table even for constants. The value read is also used
    // for the write below, so it has the right type by construction.
    Ptr<GenericIf> const value = wrapper->attributeOp({id, Op::read}, nullptr, nullptr);
    EXPECT_EQ(value->type()->table().name, String8(series.type));
    if (!constant.empty()) {
      EXPECT_EQ(value->strRep(), constant.c_str());
    }

    bool const writable = series.kind == 'M' || series.kind == 'P';
    std::string const refused = "Mox::OpNotSupportedException: " + name;
    // Writing back the value just read succeeds for writable kinds. The others refuse, and they do
    // so whether or not a value is given, as the next check shows.
    EXPECT_EQ(ask(wrapper, {id, Op::write}, nullptr, value), writable ? "stored" : refused);
    EXPECT_EQ(ask(wrapper, {id, Op::write}), writable ? "Mox::TypeException: " + name : refused);
    EXPECT_EQ(ask(wrapper, {id, Op::del}), refused);
    // An index on an attribute that has none is an error and is not ignored.
    EXPECT_EQ(ask(wrapper, {id, Op::read}, value), "Mox::BadIndexAttrException: " + name);
  });
}

TEST(StpTypes, WrappersHoldACopy) {
  PathCost const cost(5);
  Ptr<GenericIf> const wrapper = wrap(cost);
  EXPECT_EQ(ask(wrapper, {2, Op::write}, nullptr, wrap<std::uint32_t>(6)), "stored");
  EXPECT_EQ(wrapper->strRep(), "6");
  EXPECT_EQ(cost.value(), 5u);
  // The type must match exactly: a U16 is refused for a U32 attribute even though 7 would fit.
  EXPECT_EQ(ask(wrapper, {2, Op::write}, nullptr, wrap<std::uint16_t>(7)),
            "Mox::TypeException: U16");
  EXPECT_EQ(ask(wrapper, {0, Op::less}, wrap(PortPriority(1))), "Mox::TypeException: PortPriority");
  // The message names the type that the wrapper holds, not the one asked for.
  EXPECT_EQ(outcome([&] { return wrapper->voidPtrIs(InstanceId::_fwkType()) ? "a" : "b"; }),
            "Mox::TypeException: PathCost");

  // A read-only wrapper refuses every change, whatever the attribute, and hands on its mark.
  Ptr<GenericIf> const fixed = wrap(cost, true);
  // Attribute 99 is not in the table, yet the answer is the ConstException, so the check for a
  // read-only wrapper comes before the attribute is looked up.
  for (Op::OpId const op : {128u, 129u, 255u}) {
    EXPECT_EQ(ask(fixed, {99, op}), "Mox::ConstException: attempting to modify a const instance");
  }
  EXPECT_TRUE(fixed->attributeOp({2, Op::read}, nullptr, nullptr)->isConst());
  EXPECT_TRUE(fixed->attributeOp({0, Op::isDefault}, nullptr, nullptr)->isConst());
  Ptr<GenericIf> const copy = fixed->clone();
  EXPECT_TRUE(copy->isConst());
  // valIs replaces the value even in a wrapper marked const, since the mark guards attributeOp.
  // The original keeps 5, so clone() made a copy of its own.
  static_cast<PathCost::GenericIf_*>(copy.get())->valIs(PathCost(8));
  EXPECT_EQ(copy->strRep(), "8");
  EXPECT_EQ(fixed->strRep(), "5");

  // Members of records take any number of their width.
  unsigned char const bytes[] = {0x13, 0x88};
  Mox::NboAttrLog::In in(bytes);
  Ptr<GenericIf> const port = wrap(PortId());
  // 0x1388 is 5000, beyond the port number limit of 4095. PortNumber's log reader accepts it and
  // the record stores it without checking the limit again.
  EXPECT_EQ(ask(port, {3, Op::write}, nullptr, wrap(PortNumber(&in, Mox::StreamBogon(0)))),
            "stored");
  EXPECT_EQ(held<PortId>(port).portNumber().value(), 5000);
}

TEST(StpTypes, DigestBytesAreIndexed) {
  MstpConfigDigest digest;
  digest.rawByteIs(15, 7);
  EXPECT_EQ(digest.rawByte(15), 7);
  std::string const noIndex = "Mox::RangeException: MstpConfigDigest::rawByte has no such index";
  EXPECT_EQ(outcome([&] { return Mox::valueToStrep(digest.rawByte(16)); }), noIndex);
  // The comma expression supplies a text for outcome, which needs something to return when nothing
  // is thrown.
  EXPECT_EQ(outcome([&] { return digest.rawByteIs(16, 1), ""; }), noIndex);
  std::string const noDeletion = "Mox::OpNotSupportedException: rawByte";
  // rawByteDel is expected to throw, so there is no return statement and the result type has to be
  // written out.
  EXPECT_EQ(outcome([&]() -> String8 { digest.rawByteDel(0); }), noDeletion);

  Ptr<GenericIf> const wrapper = wrap(digest);
  Ptr<GenericIf> const last = wrap<std::uint8_t>(15);
  Ptr<GenericIf> const beyond = wrap<std::uint8_t>(16);
  EXPECT_EQ(wrapper->attributeId("rawByte"), 18);
  // The index is checked first: without one, reading, writing and deleting all fail in the same
  // way. Then a write needs a value. Deletion is refused even for a valid index, and an operation
  // that the attribute does not know gets the same answer.
  struct {
    Op::OpId op;
    Ptr<GenericIf> index;
    Ptr<GenericIf> value;
    std::string answer;
  } const cases[] = {
      {Op::read, last, nullptr, "7"},
      {Op::read, nullptr, nullptr, "Mox::TypeException: mox_index"},
      {Op::read, beyond, nullptr, noIndex},
      {Op::write, nullptr, last, "Mox::TypeException: mox_index"},
      {Op::write, last, nullptr, "Mox::TypeException: rawByte"},
      {Op::write, beyond, last, noIndex},
      {Op::del, nullptr, nullptr, "Mox::TypeException: mox_index"},
      {Op::del, last, nullptr, noDeletion},
      {Op::equal, nullptr, nullptr, noDeletion},
  };
  for (auto const& [op, index, value, answer] : cases) {
    EXPECT_EQ(ask(wrapper, {18, op}, index, value), answer) << op;
  }
  // None of the operations above changed the digest. This has to be checked before the successful
  // write that follows.
  EXPECT_EQ(held<MstpConfigDigest>(wrapper), digest);
  // The same wrapper serves as index and value, so byte 15 becomes 15 in place of 7.
  EXPECT_EQ(ask(wrapper, {18, Op::write}, last, last), "stored");
  EXPECT_EQ(held<MstpConfigDigest>(wrapper).configDigest15(), 15);
}

TEST(StpTypes, EnumeratorsHaveNumbersAndNames) {
  forEachRegistered(
      [](Series const& series, std::string const& name, int number, std::string const&) {
        if (series.kind != 'E') return;
        SCOPED_TRACE(name);
        // Generic, so that one body serves both enumerations. It takes the enumerator found by
        // number and the one found by name and requires them to be the same.
        auto const expectNamed = [&](auto byNumber, auto byName) {
          EXPECT_EQ(static_cast<int>(byNumber), number);
          EXPECT_EQ(byName, byNumber);
          EXPECT_EQ(stringValue(byNumber), name.c_str());
          // The value's text form has quotes around the name, while stringValue and the stream
          // give the bare name.
          EXPECT_EQ(valueToStrep(byNumber), ("'" + name + "'").c_str());
          EXPECT_EQ(Mox::strepToValue<decltype(byNumber)>(valueToStrep(byNumber)), byNumber);
          std::ostringstream stream;
          stream << byNumber;
          EXPECT_EQ(stream.str(), name);
        };
        // The lookup takes an unsigned number, so Version's none = -1 is passed as 4294967295.
        auto const unsignedNumber = static_cast<std::uint32_t>(number);
        // Wrapping the literal in String8 compares the characters; two plain char pointers would
        // be compared by address.
        if (series.owner == String8("Stp::Version")) {
          expectNamed(VersionInstance(unsignedNumber), VersionInstance(String8(name)));
        } else {
          expectNamed(PortStateInstance(unsignedNumber), PortStateInstance(String8(name)));
          EXPECT_EQ(portStateString(PortStateInstance(String8(name))), name.c_str());
        }
      });
  EXPECT_EQ(VersionInstance(4294967295u), Version::none);
  // A number without an enumerator can still be printed, as the type's name with the number in
  // parentheses. portStateString instead answers "unknown".
  EXPECT_EQ(valueToStrep(static_cast<Version>(-4)), "'Version(-4)'");
  EXPECT_EQ(stringValue(static_cast<PortState>(3)), "PortState(3)");
  EXPECT_EQ(portStateString(static_cast<PortState>(3)), "unknown");

  std::string const noVersion = "Mox::RangeException: Version";
  // The enumerators of Version have gaps: 1 lies between stp = 0 and rstp = 2, and 4 follows mstp
  // = 3.
  for (std::uint32_t const number : {1u, 4u}) {
    EXPECT_EQ(outcome([&] { return stringValue(VersionInstance(number)); }), noVersion);
  }
  // Names must match exactly: a different case, a trailing blank, a number written as text and an
  // empty name are all refused.
  for (char const* const name : {"RapidPvstp", "rstp ", "2", ""}) {
    EXPECT_EQ(outcome([&] { return stringValue(VersionInstance(String8(name))); }), noVersion);
  }
  EXPECT_EQ(outcome([&] { return stringValue(PortStateInstance(3)); }),
            "Mox::RangeException: PortState");
  EXPECT_EQ(outcome([&] { return stringValue(Mox::strepToValue<Version>("'mstp'x")); }),
            "Mox::RangeException: junk at column 6 deserializing 'mstp'x");
}

// An enumeration's wrapper has a single attribute, number 1, which stands for the value itself.
// Its enumerators cannot be looked up as attributes.
TEST(StpTypes, EnumerationWrappersAnswerThemselves) {
  Ptr<GenericIf> const wrapper = wrap(Version::mstp, true);
  EXPECT_EQ(wrapper->attributeId("value"), 1);
  EXPECT_EQ(outcome([&] { return Mox::valueToStrep(wrapper->attributeId("stp")); }),
            "Mox::UnknownAttrException: stp");
  // Attribute 1 gives back the value whatever the operation is. Even 128, which a read-only
  // PathCost wrapper refuses, is answered here, and the answer is not read-only although the
  // wrapper is.
  for (Op::OpId const op : {0u, 128u, 259u}) {
    Ptr<GenericIf> const answer = wrapper->attributeOp({1, op}, nullptr, nullptr);
    EXPECT_EQ(answer->strRep(), "'mstp'");
    EXPECT_FALSE(answer->isConst());
    EXPECT_EQ(ask(wrapper, {0, op}), "Mox::UnknownAttrException: Version");
  }
  EXPECT_TRUE(wrapper->clone()->isConst());
  EXPECT_EQ(defaultOf(_fwkType_PortState())->strRep(), "'discarding'");
  EXPECT_EQ(_fwkType_PortState()->genericIf(String8("'learning'"), false)->strRep(), "'learning'");
  // Even an empty argument list is refused, whereas PathCost accepts one and takes its default.
  Ptr<GenericIf> const list = Mox::make<GenericIf::List_>(GenericIf::List());
  EXPECT_EQ(outcome([&] { return _fwkType_Version()->genericIf(list.get(), false)->strRep(); }),
            "Mox::TypeException: Version");
}

}  // namespace
}  // namespace Stp
