#pragma once

#include "Mox/entity/Entity.h"

namespace test {

/// A reactor that watches an entity from the start and does not keep it alive.
template <class Notifiee>
struct WeakReactor : Notifiee {
  explicit WeakReactor(Mox::Entity& entity) {
    this->isWeakReferenceIs(true);
    this->isRegisteredNotifieeIs(true);
    this->notifierIs(Mox::Ptr<Mox::PtrInterface const>(&entity));
  }
};

}  // namespace test
