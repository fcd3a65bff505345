#pragma once

#include <string>
#include <utility>
#include <vector>

#include "modelc/Model.h"

namespace modelc {

using Fields = std::vector<std::pair<char const*, std::string>>;

/// Puts values in place of the names between @ signs: "int @name@;".
std::string fill(std::string text, Fields const& values);

/// The two halves of the C++ that a model file becomes.
struct Code {
  std::string header;
  std::string source;
};

/// All model files of one library, and what they say of each other's types.
class Library {
 public:
  Library(std::string name, std::vector<File> files);

  std::string const& name() const { return name_; }
  /// The macro that exports the library's symbols.
  std::string api() const;
  std::vector<File> const& files() const { return files_; }

  /// The type of that name in `file`'s namespace, or null for one of another library.
  Type const* find(File const& file, std::string const& name) const;

  /// The number of a type's first attribute; each class level below the root has 128.
  int firstId(File const& file, Type const& type) const;
  /// Whether the type has comparison operators.
  bool compares(File const& file, std::string const& type) const;
  /// How a value of the type is handed to a function.
  std::string parameter(File const& file, std::string const& type) const;

 private:
  int smallSize(File const& file, std::string const& type) const;

  std::string name_;
  std::vector<File> files_;
};

/// Raises where a model names something that is not there, or twice.
void check(Library const& library);

/// The C++ name of a type that a model file names.
std::string cppType(std::string const& type);

/// What the texts of one attribute have in common: type, parameter, class, name, initial, set.
Fields fieldsOf(Library const& library, File const& file, Type const& type,
                Attribute const& attribute);

Code writeFile(Library const& library, File const& file);
/// An enumeration at namespace level.
void writeEnum(Library const& library, File const& file, Enum const& enumeration, Code& code);

/// An enumeration nested in a class: what stands in front of the class, in it (public) and behind
/// it; `source` is part of the file's source.
struct NestedEnum {
  std::string before;
  std::string inside;
  std::string behind;
  std::string source;
};
NestedEnum nestedEnum(Library const& library, File const& file, std::string const& scope,
                      Enum const& enumeration);

void writeValue(Library const& library, File const& file, Type const& type, Code& code);
void writeLayout(Library const& library, File const& file, Type const& type, Code& code);
void writeEntity(Library const& library, File const& file, Type const& type, Code& code);

/// The definitions that each value and layout has: its rows, its table (`base` is that of a C++
/// type, or empty) and the accessor of its type object.
std::string writeTable(File const& file, Type const& type, std::string const& base,
                       std::string const& rows);

/// The list by which the library registers its types, and its manifest of their names.
std::string writeRegistration(Library const& library);

}  // namespace modelc
