// The generic copy, driven by the attribute tables.

#include <deque>
#include <vector>

#include "Cli/Session.h"

namespace Cli::Session {

using Mox::AnyValue;
using Mox::Collection;
using Mox::Entity;
using Mox::EntityCollection;
using Mox::MapMember;
using Mox::MoxAttr;
using Mox::Ptr;
using Mox::String8;
using Mox::TypeTable;
using Mox::ValueOps;
using Kind = MoxAttr::Kind;

namespace {

TypeTable const& tableOf(Entity const& entity) { return entity.fwkType()->table(); }

bool isCopied(MoxAttr const& attribute) {
  return attribute.isSent() && !Entity::moxTable.find(attribute.id);
}

/// Calls `set(copy of wanted)` unless `held()` is like that already. True if there was a value and
/// it is another one afterwards, or none: an override of the setter may well leave it as it was.
template <class Held, class Set>
bool copyValue(ValueOps const& type, void const* wanted, Held const& held, Set const& set) {
  bool const wasThere = held() != nullptr;
  if (wasThere && isAlike(type, held(), wanted)) return false;
  AnyValue before(type), value(type);
  if (wasThere) type.assign(before.get(), held());
  type.assign(value.get(), wanted);  // reactors may change the source
  set(value.get());
  return wasThere && !(held() && isAlike(type, held(), before.get()));
}

bool owns(Entity const& owner, Entity const& entity) {
  if (!EntityCollection::holderOf(entity)) return false;
  return entity.parent().get() == &owner || owns(owner, *entity.parent());
}

/// One key of one collection, to be copied from one entity to another.
struct Key {
  Ptr<Entity> dest;
  Ptr<Entity> src;
  MoxAttr const& attribute;
  Ptr<MapMember> member;  // that has the key, or had it
  String8 path;           // of the entities

  void const* get() const { return from().keyOf(*member); }
  template <class Members = Collection>
  Members& to() const {
    return static_cast<Members&>(Collection::of(*dest, attribute));
  }
  template <class Members = Collection>
  Members& from() const {
    return static_cast<Members&>(Collection::of(*src, attribute));
  }
};

/// A key that refers into the source is copied again when all else has been: its target may come
/// later than the key, or be made anew.
enum class Pass { first, again };

/// One operation of a context while it runs. Those that it calls for members find it, so that a
/// reference from one member to another is known to stay within the source.
class Copy {
 public:
  Copy(EntityCopy& context, Mox::ValidPtr<Entity> const& dest,
       Mox::ValidPtr<Entity const> const& src, String8 path)
      : context_(&context),
        dest_(dest),
        src_(const_cast<Entity*>(src.get())),  // the rows take no const object, also to read
        path_(std::move(path)),
        shared_(&tableOf(*dest)) {
    while (!tableOf(*src).isA(*shared_)) shared_ = shared_->base;
    if (shared_ == &Entity::moxTable) Mox::GenericIf::throwTypeException(tableOf(*dest).name);
    outer_ = std::exchange(innermost_, this);
  }
  Copy(Copy const&) = delete;
  Copy& operator=(Copy const&) = delete;
  ~Copy() { innermost_ = outer_; }

  /// The last class level that both entities have.
  TypeTable const& shared() const { return *shared_; }

  /// Copies one attribute; true if that changed anything, here and in the other steps.
  bool attribute(MoxAttr const& row);
  /// Looks again at the references into the source, now that their targets have been copied.
  bool finish();

 private:
  /// Makes the destination hold under the key what the source does, which may be nothing.
  bool copy(Key const& key, Pass pass);
  bool copyEntry(Key const& key, MapMember const& entry);
  bool copyReference(Key const& key, Entity& target, Pass pass);
  bool copyMember(Key const& key, Entity& member, Pass pass);

  /// The outermost of the running copies that this one is part of whose source owns the target.
  Copy* ownerOf(Entity const* target);
  /// What the destination holds where the source holds that entity; or null.
  Entity* counterpart(Entity const& entity) const;
  /// What a reference to the target becomes. One into a source is noted for `finish`.
  Entity* translate(Key const& key, Entity* target, TypeTable const& type, Pass pass);

  static inline thread_local Copy* innermost_ = nullptr;

  Ptr<EntityCopy> const context_;
  Ptr<Entity> const dest_;
  Ptr<Entity> const src_;
  String8 const path_;
  TypeTable const* shared_;
  Copy* outer_;
  std::deque<Key> references_;  // grows while its keys are in use
};

bool Copy::attribute(MoxAttr const& row) {
  if (!row.isCollection()) {
    return copyValue(
        *row.type, row.field(src_.get()), [&] { return row.field(dest_.get()); },
        [&](void const* value) { row.set(dest_.get(), nullptr, value); });
  }
  Collection const& from = Collection::of(*src_, row);
  auto const isInSource = [&](MapMember const& member) { return from.find(from.keyOf(member)); };
  bool changed = false;
  for (Ptr<MapMember> const& member : from.snapshot()) {
    if (isInSource(*member)) changed |= copy({dest_, src_, row, member, path_}, Pass::first);
  }
  for (Ptr<MapMember> const& member : Collection::of(*dest_, row).snapshot()) {
    if (!isInSource(*member)) changed |= copy({dest_, src_, row, member, path_}, Pass::first);
  }
  return changed;
}

bool Copy::finish() {
  // A member that is made anew for its references may be the target of one that had its turn, and
  // adds those that it holds itself. The limit is for reactors that undo what is copied.
  std::size_t const most = references_.size();
  std::size_t rounds = 0;
  for (; rounds <= most; ++rounds) {
    bool changed = false;
    std::size_t const noted = references_.size();
    for (std::size_t i = 0; i < noted; ++i) changed |= copy(references_[i], Pass::again);
    if (!changed) break;
  }
  return rounds != 0;
}

bool Copy::copy(Key const& key, Pass pass) {
  std::uint32_t const version = key.to().version();
  Ptr<MapMember> const wanted(key.from().find(key.get()));
  bool changed = false;
  if (!wanted) {
    if (key.to().find(key.get())) key.to().remove(*key.dest, key.attribute.id, key.get());
  } else if (key.attribute.kind == Kind::owned) {
    changed = copyMember(key, *key.from<EntityCollection>().entityOf(*wanted), pass);
  } else if (key.attribute.kind == Kind::references) {
    changed = copyReference(key, *key.from<Mox::AnyReferenceCollection>().targetOf(*wanted), pass);
  } else {
    changed = copyEntry(key, *wanted);
  }
  return changed || key.to().version() != version;  // the version tells of keys that came or went
}

bool Copy::copyEntry(Key const& key, MapMember const& entry) {
  auto& to = key.to<Mox::AnyValueCollection>();
  auto const held = [&] {
    MapMember const* const present = to.find(key.get());
    return present ? to.valueOf(*present) : nullptr;
  };
  return copyValue(to.memberOps(), to.valueOf(entry), held, [&](void const* value) {
    to.set(*key.dest, key.attribute.id, key.get(), value);
  });
}

bool Copy::copyReference(Key const& key, Entity& target, Pass pass) {
  auto& to = key.to<Mox::AnyReferenceCollection>();
  auto const held = [&] {
    MapMember const* const entry = to.find(key.get());
    return Ptr<Entity>(entry ? to.targetOf(*entry) : nullptr);
  };
  Ptr<Entity> const before = held();
  Ptr<Entity> const wanted(translate(key, &target, to.memberTable(), pass));
  if (wanted == before) return false;
  if (wanted) {
    to.set(*key.dest, key.attribute.id, key.get(), wanted);
  } else if (pass == Pass::again) {  // until then its target may still come
    to.remove(*key.dest, key.attribute.id, key.get());
  }
  return held() != before;
}

bool Copy::copyMember(Key const& key, Entity& member, Pass pass) {
  auto& to = key.to<EntityCollection>();
  Entity* const present = to.entityAt(key.get());
  bool fits = present && present->moxName() == member.moxName();
  std::deque<AnyValue> values;
  std::vector<void const*> arguments;
  to.memberTable().forEachArgument([&](MoxAttr const& row) {
    ValueOps const& type = *row.type;
    void* const value = values.emplace_back(type).get();
    type.assign(value, row.field(&member));
    if (type.target) type.targetIs(value, translate(key, type.target(value), type.table(), pass));
    arguments.push_back(value);
    fits = fits && isAlike(type, row.field(present), value);
  });
  if (fits && pass == Pass::again) return false;
  if (!fits) {
    if (present) to.remove(*key.dest, key.attribute.id, key.get());
    // A reactor may have made another one.
    if (!to.find(key.get())) to.is(*key.dest, key.attribute.id, member.moxName(), arguments);
  }
  Ptr<Entity> const made(to.entityAt(key.get()));
  if (!made) return false;
  String8 path = key.path + "." + key.attribute.name;
  if (!key.attribute.isSingle) path = path + "/" + to.nameFor(key.get());
  return context_->doCopyEntity(made, &member, path);
}

Copy* Copy::ownerOf(Entity const* target) {
  Copy* found = nullptr;
  for (Copy* copy = this; copy && target; copy = copy->outer_) {
    // A reactor may have started this copy in the middle of another one.
    if (copy->dest_ != dest_ && !owns(*copy->dest_, *dest_)) break;
    if (owns(*copy->src_, *target)) found = copy;
  }
  return found;
}

Entity* Copy::counterpart(Entity const& entity) const {
  if (&entity == src_.get()) return dest_.get();
  Entity* const owner = counterpart(*entity.parent());
  MoxAttr const* const row = EntityCollection::holderOf(entity);
  if (!owner || tableOf(*owner).find(row->id) != row) return nullptr;
  auto const& members = static_cast<EntityCollection&>(Collection::of(*owner, *row));
  return members.entityAt(members.keyFor(entity));
}

Entity* Copy::translate(Key const& key, Entity* target, TypeTable const& type, Pass pass) {
  Copy* const owner = ownerOf(target);
  if (!owner) return target;
  if (pass == Pass::first) owner->references_.push_back(key);
  Entity* const found = owner->counterpart(*target);
  return found && tableOf(*found).isA(type) ? found : nullptr;
}

}  // namespace

bool EntityCopy::doCopyEntityAttrs(Ptr<Entity> const& dest, Ptr<Entity const> const& src,
                                   String8 path, Ptr<AttributeFilter const> const& filter) {
  Copy copy(*this, dest, src, std::move(path));
  Ptr<AttributeFilter const> const held = filter;
  bool changed = false;
  copy.shared().forEach([&](MoxAttr const& row) {
    if (isCopied(row) && !(held && held->attributeName(row.name))) changed |= copy.attribute(row);
  });
  return copy.finish() || changed;
}

bool EntityCopy::doCopyEntity(Ptr<Entity> const& dest, Ptr<Entity const> const& src, String8 path) {
  Copy copy(*this, dest, src, path);
  Ptr<EntityCopyHandler> handler;
  if (Ptr<EntityCopyCustomHandlerTable> const handlers = handlerTable()) {
    for (TypeTable const* type = &tableOf(*dest); type && !handler; type = type->base) {
      handler = handlers->handler(type->name);
    }
  }
  bool const changed = handler ? handler->handleEntity(this, dest, src, std::move(path))
                               : doCopyEntityAttrs(dest, src, std::move(path), nullptr);
  return copy.finish() || changed;
}

bool EntityCopy::doCopyAttrByName(Ptr<Entity> const& dest, Ptr<Entity const> const& src,
                                  String8 path, Mox::Name name) {
  Copy copy(*this, dest, src, std::move(path));
  MoxAttr const* const row = copy.shared().find(name.view());
  if (!row || !isCopied(*row)) Mox::GenericIf::throwUnknownAttrException(name);
  bool const changed = copy.attribute(*row);
  return copy.finish() || changed;
}

}  // namespace Cli::Session
