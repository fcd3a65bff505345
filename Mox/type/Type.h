#pragma once

#include <cassert>

#include "Mox/base/Notifiee.h"
#include "Mox/type/Table.h"

namespace Mox {

class Dir;
class GenericIf;

/// The type object of a type, the same one for the life of the process. It makes the wrappers
/// through which values and entities are reflected.
class MOX_API MoxType : public PtrInterface {
 public:
  explicit MoxType(TypeTable const& table);

  TypeTable const& table() const { return table_; }
  Name name() const { return table_.shortName(); }
  MoxType* base() const { return table_.base ? table_.base->type() : nullptr; }
  /// In the order in which their type objects were made.
  std::span<MoxType* const> derivedTypes() const { return derivedTypes_; }
  std::span<MoxType* const> derivedTypeQ() const { return derivedTypes(); }

  unsigned size() const { return table_.size; }
  /// An enumeration is a value, a layout is none.
  bool isValue() const { return table_.kind == TypeTable::Kind::value || isEnumType(); }
  bool isEnumType() const { return table_.kind == TypeTable::Kind::enumeration; }
  bool isEntity() const { return table_.kind == TypeTable::Kind::entity; }
  bool hasGenericIfSupport() const { return table_.kind != TypeTable::Kind::object; }
  /// The names and the types of its constructor's arguments.
  std::vector<Name> constructorArgNameQ() const;
  std::vector<Name> constructorArgTypeQ() const;

  /// The attributes that the type publishes as its own.
  std::vector<MoxAttr const*> ownAttributes() const;
  /// The queue of its base, less the names that it declares again, and then its own.
  std::vector<MoxAttr const*> attributeQ() const;

  /// The descriptor of the whole type, under which its attributes are found by name.
  Ptr<MoxAttr const> rootAttr() const { return &root_; }
  /// The attribute of that name, inherited ones included, or null.
  MoxAttr const* attr(String8 const& name) const;
  /// The attribute that stands for the whole value, or null. That of an enumeration is in no queue.
  MoxAttr const* valAttr() const;

  /// Wraps a copy of the value, or the type's default value.
  virtual Ptr<GenericIf> genericIf(void const* value, bool isConst) const;
  /// Wraps a new value made from a list of constructor arguments.
  virtual Ptr<GenericIf> genericIf(GenericIf const* arguments, bool isConst) const;
  /// Wraps the value that the text denotes.
  virtual Ptr<GenericIf> genericIf(String8 const& text, bool isConst) const;
  /// The same for a literal, which would otherwise pass for the address of a value. A layout has no
  /// text form, so its type takes the characters for a frame.
  Ptr<GenericIf> genericIf(char const* text, bool isConst) const;

  /// Wraps an entity, or nothing when it is null or of another type.
  virtual Ptr<GenericIf> genericIf_(PtrInterface* object, bool isConst) const;
  /// Wraps an entity as its own type does; null for none.
  static Ptr<GenericIf> genericIf(PtrInterface* object, bool isConst);
  static Ptr<GenericIf> genericIf(Ptr<Entity> const& entity, bool isConst);

  /// Makes an entity by name, of a type that is made so. It belongs to no directory yet.
  Ptr<Entity> newEntity(Name const& name, Dir* = nullptr) const;
  /// Makes an entity from the constructor arguments in a log. The other arguments are those of the
  /// adapter that it is going to get, and have no effect on the entity.
  Ptr<Entity> newEntity(Ptr<NboAttrLog::In> const& in, NotifieeConst::Mox_BitSet, unsigned,
                        PtrInterface*) const;

  /// Attaches a member of that owned collection to the log that its owner is on, and announces it.
  /// Given anything else, it does nothing.
  virtual void childAttrLogIs(Ptr<MoxAttr const> const& attribute, Ptr<PtrInterface> const& child,
                              Ptr<NboAttrLog::Out> const& log) const;

  /// Hands the pointer operators of an entity or a layout to `forcePointerAccessH`.
  virtual void forcePointerAccess() const {}

  /// Makes a type known by its qualified name; finds it again, or null.
  static void typeNodeIs(MoxType const* type, Name const& qualifiedName);
  static MoxType const* typeNode(Name const& qualifiedName);
  /// Those names, in the order in which they were first entered.
  static std::vector<Name> typeNodeNames();

 private:
  TypeTable const& table_;
  MoxAttr root_{};
  MoxAttr enumValue_{};
  std::vector<MoxType*> derivedTypes_;
};

/// The body of every accessor `_fwkType`: the one type object, made on first use, never destroyed.
/// There is one for each `Of`, so types whose objects have the same class `Type` each pass their
/// own.
template <class Type, class Of = Type>
MoxType* typeObject(TypeTable const& table) {
  static MoxType* const type = [&] {
    MoxType* const made = new Type(table);
    made->isNondestructingIs(true);
    return made;
  }();
  assert(&type->table() == &table);
  return type;
}

/// Takes the address of a pointer to a member function, so that the function is compiled and a
/// debugger can call it. It does nothing.
MOX_API void forcePointerAccessH(void const* member);

template <class T>
void forcePointerAccessOf() {
  auto const dereference = &Ptr<T>::operator*;
  auto const arrow = &Ptr<T>::operator->;
  forcePointerAccessH(&dereference);
  forcePointerAccessH(&arrow);
}

}  // namespace Mox
