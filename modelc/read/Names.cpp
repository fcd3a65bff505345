#include "modelc/read/Names.h"

#include <algorithm>
#include <cctype>

namespace modelc {

bool isWordChar(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

bool isName(std::string const& word) {
  return std::isalpha(static_cast<unsigned char>(word[0])) && std::ranges::all_of(word, isWordChar);
}

// Names go into the C++ as they stand, beside what the compiler makes of them and what the
// framework has. The case of the first letter keeps types apart from the members of a class.
void checkName(Place const& place, std::string const& name, Naming naming) {
  static std::vector<std::string> const keywords = wordsOf(
      "alignas alignof and and_eq asm auto bitand bitor bool break case catch char char8_t "
      "char16_t char32_t class co_await co_return co_yield compl concept const const_cast "
      "consteval constexpr constinit continue decltype default delete do double dynamic_cast else "
      "enum explicit export extern false float for friend goto if inline int long mutable "
      "namespace new noexcept not not_eq nullptr operator or or_eq private protected public "
      "register reinterpret_cast requires return short signed sizeof static static_assert "
      "static_cast struct switch template this thread_local throw true try typedef typeid typename "
      "union unsigned using virtual void volatile wchar_t while xor xor_eq");
  // What the classes of the framework hand down to those of a model, and macros.
  static std::vector<std::string> const taken = wordsOf(
      "AttrId AttributeOp Entity Notifiee NotifieeConst PtrInterface VFPtrInterface "
      "EOF NULL assert errno i386 linux offsetof unix");
  bool const isCapital = std::isupper(static_cast<unsigned char>(name[0])) != 0;

  if (!isName(name)) expected(place, "a name", name);
  if (std::ranges::count(keywords, name) != 0) {
    expected(place, "a name that is no C++ keyword", name);
  }
  if (name.starts_with("mox") || name.starts_with("Mox") || name.ends_with('_')) {
    expected(place, "a name that neither begins with 'mox' nor ends in '_'", name);
  }
  if (isCapital != (naming == Naming::ofTypes)) {
    expected(place, isCapital ? "a small first letter" : "a capital first letter", name);
  }
  if (std::ranges::count(taken, name) != 0) nameIsTaken(place, name);
}

}  // namespace modelc
