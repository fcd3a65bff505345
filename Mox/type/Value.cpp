#include "Mox/type/Value.h"

namespace Mox {

String8 enumText(TypeTable const& table, std::int32_t number) {
  if (MoxAttr const* const enumerator = table.find(number)) return enumerator->name;
  return format("%s(%d)", table.scopeName(), number);
}

std::int32_t enumFromNumber(TypeTable const& table, std::uint32_t number) {
  if (!table.find(static_cast<std::int32_t>(number))) throwRangeException(table.scopeName());
  return static_cast<std::int32_t>(number);
}

std::int32_t enumFromName(TypeTable const& table, String8 const& name) {
  MoxAttr const* const enumerator = table.find(name.view());
  if (!enumerator) throwRangeException(table.shortName());
  return enumerator->id;
}

namespace {

template <class T>
constexpr char const* builtinName = nullptr;
template <>
constexpr char const* builtinName<bool> = "Bool";
template <>
constexpr char const* builtinName<std::uint8_t> = "U8";
template <>
constexpr char const* builtinName<std::uint16_t> = "U16";
template <>
constexpr char const* builtinName<std::uint32_t> = "U32";
template <>
constexpr char const* builtinName<double> = "Double";
template <>
constexpr char const* builtinName<String8> = "String";
template <>
constexpr char const* builtinName<Name> = "Name";
template <>
constexpr char const* builtinName<void*> = "VoidPtr";

}  // namespace

// The built-in types have no attributes; reflection compares them, reads them and writes them
// whole.
template <class T>
constinit TypeTable const Builtin<T>::moxTable = {
    builtinName<T>, TypeTable::Kind::value, sizeof(T), nullptr, {}, &Builtin<T>::_fwkType};
template <class T>
MoxType* Builtin<T>::_fwkType() {
  return typeObject<std::conditional_t<std::is_pointer_v<T>, MoxType, ValueType<T>>, T>(moxTable);
}

template struct Builtin<bool>;
template struct Builtin<std::uint8_t>;
template struct Builtin<std::uint16_t>;
template struct Builtin<std::uint32_t>;
template struct Builtin<double>;
template struct Builtin<String8>;
template struct Builtin<Name>;
template struct Builtin<void*>;

MoxType* Name::_fwkType() { return Builtin<Name>::_fwkType(); }

}  // namespace Mox
