#include <algorithm>
#include <cctype>
#include <sstream>
#include <utility>

#include "modelc/Model.h"

namespace modelc {

namespace {

bool isWordChar(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

std::vector<std::string> wordsOf(std::string const& text) {
  std::istringstream in(text);
  std::vector<std::string> words;
  for (std::string word; in >> word;) words.push_back(word);
  return words;
}

// The words of one line: names with their scope, numbers, and signs.
class Line {
 public:
  Line(Place place, std::string const& text) : place_(std::move(place)) {
    for (std::size_t i = 0; i < text.size() && text[i] != '#';) {
      std::size_t end = i + 1;
      if (std::isspace(static_cast<unsigned char>(text[i]))) {
        i = end;
        continue;
      }
      if (isWordChar(text[i]) || (text[i] == '-' && end < text.size() && isWordChar(text[end]))) {
        while (end < text.size()) {
          if (isWordChar(text[end])) {
            ++end;
          } else if (text.compare(end, 2, "::") == 0) {
            end += 2;
          } else {
            break;
          }
        }
        // A decimal fraction; ".." is a sign of its own.
        if (end + 1 < text.size() && text[end] == '.' && isWordChar(text[end + 1])) {
          for (++end; end < text.size() && isWordChar(text[end]);) ++end;
        }
      } else if (text.compare(i, 2, "..") == 0) {
        end = i + 2;
      }
      words_.push_back(text.substr(i, end - i));
      i = end;
    }
  }

  Place const& place() const { return place_; }
  bool atEnd() const { return next_ == words_.size(); }
  std::string const& peek() const {
    static std::string const none;
    return atEnd() ? none : words_[next_];
  }
  bool take(std::string const& word) {
    if (peek() != word) return false;
    ++next_;
    return true;
  }
  void need(std::string const& word) {
    if (!take(word)) expected("'" + word + "'");
  }
  std::string word(std::string const& what) {
    if (!isWordChar(peek()[0]) && peek()[0] != '-') expected(what);
    return words_[next_++];
  }
  void needEnd() const {
    if (!atEnd()) expected("the end of the line");
  }
  [[noreturn]] void expected(std::string const& what) const {
    throw ModelError(place_, "expected " + what + (atEnd() ? "" : " before '" + peek() + "'"));
  }

  Options options() {
    Options options;
    options.place = place_;
    while (take(",")) {
      std::vector<std::string> words;
      while (!atEnd() && peek() != ",") words.push_back(words_[next_++]);
      if (words.empty()) expected("an option");
      options.add(std::move(words));
    }
    needEnd();
    return options;
  }

 private:
  Place place_;
  std::vector<std::string> words_;
  std::size_t next_ = 0;
};

long numberOf(Line const& line, std::string const& word) {
  try {
    std::size_t used = 0;
    long const number = std::stol(word, &used, 0);
    if (used == word.size()) return number;
  } catch (std::logic_error const&) {
  }
  throw ModelError(line.place(), "expected a number instead of '" + word + "'");
}

// "PortState: discarding, learning, forwarding", each one more than the one before unless told.
Enum parseEnum(Line& line) {
  Enum result;
  result.place = line.place();
  result.name = line.word("the enumeration's name");
  line.need(":");
  long next = 0;
  do {
    std::string const name = line.word("an enumerator's name");
    if (line.take("=")) next = numberOf(line, line.word("a number"));
    result.enumerators.push_back({name, next++});
  } while (line.take(","));
  line.needEnd();
  return result;
}

// "U32 portHelloTime = 2, within 1 .. 10", "U8 byte0 .. byte15", "PortMode portMode[String]".
Attribute parseAttribute(Line& line) {
  Attribute result;
  result.place = line.place();
  result.type = line.word("an attribute's type");
  result.name = line.word("an attribute's name");
  if (line.take("..")) {
    std::string const last = line.word("the last name of the series");
    std::string const stem = result.name.substr(0, result.name.size() - 1);
    if (result.name != stem + "0" || last.compare(0, stem.size(), stem) != 0) {
      line.expected("a series from " + stem + "0");
    }
    result.series = static_cast<int>(numberOf(line, last.substr(stem.size()))) + 1;
    result.name = stem;
  }
  if (line.take("[")) {
    result.key = line.word("the type of the keys");
    line.need("]");
  }
  if (line.take("=")) result.initial = line.word("the value");
  result.options = line.options();
  return result;
}

}  // namespace

bool Options::take(std::string const& words) {
  std::vector<std::string> const wanted = wordsOf(words);
  for (auto option = left_.begin(); option != left_.end(); ++option) {
    if (*option == wanted) {
      left_.erase(option);
      return true;
    }
  }
  return false;
}

std::optional<std::vector<std::string>> Options::takeArguments(std::string const& words) {
  std::vector<std::string> const wanted = wordsOf(words);
  for (auto option = left_.begin(); option != left_.end(); ++option) {
    if (option->size() > wanted.size() &&
        std::equal(wanted.begin(), wanted.end(), option->begin())) {
      std::vector<std::string> rest(option->begin() + static_cast<long>(wanted.size()),
                                    option->end());
      left_.erase(option);
      return rest;
    }
  }
  return std::nullopt;
}

std::optional<std::pair<std::string, std::string>> Options::takeRange(std::string const& words) {
  auto const range = takeArguments(words);
  if (!range) return std::nullopt;
  if (range->size() == 1) return std::pair(range->front(), range->front());
  if (range->size() != 3 || (*range)[1] != "..") {
    throw ModelError(place, "expected '" + words + " LOW .. HIGH'");
  }
  return std::pair(range->front(), range->back());
}

void Options::finish(std::string const& of) const {
  if (left_.empty()) return;
  std::string words;
  for (std::string const& word : left_.front()) words += (words.empty() ? "" : " ") + word;
  throw ModelError(place, of + " has no option '" + words + "'");
}

File parse(std::string const& path, std::string const& text) {
  File file;
  file.path = path.substr(0, path.rfind(".model"));
  std::istringstream in(text);
  int number = 0;
  std::string comment;
  for (std::string source; std::getline(in, source);) {
    Place const place{path, ++number};
    if (source.starts_with("#")) {
      comment += "///" + source.substr(1) + "\n";
      continue;
    }
    std::string const doc = std::exchange(comment, "");
    // A declaration goes on behind a comma at the end of its line.
    for (std::string more; !source.empty() && source.back() == ',' && std::getline(in, more);) {
      source += more;
      ++number;
    }
    Line line(place, source);
    if (line.atEnd()) continue;
    bool const indented = std::isspace(static_cast<unsigned char>(source[0]));
    if (indented) {
      if (file.order.empty() || file.order.back().isEnum) line.expected("a type to belong to");
      Type& type = file.types.back();
      if (line.take("enum")) {
        type.enums.push_back(parseEnum(line));
      } else {
        type.attributes.push_back(parseAttribute(line));
      }
    } else if (line.take("namespace")) {
      file.nameSpace = line.word("the namespace");
      line.needEnd();
    } else if (line.take("include")) {
      std::string header;
      while (!line.atEnd()) {
        header += line.peek();
        line.take(line.peek());
      }
      file.includes.push_back(header);
    } else if (line.take("enum")) {
      file.order.push_back({true, file.enums.size()});
      file.enums.push_back(parseEnum(line));
      file.enums.back().doc = doc;
    } else {
      Type type;
      type.place = place;
      type.doc = doc;
      type.kind = line.word("a declaration");
      if (type.kind != "value" && type.kind != "layout" && type.kind != "entity") {
        throw ModelError(place, "expected namespace, include, enum, value, layout or entity");
      }
      type.name = line.word("the type's name");
      if (line.take(":")) type.base = line.word("the type's base");
      type.options = line.options();
      file.order.push_back({false, file.types.size()});
      file.types.push_back(std::move(type));
    }
  }
  if (file.nameSpace.empty()) throw ModelError({path, number}, "expected a namespace");
  return file;
}

}  // namespace modelc
