/*
 * Generates the C++ text of an entity class with its two reactor classes and, for a root type, a
 * factory. Constructing the writer runs once through the attributes, and each adds to the strings
 * it needs, such as members, table rows, handlers and the cases that call them. Then emit sets
 * these strings into the class texts and appends the results to the header and the source. Texts
 * carry marks like `@name@`, which are replaced in the order of the given fields, so a field whose
 * value holds marks must stand ahead of the fields for them.
 */
#include <cctype>

#include "modelc/Writer.h"

namespace modelc {

namespace {

using Kind = Attribute::Kind;

// The cast to unsigned char is needed because `std::toupper` is undefined for most negative
// values. `portId` gives `PortId`.
std::string capital(std::string name) {
  name[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(name[0])));
  return name;
}

std::string lowered(std::string name) {
  name[0] = static_cast<char>(std::tolower(static_cast<unsigned char>(name[0])));
  return name;
}

// The text for each constructor argument, with its name, type and parameter put in.
std::string each(std::vector<Argument> const& arguments, char const* text) {
  // The separator is part of the text, so `, @name@` for a and b gives `, a, b`. Callers that need
  // no leading separator cut off two characters.
  std::string result;
  for (Argument const& argument : arguments) {
    result += fill(text, {{"name", argument.name},
                          {"type", argument.type.cpp},
                          {"parameter", argument.type.parameter()}});
  }
  return result;
}

// The same for all that a constructor takes, as a list: the name, if the type has one, and the
// rest.
std::string constructorList(Type const& type, std::vector<Argument> const& arguments,
                            char const* name, char const* text) {
  // With a name, `Mox::Name name` and `, U32 size` join into one list; without, the leading
  // separator goes. An empty rest is returned as it is, since `substr(2)` would throw on it.
  std::string const rest = each(arguments, text);
  return !type.nameless ? name + rest : rest.empty() ? rest : rest.substr(2);
}

// The handler without a key. Every reactor has that of `version` already.
std::string plainHandler(Attribute const& attribute) {
  if (attribute.name == "version") return "  void onVersion() override {}\n";
  return "  virtual void on" + capital(attribute.name) + "() {}\n";
}

// Writes one entity with its reactors, attribute by attribute.
class EntityWriter {
 public:
  explicit EntityWriter(Type const& type) : type_(type) {
    for (Attribute const& attribute : type.attributes) write(attribute);
    parts_.operations += localSetters_;
  }

  void emit(Code& code) const;

 private:
  void write(Attribute const& attribute);
  void writeSetting(Attribute const& attribute, Fields const& names);
  void writeReference(Attribute const& attribute, Fields const& names);
  void writeChild(Attribute const& attribute, Fields names);
  void writeSingle(Attribute const& attribute, Fields const& names, std::string const& members,
                   std::string const& operations);
  void writeCollection(Attribute const& attribute, Fields names);
  void writeAction(Attribute const& attribute);
  std::string numbers() const;

  Type const& type_;
  ClassParts parts_;
  std::string localSetters_;  // what logs do not carry stands behind the other virtual operations
  std::string initialisers_;  // of the constructor's arguments
  std::string handlers_;
  std::string cases_;
  // Tables behind overridable members. They go to the source file, because the class only declares
  // them.
  std::string definitions_;
  std::string actions_;  // what their rows point to
};

constexpr char const* getter = "@doc@  @result@ @name@() const { return @name@_; }\n";

void EntityWriter::write(Attribute const& attribute) {
  if (attribute.kind == Kind::action) return writeAction(attribute);
  Fields names = fieldsOf(type_, attribute);
  // With virtual setters a setting's row gets a further argument, as in `settingRow<...>("port",
  // 3, true)`.
  names.insert(names.end(), {{"Name", capital(attribute.name)},
                             {"virtual", type_.virtualSetters ? "virtual " : ""},
                             {"isVirtual", type_.virtualSetters ? ", true" : ""}});
  switch (attribute.kind) {
    case Kind::constant:
      return parts_.addConstant(names);
    case Kind::argument:
      // An argument becomes a const member that only the constructor sets, so it gets neither
      // setter nor handler. Its initialiser starts with a comma because it follows that of the
      // base class.
      parts_.operations += fill(getter, names);
      parts_.fields += fill("  @type@ const @name@_;\n", names);
      initialisers_ += fill(", @name@_(@name@)", names);
      return parts_.addRow(R"(argumentRow<&@class@::@name@_>("@name@", @id@))", names);
    case Kind::computed:
      parts_.operations += fill("@doc@  @type@ @name@() const;\n", names);
      return parts_.addRow(
          R"(getterRow<&@class@::@name@>("@name@", @id@, Mox::MoxAttr::Kind::computed))", names);
    case Kind::member:
      return writeSetting(attribute, names);
    default:
      if (!attribute.single) return writeCollection(attribute, names);
      return attribute.kind == Kind::owned ? writeChild(attribute, names)
                                           : writeReference(attribute, names);
  }
}

void EntityWriter::writeSetting(Attribute const& attribute, Fields const& names) {
  parts_.operations += fill(getter, names);
  parts_.fields += fill("  @type@ @name@_{@initial@};\n", names);
  handlers_ += plainHandler(attribute);
  cases_ += fill("    case @id@: return on@Name@();\n", names);

  std::string const check =
      limitCheck(type_, attribute, "value", "value != " + attribute.name + "_");
  // The marks stay in until `setters` is filled below; the incrementing function and the setter
  // share this text.
  std::string const store = check + "    moxSet(@id@, @name@_, value);\n";
  std::string setters;
  if (attribute.counter) {
    // The incrementing function stores by itself rather than through the setter, so overriding the
    // setter does not affect it. The cast back to the type wraps the sum: for an 8-bit unsigned
    // type 250 plus 10 gives 4, and a limit check sees that 4.
    setters += R"(  /// Adds with wrap-around and returns the new value.
  @virtual@@type@ @name@Inc(@parameter@ delta) {
    @type@ const value = static_cast<@type@>(@name@_ + delta);
)" + store + "    return value;\n  }\n";
  }
  setters += "  @virtual@void @set@(@parameter@ value) {\n" + store + "  }\n";
  (attribute.local ? localSetters_ : parts_.operations) += fill(setters, names);
  // Only a local row has no setter to point to. Rows are named without `Mox::` here, so the prefix
  // is written out where one row wraps another, as in `unreportedRow(Mox::localRow<...>(...))`.
  std::string const row =
      attribute.local ? R"(localRow<&@class@::@name@_>("@name@", @id@@isVirtual@))"
      : attribute.unsent
          ? R"(unsentRow<&@class@::@name@_, &@class@::@set@>("@name@", @id@@isVirtual@))"
          : R"(settingRow<&@class@::@name@_, &@class@::@set@>("@name@", @id@@isVirtual@))";
  parts_.addRow(attribute.unreported ? "unreportedRow(Mox::" + row + ")" : row, names);
}

void EntityWriter::writeReference(Attribute const& attribute, Fields const& names) {
  parts_.operations +=
      fill(R"(@doc@  Mox::Ptr<@type@> @name@() const { return @name@_.value(Mox::noKey); }
  @virtual@void @set@(Mox::Ptr<@type@> const& target) {
    @name@_.is(*this, @id@, Mox::noKey, target);
  }
)",
           names);
  writeSingle(attribute, names, "Mox::SingleReference<@type@>",
              "referenceOperations<&@class@::@name@_, &@class@::@set@, @id@>");
}

void EntityWriter::writeChild(Attribute const& attribute, Fields names) {
  // The type must be resolved already. Its `nameless` decides whether the setter takes a name: the
  // parameters are `Mox::Name name, U32 size`, or just `U32 size` with `Mox::Name()` passed on
  // instead.
  Type const& child = *attribute.type.type;
  // These go in front because they hold marks: `@found@` brings in `@name@` and `@arguments@`,
  // whose fields must follow. For a valid child the setter reads the member again after `is`, as a
  // reactor may have removed it, and `held` is there to keep the entity itself until then.
  names.insert(
      names.begin(),
      {{"found", attribute.valid ? "@name@_.is(*this, @id@, @arguments@);\n    return @name@();"
                                 : "return @name@_.is(*this, @id@, @arguments@);"},
       {"hold", attribute.valid ? "Mox::Ptr<@class@> const held(this);\n    " : ""},
       {"raises", attribute.valid ? " If a reactor removes it at once, a range error." : ""},
       {"Ptr", attribute.valid ? "ValidPtr" : "Ptr"},
       {"parameters", constructorList(child, attribute.memberArguments, "Mox::Name name",
                                      ", @parameter@ @name@")},
       {"arguments",
        (child.nameless ? "Mox::Name()" : "name") + each(attribute.memberArguments, ", @name@")}});
  if (!parts_.operations.empty()) parts_.operations += "\n";
  parts_.operations +=
      fill(R"(@doc@  Mox::Ptr<@type@> @name@() const { return @name@_.value(Mox::noKey); }
  /// Makes one whose parent is this entity. It is not stored, and nobody is told.
  Mox::Ptr<@type@> new@Name@(@parameters@) {
    return @name@_.loose(*this, @id@, @arguments@);
  }
  @virtual@Mox::Ptr<@type@> @name@Del() { return @name@_.del(*this, @id@, Mox::noKey); }
  /// Finds the child or makes it.@raises@
  @virtual@Mox::@Ptr@<@type@> @set@(@parameters@) {
    @hold@@found@
  }
)",
           names);
  writeSingle(attribute, names, "Mox::SingleChild<@type@>",
              "childOperations<&@class@::@name@_, &@class@::@set@, &@class@::@name@Del, @id@>");
}

// What a single reference and a single child have in common.
void EntityWriter::writeSingle(Attribute const& attribute, Fields const& names,
                               std::string const& members, std::string const& operations) {
  // With virtual setters, a child `port` numbered 4 in class `Line` ends up as
  // `virtualRow(Mox::singleRow(Mox::ownedRow<&Line::port_>("port", 4)))`.
  std::string row = attribute.kind == Kind::owned ? "ownedRow" : "referencesRow";
  row = "singleRow(Mox::" + row + R"(<&@class@::@name@_>("@name@", @id@)))";
  // The table is declared ahead of the member because the member's type takes it as a template
  // argument. `constinit` makes the compiler refuse a table that would need code at start-up.
  if (type_.virtualSetters) {
    parts_.fields += fill(
        "  static Mox::OwnerOperations const mox@Name@Operations;\n"
        "  Mox::Overridable<" +
            members + ", mox@Name@Operations> @name@_;\n",
        names);
    definitions_ += fill(
        "constinit Mox::OwnerOperations const @class@::mox@Name@Operations =\n"
        "    Mox::" +
            operations + "();\n\n",
        names);
    row = "virtualRow(Mox::" + row + ")";
  } else {
    parts_.fields += fill("  " + members + " @name@_;\n", names);
  }
  parts_.addRow(row, names);
  handlers_ += plainHandler(attribute);
  cases_ += fill("    case @id@: return on@Name@();\n", names);
}

void EntityWriter::writeAction(Attribute const& attribute) {
  // Drops the leading separator: parameters host and port give `"host", "port"` for the names.
  auto const list = [&](char const* text) {
    return attribute.parameters.empty() ? "" : each(attribute.parameters, text).substr(2);
  };
  // `parameterNames` comes first, since its value holds the marks of the two fields after it. An
  // override is written with `override` alone, without `virtual`.
  Fields const names = {
      {"parameterNames", attribute.parameters.empty() ? "{}" : "@class@_@name@Parameters"},
      {"class", type_.name},
      {"name", attribute.name},
      {"doc", indented(attribute.doc)},
      {"result", attribute.type ? attribute.type.cpp : "void"},
      {"parameters", list(", @parameter@ @name@")},
      {"names", list(R"(, "@name@")")},
      {"virtual", attribute.isVirtual && !attribute.isOverride ? "virtual " : ""},
      {"override", attribute.isOverride ? " override" : ""}};
  parts_.operations += fill("@doc@  @virtual@@result@ @name@(@parameters@)@override@;\n", names);
  // C++ has no arrays of length zero, so without parameters there is no array and the action gets
  // `{}`. Otherwise the array must precede the action that refers to it.
  if (!attribute.parameters.empty()) {
    actions_ += fill("\nconstexpr char const* @class@_@name@Parameters[] = {@names@};", names);
  }
  actions_ += fill(R"(
constexpr Mox::Action @class@_@name@ =
    Mox::action<&@class@::@name@>(@parameterNames@);
)",
                   names);
  std::string const row = R"(actionRow("@name@", AttrId::@name@, @class@_@name@))";
  parts_.addRow(attribute.isOverride  ? "overrideRow(Mox::" + row + ")"
                : attribute.isVirtual ? "virtualRow(Mox::" + row + ")"
                                      : row,
                names);
}

void EntityWriter::writeCollection(Attribute const& attribute, Fields names) {
  bool const owned = attribute.kind == Kind::owned;
  bool const values = attribute.kind == Kind::values;
  // Without a key argument, members go by a name in front of their own arguments, as in `name,
  // size`. With one, the key is among the constructor arguments already; there must then be at
  // least one argument, so that `substr(2)` has a separator to drop.
  bool const byName = attribute.keyArgument.empty();
  std::string const parameters = each(attribute.memberArguments, ", @parameter@ @name@");
  // These come first, because some of them hold other fields.
  names.insert(
      names.begin(),
      {{"collection", !byName ? "ArgumentKeyedCollection<@type@, @key@, @type@::AttrId::" +
                                    attribute.keyArgument + ">"
                      : owned  ? "OwnedCollection<@type@>"
                      : values ? "ValueCollection<@key@, @type@>"
                               : "ReferenceCollection<@key@, @type@>"},
       {"row", owned    ? "owned"
               : values ? "values"
                        : "references"},
       {"held", values ? "@type@" : "Mox::Ptr<@type@>"},
       {"value", values ? "@parameter@" : "Mox::Ptr<@type@> const&"},
       {"parameters", byName ? "@Key@ name" + parameters : parameters.substr(2)},
       {"arguments", (byName ? ", name" : "") + each(attribute.memberArguments, ", @name@")},
       // An override may move the iterator. Where there can be none, a temporary one will do.
       {"iterator", type_.virtualSetters ? "Iterator&" : "Iterator const&"},
       {"key", attribute.key.cpp},
       {"Key", attribute.key.parameter()}});
  // Owned members are made from constructor arguments, while references and values are entries
  // made from a key and a value. In the owned text `@arguments@` follows `@id@` directly, because
  // it brings its own comma.
  char const* const creator = owned ? R"(  /// Makes a member and tells nobody.
  @held@ new@Name@(@parameters@) {
    return @name@_.create(*this, @id@@arguments@);
  }
)"
                                    : R"(  using Mox@Name@ = @Name@Collection::Entry;
  /// The entry with that key, or null.
  Mox::Ptr<Mox@Name@> mox@Name@(@Key@ key) const { return @name@_[key]; }
  /// Makes an entry and tells nobody.
  Mox::Ptr<Mox@Name@> new@Name@(@Key@ key, @value@ value) {
    return @name@_.create(key, value);
  }
)";
  char const* const setter = owned ? R"(  /// Finds the member or makes it.
  @virtual@@held@ @set@(@parameters@) {
    return @name@_.is(*this, @id@@arguments@);
  }
)"
                                   : R"(  @virtual@void @set@(@Key@ key, @value@ value) {
    @name@_.is(*this, @id@, key, value);
  }
)";
  if (!parts_.operations.empty()) parts_.operations += "\n";
  // Creator and setter are joined in before filling, so their marks are replaced in the same pass.
  // The generated `Notify` passes the address of its own parameter, which is valid only during the
  // call.
  parts_.operations += fill(std::string(R"(  using @Name@Collection = Mox::@collection@;
@doc@  @Name@Collection const& @name@() const { return @name@_; }
  @held@ @name@(@Key@ key) const { return @name@_.value(key); }
)") + creator + R"(  @virtual@@held@ @name@Del(@Key@ key) {
    return @name@_.del(*this, @id@, key);
  }
  @virtual@@held@ @name@Del(@Name@Collection::@iterator@ at) {
    return @name@_.del(*this, @id@, at);
  }
  void @name@DelAll() { @name@_.delAll(*this, @id@); }
  @virtual@void @name@Notify(@Key@ key) {
    @name@_.tell(*this, @id@, &key);
  }
)" + setter,
                            names);
  if (type_.virtualSetters) {
    parts_.fields += fill(R"(  static Mox::OwnerOperations const mox@Name@Operations;
  Mox::Overridable<@Name@Collection, mox@Name@Operations> @name@_;
)",
                          names);
    definitions_ += fill(R"(constinit Mox::OwnerOperations const @class@::mox@Name@Operations =
    Mox::ownerOperations<@class@, @Name@Collection, @Key@, @held@,
                         &@class@::@set@, &@class@::@name@Del,
                         &@class@::@name@Del, &@class@::@name@Notify>();

)",
                         names);
    parts_.addRow(R"(virtualRow(Mox::@row@Row<&@class@::@name@_>("@name@", @id@)))", names);
  } else {
    parts_.fields += fill("  @Name@Collection @name@_;\n", names);
    parts_.addRow(R"(@row@Row<&@class@::@name@_>("@name@", @id@))", names);
  }
  handlers_ += fill(R"(  virtual void on@Name@(@Key@) {}
  virtual void on@Name@moxImmediate() {}
)",
                    names);
  handlers_ += plainHandler(attribute);
  // The key arrives as an untyped pointer, so whoever reports this number must pass the address of
  // a value of exactly the key type. Of the handlers above, only the one that takes the key is
  // called here.
  cases_ += fill("    case @id@: return on@Name@(*static_cast<@key@ const*>(key));\n", names);
}

// They have a scope of their own, because an entity may well have both `port` and `portId`.
std::string EntityWriter::numbers() const {
  std::string result = "  /// The numbers of the attributes, in reflection and on a log.\n";
  // Deriving from the numbers of the base makes the inherited ones reachable through this class as
  // well. `@base@` is left in the text for emit to fill.
  result += type_.base->byHand() ? "  struct AttrId {\n" : "  struct AttrId : @base@::AttrId {\n";
  for (Attribute const& attribute : type_.attributes) {
    result += "    static constexpr Mox::AttributeId " + attribute.name + " = " +
              std::to_string(attribute.id) + ";\n";
  }
  return result + "  };\n";
}

constexpr char const* maker = R"(  /// Makes one that belongs to no collection.
  static Mox::Ptr<@class@> @class@Is(@parameters@) {
    return Mox::make<@class@>(@arguments@);
  }
)";

void EntityWriter::emit(Code& code) const {
  // `numbers` and `maker` hold marks, so they come ahead of `class`, `base` and the lists. The
  // base's arguments are passed on under their own names, so the constructor's own list must
  // contain them too. A nameless type whose base takes a name gives it `Mox::Name()`.
  Fields const names = {
      {"numbers", numbers()},
      {"maker", type_.maker ? maker : ""},
      {"arguments", constructorList(type_, type_.arguments, "std::move(name)", ", @name@")},
      {"class", type_.name},
      {"base", type_.base.cpp},
      {"parameters",
       constructorList(type_, type_.arguments, "Mox::Name name", ", @parameter@ @name@")},
      {"baseArguments",
       constructorList(*type_.base.type, type_.base->arguments,
                       type_.nameless ? "Mox::Name()" : "std::move(name)", ", @name@")},
      {"initialisers", initialisers_},
      {"handlers", handlers_.empty() ? "" : "\n" + handlers_},
      {"cases", cases_},
      {"factory", lowered(type_.name) + "Factory"}};
  // The table rows of actions point to these constants, which must be declared before use.
  code.source += actions_;
  // `@common@`, `@operations@` and `@private@` have no field in `names` and are left for
  // writeClass. The last text continues an argument list, hence its leading comma: a root type
  // `Line` with a name and one U32 argument gives `, &Mox::makeEntity<Line, U32>, true, false`,
  // and a key row follows only if there is a key.
  writeClass(
      type_, parts_,
      fill(R"(class @api@ @class@ : public @base@ {
 public:
  class NotifieeConst;
  class Notifiee;
  using GenericIf_ = Mox::EntityIf<@class@, @base@::GenericIf_>;
  using _Type = Mox::EntityType<@class@>;

@numbers@
@common@
  explicit @class@(@parameters@)
      : @base@(@baseArguments@)@initialisers@ {}
  ~@class@() override;
@maker@@operations@@private@};
)",
           names),
      type_.base.cpp,
      (type_.nameless ? ", &Mox::makeNameless<" : ", &Mox::makeEntity<") + type_.name +
          each(type_.arguments, ", @type@") + ">, " + (type_.root ? "true" : "false") +
          (type_.nameless ? ", true" : ", false") +
          (type_.key.empty() ? "" : ", &Mox::keyRow<&" + type_.name + "::" + type_.key + ">"),
      code);
  // The class only declares its reactors, so they are defined after it. `NotifieeConst` derives
  // from that of the base, which keeps the inherited handlers; `Notifiee` hides `notifier` with
  // one that returns a pointer to non-const.
  code.header += fill(R"(
class @api@ @class@::NotifieeConst : public @base@::NotifieeConst {
 public:
  @class@ const* notifier() const { return moxNotifierAs<@class@>(); }
@handlers@
 protected:
  Mox::TypeTable const& moxWatchedType() const override { return @class@::moxTable; }
  void changed(Mox::AttributeId id, void const* key) override;
};

class @api@ @class@::Notifiee : public @class@::NotifieeConst {
 public:
  @class@* notifier() const { return moxNotifierAs<@class@>(); }
};
)",
                      names);
  code.source += definitions_;
  // Each case returns, so none falls through. Numbers without a case go to the base's `changed`,
  // which is how handlers of inherited attributes are reached.
  code.source += fill(R"(@class@::~@class@() = default;

void @class@::NotifieeConst::changed(Mox::AttributeId id, void const* key) {
  switch (id) {
@cases@    default: return @base@::NotifieeConst::changed(id, key);
  }
}
)",
                      names);
  // A root type `PortGroup` gets a free function `portGroupFactory` with the parameters of the
  // constructor.
  if (type_.root) {
    code.header += fill("\n@api@ Mox::Ptr<@class@> @factory@(@parameters@);\n", names);
    code.source += fill(R"(
Mox::Ptr<@class@> @factory@(@parameters@) { return Mox::make<@class@>(@arguments@); }
)",
                        names);
  }
}

}  // namespace

void writeEntity(Type const& type, Code& code) { EntityWriter(type).emit(code); }

}  // namespace modelc
