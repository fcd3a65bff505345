/*
 * Gives the reader and the checks their common means: errors in one wording, the splitting of text
 * into words, whole numbers, and the options of a declaration. Options are used up: a caller takes
 * those it knows, which removes them from `left_`, and `finish` then raises for the first one that
 * remains. It therefore has to come after the last take.
 */
#include "modelc/read/Syntax.h"

#include <algorithm>
#include <cctype>
#include <sstream>

namespace modelc {

void expected(Place const& place, std::string const& what, std::string const& found) {
  throw ModelError(place, "expected " + what + " instead of '" + found + "'");
}

void nameIsTaken(Place const& place, std::string const& name, bool isInherited) {
  throw ModelError(place, "expected another name than '" + name + "', which is " +
                              (isInherited ? "inherited" : "taken"));
}

// Without a slash, npos + 1 is 0 and the whole path is the stem.
std::string stemOf(std::string const& path) { return path.substr(path.rfind('/') + 1); }

std::vector<std::string> wordsOf(std::string const& text) {
  std::istringstream in(text);
  std::vector<std::string> words;
  for (std::string word; in >> word;) words.push_back(word);
  return words;
}

std::optional<std::int64_t> wholeNumber(Place const& place, std::string const& word) {
  std::size_t const start = word.starts_with('-') ? 1 : 0;
  // With base 0, stoll below would read "010" as octal 8, so such a word raises first. "0" and
  // "0x1F" pass, the latter as 31.
  if (word.size() > start + 1 && word[start] == '0' &&
      std::isdigit(static_cast<unsigned char>(word[start + 1]))) {
    expected(place, "a number without a leading zero", word);
  }
  try {
    std::size_t used = 0;
    std::int64_t const number = std::stoll(word, &used, 0);
    // "12ab" is read only up to the 12, so it is no number. A word without digits or beyond 64
    // bits throws a logic_error and ends up as nullopt too.
    if (used == word.size()) return number;
  } catch (std::logic_error const&) {
  }
  return std::nullopt;
}

bool Options::has(std::string const& words) const {
  // Compares whole options: "within" does not find "within 1 .. 10".
  return std::ranges::count(left_, wordsOf(words)) != 0;
}

bool Options::take(std::string const& words) {
  auto const option = std::ranges::find(left_, wordsOf(words));
  if (option == left_.end()) return false;
  // Removes the first match only, so an option given twice is still there for `finish`.
  left_.erase(option);
  return true;
}

std::optional<std::vector<std::string>> Options::takeArguments(std::string const& words) {
  std::vector<std::string> const wanted = wordsOf(words);
  for (auto option = left_.begin(); option != left_.end(); ++option) {
    // At least one word must follow the wanted ones. A bare "within" is not taken and stays in
    // `left_`.
    if (option->size() > wanted.size() &&
        std::equal(wanted.begin(), wanted.end(), option->begin())) {
      // Copied before the erase, which destroys the option it comes from.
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

std::optional<Options::Range> Options::takeRange(std::string const& words) {
  auto const range = takeArguments(words);
  if (!range) return std::nullopt;
  // A single word is both ends: "within 5" gives 5 and 5, "within 1 .. 10" gives 1 and 10.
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

}  // namespace modelc
