#include "Mox/base/Text.h"

#include <locale.h>
#include <stdlib.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string>

namespace Mox {

namespace {

bool isSpace(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

bool endsBareText(char c) {
  return isSpace(c) || std::string_view(",:()[]{}").find(c) != std::string_view::npos;
}

void skipSpace(String8::IteratorConst& at, String8::IteratorConst const& end) {
  std::string_view const rest = at.rest(end);
  std::size_t n = 0;
  while (n < rest.size() && isSpace(rest[n])) ++n;
  at.indexIs(at.index() + n);
}

[[noreturn]] void expected(char const* what, String8::IteratorConst const& at) {
  throwRangeException(format("%s expected at column %lld of %s", what, at.index(), at.text()));
}

template <class T, class... Base>
String8 numberText(T value, Base... base) {
  char buffer[32];
  auto const result = std::to_chars(buffer, buffer + sizeof buffer, value, base...);
  return std::string_view(buffer, static_cast<std::size_t>(result.ptr - buffer));
}

template <class Real>
Real readReal(String8::IteratorConst& at, String8::IteratorConst const& end) {
  skipSpace(at, end);
  std::string_view const rest = at.rest(end);
  Real value = 0;
  auto const result = std::from_chars(rest.data(), rest.data() + rest.size(), value);
  if (result.ec != std::errc()) expected("a number", at);
  auto const length = static_cast<std::size_t>(result.ptr - rest.data());
  at.indexIs(at.index() + length);
  // For a double the standard library may multiply in the wide registers of 32-bit x86, which round
  // a product beyond 64 bits once too often.
  if (std::is_same_v<Real, double> && std::abs(value) >= 0x1p64) {
    static locale_t const plain = newlocale(LC_ALL_MASK, "C", nullptr);
    return strtod_l(std::string(rest.substr(0, length)).c_str(), nullptr, plain);
  }
  return value;
}

}  // namespace

String8 formatArgs(char const* pattern, std::initializer_list<FormatArg> args) {
  std::string out;
  auto arg = args.begin();
  for (char const* c = pattern; *c; ++c) {
    if (*c != '%' || c[1] == '%') {
      if (*c == '%') ++c;
      out += *c;
      continue;
    }
    char const* letter = c + 1;
    bool const zeros = *letter == '0';
    std::size_t width = 0;
    for (; *letter >= '0' && *letter <= '9'; ++letter) {
      width = width * 10 + static_cast<std::size_t>(*letter - '0');
    }
    while (*letter == 'l') ++letter;
    if (!*letter || arg == args.end()) {
      out += '%';
      continue;
    }
    c = letter;
    auto const bits = static_cast<unsigned long long>(arg->number_);
    String8 const piece = arg->isText_ ? String8(arg->text_)
                          : *c == 'x'  ? numberText(bits, 16)
                          : *c == 'u'  ? numberText(bits)
                                       : numberText(arg->number_);
    if (piece.length() < width) out.append(width - piece.length(), zeros ? '0' : ' ');
    out += piece.view();
    ++arg;
  }
  return std::string_view(out);
}

String8 valueToStrep(unsigned long long value) { return numberText(value); }
String8 valueToStrep(long long value) { return numberText(value); }
String8 valueToStrep(double value) { return numberText(value); }

String8 valueToStrep(String8 const& value) {
  std::string out = "'";
  for (char c : value.view()) {
    if (c == '\'' || c == '\\') out += '\\';
    out += c;
  }
  out += '\'';
  return std::string_view(out);
}

bool isBareText(String8 const& text) {
  return !text.empty() && text.view().front() != '\'' &&
         std::ranges::none_of(text.view(), endsBareText);
}

void needString(String8::IteratorConst& at, String8::IteratorConst const& end, char const* piece) {
  for (char const* c = piece; *c; ++c) {
    if (*c == ' ') {
      skipSpace(at, end);
    } else if (std::string_view const rest = at.rest(end); !rest.empty() && rest.front() == *c) {
      at.indexIs(at.index() + 1);
    } else {
      expected(format("\"%s\"", piece).data(), at);
    }
  }
}

long long sequenceToValue(String8::IteratorConst& at, String8::IteratorConst const& end,
                          long long*) {
  skipSpace(at, end);
  std::string_view const rest = at.rest(end);
  std::size_t n = !rest.empty() && (rest[0] == '-' || rest[0] == '+') ? 1 : 0;
  std::size_t const digits = n;
  unsigned long long value = 0;
  for (; n < rest.size() && rest[n] >= '0' && rest[n] <= '9'; ++n) {
    value = value * 10 + static_cast<unsigned>(rest[n] - '0');
  }
  if (n == digits) expected("an integer", at);
  at.indexIs(at.index() + n);
  return static_cast<long long>(rest[0] == '-' ? 0 - value : value);
}

double sequenceToValue(String8::IteratorConst& at, String8::IteratorConst const& end, double*) {
  return readReal<double>(at, end);
}

long double sequenceToValue(String8::IteratorConst& at, String8::IteratorConst const& end,
                            long double*) {
  return readReal<long double>(at, end);
}

bool sequenceToValue(String8::IteratorConst& at, String8::IteratorConst const& end, bool*) {
  skipSpace(at, end);
  String8::IteratorConst const start = at;
  String8 const word = sequenceToValue(at, end, static_cast<String8*>(nullptr));
  if (word != "true" && word != "false") expected("true or false", start);
  return word == "true";
}

String8 sequenceToValue(String8::IteratorConst& at, String8::IteratorConst const& end, String8*) {
  skipSpace(at, end);
  std::string_view const rest = at.rest(end);
  std::string out;
  std::size_t n = 0;
  if (!rest.empty() && rest.front() == '\'') {
    for (n = 1; n < rest.size() && rest[n] != '\''; ++n) {
      if (rest[n] == '\\' && n + 1 < rest.size()) ++n;
      out += rest[n];
    }
    if (n == rest.size()) expected("a closing quote", end);
    ++n;
  } else {
    while (n < rest.size() && !endsBareText(rest[n])) out += rest[n++];
    if (n == 0) expected("a text", at);
  }
  at.indexIs(at.index() + n);
  return std::string_view(out);
}

void rethrowFromDeserializeAttr(RangeException const& error, String8 const& name) {
  throwRangeException(name + ": " + error.text());
}

void needEnd(String8::IteratorConst const& at) {
  if (at.index() < at.text().length()) {
    throwRangeException(format("junk at column %lld deserializing %s", at.index(), at.text()));
  }
}

}  // namespace Mox
