#pragma once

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

/// What follows a declaration after a comma: "within 1 .. 10", "fixed", "bits 4 .. 7".
class Options {
 public:
  Place place;

  void add(std::vector<std::string> words) { left_.push_back(std::move(words)); }

  /// Takes the option that consists of these words.
  bool take(std::string const& words);
  /// Takes the option that begins with these words; returns the words behind them.
  std::optional<std::vector<std::string>> takeArguments(std::string const& words);
  /// The same for an option with two ends, "within 1 .. 10"; one end alone stands for both.
  std::optional<std::pair<std::string, std::string>> takeRange(std::string const& words);
  /// Raises unless every option has been taken.
  void finish(std::string const& of) const;

 private:
  std::vector<std::vector<std::string>> left_;
};

struct Attribute {
  Place place;
  std::string type;  // as written
  std::string name;
  int series = 0;   // "x0 .. x15" is one attribute `x` of 16 values
  std::string key;  // of "x[Key]"
  std::string initial;
  Options options;
};

struct Enumerator {
  std::string name;
  long number;
};

struct Enum {
  Place place;
  std::string doc;  // the comment right in front of it, which its class gets too
  std::string name;
  std::vector<Enumerator> enumerators;
};

struct Type {
  Place place;
  std::string doc;
  std::string kind;  // value, layout, entity
  std::string name;
  std::string base;
  Options options;
  std::vector<Enum> enums;
  std::vector<Attribute> attributes;
};

/// One model file. `order` tells how types and enumerations follow each other.
struct File {
  struct Item {
    bool isEnum;
    std::size_t index;
  };

  std::string path;  // without ".model"
  std::string nameSpace;
  std::vector<std::string> includes;
  std::vector<Enum> enums;
  std::vector<Type> types;
  std::vector<Item> order;

  std::string stem() const { return path.substr(path.rfind('/') + 1); }
};

File parse(std::string const& path, std::string const& text);

}  // namespace modelc
