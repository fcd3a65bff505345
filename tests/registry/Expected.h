#pragma once

// Reads types.txt and manifest.txt beside this file, whose heads explain them.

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

struct Manifest {
  std::size_t size = 0;
  std::vector<Lines> blocks;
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
void read(char const* name, Visit const& visit) {
  std::ifstream file(std::string(REGISTRY_FOLDER "/") + name);
  if (!file) throw std::runtime_error(std::string("cannot read ") + name);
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
  read("types.txt", [&](std::string const& first, std::istringstream& line) {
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
      auto const& [call, flags] = kinds.at(word(line));
      types.back().attributes.push_back(
          {name, call, number + " " + name + " " + flags + " " + rest(line), first == "*"});
    }
  });
  return types;
}

inline Manifest manifest() {
  Manifest manifest;
  read("manifest.txt", [&](std::string const& first, std::istringstream& line) {
    if (first == "size") {
      line >> manifest.size;
    } else if (first == "file") {
      manifest.blocks.emplace_back();
    } else {
      manifest.blocks.back().push_back(first);
    }
  });
  return manifest;
}

}  // namespace expected
