#pragma once

// A model file as it is written. Nothing here knows what a name means.

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace modelc {

/// Where a model file says something, for messages.
struct Place {
  std::string file;
  int line = 0;
};

/// A fault in a model file: "Stp/StpTypes.model:12: expected an attribute's name".
class ModelError : public std::runtime_error {
 public:
  ModelError(Place const& place, std::string const& what)
      : std::runtime_error(place.file + ":" + std::to_string(place.line) + ": " + what) {}
};

/// Raises "expected WHAT instead of 'FOUND'".
[[noreturn]] void expected(Place const& place, std::string const& what, std::string const& found);

/// Raises "expected another name than 'NAME', which is taken", or "inherited".
[[noreturn]] void nameIsTaken(Place const& place, std::string const& name,
                              bool isInherited = false);

/// "StpTypes" of "Stp/StpTypes".
std::string stemOf(std::string const& path);
/// What stands between the blanks of a text.
std::vector<std::string> wordsOf(std::string const& text);
/// The whole number that a word stands for, decimal or hexadecimal. Raises for one with a leading
/// zero, which C++ would take for an octal one.
std::optional<std::int64_t> wholeNumber(Place const& place, std::string const& word);

/// What follows a declaration after a comma: "within 1 .. 10", "fixed", "bits 4 .. 7".
class Options {
 public:
  using Range = std::pair<std::string, std::string>;

  Place place;

  void add(std::vector<std::string> words) { left_.push_back(std::move(words)); }

  bool has(std::string const& words) const;
  /// Takes the option that consists of these words.
  bool take(std::string const& words);
  /// Takes the option that consists of these words and one more; returns that one.
  std::optional<std::string> takeWord(std::string const& words);
  /// The same for an option with two ends, "within 1 .. 10"; one end alone stands for both.
  std::optional<Range> takeRange(std::string const& words);
  /// Raises unless every option has been taken.
  void finish(std::string const& of) const;

 private:
  std::optional<std::vector<std::string>> takeArguments(std::string const& words);

  std::vector<std::vector<std::string>> left_;
};

struct Enumerator {
  std::string name;
  std::int32_t number;
};

namespace syntax {

/// Of an action.
struct Parameter {
  bool isConst;
  std::string type;
  std::string name;
};

/// Stands for an @ in a comment, which would begin a name that the writers replace.
constexpr char atSign = '\a';

struct Attribute {
  Place place;
  std::string doc;  // the comment right above it, as lines of a C++ comment
  bool isConst = false;
  std::string type;
  std::string name;
  std::optional<std::vector<Parameter>> parameters;  // of an action
  int series = 0;   // "x0 .. x15" is one attribute `x` of 16 values
  std::string key;  // of "x[Key]"
  std::string initial;
  Options options;
};

struct Type {
  Place place;
  std::string doc;
  std::string keyword;  // enum, value, layout, entity
  std::string nameSpace;
  std::string name;
  std::string base;
  Options options;
  std::vector<Enumerator> enumerators;
  std::vector<Type> enums;  // the nested ones
  std::vector<Attribute> attributes;
};

struct File {
  std::string path;       // without ".model"
  std::string nameSpace;  // the first one, which holds the others
  std::vector<std::string> includes;
  std::vector<Type> types;
};

File parse(std::string const& path, std::string const& text);

}  // namespace syntax
}  // namespace modelc
