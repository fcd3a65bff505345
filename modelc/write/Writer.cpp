/*
 * Holds the text helpers and the class template that the type writers share. fieldsOf gives the
 * values for one attribute, fill puts them into a template, and the ClassParts methods collect the
 * results as constants, operations, fields and table rows. writeClass comes last: it sets these
 * parts into the writer's class text and appends the class to the header half and its table to the
 * source half.
 */
#include "modelc/write/Writer.h"

namespace modelc {

std::string fill(std::string text, Fields const& values) {
  for (auto const& [name, value] : values) {
    std::string const wanted = '@' + std::string(name) + '@';
    for (std::size_t at = 0; (at = text.find(wanted, at)) != std::string::npos;) {
      text.replace(at, wanted.size(), value);
      // Goes on behind what was put in, so a value that holds its own name cannot make the loop
      // endless.
      at += value.size();
    }
  }
  return text;
}

std::string indented(std::string const& text) {
  std::string result;
  bool lineStarts = true;
  for (char c : text) {
    // An empty line gets no blanks, so none trail in the output.
    if (lineStarts && c != '\n') result += "  ";
    result += c;
    lineStarts = c == '\n';
  }
  return result;
}

std::string paragraph(std::string const& text) { return text.empty() ? "" : text + "\n"; }

Fields fieldsOf(Type const& type, Attribute const& attribute) {
  return {{"class", type.name},
          {"name", attribute.name},
          {"set", attribute.name + "Is"},
          {"id", type.kind == Type::Kind::entity ? "AttrId::" + attribute.name
                                                 : std::to_string(attribute.id)},
          {"type", attribute.type.cpp},
          {"typeName", attribute.type->fullName()},
          {"parameter", attribute.type.parameter()},
          {"result", attribute.type.result()},
          {"initial", attribute.initial.cpp},
          {"doc", indented(attribute.doc)}};
}

std::string limitCheck(Type const& type, Attribute const& attribute, std::string const& value,
                       std::string const& onlyIf) {
  if (!attribute.limits) return "";
  // No whole number is below 0.
  bool const fromZero =
      attribute.type->kind == Type::Kind::number && attribute.limits->low.text == "0";
  return fill(R"(    if (@onlyIf@!Mox::within(@value@, @low@, @high@)) {
      Mox::throwRangeException(
          "@class@::@name@ @below@> @highText@ not allowed");
    }
)",
              {{"onlyIf", onlyIf.empty() ? "" : onlyIf + " && "},
               {"value", value},
               {"class", type.name},
               {"name", attribute.name},
               {"low", attribute.limits->low.value.cpp},
               {"high", attribute.limits->high.value.cpp},
               {"below", fromZero ? "" : "< " + attribute.limits->low.text + " or "},
               {"highText", attribute.limits->high.text}});
}

std::string setterCheck(Type const& type, Attribute const& attribute) {
  if (type.checkedOnReceipt) return "";
  return limitCheck(type, attribute, "value", "value != " + attribute.name + "_");
}

std::string markedIf(bool is, std::string const& mark, std::string const& row) {
  // addRow puts its own `Mox::` in front of the result, so only the inner row needs one here:
  // `Mox::secondsRow(Mox::memberRow<...>(...))`.
  return is ? mark + "(Mox::" + row + ")" : row;
}

void ClassParts::addConstant(Fields const& names) {
  constants += fill("@doc@  static constexpr @type@ @name@{@initial@};\n", names);
  addRow(R"(constantRow<&@class@::@name@>("@name@", @id@))", names);
}

void ClassParts::addComputed(Attribute const& attribute, Fields const& names) {
  operations += fill("@doc@  @type@ @name@() const;\n", names);
  if (!attribute.readOnly) operations += fill("  void @set@(@parameter@ value);\n", names);
  std::string const setter = attribute.readOnly ? "" : ", &@class@::@set@";
  addRow(
      "getterRow<&@class@::@name@" + setter + R"(>("@name@", @id@, Mox::MoxAttr::Kind::computed))",
      names);
}

void ClassParts::addViewRow(Fields const& names) {
  addRow(
      R"(getterRow<&@class@::@name@, &@class@::@set@>("@name@", @id@, Mox::MoxAttr::Kind::view))",
      names);
}

void ClassParts::addRow(std::string const& row, Fields const& names) {
  // Goes by the type's full name, so `names` must hold typeName, as those from fieldsOf do;
  // without it the row is not marked.
  bool const isSeconds = fill("@typeName@", names) == "Seconds";
  rows += "    Mox::" + fill(markedIf(isSeconds, "secondsRow", row), names) + ",\n";
}

void writeClass(Type const& type, ClassParts const& parts, std::string const& text,
                std::string const& baseTable, std::string const& tableEnd, Code& code) {
  bool const isEntity = type.kind == Type::Kind::entity;
  // An array of unknown bound cannot be defined with an empty list, so without rows there is no
  // moxRows. The fields hang on the same condition through `private`: whoever adds a field must
  // add a row too.
  bool const hasRows = !parts.rows.empty();
  NestedEnums const enums = nestedEnums(type);
  // The order counts: common holds @override@, private holds @fields@, and several hold @class@,
  // which therefore comes last.
  Fields const names = {
      {"common", enums.inside + paragraph(parts.constants) +
                     R"(  static Mox::TypeTable const moxTable;
  static Mox::MoxType* _fwkType();
  Mox::MoxType* fwkType() const @override@{ return _fwkType(); }
)"},
      {"override", isEntity ? "override " : ""},
      {"operations", parts.operations.empty() ? "" : "\n" + parts.operations},
      {"private", hasRows ? "\n private:\n  static Mox::MoxAttr const moxRows[];\n@fields@" : ""},
      {"fields", parts.fields.empty() ? "" : "\n" + parts.fields},
      {"rows", hasRows
                   ? "constinit Mox::MoxAttr const @class@::moxRows[] = {\n" + parts.rows + "};\n"
                   : ""},
      {"attributes", hasRows ? "moxRows" : "{}"},
      {"baseTable", baseTable.empty() ? "nullptr" : "&" + baseTable + "::moxTable"},
      {"tableEnd", tableEnd},
      {"kind", isEntity                          ? "entity"
               : type.kind == Type::Kind::layout ? "layout"
                                                 : "value"},
      {"fullName", type.fullName()},
      {"class", type.name}};
  // The type's doc is not sent through fill, unlike the class text, in which @api@ has no value
  // and stays.
  code.header += '\n' + paragraph(enums.before) + type.doc + fill(text, names) + enums.behind;
  // The rows precede the table because the class declares moxRows without a bound, which only the
  // definition supplies. With constinit both are ready before any dynamic initialisation runs.
  code.source += enums.source + fill(R"(
@rows@constinit Mox::TypeTable const @class@::moxTable = {
    .name = "@fullName@",
    .kind = Mox::TypeTable::Kind::@kind@,
    .size = sizeof(@class@),
    .base = @baseTable@,
    .attributes = @attributes@,
    .type = &_fwkType,
@tableEnd@};
Mox::MoxType* @class@::_fwkType() { return Mox::typeObject<_Type>(moxTable); }
)",
                                     names);
}

}  // namespace modelc
