// A process decides whether the types of the state model are published: it may switch the
// introspection service off before it loads the library. The types and their attributes are known
// by name either way.

#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>

#include "Mox/type/Introspection.h"

namespace {

bool check(bool holds, char const* what, bool active) {
  if (!holds) std::fprintf(stderr, "service %s: failed: %s\n", active ? "on" : "off", what);
  return holds;
}

bool loads(bool active) {
  Mox::IntrospectionReactor& service = *Mox::IntrospectionReactor::global();
  std::size_t const before = service.entries().size();
  bool ok = check(service.isActive(), "the service is active unless switched off", active);
  service.isActiveIs(active);
  ok &= check(!Mox::MoxType::typeNode("Stp::BridgeId"), "the library is not loaded yet", active);
  if (!dlopen(STP_LIBRARY, RTLD_NOW)) return check(false, dlerror(), active);

  ok &= check((service.entries().size() > before) == active, "published only when active", active);
  for (char const* const name :
       {"Stp::Version", "Stp::PortState", "Stp::BridgePriority", "Stp::BridgeSystemId",
        "Stp::BridgeId", "Stp::PortPriority", "Stp::PortNumber", "Stp::PortId", "Stp::PathCost",
        "Stp::InstanceId", "Stp::PacketsPerSecond", "Stp::PriorityVector", "Stp::TimerVal",
        "Stp::TimesVector", "Stp::MstpConfigDigest"}) {
    Mox::MoxType const* const type = Mox::MoxType::typeNode(name);
    if (!check(type != nullptr, name, active)) return false;
  }
  Mox::MoxAttr const* const address = Mox::MoxType::typeNode("Stp::BridgeId")->attr("address");
  ok &= check(address && address->id == 4, "attributes are found by name", active);
  return ok;
}

}  // namespace

int main() {
  // A library registers once in a process, so the other way takes a process of its own.
  pid_t const child = fork();
  if (child == 0) _exit(loads(true) ? 0 : 1);
  int status = 0;
  waitpid(child, &status, 0);
  return loads(false) && status == 0 ? 0 : 1;
}
