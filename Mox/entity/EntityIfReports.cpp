// How a wrapper hears of its entity's changes and reports them.

#include <algorithm>

#include "Mox/entity/EntityIf.h"

namespace Mox {

/// The reactor through which a wrapper has its entity.
class GenericIfEntity::Adapter : public Entity::NotifieeConst {
 public:
  Adapter(GenericIfEntity* wrapper, Ptr<Entity> const& entity) : wrapper_(wrapper) {
    isRegisteredNotifieeIs(true);
    notifierIs(entity);
  }
  void wrapperDel() {
    wrapper_ = nullptr;
    notifierIs(nullptr);
  }

  PtrInterface::NotifieeConst* moxRawReactor() const override { return wrapper_; }
  void onNotificationException(AttributeId id) override {
    if (!wrapper_) return;
    Call const call(*wrapper_);
    wrapper_->onNotificationException(id);
  }

 protected:
  void changed(AttributeId id, void const* key) override {
    if (!wrapper_ || wrapper_->moxIsDropped()) return;
    Call const call(*wrapper_);
    wrapper_->heard(id, key);
  }

 private:
  GenericIfEntity* wrapper_;
};

/// The changes of one collection that are held back.
struct GenericIfEntity::Held {
  AttributeId id;
  Ptr<GenericIf const> lastKey;
  std::uint8_t count;
};

GenericIfEntity::GenericIfEntity(MoxType* type, Ptr<Entity> const& entity, bool isConst)
    : GenericIf(isConst), type_(type), adapter_(make<Adapter>(this, entity)) {
  GenericIf::isRegisteredNotifieeIs(true);
}

GenericIfEntity::~GenericIfEntity() { static_cast<Adapter&>(*adapter_).wrapperDel(); }

void GenericIfEntity::notifierIs(Ptr<PtrInterface const> const& notifier) {
  Ptr<Entity const> const given(notifier);
  bool const fits = given && given->fwkType()->table().isA(type_->table());
  adapter_->notifierIs(fits ? given : nullptr);
}

void GenericIfEntity::isRegisteredNotifieeIs(bool registered) const {
  GenericIf::isRegisteredNotifieeIs(registered);
  adapter_->isRegisteredNotifieeIs(registered);
}

void GenericIfEntity::hasNotificationActiveIs(bool active) {
  GenericIf::hasNotificationActiveIs(active);
  adapter_->hasNotificationActiveIs(active);
}

void GenericIfEntity::moxDoZombieReactors(bool marked) {
  GenericIf::moxDoZombieReactors(marked);
  adapter_->moxDoZombieReactors(marked);
  GenericIf::hasNotificationActiveIs(adapter_->hasNotificationActive());
}

void GenericIfEntity::isHeldBackIs(bool heldBack) {
  heldBack_ = heldBack;
  if (!heldBack) handleNotification();
}

bool GenericIfEntity::moxOnAttribute(AttributeId id, std::uint8_t* count) {
  if (!heldBack_) return false;
  if (id == allAsWholes || pending_ == 0) {
    pending_ = id;
  } else if (pending_ != id && pending_ != allAsWholes) {
    pending_ = allAttributes;
  }
  if (count && *count < 255) ++*count;
  return true;
}

void GenericIfEntity::heard(AttributeId id, void const* key) {
  if (id == Entity::zeroReferences) return onZeroReferences();
  Entity const* const entity = adapter_->notifier();
  doAll([&] { reportOrNote(id, key); },
        [&] {
          // The client may have moved the wrapper, or dropped it.
          if (adapter_->notifier() != entity || moxIsDropped()) return;
          struct Handled {
            ~Handled() { current = outer; }
            AttributeId& current;
            AttributeId const outer;
          } const handled{handled_, std::exchange(handled_, id)};
          changed(id, key);
        });
}

void GenericIfEntity::changed(AttributeId id, void const*) {
  if (id == Entity::isNondestructingId) onIsNondestructing();
}

void GenericIfEntity::moxReport(AttributeId id, void const* key) {
  if (id != handled_) reportOrNote(id, key);
}

void GenericIfEntity::reportOrNote(AttributeId id, void const* key) {
  MoxAttr const* const attribute = type_->table().find(id);
  if (!attribute || !attribute->isReported) return;
  if (!attribute->isKeyed()) {
    bool const later = moxOnAttribute(id);
    // The mark that keeps an object alive is the framework's own business.
    if (!later && id != Entity::isNondestructingId) onAttribute(id);
    return;
  }
  if (!key) return onAttribute(id);
  MoxType* const keyType = Collection::of(entity(), *attribute).keyOps().table().type();
  Ptr<GenericIf const> const keyWrapper = keyType->genericIf(key, isConst());
  if (heldBack_) {
    auto held = std::ranges::find(held_, id, &Held::id);
    if (held == held_.end()) held = held_.insert(held, {id, nullptr, 0});
    held->lastKey = keyWrapper;
    moxOnAttribute(id, &held->count);
  } else {
    onAttribute(id, keyWrapper);
  }
}

void GenericIfEntity::handleNotification(ActivityConfig*) {
  Call const call(*this);  // the client may drop it
  AttributeId const pending = std::exchange(pending_, 0);
  if (pending == allAttributes || pending == allAsWholes) {
    type_->table().forEach([&](MoxAttr const& one) { replay(one, pending == allAsWholes); });
  } else if (MoxAttr const* const attribute = pending ? type_->table().find(pending) : nullptr) {
    replay(*attribute, false);
  }
}

void GenericIfEntity::replay(MoxAttr const& attribute, bool whole) {
  if (!attribute.isReported || moxIsDropped()) return;
  if (attribute.isKeyed()) {
    auto const held = std::ranges::find(held_, attribute.id, &Held::id);
    bool const hasChanged = held != held_.end();
    Ptr<GenericIf const> const key =
        hasChanged && held->count == 1 && !whole ? held->lastKey : nullptr;
    if (hasChanged) held_.erase(held);
    if (hasChanged || whole) report(attribute.id, key);
  } else if (attribute.kind == MoxAttr::Kind::local || attribute.kind == MoxAttr::Kind::unsent ||
             (attribute.isSent() && attribute.id >= 256)) {
    report(attribute.id, nullptr);
  }
}

void GenericIfEntity::report(AttributeId id, Ptr<GenericIf const> const& key) {
  try {
    key ? onAttribute(id, key) : onAttribute(id);
  } catch (...) {
    onNotificationException(id);  // as of any reactor; the other reports go on
  }
}

void GenericIfEntity::onAttribute(AttributeId id) { GenericIfEntity::onAttribute(id, nullptr); }

void GenericIfEntity::onAttribute(AttributeId id, Ptr<GenericIf const> const& key) {
  if (Ptr<Client> const client = client_) client->onAttribute(id, key);
}

}  // namespace Mox
