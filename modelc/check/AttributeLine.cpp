// What the line of an attribute says by itself: its kind, its types and its options.

#include <algorithm>

#include "modelc/check/Attributes.h"
#include "modelc/check/Literals.h"

namespace modelc {

namespace {

using Kind = Attribute::Kind;
using TypeKind = Type::Kind;

// Fills one Attribute from its line. read resolves the types first, because later steps look at
// attribute_.type. Then the reader for the owner's kind takes its options, which decide the kind
// of attribute, and raises on those that are left. checkShape comes last and holds what the line
// has against the kind that was found. Actions leave early and go through readAction alone.
class LineReader {
 public:
  LineReader(TypeIndex& index, syntax::Attribute const& written, Type const& owner,
             Attribute& attribute)
      : index_(index), written_(written), owner_(owner), attribute_(attribute) {}

  void read();

 private:
  void readOfValue();
  void readOfLayout();
  void readOfEntity();
  void readSetting();
  void readReference();
  void readChild();
  void readCollection();
  void readAction();
  Use passed(std::string const& name, bool isConst);
  void readOverride();
  void readMemberKey();
  void checkShape() const;
  void checkKey() const;

  /// A bit's number or an offset.
  int position(std::string const& word) const {
    auto const number = wholeNumber(place(), word);
    if (!number || *number < 0 || *number > 0xffff) expected(place(), "a number", word);
    return static_cast<int>(*number);
  }
  /// Raises "expected 'NAME<rest>'".
  [[noreturn]] void expectedForm(std::string const& rest) const {
    throw ModelError(place(), "expected '" + written_.name + rest + "'");
  }
  Place const& place() const { return written_.place; }

  TypeIndex& index_;
  syntax::Attribute const& written_;
  Type const& owner_;
  Attribute& attribute_;
  // A copy to take from, as written_ is const. It must be declared after written_, since members
  // are initialised in the order of their declaration.
  Options options_ = written_.options;
};

void LineReader::read() {
  attribute_.name = written_.name;
  attribute_.doc = written_.doc;
  // Leaves before the types are resolved: the result of an action may be Void, and readAction
  // handles that itself.
  if (written_.parameters) return readAction();
  // Only asks; the words stay in options_ for readOfEntity to take.
  bool const refers = options_.has("reference") || options_.has("references");
  attribute_.type = refers ? index_.resolveTarget(place(), written_.type, owner_)
                           : index_.resolve(place(), written_.type, owner_);
  if (!written_.key.empty()) attribute_.key = index_.resolve(place(), written_.key, owner_);

  if (options_.take("constant")) {
    attribute_.kind = Kind::constant;
    options_.finish("a constant");
  } else if (owner_.kind == TypeKind::value) {
    readOfValue();
  } else if (owner_.kind == TypeKind::layout) {
    readOfLayout();
  } else {
    readOfEntity();
  }
  checkShape();
  // The literal is made only now, after checkShape has turned down types that a constant cannot
  // have, such as an entity.
  if (attribute_.kind == Kind::constant) {
    if (written_.initial.empty()) expectedForm(" = VALUE, constant");
    attribute_.initial = literal(place(), written_.initial, attribute_.type);
  }
}

void LineReader::readOfValue() {
  // 'bit 3' gives the pair 3 and 3, so lowBit equals highBit; 'bits 4 .. 7' gives 4 and 7.
  auto const takeBits = [&] {
    auto const one = options_.takeRange("bit");
    return one ? one : options_.takeRange("bits");
  };
  if (auto const hashed = options_.takeWord("hash of")) {
    attribute_.kind = Kind::hash;
    attribute_.source = *hashed;
  } else if (auto const series = options_.takeWord("byte of")) {
    attribute_.kind = Kind::byte;
    attribute_.source = *series;
  } else if (auto const bits = takeBits()) {
    attribute_.kind = Kind::bits;
    attribute_.lowBit = position(bits->first);
    attribute_.highBit = position(bits->second);
  } else if (owner_.base) {
    throw ModelError(place(), "expected bits or a constant: a value with a base has no members");
  } else if (written_.series) {
    attribute_.kind = Kind::series;
    attribute_.count = written_.series;
  } else {
    // For a plain member kind stays as Attribute sets it, and so it does for 'at' in a layout.
    attribute_.readOnly = options_.take("fixed");
    attribute_.within = options_.takeRange("within");
  }
  options_.finish("an attribute of a value");
  // Both or neither: a key without 'byte of' raises just like 'byte of' without a key.
  if ((attribute_.kind == Kind::byte) != bool(attribute_.key)) {
    expectedForm("[KEY], byte of SERIES");
  }
  // Whatever has that name hashes the keys of a collection.
  if (attribute_.name == "hash" && attribute_.type->kind != TypeKind::number) {
    // checkKey looks for an attribute of this name to tell whether a value can be a key, so its
    // type is settled here.
    expected(place(), "a whole number as the hash", written_.type);
  }
}

void LineReader::readOfLayout() {
  if (auto const offset = options_.takeWord("at")) {
    attribute_.offset = position(*offset);
  } else if (auto const view = options_.takeWord("view of")) {
    // 'view of flags.low' gives the source flags and the part low.
    std::size_t const dot = view->find('.');
    if (dot == std::string::npos) expectedForm(", view of FIELD.PART");
    attribute_.kind = Kind::view;
    attribute_.source = view->substr(0, dot);
    attribute_.part = view->substr(dot + 1);
  } else if (options_.take("computed")) {
    attribute_.kind = Kind::computed;
    attribute_.readOnly = options_.take("read only");
  } else {
    throw ModelError(place(), "expected 'at OFFSET', 'view of', 'computed' or 'constant'");
  }
  options_.finish("an attribute of a layout");
}

void LineReader::readOfEntity() {
  bool const owned = options_.take("owned");
  bool const references = options_.take("references");
  if (owned && references) throw ModelError(place(), "expected 'owned' or 'references', not both");
  if (!owned && !references) {
    if (options_.take("reference")) return readReference();
    if (attribute_.type->kind == TypeKind::entity) {
      // The key tells which word the message suggests: 'reference' for one entity, 'references'
      // for a collection.
      std::string const refers = attribute_.key ? "references" : "reference";
      throw ModelError(place(), "expected 'owned' or '" + refers + "' behind an entity");
    }
  }
  if (owned && !attribute_.key) {
    readChild();
  } else if (owned || references || attribute_.key) {
    // Set before readCollection, which treats the key according to the kind. 'PortMode
    // portMode[String]' has a key but neither word, so it is a collection of values.
    attribute_.kind = owned ? Kind::owned : references ? Kind::references : Kind::values;
    readCollection();
    options_.finish(owned        ? "an owned collection"
                    : references ? "a collection of references"
                                 : "a collection of values");
  } else if (options_.take("argument")) {
    attribute_.kind = Kind::argument;
    options_.finish("a constructor argument");
    // Find-or-create and the receiver of a log compare it.
    if (attribute_.type->comparison == Type::Comparison::none) {
      expected(place(), "a type that can be compared as an argument", written_.type);
    }
  } else if (options_.take("computed")) {
    attribute_.kind = Kind::computed;
    // In a layout 'read only' has to be written; a computed attribute of an entity is read-only
    // without being told.
    attribute_.readOnly = true;
    options_.finish("a computed attribute of an entity");
  } else {
    readSetting();
  }
}

void LineReader::readSetting() {
  attribute_.local = options_.take("local");
  attribute_.unsent = options_.take("unsent");
  if (attribute_.local && attribute_.unsent) {
    throw ModelError(place(), "expected 'local' or 'unsent', not both");
  }
  attribute_.unreported = options_.take("unreported");
  attribute_.counter = options_.take("counter");
  // When the owner has no virtual setters the option is not taken, so finish raises on it.
  attribute_.notVirtual = owner_.virtualSetters && options_.take("not virtual");
  attribute_.aliased = options_.take("aliased");
  attribute_.within = options_.takeRange("within");
  options_.finish("an attribute of an entity");
  if (attribute_.counter && numberIn(*attribute_.type.type) != attribute_.type.type) {
    expected(place(), "a number as the type of a counter", written_.type);
  }
  if (attribute_.aliased && (attribute_.type->byHand() || attribute_.type->outer)) {
    expected(place(), "a type from the top level of a model in front of 'aliased'", written_.type);
  }
}

void LineReader::readReference() {
  if (options_.take("argument")) {
    attribute_.kind = Kind::argument;
    // The argument becomes a pointer, const if the line says so; checkShape accepts 'const' for no
    // other attribute.
    attribute_.type = attribute_.type.pointer(written_.isConst);
  } else {
    attribute_.kind = Kind::references;
    // One reference has the same kind as a collection of them; single tells the two apart.
    attribute_.single = true;
  }
  options_.finish("a reference");
  if (attribute_.key) expectedForm("[KEY], references");
}

void LineReader::readChild() {
  attribute_.kind = Kind::owned;
  attribute_.single = true;
  attribute_.valid = options_.take("valid");
  options_.finish("a single child");
}

void LineReader::readAction() {
  if (owner_.kind != TypeKind::entity) {
    throw ModelError(place(), "expected no parameters: only an entity has actions");
  }
  attribute_.kind = Kind::action;
  // 'Void' alone leaves the type as it is. With 'const' it goes to passed, which accepts that word
  // only in front of an entity.
  if (written_.type != "Void" || written_.isConst) {
    attribute_.type = passed(written_.type, written_.isConst);
  }
  std::set<std::string> taken;
  for (syntax::Parameter const& parameter : *written_.parameters) {
    if (!taken.insert(parameter.name).second) nameIsTaken(place(), parameter.name);
    attribute_.parameters.push_back({parameter.name, passed(parameter.type, parameter.isConst)});
  }
  attribute_.isOverride = options_.take("override");
  // An override is virtual by itself. 'virtual' beside it is then not taken, and finish raises on
  // it.
  attribute_.isVirtual = attribute_.isOverride || options_.take("virtual");
  options_.finish("an action");
  if (attribute_.isOverride) readOverride();
}

// The type of an action's parameter or result. An entity is passed by its pointer.
Use LineReader::passed(std::string const& name, bool isConst) {
  Use const type = index_.resolveTarget(place(), name, owner_);
  if (type->kind == TypeKind::entity) return type.pointer(isConst);
  if (isConst) expected(place(), "an entity behind 'const'", name);
  if (type->kind == TypeKind::layout) expected(place(), "the type of a value or an entity", name);
  return type;
}

void LineReader::readOverride() {
  Attribute const* const inherited = owner_.base->find(attribute_.name);
  if (!inherited || inherited->kind != Kind::action || !inherited->isVirtual) {
    expected(place(), "the name of an inherited virtual action", attribute_.name);
  }
  // Types are compared by identity, and the names of parameters may differ from the inherited
  // ones.
  auto const same = [](Use const& a, Use const& b) {
    return a.type == b.type && a.isConst == b.isConst;
  };
  if (!same(inherited->type, attribute_.type) ||
      !std::ranges::equal(inherited->parameters, attribute_.parameters, same, &Argument::type,
                          &Argument::type)) {
    throw ModelError(place(), "expected the result and the parameters of the inherited '" +
                                  attribute_.name + "'");
  }
  // Takes over the inherited number, so the action keeps one id from the base down to its
  // overrides.
  attribute_.id = inherited->id;
}

void LineReader::readCollection() {
  if (attribute_.kind == Kind::owned) readMemberKey();
  // Only 'references' can fail here: an owned attribute without a key went to readChild, and a
  // collection of values is one because it has a key.
  if (!attribute_.key) expectedForm("[KEY], references");
  checkKey();
}

void LineReader::readMemberKey() {
  // An empty keyArgument means that the entity's name is the key. With 'keyed by id', id must be a
  // constructor argument whose type is exactly that of the key.
  attribute_.keyArgument = options_.takeWord("keyed by").value_or("");
  if (attribute_.keyArgument.empty()) {
    if (attribute_.key.cpp != "Mox::Name") expectedForm("[Name], owned");
    if (attribute_.type->nameless) expected(place(), "an entity with a name", written_.type);
    return;
  }
  Attribute const* const argument = attribute_.type->find(attribute_.keyArgument);
  if (!argument || argument->kind != Kind::argument) {
    expected(place(), "a constructor argument of " + written_.type, attribute_.keyArgument);
  }
  if (argument->type.type != attribute_.key.type) {
    expected(place(), argument->type->name + " as the key", written_.key);
  }
}

// A collection hashes and orders its keys.
void LineReader::checkKey() const {
  Type const& key = *attribute_.key.type;
  Attribute const* const hash = key.find("hash");
  // A constant would give each key the same hash, and a series has no single accessor of that
  // name.
  bool const isHashed = hash && hash->kind != Kind::constant && hash->kind != Kind::series;
  switch (key.kind) {
    case TypeKind::boolean:
    case TypeKind::number:
    case TypeKind::text:
    // Nothing can be checked about an unknown type, so it passes as a key.
    case TypeKind::unknown:
      return;
    case TypeKind::value:
      if (isHashed && key.comparison == Type::Comparison::order) return;
      // A value without a hash, or without a full order, raises like an enumeration, a layout or
      // an entity.
      [[fallthrough]];
    default:
      expected(place(), "a whole number, a text or a value with a hash and an order as the key",
               written_.key);
  }
}

// Whatever the line has must be of use to its kind of attribute.
void LineReader::checkShape() const {
  Kind const kind = attribute_.kind;
  TypeKind const type = attribute_.type->kind;
  // True for attributes that must name an entity, be it a single one, a collection or a pointer
  // argument; the others must name neither an entity nor a layout.
  bool const ofEntities =
      kind == Kind::owned || kind == Kind::references || attribute_.type.isPointer;
  if (written_.isConst && !attribute_.type.isPointer) {
    throw ModelError(place(), "expected no 'const': only an argument that is a reference has it");
  }
  if (ofEntities && type != TypeKind::entity && type != TypeKind::unknown) {
    expected(place(), "an entity", written_.type);
  }
  if (!ofEntities && (type == TypeKind::entity || type == TypeKind::layout)) {
    expected(place(), "the type of a value", written_.type);
  }
  if (written_.series && kind != Kind::series) {
    throw ModelError(place(), "expected one name: only the members of a value form a series");
  }
  if (attribute_.key && !ofEntities && kind != Kind::values && kind != Kind::byte) {
    expected(place(), "no key", written_.key);
  }
  // Members of a layout take no default, though they have the same kind.
  bool const hasDefault = kind == Kind::member && owner_.kind != TypeKind::layout;
  if (!written_.initial.empty() && !hasDefault && kind != Kind::constant) {
    expected(place(), "no default", written_.initial);
  }
  // With no default written the attribute starts at zero. An enumeration that begins at 1 has no
  // enumerator for that, so a member needs '= NAME'; a series cannot have a default, so its
  // enumeration must have a 0.
  bool const startsAtZero = written_.initial.empty() && (hasDefault || kind == Kind::series);
  if (startsAtZero && type == TypeKind::enumeration &&
      std::ranges::count(attribute_.type->enumerators, 0, &Enumerator::number) == 0) {
    expected(place(), "a default, or an enumeration with a 0,", written_.type);
  }
}

}  // namespace

Attribute readAttribute(TypeIndex& index, syntax::Attribute const& written, Type const& owner) {
  Attribute attribute;
  LineReader(index, written, owner, attribute).read();
  return attribute;
}

}  // namespace modelc
