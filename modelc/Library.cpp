/*
 * Answers the writers' questions about a library's types and produces the text of whole files.
 * fill is the template engine underneath: the writers build C++ by replacing names between @
 * signs. Library resolves type names across its files and derives attribute numbers and parameter
 * types from what it finds. writeFile runs through the declarations of one model file and closes
 * with its model constant; writeRegistration then names those constants for all files of the
 * library, so the two must agree on namespace and stem.
 */
#include <algorithm>
#include <cctype>
#include <map>

#include "modelc/Writer.h"

namespace modelc {

// Placeholders without a value stay, so a text can be filled in stages. The values are applied one
// after the other, and text put in by one is searched for the names of later ones: "@a@" with a =
// "@b@" and then b = "x" gives "x", but with b first it stays "@b@".
std::string fill(std::string text, Fields const& values) {
  for (auto const& [name, value] : values) {
    std::string const wanted = "@" + std::string(name) + "@";
    for (std::size_t at = 0; (at = text.find(wanted, at)) != std::string::npos;) {
      text.replace(at, wanted.size(), value);
      // Steps over the inserted text, so a value that contains its own placeholder cannot loop for
      // ever.
      at += value.size();
    }
  }
  return text;
}

std::string cppType(std::string const& type) {
  static std::map<std::string, std::string> const builtin = {
      {"Bool", "bool"},         {"U8", "std::uint8_t"}, {"U16", "std::uint16_t"},
      {"U32", "std::uint32_t"}, {"Double", "double"},   {"String", "Mox::String8"},
      {"Name", "Mox::Name"},
  };
  // A name that is not built in is taken to be valid C++ already and passes unchanged.
  auto const found = builtin.find(type);
  return found == builtin.end() ? type : found->second;
}

Library::Library(std::string name, std::vector<File> files)
    : name_(std::move(name)), files_(std::move(files)) {}

// For a library called stp this gives STP_API.
std::string Library::api() const {
  std::string macro;
  // toupper is undefined for negative values, which a plain char can have, hence the cast to
  // unsigned char.
  for (char c : name_) macro += static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
  return macro + "_API";
}

// A bare name matches only in files with the namespace of `file`; a qualified one matches in any
// file. The result is null for built-in types, for enumerations, which lie in a list of their own,
// and for types that no model file of the library declares. The pointer leads into files_ and
// lives no longer than the library.
Type const* Library::find(File const& file, std::string const& name) const {
  for (File const& other : files_) {
    for (Type const& type : other.types) {
      std::string const qualified = other.nameSpace + "::" + type.name;
      if (name == qualified || (type.name == name && other.nameSpace == file.nameSpace)) {
        return &type;
      }
    }
  }
  return nullptr;
}

// Each class level spans 128 numbers, so those of a derived type never meet its base's. An entity
// without a base starts at 2 + 2 * 128 = 258, and one derived from it at 386. A base that is not
// found counts as a first level starting at 2, which puts the derived type at 130.
int Library::firstId(File const& file, Type const& type) const {
  if (type.kind == "entity" && type.base.empty()) return 258;  // two levels above it are Mox's
  if (type.base.empty()) return type.kind == "layout" ? 130 : 2;
  Type const* const base = find(file, type.base);
  return (base ? firstId(file, *base) : 2) + 128;
}

// A type that the library does not know is taken to be comparable.
bool Library::compares(File const& file, std::string const& name) const {
  Type const* const type = find(file, name);
  return !type || !Options(type->options).take("no comparison");
}

// The bytes of a value that fits a register, else a large number.
int Library::smallSize(File const& file, std::string const& name) const {
  static std::map<std::string, int> const sizes = {
      {"Bool", 1},   {"U8", 1},           {"U16", 2},           {"U32", 4},
      {"Double", 8}, {"Movra::NetU8", 1}, {"Movra::NetU16", 2}, {"Movra::NetU32", 4}};
  if (auto const found = sizes.find(name); found != sizes.end()) return found->second;
  Type const* const type = find(file, name);
  // 100 stands for "too large": with a text or an unknown type inside, the sum exceeds the limit
  // in parameter.
  if (!type) return 100;
  // The sum leaves out padding. A U16 and a U8 make 3 and still go by value, while a U32 and a U8
  // make 5 and go by reference.
  int size = type->base.empty() ? 0 : smallSize(file, type->base);
  for (Attribute const& attribute : type->attributes) {
    Options options = attribute.options;
    // These attributes add nothing to the sum. The options are taken from a copy, so the model
    // keeps them.
    if (options.take("constant") || options.takeArguments("bit") || options.takeArguments("bits") ||
        options.takeArguments("hash of") || !attribute.key.empty()) {
      continue;
    }
    // A `series` of zero marks a single value, so it counts once.
    size += smallSize(file, attribute.type) * (attribute.series ? attribute.series : 1);
  }
  return size;
}

std::string Library::parameter(File const& file, std::string const& type) const {
  // Enumerations need a search of their own, because find does not see them and smallSize would
  // give 100. Nested ones are matched by their bare name.
  bool isEnum = false;
  for (File const& other : files_) {
    for (Enum const& e : other.enums) isEnum |= e.name == type;
    for (Type const& t : other.types) {
      for (Enum const& e : t.enums) isEnum |= e.name == type;
    }
  }
  // Double is named apart because its 8 bytes would otherwise make it a reference.
  bool const byValue = isEnum || type == "Double" || smallSize(file, type) <= 4;
  return cppType(type) + (byValue ? "" : " const&");
}

// The placeholders that the templates for attributes share. The setter of `speed` is speedIs, and
// an attribute without an initial value leaves the braces in the template empty.
Fields fieldsOf(Library const& library, File const& file, Type const& type,
                Attribute const& attribute) {
  return {{"type", cppType(attribute.type)},
          {"parameter", library.parameter(file, attribute.type)},
          {"class", type.name},
          {"name", attribute.name},
          {"initial", attribute.initial},
          {"set", attribute.name + "Is"}};
}

Code writeFile(Library const& library, File const& file) {
  std::string const warning =
      fill("// Written by the model compiler from @path@.model.\n", {{"path", file.path}});
  Code code;
  code.header = warning + "#pragma once\n\n#include \"Mox/entity/EntityIf.h\"\n";
  bool const hasLayouts = std::any_of(file.types.begin(), file.types.end(),
                                      [](Type const& type) { return type.kind == "layout"; });
  if (hasLayouts) code.header += "#include \"Mox/type/Layout.h\"\n";
  for (std::string const& header : file.includes) code.header += "#include \"" + header + "\"\n";
  // For the path stp/Port this includes stp/Export.h, next to the generated header.
  code.header += "#include \"" + file.path.substr(0, file.path.rfind('/')) + "/Export.h\"\n";
  code.header += fill(R"(
namespace @ns@ {

using Mox::sequenceToValue;
using Mox::strepToValue;
using Mox::stringValue;
using Mox::valueToStrep;
using Mox::operator<<;
)",
                      {{"ns", file.nameSpace}});
  code.source =
      warning + "#include \"" + file.path + ".h\"\n\n#include \"Mox/entity/internal/Rows.h\"\n" +
      "#include \"Mox/type/Introspection.h\"\n" + "\nnamespace " + file.nameSpace + " {\n";

  std::string tables;
  auto const list = [&](std::string const& table) { tables += "    &" + table + ",\n"; };
  // `order` mixes enumerations and types as the model declares them, and `index` counts within the
  // list that isEnum selects. Going through the two lists separately could put a type ahead of an
  // enumeration it uses.
  for (File::Item const& item : file.order) {
    if (item.isEnum) {
      Enum const& enumeration = file.enums[item.index];
      writeEnum(library, file, enumeration, code);
      list(enumeration.name + "__table");
      continue;
    }
    Type const& type = file.types[item.index];
    if (type.kind == "entity") {
      writeEntity(library, file, type, code);
    } else if (type.kind == "layout") {
      writeLayout(library, file, type, code);
    } else {
      writeValue(library, file, type, code);
    }
    list(type.name + "::moxTable");
    // The name must match the id that nestedEnum builds: scope, underscore, name.
    for (Enum const& nested : type.enums) list(type.name + "_" + nested.name + "__table");
  }
  code.header += "\n}  // namespace " + file.nameSpace + "\n";
  // The list of types can stay in an unnamed namespace, but the model constant is declared extern
  // first, since const alone would keep it from the registration source.
  code.source += fill(R"(
namespace {

constinit Mox::TypeTable const* const types[] = {
@tables@};

}  // namespace

extern constinit Mox::ModelFile const @stem@_model;
constinit Mox::ModelFile const @stem@_model = {"@ns@", types};

}  // namespace @ns@
)",
                      {{"tables", tables}, {"stem", file.stem()}, {"ns", file.nameSpace}});
  return code;
}

std::string writeRegistration(Library const& library) {
  std::string declarations;
  std::string files;
  std::string names;
  for (File const& file : library.files()) {
    declarations += fill("namespace @ns@ {\nextern Mox::ModelFile const @stem@_model;\n}\n",
                         {{"ns", file.nameSpace}, {"stem", file.stem()}});
    // The position in this list is the start-up order, so it follows the order of the library's
    // files.
    files += fill("    &@ns@::@stem@_model,\n", {{"ns", file.nameSpace}, {"stem", file.stem()}});
    // Readers of the manifest expect each file's names last one first, nested ones behind them.
    std::string nested;
    auto const line = [&](std::string const& name) {
      return "    \".asciz \\\"" + file.nameSpace + "::" + name + "\\\"\\n\"\n";
    };
    // `nested` starts afresh for each file and is added after its other names. Type A with A::E,
    // then enumeration C, then type B give B, C, A, A::E.
    for (auto item = file.order.rbegin(); item != file.order.rend(); ++item) {
      if (item->isEnum) {
        names += line(file.enums[item->index].name);
        continue;
      }
      Type const& type = file.types[item->index];
      names += line(type.name);
      for (Enum const& e : type.enums) nested += line(type.name + "::" + e.name);
    }
    names += nested;
  }
  return fill(R"(// Written by the model compiler: how lib@library@ registers its types.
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
              {{"library", library.name()},
               {"declarations", declarations},
               {"files", files},
               {"names", names}});
}

}  // namespace modelc
