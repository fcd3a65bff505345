#pragma once

#include "Stp/StpConfig.h"

namespace test {

/// A configuration whose overrides store little of what they are asked to, or elsewhere. The keys
/// are those that random changes have.
struct Wilful : Stp::Input::Config {
  using Config::Config;

  void maxAgeIs(std::uint32_t age) override { Config::maxAgeIs(std::min(age, 30u)); }
  void maxHopsIs(std::uint8_t) override {}
  void disabledVlanIs(std::uint16_t vlan, bool disabled) override {
    if (vlan != 1) Config::disabledVlanIs(vlan == 3 ? 0 : vlan, vlan == 2 || disabled);
  }
  bool disabledVlanDel(std::uint16_t vlan) override {
    return vlan != 2 && Config::disabledVlanDel(vlan);
  }
  void backupToBackupIntfConfigIs(Mox::String8 key,
                                  Mox::Ptr<Stp::BackupIntfConfig> const& pair) override {
    Config::backupToBackupIntfConfigIs(key == "n1" ? "n0" : key, pair);
  }
  Mox::Ptr<Stp::Input::PortConfig> portConfigIs(Mox::Name name) override {
    return Config::portConfigIs(name == "n1" ? "n0" : name);
  }
  Mox::Ptr<Stp::Input::PortConfig> portConfigDel(Mox::Name name) override {
    return name == "n2" ? nullptr : Config::portConfigDel(name);
  }
};

}  // namespace test
