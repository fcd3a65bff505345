/*
 * Writes the C++ class of a value type. Constructing a ValueWriter walks the attributes once and
 * gathers declarations, table rows, members and limit checks; emit then adds constructors and
 * comparisons and hands the whole to writeClass. The walk follows the order of the model, which
 * thereby fixes the order of the fields, the constructor's parameters and the table rows. A type
 * with a base inherits the constructors of that base.
 */
#include <algorithm>

#include "modelc/write/Writer.h"

namespace modelc {

namespace {

using Kind = Attribute::Kind;
using Comparison = Type::Comparison;

// The type that has the members: itself, or its lowest base.
Type const& memberHolder(Type const& type) {
  return type.base ? memberHolder(*type.base.type) : type;
}

// Whether constructors must call `moxCheck`.
bool checksWhenMade(Type const& type) {
  // The limits that count are those of the lowest base, as is the choice to check on receipt
  // instead. A derived class thus calls the moxCheck that it inherits.
  return !memberHolder(type).checkedOnReceipt &&
         std::ranges::any_of(memberHolder(type).attributes,
                             [](Attribute const& member) { return member.limits.has_value(); });
}

// Writes one record, attribute by attribute.
class ValueWriter {
 public:
  explicit ValueWriter(Type const& type) : type_(type) {
    for (Attribute const& attribute : type.attributes) write(attribute);
  }

  void emit(Code& code) const;

 private:
  void write(Attribute const& attribute);
  void writeMember(Attribute const& attribute, Fields const& names);
  void writeSeries(Attribute const& attribute);
  void writeByte(Fields const& names);
  std::string constructor() const;
  std::string comparison() const;

  // Held by reference, while members_ holds pointers into its attributes: the type must outlive
  // the writer and stay unchanged meanwhile.
  Type const& type_;
  ClassParts parts_;
  std::vector<Attribute const*> members_;
  std::string checks_;  // of the members' limits
};

void ValueWriter::write(Attribute const& attribute) {
  Fields names = fieldsOf(type_, attribute);
  // Bits 4 and 7 as the lowest and the highest give `Mox::Bits<4, 7>`.
  names.insert(names.end(), {{"source", attribute.source},
                             {"key", attribute.key.cpp},
                             {"bits", "Mox::Bits<" + std::to_string(attribute.lowBit) + ", " +
                                          std::to_string(attribute.highBit) + ">"}});
  switch (attribute.kind) {
    case Kind::constant:
      return parts_.addConstant(names);
    case Kind::series:
      return writeSeries(attribute);
    case Kind::byte:
      return writeByte(names);
    case Kind::hash:
      parts_.operations +=
          fill("@doc@  constexpr @type@ @name@() const { return @source@_; }\n", names);
      return parts_.addRow(
          R"(getterRow<&@class@::@name@>("@name@", @id@, Mox::MoxAttr::Kind::hash))", names);
    case Kind::bits:
      // The setter goes through valueIs, so that whatever that does on a change is done here too.
      // The `&` behind the parameters keeps callers from setting a field of a temporary, where the
      // change would be lost.
      parts_.operations +=
          fill(R"(@doc@  constexpr @type@ @name@() const { return @bits@::get<@type@>(value()); }
  constexpr void @set@(@parameter@ field) & { valueIs(@bits@::set(value(), field)); }
)",
               names);
      return parts_.addViewRow(names);
    default:
      return writeMember(attribute, names);
  }
}

void ValueWriter::writeMember(Attribute const& attribute, Fields const& names) {
  members_.push_back(&attribute);
  // The check for moxCheck looks at the field itself; the setter's, below, looks at the new value
  // before it is stored.
  checks_ += limitCheck(type_, attribute, attribute.name + "_");
  parts_.fields += fill("  @type@ @name@_{@initial@};\n", names);
  parts_.operations +=
      fill("@doc@  constexpr @result@ @name@() const { return @name@_; }\n", names);
  if (!attribute.readOnly) {
    std::string const check = setterCheck(type_, attribute);
    parts_.operations += fill("  constexpr void @set@(@parameter@ value) & {" +
                                  (check.empty() ? " @name@_ = value; }\n"
                                                 : "\n" + check + "    @name@_ = value;\n  }\n"),
                              names);
  }
  // A read-only member has neither a setter nor its address in the row. The last argument is false
  // for a defaultOnly type, to which constructor() gives no constructor from its members.
  parts_.addRow(std::string("memberRow<&@class@::@name@_") +
                    (attribute.readOnly ? "" : ", &@class@::@set@") + R"(>("@name@", @id@, )" +
                    (type_.defaultOnly ? "false)" : "true)"),
                names);
}

void ValueWriter::writeSeries(Attribute const& attribute) {
  parts_.operations += indented(attribute.doc);
  for (int i = 0; i < attribute.count; ++i) {
    // An attribute `word` with id 5 and count 3 becomes word0, word1 and word2 with ids 5, 6 and
    // 7, each reaching one place of the array word_. The documentation stands once, in front of
    // the first.
    Attribute one = attribute;
    one.name += std::to_string(i);
    one.id += i;
    Fields names = fieldsOf(type_, one);
    names.insert(names.end(), {{"series", attribute.name}, {"i", std::to_string(i)}});
    parts_.operations += fill(R"(  constexpr @result@ @name@() const { return @series@_[@i@]; }
  constexpr void @set@(@parameter@ value) & { @series@_[@i@] = value; }
)",
                              names);
    parts_.addRow(R"(seriesRow<&@class@::@series@_, @i@>("@name@", @id@))", names);
  }
  parts_.fields +=
      fill("  std::array<@type@, " + std::to_string(attribute.count) + "> @name@_{};\n",
           fieldsOf(type_, attribute));
}

void ValueWriter::writeByte(Fields const& names) {
  parts_.operations +=
      fill(R"(@doc@  @type@ @name@(@key@ index) const { return @source@_[@name@Place(index)]; }
  void @set@(@key@ index, @parameter@ value) & { @source@_[@name@Place(index)] = value; }
  /// A value keeps all its bytes, so this raises.
  [[noreturn]] void @name@Del(@key@) {
    Mox::GenericIf::throwOpNotSupportedException("@name@", Mox::GenericIf::AttributeOp::del, false);
  }
)",
           names);
  parts_.addRow(
      R"(indexedRow<@class@, @key@, @type@, &@class@::@name@, &@class@::@set@>("@name@", @id@))",
      names);
  // Placed before the fields gathered so far, so that the function precedes them in the private
  // part. Getter and setter both index through it, and since it takes a size_t, a negative index
  // turns into a huge one and raises too.
  parts_.fields.insert(0, fill(R"(  std::size_t @name@Place(std::size_t index) const {
    if (index >= @source@_.size()) {
      Mox::throwRangeException("@class@::@name@ has no such index");
    }
    return index;
  }

)",
                               names));
}

std::string ValueWriter::constructor() const {
  // A using-declaration takes over the base's constructors, with the checks that they make.
  if (type_.base) return "  using " + type_.base.cpp + "::" + type_.base->name + ";\n";
  if (type_.defaultOnly || members_.empty()) return "";
  std::string parameters;
  std::string initialisers;
  // Members `a` and `b` give the initialisers `a_(a), b_(b)`, in the order of the fields, which is
  // the order in which C++ initialises them.
  for (Attribute const* const member : members_) {
    std::string const comma = parameters.empty() ? "" : ", ";
    parameters += comma + member->type.parameter() + " " + member->name;
    initialisers += comma + member->name + "_(" + member->name + ")";
  }
  // Explicit, so that a bare member value does not convert to the record by itself.
  bool const one = members_.size() == 1;
  // No value for `class` is given here; that name stays until writeClass fills the whole text.
  return fill("  @explicit@constexpr @class@(@parameters@)@break@: @initialisers@ {@checks@}\n",
              {{"explicit", one ? "explicit " : ""},
               {"break", one ? " " : "\n      "},
               {"parameters", parameters},
               {"initialisers", initialisers},
               {"checks", checksWhenMade(type_) ? " moxCheck(); " : ""}});
}

std::string ValueWriter::comparison() const {
  if (type_.comparison == Comparison::none) return "";
  // A member whose type has no operators is compared by its number.
  bool plain = true;
  std::string own;
  std::string other;
  for (Attribute const& member : type_.attributes) {
    if (!member.isStored()) continue;
    bool const compares = member.type->comparison != Comparison::none;
    plain = plain && compares;
    // With `a` of a type that has operators and `b` of one that has none, the lists read `a_,
    // b_.value()` and `other.a_, other.b_.value()`. One such member is enough to rule out the
    // defaulted operators.
    std::string const compared = member.name + (compares ? "_" : "_.value()");
    own += (own.empty() ? "" : ", ") + compared;
    other += (other.empty() ? "other." : ", other.") + compared;
  }
  std::string text = "\n";
  // The signs that follow from the first are declared too, so that a caller can name them.
  auto const add = [&](char const* result, char const* sign,
                       std::initializer_list<char const*> following) {
    text += fill(plain ? "  @result@ operator@sign@(@class@ const&) const = default;\n"
                       : R"(  constexpr @result@ operator@sign@(@class@ const& other) const {
    return std::tuple(@own@) @sign@ std::tuple(@other@);
  }
)",
                 {{"result", result}, {"sign", sign}, {"own", own}, {"other", other}});
    for (char const* const next : following) {
      text += fill("  bool operator@sign@(@class@ const&) const = default;\n", {{"sign", next}});
    }
  };
  // An ordered type gets both: a `<=>` with a body of its own does not bring `==` along.
  add("bool", "==", {"!="});
  if (type_.comparison == Comparison::order) add("auto", "<=>", {"<", "<=", ">", ">="});
  return text;
}

void ValueWriter::emit(Code& code) const {
  // A wrapper derives from that of the base where the model has both.
  bool const derived = type_.base && !type_.base->byHand();
  std::string const check = R"(
  /// Raises a range error when the value is beyond its limits.
  constexpr void moxCheck() const {
)" + checks_ + "  }\n";
  // The names common, operations and private have no value here and are left for writeClass. In
  // the constructor that parses text, moxCheck has to come last, when the fields have their
  // values.
  writeClass(type_, parts_,
             fill(R"(class @api@ @class@@derivation@ {
 public:
  using MoxRecord = @class@;
  using GenericIf_ = Mox::ValueIf<@class@@baseIf@>;
  using _Type = Mox::ValueType<@class@, GenericIf_>;

@common@
  constexpr @class@() = default;
@constructor@  @class@(Mox::String8::IteratorConst& at, Mox::String8::IteratorConst const& end) {
    Mox::parseRecord(moxTable, this, at, end);
@parsed@  }
  @class@(Mox::NboAttrLog::In* in, Mox::StreamBogon) { Mox::readRecord(moxTable, in, this); }
@operations@@comparison@@check@@private@};
)",
                  {{"derivation", type_.base ? " : public " + type_.base.cpp : ""},
                   {"baseIf", derived ? ", " + type_.base.cpp + "::GenericIf_" : ""},
                   {"constructor", constructor()},
                   {"parsed", checksWhenMade(type_) ? "    moxCheck();\n" : ""},
                   {"comparison", comparison()},
                   {"check", checks_.empty() ? "" : check}}),
             type_.base.cpp,
             memberHolder(type_).checkedOnReceipt ? "    .isCheckedOnReceipt = true,\n" : "", code);
}

}  // namespace

// The writer lives only for this statement, within the life of `type`.
void writeValue(Type const& type, Code& code) { ValueWriter(type).emit(code); }

}  // namespace modelc
