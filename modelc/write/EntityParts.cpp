// The C++ of an entity's attributes, kind by kind.

#include "modelc/write/EntityParts.h"

namespace modelc {

namespace {

using Kind = Attribute::Kind;

/// `own` may hold the names of `common`.
Fields with(Fields own, Fields const& common) {
  // `own` goes in front because its values may hold placeholders, as in "OwnedCollection<@type@>",
  // whose fields stand in `common`.
  own.insert(own.end(), common.begin(), common.end());
  return own;
}

// Collects the generated text of one entity. The attributes are visited in the type's order, and
// one of them may append to several strings of `parts_`: operations and fields for the class, a
// row for the table, handlers and cases for the reactors. Since the text accumulates, an object
// serves for a single call of the public write(). It keeps a mere reference to the Type, which
// must outlive it.
class PartsWriter {
 public:
  explicit PartsWriter(Type const& type) : type_(type) {}

  EntityParts write();

 private:
  void write(Attribute const& attribute);
  void writeArgument(Fields const& names);
  void writeSetting(Attribute const& attribute, Fields const& names);
  void writeReference(Attribute const& attribute, Fields const& names);
  void writeChild(Attribute const& attribute, Fields const& common);
  void writeOwned(Attribute const& attribute, Fields const& common);
  void writeEntries(Attribute const& attribute, Fields const& common);
  void writeCollection(Attribute const& attribute, Fields const& names, char const* creator,
                       char const* setter);
  void writeAction(Attribute const& attribute);

  void addMembers(Attribute const& attribute, Fields const& names, char const* members,
                  char const* operations);
  void addHandlers(Attribute const& attribute, Fields const& names);
  bool isOverridable(Attribute const& attribute) const {
    return type_.virtualSetters && !attribute.notVirtual;
  }
  void startParagraph() { parts_.operations = paragraph(parts_.operations); }

  Type const& type_;
  EntityParts parts_;
  std::string localSetters_;  // what logs do not carry stands behind the other virtual operations
};

constexpr char const* getter = "@doc@  @result@ @name@() const { return @name@_; }\n";
constexpr char const* singleGetter =
    "@doc@  Mox::Ptr<@type@> @name@() const { return @name@_.value(Mox::noKey); }\n";

EntityParts PartsWriter::write() {
  for (Attribute const& attribute : type_.attributes) write(attribute);
  // This has to wait for the end of the loop: a local setting may be followed by attributes that
  // are not local, and their virtual operations must come first.
  parts_.operations += localSetters_;
  return parts_;
}

void PartsWriter::write(Attribute const& attribute) {
  if (attribute.kind == Kind::action) return writeAction(attribute);
  Fields const names = with({{"Name", attribute.capitalName()},
                             {"virtual", isOverridable(attribute) ? "virtual " : ""},
                             {"key", attribute.key.cpp},
                             {"Key", attribute.key ? attribute.key.parameter() : ""}},
                            fieldsOf(type_, attribute));
  switch (attribute.kind) {
    case Kind::constant:
      return parts_.addConstant(names);
    case Kind::argument:
      return writeArgument(names);
    case Kind::computed:
      return parts_.addComputed(attribute, names);
    case Kind::member:
      return writeSetting(attribute, names);
    case Kind::owned:
      return attribute.single ? writeChild(attribute, names) : writeOwned(attribute, names);
    default:
      return attribute.single ? writeReference(attribute, names) : writeEntries(attribute, names);
  }
}

// An argument is fixed by the constructor, so its field is const and it gets neither a setter nor
// a handler. For `port` the constructor's list grows by ", port_(port)"; the comma is always right
// because the base's constructor stands in front.
void PartsWriter::writeArgument(Fields const& names) {
  parts_.operations += fill(getter, names);
  parts_.fields += fill("  @type@ const @name@_;\n", names);
  parts_.initialisers += fill(", @name@_(@name@)", names);
  parts_.addRow(R"(argumentRow<&@class@::@name@_>("@name@", @id@))", names);
}

void PartsWriter::writeSetting(Attribute const& attribute, Fields const& names) {
  if (attribute.aliased) {
    parts_.constants += fill("  using " + attribute.type->name + " = @type@;\n", names);
  }
  parts_.operations += fill(getter, names);
  parts_.fields += fill("  @type@ @name@_{@initial@};\n", names);
  addHandlers(attribute, names);

  // Both setters share this text, which reads a variable called `value`. The one that adds must
  // therefore give its sum that name, and it then goes through the same check and the same moxSet
  // as a plain set.
  std::string const store = setterCheck(type_, attribute) + "    moxSet(@id@, @name@_, value);\n";
  std::string setters;
  if (attribute.counter) {
    // Small types are added as int, and the cast brings the sum back into their range. With
    // std::uint8_t, 250 plus 10 is 260, which becomes 4.
    setters += R"(  /// Adds with wrap-around and returns the new value.
  @virtual@@type@ @name@Inc(@parameter@ delta) {
    @type@ const value = static_cast<@type@>(@name@_ + delta);
)" + store + "    return value;\n  }\n";
  }
  setters += "  @virtual@void @set@(@parameter@ value) {\n" + store + "  }\n";
  (attribute.local ? localSetters_ : parts_.operations) += fill(setters, names);

  // The row of a local setting names no setter, and being local takes precedence over being
  // unsent. The mark for a virtual setter is applied before the one for an unreported setting.
  std::string row = attribute.local    ? "localRow<&@class@::@name@_>"
                    : attribute.unsent ? "unsentRow<&@class@::@name@_, &@class@::@set@>"
                                       : "settingRow<&@class@::@name@_, &@class@::@set@>";
  row = markedIf(isOverridable(attribute), "virtualRow", row + R"(("@name@", @id@))");
  parts_.addRow(markedIf(attribute.unreported, "unreportedRow", row), names);
}

void PartsWriter::writeReference(Attribute const& attribute, Fields const& names) {
  parts_.operations += fill(singleGetter, names);
  parts_.operations += fill(R"(  @virtual@void @set@(Mox::Ptr<@type@> const& target) {
    @name@_.is(*this, @id@, Mox::noKey, target);
  }
)",
                            names);
  addMembers(attribute, names, "Mox::SingleReference<@type@>",
             "referenceOperations<&@class@::@name@_, &@class@::@set@, @id@>");
}

void PartsWriter::writeChild(Attribute const& attribute, Fields const& common) {
  constexpr char const* creatorAndDeleter =
      R"(  /// Makes one whose parent is this entity. It is not stored, and nobody is told.
  Mox::Ptr<@type@> new@Name@(@parameters@) {
    return @name@_.loose(*this, @id@, @arguments@);
  }
  @virtual@Mox::Ptr<@type@> @name@Del() { return @name@_.del(*this, @id@, Mox::noKey); }
)";
  constexpr char const* setter = R"(  /// Finds the child or makes it.
  @virtual@Mox::Ptr<@type@> @set@(@parameters@) {
    return @name@_.is(*this, @id@, @arguments@);
  }
)";
  // A reactor may remove the child while `is` is still running, and may drop the last reference to
  // this entity too. `held` keeps the entity alive until the getter has run. The getter is asked
  // afresh instead of using what `is` returned, so that a child already gone is noticed. `this->`
  // reaches the getter even if a parameter has the same name.
  constexpr char const* validSetter =
      R"(  /// Finds the child or makes it. If a reactor removes it at once, a range error.
  @virtual@Mox::ValidPtr<@type@> @set@(@parameters@) {
    Mox::Ptr<@class@> const held(this);
    @name@_.is(*this, @id@, @arguments@);
    return this->@name@();
  }
)";
  bool const named = !attribute.type->nameless;
  // The caller of a nameless child passes no name, yet the child's `loose` and `is` still get one
  // in that place. With one argument `port`, the parameters hold the port alone, while the
  // arguments are "Mox::Name(), port".
  Fields const names = with(
      {{"parameters", makerParameters(named, attribute.type->arguments)},
       {"arguments", listed(named ? "name" : "Mox::Name()", attribute.type->arguments, "@name@")}},
      common);
  startParagraph();
  for (char const* text :
       {singleGetter, creatorAndDeleter, attribute.valid ? validSetter : setter}) {
    parts_.operations += fill(text, names);
  }
  addMembers(attribute, names, "Mox::SingleChild<@type@>",
             "childOperations<&@class@::@name@_, &@class@::@set@, &@class@::@name@Del, @id@>");
}

void PartsWriter::writeOwned(Attribute const& attribute, Fields const& common) {
  constexpr char const* creator = R"(  /// Makes a member and tells nobody.
  @held@ new@Name@(@parameters@) {
    return @name@_.newMember(*this, @id@, @arguments@);
  }
)";
  constexpr char const* setter = R"(  /// Finds the member or makes it.
  @virtual@@held@ @set@(@parameters@) {
    return @name@_.is(*this, @id@, @arguments@);
  }
)";
  // Without a keyArgument the makers take a Mox::Name first. Otherwise one of the constructor's
  // arguments is the key and no name is passed: for a type `Port` with the std::uint16_t argument
  // `number` as its key, the class reads like ArgumentKeyedCollection<Port, std::uint16_t,
  // Port::AttrId::number>.
  bool const byName = attribute.keyArgument.empty();
  Fields const own = {
      {"collection", byName ? "OwnedCollection<@type@>"
                            : "ArgumentKeyedCollection<@type@, @key@, @type@::AttrId::" +
                                  attribute.keyArgument + ">"},
      {"held", "Mox::Ptr<@type@>"},
      {"parameters", makerParameters(byName, attribute.type->arguments)},
      {"arguments", listed(byName ? "name" : "", attribute.type->arguments, "@name@")}};
  writeCollection(attribute, with(own, common), creator, setter);
}

// A collection of values or of references.
void PartsWriter::writeEntries(Attribute const& attribute, Fields const& common) {
  // `mox@Name@` returns the entry itself, whereas the getter with a key, from writeCollection,
  // returns what the entry holds.
  constexpr char const* creator = R"(  using Mox@Name@ = @Name@Collection::Entry;
  /// The entry with that key, or null.
  Mox::Ptr<Mox@Name@> mox@Name@(@Key@ key) const { return @name@_[key]; }
  /// Makes an entry and tells nobody.
  Mox::Ptr<Mox@Name@> new@Name@(@Key@ key, @value@ value) {
    return @name@_.create(key, value);
  }
)";
  constexpr char const* setter = R"(  @virtual@void @set@(@Key@ key, @value@ value) {
    @name@_.is(*this, @id@, key, value);
  }
)";
  Fields const ofValues = {{"collection", "ValueCollection<@key@, @type@>"},
                           {"held", "@type@"},
                           {"value", "@parameter@"}};
  Fields const ofReferences = {{"collection", "ReferenceCollection<@key@, @type@>"},
                               {"held", "Mox::Ptr<@type@>"},
                               {"value", "Mox::Ptr<@type@> const&"}};
  writeCollection(attribute, with(attribute.kind == Kind::values ? ofValues : ofReferences, common),
                  creator, setter);
}

// What all collections with keys have. `names` tell its class, "collection", and what its getter
// and its deleters return, "held".
void PartsWriter::writeCollection(Attribute const& attribute, Fields const& names,
                                  char const* creator, char const* setter) {
  constexpr char const* getters = R"(  using @Name@Collection = Mox::@collection@;
@doc@  @Name@Collection const& @name@() const { return @name@_; }
  @held@ @name@(@Key@ key) const { return @name@_.value(key); }
)";
  constexpr char const* deletersAndNotifier = R"(  @virtual@@held@ @name@Del(@Key@ key) {
    return @name@_.del(*this, @id@, key);
  }
  @virtual@@held@ @name@Del(@Name@Collection::@iterator@ at) {
    return @name@_.del(*this, @id@, at);
  }
  void @name@DelAll() { @name@_.delAll(*this, @id@); }
  @virtual@void @name@Notify(@Key@ key) {
    @name@_.tell(*this, @id@, &key);
  }
)";
  // An override may move the iterator. Where there can be none, a temporary one will do.
  Fields const iterator = {{"iterator", type_.virtualSetters ? "Iterator&" : "Iterator const&"}};
  startParagraph();
  // The order counts. C++ looks up the return and parameter types of members from top to bottom,
  // so the getters, which declare @Name@Collection, must precede the creator and the deleters,
  // which use it.
  for (char const* text : {getters, creator, deletersAndNotifier, setter}) {
    parts_.operations += fill(text, with(iterator, names));
  }
  // `@name@Del` stands there twice because it is overloaded, once for a key and once for an
  // iterator. The type of each template parameter decides which of them is meant.
  addMembers(attribute, names, "@Name@Collection",
             R"(ownerOperations<@class@, @Name@Collection, @Key@, @held@,
                         &@class@::@set@, &@class@::@name@Del,
                         &@class@::@name@Del, &@class@::@name@Notify>)");
}

// Declares the operation in the class but writes no body for it. The constant in `actions` takes
// its address, so a definition with exactly this signature has to exist when the program is
// linked.
void PartsWriter::writeAction(Attribute const& attribute) {
  // C++ has no arrays of length zero, so an action without parameters passes {} and gets no array
  // of names. `virtual` and `override` exclude each other: a new virtual action `reset` becomes
  // "virtual void reset();", an overriding one "void reset() override;".
  Fields const names = {
      {"parameterNames", attribute.parameters.empty() ? "{}" : "@class@_@name@Parameters"},
      {"class", type_.name},
      {"name", attribute.name},
      {"doc", indented(attribute.doc)},
      {"result", attribute.type ? attribute.type.cpp : "void"},
      {"parameters", listed("", attribute.parameters, "@parameter@ @name@")},
      {"names", listed("", attribute.parameters, R"("@name@")")},
      {"virtual", attribute.isVirtual && !attribute.isOverride ? "virtual " : ""},
      {"override", attribute.isOverride ? " override" : ""}};
  parts_.operations += fill("@doc@  @virtual@@result@ @name@(@parameters@)@override@;\n", names);
  if (!attribute.parameters.empty()) {
    parts_.actions +=
        fill("\nconstexpr char const* @class@_@name@Parameters[] = {@names@};", names);
  }
  parts_.actions += fill(R"(
constexpr Mox::Action @class@_@name@ =
    Mox::action<&@class@::@name@>(@parameterNames@);
)",
                         names);
  parts_.addRow(markedIf(attribute.isVirtual, attribute.isOverride ? "overrideRow" : "virtualRow",
                         R"(actionRow("@name@", AttrId::@name@, @class@_@name@))"),
                names);
}

// The field, row and handlers of a collection, with keys or without. `members` is its class, and
// `operations` makes the ways into the owner's virtual operations.
void PartsWriter::addMembers(Attribute const& attribute, Fields const& names, char const* members,
                             char const* operations) {
  Fields const all = with({{"members", members}, {"operations", operations}}, names);
  // With virtual setters the field's type takes a static member of the class as a template
  // argument, so that member is declared right before the field. Its definition goes to the
  // source, where constinit makes the compiler refuse it unless it can be initialised at compile
  // time. Without virtual setters the bare collection is enough.
  if (type_.virtualSetters) {
    parts_.fields += fill(R"(  static Mox::OwnerOperations const mox@Name@Operations;
  Mox::Overridable<@members@, mox@Name@Operations> @name@_;
)",
                          all);
    parts_.definitions +=
        fill(R"(constinit Mox::OwnerOperations const @class@::mox@Name@Operations =
    Mox::@operations@();

)",
             all);
  } else {
    parts_.fields += fill("  @members@ @name@_;\n", all);
  }
  std::string row = attribute.kind == Kind::owned    ? "ownedRow"
                    : attribute.kind == Kind::values ? "valuesRow"
                                                     : "referencesRow";
  row = markedIf(attribute.single, "singleRow", row + R"(<&@class@::@name@_>("@name@", @id@))");
  parts_.addRow(markedIf(type_.virtualSetters, "virtualRow", row), names);
  addHandlers(attribute, names);
}

void PartsWriter::addHandlers(Attribute const& attribute, Fields const& names) {
  // The handler with a key passes on the address of its parameter, so nothing that receives the
  // report may rely on that pointer after the call.
  if (attribute.key) {
    parts_.handlers += fill(R"(  virtual void on@Name@(@Key@ key) { this->moxReport(@id@, &key); }
  /// Nothing calls it; it is there for reactors that override it.
  virtual void on@Name@moxImmediate() {}
)",
                            names);
  }
  // The handler of `version` is there already.
  parts_.handlers +=
      fill(attribute.name == "version" ? "  void onVersion() override { this->moxReport(@id@); }\n"
                                       : "  virtual void on@Name@() { this->moxReport(@id@); }\n",
           names);
  // `changed` receives the key as void const*, so its caller must point to an object of exactly
  // the type @key@, and never pass null for an attribute with a key. A plain attribute `port` is
  // handled by "onPort()", one with a std::uint16_t key by "onPort(*static_cast<std::uint16_t
  // const*>(key))".
  parts_.cases +=
      fill("    case @id@: return on@Name@(@heard@);\n",
           with({{"heard", attribute.key ? "*static_cast<@key@ const*>(key)" : ""}}, names));
}

}  // namespace

EntityParts entityParts(Type const& type) { return PartsWriter(type).write(); }

std::string listed(std::string first, std::vector<Argument> const& arguments, char const* text) {
  std::string list = std::move(first);
  for (Argument const& argument : arguments) {
    // The comma depends on the text so far and not on the position, so an empty `first` leaves
    // none in front. With "@name@", the arguments `port` and `slot` give "name, port, slot" after
    // "name", and "port, slot" after "".
    if (!list.empty()) list += ", ";
    list += fill(text, {{"name", argument.name},
                        {"type", argument.type.cpp},
                        {"parameter", argument.type.parameter()}});
  }
  return list;
}

std::string makerParameters(bool withName, std::vector<Argument> const& arguments) {
  // The name is a parameter by value, so the constructor owns its copy and passedOn may move from
  // it.
  return listed(withName ? "Mox::Name name" : "", arguments, "@parameter@ @name@");
}

}  // namespace modelc
