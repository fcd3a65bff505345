/*
 * Generates the class for a layout, whose fields lie at stated places in memory without padding.
 * The constructor of LayoutWriter reads the options and sorts each attribute into strings for
 * constants, accessors, fields and table rows; emit then joins these into the header and the
 * source. Alongside, the constructor gathers static assertions, so that the C++ compiler checks
 * the places given in the model against the real sizes.
 */
#include "modelc/Writer.h"

namespace modelc {

namespace {

// Writes one layout, attribute by attribute.
class LayoutWriter {
 public:
  // The whole translation happens here, so an object that exists is ready for emit. Attributes
  // take consecutive numbers from firstId on, whatever their kind, so inserting one shifts those
  // behind it.
  LayoutWriter(Library const& library, File const& file, Type const& type)
      : library_(library), file_(file), type_(type), nextId_(library.firstId(file, type)) {
    // A copy, since taking options must leave the model as it is.
    Options options = type.options;
    auto const size = options.takeArguments("size");
    if (!size) throw ModelError(type.place, "a layout needs its size");
    printed_ = options.take("printed");
    options.finish("a layout");

    // The fields of a derived layout begin where its base ends.
    end_ = type.base.empty() ? "0" : "sizeof(" + type.base + ")";
    for (Attribute const& attribute : type.attributes) write(attribute);
    // First the fields must fill the stated size, then the class itself must have that size. The
    // second step also catches bytes that no field accounts for.
    endsAt(size->front());
    endsAt("sizeof(" + type.name + ")");
  }

  void emit(Code& code) const;

 private:
  void write(Attribute const& attribute);

  // Compares text, not numbers, and asserts only where the two differ. A U8 at 0 and a U16 at 1
  // with size 3 give 0 + sizeof(std::uint8_t) == 1, then 1 + sizeof(std::uint16_t) == 3, then 3 ==
  // sizeof of the class. Going on from `place` keeps each assertion short and tied to one field.
  void endsAt(std::string const& place) {
    if (end_ != place) proof_ += "static_assert(" + end_ + " == " + place + ");\n";
    end_ = place;
  }

  Library const& library_;
  File const& file_;
  Type const& type_;
  int nextId_;
  bool printed_;

  std::string constants_;
  std::string accessors_;
  std::string fields_;
  std::string rows_;
  std::string end_;  // of the fields so far
  std::string proof_;
};

void LayoutWriter::write(Attribute const& attribute) {
  Options options = attribute.options;
  Fields names = fieldsOf(library_, file_, type_, attribute);
  names.emplace_back("id", std::to_string(nextId_++));
  std::string row;
  // The first option that matches decides the kind. Only a field at a place moves end_; constants,
  // views and computed attributes take no room.
  if (options.take("constant")) {
    constants_ += fill("  static constexpr @type@ @name@{@initial@};\n", names);
    row = R"(constantRow<&@class@::@name@>("@name@", @id@))";
  } else if (auto const place = options.takeArguments("at")) {
    endsAt(place->front());
    end_ += fill(" + sizeof(@type@)", names);
    fields_ += fill("  @type@ @name@_{};\n", names);
    accessors_ += fill(R"(  @type@ @name@() const { return @name@_; }
  void @set@(@parameter@ value) { @name@_ = value; }
)",
                       names);
    row = R"(memberRow<&@class@::@name@_, &@class@::@set@>("@name@", @id@, false))";
  } else if (auto const part = options.takeArguments("view of")) {
    // For "flags.role" the getter returns flags_.role() and the setter calls flags_.roleIs(value),
    // so the field's type must offer both. The inner fill leaves @field@ and @part@ standing for
    // the outer one.
    std::size_t const dot = part->front().find('.');
    if (dot == std::string::npos) {
      throw ModelError(attribute.place, "expected 'view of FIELD.PART'");
    }
    accessors_ +=
        fill(fill(R"(  @type@ @name@() const { return @field@_.@part@(); }
  void @set@(@parameter@ value) { @field@_.@part@Is(value); }
)",
                  names),
             {{"field", part->front().substr(0, dot)}, {"part", part->front().substr(dot + 1)}});
    row =
        R"(getterRow<&@class@::@name@, &@class@::@set@>("@name@", @id@, Mox::MoxAttr::Kind::view))";
  } else if (options.take("computed")) {
    // A computed attribute is only declared, so its body has to be written by hand. When read only
    // it has no setter, and the row must not name one.
    bool const readOnly = options.take("read only");
    accessors_ += fill("  @type@ @name@() const;\n", names);
    if (!readOnly) accessors_ += fill("  void @set@(@parameter@ value);\n", names);
    row = "getterRow<&@class@::@name@" + std::string(readOnly ? "" : ", &@class@::@set@") +
          R"(>("@name@", @id@, Mox::MoxAttr::Kind::computed))";
  } else {
    throw ModelError(attribute.place,
                     "a layout's attribute is at a place, constant, a view or computed");
  }
  options.finish("an attribute of a layout");
  rows_ += "    Mox::" + fill(row, names) + ",\n";
}

void LayoutWriter::emit(Code& code) const {
  // Without a base of its own the class derives from Mox::NrcPtrInterface, and its GenericIf_
  // names no base interface. The private part hangs on rows_ alone, which loses no field, since an
  // attribute that adds a field adds a row too.
  bool const derived = !type_.base.empty();
  code.header += fill(
      R"(
@doc@class @api@ @class@ : public @base@ {
 public:
  using GenericIf_ = Mox::LayoutIf<@class@@baseIf@>;
  using _Type = Mox::LayoutType<@class@>;

@constants@  static Mox::TypeTable const moxTable;
  static Mox::MoxType* _fwkType();
  Mox::MoxType* fwkType() const { return _fwkType(); }

  @class@() = default;
@accessors@@private@};
)",
      {{"base", derived ? type_.base : "Mox::NrcPtrInterface"},
       {"baseIf", derived ? ", " + type_.base + "::GenericIf_" : ""},
       {"constants", constants_.empty() ? "" : constants_ + "\n"},
       {"accessors", accessors_.empty() ? "" : "\n" + accessors_},
       {"private",
        rows_.empty() ? "" : "\n private:\n  static Mox::MoxAttr const moxRows[];\n\n" + fields_},
       {"api", library_.api()},
       {"doc", type_.doc},
       {"class", type_.name}});
  if (printed_) {
    code.header +=
        fill("\n@api@ std::ostream& operator<<(std::ostream& stream, @class@ const* layout);\n",
             {{"api", library_.api()}, {"class", type_.name}});
  }
  // The alignment of 1 means that the compiler has no cause to pad between fields or at the end,
  // which the sums of sizes rely on.
  code.source += fill(R"(
// Each field begins where the one before it ends, so none can lie elsewhere.
@proof@static_assert(alignof(@class@) == 1);
)",
                      {{"proof", proof_}, {"class", type_.name}}) +
                 writeTable(file_, type_, derived ? type_.base : "Mox::NrcPtrInterface", rows_);
}

}  // namespace

void writeLayout(Library const& library, File const& file, Type const& type, Code& code) {
  LayoutWriter(library, file, type).emit(code);
}

}  // namespace modelc
