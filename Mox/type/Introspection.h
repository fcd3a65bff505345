#pragma once

#include <vector>

#include "Mox/type/Type.h"

namespace Mox {

/// The introspection service: model libraries publish their types and attributes to it while they
/// load, as long as it is active. It keeps what it was told, in order.
class MOX_API IntrospectionReactor : public PtrInterface {
 public:
  /// One call of the service. All else that is known of a type or an attribute, their getters tell.
  struct Entry {
    enum class Call {
      nameSpace,           // opens a scope
      type,                // opens a scope
      attribute,           // one of the type's own, complete
      announcedAttribute,  // one of the type's own; opens a context
      inheritedAttribute,  // opens a context
      attrContextExit,
      scopeExit,
    };

    Call call;
    Name nameSpace = {};                 // the short name
    TypeTable const* owner = nullptr;    // the type that is being described
    MoxAttr const* attribute = nullptr;  // a derived type shares the descriptors of its base
    MoxAttr::AttrFlags flags = {};
    MoxType const* type = nullptr;  // the one opened, or that of the attribute's value or members
    MoxType const* keyType = nullptr;
  };

  /// The one service of the process, never null. It is active unless it is switched off before a
  /// library loads.
  static IntrospectionReactor* global();

  bool isActive() const { return active_; }
  void isActiveIs(bool active) { active_ = active; }

  std::vector<Entry> const& entries() const { return entries_; }

  void handleNameSpace(char const* name);
  void handleType(TypeTable const& type);
  /// An attribute of the type's own that makes no entities and takes no parameters.
  void defNoninstantiatingAttr(TypeTable const& owner, MoxAttr const& attribute);
  /// Any other attribute, the type's own or inherited. `handleAttrContextExit` follows.
  void handleAttr(TypeTable const& owner, MoxAttr const& attribute);
  void handleAttrContextExit();
  /// Closes the innermost type or namespace.
  void handleScopeExit();

 private:
  void add(Entry::Call call, TypeTable const& owner, MoxAttr const& attribute);

  bool active_ = true;
  std::vector<Entry> entries_;
};

/// A model file as its library registers it.
struct ModelFile {
  char const* name;
  char const* nameSpace;  // the outermost one that it declares types in
  /// In order of declaration; a nested enumeration follows the type that it is nested in.
  std::span<TypeTable const* const> types;
};

/// Registers a library's model files in the order given, each at most once: describes its types if
/// the service is active, then enters their names. It is called while the library loads, so it
/// reports a failure on standard error, goes on with what can still be done, and raises nothing.
MOX_API void registerModels(std::span<ModelFile const* const> files) noexcept;

}  // namespace Mox
