#pragma once

// The writers turn the checked model into C++. They look nothing up and refuse nothing.

#include "modelc/Model.h"

namespace modelc {

/// The two halves of the C++ that a model file becomes.
struct Code {
  std::string header;
  std::string source;
};

/// How a library marks what it offers to its users.
struct Export {
  std::string macro;
  std::string header;  // that defines it; empty for the framework's own
};

Code writeFile(File const& file, Export const& api);
/// The list by which the library registers its types, and its manifest of their names.
std::string writeRegistration(std::string const& name, Library const& library);

// One type at namespace level. The code has "@api@" for the library's export macro.

void writeEnum(Type const& type, Code& code);
void writeValue(Type const& type, Code& code);
void writeLayout(Type const& type, Code& code);
void writeEntity(Type const& type, Code& code);

// What the writers share.

using Fields = std::vector<std::pair<char const*, std::string>>;

/// Puts values in place of the names between @ signs: "int @name@;". It goes through `values` in
/// order, so a value may hold the names of later ones. Names without a value stay.
std::string fill(std::string text, Fields const& values);
/// The same lines, two blanks further in.
std::string indented(std::string const& text);
/// The text and an empty line behind it, or nothing.
std::string paragraph(std::string const& text);

/// What the texts of one attribute have in common: class, name, set, id, type, typeName, parameter,
/// result, initial and doc.
Fields fieldsOf(Type const& type, Attribute const& attribute);
/// The statement that raises the range error if `value` is beyond the attribute's limits, and
/// `onlyIf` holds; empty if it has none.
std::string limitCheck(Type const& type, Attribute const& attribute, std::string const& value,
                       std::string const& onlyIf = "");
/// That statement in a setter, which takes the value that is held already whatever its limits.
std::string setterCheck(Type const& type, Attribute const& attribute);
/// "MARK(Mox::ROW)" if `is`, else the row as it stands.
std::string markedIf(bool is, std::string const& mark, std::string const& row);

/// The parts of a class that every kind of type has, attribute by attribute.
struct ClassParts {
  std::string constants;
  std::string operations;
  std::string fields;
  std::string rows;

  void addConstant(Fields const& names);
  /// Declares the getter and, unless it is read only, the setter that are written by hand.
  void addComputed(Attribute const& attribute, Fields const& names);
  /// The row of a view, whose getter and setter the class has.
  void addViewRow(Fields const& names);
  /// "memberRow<...>(...)", with `names` put in.
  void addRow(std::string const& row, Fields const& names);
};

/// Writes a class with its nested enumerations, its constants, its table and its type object.
/// `text` is its definition, with "@common@" for all that and "@private@" for its private part.
/// `baseTable` is the class whose table is its base, if any; `tableEnd` has the lines of its table
/// that only an entity has.
void writeClass(Type const& type, ClassParts const& parts, std::string const& text,
                std::string const& baseTable, std::string const& tableEnd, Code& code);

/// What a nested enumeration puts in front of its class, into it and behind it.
struct NestedEnums {
  std::string before;
  std::string inside;
  std::string behind;
  std::string source;
};
NestedEnums nestedEnums(Type const& type);
/// The name of a type's table within its namespace.
std::string tableName(Type const& type);

}  // namespace modelc
