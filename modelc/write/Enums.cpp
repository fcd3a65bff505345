/*
 * Writes an enumeration as a C++ enum class, with a wrapper and lookup functions around it and a
 * constant table that describes it. writeEnum puts all of this at namespace level, while
 * nestedEnums returns separate pieces that go before, inside and behind the enclosing class and
 * into the source. Both take their names from namesOf, so the table declared in the header and the
 * one defined in the source agree.
 */
#include "modelc/write/Writer.h"

namespace modelc {

namespace {

// The wrapper and the functions of an enumeration, which bear its name.
constexpr char const* functions = R"(class @name@_GenericIf_
    : public Mox::ValueIf<@type@, Mox::EnumWrapper, @name@_GenericIf_> {
 public:
  using ValueIf::ValueIf;
  static Mox::Ptr<@name@_GenericIf_> @name@_GenericIf_Is(@type@ value, bool isConst) {
    return GenericIf_Is(value, isConst);
  }
};
@keyword@ Mox::MoxType* _fwkType_@name@() { return @id@__table.type(); }
/// The enumerator with that number, or with exactly that name; else a range error.
@keyword@ @name@ @name@Instance(std::uint32_t number) {
  return static_cast<@name@>(Mox::enumFromNumber(@id@__table, number));
}
@keyword@ @name@ @name@Instance(Mox::String8 const& name) {
  return static_cast<@name@>(Mox::enumFromName(@id@__table, name));
}
)";

// A const object at namespace level is local to its source unless it was declared extern before.
// The definition in `table` does not say extern, so it depends on this line in the header, which
// the source includes.
constexpr char const* tableDeclaration = "@api@ extern Mox::TypeTable const @id@__table;\n";

// What stands at namespace level, also for an enumeration that is nested in a class.
constexpr char const* description =
    R"(inline Mox::TypeTable const& moxTable(@type@) { return @id@__table; }
using @id@__Type = Mox::ValueType<@type@, @type@_GenericIf_>;
)";

std::string idOf(Type const& type) {
  // An enumeration `Mode` nested in `Port` gives "Port_Mode", so that another class of the
  // namespace may have a `Mode` as well.
  return (type.outer ? type.outer->name + "_" : "") + type.name;
}

Fields namesOf(Type const& type) {
  // `static` lets the functions of a nested enumeration be called without an object of the class.
  // `inline` allows those at namespace level to be defined in a header that several sources
  // include.
  return {{"name", type.name},
          {"type", "::" + type.fullName()},
          {"fullName", type.fullName()},
          {"id", idOf(type)},
          {"keyword", type.outer ? "static" : "inline"}};
}

std::string declaration(Type const& type) {
  std::string values;
  for (Enumerator const& e : type.enumerators) {
    values += "  " + e.name + " = " + std::to_string(e.number) + ",\n";
  }
  return type.doc + "enum class " + type.name + " : std::int32_t {\n" + values + "};\n";
}

std::string table(Type const& type) {
  std::string rows;
  for (Enumerator const& e : type.enumerators) {
    rows +=
        "    Mox::enumeratorRow<@type@>(\"" + e.name + "\", " + std::to_string(e.number) + "),\n";
  }
  return fill("\nstatic constinit Mox::MoxAttr const @id@__rows[] = {\n" + rows + R"(};
constinit Mox::TypeTable const @id@__table = {
    .name = "@fullName@",
    .kind = Mox::TypeTable::Kind::enumeration,
    .size = sizeof(@type@),
    .base = nullptr,
    .attributes = @id@__rows,
    .type = [] { return Mox::typeObject<@id@__Type>(@id@__table); },
};
)",
              namesOf(type));
}

}  // namespace

std::string tableName(Type const& type) {
  return type.kind == Type::Kind::enumeration ? idOf(type) + "__table" : type.name + "::moxTable";
}

void writeEnum(Type const& type, Code& code) {
  code.header += '\n' + declaration(type) + '\n' +
                 fill(std::string(tableDeclaration) + functions + description, namesOf(type));
  code.source += table(type);
}

NestedEnums nestedEnums(Type const& type) {
  NestedEnums result;
  for (Type const* const nested : type.enums) {
    Fields const names = namesOf(*nested);
    // The functions inside the class use the table, so its declaration has to come before the
    // class. The description names the nested type from outside and has to wait until the class is
    // closed.
    result.before += fill(tableDeclaration, names);
    result.inside += indented(declaration(*nested) + fill(functions, names)) + "\n";
    result.behind += '\n' + fill(description, names);
    result.source += table(*nested);
  }
  return result;
}

}  // namespace modelc
