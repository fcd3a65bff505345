/*
 * Writes the C++ class of one value type, its declaration into Code::header and its tables into
 * Code::source. The constructor of ValueWriter walks the attributes once, in the order of the
 * model, and each adds its pieces to string members such as accessors, fields and rows. emit then
 * only puts these strings into one class text, so the attributes must have been written before.
 * The generated class parses text and reads logs by way of the type table that writeTable defines
 * from the rows.
 */
#include "modelc/Writer.h"

namespace modelc {

// Without rows no array is defined and the table gets {} for it. This has to agree with
// privatePart, which declares moxRows only when there are rows.
std::string writeTable(File const& file, Type const& type, std::string const& base,
                       std::string const& rows) {
  std::string const attributes =
      rows.empty() ? ""
                   : fill("constinit Mox::MoxAttr const @class@::moxRows[] = {\n@rows@};\n",
                          {{"rows", rows}, {"class", type.name}});
  return "\n" + attributes +
         fill(R"(constinit Mox::TypeTable const @class@::moxTable = {
    "@ns@::@class@", Mox::TypeTable::Kind::@kind@, sizeof(@class@), @base@, @rows@, &_fwkType};
Mox::MoxType* @class@::_fwkType() { return Mox::typeObject<_Type>(moxTable); }
)",
              {{"ns", file.nameSpace},
               {"class", type.name},
               {"kind", type.kind},
               {"base", base.empty() ? "nullptr" : "&" + base + "::moxTable"},
               {"rows", rows.empty() ? "{}" : "moxRows"}});
}

namespace {

// Empty lines stay empty instead of becoming two blanks.
std::string indented(std::string const& text) {
  std::string result;
  bool lineStarts = true;
  for (char c : text) {
    if (lineStarts && c != '\n') result += "  ";
    result += c;
    lineStarts = c == '\n';
  }
  return result;
}

// Writes one record, attribute by attribute.
class ValueWriter {
 public:
  ValueWriter(Library const& library, File const& file, Type const& type)
      : library_(library), file_(file), type_(type), nextId_(library.firstId(file, type)) {
    // A copy, because taking removes options and the type is const.
    Options options = type.options;
    // When both are given, 'no comparison' is taken and 'equality only' stays behind for finish to
    // raise on.
    comparison_ = options.take("no comparison")   ? Comparison::none
                  : options.take("equality only") ? Comparison::equality
                                                  : Comparison::order;
    defaultOnly_ = options.take("default only");
    options.finish("a value");
    // Comes last, as writeMember already needs defaultOnly_ for its rows.
    for (Attribute const& attribute : type.attributes) write(attribute);
  }

  void emit(Code& code) const;

 private:
  // none writes no operator, equality writes ==, and order writes <=> and with it ==.
  enum class Comparison { none, equality, order };

  void write(Attribute const& attribute);
  void writeMember(Attribute const& attribute, Options& options);
  void writeSeries(Attribute const& attribute);
  void writeBits(Attribute const& attribute, std::pair<std::string, std::string> const& bits);
  std::string constructor() const;
  std::string privatePart() const;
  std::string comparison() const;

  void row(std::string const& text) { rows_ += "    " + text + ",\n"; }
  // Each row takes the next number, constants and the single members of a series included, so an
  // attribute put in the middle of a model shifts the numbers of those behind it.
  std::string nextId() { return std::to_string(nextId_++); }

  // Held by reference, so library, file and type must outlive the writer; writeValue makes and
  // uses it within one expression.
  Library const& library_;
  File const& file_;
  Type const& type_;
  int nextId_;
  Comparison comparison_;
  bool defaultOnly_;

  std::string constants_;
  std::string accessors_;
  std::string fields_;
  std::string rows_;
  std::string parameters_;  // of the constructor
  std::string initialisers_;
  std::string check_;
  std::vector<std::string> compared_;  // what stands for each member in a comparison
  bool plainComparison_ = true;
};

// The first option that matches decides the kind of attribute. What that branch does not use stays
// in options, and the finish at the end raises on it.
void ValueWriter::write(Attribute const& attribute) {
  Options options = attribute.options;
  Fields names = fieldsOf(library_, file_, type_, attribute);
  if (options.take("constant")) {
    constants_ += fill("  static constexpr @type@ @name@ = @initial@;\n", names);
    row(fill("Mox::constantRow<&@class@::@name@>(\"@name@\", ", names) + nextId() + ")");
  } else if (auto const hashed = options.takeArguments("hash of")) {
    // 'hash of id' makes the getter return id_, so the hash has no field of its own.
    accessors_ +=
        fill("  constexpr @type@ @name@() const { return ", names) + hashed->front() + "_; }\n";
    row(fill("Mox::getterRow<&@class@::@name@>(\"@name@\", ", names) + nextId() +
        ", Mox::MoxAttr::Kind::hash)");
  } else if (auto const series = options.takeArguments("byte of")) {
    names.insert(names.end(), {{"key", cppType(attribute.key)}, {"series", series->front()}});
    accessors_ += fill(R"(  @type@ @name@(@key@ index) const { return @series@_[place(index)]; }
  void @name@Is(@key@ index, @type@ value) { @series@_[place(index)] = value; }
  /// A value keeps all its bytes, so this raises.
  [[noreturn]] void @name@Del(@key@) {
    Mox::GenericIf::throwOpNotSupportedException("@name@", Mox::GenericIf::AttributeOp::del, false);
  }
)",
                       names);
    row(fill("Mox::indexedRow<@class@, @key@, @type@, &@class@::@name@, &@class@::@name@Is>(",
             names) +
        "\"" + attribute.name + "\", " + nextId() + ")");
    // The limit comes from the type of the array, so it follows the length of the series by
    // itself. place may stand before the array in the class because function bodies see all
    // members.
    fields_ += fill(R"(  static std::size_t place(std::size_t index) {
    if (index >= std::tuple_size_v<decltype(@series@_)>) {
      Mox::throwRangeException("@class@::@name@ has no such index");
    }
    return index;
  }

)",
                    names);
  } else if (auto const bit = options.takeRange("bit")) {
    writeBits(attribute, *bit);
  } else if (auto const bits = options.takeRange("bits")) {
    writeBits(attribute, *bits);
  } else if (attribute.series) {
    writeSeries(attribute);
  } else {
    writeMember(attribute, options);
  }
  options.finish("an attribute of a value");
}

void ValueWriter::writeMember(Attribute const& attribute, Options& options) {
  if (!type_.base.empty()) {
    // The bits of such a value need no storage here, as they work through value() and valueIs().
    throw ModelError(attribute.place, "a value with a base has only bits of it, no members");
  }
  Fields names = fieldsOf(library_, file_, type_, attribute);
  bool const fixed = options.take("fixed");
  auto const range = options.takeRange("within");

  accessors_ += fill("  constexpr @parameter@ @name@() const { return @name@_; }\n", names);
  if (range && !fixed) {
    // The setter builds a temporary from the new value, so that the constructor's moxCheck raises
    // before the member has changed.
    accessors_ += fill(R"(  void @set@(@parameter@ value) {
    if (value != @name@_) @name@_ = @class@(value).@name@_;
  }
)",
                       names);
  } else if (!fixed) {
    accessors_ += fill("  constexpr void @set@(@parameter@ value) { @name@_ = value; }\n", names);
  }
  if (range) {
    names.insert(names.end(), {{"low", range->first}, {"high", range->second}});
    check_ = fill(R"(
  /// Raises a range error when the value is beyond its limits.
  constexpr void moxCheck() const {
    if (!Mox::within(@name@_, @low@, @high@)) {
      Mox::throwRangeException(
          "@class@::@name@ < @class@::@low@ or > @class@::@high@ not allowed");
    }
  }
)",
                  names);
  }

  fields_ +=
      fill(attribute.initial.empty() ? "  @type@ @name@_{};\n" : "  @type@ @name@_ = @initial@;\n",
           names);
  // A fixed member has no setter to name, so its row has just the member.
  row(fill(fixed ? "Mox::memberRow<&@class@::@name@_>(\"@name@\", "
                 : "Mox::memberRow<&@class@::@name@_, &@class@::@set@>(\"@name@\", ",
           names) +
      nextId() + (defaultOnly_ ? ", false)" : ", true)"));
  // parameters_ and initialisers_ grow together with fields_, so the constructor initialises the
  // members in the order of their declaration.
  parameters_ += (parameters_.empty() ? "" : ", ") + fill("@parameter@ @name@", names);
  initialisers_ += (initialisers_.empty() ? "" : ", ") + fill("@name@_(@name@)", names);
  bool const plain = library_.compares(file_, attribute.type);
  plainComparison_ = plainComparison_ && plain;
  // A member whose type has no operators is compared by its value(): 'id_' becomes 'id_.value()'.
  // One such member is enough to make comparison() write the operators out.
  compared_.push_back(attribute.name + (plain ? "_" : "_.value()"));
}

// 'byte' with 16 members becomes one array byte_ with the accessors byte0 to byte15, each with a
// row and a number of its own. The constructor has no parameters for them; they start from {} and
// change through their setters.
void ValueWriter::writeSeries(Attribute const& attribute) {
  for (int i = 0; i < attribute.series; ++i) {
    Fields const names = {{"type", cppType(attribute.type)},
                          {"class", type_.name},
                          {"series", attribute.name},
                          {"i", std::to_string(i)},
                          {"name", attribute.name + std::to_string(i)}};
    accessors_ += fill(R"(  constexpr @type@ @name@() const { return @series@_[@i@]; }
  constexpr void @name@Is(@type@ value) { @series@_[@i@] = value; }
)",
                       names);
    row(fill("Mox::seriesRow<&@class@::@series@_, @i@>(\"@name@\", ", names) + nextId() + ")");
  }
  fields_ += fill("  std::array<@type@, @count@> @series@_{};\n",
                  {{"type", cppType(attribute.type)},
                   {"count", std::to_string(attribute.series)},
                   {"series", attribute.name}});
}

// A view of some bits of the value.
void ValueWriter::writeBits(Attribute const& attribute,
                            std::pair<std::string, std::string> const& bits) {
  Fields names = fieldsOf(library_, file_, type_, attribute);
  // 'bit 3' arrives as the pair 3 and 3 and becomes Mox::Bits<3, 3>.
  names.emplace_back("bits", "Mox::Bits<" + bits.first + ", " + bits.second + ">");
  accessors_ += fill(R"(  constexpr @type@ @name@() const { return @bits@::get<@type@>(value()); }
  constexpr void @set@(@parameter@ field) { valueIs(@bits@::set(value(), field)); }
)",
                     names);
  row(fill("Mox::getterRow<&@class@::@name@, &@class@::@set@>(\"@name@\", ", names) + nextId() +
      ", Mox::MoxAttr::Kind::view)");
}

std::string ValueWriter::constructor() const {
  if (!type_.base.empty()) {
    // The constructors are inherited under the last part of the base's name: 'A::B' gives 'using
    // A::B::B;'. Without a scope rfind returns npos, and npos + 1 takes the whole name.
    std::string const name = type_.base.substr(type_.base.rfind(':') + 1);
    return "  using " + type_.base + "::" + name + ";\n";
  }
  if (defaultOnly_ || parameters_.empty()) return "";
  // No comma means one parameter; explicit then keeps the value from being made silently from its
  // member's type.
  bool const one = parameters_.find(',') == std::string::npos;
  return fill("  @explicit@constexpr @class@(@parameters@)@break@: @initialisers@ {@checks@}\n",
              {{"explicit", one ? "explicit " : ""},
               {"break", one ? " " : "\n      "},
               {"class", type_.name},
               {"parameters", parameters_},
               {"initialisers", initialisers_},
               {"checks", check_.empty() ? "" : " moxCheck(); "}});
}

std::string ValueWriter::comparison() const {
  if (comparison_ == Comparison::none) return "";
  std::string const operators =
      comparison_ == Comparison::order ? "auto operator<=>" : "bool operator==";
  // A defaulted <=> brings a defaulted == along, so one declaration is enough.
  if (plainComparison_) {
    return fill("\n  friend constexpr @operator@(@class@ const&, @class@ const&) = default;\n",
                {{"operator", operators}, {"class", type_.name}});
  }
  std::string a;
  std::string b;
  // Builds the two lists for the tuples, such as 'a.id_, a.kind_.value()' and the same with b.
  for (std::string const& member : compared_) {
    a += (a.empty() ? "a." : ", a.") + member;
    b += (b.empty() ? "b." : ", b.") + member;
  }
  std::string result = "\n";
  for (char const* sign : {"==", "<=>"}) {
    // A written-out <=> brings no == with it, so == is written for both kinds and <=> only for
    // order.
    if (sign[0] == '<' && comparison_ == Comparison::equality) break;
    result += fill(R"(  friend constexpr auto operator@sign@(@class@ const& a, @class@ const& b) {
    return std::tuple(@a@) @sign@ std::tuple(@b@);
  }
)",
                   {{"sign", sign}, {"class", type_.name}, {"a", a}, {"b", b}});
  }
  return result;
}

std::string ValueWriter::privatePart() const {
  // Each attribute adds at least one row, so no rows also means no fields.
  if (rows_.empty()) return "";
  return "\n private:\n  static Mox::MoxAttr const moxRows[];\n" +
         (fields_.empty() ? "" : "\n" + fields_);
}

void ValueWriter::emit(Code& code) const {
  NestedEnum enums;
  for (Enum const& enumeration : type_.enums) {
    NestedEnum const more = nestedEnum(library_, file_, type_.name, enumeration);
    enums.before += "\n" + more.before;
    enums.inside += indented(more.inside) + "\n";
    enums.behind += more.behind;
    enums.source += more.source;
  }
  // A wrapper derives from that of the base where the model has both.
  bool const derived = !type_.base.empty() && library_.find(file_, type_.base);
  // Nested enumerations come first in the class so that constants and accessors can use them. A
  // value with limits also calls moxCheck after parsing a text, since that constructor does not go
  // through the one with parameters.
  code.header += enums.before +
                 fill(R"(
@doc@class @api@ @class@@derivation@ {
 public:
  using MoxRecord = @class@;
  using GenericIf_ = Mox::ValueIf<@class@@baseIf@>;
  using _Type = Mox::ValueType<@class@, GenericIf_>;

@enums@@constants@  static Mox::TypeTable const moxTable;
  static Mox::MoxType* _fwkType();
  Mox::MoxType* fwkType() const { return _fwkType(); }

  constexpr @class@() = default;
@constructor@  @class@(Mox::String8::IteratorConst& at, Mox::String8::IteratorConst const& end) {
    Mox::parseRecord(moxTable, this, at, end);
@parsed@  }
  @class@(Mox::NboAttrLog::In* in, Mox::StreamBogon) { Mox::readRecord(moxTable, in, this); }
@accessors@@comparison@@check@@private@};
)",
                      {{"derivation", type_.base.empty() ? "" : " : public " + type_.base},
                       {"baseIf", derived ? ", " + type_.base + "::GenericIf_" : ""},
                       {"enums", enums.inside},
                       {"constants", constants_.empty() ? "" : constants_ + "\n"},
                       {"constructor", constructor()},
                       {"parsed", check_.empty() ? "" : "    moxCheck();\n"},
                       {"accessors", accessors_.empty() ? "" : "\n" + accessors_},
                       {"comparison", comparison()},
                       {"check", check_},
                       {"private", privatePart()},
                       {"api", library_.api()},
                       {"doc", type_.doc},
                       {"class", type_.name}}) +
                 enums.behind;
  // A base goes into the table even when it is not in this library, so it must have a moxTable of
  // its own.
  code.source += enums.source + writeTable(file_, type_, type_.base, rows_);
}

}  // namespace

void writeValue(Library const& library, File const& file, Type const& type, Code& code) {
  ValueWriter(library, file, type).emit(code);
}

}  // namespace modelc
