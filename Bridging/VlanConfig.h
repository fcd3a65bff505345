#pragma once

#include "Mox/base/Ptr.h"

namespace Bridging {

/// The configuration of one VLAN, as far as spanning tree needs it.
class VlanConfig : public Mox::PtrInterface {
 public:
  explicit VlanConfig(std::uint16_t vlanId) : vlanId_(vlanId) {}

  std::uint16_t vlanId() const { return vlanId_; }

 private:
  std::uint16_t const vlanId_;
};

}  // namespace Bridging
