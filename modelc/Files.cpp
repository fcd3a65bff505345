/*
 * Assembles the generated header and source of one model file, and the source that registers a
 * whole library. writeFile starts with the includes, then walks the types in order of declaration,
 * switching namespaces as they do, and has the writer for each kind append to the same Code. It
 * ends with a model constant that lists the file's tables. writeRegistration refers to those
 * constants by namespace and stem, so both functions must build that name alike. The export macro
 * stays a placeholder in the header until writeFile has put all of it together.
 */
#include <algorithm>
#include <set>

#include "modelc/Writer.h"

namespace modelc {

namespace {

using Kind = Type::Kind;

// So that the framework's functions are found beside the types of a namespace.
constexpr char const* usings = R"(
using Mox::sequenceToValue;
using Mox::strepToValue;
using Mox::stringValue;
using Mox::valueToStrep;
using Mox::operator<<;
)";

std::string include(std::string const& header) { return "#include \"" + header + "\"\n"; }
std::string open(std::string const& nameSpace) { return "\nnamespace " + nameSpace + " {\n"; }
std::string close(std::string const& nameSpace) { return "\n}  // namespace " + nameSpace + "\n"; }

// A file without entities or layouts spares its users their headers.
Code preamble(File const& file, Export const& api) {
  // Looks at the kinds of the file's own types only; nested enumerations and types that it merely
  // names do not count.
  auto const has = [&](Kind kind) {
    return std::any_of(file.types.begin(), file.types.end(),
                       [&](Type const* type) { return type->kind == kind; });
  };
  std::string const warning = "// Written by the model compiler from " + file.path + ".model.\n";
  Code code;
  code.header = warning + "#pragma once\n\n" +
                include(has(Kind::entity) ? "Mox/entity/EntityIf.h" : "Mox/type/Value.h");
  if (has(Kind::layout)) code.header += include("Mox/type/Layout.h");
  for (std::string const& header : file.includes) code.header += include(header);
  if (!api.header.empty()) code.header += include(api.header);
  code.source =
      warning + include(file.path + ".h") + "\n" +
      include(has(Kind::entity) ? "Mox/entity/internal/Rows.h" : "Mox/type/internal/Rows.h") +
      include("Mox/type/Introspection.h");
  return code;
}

// Kinds other than the three named here are written as values.
void writeType(Type const& type, Code& code) {
  switch (type.kind) {
    case Kind::enumeration:
      return writeEnum(type, code);
    case Kind::layout:
      return writeLayout(type, code);
    case Kind::entity:
      return writeEntity(type, code);
    default:
      return writeValue(type, code);
  }
}

std::string modelFile(File const& file) {
  std::string tables;
  // Names the table in full, because the types of a file may lie in several namespaces while the
  // list stands in the first.
  auto const list = [&](Type const& type) {
    tables += "    &" + type.nameSpace + "::" + tableName(type) + ",\n";
  };
  for (Type const* const type : file.types) {
    list(*type);
    for (Type const* const nested : type->enums) list(*nested);
  }
  // A const variable at namespace level has internal linkage unless it is first declared extern;
  // without that declaration the registration source could not link to the model constant.
  return fill(R"(
static constinit Mox::TypeTable const* const types[] = {
@tables@};

extern constinit Mox::ModelFile const @stem@_model;
constinit Mox::ModelFile const @stem@_model = {"@ns@", types};
)",
              {{"tables", tables}, {"stem", file.stem()}, {"ns", file.nameSpace}});
}

// Readers of the manifest expect each file's names last one first, nested ones behind them.
std::string manifest(File const& file) {
  // The text is escaped twice: the generated C++ holds a string literal, whose content is the
  // assembler line .asciz "ns::Name", which ends the name with a zero byte.
  auto const line = [](Type const* type) {
    return "    \".asciz \\\"" + type->fullName() + "\\\"\\n\"\n";
  };
  std::string names;
  std::string nested;
  // Only the types are reversed, not the enumerations within one. Type A with A::E and A::F,
  // followed by B with B::G, gives B, A, B::G, A::E, A::F.
  for (auto type = file.types.rbegin(); type != file.types.rend(); ++type) {
    names += line(*type);
    for (Type const* const enumeration : (*type)->enums) nested += line(enumeration);
  }
  return names + nested;
}

}  // namespace

Code writeFile(File const& file, Export const& api) {
  Code code = preamble(file, api);
  // These declarations come before the file's namespace is opened, each in a namespace block of
  // its own, so that a type further down can be named ahead of its definition.
  for (Type const* const type : file.namedEarly) {
    code.header += open(type->nameSpace) + "class @api@ " + type->name + ";\n}\n";
  }
  code.header += open(file.nameSpace) + usings;
  code.source += open(file.nameSpace);
  std::string current = file.nameSpace;
  std::set<std::string> opened = {current};
  // For types in the namespaces N, N, N::M and N, the second changes nothing, the third closes N
  // and opens N::M, and the fourth goes back to N. Header and source change together, so a type's
  // text lands in the same namespace in both.
  auto const enter = [&](std::string const& nameSpace) {
    if (nameSpace == current) return;
    std::string const change = close(current) + open(nameSpace);
    // insert reports true just for a namespace not met before, so one that is reopened does not
    // repeat its using declarations. The source needs none, as it includes the header.
    code.header += change + (opened.insert(nameSpace).second ? usings : "");
    code.source += change;
    current = nameSpace;
  };
  for (Type const* const type : file.types) {
    enter(type->nameSpace);
    writeType(*type, code);
  }
  code.header += close(current);
  // The last type may have left another namespace open, so that one is closed and the file's own
  // reopened for the model constant, where writeRegistration expects it.
  code.source += close(current) + open(file.nameSpace) + modelFile(file) + close(file.nameSpace);
  // Done once at the end, because the forward declarations above also hold @api@. The source is
  // not filled here.
  code.header = fill(code.header, {{"api", api.macro}});
  return code;
}

std::string writeRegistration(std::string const& name, Library const& library) {
  std::string declarations;
  std::string files;
  std::string names;
  for (File const& file : library.files) {
    Fields const fields = {{"ns", file.nameSpace}, {"stem", file.stem()}};
    declarations +=
        fill("namespace @ns@ {\nextern Mox::ModelFile const @stem@_model;\n}\n", fields);
    files += fill("    &@ns@::@stem@_model,\n", fields);
    names += manifest(file);
  }
  // In the generated code the comma operator drops whatever registerModels yields; the bool exists
  // so that its initialisation makes the call at start-up.
  return fill(
      R"(// Written by the model compiler: how lib@library@ registers its types.
#include "Mox/type/Introspection.h"

@declarations@
namespace {

// The files in start-up order. This is the library's only static set-up.
constinit Mox::ModelFile const* const files[] = {
@files@};

bool const registered = (Mox::registerModels(files), true);

}  // namespace

// The manifest of the type names that the library carries, in one block so that nothing reorders
// or pads it.
asm(".pushsection .mox.type,\"a\",@progbits\n"
@names@    ".popsection\n");
)",
      {{"library", name}, {"declarations", declarations}, {"files", files}, {"names", names}});
}

}  // namespace modelc
