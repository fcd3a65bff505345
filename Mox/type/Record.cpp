/*
 * Turns records into text and log bytes and back by walking the rows of their table, those of the
 * bases first. `recordText` and `parseRecord` both ask `onlyMember` whether the text is a bare
 * value or a list of names, so the two forms match. The log form has neither names nor a count, so
 * `writeRecord` and `readRecord` rely on visiting the same members in the same order.
 */
#include "Mox/type/Record.h"

#include "Mox/type/AnyValue.h"

namespace Mox {

namespace {

bool isMember(MoxAttr const& attribute) { return attribute.kind == MoxAttr::Kind::member; }

// The only member of a type that is written as a bare number, else null.
MoxAttr const* onlyMember(TypeTable const& table) {
  MoxAttr const* only = nullptr;
  int members = 0;
  table.forEach([&](MoxAttr const& attribute) {
    if (!isMember(attribute)) return;
    only = &attribute;
    ++members;
  });
  // Inherited members count too. With two members `only` holds the last one seen, so the count has
  // to decide, not the pointer.
  return members == 1 ? only : nullptr;
}

}  // namespace

String8 recordText(TypeTable const& table, void const* record) {
  void* const object = const_cast<void*>(record);
  if (MoxAttr const* const only = onlyMember(table)) return only->type->text(only->field(object));
  String8 text = format("Value('%s', ** {", table.name);
  // The separator carries the opening quote of the next name, so a record without members ends in
  // `{})`.
  char const* separator = "'";
  table.forEach([&](MoxAttr const& attribute) {
    if (!isMember(attribute)) return;
    text += separator;
    text += attribute.name;
    text += "': ";
    text += attribute.type->text(attribute.field(object));
    separator = ", '";
  });
  return text + "})";
}

void parseRecord(TypeTable const& table, void* record, String8::IteratorConst& at,
                 String8::IteratorConst const& end) {
  if (MoxAttr const* const only = onlyMember(table)) {
    only->type->parse(only->field(record), at, end, only->name);
    return;
  }
  String8 const typeName = format(" '%s'", table.name);
  for (char const* piece : {" Value", " (", typeName.data(), " ,", " **", " {"}) {
    needString(at, end, piece);
  }
  // Attributes may come in any order, and one that the text leaves out is not set here.
  for (bool first = true;; first = false) {
    needString(at, end, " ");
    std::string_view const rest = at.rest(end);
    if (rest.empty()) {
      throwRangeException(format("premature end of value type %s", table.shortName()));
    }
    if (rest.front() == '}') break;
    if (!first) needString(at, end, ", ");
    String8 const name = sequenceToValue(at, end, static_cast<String8*>(nullptr));
    needString(at, end, " : ");
    MoxAttr const* const attribute = table.find(name.view());
    // Arguments of the constructor are accepted beside members, although `recordText` writes
    // members only.
    if (!attribute || !(isMember(*attribute) || attribute->argument)) {
      throwRangeException(format("%s has no such attribute: %s", table.shortName(), name));
    }
    if (attribute->field) {
      attribute->type->parse(attribute->field(record), at, end, name);
    } else {
      // Without a field there is no place in the record to parse into, so a temporary takes the
      // value and the setter carries it over, with a null key.
      AnyValue value(*attribute->type);
      attribute->type->parse(value.get(), at, end, name);
      attribute->set(record, nullptr, value.get());
    }
  }
  needString(at, end, "} ");
  needString(at, end, ") ");
}

void writeRecord(TypeTable const& table, Ptr<NboAttrLog::Out> const& out, void const* record) {
  table.forEach([&](MoxAttr const& attribute) {
    if (isMember(attribute)) {
      attribute.type->write(out, attribute.field(const_cast<void*>(record)));
    }
  });
}

void readRecord(TypeTable const& table, NboAttrLog::In* in, void* record) {
  table.forEach([&](MoxAttr const& attribute) {
    if (!isMember(attribute)) return;
    void* const value = attribute.field(record);
    attribute.type->read(value, in);
    // The check follows the read: when it raises, the record already holds this value and the
    // members before it.
    if (attribute.type->check) attribute.type->check(value);
  });
}

}  // namespace Mox
