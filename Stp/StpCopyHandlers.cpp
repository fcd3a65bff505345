// What the copy handlers do by hand.

#include <sstream>
#include <vector>

#include "Mox/base/Trace.h"
#include "Stp/StpConfig.h"
#include "Stp/StpCopy.h"
#include "Stp/StpNaming.h"

namespace Stp {

using Cli::Session::AttributeFilter;
using Cli::Session::EntityCopy;
using Mox::Entity;
using Mox::Name;
using Mox::Ptr;
using Mox::String8;
using Mox::ValidPtr;

namespace {

Mox::TraceHandle const& _defaultTraceHandle() {
  static Mox::TraceHandle const handle("StpCopy", false);
  return handle;
}

#define TRACE(level, text) MOX_TRACE(_defaultTraceHandle(), "StpCopy", level, text)

/// One of an entity's collections, and the text that leads into it in a path.
template <class Owner, class Member>
struct Members {
  Mox::OwnedCollection<Member> const& (Owner::*of)() const;
  char const* step;

  Ptr<Member> find(Owner const& owner, Name const& key) const { return (owner.*of)()[key]; }

  /// Calls `visit(member, its path)`. Reactors may change the collection meanwhile: a member that
  /// has gone before its turn is passed over, and so is one under a new key.
  template <class Visit>
  void each(Owner const& owner, String8 const& path, Visit const& visit) const {
    std::vector<Name> keys;
    for (Mox::MapIterator at((owner.*of)()); at; at.advance()) {
      keys.push_back(static_cast<Member&>(*at.member()).moxName());
    }
    for (Name const& key : keys) {
      if (Ptr<Member> const member = find(owner, key)) visit(member, path + step + key);
    }
  }
};

constexpr Members<Input::Config, Input::PortConfig> ports = {&Input::Config::portConfig,
                                                             ".portConfig/"};
constexpr Members<Input::Config, Input::StpiConfig> stpis = {&Input::Config::stpiConfig,
                                                             ".stpiConfig/"};
constexpr Members<Input::StpiConfig, Input::StpiPortConfig> stpiPorts = {
    &Input::StpiConfig::stpiPortConfig, ".stpiPortConfig/"};
constexpr Members<Input::StpiConfig, Input::MstiConfig> mstis = {&Input::StpiConfig::mstiConfig,
                                                                 ".mstiConfig/"};
constexpr Members<Input::MstiConfig, Input::MstiPortConfig> mstiPorts = {
    &Input::MstiConfig::mstiPortConfig, ".mstiPortConfig/"};

/// One run of a handler for entities of the type `T`. It holds all that it works on, since reactors
/// may drop the caller's pointers.
template <class T>
class Copy {
 public:
  Copy(Entity& handler, Ptr<EntityCopy> const& context, Ptr<Entity> const& to,
       Ptr<Entity const> const& from, String8 path)
      : dest(to), src(from), handler_(&handler), context_(context), path_(std::move(path)) {
    if (!to || !from) Mox::throwRangeException("null ValidPtr");
    if (!dest || !src) Mox::GenericIf::throwTypeException(T::moxTable.name);
    TRACE(3, "dest = " << dest->name() << " src = " << src->name());
  }

  Ptr<T> const dest;
  Ptr<T const> const src;
  bool changed = false;

  void attributes(Ptr<AttributeFilter const> const& filter) {
    changed |= context_->doCopyEntityAttrs(dest, src, path_, filter);
  }
  void attribute(Name const& name) {
    changed |= context_->doCopyAttrByName(dest, src, path_, name);
  }

  /// Copies the source's members, calling `create(key)` for those that the destination lacks. Then
  /// resets those that only the destination has.
  template <class Member, class Create>
  void collection(Members<T, Member> const& members, Create const& create) {
    members.each(*src, path_, [&](Ptr<Member> const& from, String8 const& path) {
      Name const& key = from->moxName();
      if (!members.find(*dest, key)) {
        create(key);
        changed = true;
      }
      if (Ptr<Member> const to = members.find(*dest, key)) entity(to, from, path);
    });
    members.each(*dest, path_, [&](Ptr<Member> const& to, String8 const& path) {
      if (!members.find(*src, to->moxName())) reset(to, path);
    });
  }

 private:
  void entity(Ptr<Entity> const& to, Ptr<Entity const> const& from, String8 const& path) {
    changed |= context_->doCopyEntity(to, from, path);
  }

  template <class Port>
  void reset(Ptr<Port> const& port, String8 const& path) {
    entity(port, Mox::make<Port>(port->moxName()), path);
  }
  void reset(Ptr<Input::MstiConfig> const& msti, String8 const& path) {
    auto const defaults = Input::MstiConfig::MstiConfigIs(msti->moxName(), msti->instanceId());
    changed |= context_->doCopyAttrByName(msti, defaults, path, "bridgePriority");
    resetAll(mstiPorts, *msti, path);
  }
  void reset(Ptr<Input::StpiConfig> const& stpi, String8 const& path) {
    auto const defaults = Input::StpiPortConfig::StpiPortConfigIs(stpi->moxName());
    stpiPorts.each(*stpi, path,
                   [&](auto const& port, String8 const& at) { entity(port, defaults, at); });
    resetAll(mstis, *stpi, path);
  }
  template <class Owner, class Member>
  void resetAll(Members<Owner, Member> const& members, Owner const& owner, String8 const& path) {
    members.each(owner, path, [&](auto const& member, String8 const& at) { reset(member, at); });
  }

  Ptr<Entity> const handler_;
  ValidPtr<EntityCopy> const context_;
  String8 const path_;
};

void holdBack(ValidPtr<AttributeFilter> const& filter, std::initializer_list<char const*> names) {
  for (char const* const name : names) filter->attributeNameIs(name, true);
}

}  // namespace

void StpConfigCopyHandler::initialize() {
  holdBack(filteredAttributeIs(), {"portConfig", "stpiConfig", "bridgeAddr"});
}

bool StpConfigCopyHandler::handleEntity(Ptr<EntityCopy> const& ec, Ptr<Entity> const& dest,
                                        Ptr<Entity const> const& src, String8 path) {
  TRACE(1,
        "virtual bool Stp::StpConfigCopyHandler::handleEntity(const Ptr&, const Ptr&, "
        "const PtrConst&, Mox::String)");
  Copy<Input::Config> copy(*this, ec, dest, src, std::move(path));
  copy.attributes(filteredAttribute());
  copy.collection(ports, [&](Name const& key) { copy.dest->portConfigIs(key); });
  copy.collection(stpis, [&](Name const& key) { copy.dest->stpiConfigIs(key); });
  copy.attribute("bridgeAddr");
  TRACE(3, "Done StpConfigCopyHandler::handleEntity, changed=" << copy.changed);
  return copy.changed;
}

void StpiConfigCopyHandler::initialize() {
  holdBack(filteredAttributeIs(), {"stpiPortConfig", "mstiConfig"});
}

bool StpiConfigCopyHandler::handleEntity(Ptr<EntityCopy> const& ec, Ptr<Entity> const& dest,
                                         Ptr<Entity const> const& src, String8 path) {
  TRACE(1,
        "virtual bool Stp::StpiConfigCopyHandler::handleEntity(const Ptr&, const Ptr&, "
        "const PtrConst&, Mox::String)");
  Copy<Input::StpiConfig> copy(*this, ec, dest, src, std::move(path));
  copy.attributes(filteredAttribute());
  copy.collection(stpiPorts, [&](Name const& key) { copy.dest->stpiPortConfigIs(key); });
  copy.collection(
      mstis, [&](Name const& key) { copy.dest->mstiConfigIs(key, mstiNameToInstanceId(key)); });
  TRACE(3, "Done StpiConfigCopyHandler::handleEntity, changed=" << copy.changed);
  return copy.changed;
}

void MstiConfigCopyHandler::initialize() { holdBack(filteredAttributeIs(), {"mstiPortConfig"}); }

bool MstiConfigCopyHandler::handleEntity(Ptr<EntityCopy> const& ec, Ptr<Entity> const& dest,
                                         Ptr<Entity const> const& src, String8 path) {
  TRACE(1,
        "virtual bool Stp::MstiConfigCopyHandler::handleEntity(const Ptr&, const Ptr&, "
        "const PtrConst&, Mox::String)");
  Copy<Input::MstiConfig> copy(*this, ec, dest, src, std::move(path));
  copy.attributes(filteredAttribute());
  copy.collection(mstiPorts, [&](Name const& key) { copy.dest->mstiPortConfigIs(key); });
  TRACE(3, "Done MstiConfigCopyHandler::handleEntity,  changed=" << copy.changed);
  return copy.changed;
}

}  // namespace Stp
