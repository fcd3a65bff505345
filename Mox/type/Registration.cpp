// The registry of type names, and what happens to a model file while its library loads.

#include <algorithm>
#include <cstdio>
#include <map>
#include <set>
#include <string>

#include "Mox/type/Introspection.h"

namespace Mox {

namespace {

using Types = std::vector<TypeTable const*>;

struct TypeNodes {
  std::map<String8, MoxType const*> byName;
  std::vector<Name> inOrder;
};

// Made on first use and never destroyed: libraries register before and look up after any other
// static object of this one lives.
TypeNodes& typeNodes() {
  static auto* const nodes = new TypeNodes;
  return *nodes;
}

// "Net::Port" of "Net::Port::Speed".
std::string_view scopeOf(TypeTable const& type) {
  std::string_view const name = type.name;
  std::size_t const sign = name.rfind("::");
  return name.substr(0, sign == std::string_view::npos ? 0 : sign);
}

bool isNested(TypeTable const& type, ModelFile const& file) {
  return std::ranges::any_of(file.types,
                             [&](TypeTable const* outer) { return outer->name == scopeOf(type); });
}

// Makes the type objects of the file and of their bases: by name, the framework's own last.
void makeTypeObjects(ModelFile const& file) {
  auto const byName = [](TypeTable const* a, TypeTable const* b) {
    auto const key = [](std::string_view name) {
      return std::pair(name.starts_with("Mox::"), name);
    };
    return key(a->name) < key(b->name);
  };
  std::set<TypeTable const*, decltype(byName)> types;
  for (TypeTable const* const type : file.types) {
    types.insert(type);
    if (type->base) types.insert(type->base);
  }
  for (TypeTable const* const type : types) type->type()->forcePointerAccess();
}

// Tells the service of one file, and knows which scopes it has left open.
class Describer {
 public:
  Describer(IntrospectionReactor& service, ModelFile const& file)
      : service_(service), file_(file) {}

  void describe() {
    for (TypeTable const* const type : file_.types) {
      if (isNested(*type, file_)) continue;
      enter(scopeOf(*type));
      describe(*type);
    }
  }
  void closeScopes() { enter(""); }

 private:
  void describe(TypeTable const& table);
  void announce(TypeTable const& table, MoxAttr const& attribute);
  void enter(std::string_view scope);

  IntrospectionReactor& service_;
  ModelFile const& file_;
  std::vector<std::string_view> open_;  // qualified names, the innermost last
};

void Describer::describe(TypeTable const& table) {
  MoxType const& type = *table.type();
  service_.handleType(table);
  open_.push_back(table.name);
  if (MoxType const* const base = type.base()) {
    for (MoxAttr const* const inherited : base->attributeQ()) announce(table, *inherited);
  }
  for (TypeTable const* const nested : file_.types) {
    if (scopeOf(*nested) == table.name) describe(*nested);
  }
  for (MoxAttr const* const own : type.ownAttributes()) {
    if (own->kind == MoxAttr::Kind::owned || !own->parameterNameQ().empty()) {
      announce(table, *own);
    } else {
      service_.defNoninstantiatingAttr(table, *own);
    }
  }
  enter(scopeOf(table));
}

void Describer::announce(TypeTable const& table, MoxAttr const& attribute) {
  service_.handleAttr(table, attribute);
  service_.handleAttrContextExit();
}

// Makes that scope the innermost open one: closes those that it does not lie in, then opens the
// namespaces that are missing.
void Describer::enter(std::string_view scope) {
  auto const holdsIt = [&](std::string_view outer) {
    return scope == outer || scope.starts_with(std::string(outer) + "::");
  };
  for (; !open_.empty() && !holdsIt(open_.back()); open_.pop_back()) service_.handleScopeExit();
  for (std::size_t at = open_.empty() ? 0 : open_.back().size() + 2; at < scope.size();) {
    std::size_t const end = std::min(scope.find("::", at), scope.size());
    service_.handleNameSpace(std::string(scope.substr(at, end - at)).c_str());
    open_.push_back(scope.substr(0, end));
    at = end + 2;
  }
}

// The enumerations of classes, the types of inner namespaces, and the rest. The model compiler
// writes the manifest in the reverse of this order.
Types inNodeOrder(ModelFile const& file) {
  Types types(file.types.begin(), file.types.end());
  std::ranges::stable_sort(types, {}, [&](TypeTable const* type) {
    return isNested(*type, file) ? 0 : scopeOf(*type) != file.nameSpace ? 1 : 2;
  });
  return types;
}

// An exception that left the static set-up would end the process.
template <class Step>
void attempt(ModelFile const& file, char const* subject, char const* loss, Step const& step) {
  auto const report = [&](char const* reason) {
    std::fprintf(stderr, "%s: %s %s: %s\n", file.name, subject, loss, reason);
  };
  try {
    step();
  } catch (std::exception const& error) {
    report(error.what());
  } catch (...) {
    report("unknown error");
  }
}

void registerModel(ModelFile const& file) {
  static auto* const registered = new std::set<ModelFile const*>;
  if (!registered->insert(&file).second) return;

  if (IntrospectionReactor& service = *IntrospectionReactor::global(); service.isActive()) {
    Describer describer(service, file);
    attempt(file, "the description", "is incomplete", [&] {
      makeTypeObjects(file);
      describer.describe();
    });
    describer.closeScopes();
  }
  for (TypeTable const* const type : inNodeOrder(file)) {
    attempt(file, type->name, "is not registered",
            [&] { MoxType::typeNodeIs(type->type(), type->name); });
  }
}

}  // namespace

void MoxType::typeNodeIs(MoxType const* type, Name const& qualifiedName) {
  TypeNodes& nodes = typeNodes();
  bool const isNew = nodes.byName.insert_or_assign(qualifiedName, type).second;
  if (isNew) nodes.inOrder.push_back(qualifiedName);
}

MoxType const* MoxType::typeNode(Name const& qualifiedName) {
  auto const& nodes = typeNodes().byName;
  auto const found = nodes.find(qualifiedName);
  return found == nodes.end() ? nullptr : found->second;
}

std::vector<Name> MoxType::typeNodeNames() { return typeNodes().inOrder; }

void registerModels(std::span<ModelFile const* const> files) noexcept {
  for (ModelFile const* const file : files) {
    attempt(*file, "the registration", "is incomplete", [&] { registerModel(*file); });
  }
}

}  // namespace Mox
