#pragma once

#include <map>
#include <set>

#include "modelc/Model.h"

namespace modelc {

/// Knows which type a name means. It starts with the built-in types and those of libmox that are
/// written by hand.
class TypeIndex {
 public:
  explicit TypeIndex(std::deque<Type>& storage);

  /// Enters a type of a model file. Its name must be free.
  Type& declare(Place const& place, Type type);
  /// From now on others may use it.
  void define(Type const& type) { undefined_.erase(&type); }

  /// The type that a name means within `user`.
  Use resolve(Place const& place, std::string const& name, Type const& user);
  /// The same for what is only pointed to, which may be an entity further down in the same file.
  Use resolveTarget(Place const& place, std::string const& name, Type const& user);

 private:
  Type& add(Type type);
  Type& addByHand(Type::Kind kind, std::string const& fullName, int size);
  Type const* lookUp(std::string const& name, Type const& user) const;
  bool mayBeByHand(std::string const& name, Type const& user) const;

  std::deque<Type>& storage_;
  std::map<std::string, Type const*> byFullName_;
  std::set<std::string> scopes_;  // the names that model files give to namespaces and types
  std::set<Type const*> undefined_;
};

}  // namespace modelc
