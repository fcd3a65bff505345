// From what the files say to the checked model, type by type.

#include <algorithm>

#include "modelc/check/Attributes.h"

namespace modelc {

namespace {

using Kind = Type::Kind;
using Comparison = Type::Comparison;

// Any keyword but the three named here counts as an entity; nothing is refused at this point.
Kind kindOf(std::string const& keyword) {
  return keyword == "enum"     ? Kind::enumeration
         : keyword == "value"  ? Kind::value
         : keyword == "layout" ? Kind::layout
                               : Kind::entity;
}

// In bytes: the room that reflection has for one.
constexpr int largestValue = 64;

// The first number of a type without a base in its model. The levels before it are the framework's.
int rootId(Kind kind) {
  // Gives 2 for a value, 2 + idsPerLevel for a layout and 2 + 2 * idsPerLevel for an entity. The
  // comparison with Kind::layout counts as 0 or 1.
  return 2 + idsPerLevel * (kind == Kind::entity ? 2 : kind == Kind::layout);
}

void checkEnumerators(syntax::Type const& written, Type& type) {
  std::set<std::string> taken;
  for (Enumerator const& e : written.enumerators) {
    // Names and numbers share one set, the numbers as text. Two enumerators with the number 1
    // therefore raise just as two with the same name do.
    for (std::string const& name : {e.name, std::to_string(e.number)}) {
      if (!taken.insert(name).second) nameIsTaken(written.place, name);
    }
  }
  type.enumerators = written.enumerators;
  type.size = 4;
}

// Adds a part to the running size: a series of 4 elements of 2 bytes adds 8. One part of unknown
// size makes the whole unsized, and later parts cannot undo that.
void grow(Type& type, Type const& part, int count = 1) {
  type.size += part.size * count;
  type.sized = type.sized && part.sized;
}

// Whether the holders of a type without operators can compare a `value` in its place.
bool isComparedByValue(Type const& type) {
  Attribute const* const value = type.find("value");
  // Without a `value`, a fully known type fails, while one with an unsized part gets the benefit
  // of the doubt.
  if (!value) return !type.sized;
  return value->kind == Attribute::Kind::member && value->type->comparison != Comparison::none;
}

// Whether it keeps a Bool in a byte, which must be 0 or 1 then.
bool storesBool(Type const& type) {
  // Looks through the bases and the stored attributes to any depth, so a Bool inside a member of a
  // member counts too.
  return type.kind == Kind::boolean || (type.base && storesBool(*type.base.type)) ||
         std::ranges::any_of(type.attributes, [](Attribute const& part) {
           return part.isStored() && storesBool(*part.type.type);
         });
}

// Turns parsed files into checked types in two passes: declare() enters the types and nested enums
// of a file, and define() then fills them in and gathers what the file must include. Both passes
// meet in declared_, so a type has to be declared before it is defined, and close() may come only
// after the earlier files are defined. Each kind has its own check, which runs after the base is
// known and calls checkAttributes before it looks at sizes or comparisons.
class Checker {
 public:
  explicit Checker(std::deque<Type>& storage) : index_(storage) {}

  /// Enters the names of a file's types. All files are declared before any is defined, so that a
  /// name means the same wherever its type stands.
  void declare(syntax::File const& file);
  File define(syntax::File const& written);
  /// The types so far belong to other libraries, whose code has been written.
  void close() { declared_.clear(); }

 private:
  Type& declare(syntax::Type const& written, syntax::File const& file, Type const* outer);
  Type const& define(syntax::Type const& written);
  void checkBase(syntax::Type const& written, Type& type);
  void checkValue(syntax::Type const& written, Type& type);
  void checkLayout(syntax::Type const& written, Type& type);
  void checkEntity(syntax::Type const& written, Type& type);
  void keyMembers(Place const& place, Attribute const& collection);

  TypeIndex index_;
  // Keyed by the address of the parsed type, so the parsed files must stay in place between
  // declare() and define().
  std::map<syntax::Type const*, Type*> declared_;
};

void Checker::declare(syntax::File const& file) {
  for (syntax::Type const& written : file.types) {
    Type& type = declare(written, file, nullptr);
    for (syntax::Type const& nested : written.enums) {
      type.enums.push_back(&declare(nested, file, &type));
    }
  }
}

Type& Checker::declare(syntax::Type const& written, syntax::File const& file, Type const* outer) {
  Type type;
  type.kind = kindOf(written.keyword);
  type.name = written.name;
  // A nested enum takes the namespace of its outer type, not one of its own.
  type.nameSpace = outer ? outer->nameSpace : written.nameSpace;
  type.outer = outer;
  type.doc = written.doc;
  type.header = file.path + ".h";
  return *(declared_[&written] = &index_.declare(written.place, std::move(type)));
}

File Checker::define(syntax::File const& written) {
  File file = {written.path, written.nameSpace, written.includes, {}};
  auto const include = [&](Use const& used) {
    auto const add = [](auto& list, auto const& one) {
      if (std::ranges::count(list, one) == 0) list.push_back(one);
    };
    // Bases and keys may be absent, and types written by hand add no include here.
    if (!used || used->byHand()) return;
    if (used->header != file.path + ".h") {
      // add() drops repeats, also those of includes that the file wrote itself.
      add(file.includes, used->header);
    } else if (used->kind == Kind::entity && std::ranges::count(file.types, used.type) == 0) {
      // An entity of the same file that has not been defined yet is noted for naming ahead. Its
      // turn comes later in the loop below.
      add(file.namedEarly, used.type);
    }
  };
  for (syntax::Type const& declaration : written.types) {
    Type const& type = define(declaration);
    // Pushed before include() runs, so an entity that refers to itself is found in the list and
    // not named early.
    file.types.push_back(&type);
    include(type.base);
    for (Attribute const& attribute : type.attributes) {
      include(attribute.type);
      include(attribute.key);
      for (Argument const& parameter : attribute.parameters) include(parameter.type);
    }
  }
  return file;
}

Type const& Checker::define(syntax::Type const& written) {
  // at() throws for a type that was never declared or was cleared by close().
  Type& type = *declared_.at(&written);
  if (type.kind == Kind::enumeration) {
    checkEnumerators(written, type);
  } else {
    // The base comes first because the numbers, size and comparison of the type start from it. The
    // nested enums follow, ahead of the attributes that may use them.
    checkBase(written, type);
    for (syntax::Type const& nested : written.enums) define(nested);
    if (type.kind == Kind::value) checkValue(written, type);
    if (type.kind == Kind::layout) checkLayout(written, type);
    if (type.kind == Kind::entity) checkEntity(written, type);
  }
  index_.define(type);
  return type;
}

void Checker::checkBase(syntax::Type const& written, Type& type) {
  type.firstId = rootId(type.kind);
  // A value or layout without a base keeps the root number and a size without any base part. An
  // entity always goes on, with Mox::Entity as its base if none is written.
  if (written.base.empty() && type.kind != Kind::entity) return;
  type.base =
      index_.resolve(written.place, written.base.empty() ? "Mox::Entity" : written.base, type);
  if (type.base->kind == Kind::unknown) {
    type.firstId += idsPerLevel;  // it is trusted to be a root of its kind
  } else if (type.base->kind == type.kind) {
    // Each level of inheritance has its own block of numbers: below a value that starts at 2, the
    // next starts at 2 + idsPerLevel.
    type.firstId = type.base->firstId + idsPerLevel;
  } else {
    expected(written.place,
             (type.kind == Kind::entity ? "an " : "a ") + written.keyword + " as the base",
             written.base);
  }
  // The base's bytes come before the type's own, so the first field of a derived layout is
  // expected at the size of its base.
  grow(type, *type.base.type);
}

void Checker::checkValue(syntax::Type const& written, Type& type) {
  Options options = written.options;
  // The first option found decides. If both are written, 'equality only' is not taken and is still
  // there when finish() is called.
  type.comparison = options.take("no comparison")   ? Comparison::none
                    : options.take("equality only") ? Comparison::equality
                                                    : Comparison::order;
  type.defaultOnly = options.take("default only");
  type.checkedOnReceipt = options.take("checked on receipt");
  options.finish("a value");
  checkAttributes(index_, written.attributes, type);

  // It compares no further than its parts do. A member without any comparison has a `value`.
  if (type.base) type.comparison = std::min(type.comparison, type.base->comparison);
  for (std::size_t i = 0; i < type.attributes.size(); ++i) {
    Attribute const& attribute = type.attributes[i];
    if (!attribute.isStored()) continue;
    grow(type, *attribute.type.type, attribute.count);
    // Only equality lowers the type. A part without comparison does not, since its holders compare
    // its `value` in its place.
    if (attribute.type->comparison == Comparison::equality) {
      type.comparison = std::min(type.comparison, Comparison::equality);
    }
    // That way out is closed to a series, whose elements must be comparable themselves.
    if (attribute.kind == Attribute::Kind::series &&
        attribute.type->comparison == Comparison::none) {
      expected(written.attributes[i].place, "a type that can be compared in a series",
               written.attributes[i].type);
    }
  }
  if (type.comparison == Comparison::none && !isComparedByValue(type)) {
    throw ModelError(written.place, "expected a 'value' by which its holders can compare it");
  }
  // Exactly 64 bytes still pass.
  if (type.extent().size > largestValue) {
    throw ModelError(written.place, "expected a value of at most " + std::to_string(largestValue) +
                                        " bytes, texts taking 8");
  }
}

void Checker::checkLayout(syntax::Type const& written, Type& type) {
  Options options = written.options;
  auto const size = wholeNumber(written.place, options.takeWord("size").value_or(""));
  if (!size || *size < 1) {
    throw ModelError(written.place, "expected '" + type.name + ", size BYTES'");
  }
  type.printed = options.take("printed");
  options.finish("a layout");
  checkAttributes(index_, written.attributes, type);

  // Behind a type that is taken on trust, only the assertions in the generated code can tell.
  auto const endsAt = [&](Place const& place, std::string const& option, std::int64_t told) {
    // The told position must equal the sum so far. With a field of 4 bytes at 0 and one of 2 bytes
    // at 4, the size must be 6.
    if (type.sized && told != type.size) {
      expected(place, "'" + option + " " + std::to_string(type.size) + "'",
               option + " " + std::to_string(told));
    }
    type.size = static_cast<int>(told);
    // After a part of unknown size, the told position is taken over and checks resume from there.
    // If such a field stands at 4 and the next at 12, the 12 is accepted and counting goes on from
    // 12.
    type.sized = true;
  };
  for (std::size_t i = 0; i < type.attributes.size(); ++i) {
    Attribute const& field = type.attributes[i];
    if (field.kind != Attribute::Kind::member) continue;
    syntax::Attribute const& line = written.attributes[i];
    // Padding in front of an aligned field would make the real offsets differ from the sum of the
    // sizes.
    if (field.type->extent().alignment > 1) {
      expected(line.place, "a type that needs no alignment", line.type);
    }
    if (storesBool(*field.type.type)) {
      expected(line.place, "a type without a stored Bool, such as U8 or a value with 'bit' views,",
               line.type);
    }
    // Compared before the field's own bytes are added, since the offset is where the field begins.
    endsAt(line.place, "at", field.offset);
    grow(type, *field.type.type);
  }
  endsAt(written.place, "size", *size);
}

void Checker::checkEntity(syntax::Type const& written, Type& type) {
  Options options = written.options;
  type.virtualSetters = options.take("virtual setters");
  type.root = options.take("root");
  type.maker = options.take("maker");
  // take() stands first so that the option is consumed even under a nameless base; the other way
  // round, it would be left over for finish().
  type.nameless = options.take("nameless") || type.base->nameless;
  // Namelessness can start only directly below Mox::Entity; further down it must come from the
  // base.
  if (type.nameless && !type.base->nameless && type.base->fullName() != "Mox::Entity") {
    expected(written.place, "a base without a name", written.base);
  }
  if (options.take("member")) type.key = "name";
  options.finish("an entity");
  checkAttributes(index_, written.attributes, type);
  for (std::size_t i = 0; i < type.attributes.size(); ++i) {
    keyMembers(written.attributes[i].place, type.attributes[i]);
  }

  // The base's arguments come first, then the type's own in the order of their lines.
  type.arguments = type.base->arguments;
  for (Attribute const& attribute : type.attributes) {
    if (attribute.kind == Attribute::Kind::argument) {
      type.arguments.push_back({attribute.name, attribute.type});
    }
  }
  // Inherited arguments count as well, so a root cannot have a base that takes any.
  if (type.root && !type.arguments.empty()) {
    expected(written.place, "a root without constructor arguments", type.arguments.front().name);
  }
}

// Gives the members' type its `fwkKey`, if that type is of this library.
void Checker::keyMembers(Place const& place, Attribute const& collection) {
  // Only owned collections give a key; a single owned entity needs none.
  if (collection.kind != Attribute::Kind::owned || collection.single) return;
  std::string const key = collection.keyArgument.empty() ? "name" : collection.keyArgument;
  // Types of used libraries left the map at close(), so for them the loop finds nothing and their
  // key stays as it is.
  for (auto const& [written, type] : declared_) {
    if (type != collection.type.type) continue;
    // Several collections may hold the same type as long as they agree on its key. One by 'name'
    // and another by 'id' raise.
    if (!type->key.empty() && type->key != key) {
      expected(place, "the key that " + type->name + " has elsewhere, '" + type->key + "',", key);
    }
    type->key = key;
  }
}

}  // namespace

Library check(std::vector<syntax::File> const& used, std::vector<syntax::File> const& own) {
  Library library;
  Checker checker(library.types);
  for (syntax::File const& file : used) checker.declare(file);
  // The resulting files are dropped: used libraries serve only to make their types known.
  for (syntax::File const& file : used) checker.define(file);
  checker.close();
  std::set<std::string> taken;
  for (syntax::File const& file : own) {
    std::string const name = stemOf(file.path);
    // Two files with the same stem clash within one namespace even if their directories differ.
    if (!taken.insert(file.nameSpace + "::" + name).second) {
      nameIsTaken({file.path + ".model", 1}, name);
    }
    checker.declare(file);
  }
  // All own files are declared by now, so a type may refer to one in a later file.
  for (syntax::File const& file : own) library.files.push_back(checker.define(file));
  // The files point at types held in library.types. A deque keeps its elements in place when it
  // grows at the end or is moved; a vector would not when it grows.
  return library;
}

}  // namespace modelc
