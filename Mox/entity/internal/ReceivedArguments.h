#pragma once

#include <deque>

#include "Mox/entity/Collection.h"

namespace Mox {

/// Writes the constructor arguments of an entity: the name, then the others in order. A member that
/// its collection announces goes without the name if `members` takes none.
inline void writeConstructorArguments(Ptr<NboAttrLog::Out> const& out, Entity& entity,
                                      EntityCollection const* members = nullptr) {
  if (!members || members->takesName()) out << entity.moxName();
  entity.fwkType()->table().forEach([&](MoxAttr const& attribute) {
    if (attribute.argument) attribute.type->write(out, attribute.field(&entity));
  });
}

/// The same arguments, received. Each is checked against the limit of its type.
class ReceivedArguments {
 public:
  /// Of an entity that is announced by itself or in a directory.
  ReceivedArguments(TypeTable const& table, NboAttrLog::In* in)
      : ReceivedArguments(table, true, in) {}
  /// Of a member that its collection announces.
  ReceivedArguments(EntityCollection const& members, NboAttrLog::In* in)
      : ReceivedArguments(members.memberTable(), members.takesName(), in) {
    key_ = members.keyAmong(name_, others_);
  }
  ReceivedArguments(ReceivedArguments const&) = delete;
  ReceivedArguments& operator=(ReceivedArguments const&) = delete;

  Name const& name() const { return name_; }
  /// The key of the member that they make.
  void const* key() const { return key_; }
  std::span<void const* const> others() const { return others_; }

  /// Whether the entity is of exactly that type and was made with the same ones, bit for bit.
  bool equal(TypeTable const& type, Entity& entity) const {
    if (&entity.fwkType()->table() != &type) return false;
    bool equal = !hasName_ || entity.moxName() == name_;
    auto other = others_.begin();
    type.forEach([&](MoxAttr const& attribute) {
      if (!attribute.argument) return;
      void const* const held = attribute.field(&entity);
      bool const isDouble = &attribute.type->table() == &tableOf<double>();
      equal &= isDouble ? std::memcmp(held, *other, sizeof(double)) == 0
                        : attribute.type->equals(held, *other);
      ++other;
    });
    return equal;
  }

 private:
  ReceivedArguments(TypeTable const& table, bool hasName, NboAttrLog::In* in)
      : hasName_(hasName), name_(hasName ? in->nextString() : String8()) {
    table.forEach([&](MoxAttr const& attribute) {
      if (!attribute.argument) return;
      void* const value = values_.emplace_back(*attribute.type).get();
      attribute.type->read(value, in);
      if (attribute.type->check) attribute.type->check(value);
      others_.push_back(value);
    });
  }

  bool const hasName_;
  Name const name_;
  void const* key_ = &name_;
  std::deque<AnyValue> values_;
  std::vector<void const*> others_;
};

}  // namespace Mox
