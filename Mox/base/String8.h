#pragma once

#include <compare>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>

#include "Mox/base/PtrInterface.h"

namespace Mox {

/// A text of the standard library. What takes one is a template, to which no conversion leads: a
/// plain overload would make calls with `{pointer, length}`, or with a caller's own text,
/// ambiguous.
template <class Text>
concept StandardText = std::same_as<Text, std::string> || std::same_as<Text, std::string_view>;

/// A byte text. Copies share the bytes, which never change.
class MOX_API String8 {
 public:
  class IteratorConst;

  constexpr String8() = default;
  String8(char const* text) : String8(std::string_view(text)) {}
  String8(std::nullptr_t) = delete;  // else a key 0 would be a null text
  String8(std::string_view text);
  String8(std::same_as<std::string> auto const& text) : String8(std::string_view(text)) {}
  constexpr String8(String8 const& other) : data_(other.data_) {
    if (data_) data_->references.inc();
  }
  constexpr String8(String8&& other) noexcept : data_(other.data_) { other.data_ = nullptr; }
  constexpr ~String8() {
    if (data_ && data_->references.dec()) destroy(data_);
  }
  constexpr String8& operator=(String8 other) noexcept {
    Data* const mine = data_;
    data_ = other.data_;
    other.data_ = mine;
    return *this;
  }

  std::size_t length() const { return data_ ? data_->length : 0; }
  bool empty() const { return data_ == nullptr; }
  constexpr std::string_view view() const {
    return data_ ? std::string_view(data_->text(), data_->length) : std::string_view();
  }
  operator std::string_view() const { return view(); }
  /// The bytes, followed by a NUL.
  char const* data() const { return data_ ? data_->text() : ""; }

  /// FNV-1a. It fixes the order of every collection keyed by text.
  constexpr std::uint32_t hash() const { return data_ ? data_->hash : emptyHash; }

  String8& operator+=(std::string_view more);

  friend constexpr bool operator==(String8 const& a, String8 const& b) {
    return a.data_ == b.data_ || (a.hash() == b.hash() && a.view() == b.view());
  }
  friend bool operator==(String8 const& a, char const* b) { return a.view() == b; }
  template <std::derived_from<String8> Own, StandardText Text>
  friend bool operator==(Own const& a, Text const& b) {
    return a.view() == b;
  }
  friend constexpr std::strong_ordering operator<=>(String8 const& a, String8 const& b) {
    return a.view() <=> b.view();
  }
  template <std::derived_from<String8> Own>
  friend std::strong_ordering operator<=>(Own const& a, char const* b) {
    return a.view() <=> b;
  }
  template <std::derived_from<String8> Own, StandardText Text>
  friend std::strong_ordering operator<=>(Own const& a, Text const& b) {
    return a.view() <=> b;
  }
  friend String8 operator+(String8 a, std::string_view b) { return a += b; }

 private:
  struct Data {
    Data(std::uint32_t size) : length(size) {}
    char* text() { return reinterpret_cast<char*>(this + 1); }

    RefCount references{1};
    std::uint32_t length;
    std::uint32_t hash = emptyHash;
  };
  static constexpr std::uint32_t emptyHash = 2166136261u;

  static String8 adopt(Data* data) {
    String8 text;
    text.data_ = data;
    return text;
  }
  static Data* create(std::string_view head, std::string_view tail);
  static void destroy(Data* data);

  Data* data_ = nullptr;
};

/// The name of an entity, also its key among its siblings.
class MOX_API Name : public String8 {
 public:
  using String8::String8;
  Name() = default;
  Name(String8 const& text) : String8(text) {}

  static MoxType* _fwkType();
};

/// A position in a text that it keeps alive.
class String8::IteratorConst {
 public:
  explicit IteratorConst(String8 text, std::size_t index = 0)
      : text_(std::move(text)), index_(index) {}
  static IteratorConst end(String8 const& text) { return IteratorConst(text, text.length()); }

  String8 const& text() const { return text_; }
  std::size_t index() const { return index_; }
  void indexIs(std::size_t index) { index_ = index; }
  /// The bytes from here to `end`, as far as the text has them.
  std::string_view rest(IteratorConst const& end) const {
    std::string_view const whole = text_.view().substr(0, end.index_);
    return index_ < whole.size() ? whole.substr(index_) : std::string_view();
  }

  friend bool operator==(IteratorConst const& a, IteratorConst const& b) {
    return a.index_ == b.index_;
  }
  friend auto operator<=>(IteratorConst const& a, IteratorConst const& b) {
    return a.index_ <=> b.index_;
  }

 private:
  String8 text_;
  std::size_t index_;
};

MOX_API std::ostream& operator<<(std::ostream& stream, String8 const& text);

}  // namespace Mox
