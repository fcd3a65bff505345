/*
 * Assembles the header and the source of a model file, and the extra source that registers a whole
 * library. writeFile starts with the preamble, changes namespaces as the types require, lets
 * writeType append to both texts and ends the source with a list of the type tables. That list
 * hangs on a `@stem@_model` object, which the text from writeRegistration declares again and hands
 * to the framework. The results are returned as strings.
 */
#include <algorithm>
#include <set>

#include "modelc/write/Writer.h"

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
  auto const has = [&](Kind kind) {
    return std::any_of(file.types.begin(), file.types.end(),
                       [&](Type const* type) { return type->kind == kind; });
  };
  std::string const warning = "// Written by the model compiler from " + file.path + ".model.\n";
  Code code;
  code.header = warning + "#pragma once\n\n" +
                include(has(Kind::entity) ? "Mox/entity/EntityType.h" : "Mox/type/Value.h");
  if (has(Kind::layout)) code.header += include("Mox/type/Layout.h");
  for (std::string const& header : file.includes) code.header += include(header);
  if (!api.header.empty()) code.header += include(api.header);
  code.source =
      warning + include(file.path + ".h") + "\n" +
      include(has(Kind::entity) ? "Mox/entity/internal/Rows.h" : "Mox/type/internal/Rows.h") +
      include("Mox/type/Introspection.h");
  return code;
}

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
  auto const list = [&](Type const& type) {
    tables += "    &::" + type.nameSpace + "::" + tableName(type) + ",\n";
  };
  for (Type const* const type : file.types) {
    list(*type);
    for (Type const* const nested : type->enums) list(*nested);
  }
  // The extern line gives the const object external linkage, without which the registration could
  // not link to it. `types` stays static, so the sources of a library can all use that name.
  return fill(R"(
static constinit Mox::TypeTable const* const types[] = {
@tables@};

extern constinit Mox::ModelFile const @stem@_model;
constinit Mox::ModelFile const @stem@_model = {"@stem@", "@ns@", types};
)",
              {{"tables", tables}, {"stem", file.stem()}, {"ns", file.nameSpace}});
}

// A file's block of the manifest: its name nodes, last one first. A long name is aligned, and so
// is a block that has one.
std::string manifest(File const& file) {
  constexpr std::size_t alignment = 32;
  std::string const align = "    \".balign " + std::to_string(alignment) + ", 0\\n\"\n";
  std::string outer;
  std::string inner;
  std::string nested;
  bool hasLongName = false;
  auto const prepend = [&](std::string& group, Type const& type) {
    // The 1 stands for the zero byte that .asciz appends. A name of 31 characters takes 32 bytes
    // and counts as long, one of 30 takes 31 and does not.
    bool const isLong = type.fullName().size() + 1 >= alignment;
    hasLongName |= isLong;
    // The text is escaped twice, because it becomes a C++ string literal that in turn holds a
    // quoted assembler string. Inserting at the front reverses the order: types `A` and `B` leave
    // "B" before "A" within their group.
    group.insert(0, (isLong ? align : "") + "    \".asciz \\\"" + type.fullName() + "\\\"\\n\"\n");
  };
  for (Type const* const type : file.types) {
    prepend(type->nameSpace == file.nameSpace ? outer : inner, *type);
    for (Type const* const enumeration : type->enums) prepend(nested, *enumeration);
  }
  // The groups themselves are not reversed: types of the file's own namespace come first, then
  // those of other namespaces, then the nested enumerations.
  return (hasLongName ? align : "") + outer + inner + nested;
}

}  // namespace

Code writeFile(File const& file, Export const& api) {
  Code code = preamble(file, api);
  for (Type const* const type : file.namedEarly) {
    code.header += open(type->nameSpace) + "class @api@ " + type->name + ";\n}\n";
  }
  code.header += open(file.nameSpace) + usings;
  code.source += open(file.nameSpace);
  std::string current = file.nameSpace;
  // The file's namespace counts as opened because its `usings` have just been written. When the
  // types go from `A` to `A::B` and back to `A`, the header gets them once for each, and the
  // return to `A` adds none.
  std::set<std::string> opened = {current};
  auto const enter = [&](std::string const& nameSpace) {
    if (nameSpace == current) return;
    std::string const change = close(current) + open(nameSpace);
    code.header += change + (opened.insert(nameSpace).second ? usings : "");
    code.source += change;
    current = nameSpace;
  };
  for (Type const* const type : file.types) {
    enter(type->nameSpace);
    writeType(*type, code);
  }
  code.header += close(current);
  // The list of tables belongs to the file's own namespace, where the registration looks for it,
  // so the source goes back there if the last type stood elsewhere.
  if (current != file.nameSpace) code.source += close(current) + open(file.nameSpace);
  code.source += modelFile(file) + close(file.nameSpace);
  // The writers leave @api@ standing in the header, and this one call replaces it throughout.
  code.header = fill(code.header, {{"api", api.macro}});
  // This must follow the last fill of the header. An @ restored from a comment any earlier could
  // be taken for the beginning of a placeholder.
  std::ranges::replace(code.header, syntax::atSign, '@');
  return code;
}

std::string writeRegistration(std::string const& name, Library const& library) {
  std::string declarations;
  std::string files;
  std::string names;
  // The order of library.files becomes the order of the array, and thus the one in which
  // registerModels gets the files. The blocks of the manifest follow it too.
  for (File const& file : library.files) {
    Fields const fields = {{"ns", file.nameSpace}, {"stem", file.stem()}};
    declarations +=
        fill("namespace @ns@ {\nextern Mox::ModelFile const @stem@_model;\n}\n", fields);
    files += fill("    &@ns@::@stem@_model,\n", fields);
    names += manifest(file);
  }
  // In the generated text, the comma expression calls registerModels while the static bool is
  // being initialised, and then yields true as its value. `.popsection` returns the assembler to
  // the section that `.pushsection` left, so the code after the block is not affected.
  return fill(
      R"(// Written by the model compiler: how lib@library@ registers its types.
#include "Mox/type/Introspection.h"

@declarations@
namespace {

// The files in start-up order. This is the only static set-up that they need.
constinit Mox::ModelFile const* const files[] = {
@files@};

bool const registered = (Mox::registerModels(files), true);

}  // namespace

// The manifest of the type names that the library carries, in one block so that the compiler has
// no say in their order or padding.
asm(".pushsection .mox.type,\"aw\",@progbits\n"
    ".balign 32, 0\n"
@names@    ".popsection\n");
)",
      {{"library", name}, {"declarations", declarations}, {"files", files}, {"names", names}});
}

}  // namespace modelc
