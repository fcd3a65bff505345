#pragma once

// What every value type has around it: comparison, text, log form, wrapper and type object, each
// written once for records, enumerations and built-in types alike.

#include <array>
#include <ostream>
#include <tuple>

#include "Mox/type/AnyValue.h"
#include "Mox/type/Record.h"
#include "Mox/type/ValueWrapper.h"

namespace Mox {

/// Describes a built-in type (bool, the unsigned numbers, double, String8, Name) as the model types
/// describe themselves.
template <class T>
struct MOX_API Builtin {
  static TypeTable const moxTable;
  static MoxType* _fwkType();
};
extern template struct Builtin<bool>;
extern template struct Builtin<std::uint8_t>;
extern template struct Builtin<std::uint16_t>;
extern template struct Builtin<std::uint32_t>;
extern template struct Builtin<double>;
extern template struct Builtin<String8>;
extern template struct Builtin<Name>;
extern template struct Builtin<void*>;  // the result of an action that has none; it has no values

/// An enumeration of a model file; its table is found through `moxTable` beside it.
template <class T>
concept Enumeration = std::is_enum_v<T> && requires(T value) {
  moxTable(value);
};

template <class T>
TypeTable const& tableOf() {
  if constexpr (Enumeration<T>) {
    return moxTable(T());
  } else if constexpr (requires { T::moxTable; }) {
    return T::moxTable;
  } else {
    return Builtin<T>::moxTable;
  }
}

/// How a function takes a value: by value what fits a register of the 32-bit product, all else by
/// reference. A text is one pointer, so it goes by value in 64 bits too, and so does a type that
/// holds nothing else. The model compiler has the same rule.
template <class T>
using Passed =
    std::conditional_t<sizeof(T) <= (std::is_trivially_copyable_v<T> ? 4 : sizeof(void*)), T,
                       T const&>;

template <class T>
constexpr bool within(T const& value, std::type_identity_t<T> low, std::type_identity_t<T> high) {
  return low <= value && value <= high;  // NaN is nowhere
}

/// A field of the bits `low` to `high` of a number; bit 0 is the lowest.
template <unsigned low, unsigned high>
struct Bits {
  static constexpr unsigned mask = (2u << (high - low)) - 1;

  template <class T>
  static constexpr T get(unsigned word) {
    return static_cast<T>(word >> low & mask);
  }
  /// The word with another value in the field; one too wide for it loses its high bits.
  template <class Word, class T>
  static constexpr Word set(Word word, T const& value) {
    unsigned field = 0;
    if constexpr (std::is_class_v<T>) {
      field = value.value();
    } else {
      field = static_cast<unsigned>(value);
    }
    return static_cast<Word>((word & ~(mask << low)) | (field & mask) << low);
  }
};

/// The name of an enumerator, or "Scope(7)" for a number without one.
MOX_API String8 enumText(TypeTable const& table, std::int32_t number);
/// The enumerator with that number; else a range error with the scope name.
MOX_API std::int32_t enumFromNumber(TypeTable const& table, std::uint32_t number);
/// The enumerator with exactly that name; else a range error with the short name.
MOX_API std::int32_t enumFromName(TypeTable const& table, String8 const& name);

template <Enumeration E>
String8 stringValue(E value) {
  return enumText(moxTable(value), static_cast<std::int32_t>(value));
}
template <Enumeration E>
String8 valueToStrep(E const& value) {
  return "'" + stringValue(value) + "'";
}
template <Enumeration E>
std::ostream& operator<<(std::ostream& stream, E const& value) {
  return stream << stringValue(value);
}
template <Enumeration E>
E sequenceToValue(String8::IteratorConst& at, String8::IteratorConst const& end, E*) {
  String8 const name = sequenceToValue(at, end, static_cast<String8*>(nullptr));
  return static_cast<E>(enumFromName(moxTable(E()), name));
}

/// Reads the log form of a value of any type.
template <class T>
T valueFromLog(NboAttrLog::In* in) {
  if constexpr (std::is_enum_v<T>) {
    return static_cast<T>(in->nextU32());
  } else if constexpr (std::is_same_v<T, bool>) {
    return in->nextbool();
  } else if constexpr (std::is_same_v<T, std::uint8_t>) {
    return in->nextU8();
  } else if constexpr (std::is_same_v<T, std::uint16_t>) {
    return in->nextU16();
  } else if constexpr (std::is_same_v<T, std::uint32_t>) {
    return in->nextU32();
  } else if constexpr (std::is_same_v<T, double>) {
    return in->nextSeconds();
  } else if constexpr (std::is_base_of_v<String8, T>) {
    return in->nextString();
  } else {
    return T(in, StreamBogon(0));
  }
}

template <class T>
constexpr ValueOps makeValueOps() {
  static_assert(sizeof(T) <= AnyValue::room, "give AnyValue more room");
  ValueOps ops{};
  ops.table = &tableOf<T>;
  ops.wireSize = std::is_unsigned_v<T> ? sizeof(T) : 0;
  ops.isText = std::is_base_of_v<String8, T>;
  ops.construct = [](void* storage) { new (storage) T(); };
  ops.assign = [](void* value, void const* other) {
    *static_cast<T*>(value) = *static_cast<T const*>(other);
  };
  ops.isDefault = [](void const* value) { return same(*static_cast<T const*>(value), T()); };
  ops.text = [](void const* value) { return valueToStrep(*static_cast<T const*>(value)); };
  ops.parse = [](void* value, String8::IteratorConst& at, String8::IteratorConst const& end,
                 String8 const& name) {
    *static_cast<T*>(value) = deserializeAttr(at, end, static_cast<T*>(nullptr), name);
  };
  ops.write = [](Ptr<NboAttrLog::Out> const& out, void const* value) {
    if constexpr (std::is_enum_v<T>) {
      out << static_cast<std::int32_t>(*static_cast<T const*>(value));
    } else {
      out << *static_cast<T const*>(value);
    }
  };
  ops.read = [](void* value, NboAttrLog::In* in) { *static_cast<T*>(value) = valueFromLog<T>(in); };

  // What not every type has.
  if constexpr (!std::is_trivially_destructible_v<T>) {
    ops.destroy = [](void* value) { static_cast<T*>(value)->~T(); };
  }
  if constexpr (requires(T const& a) { a == a; }) {
    ops.equals = [](void const* a, void const* b) {
      return *static_cast<T const*>(a) == *static_cast<T const*>(b);
    };
  }
  if constexpr (requires(T const& a) { a < a; }) {
    ops.less = [](void const* a, void const* b) {
      return *static_cast<T const*>(a) < *static_cast<T const*>(b);
    };
  }
  if constexpr (requires(T const& a) { a.hash(); }) {
    ops.hash = [](void const* a) -> std::uint32_t { return static_cast<T const*>(a)->hash(); };
  } else if constexpr (std::is_unsigned_v<T>) {
    ops.hash = [](void const* a) -> std::uint32_t { return *static_cast<T const*>(a); };
  }
  if constexpr (requires(T const& a) { a.moxCheck(); }) {
    ops.check = [](void const* a) { static_cast<T const*>(a)->moxCheck(); };
  }
  return ops;
}

/// The operations of a type, for the rows and wrappers that hold its values.
template <class T>
inline constexpr ValueOps valueOps = makeValueOps<T>();

/// The wrapper of a value type. `Base` is the wrapper of its base type where that is a model type
/// too; both then work on the one value of the derived type. `Derived` is a class that only adds
/// names to this one, and is made in its place.
template <class T, class Base = std::conditional_t<std::is_enum_v<T>, EnumWrapper, ValueWrapper>,
          class Derived = void>
class ValueIf : public Base {
  using Self = std::conditional_t<std::is_void_v<Derived>, ValueIf, Derived>;

 public:
  using GenericIf_ = ValueIf;  // for the constructors of derived wrappers

  ValueIf(T const& value, bool isConst) : ValueIf(valueOps<T>, &held_, isConst) { held_ = value; }

  static Ptr<Self> GenericIf_Is(T const& value, bool isConst) { return make<Self>(value, isConst); }
  /// Wraps a new value made from a list of constructor arguments.
  static Ptr<GenericIf> genericIfListConstructor(Ptr<GenericIf const> const& arguments) {
    T value{};
    valueFromList(valueOps<T>, &value, arguments);
    return GenericIf_Is(value, false);
  }

  using Base::valIs;
  /// Replaces the value, whatever the wrapper's read-only flag and the type's limit say.
  virtual void valIs(Passed<T> value) { *static_cast<T*>(this->value()) = value; }

  using Base::clone;
  Ptr<GenericIf> clone() override {
    return GenericIf_Is(*static_cast<T const*>(this->value()), this->isConst());
  }

 protected:
  ValueIf(ValueOps const& ops, void* value, bool isConst) : Base(ops, value, isConst) {}

 private:
  T held_{};
};

/// The type object of a value type.
template <class T, class Wrapper = ValueIf<T>>
class ValueType : public MoxType {
 public:
  using MoxType::genericIf;
  using MoxType::MoxType;

  Ptr<GenericIf> genericIf(void const* value, bool isConst) const override {
    return Wrapper::GenericIf_Is(value ? *static_cast<T const*>(value) : T(), isConst);
  }
  Ptr<GenericIf> genericIf(GenericIf const* arguments, bool isConst) const override {
    if constexpr (std::is_enum_v<T>) {
      return MoxType::genericIf(arguments, isConst);
    } else {
      return Wrapper::genericIfListConstructor(Ptr<GenericIf const>(arguments));
    }
  }
  Ptr<GenericIf> genericIf(String8 const& text, bool isConst) const override {
    return Wrapper::GenericIf_Is(strepToValue<T>(text), isConst);
  }
};

}  // namespace Mox
