#pragma once

// The text and log forms of records: values whose members their table lists.

#include <ostream>

#include "Mox/type/Table.h"

namespace Mox {

/// The text form of a record, and its parser: "Value('Stp::T', ** {'a': 1, 'b': 2})", or the bare
/// number of a type with one member.
MOX_API String8 recordText(TypeTable const& table, void const* record);
MOX_API void parseRecord(TypeTable const& table, void* record, String8::IteratorConst& at,
                         String8::IteratorConst const& end);

/// The log form of a record: its members back to back. A member beyond its own type's limit raises
/// that type's range error as soon as it has been read.
MOX_API void writeRecord(TypeTable const& table, Ptr<NboAttrLog::Out> const& out,
                         void const* record);
MOX_API void readRecord(TypeTable const& table, NboAttrLog::In* in, void* record);

/// A class that declares `MoxRecord` gets the functions below. Its library names them in
/// using-declarations, so that they are found beside its types.
template <class T>
concept Record = requires {
  T::moxTable;
  typename T::MoxRecord;
};

template <Record T>
String8 valueToStrep(T const& value) {
  return recordText(T::moxTable, &value);
}
template <Record T>
std::ostream& operator<<(std::ostream& stream, T const& value) {
  return stream << recordText(T::moxTable, &value);
}
template <Record T>
Ptr<NboAttrLog::Out> const& operator<<(Ptr<NboAttrLog::Out> const& out, T const& value) {
  writeRecord(T::moxTable, out, &value);
  return out;
}

}  // namespace Mox
