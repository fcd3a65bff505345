/*
 * Turns a word of a model file into C++ text and, where it can be told, its number. `literal`
 * deals with addresses and stray colons first and then goes by the kind of the type; a value type
 * hands the word on to `literal` for its one member and tests that member's limits on the result.
 * A missing number means unknown, not zero, and `needWithin` lets it pass.
 */
#include "modelc/check/Literals.h"

#include <cctype>
#include <cstdlib>
#include <sstream>

namespace modelc {

namespace {

using Kind = Type::Kind;

// The six digits a stream gives by default would show 1234567 as 1.23457e+06 in a message.
std::string text(double number) {
  std::ostringstream out;
  out.precision(15);
  out << number;
  return out.str();
}

std::optional<double> realNumber(Place const& place, std::string const& word) {
  if (auto const whole = wholeNumber(place, word)) {
    // C++ refuses to round one.
    bool const isExact = std::abs(*whole) <= std::int64_t{1} << 53;
    // 2^53 is 9007199254740992. The next whole number, ...993, has no double of its own, so it
    // yields nothing.
    return isExact ? std::optional(static_cast<double>(*whole)) : std::nullopt;
  }
  std::istringstream in(word);
  double number = 0;
  // Digits alone that are no whole number are too many for one.
  bool const read = word.find_first_of(".eE") != std::string::npos && in >> number && in.eof();
  // Reading must reach the end of the word: "1.5e-5" does, "1.5x" stops at the x and yields
  // nothing.
  return read ? std::optional(number) : std::nullopt;
}

Literal onTrust(Place const& place, std::string const& word, Use const& type) {
  // With the type "Arp::Mode", "fast" becomes "Arp::Mode::fast", while "true" and "12" stay as
  // they are. A name has no number, so limits cannot be tested on it.
  bool const isName =
      std::isalpha(static_cast<unsigned char>(word[0])) && word != "true" && word != "false";
  return {isName ? type.cpp + "::" + word : word, realNumber(place, word)};
}

Literal enumerator(Place const& place, std::string const& word, Use const& type) {
  for (Enumerator const& e : type->enumerators) {
    // A number is accepted as well as a name, but the name is what gets written. If two
    // enumerators share a number, the first one stands for it.
    if (e.name == word || wholeNumber(place, word) == e.number) {
      return {type.cpp + "::" + e.name, e.number};
    }
  }
  expected(place, "an enumerator of " + type->name, word);
}

// A value is given by the argument of its constructor.
Literal record(Place const& place, std::string const& word, Use const& type) {
  // The members of an unknown base cannot be seen, so one anywhere up the chain makes the whole
  // type a matter of trust.
  for (Type const* level = type->base.type; level; level = level->base.type) {
    if (level->kind == Kind::unknown) return onTrust(place, word, type);
  }
  Attribute const* const member = type->onlyMember();
  // A member that is itself a value type is refused, so the call of `literal` below cannot lead
  // back here.
  if (!member || member->type->kind == Kind::value) {
    expected(place, "no value for " + type->name + ", which is not made from one number,", word);
  }
  Literal const result = literal(place, word, member->type);
  if (member->limits) needWithin(place, result.number, *member->limits);
  return result;
}

// "01:80:c2:00:00:00".
Literal address(Place const& place, std::string const& word, Use const& type) {
  // Six pairs of hex digits and five colons make 17 characters, with the colons at 2, 5, 8, 11 and
  // 14.
  bool fits = word.size() == 17;
  for (std::size_t i = 0; fits && i < word.size(); ++i) {
    fits = i % 3 == 2 ? word[i] == ':' : std::isxdigit(static_cast<unsigned char>(word[i])) != 0;
  }
  if (!fits) expected(place, "an address of six bytes", word);
  std::string bytes;
  for (std::size_t i = 0; i < word.size(); i += 3) bytes += (i ? ", 0x" : "0x") + word.substr(i, 2);
  return {type.cpp + "::Bytes{" + bytes + "}", std::nullopt};
}

}  // namespace

Literal literal(Place const& place, std::string const& word, Use const& type) {
  if (type->fullName() == "Movra::EthAddr") return address(place, word, type);
  // Both searches agree if there is no colon or the first one begins a "::". "a:b" gives 1 against
  // npos and is refused. Addresses must have been dealt with before this.
  if (word.find(':') != word.find("::")) expected(place, "a value of " + type->name, word);
  switch (type->kind) {
    case Kind::boolean:
      if (word != "true" && word != "false") expected(place, "true or false", word);
      return {word, word == "true"};
    case Kind::number: {
      // One byte gives 255, four give 4294967295; the shift by 32 needs the 64-bit one.
      std::int64_t const highest = (std::int64_t{1} << 8 * type->size) - 1;
      auto const number = wholeNumber(place, word);
      if (!number || *number < 0 || *number > highest) {
        expected(place, "a number from 0 to " + std::to_string(highest), word);
      }
      return {word, static_cast<double>(*number)};
    }
    case Kind::real: {
      auto const number = realNumber(place, word);
      if (!number) expected(place, "a number", word);
      return {word, number};
    }
    case Kind::enumeration:
      return enumerator(place, word, type);
    case Kind::value:
      return record(place, word, type);
    case Kind::unknown:
      return onTrust(place, word, type);
    default:
      expected(place, "no value for a text", word);
  }
}

Type const* numberIn(Type const& type) {
  Attribute const* const member = type.onlyMember();
  Type const& held = member ? *member->type.type : type;
  return held.kind == Kind::number || held.kind == Kind::real ? &held : nullptr;
}

std::optional<double> defaultNumber(Type const& type) {
  if (!numberIn(type)) return std::nullopt;
  Attribute const* const member = type.onlyMember();
  // A member without an initial number counts as zero, and so does a type that is a number itself.
  return member ? member->initial.number.value_or(0) : 0;
}

void needWithin(Place const& place, std::optional<double> number, Limits const& limits,
                bool isWritten) {
  auto const& low = limits.low.value.number;
  auto const& high = limits.high.value.number;
  // Both bounds are allowed values. With 1 .. 10, 10 passes and 11 raises; if the number or either
  // bound is unknown, nothing is tested.
  if (number && low && high && (*number < *low || *number > *high)) {
    std::string const range = " within " + text(*low) + " .. " + text(*high);
    if (!isWritten) throw ModelError(place, "expected a default" + range);
    expected(place, "a value" + range, text(*number));
  }
}

}  // namespace modelc
