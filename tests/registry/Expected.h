#pragma once

// Reads types.txt beside this file, whose head explains it.

#include <algorithm>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <vector>

namespace expected {

using Lines = std::vector<std::string>;

struct Attribute {
  std::string name;
  std::string call;  // by which its own type publishes it
  std::string text;  // "NUMBER NAME WORD0 WORD1 INTROSPECTION-FLAGS TYPE..."
  bool isRefused;    // by a read-only replica
};

struct Type {
  std::string file;
  std::string kind;
  std::string name;
  std::string base;
  std::string text;  // its whole line
  std::vector<Attribute> attributes;
};

inline std::string word(std::istream& line) {
  std::string result;
  line >> result;
  return result;
}

inline std::string rest(std::istream& line) {
  std::string result;
  std::getline(line >> std::ws, result);
  return result;
}

/// Calls `visit(first word, the rest)` for each line that is no comment.
template <class Visit>
void read(Visit const& visit) {
  std::ifstream file(REGISTRY_FOLDER "/types.txt");
  if (!file) throw std::runtime_error("cannot read types.txt");
  for (std::string text; std::getline(file, text);) {
    std::istringstream line(text);
    std::string const first = word(line);
    if (!first.empty() && first[0] != '#') visit(first, line);
  }
}

inline std::vector<Type> types() {
  std::vector<Type> types;
  std::map<std::string, std::pair<std::string, std::string>> kinds;
  std::string file;
  read([&](std::string const& first, std::istringstream& line) {
    if (first == "manifest") return;
    if (first == "kind") {
      auto& kind = kinds[word(line)];
      kind = {word(line), rest(line)};
    } else if (first == "file") {
      file = word(line);
    } else if (std::isalpha(first[0])) {
      types.push_back(
          {file, first, word(line), word(line) == ":" ? word(line) : "", line.str(), {}});
    } else {
      std::string const number = first == "*" ? word(line) : first;
      std::string const name = word(line);
      std::string const kind = word(line);
      if (!kinds.contains(kind)) throw std::runtime_error("types.txt has no kind '" + kind + "'");
      auto const& [call, flags] = kinds[kind];
      types.back().attributes.push_back(
          {name, call, number + " " + name + " " + flags + " " + rest(line), first == "*"});
    }
  });
  return types;
}

inline std::size_t manifestSize() {
  std::size_t size = 0;
  read([&](std::string const& first, std::istringstream& line) {
    if (first == "manifest") line >> size;
  });
  return size;
}

inline std::string scopeOf(std::string const& name) { return name.substr(0, name.rfind("::")); }

/// The name nodes of each file in their order: the enumerations of classes, the types of inner
/// namespaces, the rest.
inline std::vector<Lines> nameNodes() {
  std::vector<Type> const all = types();
  std::vector<Lines> files;
  for (std::size_t i = 0; i < all.size(); ++i) {
    if (i == 0 || all[i].file != all[i - 1].file) files.emplace_back();
    files.back().push_back(all[i].name);
  }
  for (Lines& names : files) {
    std::ranges::stable_sort(names, {}, [&](std::string const& name) {
      if (std::ranges::count(all, scopeOf(name), &Type::name)) return 0;
      return scopeOf(name) == "Stp" ? 2 : 1;
    });
  }
  return files;
}

}  // namespace expected
