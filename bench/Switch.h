#pragma once

// What the benchmarks share: the configuration and the status of a full switch, and a reactor that
// counts.

#include <cstdint>
#include <cstdio>
#include <cstdlib>

#include "Mox/log/Connection.h"
#include "Stp/StpConfig.h"
#include "Stp/StpStatus.h"

namespace bench {

using Mox::Dir;
using Mox::make;
using Mox::Ptr;
using Mox::NboAttrLog::Connection;

constexpr unsigned allInstances = 4094;
constexpr unsigned portsPerInstance = 64;
constexpr unsigned allPorts = allInstances * portsPerInstance;

/// Ends the program unless the condition holds: a figure of a run that went wrong is worth nothing.
inline void require(bool condition, char const* what) {
  if (condition) return;
  std::fprintf(stderr, "failed: %s\n", what);
  std::_Exit(1);
}

inline Mox::Name instanceName(unsigned instance) { return Mox::format("Vl%d", instance); }
inline Mox::Name portName(unsigned port) { return Mox::format("Ethernet%d", port); }
inline Stp::InstanceId instanceId(unsigned instance) {
  return Stp::InstanceId(static_cast<std::uint16_t>(instance));
}

/// Calls `visit(instance, port)` for each port of the instances from 1 to `instances`.
template <class Visit>
void forEachPort(unsigned instances, Visit&& visit) {
  for (unsigned instance = 1; instance <= instances; ++instance) {
    for (unsigned port = 0; port < portsPerInstance; ++port) visit(instance, port);
  }
}

/// The root of that name, or null.
template <class T>
Ptr<T> root(Dir const& dir, Mox::Name const& name) {
  return dynamic_cast<T*>(dir.entity(name).get());
}

/// Finds the root or makes it.
template <class T>
Ptr<T> rootIs(Dir& dir, Mox::Name const& name) {
  if (!dir.entity(name)) dir.entityIs(make<T>(name));
  return root<T>(dir, name);
}

/// A port of an MST instance, or null. All instances are in the root "bridge".
inline Ptr<Stp::MstiPortConfig> mstiPort(Dir const& dir, unsigned instance, unsigned port) {
  auto const bridge = root<Stp::StpiConfig>(dir, "bridge");
  auto const msti = bridge ? bridge->mstiConfig(instanceName(instance)) : nullptr;
  return msti ? msti->mstiPortConfig(portName(port)) : nullptr;
}

/// Finds that port or makes it, with what holds it.
inline Ptr<Stp::MstiPortConfig> mstiPortIs(Dir& dir, unsigned instance, unsigned port) {
  return rootIs<Stp::StpiConfig>(dir, "bridge")
      ->mstiConfigIs(instanceName(instance), instanceId(instance))
      ->mstiPortConfigIs(portName(port));
}

/// Makes the status of a port of an MST instance, with what holds it. All instances are in the root
/// "status", and the first port of each is its root port.
inline void portStatusIs(Dir& dir, unsigned instance, unsigned port) {
  auto const msti = rootIs<Stp::StpiStatus>(dir, "status")
                        ->mstiStatusIs(instanceName(instance), instanceId(instance));
  auto const status = msti->mstiPortStatusIs(portName(port), 1);
  if (port == 0) msti->rootPortIs(status);
}

/// Whether that status is there, and is the root port exactly if it should be.
inline bool hasPortStatus(Dir const& dir, unsigned instance, unsigned port) {
  auto const stpi = root<Stp::StpiStatus>(dir, "status");
  auto const msti = stpi ? stpi->mstiStatus(instanceName(instance)) : nullptr;
  auto const status = msti ? msti->mstiPortStatus(portName(port)) : nullptr;
  return status && (msti->rootPort() == status) == (port == 0);
}

/// Counts the changes of the attribute that the benchmarks of one entity change.
struct PortCounter : Stp::PortConfig::Notifiee {
  void onRateLimitMaxCount() override { ++heard; }
  std::uint32_t heard = 0;
};

/// Hands what is ready at one end to the other one, in the same process. False if nothing was.
inline bool carry(Connection& from, Connection& to) {
  auto const bytes = from.toSend();
  if (bytes.empty()) return false;
  to.receivedIs(bytes);
  from.sentIs(bytes.size());
  return true;
}

/// Carries bytes both ways until neither end has any.
inline void settle(Connection& one, Connection& other) {
  while (carry(one, other) || carry(other, one)) {
  }
}

}  // namespace bench
