#include <cctype>

#include "modelc/Writer.h"

namespace modelc {

namespace {

std::string capital(std::string name) {
  name[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(name[0])));
  return name;
}

std::string handler(std::string const& attribute) { return "on" + capital(attribute); }

// "{RateLimitState::rateLimitOn}", "{5}", or "{}" for the type's own default value.
std::string initialiser(Attribute const& attribute) {
  std::string const& value = attribute.initial;
  bool const isName = !value.empty() && value != "true" && value != "false" &&
                      std::isalpha(static_cast<unsigned char>(value[0]));
  return "{" + (isName ? cppType(attribute.type) + "::" : "") + value + "}";
}

// Calls `visit` for the constructor arguments of an entity, those of its bases first, with the type
// that declares them.
template <class Visit>
void forEachArgument(Library const& library, File const& file, Type const& type, Visit&& visit) {
  if (Type const* const base = type.base.empty() ? nullptr : library.find(file, type.base)) {
    forEachArgument(library, file, *base, visit);
  }
  for (Attribute const& attribute : type.attributes) {
    if (Options(attribute.options).take("argument")) visit(attribute, type);
  }
}

// Writes one entity with its reactors, attribute by attribute.
class EntityWriter {
 public:
  EntityWriter(Library const& library, File const& file, Type const& type)
      : library_(library), file_(file), type_(type), nextId_(library.firstId(file, type)) {
    Options options = type.options;
    virtual_ = options.take("virtual setters");
    root_ = options.take("root");
    options.finish("an entity");
    addArguments();
    for (Attribute const& attribute : type.attributes) write(attribute);
  }

  void emit(Code& code) const;

 private:
  void addArguments();
  void write(Attribute const& attribute);
  void writeScalar(Attribute const& attribute, Options& options);
  void writeCollection(Attribute const& attribute, Options& options);
  std::string ownedOperations(Attribute const& attribute) const;

  void row(std::string const& text) { rows_ += "    " + text + ",\n"; }
  void hears(std::string const& attribute, std::string const& id, std::string const& keyType);
  std::string baseClass() const { return type_.base.empty() ? "Mox::Entity" : type_.base; }

  Library const& library_;
  File const& file_;
  Type const& type_;
  int nextId_;
  bool virtual_;
  bool root_;

  std::string constants_;
  std::string operations_;
  std::string localSetters_;  // what logs do not carry stands behind the other virtual operations
  std::string fields_;
  std::string rows_;
  std::string handlers_;
  std::string cases_;
  std::string parameters_;     // of the constructor, behind the name
  std::string baseArguments_;  // what it hands to the base
  std::string ownArguments_;   // what it keeps
  std::string argumentTypes_;
};

void EntityWriter::addArguments() {
  forEachArgument(library_, file_, type_, [this](Attribute const& attribute, Type const& type) {
    parameters_ += ", " + library_.parameter(file_, attribute.type) + " " + attribute.name;
    argumentTypes_ += ", " + cppType(attribute.type);
    if (&type == &type_) {
      ownArguments_ += ", " + attribute.name + "_(" + attribute.name + ")";
    } else {
      baseArguments_ += ", " + attribute.name;
    }
  });
}

void EntityWriter::hears(std::string const& attribute, std::string const& id,
                         std::string const& keyType) {
  Fields const names = {{"on", handler(attribute)}, {"id", id}, {"key", keyType}};
  if (keyType.empty()) {
    handlers_ += fill("  virtual void @on@() {}\n", names);
    cases_ += fill("    case @id@: return @on@();\n", names);
    return;
  }
  handlers_ += fill(R"(  virtual void @on@(@key@) {}
  virtual void @on@moxImmediate() {}
  virtual void @on@() {}
)",
                    names);
  cases_ += fill("    case @id@: return @on@(*static_cast<@key@ const*>(key));\n", names);
}

void EntityWriter::write(Attribute const& attribute) {
  Options options = attribute.options;
  if (options.take("constant")) {
    Fields names = fieldsOf(library_, file_, type_, attribute);
    names.insert(names.end(),
                 {{"id", std::to_string(nextId_++)}, {"default", initialiser(attribute)}});
    constants_ += fill("  static constexpr @type@ @name@@default@;\n", names);
    row(fill("Mox::constantRow<&@class@::@name@>(\"@name@\", @id@)", names));
  } else if (attribute.key.empty()) {
    writeScalar(attribute, options);
  } else {
    writeCollection(attribute, options);
  }
  options.finish("an attribute of an entity");
}

void EntityWriter::writeScalar(Attribute const& attribute, Options& options) {
  std::string const id = std::to_string(nextId_++);
  Fields names = fieldsOf(library_, file_, type_, attribute);
  names.insert(names.end(), {{"inc", attribute.name + "Inc"},
                             {"id", id},
                             {"virtual", virtual_ ? "virtual " : ""},
                             {"isVirtual", virtual_ ? ", true" : ""},
                             {"default", initialiser(attribute)}});
  operations_ += fill("  @parameter@ @name@() const { return @name@_; }\n", names);
  if (options.take("argument")) {
    fields_ += fill("  @type@ const @name@_;\n", names);
    row(fill("Mox::argumentRow<&@class@::@name@_>(\"@name@\", @id@)", names));
    return;
  }
  fields_ += fill("  @type@ @name@_@default@;\n", names);
  hears(attribute.name, id, "");
  if (options.take("local")) {
    localSetters_ +=
        fill("  @virtual@void @set@(@parameter@ value) { moxSet(@id@, @name@_, value); }\n", names);
    row(fill("Mox::localRow<&@class@::@name@_>(\"@name@\", @id@@isVirtual@)", names));
    return;
  }
  if (options.take("counter")) {
    operations_ += fill(R"(  /// Adds with wrap-around and returns the new value.
  @virtual@@type@ @inc@(@type@ delta) {
    @type@ const value = static_cast<@type@>(@name@_ + delta);
    moxSet(@id@, @name@_, value);
    return value;
  }
)",
                        names);
  }
  if (auto const range = options.takeRange("within")) {
    names.insert(names.end(), {{"low", range->first}, {"high", range->second}});
    operations_ += fill(R"(  @virtual@void @set@(@parameter@ value) {
    if (value != @name@_ && !Mox::within(value, @low@, @high@)) {
      Mox::throwRangeException(
          "@class@::@name@ < @class@::@low@ or > @class@::@high@ not allowed");
    }
    moxSet(@id@, @name@_, value);
  }
)",
                        names);
  } else {
    operations_ +=
        fill("  @virtual@void @set@(@parameter@ value) { moxSet(@id@, @name@_, value); }\n", names);
  }
  row(fill("Mox::settingRow<&@class@::@name@_, &@class@::@set@>(\"@name@\", @id@@isVirtual@)",
           names));
}

// The operations that create members of an owned collection take the arguments of their
// constructor.
std::string EntityWriter::ownedOperations(Attribute const& attribute) const {
  std::string parameters;
  std::string arguments;
  if (Type const* const member = library_.find(file_, attribute.type)) {
    forEachArgument(library_, file_, *member, [&](Attribute const& argument, Type const&) {
      parameters += ", " + library_.parameter(file_, argument.type) + " " + argument.name;
      arguments += ", " + argument.name;
    });
  }
  return fill(R"(  /// Makes a member and tells nobody.
  Mox::Ptr<@type@> new@Name@(Mox::Name const& name@parameters@) {
    return @name@_.create(*this, @id@, name@arguments@);
  }
  /// Finds the member or makes it.
  Mox::Ptr<@type@> @name@Is(Mox::Name const& name@parameters@) {
    return @name@_.is(*this, @id@, name@arguments@);
  }
)",
              {{"parameters", parameters}, {"arguments", arguments}});
}

void EntityWriter::writeCollection(Attribute const& attribute, Options& options) {
  bool const owned = options.take("owned");
  bool const references = options.take("references");
  std::string const id = std::to_string(nextId_++);
  std::string const key = owned ? "Mox::Name" : cppType(attribute.key);
  std::string const type = cppType(attribute.type);
  Fields const names = {
      {"type", type},
      {"class", type_.name},
      {"name", attribute.name},
      {"Name", capital(attribute.name)},
      {"id", id},
      {"key", key},
      {"Key", owned ? "Mox::Name const&" : library_.parameter(file_, attribute.key)},
      {"value",
       references ? "Mox::Ptr<" + type + "> const&" : library_.parameter(file_, attribute.type)},
      {"result", owned || references ? "Mox::Ptr<" + type + ">" : type},
      {"collection", owned        ? "Mox::OwnedCollection<" + type + ">"
                     : references ? "Mox::ReferenceCollection<" + key + ", " + type + ">"
                                  : "Mox::ValueCollection<" + key + ", " + type + ">"},
      {"row", owned        ? "owned"
              : references ? "references"
                           : "values"}};
  operations_ += fill("\n  using @Name@Collection = @collection@;\n", names);
  if (owned) {
    operations_ += fill(ownedOperations(attribute), names);
  } else {
    operations_ += fill(R"(  using Mox@Name@ = @Name@Collection::Entry;
  /// Makes an entry and tells nobody.
  Mox::Ptr<Mox@Name@> new@Name@(@Key@ key, @value@ value) { return @name@_.create(key, value); }
  void @name@Is(@Key@ key, @value@ value) { @name@_.is(*this, @id@, key, value); }
)",
                        names);
  }
  operations_ += fill(R"(  @result@ @name@Del(@Key@ key) { return @name@_.del(*this, @id@, key); }
  @result@ @name@Del(@Name@Collection::Iterator const& at) { return @name@_.del(*this, @id@, at); }
  void @name@DelAll() { @name@_.delAll(*this, @id@); }
  void @name@Notify(@key@ key) { @name@_.notify(*this, @id@, &key); }
  @result@ @name@(@Key@ key) const { return @name@_.value(key); }
  @Name@Collection const& @name@() const { return @name@_; }
)",
                      names);
  fields_ += fill("  @Name@Collection @name@_;\n", names);
  row(fill("Mox::@row@Row<&@class@::@name@_>(\"@name@\", @id@)", names));
  hears(attribute.name, id, key);
}

void EntityWriter::emit(Code& code) const {
  std::string before;
  std::string inside;
  std::string behind;
  for (Enum const& enumeration : type_.enums) {
    NestedEnum const nested = nestedEnum(library_, file_, type_.name, enumeration);
    before += nested.before;
    inside += nested.inside + "\n";
    behind += nested.behind;
    code.source += nested.source;
  }
  Fields const names = {{"api", library_.api()},
                        {"doc", type_.doc},
                        {"ns", file_.nameSpace},
                        {"class", type_.name},
                        {"base", baseClass()},
                        {"before", before},
                        {"inside", inside},
                        {"behind", behind},
                        {"constants", constants_.empty() ? "" : constants_ + "\n"},
                        {"parameters", parameters_},
                        {"baseArguments", baseArguments_},
                        {"ownArguments", ownArguments_},
                        {"argumentTypes", argumentTypes_},
                        {"operations", operations_ + localSetters_},
                        {"fields", fields_},
                        {"rows", rows_},
                        {"handlers", handlers_.empty() ? "" : "\n" + handlers_},
                        {"cases", cases_},
                        {"isRoot", root_ ? "true" : "false"},
                        {"factory", std::string(1, static_cast<char>(std::tolower(type_.name[0]))) +
                                        type_.name.substr(1) + "Factory"}};
  code.header += fill(R"(
@before@@doc@class @api@ @class@ : public @base@ {
 public:
  class NotifieeConst;
  class Notifiee;
  using GenericIf_ = Mox::EntityIf<@class@, @base@::GenericIf_>;
  using _Type = Mox::EntityType<@class@>;

@inside@@constants@  static Mox::TypeTable const moxTable;
  static Mox::MoxType* _fwkType();
  Mox::MoxType* fwkType() const override { return _fwkType(); }

  explicit @class@(Mox::Name const& name@parameters@)
      : @base@(name@baseArguments@)@ownArguments@ {}
  ~@class@() override;

@operations@
 private:
  static Mox::MoxAttr const moxRows[];

@fields@};
@behind@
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
  code.source += fill(rows_.empty() ? R"(
constinit Mox::TypeTable const @class@::moxTable = {
    "@ns@::@class@", Mox::TypeTable::Kind::entity, sizeof(@class@), &@base@::moxTable, {},
    &_fwkType, &Mox::makeEntity<@class@@argumentTypes@>, @isRoot@};
)"
                                    : R"(
constinit Mox::MoxAttr const @class@::moxRows[] = {
@rows@};
constinit Mox::TypeTable const @class@::moxTable = {
    "@ns@::@class@", Mox::TypeTable::Kind::entity, sizeof(@class@), &@base@::moxTable, moxRows,
    &_fwkType, &Mox::makeEntity<@class@@argumentTypes@>, @isRoot@};
)",
                      names);
  code.source +=
      fill(R"(Mox::MoxType* @class@::_fwkType() { return Mox::typeObject<_Type>(moxTable); }
@class@::~@class@() = default;

void @class@::NotifieeConst::changed(Mox::AttributeId id, void const* key) {
  switch (id) {
@cases@    default: return @base@::NotifieeConst::changed(id, key);
  }
}
)",
           names);
  if (root_) {
    code.header += fill("\n@api@ Mox::Ptr<@class@> @factory@(Mox::Name const& name);\n", names);
    code.source += fill(R"(
Mox::Ptr<@class@> @factory@(Mox::Name const& name) { return Mox::make<@class@>(name); }
)",
                        names);
  }
}

}  // namespace

void writeEntity(Library const& library, File const& file, Type const& type, Code& code) {
  EntityWriter(library, file, type).emit(code);
}

}  // namespace modelc
