// What the line of an attribute says of other attributes of its type, which may stand further down.

#include <cctype>

#include "modelc/check/Attributes.h"
#include "modelc/check/Literals.h"

namespace modelc {

namespace {

using Kind = Attribute::Kind;
using TypeKind = Type::Kind;

// Second step for one attribute line: it checks the attributes, constants and types that the line
// names against the owner, and fills in the initial value and the limits. link() picks the check
// by kind; kinds without a case there pass through unchanged. The checks for hash, byte and view
// find their origin with source() and compare types with needTypeOf(), while members go through
// valueOrConstant() and limit(). A Linker is built for a single call and keeps references only, so
// the owner must already hold its whole attribute list.
class Linker {
 public:
  Linker(syntax::Attribute const& written, Type const& owner, Attribute& attribute)
      : written_(written), owner_(owner), attribute_(attribute) {}

  void link();

 private:
  void linkMember();
  void linkBits() const;
  void linkByte() const;
  void linkView() const;
  void needTypeOf(Attribute const& other) const;
  Attribute const& source(Kind kind, std::string const& what) const;
  Literal valueOrConstant(std::string const& word) const;
  Limit limit(std::string const& word) const;
  Place const& place() const { return written_.place; }

  syntax::Attribute const& written_;
  Type const& owner_;
  // checkAttributes passes an element of owner_.attributes here, so this is a writable way into
  // the same type that owner_ shows as const. That vector must not grow while a Linker lives, or
  // the reference dangles.
  Attribute& attribute_;
};

void Linker::link() {
  switch (attribute_.kind) {
    case Kind::member:
      return linkMember();
    case Kind::bits:
      return linkBits();
    case Kind::hash:
      return needTypeOf(source(Kind::member, "a member"));
    case Kind::byte:
      return linkByte();
    case Kind::view:
      return linkView();
    default:
      return;
  }
}

void Linker::linkMember() {
  // Without a written initial value, attribute_.initial stays as it was, and the range check below
  // takes the default of the type instead.
  if (!written_.initial.empty()) attribute_.initial = valueOrConstant(written_.initial);
  if (!attribute_.within) return;
  Type const& type = *attribute_.type.type;
  bool const ordered = numberIn(type) && type.comparison == Type::Comparison::order;
  // A type of unknown kind passes, since nothing here can tell whether it is ordered.
  if (!ordered && type.kind != TypeKind::unknown) {
    expected(place(), "a number in front of 'within'", written_.type);
  }
  auto const& [low, high] = *attribute_.within;
  Limits const limits = {limit(low), limit(high)};
  if (limits.high.value.number && limits.low.value.number > limits.high.value.number) {
    expected(place(), "the lower limit first", low + " .. " + high);
  }
  bool const isWritten = !written_.initial.empty();
  needWithin(place(), isWritten ? attribute_.initial.number : defaultNumber(type), limits,
             isWritten);
  // Stored only once the order of the limits and the value itself have been checked.
  attribute_.limits = limits;
}

void Linker::linkBits() const {
  std::string const low = std::to_string(attribute_.lowBit);
  std::string const high = std::to_string(attribute_.highBit);
  // Both ends are inclusive: bits 3 .. 3 are one bit and pass, 5 .. 3 raises.
  if (attribute_.lowBit > attribute_.highBit) {
    expected(place(), "the lower bit first", low + " .. " + high);
  }
  int width = 32;  // all that can be asked of a base that is taken on trust
  Attribute const* const word = owner_.find("value");
  if (word && word->kind == Kind::member && !word->readOnly &&
      word->type->kind == TypeKind::number) {
    // The size is in bytes: a `value` of 2 bytes gives a width of 16, so that 15 is the highest
    // bit allowed.
    width = 8 * word->type->size;
  } else if (word || owner_.sized) {
    throw ModelError(place(), "expected a whole number 'value' that can be set, to take bits of");
  }
  if (attribute_.highBit >= width) {
    expected(place(), "a bit from 0 to " + std::to_string(width - 1), high);
  }
  TypeKind const kind = attribute_.type->kind;
  Attribute const* const held = attribute_.type->onlyMember();
  bool const isMadeFromNumber =
      held && held->name == "value" && held->type->kind == TypeKind::number;
  if (kind == TypeKind::text || kind == TypeKind::real ||
      (kind == TypeKind::value && !isMadeFromNumber)) {
    expected(place(), "a type that is made from a whole number 'value'", written_.type);
  }
  int const bits = attribute_.highBit - attribute_.lowBit + 1;
  // Bits 4 .. 7 make 4 bits, which fit any type of a byte or more, but a Bool has room for exactly
  // one. A type that is not sized skips this comparison.
  int const room = kind == TypeKind::boolean ? 1 : 8 * attribute_.type->size;
  if (attribute_.type->sized && bits > room) {
    expected(place(), "a type of at least " + std::to_string(bits) + " bits", written_.type);
  }
}

void Linker::linkByte() const {
  needTypeOf(source(Kind::series, "a series"));
  if (attribute_.key->kind != TypeKind::number) {
    expected(place(), "a whole number as the key", written_.key);
  }
}

void Linker::linkView() const {
  Type const& field = *source(Kind::member, "a field").type.type;
  // The named part lives in the type of the field, not in the owner, so it is looked up there. If
  // found, it must be settable and have exactly the type of the view.
  if (Attribute const* const part = field.find(attribute_.part)) {
    if (part->kind != Kind::bits && (part->kind != Kind::member || part->readOnly)) {
      expected(place(), "an attribute of " + field.name + " that can be set", attribute_.part);
    }
    return needTypeOf(*part);
  }
  // A class that is written by hand may have attributes that the compiler does not know.
  auto const isHandWritten = [](Type const& type) { return type.byHand() && !type.builtIn(); };
  if (isHandWritten(field) || (field.base && isHandWritten(*field.base.type))) return;
  expected(place(), "an attribute of " + field.name, attribute_.part);
}

void Linker::needTypeOf(Attribute const& other) const {
  // Types are compared by identity, not by name: both must refer to the same Type object.
  if (other.type.type != attribute_.type.type) expected(place(), other.type->name, written_.type);
}

// The generated code reaches into its storage, so an inherited attribute will not do.
Attribute const& Linker::source(Kind kind, std::string const& what) const {
  for (Attribute const& other : owner_.attributes) {
    if (other.name == attribute_.source && other.kind == kind) return other;
  }
  expected(place(), what + " of " + owner_.name, attribute_.source);
}

Literal Linker::valueOrConstant(std::string const& word) const {
  Attribute const* const constant = owner_.find(word);
  // A word that names no constant of the owner is read as a literal of the attribute's type.
  if (!constant || constant->kind != Kind::constant) return literal(place(), word, attribute_.type);
  if (constant->type.type != attribute_.type.type) {
    expected(place(), "a constant of the type " + written_.type, word);
  }
  // link() does nothing for constants, so their numbers are there before any member is linked,
  // wherever their lines stand.
  return {word, constant->initial.number};
}

Limit Linker::limit(std::string const& word) const {
  // A first letter tells a constant from a number. The cast is needed because isalpha is undefined
  // for negative char values.
  if (std::isalpha(static_cast<unsigned char>(word[0]))) {
    Attribute const* const constant = owner_.find(word);
    if (!constant || constant->kind != Kind::constant) {
      expected(place(), "a number or a constant", word);
    }
    // A setter's argument hides a constant `value`.
    std::string const fullName = owner_.name + "::" + word;
    return {{fullName, valueOrConstant(word).number}, fullName};
  }
  Literal value = literal(place(), word, attribute_.type);
  // A type that is not built in needs its name around the number: for a type spelled Level, a
  // literal 5 becomes Level{5}.
  if (!attribute_.type->builtIn()) value.cpp = attribute_.type.cpp + "{" + value.cpp + "}";
  return {value, word};
}

}  // namespace

void linkAttribute(syntax::Attribute const& written, Type const& owner, Attribute& attribute) {
  Linker(written, owner, attribute).link();
}

}  // namespace modelc
