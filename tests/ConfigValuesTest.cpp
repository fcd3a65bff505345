// The enumerations and values of the configuration.

#include <sstream>

#include "Stp/StpConfig.h"
#include "tests/Reflection.h"

namespace Stp {
namespace {

using Mox::GenericIf;
using Mox::make;
using Mox::MoxType;
using Mox::Ptr;
using Mox::String8;
using test::ask;
using test::list;
using test::wrap;
using Op = GenericIf::AttributeOp;

TEST(NestedEnumeration, ReadsAndWritesItsNames) {
  using State = PortConfigBase::RateLimitState;
  EXPECT_EQ(PortConfigBase::RateLimitStateInstance(2), State::rateLimitOff);
  EXPECT_EQ(PortConfigBase::RateLimitStateInstance("rateLimitOn"), State::rateLimitOn);
  // The number 3 has no name here and is reported with the enclosing class,
  // PortConfigBase::RateLimitState. A wrong name is reported below with the bare RateLimitState.
  EXPECT_EQ(outcome([] { return stringValue(PortConfigBase::RateLimitStateInstance(3)); }),
            "Mox::RangeException: PortConfigBase::RateLimitState");
  // A name has to match exactly: another case, a leading blank and the empty text are each
  // refused.
  for (char const* const wrong : {"RateLimitOn", " rateLimitOn", ""}) {
    EXPECT_EQ(outcome([&] { return stringValue(PortConfigBase::RateLimitStateInstance(wrong)); }),
              "Mox::RangeException: RateLimitState");
  }
  EXPECT_EQ(outcome([] { return stringValue(StpPortModeInstance(3)); }),
            "Mox::RangeException: StpPortMode");
  // Turning a value into text does not check it. A number that has no name comes out as the type
  // with the number in brackets and raises nothing.
  EXPECT_EQ(stringValue(static_cast<State>(-1)), "PortConfigBase::RateLimitState(-1)");
  EXPECT_EQ(stringValue(static_cast<StpPortMode>(7)), "StpPortMode(7)");
  // The strep form puts the name in quotes, while the stream below writes it bare.
  EXPECT_EQ(valueToStrep(StpPortMode::portModeTrunk), "'portModeTrunk'");
  std::ostringstream stream;
  stream << State::rateLimitOn;
  EXPECT_EQ(stream.str(), "rateLimitOn");
  EXPECT_EQ(Mox::strepToValue<State>("'rateLimitOff'"), State::rateLimitOff);
  // The quotes may be left out on reading, but nothing may follow the name. It takes columns 0 to
  // 10, so the report names column 11, where the blank stands.
  EXPECT_EQ(outcome([] { return stringValue(Mox::strepToValue<State>("rateLimitOn x")); }),
            "Mox::RangeException: junk at column 11 deserializing rateLimitOn x");

  // Its wrapper answers whatever it is asked with a copy that can be written.
  Ptr<GenericIf> const fixed =
      PortConfigBase::_fwkType_RateLimitState()->genericIf(String8("rateLimitOn"), true);
  EXPECT_EQ(fixed->attributeId("value"), 1);
  Ptr<GenericIf> const copy = fixed->attributeOp({1, Op::write}, nullptr, nullptr);
  EXPECT_EQ(copy->strRep(), "'rateLimitOn'");
  EXPECT_FALSE(copy->isConst());
  // Number 0 is unknown to the wrapper of an enumeration, whereas that of MstConfigSpec below
  // takes it for the value as a whole.
  EXPECT_EQ(outcome([&] {
              return fixed->attributeOp({0, Op::read}, nullptr, nullptr)->strRep();
            }),
            "Mox::UnknownAttrException: RateLimitState");
  // valIs changes the wrapper itself and not a copy, so `fixed` shows the new value.
  Ptr<PortConfigBase::RateLimitState_GenericIf_>(fixed)->valIs(State::rateLimitOff);
  EXPECT_EQ(fixed->strRep(), "'rateLimitOff'");
}

TEST(MstRegion, IsReadInAnyOrderAndWrittenWhole) {
  MstConfigSpec spec;
  EXPECT_EQ(
      valueToStrep(spec),
      "Value('Stp::MstConfigSpec', ** {'regionId': '', 'configRevision': 0, 'vidToMstiMap': ''})");
  // What a text leaves out has its default: the third row gives an empty region although the
  // second had set 'r'. Of a repeated key the last value counts. Revisions wrap to 16 bits, so
  // 65536 becomes 0 and -1 becomes 65535.
  std::pair<char const*, char const*> const texts[] = {
      {"Value('Stp::MstConfigSpec',**{})", "'' 0 ''"},
      {"Value('Stp::MstConfigSpec', ** {'vidToMstiMap': 'm', 'configRevision': 65536, 'regionId': "
       "'r'})",
       "'r' 0 'm'"},
      {"Value('Stp::MstConfigSpec', ** {'configRevision': 3, 'configRevision': -1})",
       "'' 65535 ''"},
      {"Value('Stp::MstConfigSpec', ** {'revision': 1})",
       "Mox::RangeException: MstConfigSpec has no such attribute: revision"},
      {"Value('Stp::MstConfigSpec', ** {'minConfigRevision': 1})",
       "Mox::RangeException: MstConfigSpec has no such attribute: minConfigRevision"},
      {"Value('Stp::MstConfigSpec', ** {",
       "Mox::RangeException: premature end of value type MstConfigSpec"},
  };
  for (auto const& [text, expected] : texts) {
    EXPECT_EQ(outcome([&] {
                // If reading raises, nothing is assigned and spec keeps the value of an earlier
                // row.
                spec = Mox::strepToValue<MstConfigSpec>(text);
                return valueToStrep(spec.regionId()) + " " + valueToStrep(spec.configRevision()) +
                       " " + valueToStrep(spec.vidToMstiMap());
              }),
              expected);
  }

  MoxType* const type = MstConfigSpec::_fwkType();
  Ptr<GenericIf> const wrapper = type->genericIf(list({}).get(), true);
  EXPECT_EQ(ask(wrapper, {0, Op::isDefault}), "true");
  EXPECT_EQ(ask(wrapper, {3, Op::write}, nullptr, wrap(std::uint16_t(258))), "stored");
  EXPECT_EQ(ask(wrapper, {0, Op::isDefault}), "false");
  EXPECT_EQ(ask(wrapper, {0, Op::notEqual}, wrap(MstConfigSpec()), nullptr), "true");
  // Equality needs its operand, and without one it raises. Op::less is unknown for the whole value
  // even with an operand.
  EXPECT_EQ(ask(wrapper, {0, Op::equal}), "Mox::TypeException: moxOpArg");
  EXPECT_THROW(wrapper->attributeOp({0, Op::less}, wrap(spec), nullptr), Mox::UnknownAttrException);
  EXPECT_EQ(ask(wrapper, {5, Op::read}), "65535");
  EXPECT_EQ(ask(wrapper, {5, Op::write}, nullptr, wrap(std::uint16_t(1))),
            "Mox::OpNotSupportedException: maxConfigRevision");
  // The empty list above gave a default value. A single entry is already too many, even a null
  // one.
  EXPECT_EQ(outcome([&] { return type->genericIf(list({nullptr}).get(), true)->strRep(); }),
            "Mox::UnknownArgException: MstConfigSpec");

  Ptr<Mox::NboAttrLog::Out> const out = make<Mox::NboAttrLog::Out>();
  spec = MstConfigSpec();
  // The revision is set before the region, yet the region comes first in the log. The bytes carry
  // no attribute names, so a reader has to take string, number, string in just that order.
  spec.configRevisionIs(258);
  spec.regionIdIs("r");
  out << spec;
  Mox::NboAttrLog::In in(out->bytes());
  EXPECT_EQ(in.nextString(), "r");
  EXPECT_EQ(in.nextU16(), 258);
  EXPECT_EQ(in.nextString(), "");
  EXPECT_EQ(in.unread(), 0u);
}

}  // namespace
}  // namespace Stp
