// The attributes of one type together: their names and their numbers.

#include "modelc/check/Attributes.h"

namespace modelc {

namespace {

using Kind = Attribute::Kind;

// The names that an attribute takes in its class.
std::vector<std::string> namesOf(Attribute const& attribute) {
  std::vector<std::string> names = {attribute.name};
  for (int i = 0; attribute.kind == Kind::series && i < attribute.count; ++i) {
    names.push_back(attribute.name + std::to_string(i));
  }
  if (attribute.kind == Kind::action) return names;
  if (attribute.kind == Kind::owned || attribute.key) {
    names.push_back(attribute.name + "Del");
    names.push_back("new" + attribute.capitalName());
  }
  if (attribute.kind != Kind::constant) names.push_back(attribute.name + "Is");
  if (attribute.counter) names.push_back(attribute.name + "Inc");
  if (attribute.aliased) names.push_back(attribute.type->name);
  if (attribute.key) {
    for (char const* const verb : {"DelAll", "Notify"}) names.push_back(attribute.name + verb);
    names.push_back(attribute.capitalName() + "Collection");
    if (attribute.kind != Kind::owned) names.push_back("mox" + attribute.capitalName());
  }
  return names;
}

// The names that a class has so far.
class Names {
 public:
  explicit Names(Type const& type) : own_{type.name, "fwkType"} {
    for (Type const* const nested : type.enums) own_.insert(nested->name);
    for (Type const* level = type.base.type; level; level = level->base.type) {
      for (Attribute const& attribute : level->attributes) {
        for (std::string const& name : namesOf(attribute)) inherited_.insert(name);
      }
    }
  }

  /// Raises if one of the attribute's names is there already.
  void add(Place const& place, Attribute const& attribute) {
    for (std::string const& name : namesOf(attribute)) {
      if (!own_.insert(name).second) nameIsTaken(place, name);
      if (inherited_.contains(name)) nameIsTaken(place, name, true);
    }
  }

 private:
  std::set<std::string> own_;
  std::set<std::string> inherited_;
};

}  // namespace

void checkAttributes(TypeIndex& index, std::vector<syntax::Attribute> const& written, Type& type) {
  Names names(type);
  int nextId = type.firstId;
  for (syntax::Attribute const& line : written) {
    Attribute attribute = readAttribute(index, line, type);
    if (attribute.isOverride) {
      // It keeps the inherited name and number, and a table is in the order of its numbers.
      if (!type.attributes.empty() && type.attributes.back().id >= attribute.id) {
        throw ModelError(line.place, "expected the overrides first, in the order of the bases");
      }
    } else {
      if (attribute.count > type.firstId + idsPerLevel - nextId) {
        throw ModelError(line.place, "expected at most " + std::to_string(idsPerLevel) +
                                         " attributes in a type");
      }
      attribute.id = nextId;
      nextId += attribute.count;
      names.add(line.place, attribute);
    }
    type.attributes.push_back(std::move(attribute));
  }
  for (std::size_t i = 0; i < written.size(); ++i) {
    linkAttribute(written[i], type, type.attributes[i]);
  }
}

}  // namespace modelc
