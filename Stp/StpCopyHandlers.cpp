// What the copy handlers do by hand.

#include <sstream>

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
  // Made at the first use, so it does not depend on the order in which static objects of other
  // files are set up.
  static Mox::TraceHandle const handle("StpCopy", false);
  return handle;
}

#define TRACE(level, text) MOX_TRACE(_defaultTraceHandle(), "StpCopy", level, text)

/// A collection that a handler copies itself.
template <class Owner, class Member>
struct Members {
  // Used both as the attribute name that the filter holds back and as a part of the path of each
  // member.
  char const* name;
  // The getter of the collection. It is called anew for each lookup, so that changes by reactors
  // are seen.
  Mox::OwnedCollection<Member> const& (Owner::*of)() const;
  // Makes the member in the destination when the source has one that is missing there.
  Ptr<Member> (*create)(Owner& owner, Name const& key);

  Ptr<Member> find(Owner const& owner, Name const& key) const { return (owner.*of)()[key]; }

  /// Calls `visit(member, its path)`. Reactors may change the collection meanwhile: a member that
  /// has gone before its turn is passed over, and so is one under a new key.
  template <class Visit>
  void each(Owner const& owner, String8 const& path, Visit const& visit) const {
    // The loop runs over a snapshot, since the visit may add or remove members. The snapshot's
    // pointers also keep a removed member alive, and with it the key read below.
    for (Ptr<Mox::MapMember> const& listed : (owner.*of)().snapshot()) {
      Name const& key = static_cast<Member&>(*listed).moxName();
      // The current member under the key is visited, not the listed one, in case it has been
      // replaced. With the path "a", the port Et1 of `portConfig` gets the path
      // "a.portConfig/Et1".
      if (Ptr<Member> const member = find(owner, key)) visit(member, path + "." + name + "/" + key);
    }
  }
};

constexpr Members<Input::Config, Input::PortConfig> ports = {
    "portConfig", &Input::Config::portConfig,
    [](auto& config, Name const& key) { return config.portConfigIs(key); }};
constexpr Members<Input::Config, Input::StpiConfig> stpis = {
    "stpiConfig", &Input::Config::stpiConfig,
    [](auto& config, Name const& key) { return config.stpiConfigIs(key); }};
constexpr Members<Input::StpiConfig, Input::StpiPortConfig> stpiPorts = {
    "stpiPortConfig", &Input::StpiConfig::stpiPortConfig,
    [](auto& stpi, Name const& key) { return stpi.stpiPortConfigIs(key); }};
// An MST instance needs its id when it is made, and the id is read from the key: "Mst3" gives 3. A
// key without a usable number raises a range error.
constexpr Members<Input::StpiConfig, Input::MstiConfig> mstis = {
    "mstiConfig", &Input::StpiConfig::mstiConfig,
    [](auto& stpi, Name const& key) { return stpi.mstiConfigIs(key, mstiNameToInstanceId(key)); }};
constexpr Members<Input::MstiConfig, Input::MstiPortConfig> mstiPorts = {
    "mstiPortConfig", &Input::MstiConfig::mstiPortConfig,
    [](auto& msti, Name const& key) { return msti.mstiPortConfigIs(key); }};
constexpr char const* bridgeAddr = "bridgeAddr";

/// One run of a handler for entities of the type `T`. It holds all that it works on, since reactors
/// may drop the caller's pointers.
template <class T>
class Copy {
 public:
  // Takes its own pointers to both entities and checks their types before anything is copied.
  Copy(ValidPtr<EntityCopy> const& context, ValidPtr<Entity> const& to,
       ValidPtr<Entity const> const& from, String8 path)
      : dest(dynamic_cast<T*>(to.get())),
        src(dynamic_cast<T const*>(from.get())),
        context_(context),
        path_(std::move(path)) {
    // The casts give null for an entity of another type, which ends the run with a type exception.
    if (!dest || !src) Mox::GenericIf::throwTypeException(T::moxTable.name);
  }

  Ptr<T> const dest;
  Ptr<T const> const src;

  bool changed() const { return changed_; }

  /// Copies all that the filter does not hold back.
  void copyAllBut(Ptr<AttributeFilter const> const& filter) {
    // `|=` makes the call even if something has changed already; a short-circuiting `||` would
    // skip the copy.
    changed_ |= context_->doCopyEntityAttrs(dest, src, path_, filter);
  }
  void copy(char const* attribute) {
    changed_ |= context_->doCopyAttrByName(dest, src, path_, attribute);
  }
  /// Copies the source's members, making those that the destination lacks. Then resets those that
  /// only the destination has.
  template <class Member>
  void copy(Members<T, Member> const& members) {
    // Taken before the first pass, so that a changed collection counts as a change even if no
    // copied attribute reports one.
    std::uint32_t const version = (dest.get()->*members.of)().version();
    // Goes over the source first. Members that are missing in the destination are made here, and
    // existing ones are copied over in place.
    members.each(*src, path_, [&](Ptr<Member> const& from, String8 const& path) {
      Name const& key = from->moxName();
      // An override may make none, or one under another name.
      if (!members.find(*dest, key)) ValidPtr<Member>(members.create(*dest, key));
      if (Ptr<Member> const to = members.find(*dest, key)) copyEntity(to, from, path);
    });
    // The second pass sees the destination as the first one left it. Members unknown to the source
    // are set to defaults but stay in the collection.
    members.each(*dest, path_, [&](Ptr<Member> const& to, String8 const& path) {
      if (!members.find(*src, to->moxName())) reset(to, path);
    });
    changed_ |= (dest.get()->*members.of)().version() != version;
  }

 private:
  // Hands a member to the context as a whole entity, with its own path, and adds the result to
  // that of this run.
  void copyEntity(Ptr<Entity> const& to, Ptr<Entity const> const& from, String8 const& path) {
    changed_ |= context_->doCopyEntity(to, from, path);
  }

  template <class Port>
  void reset(Ptr<Port> const& port, String8 const& path) {
    // A new port of the same name carries the defaults, and copying from it resets the old one.
    // This overload serves ports of each kind; those for instances below are preferred where they
    // fit.
    copyEntity(port, Mox::make<Port>(port->moxName()), path);
  }
  // Resets only the bridge priority of the instance itself, and then its ports. The defaults are
  // made with the same name and id.
  void reset(Ptr<Input::MstiConfig> const& msti, String8 const& path) {
    auto const defaults = Input::MstiConfig::MstiConfigIs(msti->moxName(), msti->instanceId());
    changed_ |= context_->doCopyAttrByName(msti, defaults, path, "bridgePriority");
    resetAll(mstiPorts, *msti, path);
  }
  // Leaves the attributes of the instance itself alone and resets what it holds: first its ports,
  // then its MST instances with their ports.
  void reset(Ptr<Input::StpiConfig> const& stpi, String8 const& path) {
    // One entity with defaults serves all ports of the instance, so none is made for each port.
    auto const defaults = Input::StpiPortConfig::StpiPortConfigIs(stpi->moxName());
    stpiPorts.each(*stpi, path,
                   [&](auto const& port, String8 const& at) { copyEntity(port, defaults, at); });
    resetAll(mstis, *stpi, path);
  }
  template <class Owner, class Member>
  void resetAll(Members<Owner, Member> const& members, Owner const& owner, String8 const& path) {
    // The type of the member picks the overload of `reset`, so the calls go down from a
    // spanning-tree instance to its MST instances and on to their ports.
    members.each(owner, path, [&](auto const& member, String8 const& at) { reset(member, at); });
  }

  // Kept for the whole run, as copying may run reactors that drop the caller's pointer.
  ValidPtr<EntityCopy> const context_;
  String8 const path_;
  bool changed_ = false;
};

// Together with the overload for collections, this lets one list name both plain attributes and
// collections.
char const* nameOf(char const* attribute) { return attribute; }
template <class Owner, class Member>
char const* nameOf(Members<Owner, Member> const& members) {
  return members.name;
}

/// The body of the handler for entities of the type `T`. Its filter holds back the attributes
/// `own`, which it copies itself, in that order and behind all others.
template <class T, auto const&... own>
struct Level {
  // The filter is filled from the same list that `handleEntity` copies by hand, so an entry added
  // to `own` is held back from the general copy and copied once.
  static void initialize(ValidPtr<AttributeFilter> const& filter) {
    (filter->attributeNameIs(nameOf(own), true), ...);
  }

  /// The last trace statement is `done` and the result.
  template <class Handler>
  static bool handleEntity(Handler& handler, Ptr<EntityCopy> const& ec, Ptr<Entity> const& dest,
                           Ptr<Entity const> const& src, String8 path, char const* done) {
    TRACE(1, "virtual bool " << Handler::moxTable.name
                             << "::handleEntity(const Ptr&, const Ptr&, const PtrConst&, "
                                "Mox::String)");
    // Keeps the handler alive to the end, even if a reactor drops the last other pointer to it
    // during the copy.
    Ptr<Handler> const held(&handler);
    Copy<T> run(ec, dest, src, std::move(path));
    TRACE(3, "dest = " << run.dest->name() << " src = " << run.src->name());
    // Plain attributes go first. The fold below then runs from left to right, so the order of
    // `own` is the order of copying.
    run.copyAllBut(handler.filteredAttribute());
    (run.copy(own), ...);
    TRACE(3, done << run.changed());
    return run.changed();
  }
};

using Bridge = Level<Input::Config, ports, stpis, bridgeAddr>;
using Stpi = Level<Input::StpiConfig, stpiPorts, mstis>;
using Msti = Level<Input::MstiConfig, mstiPorts>;

}  // namespace

// Has to run before `handleEntity`: until the names are in the filter, the general copy would not
// leave these attributes to the copy by hand.
void StpConfigCopyHandler::initialize() { Bridge::initialize(filteredAttributeIs()); }
void StpiConfigCopyHandler::initialize() { Stpi::initialize(filteredAttributeIs()); }
void MstiConfigCopyHandler::initialize() { Msti::initialize(filteredAttributeIs()); }

bool StpConfigCopyHandler::handleEntity(Ptr<EntityCopy> const& ec, Ptr<Entity> const& dest,
                                        Ptr<Entity const> const& src, String8 path) {
  // The ports of the bridge are copied before its spanning-tree instances, and `bridgeAddr` comes
  // last.
  return Bridge::handleEntity(*this, ec, dest, src, std::move(path),
                              "Done StpConfigCopyHandler::handleEntity, changed=");
}

bool StpiConfigCopyHandler::handleEntity(Ptr<EntityCopy> const& ec, Ptr<Entity> const& dest,
                                         Ptr<Entity const> const& src, String8 path) {
  // The ports of the instance are copied before its MST instances.
  return Stpi::handleEntity(*this, ec, dest, src, std::move(path),
                            "Done StpiConfigCopyHandler::handleEntity, changed=");
}

bool MstiConfigCopyHandler::handleEntity(Ptr<EntityCopy> const& ec, Ptr<Entity> const& dest,
                                         Ptr<Entity const> const& src, String8 path) {
  return Msti::handleEntity(*this, ec, dest, src, std::move(path),
                            "Done MstiConfigCopyHandler::handleEntity,  changed=");
}

}  // namespace Stp
