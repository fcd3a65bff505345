// The classes of an entity and of its reactors, around what its attributes put into them.

#include <cctype>

#include "modelc/write/EntityParts.h"

namespace modelc {

namespace {

// The reactor classes are merely declared here, and `reactorClasses` defines them behind the
// class. @initialisers@ follows the call of the base's constructor directly, so its text must be
// empty or begin with a comma. The destructor gets its definition in the source, from `bodies`.
constexpr char const* entityClass = R"(class @api@ @class@ : public @base@ {
 public:
  class NotifieeConst;
  class Notifiee;
  template <class Base_>
  class Handlers_;
  using GenericIf_ = Mox::EntityIf<@class@, Handlers_<@base@::GenericIf_>>;
  using _Type = Mox::EntityType<@class@>;

@numbers@
@common@
  explicit @class@(@parameters@)
      : @base@(@baseArguments@)@initialisers@ {}
  ~@class@() override;
@maker@@operations@@private@};
)";

constexpr char const* maker = R"(  /// Makes one that belongs to no collection.
  static Mox::Ptr<@class@> @class@Is(@parameters@) {
    return Mox::make<@class@>(@arguments@);
  }
)";

// What a reactor inherits may have the entity's short name, so "@type@" is the full one. No name
// from a model ends in `_`, so none hides `Base_`.
constexpr char const* reactorClasses = R"(
/// The handlers of its reactors, which do nothing, and of its wrappers, which report the change.
template <class Base_>
class @api@ @class@::Handlers_ : public Base_ {
 public:
  using Base_::Base_;
@handlers@
 protected:
  void changed(Mox::AttributeId id, void const* key) override;
};

class @api@ @class@::NotifieeConst : public Handlers_<@base@::NotifieeConst> {
 public:
  @type@ const* notifier() const { return moxNotifierAs<@type@>(); }

 protected:
  Mox::TypeTable const& moxWatchedType() const override;
};

class @api@ @class@::Notifiee : public @class@::NotifieeConst {
 public:
  @type@* notifier() const { return moxNotifierAs<@type@>(); }
};
)";

// The header only declares `changed`, so the source has to instantiate it for both bases that the
// generated classes use, the base's NotifieeConst and its GenericIf_. Handlers_ over another base
// would find no definition when it is linked. The number of an inherited attribute matches no case
// here and goes on to `Base_`.
constexpr char const* bodies = R"(@class@::~@class@() = default;

Mox::TypeTable const& @class@::NotifieeConst::moxWatchedType() const { return @type@::moxTable; }

template <class Base_>
void @class@::Handlers_<Base_>::changed(Mox::AttributeId id, void const* key) {
  switch (id) {
@cases@    default: return Base_::changed(id, key);
  }
}
template void @class@::Handlers_<@base@::NotifieeConst>::changed(Mox::AttributeId, void const*);
template void @class@::Handlers_<@base@::GenericIf_>::changed(Mox::AttributeId, void const*);
)";

constexpr char const* factory = "\n@api@ Mox::Ptr<@class@> @factory@(@parameters@);\n";
constexpr char const* factoryBody = R"(
Mox::Ptr<@class@> @factory@(@parameters@) { return Mox::make<@class@>(@arguments@); }
)";

std::string lowered(std::string name) {
  // tolower is undefined for a negative char, hence the detour through unsigned char. "PortConfig"
  // gives "portConfig".
  name[0] = static_cast<char>(std::tolower(static_cast<unsigned char>(name[0])));
  return name;
}

// They have a scope of their own, because an entity may well have both `port` and `portId`.
std::string numbers(Type const& type) {
  std::string result = "  /// The numbers of the attributes, in reflection and on a log.\n";
  // Deriving from the base's AttrId keeps the inherited numbers within reach of the class's own
  // one. Where byHand() holds for the base, the struct stands alone.
  result += type.base->byHand() ? "  struct AttrId {\n" : "  struct AttrId : @base@::AttrId {\n";
  for (Attribute const& attribute : type.attributes) {
    result += "    static constexpr Mox::AttributeId " + attribute.name + " = " +
              std::to_string(attribute.id) + ";\n";
  }
  return result + "  };\n";
}

// What a constructor of `type` passes to that of `callee`, which is the type itself or its base.
std::string passedOn(Type const& type, Type const& callee) {
  // A nameless callee gets no name at all, while a named base of a nameless type gets
  // `Mox::Name()`. Otherwise an argument `port` gives "std::move(name), port". Arguments are
  // passed by their names, so those of the base must also be parameters of the derived
  // constructor.
  char const* const name = callee.nameless ? "" : type.nameless ? "Mox::Name()" : "std::move(name)";
  return listed(name, callee.arguments, "@name@");
}

// What only the table of an entity holds.
std::string tableEnd(Type const& type) {
  auto const column = [](std::string const& name, std::string const& value) {
    return "    ." + name + " = " + value + ",\n";
  };
  std::string const make = type.nameless ? "makeNameless" : "makeEntity";
  // These are designated initialisers, which C++ accepts only in the order in which the struct
  // declares its members, so the columns cannot be swapped freely. For an entity `Port` with one
  // std::uint16_t argument, `make` becomes "&Mox::makeEntity<Port, std::uint16_t>".
  return column("make", "&Mox::" + make + "<" + listed(type.name, type.arguments, "@type@") + ">") +
         (type.root ? column("isRoot", "true") : "") +
         (type.nameless ? column("isNameless", "true") : "") +
         (type.key.empty() ? "" : column("key", "&Mox::keyRow<&@class@::" + type.key + ">"));
}

}  // namespace

void writeEntity(Type const& type, Code& code) {
  EntityParts const parts = entityParts(type);
  // The texts of `numbers` and `maker` can contain placeholders themselves, such as @base@ and
  // @parameters@, whose fields come further down. @api@ has no field here and stays in the header
  // until writeFile fills it in.
  Fields const names = {{"numbers", numbers(type)},
                        {"maker", type.maker ? maker : ""},
                        {"class", type.name},
                        {"type", "::" + type.fullName()},
                        {"base", type.base.cpp},
                        {"parameters", makerParameters(!type.nameless, type.arguments)},
                        {"arguments", passedOn(type, type)},
                        {"baseArguments", passedOn(type, *type.base.type)},
                        {"initialisers", parts.initialisers},
                        {"handlers", parts.handlers.empty() ? "" : "\n" + parts.handlers},
                        {"cases", parts.cases},
                        {"factory", lowered(type.name) + "Factory"}};
  // The actions go out before writeClass adds the table, because a row names the constant of its
  // action and C++ needs that declared first.
  code.source += parts.actions;
  writeClass(type, parts, fill(entityClass, names), type.base.cpp, tableEnd(type), code);
  code.header += fill(reactorClasses, names);
  code.source += parts.definitions + fill(bodies, names);
  if (type.root) {
    code.header += fill(factory, names);
    code.source += fill(factoryBody, names);
  }
}

}  // namespace modelc
