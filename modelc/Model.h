#pragma once

// The checked model: every name resolved, every option read, every attribute numbered. The writers
// only read it, and whatever it can hold they can write.

#include <deque>

#include "modelc/read/Syntax.h"

namespace modelc {

struct Type;

/// Each class level has this many attribute numbers.
constexpr int idsPerLevel = 128;

/// A type as one class names it.
struct Use {
  Type const* type = nullptr;
  std::string cpp;         // means that type within the class
  bool isPointer = false;  // `cpp` is a counted pointer to an entity of the type
  bool isConst = false;    // and that entity is const

  explicit operator bool() const { return type != nullptr; }
  Type const* operator->() const { return type; }

  /// A counted pointer to it.
  Use pointer(bool toConst) const;
  /// How a function takes it: by value what fits a register of the 32-bit product, as a text does,
  /// and all else by reference. Overrides depend on it, so it is the same in every build.
  std::string parameter() const;
  /// How a getter returns it.
  std::string result() const;
};

/// A default, a constant's value or a limit.
struct Literal {
  std::string cpp;               // between braces it initialises the type; empty: its default value
  std::optional<double> number;  // if the compiler can tell
};

struct Limit {
  Literal value;
  std::string text;  // how the range error names it
};

struct Limits {
  Limit low;
  Limit high;
};

/// An argument of an entity's constructor, behind the name, or of an action.
struct Argument {
  std::string name;
  Use type;
};

struct Attribute {
  enum class Kind {
    constant,
    member,    // stored: a value's member, a layout's field, an entity's setting
    computed,  // its body is written by hand
    // Of values:
    series,
    bits,
    hash,
    byte,
    // Of layouts:
    view,
    // Of entities:
    argument,
    action,
    values,
    references,
    owned,
  };

  Kind kind = Kind::member;
  std::string name;
  std::string doc;
  int id = 0;     // of a series, that of its first value
  int count = 1;  // the values of a series, each with a number
  Use type;       // of an action, that of its result, or none
  Use key;
  Literal initial;
  std::optional<Options::Range> within;  // the limits as they are written
  std::optional<Limits> limits;
  bool readOnly = false;  // a fixed member, or computed without a setter

  // Of values and layouts:
  int offset = 0;  // of a layout's field
  int lowBit = 0;
  int highBit = 0;
  std::string source;  // the attribute that a hash, a byte or a view is taken from
  std::string part;    // what a view shows of it

  // Of settings:
  bool counter = false;
  bool local = false;
  bool unsent = false;
  bool unreported = false;
  bool notVirtual = false;  // in spite of its type's virtual setters
  bool aliased = false;     // its class has the name of its type too

  // Of collections:
  bool single = false;      // of at most one, without a key
  bool valid = false;       // a single child whose find-or-create raises if a reactor removes it
  std::string keyArgument;  // of an owned one's members, which is its key; empty where the name is

  // Of actions:
  bool isVirtual = false;
  bool isOverride = false;  // it has the number of the action that it overrides
  std::vector<Argument> parameters;

  /// Its name as it stands in `newPort` and `onPort`.
  std::string capitalName() const;
  /// Whether it takes room in a value or a layout.
  bool isStored() const { return kind == Kind::member || kind == Kind::series; }
};

/// The place of a value in memory, in a build for 64 bits.
struct Extent {
  int size = 0;
  int alignment = 1;
};

struct Type {
  enum class Kind {
    boolean,
    number,
    real,
    text,
    enumeration,
    value,
    layout,
    entity,
    unknown,  // written by hand, and taken for whatever its use needs
  };
  enum class Comparison { none, equality, order };

  Kind kind = Kind::unknown;
  std::string name;
  std::string nameSpace;
  Type const* outer = nullptr;  // of a nested enumeration
  std::string doc;
  std::string cpp;     // of a built-in type
  std::string header;  // that the compiler writes for it; empty for a type written by hand
  int size = 0;        // in bytes in the 32-bit product, without padding; at least, unless `sized`
  bool sized = true;
  bool isPointer = false;  // in memory: a text, or a class written by hand that holds one

  Use base;         // every entity of a model has one
  int firstId = 2;  // of its own attributes
  std::vector<Enumerator> enumerators;
  std::vector<Type const*> enums;
  std::vector<Attribute> attributes;

  // Of values:
  Comparison comparison = Comparison::order;
  bool defaultOnly = false;
  bool checkedOnReceipt = false;  // its constructors and setters do not look at its limits
  // Of layouts:
  bool printed = false;
  // Of entities:
  bool virtualSetters = false;
  bool root = false;
  bool maker = false;
  bool nameless = false;
  std::vector<Argument> arguments;  // those of the bases first
  std::string key;  // what its `fwkKey` reads: "name" or an argument; empty if it is no member

  bool builtIn() const { return !cpp.empty(); }
  /// No model file declares it; so it is with the built-in types too.
  bool byHand() const { return header.empty(); }
  /// The name within its namespace: "RstpBpduFlags::PortRole".
  std::string scopeName() const { return outer ? outer->name + "::" + name : name; }
  std::string fullName() const { return (nameSpace.empty() ? "" : nameSpace + "::") + scopeName(); }
  /// The attribute of that name, inherited ones included, or null.
  Attribute const* find(std::string const& attribute) const;
  /// Of a class that is written by hand, only the assertions in the generated code can tell.
  Extent extent() const;
  /// The one member from which a value is constructed, or null.
  Attribute const* onlyMember() const;
};

struct File {
  std::string path;       // without ".model"
  std::string nameSpace;  // the first one, which holds the others
  std::vector<std::string> includes;
  std::vector<Type const*> types;            // in order of declaration, without the nested ones
  std::vector<Type const*> namedEarly = {};  // the entities that a type further up names

  std::string stem() const { return stemOf(path); }
};

/// The model files of one library, in start-up order.
struct Library {
  std::vector<File> files;
  std::deque<Type> types;  // all that the files point to, those of other libraries too
};

/// Checks a library's `own` files, which may name the types of the `used` ones. Raises a ModelError
/// at the first fault.
Library check(std::vector<syntax::File> const& used, std::vector<syntax::File> const& own);

}  // namespace modelc
