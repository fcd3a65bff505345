/*
 * Turns the parsed attribute lines of one type into checked attributes with kinds, types and ids,
 * and raises a ModelError at the place of a line that breaks a rule. checkAttributes gives each
 * line a checker that works in two passes. The first pass, read, settles what a line says alone,
 * while ids and names are handed out in line order. The second, link, starts only when every line
 * has been read, because defaults, limits, bits, hashes and views refer to other attributes by
 * name. The checkers write straight into the type's attribute vector, which must not grow while
 * they live.
 */
#include "modelc/Attributes.h"

#include <algorithm>
#include <cctype>

#include "modelc/Literals.h"

namespace modelc {

namespace {

using Kind = Attribute::Kind;
using TypeKind = Type::Kind;

// Checks one line of a type, in two steps, because it may name attributes that stand further down.
class AttributeChecker {
 public:
  AttributeChecker(TypeIndex& index, syntax::Attribute const& written, Type const& owner,
                   Attribute& attribute)
      : index_(index), written_(written), owner_(owner), attribute_(attribute) {}

  /// What the line says by itself: its kind, its types and its options.
  void read();
  /// What it says of the type's other attributes.
  void link();

 private:
  void readOfValue();
  void readOfLayout();
  void readOfEntity();
  void readReference();
  void readChild();
  void readCollection();
  void readMemberArguments();
  void readAction();
  Use passed(std::string const& name, bool isConst);
  void readOverride();
  void readMemberKey();
  void checkShape() const;
  void checkKey() const;

  void linkMember();
  void linkBits();
  Attribute const& source(Kind kind, std::string const& what) const;
  Literal valueOrConstant(std::string const& word) const;
  Limit limit(std::string const& word) const;

  // Used for bit numbers and layout offsets, which must lie in 0 .. 65535; 65536 is refused like a
  // word that is no number.
  int placeNumber(std::string const& word) const {
    auto const number = wholeNumber(word);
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
  // A copy, because reading a line takes its options out one by one while the parsed line stays
  // const. It is initialised from written_, so it must be declared below it.
  Options options_ = written_.options;
  // Filled by read and used by linkMember, since either end may name a constant that stands
  // further down.
  std::optional<Options::Range> within_;
};

void AttributeChecker::read() {
  attribute_.name = written_.name;
  attribute_.doc = written_.doc;
  // An action leaves here, so the type lookup, checkShape and the constant handling below apply to
  // the other kinds only.
  if (written_.parameters) return readAction();
  Options asked = options_;
  // Asked of a copy, because readOfEntity has to find the same words in options_ again. The answer
  // is needed this early, as it decides how the type's name is looked up.
  bool const refers = asked.take("reference") || asked.take("references");
  attribute_.type = refers ? index_.resolveTarget(place(), written_.type, owner_)
                           : index_.resolve(place(), written_.type, owner_);
  if (!written_.key.empty()) attribute_.key = index_.resolve(place(), written_.key, owner_);

  // Constants come before the split by owner, so values, layouts and entities can all have them.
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
  // A constant gets its value in the first pass already. A member above it can then use it as
  // default or limit in the second, whatever the order of the lines.
  if (attribute_.kind == Kind::constant) {
    if (written_.initial.empty()) expectedForm(" = VALUE, constant");
    attribute_.initial = literal(place(), written_.initial, attribute_.type);
  }
}

// The first option that matches decides the kind. The test for a base comes after hash, byte and
// bits, so a value with a base can still have bits, but neither a series nor a plain member.
void AttributeChecker::readOfValue() {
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
    attribute_.lowBit = placeNumber(bits->first);
    attribute_.highBit = placeNumber(bits->second);
  } else if (owner_.base) {
    throw ModelError(place(), "expected bits or a constant: a value with a base has no members");
  } else if (written_.series) {
    attribute_.kind = Kind::series;
    attribute_.count = written_.series;
  } else {
    attribute_.readOnly = options_.take("fixed");
    within_ = options_.takeRange("within");
  }
  options_.finish("an attribute of a value");
  // Holds in both directions: a byte attribute without a key is refused, and so is a key on any
  // other attribute of a value.
  if ((attribute_.kind == Kind::byte) != bool(attribute_.key)) {
    expectedForm("[KEY], byte of SERIES");
  }
}

void AttributeChecker::readOfLayout() {
  if (auto const offset = options_.takeWord("at")) {
    attribute_.offset = placeNumber(*offset);
  } else if (auto const view = options_.takeWord("view of")) {
    // Split at the first dot: "a.b" gives the field "a" and the part "b", while "a.b.c" would give
    // the part "b.c".
    std::size_t const dot = view->find('.');
    if (dot == std::string::npos) expectedForm(", view of FIELD.PART");
    attribute_.kind = Kind::view;
    attribute_.source = view->substr(0, dot);
    attribute_.part = view->substr(dot + 1);
  } else if (options_.take("computed")) {
    // Here a computed attribute is read-only just when the line says so; in an entity it always
    // is.
    attribute_.kind = Kind::computed;
    attribute_.readOnly = options_.take("read only");
  } else {
    throw ModelError(place(), "expected 'at OFFSET', 'view of', 'computed' or 'constant'");
  }
  options_.finish("an attribute of a layout");
}

// The words and the key choose the kind together. "owned" is a single child without a key and a
// collection with one; "references" is a collection; "reference" is a single pointer or an
// argument; a key with none of these words is a collection of values. What remains is an argument,
// a computed attribute or a plain one.
void AttributeChecker::readOfEntity() {
  bool const owned = options_.take("owned");
  bool const references = options_.take("references");
  if (owned && references) throw ModelError(place(), "expected 'owned' or 'references', not both");
  if (!owned && !references && options_.take("reference")) {
    readReference();
  } else if (owned && !attribute_.key) {
    readChild();
  } else if (owned || references || attribute_.key) {
    attribute_.kind = owned ? Kind::owned : references ? Kind::references : Kind::values;
    readCollection();
    options_.finish("a collection");
  } else if (options_.take("argument")) {
    attribute_.kind = Kind::argument;
    options_.finish("a constructor argument");
  } else if (options_.take("computed")) {
    attribute_.kind = Kind::computed;
    attribute_.readOnly = true;
    options_.finish("a computed attribute of an entity");
  } else {
    attribute_.local = options_.take("local");
    attribute_.unsent = options_.take("unsent");
    if (attribute_.local && attribute_.unsent) {
      throw ModelError(place(), "expected 'local' or 'unsent', not both");
    }
    attribute_.unreported = options_.take("unreported");
    attribute_.counter = options_.take("counter");
    within_ = options_.takeRange("within");
    options_.finish("an attribute of an entity");
    // numberIn also finds the number inside a value type. Comparing its answer with the type
    // itself admits plain numbers only, not a value that wraps one.
    if (attribute_.counter && numberIn(*attribute_.type.type) != attribute_.type.type) {
      expected(place(), "a number as the type of a counter", written_.type);
    }
  }
}

// With "argument" the type becomes a pointer, the one form outside actions that may carry const.
// Without it, the attribute shares the kind of a collection of references, and single tells the
// two apart.
void AttributeChecker::readReference() {
  if (options_.take("argument")) {
    attribute_.kind = Kind::argument;
    attribute_.type = attribute_.type.pointer(written_.isConst);
  } else {
    attribute_.kind = Kind::references;
    attribute_.single = true;
  }
  options_.finish("a reference");
  if (attribute_.key) expectedForm("[KEY], references");
}

void AttributeChecker::readChild() {
  attribute_.kind = Kind::owned;
  attribute_.single = true;
  attribute_.valid = options_.take("valid");
  options_.finish("a single child");
  readMemberArguments();
}

// Passes on the constructor arguments of the member's type, seen from the owner, for whoever
// creates the member: a single child or an entry of an owned collection.
void AttributeChecker::readMemberArguments() {
  for (Argument const& argument : attribute_.type->arguments) {
    attribute_.memberArguments.push_back(index_.use(argument, owner_));
  }
}

void AttributeChecker::readAction() {
  if (owner_.kind != TypeKind::entity) {
    throw ModelError(place(), "expected no parameters: only an entity has actions");
  }
  attribute_.kind = Kind::action;
  // A plain Void leaves the result type empty. "const Void" isn't taken as that and goes through
  // passed like any other name.
  if (written_.type != "Void" || written_.isConst) {
    attribute_.type = passed(written_.type, written_.isConst);
  }
  std::set<std::string> taken;
  for (syntax::Parameter const& parameter : *written_.parameters) {
    if (!taken.insert(parameter.name).second) {
      throw ModelError(place(),
                       "expected another name than '" + parameter.name + "', which is taken");
    }
    attribute_.parameters.push_back({parameter.name, passed(parameter.type, parameter.isConst)});
  }
  attribute_.isOverride = options_.take("override");
  // An override is virtual without saying so. If it says both, "virtual" stays among the options
  // that finish gets.
  attribute_.isVirtual = attribute_.isOverride || options_.take("virtual");
  options_.finish("an action");
  if (attribute_.isOverride) readOverride();
}

// The type of an action's parameter or result. An entity is passed by its pointer.
Use AttributeChecker::passed(std::string const& name, bool isConst) {
  Use const type = index_.resolveTarget(place(), name, owner_);
  if (type->kind == TypeKind::entity) return type.pointer(isConst);
  // Order matters: entities have already returned as pointers, so a const that gets this far
  // stands before something else and is refused.
  if (isConst) expected(place(), "an entity behind 'const'", name);
  if (type->kind == TypeKind::layout) expected(place(), "the type of a value or an entity", name);
  return type;
}

void AttributeChecker::readOverride() {
  Attribute const* const inherited = owner_.base->find(attribute_.name);
  if (!inherited || inherited->kind != Kind::action || !inherited->isVirtual) {
    expected(place(), "the name of an inherited virtual action", attribute_.name);
  }
  // Types and const must agree, and so must the number of parameters, which std::ranges::equal
  // compares as well. Parameter names may differ.
  auto const same = [](Use const& a, Use const& b) {
    return a.type == b.type && a.isConst == b.isConst;
  };
  if (!same(inherited->type, attribute_.type) ||
      !std::ranges::equal(inherited->parameters, attribute_.parameters, same, &Argument::type,
                          &Argument::type)) {
    throw ModelError(place(), "expected the result and the parameters of the inherited '" +
                                  attribute_.name + "'");
  }
  // Shares the id of the action it replaces, so it uses none of this type's own ids.
  attribute_.id = inherited->id;
}

void AttributeChecker::readCollection() {
  if (attribute_.kind == Kind::owned) {
    readMemberKey();
    readMemberArguments();
  }
  // Only references can fail here: an owned attribute without a key has become a single child, and
  // values are recognised by their key.
  if (!attribute_.key) expectedForm("[KEY], references");
  checkKey();
}

// Without "keyed by", the member's name is the key, so the key type must be Mox::Name and the
// member must have a name. With it, the key is the named constructor argument of the member, and
// both must have the very same type.
void AttributeChecker::readMemberKey() {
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
void AttributeChecker::checkKey() const {
  Type const& key = *attribute_.key.type;
  switch (key.kind) {
    case TypeKind::boolean:
    case TypeKind::number:
    case TypeKind::text:
    case TypeKind::unknown:
      return;
    case TypeKind::value:
      // A value written by hand is accepted as it is. Any other needs an attribute called hash and
      // a comparison by order, or it falls through to the refusal, together with real numbers,
      // layouts and entities.
      if (key.byHand() || (key.find("hash") && key.comparison == Type::Comparison::order)) return;
      [[fallthrough]];
    default:
      expected(place(), "a whole number, a text or a value with a hash and an order as the key",
               written_.key);
  }
}

// Whatever the line has must be of use to its kind of attribute.
void AttributeChecker::checkShape() const {
  Kind const kind = attribute_.kind;
  TypeKind const type = attribute_.type->kind;
  // An argument that is a reference counts as one of entities through its pointer type, because
  // its kind is just argument.
  bool const ofEntities =
      kind == Kind::owned || kind == Kind::references || attribute_.type.isPointer;
  if (written_.isConst && !attribute_.type.isPointer) {
    throw ModelError(place(), "expected no 'const': only an argument that is a reference has it");
  }
  // An unknown type passes this test and the next one, since nothing can be said against it.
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
  // Fields of a layout are members too, but take no default. Apart from members of values and
  // entities, only a constant may have a value after its name.
  bool const hasDefault = kind == Kind::member && owner_.kind != TypeKind::layout;
  if (!written_.initial.empty() && !hasDefault && kind != Kind::constant) {
    expected(place(), "no default", written_.initial);
  }
}

// Must not run before all lines of the type have been read, because it looks at the kinds and
// types of other attributes. Kinds that refer to nothing have no case.
void AttributeChecker::link() {
  switch (attribute_.kind) {
    case Kind::member:
      return linkMember();
    case Kind::bits:
      return linkBits();
    case Kind::hash:
    case Kind::byte: {
      // A hash must have the type of the member it is taken from, and a byte attribute that of its
      // series. The key of a byte attribute must be a plain number, as it selects a place in the
      // series.
      Type const* const taken = attribute_.kind == Kind::hash
                                    ? source(Kind::member, "a member").type.type
                                    : source(Kind::series, "a series").type.type;
      if (taken != attribute_.type.type) expected(place(), taken->name, written_.type);
      if (attribute_.key && attribute_.key->kind != TypeKind::number) {
        expected(place(), "a whole number as the key", written_.key);
      }
      return;
    }
    case Kind::view: {
      Type const& field = *source(Kind::member, "a field").type.type;
      Attribute const* const part = field.find(attribute_.part);
      // A field type written by hand, or one based on such a type, may have parts that the model
      // doesn't list, so a part that isn't found is let through. A part that is found must still
      // have the right type.
      auto const trusted = [](Type const& type) { return type.byHand() && type.cpp.empty(); };
      if (!part && (trusted(field) || (field.base && trusted(*field.base.type)))) return;
      if (!part) expected(place(), "an attribute of " + field.name, attribute_.part);
      if (part->type.type != attribute_.type.type) {
        expected(place(), part->type->name, written_.type);
      }
      return;
    }
    default:
      return;
  }
}

void AttributeChecker::linkMember() {
  if (!written_.initial.empty()) attribute_.initial = valueOrConstant(written_.initial);
  // The default above is settled first, as it is needed for the range check below.
  if (!within_) return;
  Type const& type = *attribute_.type.type;
  // Limits need a type that holds a number and can be ordered; an unknown type is given the
  // benefit of the doubt.
  bool const ordered = numberIn(type) && type.comparison == Type::Comparison::order;
  if (!ordered && type.kind != TypeKind::unknown) {
    expected(place(), "a number in front of 'within'", written_.type);
  }
  Limits const limits = {limit(within_->first), limit(within_->second)};
  // Equal limits are fine: 5 .. 5 passes and 10 .. 5 is refused. The order isn't looked at when
  // the upper limit has no number.
  if (limits.high.value.number && limits.low.value.number > limits.high.value.number) {
    expected(place(), "the lower limit first", within_->first + " .. " + within_->second);
  }
  // A line without a default is checked too, with the number its type starts from.
  needWithin(place(), written_.initial.empty() ? defaultNumber(type) : attribute_.initial.number,
             limits);
  attribute_.limits = limits;
}

void AttributeChecker::linkBits() {
  std::string const low = std::to_string(attribute_.lowBit);
  std::string const high = std::to_string(attribute_.highBit);
  if (attribute_.lowBit > attribute_.highBit) {
    expected(place(), "the lower bit first", low + " .. " + high);
  }
  int width = 32;  // all that can be asked of a base that is taken on trust
  Attribute const* const word = owner_.find("value");
  // The bits are set through the word, so it has to be a plain number that isn't fixed. A size of
  // 2 gives a width of 16, so bit 15 is the last one and 16 is refused.
  if (word && word->kind == Kind::member && !word->readOnly &&
      word->type->kind == TypeKind::number) {
    width = 8 * word->type->size;
  } else if (word || owner_.sized) {
    // Reached when there is a "value" of the wrong sort, or none although the owner's size is
    // known. Only an owner with neither keeps the 32 bits assumed above.
    throw ModelError(place(), "expected a whole number 'value' that can be set, to take bits of");
  }
  if (attribute_.highBit >= width) {
    expected(place(), "a bit from 0 to " + std::to_string(width - 1), high);
  }
  TypeKind const kind = attribute_.type->kind;
  if (kind == TypeKind::text || kind == TypeKind::real ||
      (kind == TypeKind::value && !numberIn(*attribute_.type.type))) {
    expected(place(), "a type that is made from a whole number", written_.type);
  }
}

// The generated code reaches into its storage, so an inherited attribute will not do.
Attribute const& AttributeChecker::source(Kind kind, std::string const& what) const {
  // Name and kind must both match, so the hash of a constant or a byte of a single member is
  // refused. The call to expected raises, which is why no return follows the loop.
  for (Attribute const& other : owner_.attributes) {
    if (other.name == attribute_.source && other.kind == kind) return other;
  }
  expected(place(), what + " of " + owner_.name, attribute_.source);
}

Literal AttributeChecker::valueOrConstant(std::string const& word) const {
  // A constant wins over a literal that is spelled the same. The result keeps the constant's name
  // as its text and carries its number along for the range checks.
  Attribute const* const constant = owner_.find(word);
  if (!constant || constant->kind != Kind::constant) return literal(place(), word, attribute_.type);
  if (constant->type.type != attribute_.type.type) {
    expected(place(), "a constant of the type " + written_.type, word);
  }
  return {word, constant->initial.number};
}

Limit AttributeChecker::limit(std::string const& word) const {
  // A word that starts with a letter must be a constant here, whereas a default may also be a
  // named literal. The cast matters, as isalpha is undefined for a negative char.
  if (std::isalpha(static_cast<unsigned char>(word[0]))) {
    Attribute const* const constant = owner_.find(word);
    if (!constant || constant->kind != Kind::constant) {
      expected(place(), "a number or a constant", word);
    }
    // Qualified with the owner's name, so that the text also works outside the class.
    return {valueOrConstant(word), owner_.name + "::" + word};
  }
  Literal value = literal(place(), word, attribute_.type);
  // Names the type around the literal where the type has no C++ text of its own: 5 for a type T
  // becomes T{5}.
  if (attribute_.type->cpp.empty()) value.cpp = attribute_.type.cpp + "{" + value.cpp + "}";
  return {value, word};
}

// The names that an attribute takes in its class.
std::vector<std::string> namesOf(Attribute const& attribute) {
  // A series "word" of 4 takes word, word0 to word3 and wordIs. A collection "port" takes port,
  // portIs, portDel, portDelAll and portNotify. The Is form is reserved for read-only attributes
  // as well.
  std::vector<std::string> names = {attribute.name};
  for (int i = 0; attribute.kind == Kind::series && i < attribute.count; ++i) {
    names.push_back(attribute.name + std::to_string(i));
  }
  if (attribute.kind == Kind::action) return names;
  if (attribute.single && attribute.kind == Kind::owned) names.push_back(attribute.name + "Del");
  if (attribute.kind != Kind::constant) names.push_back(attribute.name + "Is");
  if (attribute.counter) names.push_back(attribute.name + "Inc");
  if (attribute.key) {
    for (char const* const verb : {"Del", "DelAll", "Notify"})
      names.push_back(attribute.name + verb);
  }
  return names;
}

}  // namespace

void checkAttributes(TypeIndex& index, std::vector<syntax::Attribute> const& written, Type& type) {
  // Maps each name in use to the word that ends the error message. Besides its own name, a type
  // can't reuse the names of its enums or any name that a base has taken.
  std::map<std::string, std::string> taken = {{type.name, "taken"}, {"fwkType", "taken"}};
  for (Type const* nested : type.enums) taken.emplace(nested->name, "taken");
  for (Type const* level = type.base.type; level; level = level->base.type) {
    for (Attribute const& inherited : level->attributes) {
      for (std::string const& name : namesOf(inherited)) taken.emplace(name, "inherited");
    }
  }

  // Sized once, before the first checker: each one holds a reference to its element, which a later
  // growth would leave dangling.
  type.attributes.resize(written.size());
  std::vector<AttributeChecker> checkers;
  int nextId = type.firstId;
  for (std::size_t i = 0; i < written.size(); ++i) {
    Attribute& attribute = type.attributes[i];
    checkers.emplace_back(index, written[i], type, attribute).read();
    if (attribute.isOverride) {
      // Ids of overrides must rise strictly, which also refuses overriding the same action twice,
      // or after a new attribute. The continue skips the name check, as the name is inherited on
      // purpose, and leaves nextId alone.
      if (i == 0 || type.attributes[i - 1].id < attribute.id) continue;
      throw ModelError(written[i].place, "expected the overrides first, in the order of the bases");
    }
    // A series needs one id for each member, so the whole count must fit into what is left of this
    // level. Otherwise its ids would run into those of the next level.
    if (attribute.count > type.firstId + idsPerLevel - nextId) {
      throw ModelError(written[i].place,
                       "expected at most " + std::to_string(idsPerLevel) + " attributes in a type");
    }
    // The first id of a series; a series of 4 at id n covers n to n + 3, and the next attribute
    // gets n + 4.
    attribute.id = nextId;
    nextId += attribute.count;
    for (std::string const& name : namesOf(attribute)) {
      if (auto const [other, isNew] = taken.emplace(name, "taken"); !isNew) {
        throw ModelError(written[i].place,
                         "expected another name than '" + name + "', which is " + other->second);
      }
    }
  }
  for (AttributeChecker& checker : checkers) checker.link();
}

}  // namespace modelc
