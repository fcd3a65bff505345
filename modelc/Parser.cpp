/*
 * Turns the text of a .model file into a syntax::File; no type is looked up, so the names of types
 * stay plain words. syntax::parse walks the text, joins a line that ends in a comma with what
 * follows, and hands the result to a Line, which cuts it into words. The parse functions take
 * those words from left to right, and the comma-separated words at the end of a declaration become
 * an Options. Later readers remove the options they know with the take methods, and finish raises
 * a ModelError for the first one that is left.
 */
#include <algorithm>
#include <cctype>
#include <limits>
#include <sstream>
#include <utility>

#include "modelc/Syntax.h"

namespace modelc {

namespace {

bool isWordChar(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

std::vector<std::string> wordsOf(std::string const& text) {
  std::istringstream in(text);
  std::vector<std::string> words;
  for (std::string word; in >> word;) words.push_back(word);
  return words;
}

std::string withoutComment(std::string text) {
  text = text.substr(0, text.find('#'));
  // For blanks alone find_last_not_of gives npos, and npos + 1 is 0, so the result is empty.
  // Trailing blanks go so that parse can see a comma that ends the line even with a comment behind
  // it.
  return text.substr(0, text.find_last_not_of(" \t\r") + 1);
}

// Names go into the C++ as they stand.
void checkName(Place const& place, std::string const& name) {
  static std::vector<std::string> const keywords = wordsOf(
      "alignas alignof and and_eq asm auto bitand bitor bool break case catch char char8_t "
      "char16_t char32_t class co_await co_return co_yield compl concept const const_cast "
      "consteval constexpr constinit continue decltype default delete do double dynamic_cast else "
      "enum explicit export extern false float for friend goto if inline int long mutable "
      "namespace new noexcept not not_eq nullptr operator or or_eq private protected public "
      "register reinterpret_cast requires return short signed sizeof static static_assert "
      "static_cast struct switch template this thread_local throw true try typedef typeid typename "
      "union unsigned using virtual void volatile wchar_t while xor xor_eq");
  // An empty name has a null character at name[0] and fails here, like a leading digit or
  // underscore. A ':' is no word character, so a scoped 'A::B' can be used but not declared.
  if (!std::isalpha(static_cast<unsigned char>(name[0])) ||
      !std::all_of(name.begin(), name.end(), isWordChar)) {
    expected(place, "a name", name);
  }
  if (std::count(keywords.begin(), keywords.end(), name) != 0) {
    expected(place, "a name that is no C++ keyword", name);
  }
}

// The words of one line: names with their scope, numbers, and signs.
class Line {
 public:
  Line(Place place, std::string const& text) : place_(std::move(place)) {
    for (std::size_t i = 0; i < text.size();) {
      std::size_t end = i + 1;
      if (std::isspace(static_cast<unsigned char>(text[i]))) {
        i = end;
        continue;
      }
      // A '-' belongs to the word only when a word character follows at once: '-5' is one word, '-
      // 5' is two.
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
          // '1.5' and 'flags.low' become one word each, which is how 'view of FIELD.PART' arrives
          // whole. In '1..10' the dot is followed by another dot, so the word ends at '1'.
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
  // Words are never empty, so an empty string stands for the end of the line, and callers may look
  // at peek()[0] there and find a null character.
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
  /// A name that is being declared.
  std::string name(std::string const& what) {
    std::string const result = word(what);
    checkName(place_, result);
    return result;
  }
  void needEnd() const {
    if (!atEnd()) expected("the end of the line");
  }
  [[noreturn]] void expected(std::string const& what) const {
    throw ModelError(place_, "expected " + what + (atEnd() ? "" : " before '" + peek() + "'"));
  }

  // ', within 1 .. 10, fixed' gives two options, {within, 1, .., 10} and {fixed}. A comma with
  // nothing behind it raises, and so does a word with no comma in front, as options end the line.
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
  result.name = line.name("the enumeration's name");
  line.need(":");
  // 'a, b = 5, c' gives 0, 5 and 6: a number that is told also moves the count for those behind
  // it.
  std::int64_t next = 0;
  do {
    std::string const name = line.name("an enumerator's name");
    if (line.take("=")) {
      std::string const word = line.word("a number");
      auto const number = wholeNumber(word);
      if (!number) expected(line.place(), "a number", word);
      next = *number;
    }
    // next has 64 bits, so counting past 2147483647 does not overflow; it raises only when another
    // enumerator without a number of its own follows.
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
  result.name = line.name("the type's name");
  if (line.take(":")) result.base = line.word("the type's base");
  result.options = line.options();
  return result;
}

// "Entity dest, const Entity src)".
std::vector<syntax::Parameter> parseParameters(Line& line) {
  std::vector<syntax::Parameter> result;
  if (line.take(")")) return result;
  do {
    // A braced list is evaluated from left to right, so the three takes follow the order of the
    // words; as arguments of a function call they would have no fixed order.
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
  if (line.take("(")) {
    result.parameters = parseParameters(line);
    result.options = line.options();
    return result;
  }
  if (line.take("..")) {
    std::string const last = line.name("the last name of the series");
    // For 'byte0 .. byte15' the stem is 'byte', highest is 15 and the series gets 16 members under
    // the name 'byte'. The upper limit keeps highest + 1 within an int.
    std::string const stem = result.name.substr(0, result.name.size() - 1);
    std::int64_t const highest =
        last.starts_with(stem) ? wholeNumber(last.substr(stem.size())).value_or(-1) : -1;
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
  if (line.take("=")) {
    // Line splits '01:80:C2' at each ':', so the bytes are put together again here.
    result.initial = line.word("the value");
    while (line.take(":")) result.initial += ":" + line.word("a byte of the address");
  }
  result.options = line.options();
  return result;
}

std::string parseNamespace(Line& line) {
  std::string const name = line.word("the namespace");
  line.needEnd();
  // Checks each part between the '::' by itself. 'A::' leaves an empty last part, which checkName
  // turns down.
  for (std::size_t start = 0, end = 0; end != std::string::npos; start = end + 2) {
    end = name.find("::", start);
    checkName(line.place(), name.substr(start, end - start));
  }
  return name;
}

}  // namespace

void expected(Place const& place, std::string const& what, std::string const& found) {
  throw ModelError(place, "expected " + what + " instead of '" + found + "'");
}

// Base 0 lets the prefix decide: '0x10' is 16 and '010' is 8. With '12ab' used stays short of the
// size; a word that is no number, or one beyond 64 bits, makes std::stoll throw a
// std::logic_error. All of these give nullopt.
std::optional<std::int64_t> wholeNumber(std::string const& word) {
  try {
    std::size_t used = 0;
    std::int64_t const number = std::stoll(word, &used, 0);
    if (used == word.size()) return number;
  } catch (std::logic_error const&) {
  }
  return std::nullopt;
}

// The option must match word for word. Only the first match goes, so an option that is written
// twice leaves its second copy for finish to raise on.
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

// Needs at least one word behind the given ones, so callers may use front() on the result. 'hash
// of' alone does not match and stays for finish.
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

std::optional<std::string> Options::takeWord(std::string const& words) {
  auto const rest = takeArguments(words);
  if (!rest) return std::nullopt;
  if (rest->size() != 1) throw ModelError(place, "expected one word behind '" + words + "'");
  return rest->front();
}

// 'bit 3' gives 3 and 3, 'bits 0 .. 3' gives 0 and 3. The bounds stay text and are not compared
// with each other.
std::optional<Options::Range> Options::takeRange(std::string const& words) {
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

syntax::File syntax::parse(std::string const& path, std::string const& text) {
  File file;
  file.path = path.substr(0, path.rfind(".model"));
  std::istringstream in(text);
  int number = 0;
  std::string comment;
  std::string nameSpace;
  // Points into file.types; it is reset before another type is added, so growth of that container
  // cannot leave it dangling.
  Type* open = nullptr;  // to which indented lines belong
  for (std::string source; std::getline(in, source);) {
    Place const place{path, ++number};
    std::size_t const start = source.find_first_not_of(" \t");
    if (start != std::string::npos && source[start] == '#') {
      comment += "///" + source.substr(start + 1) + "\n";
      continue;
    }
    // The comment goes to the next line that is no comment, even a blank one, so a blank line in
    // front of a declaration drops it.
    std::string const doc = std::exchange(comment, "");
    source = withoutComment(source);
    // A declaration goes on behind a comma at the end of its line.
    for (std::string more; source.ends_with(',') && std::getline(in, more); ++number) {
      // place was made before this loop, so an error in a joined line carries the number of its
      // first line. A blank or commented line in between adds nothing, and the joining goes on.
      source += withoutComment(more);
    }
    Line line(place, source);
    if (line.atEnd()) continue;
    if (start != 0) {
      if (!open) line.expected("a type to belong to");
      if (line.take("enum")) {
        open->enums.emplace_back(parseEnum(line)).doc = doc;
      } else {
        open->attributes.emplace_back(parseAttribute(line)).doc = doc;
      }
      continue;
    }
    open = nullptr;
    if (line.take("namespace")) {
      nameSpace = parseNamespace(line);
      if (file.nameSpace.empty()) file.nameSpace = nameSpace;
      // The '::' on both sides makes 'A::B' fall inside 'A' but not 'AB'.
      if (!(nameSpace + "::").starts_with(file.nameSpace + "::")) {
        expected(place, file.nameSpace + " or a namespace inside it", nameSpace);
      }
    } else if (line.take("include")) {
      if (line.atEnd()) line.expected("a header");
      std::string& header = file.includes.emplace_back();
      for (; !line.atEnd(); line.take(line.peek())) header += line.peek();
    } else {
      if (file.nameSpace.empty()) throw ModelError(place, "expected a namespace");
      Type& type = file.types.emplace_back(parseType(line));
      type.doc = doc;
      type.nameSpace = nameSpace;
      if (type.keyword != "enum") open = &type;
    }
  }
  if (file.types.empty()) throw ModelError({path, number}, "expected a type");
  return file;
}

}  // namespace modelc
