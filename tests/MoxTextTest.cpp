/*
 * Pins down how values turn into text and back, how format fills its patterns, and how String8 and
 * Name compare, print and mix with other kinds of text. Failing reads go through outcome, whose
 * answer is compared with the whole error message, so wording and column are both fixed. Readers
 * advance an iterator towards an end given by the caller.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <iomanip>
#include <limits>

#include "Mox/base/Text.h"
#include "tests/Outcome.h"

namespace Mox {
namespace {

TEST(MoxText, TextsReadBackFromTheirQuotedForm) {
  for (char const* const text : {"", "plain", "it's", "back\\slash\\", "a, (b): {c}\n\t\xff"}) {
    EXPECT_EQ(strepToValue<String8>(valueToStrep(String8(text))), text);
  }
  // The length is given because a plain literal would be cut at its NUL.
  String8 const withNul(std::string_view("a\0b", 3));
  EXPECT_EQ(strepToValue<String8>(valueToStrep(withNul)), withNul);
  EXPECT_EQ(valueToStrep("Et1"), "'Et1'");

  // Columns count from 0. Leading blanks are skipped, but one after a bare text is junk, as at
  // column 4 of "bare ". An escaped quote closes nothing, so 'open\' runs on to its end at column
  // 7.
  struct {
    char const* text;
    char const* answer;
  } const cases[] = {
      {" \t\r\nbare", "bare"},
      {"bare ", "Mox::RangeException: junk at column 4 deserializing bare "},
      {"a:b", "Mox::RangeException: junk at column 1 deserializing a:b"},
      {" ", "Mox::RangeException: a text expected at column 1 of  "},
      {"'open", "Mox::RangeException: a closing quote expected at column 5 of 'open"},
      {"'open\\'", "Mox::RangeException: a closing quote expected at column 7 of 'open\\'"},
  };
  for (auto const& [text, answer] : cases) {
    EXPECT_EQ(outcome([&] { return strepToValue<String8>(text); }), answer);
  }
}

TEST(MoxText, IntegersKeepTheirLowBits) {
  // 257 is 256 + 1, so 8 bits keep 1.
  EXPECT_EQ(strepToValue<std::uint8_t>("257"), 1);
  EXPECT_EQ(strepToValue<std::uint16_t>("-1"), 65535);
  EXPECT_EQ(strepToValue<std::uint32_t>("+4294967298"), 2u);
  // This is 2^64 + 3, too large even for 64 bits, and still its low bits give 3.
  EXPECT_EQ(strepToValue<std::uint32_t>("18446744073709551619"), 3u);
  EXPECT_EQ(strepToValue<long long>("-9223372036854775808"), std::numeric_limits<long long>::min());
  EXPECT_EQ(valueToStrep(std::numeric_limits<unsigned long long>::max()), "18446744073709551615");
  for (char const* const text : {"", "-", "x1"}) {
    EXPECT_EQ(outcome([&] { return valueToStrep(strepToValue<std::uint8_t>(text)); }),
              "Mox::RangeException: an integer expected at column 0 of " + std::string(text));
  }
}

TEST(MoxText, DoublesReadBackExactly) {
  double const infinity = std::numeric_limits<double>::infinity();
  for (double const value : {0.0, 0.1, 1.0 / 3, -2.88437224072791e+26, -1e300, 5e-324,
                             1.7976931348623157e308, infinity}) {
    EXPECT_EQ(strepToValue<double>(valueToStrep(value)), value);
  }
  // Zero equals negative zero, so the comparison above could not notice a lost sign.
  EXPECT_TRUE(std::signbit(strepToValue<double>(valueToStrep(-0.0))));
  EXPECT_TRUE(std::isnan(strepToValue<double>(valueToStrep(std::nan("")))));
  // Beyond the range of double, so where long double is wider the reader must not go through
  // double.
  EXPECT_EQ(strepToValue<long double>(" 1e400"), 1e400L);
  EXPECT_EQ(valueToStrep(0.1), "0.1");
}

TEST(MoxText, BooleansReadBack) {
  EXPECT_EQ(valueToStrep(true), "true");
  EXPECT_TRUE(strepToValue<bool>("true"));
  EXPECT_FALSE(strepToValue<bool>("false"));
  EXPECT_EQ(outcome([] { return valueToStrep(strepToValue<bool>("1")); }),
            "Mox::RangeException: true or false expected at column 0 of 1");
}

// A reader never looks beyond the end that it is given.
TEST(MoxText, ReadersStopAtTheirEnd) {
  String8 const text = "12345'abc'";
  String8::IteratorConst at(text);
  // The end lies inside the number, so the digits 4 and 5 stay unread. The null pointer only tells
  // by its type which value is wanted.
  EXPECT_EQ(sequenceToValue(at, String8::IteratorConst(text, 3), static_cast<long long*>(nullptr)),
            123);
  EXPECT_EQ(at.index(), 3u);
  // Index 5 holds the opening quote and index 9 the closing one, so an end of 9 leaves the closing
  // quote just out of reach.
  at.indexIs(5);
  EXPECT_EQ(outcome([&] {
              return sequenceToValue(at, String8::IteratorConst(text, 9),
                                     static_cast<String8*>(nullptr));
            }),
            "Mox::RangeException: a closing quote expected at column 9 of 12345'abc'");
  // The b stands at index 7, right at the end given here, so the wanted text cannot match in full.
  EXPECT_EQ(outcome([&]() -> String8 {
              needString(at, String8::IteratorConst(text, 7), " 'ab");
              return "matched";
            }),
            "Mox::RangeException: \" 'ab\" expected at column 7 of 12345'abc'");
}

TEST(MoxText, FormatsNumbersAndTexts) {
  // An inserted text is not read as a pattern again: the %d within "a%d" stays, and -4 goes to the
  // pattern's own %d.
  EXPECT_EQ(format("%s%d|%02x%02x|%lld|%u", "a%d", -4, 10, 255, -5000000000, 4294967295u),
            "a%d-4|0aff|-5000000000|4294967295");
  EXPECT_EQ(format("%d%% of %s%%d", 5, "a"), "5% of a%d");
  // Each pattern ends at its NUL, whatever lies behind it.
  EXPECT_EQ(format("%d%\0behind", 1, 2), "1%");
  // A directive cut off by the end of the pattern comes out as it stands, and so does one without
  // an argument, as below.
  EXPECT_EQ(format("%02l\0behind", 1), "%02l");
  EXPECT_EQ(format("%d %02x", 1), "1 %02x");
}

TEST(MoxText, FormatsWhatConvertsToAText) {
  struct Label {
    operator char const*() const { return "label"; }
  };
  struct Port {
    operator Name() const { return "Et1"; }
  };
  Name const name = "Mst1";
  EXPECT_EQ(format("%s %s %s", Label(), Port(), std::cref(name)), "label Et1 Mst1");
}

TEST(MoxText, ErrorsPassOnTheirTextAsItIs) {
  EXPECT_EQ(outcome([]() -> String8 { throwRangeException("100%s"); }),
            "Mox::RangeException: 100%s");
}

TEST(String8, ComparesByBytes) {
  EXPECT_LT(String8("Mst"), String8("Mst1"));
  // Bytes compare as unsigned: 0xc3 is 195 and follows z at 122, though a signed char would make
  // it negative.
  EXPECT_LT(String8("z"), String8("\xc3"));
  EXPECT_EQ(String8("a") + "b", "ab");
  EXPECT_EQ(String8("foobar").hash(), 0xbf9cf968u);  // fixed, since peers and orders rely on it
  EXPECT_EQ(String8().hash(), 0x811c9dc5u);
}

// Tries both orders of the operands, since each may pick a different operator. "Mst1" is a prefix
// of "Mst10" and so comes before it.
template <class Own, class Other>
void comparesWith() {
  Own const own = "Mst1";
  Other const same = "Mst1";
  Other const later = "Mst10";
  EXPECT_TRUE(own == same && same == own && own <= same && same >= own);
  EXPECT_TRUE(own != later && later != own && own < later && later > own);
  EXPECT_FALSE(own != same || same != own || own == later || later == own || later < own);
}

TEST(String8, ComparesWithOtherTexts) {
  comparesWith<String8, char const*>();
  comparesWith<String8, std::string>();
  comparesWith<String8, std::string_view>();
  comparesWith<Name, char const*>();
  comparesWith<Name, std::string>();
  comparesWith<Name, std::string_view>();
  comparesWith<Name, String8>();
}

// A program's own comparison leaves those of the library as they are.
[[maybe_unused]] bool operator<(Name const&, std::string_view) { return false; }
// The operator above accepts these operands too but returns false, so a true result shows that it
// was not chosen.
TEST(String8, ComparesBesideOperatorsOfAProgram) { EXPECT_TRUE(Name("Et1") < "Et9"); }

// A key 0 would be a null text.
static_assert(!std::is_constructible_v<Name, std::nullptr_t>);

TEST(String8, IsPaddedByItsStream) {
  std::ostringstream out;
  // A width holds for one output only. Et1 gets two blanks, Mst1 fills its 4 exactly, and the last
  // text counts 3 bytes with its NUL, so it gets 4 dots.
  out << std::left << std::setw(5) << String8("Et1") << std::setw(4) << Name("Mst1") << '|'
      << std::setw(7) << std::setfill('.') << std::right << String8({"a\0b", 3});
  EXPECT_EQ(out.str(), std::string("Et1  Mst1|....a\0b", 17));
}

TEST(String8, IsMadeOfAnyText) {
  std::string const text("a\0b", 3);
  String8 const made = text;
  Name name = text;
  EXPECT_EQ(made.view(), text);
  EXPECT_EQ(name, made);
  EXPECT_EQ(std::set<Name>({name}).count(text), 1u);

  // None of these may become ambiguous when a text can be made of one more type.
  EXPECT_EQ(String8({text.data(), text.size()}), text);
  EXPECT_EQ(Name({text.data(), text.size()}), text);
  EXPECT_EQ(String8(std::string_view(text)), String8(text));
  EXPECT_EQ(made + text, text + text);
  EXPECT_EQ(format("%s%s%s%s%s", text, made, name, std::string_view(text), "b"),
            text + text + text + text + "b");
  EXPECT_EQ((std::ostringstream() << made << text << name).str(), text + text + text);
  // Empties the name, so that the text appended next is all it holds.
  name = {};
  name += text;
  std::string back(name);
  back = made;
  back += name;
  EXPECT_EQ(back, text + text);
}

}  // namespace
}  // namespace Mox
