#pragma once

#include <vector>

#include "Mox/type/Type.h"

namespace Mox {

/// The introspection service: model libraries publish their types and attributes to it while they
/// load, as long as it is active. It keeps what it was told, in order.
class MOX_API IntrospectionReactor : public PtrInterface {
 public:
  struct Entry {
    enum class Call { nameSpace, type, attribute, inheritedAttribute, scopeExit };

    Call call;
    char const* nameSpace;
    TypeTable const* owner;
    MoxAttr const* attribute;
    MoxAttr::AttrFlags flags;
  };

  /// The one service of the process, never null. It is active unless it is switched off before a
  /// library loads.
  static IntrospectionReactor* global();

  bool isActive() const { return active_; }
  void isActiveIs(bool active) { active_ = active; }

  std::vector<Entry> const& entries() const { return entries_; }

  void handleNameSpace(char const* name);
  void handleType(TypeTable const& type);
  /// An attribute of the type's own.
  void defNoninstantiatingAttr(TypeTable const& owner, MoxAttr const& attribute);
  /// An attribute that the type has from a base.
  void handleAttr(TypeTable const& owner, MoxAttr const& attribute);
  void handleScopeExit();

 private:
  bool active_ = true;
  std::vector<Entry> entries_;
};

/// A model file as its library registers it.
struct ModelFile {
  char const* nameSpace;
  /// In order of declaration; a nested enumeration follows the type that it is nested in.
  std::span<TypeTable const* const> types;
};

/// Registers the types of a library's model files, in the order given. It is called while the
/// library loads, so it reports a failure on standard error and raises nothing.
MOX_API void registerModels(std::span<ModelFile const* const> files) noexcept;

}  // namespace Mox
