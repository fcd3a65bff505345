/*
 * Turns a layout type of the model into C++ text. Each attribute is rendered by its kind into a
 * shared ClassParts, and writeClass then sets those parts into the class template and appends to
 * both halves of the Code. Ahead of that, the source half gets static assertions that tie the
 * model's offsets and size to the real class.
 */
#include "modelc/write/Writer.h"

namespace modelc {

namespace {

using Kind = Attribute::Kind;

void writeAttribute(Type const& type, Attribute const& attribute, ClassParts& parts) {
  Fields names = fieldsOf(type, attribute);
  if (attribute.kind == Kind::constant) {
    parts.addConstant(names);
  } else if (attribute.kind == Kind::member) {
    parts.fields += fill("  @type@ @name@_{};\n", names);
    parts.operations += fill(R"(@doc@  @type@ @name@() const { return @name@_; }
  void @set@(@parameter@ value) { @name@_ = value; }
)",
                             names);
    parts.addRow(R"(memberRow<&@class@::@name@_, &@class@::@set@>("@name@", @id@, false))", names);
  } else if (attribute.kind == Kind::view) {
    // Only a view needs these two: it has no storage of its own and goes through the field
    // `source`, by that field's getter and setter for `part`.
    names.insert(names.end(), {{"field", attribute.source}, {"part", attribute.part}});
    parts.operations += fill(R"(@doc@  @type@ @name@() const { return @field@_.@part@(); }
  void @set@(@parameter@ value) { @field@_.@part@Is(value); }
)",
                             names);
    parts.addViewRow(names);
  } else {
    parts.addComputed(attribute, names);
  }
}

// Has the C++ compiler confirm the offsets, which rest on what it makes of the fields' types.
std::string proof(Type const& type) {
  std::string result =
      "\n// Each field begins where the one before it ends, so none can lie elsewhere.\n";
  std::string end = type.base ? "sizeof(" + type.base.cpp + ")" : "0";
  // Without a base, two fields at offsets 0 and 6 and a size of 8 give `0 + sizeof(A) == 6`, `6 +
  // sizeof(B) == 8` and `8 == sizeof(T)`. The first call finds 0 on both sides and writes nothing.
  auto const endsAt = [&](std::string const& place) {
    if (end != place) result += "static_assert(" + end + " == " + place + ");\n";
    end = place;
  };
  for (Attribute const& field : type.attributes) {
    if (field.kind != Kind::member) continue;
    endsAt(std::to_string(field.offset));
    end += " + sizeof(" + field.type.cpp + ")";
  }
  endsAt(std::to_string(type.size));
  endsAt("sizeof(" + type.name + ")");
  return result + "static_assert(alignof(" + type.name + ") == 1);\n";
}

}  // namespace

void writeLayout(Type const& type, Code& code) {
  ClassParts parts;
  for (Attribute const& attribute : type.attributes) writeAttribute(type, attribute, parts);
  std::string const base = type.base ? type.base.cpp : "Mox::NrcPtrInterface";
  code.source += proof(type);
  // A layout without a base in the model still derives from one, and the same name goes to
  // writeClass, so that its table points to a base table too.
  writeClass(type, parts,
             fill(R"(class @api@ @class@ : public @base@ {
 public:
  using GenericIf_ = Mox::LayoutIf<@class@@baseIf@>;
  using _Type = Mox::LayoutType<@class@>;

@common@
  @class@() = default;
@operations@@private@};
)",
                  {{"base", base}, {"baseIf", type.base ? ", " + base + "::GenericIf_" : ""}}),
             base, "", code);
  if (type.printed) {
    code.header += "\n@api@ std::ostream& operator<<(std::ostream& stream, " + type.name +
                   " const* layout);\n";
  }
}

}  // namespace modelc
