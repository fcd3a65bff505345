/*
 * Refuses a parsed library whose declarations do not fit together, by throwing a ModelError with a
 * place in the source. Control runs from the library to a checker for each file, which goes
 * through the enums first and then the types with their attributes. Names are resolved against the
 * whole library and up the chain of base types. The first mismatch ends the run.
 */
#include <cctype>
#include <map>
#include <set>

#include "modelc/Writer.h"

namespace modelc {

namespace {

// Only the first character counts: `-5` and `10ms` pass, `+5` and the empty string do not.
bool isValue(std::string const& word) {
  return !word.empty() && (std::isdigit(static_cast<unsigned char>(word[0])) || word[0] == '-');
}

/// Names that may be given once.
class Names {
 public:
  void add(Place const& place, std::string const& name) {
    if (!names_.insert(name).second) {
      throw ModelError(place, "expected another name than '" + name + "', which is taken");
    }
  }

 private:
  std::set<std::string> names_;
};

class Checker {
 public:
  Checker(Library const& library, File const& file) : library_(library), file_(file) {}

  void check(Enum const& enumeration) const {
    Names names;
    // Numbers are compared as text, so two enumerators with 3 collide as `3`.
    Names numbers;
    for (Enumerator const& e : enumeration.enumerators) {
      names.add(enumeration.place, e.name);
      numbers.add(enumeration.place, std::to_string(e.number));
    }
  }

  void check(Type const& type) const {
    if (!type.base.empty()) needType(type, type.place, type.base);
    // Nested enums and attributes share one set, so neither may take a name of the other.
    // Inherited names are not in it.
    Names names;
    for (Enum const& nested : type.enums) {
      names.add(nested.place, nested.name);
      check(nested);
    }
    for (Attribute const& attribute : type.attributes) {
      names.add(attribute.place, attribute.name);
      needType(type, attribute.place, attribute.type);
      if (!attribute.key.empty()) needType(type, attribute.place, attribute.key);
      Options options = attribute.options;
      if (options.take("constant") && attribute.initial.empty()) {
        throw ModelError(attribute.place, "expected '" + attribute.name + " = VALUE, constant'");
      }
      if (auto const range = options.takeRange("within")) {
        needLimit(type, attribute, range->first);
        needLimit(type, attribute, range->second);
      }
      // Asked of a fresh copy, so that `options` is still as it was for the loop below.
      bool const indexed = Options(attribute.options).takeArguments("byte of").has_value();
      // In a value type a key and `byte of` must come together: `[KEY]` alone gives false != true
      // and is refused.
      if (type.kind == "value" && indexed != !attribute.key.empty()) {
        throw ModelError(attribute.place, "expected '" + attribute.name + "[KEY], byte of SERIES'");
      }
      for (char const* const option : {"hash of", "byte of", "view of"}) {
        if (auto const part = options.takeArguments(option)) {
          // Only the part before the first dot is looked up, `header` for `header.flags`; without
          // a dot that is the whole text.
          std::string const& whole = part->front();
          if (!find(type, whole.substr(0, whole.find('.')))) {
            throw ModelError(attribute.place, "expected an attribute instead of '" + whole + "'");
          }
        }
      }
    }
  }

 private:
  // Own attributes hide those of the base with the same name. The result is null when the chain of
  // bases ends without a match.
  Attribute const* find(Type const& type, std::string const& name) const {
    for (Attribute const& attribute : type.attributes) {
      if (attribute.name == name) return &attribute;
    }
    Type const* const base = type.base.empty() ? nullptr : library_.find(file_, type.base);
    return base ? find(*base, name) : nullptr;
  }

  bool hasEnum(std::vector<Enum> const& enums, std::string const& name) const {
    for (Enum const& e : enums) {
      if (e.name == name) return true;
    }
    return false;
  }

  // Enums count if they stand in a file of the same namespace, in the type or in its bases. Within
  // namespace `net`, an unknown `net::Port` is tried again as `Port`.
  bool knows(Type const& type, std::string const& name) const {
    if (cppType(name) != name || library_.find(file_, name)) return true;
    std::size_t const scope = name.find("::");
    if (scope != std::string::npos) {
      // The types of other libraries come with their headers.
      if (name.substr(0, scope) != file_.nameSpace) return true;
      return knows(type, name.substr(scope + 2));
    }
    for (File const& file : library_.files()) {
      if (file.nameSpace == file_.nameSpace && hasEnum(file.enums, name)) return true;
    }
    if (hasEnum(type.enums, name)) return true;
    Type const* const base = type.base.empty() ? nullptr : library_.find(file_, type.base);
    return base && knows(*base, name);
  }

  void needType(Type const& type, Place const& place, std::string const& name) const {
    // In the same file a type must stand on an earlier line; `>=` also refuses a type that names
    // itself.
    Type const* const found = library_.find(file_, name);
    if (found && found->place.file == type.place.file && found->place.line >= type.place.line) {
      throw ModelError(place, "expected a type declared further up instead of '" + name + "'");
    }
    if (!knows(type, name)) throw ModelError(place, "expected a type instead of '" + name + "'");
  }

  void needLimit(Type const& type, Attribute const& attribute, std::string const& limit) const {
    Attribute const* const constant = find(type, limit);
    if (isValue(limit) || (constant && Options(constant->options).take("constant"))) return;
    throw ModelError(attribute.place, "expected a number or a constant instead of '" + limit + "'");
  }

  Library const& library_;
  File const& file_;
};

}  // namespace

void check(Library const& library) {
  // Kept per namespace across the files, so enums and types from two files of one namespace must
  // differ in name.
  std::map<std::string, Names> taken;
  for (File const& file : library.files()) {
    Checker const checker(library, file);
    for (Enum const& e : file.enums) {
      taken[file.nameSpace].add(e.place, e.name);
      checker.check(e);
    }
    for (Type const& type : file.types) {
      taken[file.nameSpace].add(type.place, type.name);
      checker.check(type);
    }
  }
}

}  // namespace modelc
