#pragma once

// Text forms: how values are written as text and read back.
//
// White space is blank, tab, line feed and carriage return. A text item is quoted ('it\'s', with a
// backslash before a quote or a backslash) or bare; a bare one has at least one character and ends
// at white space or at one of , : ( ) [ ] { }. Doubles are the shortest decimals that read back.

#include <concepts>
#include <initializer_list>
#include <type_traits>

#include "Mox/base/Exception.h"
#include "Mox/base/String8.h"

namespace Mox {

/// An argument of `format`: a number or a text.
class FormatArg {
 public:
  FormatArg(std::integral auto number) : number_(static_cast<long long>(number)) {}
  FormatArg(std::convertible_to<std::string_view> auto const& text) : text_(text), isText_(true) {}
  // For what only converts to one of these.
  FormatArg(char const* text) : text_(text), isText_(true) {}
  FormatArg(String8 const& text) : text_(text), isText_(true) {}

 private:
  friend MOX_API String8 formatArgs(char const*, std::initializer_list<FormatArg>);
  long long number_ = 0;
  std::string_view text_;
  bool isText_ = false;
};

MOX_API String8 formatArgs(char const* pattern, std::initializer_list<FormatArg> args);

/// Fills %d, %lld, %u, %s and %02x in a pattern of the program's own; %% is a percent sign. What
/// lacks its letter or its argument stays as it stands.
template <class... Args>
String8 format(char const* pattern, Args const&... args) {
  return formatArgs(pattern, {FormatArg(args)...});
}

MOX_API String8 valueToStrep(unsigned long long value);
MOX_API String8 valueToStrep(long long value);
MOX_API String8 valueToStrep(double value);
MOX_API String8 valueToStrep(String8 const& value);
template <std::integral T>
String8 valueToStrep(T value) {
  if constexpr (std::is_same_v<T, bool>) {
    // An overload for bool would be chosen for a literal text too.
    return value ? "true" : "false";
  } else if constexpr (std::is_signed_v<T>) {
    return valueToStrep(static_cast<long long>(value));
  } else {
    return valueToStrep(static_cast<unsigned long long>(value));
  }
}

/// Whether the text reads back unchanged without quotes.
MOX_API bool isBareText(String8 const& text);

/// Matches `piece` and moves past it. A blank in it stands for any white space, none included.
MOX_API void needString(String8::IteratorConst& at, String8::IteratorConst const& end,
                        char const* piece);

/// Each reads one item and moves past it; the pointer only selects the type. A number too large for
/// 64 bits keeps its low ones.
MOX_API long long sequenceToValue(String8::IteratorConst& at, String8::IteratorConst const& end,
                                  long long*);
MOX_API double sequenceToValue(String8::IteratorConst& at, String8::IteratorConst const& end,
                               double*);
MOX_API long double sequenceToValue(String8::IteratorConst& at, String8::IteratorConst const& end,
                                    long double*);
MOX_API bool sequenceToValue(String8::IteratorConst& at, String8::IteratorConst const& end, bool*);
MOX_API String8 sequenceToValue(String8::IteratorConst& at, String8::IteratorConst const& end,
                                String8*);

/// Reads a value of any type; integers keep their low bits.
template <class T>
T valueFromText(String8::IteratorConst& at, String8::IteratorConst const& end) {
  if constexpr (std::is_integral_v<T> && !std::is_same_v<T, bool>) {
    return static_cast<T>(sequenceToValue(at, end, static_cast<long long*>(nullptr)));
  } else if constexpr (std::is_constructible_v<T, String8::IteratorConst&,
                                               String8::IteratorConst const&>) {
    return T(at, end);
  } else {
    return sequenceToValue(at, end, static_cast<T*>(nullptr));
  }
}

/// Raises the error again with the name of the attribute in front of it.
[[noreturn]] MOX_API void rethrowFromDeserializeAttr(RangeException const& error,
                                                     String8 const& name);

/// Reads the value of the attribute `name`, which range errors then name.
template <class T>
T deserializeAttr(String8::IteratorConst& at, String8::IteratorConst const& end, T*,
                  String8 const& name) {
  try {
    return valueFromText<T>(at, end);
  } catch (RangeException const& error) {
    rethrowFromDeserializeAttr(error, name);
  }
}

/// Raises a range error unless the whole text has been read.
MOX_API void needEnd(String8::IteratorConst const& at);

/// Reads a whole text.
template <class T>
T strepToValue(String8 const& text, T* = nullptr) {
  String8::IteratorConst at(text);
  T value = valueFromText<T>(at, String8::IteratorConst::end(text));
  needEnd(at);
  return value;
}

}  // namespace Mox
