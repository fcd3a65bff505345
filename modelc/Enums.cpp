/*
 * Turns an enumeration of the model into C++ text: the enum class, its type table and the
 * functions that go with it. writeEnum appends the text for a namespace-level enumeration straight
 * to the header and the source. nestedEnum instead returns four pieces, to be put before, inside
 * and behind the enclosing class and into the source. Both share the same helpers and differ
 * mainly in the id, the prefix of the table's C++ name.
 */
#include "modelc/Writer.h"

namespace modelc {

namespace {

// The functions of an enumeration that bear its name. `keyword` is "static" in a class and "inline"
// elsewhere.
constexpr char const* functions = R"(
@keyword@ Mox::MoxType* _fwkType_@name@() { return @id@__table.type(); }
@keyword@ Mox::Ptr<Mox::GenericIf> @name@_GenericIf_Is(@name@ value, bool isConst) {
  return @name@_GenericIf_::GenericIf_Is(value, isConst);
}
/// The enumerator with that number, or with exactly that name; else a range error.
@keyword@ @name@ @name@Instance(std::uint32_t number) {
  return static_cast<@name@>(Mox::enumFromNumber(@id@__table, number));
}
@keyword@ @name@ @name@Instance(Mox::String8 const& name) {
  return static_cast<@name@>(Mox::enumFromName(@id@__table, name));
}
)";

std::string declaration(Enum const& enumeration) {
  std::string values;
  for (Enumerator const& e : enumeration.enumerators) {
    values += "  " + e.name + " = " + std::to_string(e.number) + ",\n";
  }
  return "enum class " + enumeration.name + " : std::int32_t {\n" + values + "};\n";
}

// `type` is how C++ names the enumeration from its namespace, and `id` is a form of it that can be
// part of a variable's name, which "::" cannot.
std::string table(File const& file, Enum const& enumeration, std::string const& type,
                  std::string const& id) {
  std::string rows;
  for (Enumerator const& e : enumeration.enumerators) {
    rows += "    Mox::enumeratorRow<" + type + ">(\"" + e.name + "\", " + std::to_string(e.number) +
            "),\n";
  }
  // The rows stand ahead of the table because its initialiser names them. With constinit the
  // compiler rejects a table that would need code at start-up, so it is ready before any dynamic
  // initialisation runs.
  return fill(R"(
static constinit Mox::MoxAttr const @id@__rows[] = {
@rows@};
constinit Mox::TypeTable const @id@__table = {
    "@ns@::@type@", Mox::TypeTable::Kind::enumeration, sizeof(@type@), nullptr,
    @id@__rows, [] { return Mox::typeObject<@id@__Type>(@id@__table); }};
)",
              {{"ns", file.nameSpace}, {"type", type}, {"id", id}, {"rows", rows}});
}

}  // namespace

void writeEnum(Library const& library, File const& file, Enum const& enumeration, Code& code) {
  std::string const& name = enumeration.name;
  // The order is binding: the functions at the end use the table and the _GenericIf_ alias, so
  // both have to be declared ahead of them.
  code.header += "\n" + enumeration.doc + declaration(enumeration) +
                 fill(R"(
@api@ extern Mox::TypeTable const @name@__table;
inline Mox::TypeTable const& moxTable(@name@) { return @name@__table; }
using @name@__Type = Mox::ValueType<@name@>;
using @name@_GenericIf_ = Mox::ValueIf<@name@>;
)",
                      {{"api", library.api()}, {"name", name}}) +
                 fill(functions, {{"keyword", "inline"}, {"name", name}, {"id", name}});
  code.source += table(file, enumeration, name, name);
}

NestedEnum nestedEnum(Library const& library, File const& file, std::string const& scope,
                      Enum const& enumeration) {
  std::string const& name = enumeration.name;
  // For State within Port the id is Port_State and the type Port::State, so the table is called
  // Port_State__table.
  std::string const id = scope + "_" + name;
  std::string const type = scope + "::" + name;
  NestedEnum result;
  // The static functions inside the class name the table, so its declaration has to precede the
  // class.
  result.before = fill("@api@ extern Mox::TypeTable const @id@__table;\n",
                       {{"api", library.api()}, {"id", id}});
  result.inside = declaration(enumeration) + "using " + name + "_GenericIf_ = Mox::ValueIf<" +
                  name + ">;" +
                  fill(functions, {{"keyword", "static"}, {"name", name}, {"id", id}});
  // Port::State can be named at namespace level only after the class has declared it, hence the
  // overload and the alias come behind.
  result.behind = fill(R"(
inline Mox::TypeTable const& moxTable(@type@) { return @id@__table; }
using @id@__Type = Mox::ValueType<@type@>;
)",
                       {{"type", type}, {"id", id}});
  result.source = table(file, enumeration, type, id);
  return result;
}

}  // namespace modelc
