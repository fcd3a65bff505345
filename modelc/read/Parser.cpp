/*
 * Reads the text of a model file into a syntax::File, one declaration at a time. `parse` collects
 * comments, joins lines that end in a comma and has `Line` cut the result into words; whether the
 * first character is indented then decides between an outer declaration and one inside the open
 * type. The parsing functions use up words from left to right, so their calls must keep the order
 * of the syntax. `FileParser` holds what lasts from line to line: the namespace and the open type.
 * Errors within a declaration carry the place of its first line.
 */
#include <algorithm>
#include <cctype>
#include <limits>
#include <sstream>
#include <utility>

#include "modelc/read/Names.h"

namespace modelc {

namespace {

std::string withoutComment(std::string text) {
  text = text.substr(0, text.find('#'));
  // A line of blanks gives npos, and npos + 1 is 0, so the result is empty. The trimming also lets
  // `parse` see a comma that stood before a comment.
  return text.substr(0, text.find_last_not_of(" \t\r") + 1);
}

// The end of the word that begins at `start`: a name with its scope, a number, or a sign.
std::size_t wordEnd(std::string const& text, std::size_t start) {
  auto const isWordAt = [&](std::size_t at) { return at < text.size() && isWordChar(text[at]); };
  // `at` may be the end of the text, where no sign is found, but not beyond it, where substr
  // throws.
  auto const has = [&](std::size_t at, std::string_view sign) {
    return std::string_view(text).substr(at).starts_with(sign);
  };
  // In "1..10" the number stops at the first dot because no word character follows it, so the
  // words are "1", ".." and "10".
  if (has(start, "..")) return start + 2;
  std::size_t end = start + 1;
  // A minus belongs to the word only if a word character follows directly. Any other sign is a
  // word of one character.
  if (!isWordAt(start) && !(has(start, "-") && isWordAt(end))) return end;
  while (isWordAt(end) || has(end, "::")) end += isWordAt(end) ? 1 : 2;
  // A decimal fraction, or the part in "field.part".
  if (has(end, ".") && isWordAt(end + 1)) {
    for (++end; isWordAt(end);) ++end;
  }
  // The exponent in "1.5e-5".
  bool const isNumber = has(start, "-") || std::isdigit(static_cast<unsigned char>(text[start]));
  // In "1.5e-5" the word so far ends in the e and a sign comes next, so the digits behind it are
  // added. The test for a number keeps a name that ends in e from swallowing a minus.
  if (isNumber && (has(end - 1, "e") || has(end - 1, "E")) && (has(end, "-") || has(end, "+"))) {
    for (++end; isWordAt(end);) ++end;
  }
  return end;
}

// The words of one line, taken from the left.
class Line {
 public:
  Line(Place place, std::string const& text) : place_(std::move(place)) {
    for (std::string const& run : wordsOf(text)) {
      // Each word has at least one character, so the loop moves on. The run "10," yields "10" and
      // ",".
      for (std::size_t start = 0; start < run.size(); start += words_.back().size()) {
        words_.push_back(run.substr(start, wordEnd(run, start) - start));
      }
    }
  }

  Place const& place() const { return place_; }
  bool atEnd() const { return next_ == words_.size(); }
  std::string const& peek() const {
    // A reference is returned, so the empty word has to outlive the call. Its first character is
    // '\0', which makes `word` raise at the end of the line without a test of its own.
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
  /// A name that is being declared.
  std::string name(std::string const& what, Naming naming = Naming::ofOthers) {
    std::string const result = word(what);
    checkName(place_, result, naming);
    return result;
  }
  /// All that is left, as one word.
  std::string rest(std::string const& what) {
    // Puts together what the constructor cut up: "Movra", "/" and "NetInt.h" become
    // "Movra/NetInt.h" again. Blanks between words are lost.
    if (atEnd()) expected(what);
    std::string result;
    while (!atEnd()) result += words_[next_++];
    return result;
  }
  void needEnd() const {
    if (!atEnd()) expected("the end of the line");
  }
  [[noreturn]] void expected(std::string const& what) const {
    throw ModelError(place_, "expected " + what + (atEnd() ? "" : " before '" + peek() + "'"));
  }

  // Each option is the list of words up to the next comma, so ", within 1 .. 10, root" gives one
  // of four words and one of a single word. Two commas in a row, or one at the very end, raise; so
  // do words that no comma introduces.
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

// "PortState: discarding, learning, forwarding", each one more than the one before unless told.
syntax::Type parseEnum(Line& line) {
  syntax::Type result;
  result.place = line.place();
  result.keyword = "enum";
  result.name = line.name("the enumeration's name", Naming::ofTypes);
  line.need(":");
  // 64 bits leave room to count past 2147483647. The number after it is then caught by the range
  // test in the next round instead of overflowing.
  std::int64_t next = 0;
  do {
    std::string const name = line.name("an enumerator's name");
    if (line.take("=")) {
      std::string const word = line.word("a number");
      auto const number = wholeNumber(line.place(), word);
      if (!number) expected(line.place(), "a number", word);
      // Counting goes on from a given number: "a, b = 5, c" gives 0, 5 and 6.
      next = *number;
    }
    if (!std::in_range<std::int32_t>(next)) {
      expected(line.place(), "a signed number of 32 bits", std::to_string(next));
    }
    result.enumerators.push_back({name, static_cast<std::int32_t>(next++)});
  } while (line.take(","));
  line.needEnd();
  return result;
}

// "entity PortConfig : PortConfigBase, root".
syntax::Type parseType(Line& line) {
  if (line.take("enum")) return parseEnum(line);
  syntax::Type result;
  result.place = line.place();
  result.keyword = line.word("a declaration");
  if (result.keyword != "value" && result.keyword != "layout" && result.keyword != "entity") {
    throw ModelError(line.place(), "expected namespace, include, enum, value, layout or entity");
  }
  result.name = line.name("the type's name", Naming::ofTypes);
  if (line.take(":")) result.base = line.word("the type's base");
  result.options = line.options();
  return result;
}

// "Entity dest, const Entity src)".
std::vector<syntax::Parameter> parseParameters(Line& line) {
  std::vector<syntax::Parameter> result;
  if (line.take(")")) return result;
  do {
    // Parts in braces are evaluated from left to right, as the words need to be taken. The
    // arguments of an ordinary call have no such order.
    result.push_back(
        {line.take("const"), line.word("a parameter's type"), line.name("a parameter's name")});
  } while (line.take(","));
  line.need(")");
  return result;
}

// "U32 portHelloTime = 2, within 1 .. 10", "U8 byte0 .. byte15", "PortMode portMode[String]".
syntax::Attribute parseAttribute(Line& line) {
  syntax::Attribute result;
  result.place = line.place();
  result.isConst = line.take("const");
  result.type = line.word("an attribute's type");
  result.name = line.name("an attribute's name");
  // A parameter list rules out a series, a key and a value; only options may follow it.
  if (line.take("(")) {
    result.parameters = parseParameters(line);
    result.options = line.options();
    return result;
  }
  if (line.take("..")) {
    std::string const last = line.name("the last name of the series");
    // For "byte0 .. byte15" the stem is "byte" and the highest number 15, so the attribute is
    // named "byte" with a series of 16.
    std::string const stem = result.name.substr(0, result.name.size() - 1);
    std::int64_t const highest =
        last.starts_with(stem) ? wholeNumber(line.place(), last.substr(stem.size())).value_or(-1)
                               : -1;
    // A series must begin at 0. The upper bound leaves room for adding one in an int, and -1
    // stands for a last name that does not fit the stem or has no whole number behind it.
    if (result.name != stem + "0" || highest < 0 || highest >= std::numeric_limits<int>::max()) {
      throw ModelError(line.place(), "expected a series 'NAME0 .. NAME<number>'");
    }
    result.series = static_cast<int>(highest) + 1;
    result.name = stem;
  }
  if (line.take("[")) {
    result.key = line.word("the type of the keys");
    line.need("]");
  }
  // An address comes as bytes and colons in separate words, since a single colon ends a word, and
  // is joined again here.
  if (line.take("=")) {
    result.initial = line.word("the value");
    while (line.take(":")) result.initial += ':' + line.word("a byte of the address");
  }
  result.options = line.options();
  return result;
}

std::string parseNamespace(Line& line) {
  std::string const name = line.word("the namespace");
  line.needEnd();
  // Checks each part by itself, "Stp" and then "Input" for "Stp::Input". The last part is found
  // with npos and runs to the end; an empty part, as in "Stp::", is refused by `checkName`.
  for (std::size_t start = 0, end = 0; end != std::string::npos; start = end + 2) {
    end = name.find("::", start);
    checkName(line.place(), name.substr(start, end - start), Naming::ofTypes);
  }
  return name;
}

// "Movra/NetInt.h".
std::string parseHeader(Line& line) {
  std::string const name = line.rest("a header");
  if (name.find_first_of("\"<>") != std::string::npos) {
    expected(line.place(), "a header without quotes or brackets", name);
  }
  return name;
}

// Puts the declarations of a file together. `doc` is the comment right above one.
class FileParser {
 public:
  explicit FileParser(syntax::File& file) : file_(file) {}

  void parseOuter(Line& line, std::string const& doc);
  void parseIndented(Line& line, std::string const& doc);

 private:
  syntax::File& file_;
  std::string nameSpace_;
  syntax::Type* open_ = nullptr;  // to which indented lines belong
};

void FileParser::parseOuter(Line& line, std::string const& doc) {
  // Any outer line closes the type before it, even a namespace or an include. This also drops the
  // pointer into `types` before that list grows.
  open_ = nullptr;
  if (line.take("namespace")) {
    nameSpace_ = parseNamespace(line);
    if (file_.nameSpace.empty()) file_.nameSpace = nameSpace_;
    // The first namespace is the file's own, and later ones must be the same or lie inside it. The
    // added "::" keeps "StpX" from passing as a part of "Stp".
    if (!(nameSpace_ + "::").starts_with(file_.nameSpace + "::")) {
      expected(line.place(), file_.nameSpace + " or a namespace inside it", nameSpace_);
    }
  } else if (line.take("include")) {
    file_.includes.push_back(parseHeader(line));
  } else {
    if (nameSpace_.empty()) throw ModelError(line.place(), "expected a namespace");
    syntax::Type& type = file_.types.emplace_back(parseType(line));
    type.doc = doc;
    type.nameSpace = nameSpace_;
    // An enumeration is complete on its own line, so indented lines after it have no type to
    // belong to and raise.
    if (type.keyword != "enum") open_ = &type;
  }
}

void FileParser::parseIndented(Line& line, std::string const& doc) {
  if (!open_) line.expected("a type to belong to");
  if (line.take("enum")) {
    open_->enums.emplace_back(parseEnum(line)).doc = doc;
  } else {
    open_->attributes.emplace_back(parseAttribute(line)).doc = doc;
  }
}

}  // namespace

syntax::File syntax::parse(std::string const& path, std::string const& text) {
  File file;
  // Without ".model" in the path, rfind gives npos and the path stays whole.
  file.path = path.substr(0, path.rfind(".model"));
  if (std::string const name = stemOf(file.path); !isName(name)) {
    expected({path, 1}, "a C++ name as that of the file", name);
  }
  FileParser parser(file);
  std::istringstream in(text);
  int number = 0;
  std::string comment;
  for (std::string source; std::getline(in, source);) {
    Place const place{path, ++number};
    std::size_t const start = source.find_first_not_of(" \t");
    if (start != std::string::npos && source[start] == '#') {
      // A backslash at the end would take the next line of C++ into the comment.
      source.erase(source.find_last_not_of(" \t\r\f\v\\") + 1);
      std::ranges::replace(source, '@', atSign);
      // What follows the sign is kept with its blank, so "# Text" becomes "/// Text".
      comment += "///" + source.substr(start + 1) + "\n";
      continue;
    }
    // The next line that is no comment uses up the collected text, even if it is blank. Only a
    // comment directly above a declaration therefore becomes its doc.
    std::string const doc = std::exchange(comment, "");
    source = withoutComment(source);
    // A declaration goes on behind a comma at the end of its line.
    for (std::string more; source.ends_with(',') && std::getline(in, more); ++number) {
      // `number` moves on with each joined line so that later places stay right, while `place`
      // keeps the first. A line with nothing but a comment adds nothing and leaves the comma at
      // the end, so the joining goes on past it.
      source += withoutComment(more);
    }
    Line line(place, source);
    if (line.atEnd()) continue;
    // The depth does not matter: one blank or tab already makes a line belong to the open type.
    start == 0 ? parser.parseOuter(line, doc) : parser.parseIndented(line, doc);
  }
  if (file.types.empty()) throw ModelError({path, number}, "expected a type");
  return file;
}

}  // namespace modelc
