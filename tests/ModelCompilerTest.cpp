// Runs the model compiler as the build does.

#include <gtest/gtest.h>
#include <stdlib.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>

namespace {

// Gives each test a fresh temporary folder, in which compile() writes the model files and runs the
// compiler, and from which written() reads what was generated. Runs within one test share the
// folder, so a later run finds the output of an earlier one.
class ModelCompiler : public testing::Test {
 protected:
  ModelCompiler() {
    // An array and not a pointer to the literal, as mkdtemp replaces the six X in place to make
    // the name unique.
    char name[] = "/tmp/modelc-XXXXXX";
    folder_ = mkdtemp(name);
  }
  ~ModelCompiler() override { std::filesystem::remove_all(folder_); }

  /// What the compiler says to a model file, which may use that of another library. A build stops
  /// only if it fails as well. Each of `files` has the same text.
  std::string compile(std::string const& model, std::vector<std::string> const& files = {"Net"}) {
    // Collects the names relative to the folder that the command names separately. The compiler's
    // messages repeat them in this form, as in 'Net.model:1:'.
    std::string names;
    for (std::string const& file : files) {
      // The blank ends each name and also keeps the last one apart from '--uses': Net and
      // inner/Net give 'Net.model inner/Net.model '.
      names += file + ".model ";
      // A file such as inner/Net needs its folder first, since opening a stream creates none. For
      // a plain Net the parent is the temporary folder itself, and the call changes nothing.
      std::filesystem::create_directories((folder_ / file).parent_path());
      // The stream is a temporary, closed at the end of the statement, so the text is complete
      // before the compiler starts. Opening it truncates, so a second call replaces the model of
      // the first.
      std::ofstream(folder_ / (file + ".model")) << model;
    }
    // The types that the cases borrow, with properties that the messages rely on. Speed has no 0,
    // so an attribute of it needs a default; Hops refuses 41; Pair can't be made from one number;
    // Frame ends after one byte, so a layout based on it with one more byte needs size 2; Number
    // can't be compared; Device has the constructor argument slot. A change here can change the
    // expected messages.
    std::ofstream(folder_ / "Used.model") << "namespace Used\n"
                                             "enum Speed: slow = 1, fast\n"
                                             "value Hops\n  U8 value = 1, within 1 .. 40\n"
                                             "value Pair\n  U8 a\n  U8 b\n"
                                             "layout Frame, size 1\n  U8 kind, at 0\n"
                                             "value Number, no comparison\n  U8 value, fixed\n"
                                             "entity Device\n  U8 slot, argument\n";
    // The arguments are the output folder, the folder of the models, the name that netModels.cpp
    // begins with, the models to compile and, behind '--uses', the one that is only referred to.
    // The pipe would carry standard output alone, so 2>&1 sends the errors into it as well.
    std::string const command = MODELC " " + (folder_ / "out").string() + " " + folder_.string() +
                                " net " + names + "--uses Used.model 2>&1";
    FILE* const pipe = popen(command.c_str(), "r");
    std::string said;
    // An int holds each byte value as well as EOF; in a char, a byte of 0xff could pass for the
    // end. Reading to the end before pclose() keeps the compiler from being cut off while it still
    // writes.
    for (int c; (c = std::fgetc(pipe)) != EOF;) said += static_cast<char>(c);
    // pclose() waits for the compiler and returns its status, zero for success. Words with a zero
    // status would let the build go on, and a silent failure would leave no reason, so both fail
    // here. The check is not fatal, and the caller still gets the text to compare.
    EXPECT_EQ(pclose(pipe) != 0, said != "") << said;
    return said;
  }

  // The text of a generated file, named relative to the output folder. A file that doesn't exist
  // gives an empty text and no failure of its own, so a caller notices it only by the parts it
  // looks for.
  std::string written(char const* file) const {
    std::ostringstream text;
    text << std::ifstream(folder_ / "out" / file).rdbuf();
    return text.str();
  }

  // Its subfolder 'out' is left to the compiler to create, which lets a test see whether anything
  // was written.
  std::filesystem::path folder_;
};

TEST_F(ModelCompiler, TellsWhereAModelIsWrongAndWhatItExpected) {
  struct {
    char const* model;  // behind the line that names its namespace
    char const* message;
  } const cases[] = {
      // Grammar.
      {"\nport Port", "3: expected namespace, include, enum, value, layout or entity"},
      {"value", "2: expected the type's name"},
      {"  U8 number", "2: expected a type to belong to before 'U8'"},
      {"value Port\n  U8  # no name", "3: expected an attribute's name"},
      {"value Port\n  U8 number 3", "3: expected the end of the line before '3'"},
      {"value Port\n  U8 number, within 1 to 3", "3: expected 'within LOW .. HIGH'"},
      {"value Port\n  U8 number,\n    fixed\n  U8 speed, quick",
       "5: an attribute of a value has no option 'quick'"},
      {"value Port\n  U8 number  # first,\n  U17 speed", "4: expected a type instead of 'U17'"},
      {"enum Speed: slow = low", "2: expected a number instead of 'low'"},
      {"enum Speed: slow = 0x7fffffff, fast",
       "2: expected a signed number of 32 bits instead of '2147483648'"},
      {"enum Speed: slow = -010", "2: expected a number without a leading zero instead of '-010'"},
      {"value Port\n  U8 byte0 .. byte07",
       "3: expected a number without a leading zero instead of '07'"},
      {"include \"X.h\"", "2: expected a header without quotes or brackets instead of '\"X.h\"'"},
      {"include <X>", "2: expected a header without quotes or brackets instead of '<X>'"},
      {"value Port\nnamespace Network",
       "3: expected Net or a namespace inside it instead of 'Network'"},
      {"value Port\nnamespace Net::Inner\n  U8 number",
       "4: expected a type to belong to before 'U8'"},

      // Names.
      {"namespace Net::Inner\nvalue Port\nnamespace Net\nvalue Plug : Port",
       "5: expected a type instead of 'Port'"},
      {"value Port\nnamespace Net::Inner\nvalue Plug : Port\nvalue Port",
       "4: expected a type declared further up instead of 'Net::Inner::Port'"},
      {"value Port\nnamespace Net::Port\nvalue Plug",
       "4: expected another name than 'Net::Port', which is taken"},
      {"value Port : Socket", "2: expected a type instead of 'Socket'"},
      {"value Port\n  Used::Sped speed", "3: expected a type instead of 'Used::Sped'"},
      {"value Port : Port", "2: expected a type declared further up instead of 'Net::Port'"},
      {"value Port\n  Speed speed\nenum Speed: slow",
       "3: expected a type declared further up instead of 'Net::Speed'"},
      {"value Port\nentity Port", "3: expected another name than 'Port', which is taken"},
      {"value Port\n  U8 number\n  U8 number",
       "4: expected another name than 'number', which is taken"},
      {"value Port\n  U8 info\n  U8 infoIs",
       "4: expected another name than 'infoIs', which is taken"},
      {"enum Speed: slow = 1, fast = 1", "2: expected another name than '1', which is taken"},
      {"entity Port\n  String name", "3: expected another name than 'name', which is inherited"},
      {"entity Port : Used::Device\n  U8 slot",
       "3: expected another name than 'slot', which is inherited"},
      {"entity Port\n  U8 default",
       "3: expected a name that is no C++ keyword instead of 'default'"},
      {"enum Speed: slow, auto", "2: expected a name that is no C++ keyword instead of 'auto'"},
      {"value 2nd", "2: expected a name instead of '2nd'"},
      {"value port", "2: expected a capital first letter instead of 'port'"},
      {"value Port\nnamespace Net::inner", "3: expected a capital first letter instead of 'inner'"},
      {"value Port\n  U8 Speed", "3: expected a small first letter instead of 'Speed'"},
      {"value MoxPort",
       "2: expected a name that neither begins with 'mox' nor ends in '_' instead of 'MoxPort'"},
      {"enum Speed: slow_",
       "2: expected a name that neither begins with 'mox' nor ends in '_' instead of 'slow_'"},
      {"enum Port: up\nentity PortInstance",
       "3: expected another name than 'PortInstance', which is taken"},
      {"entity PortInstance\nenum Port: up",
       "3: expected another name than 'PortInstance', which is taken"},
      {"entity Notifiee", "2: expected another name than 'Notifiee', which is taken"},
      {"value Port\n  U8 errno", "3: expected another name than 'errno', which is taken"},
      {"entity Port\n  U8 pin[U8]\n  U8 newPin",
       "4: expected another name than 'newPin', which is taken"},
      {"entity Port\n  enum PinCollection: none\n  U8 pin[U8]",
       "4: expected another name than 'PinCollection', which is taken"},
      {"entity Port\n  U8 table[U8]",
       "3: expected another name than 'moxTable', which is inherited"},
      {"entity Port\n  U8 reference[U8]",
       "3: expected another name than 'referenceDel', which is inherited"},
      {"value Port\n  U8 byte0 .. byte127\n  U8 more",
       "4: expected at most 128 attributes in a type"},

      // Kinds of type.
      {"entity Port : Used::Hops", "2: expected an entity as the base instead of 'Used::Hops'"},
      {"value Port : U8", "2: expected a value as the base instead of 'U8'"},
      {"entity Port\n  Used::Device device", "3: expected 'owned' or 'reference' behind an entity"},
      {"entity Port\n  Used::Device device[Name]",
       "3: expected 'owned' or 'references' behind an entity"},
      {"value Port\n  Used::Device device",
       "3: expected the type of a value instead of 'Used::Device'"},
      {"value Port\n  Used::Frame frame",
       "3: expected the type of a value instead of 'Used::Frame'"},
      {"entity Port\n  U8 speed[Used::Device]",
       "3: expected a whole number, a text or a value with a hash and an order as the key instead "
       "of 'Used::Device'"},
      {"entity Port\n  U8 speed[Used::Hops]",
       "3: expected a whole number, a text or a value with a hash and an order as the key instead "
       "of 'Used::Hops'"},
      {"entity Port\n  U8 speed[Movra::EthAddr]",
       "3: expected a whole number, a text or a value with a hash and an order as the key instead "
       "of 'Movra::EthAddr'"},
      {"value Tag, equality only\n  U8 value\nvalue Key\n  Tag tag\n  U8 n\n  U8 hash, hash of n\n"
       "entity Port\n  U8 speed[Key]",
       "9: expected a whole number, a text or a value with a hash and an order as the key instead "
       "of 'Key'"},
      {"value Tag, no comparison\n  U8 value\nentity Port\n  Tag tag, argument",
       "5: expected a type that can be compared as an argument instead of 'Tag'"},
      {"entity Port\n  Used::Hops hops[Name], owned",
       "3: expected an entity instead of 'Used::Hops'"},
      {"entity Port\n  Plug plug, owned\nentity Plug",
       "3: expected a type declared further up instead of 'Net::Plug'"},
      {"entity Port\n  Void set(Speed speed)\nenum Speed: slow",
       "3: expected a type declared further up instead of 'Net::Speed'"},
      {"entity Port\n  Void set(U8 a, U8 a)", "3: expected another name than 'a', which is taken"},
      {"entity Port\n  Void set(const U8 a)",
       "3: expected an entity behind 'const' instead of 'U8'"},
      {"entity Port\n  const Port peer, reference",
       "3: expected no 'const': only an argument that is a reference has it"},
      {"value Port\n  Void reset()", "3: expected no parameters: only an entity has actions"},
      {"entity Port\n  Void reset(), virtual\nentity Trunk : Port\n  Void reset()",
       "5: expected another name than 'reset', which is inherited"},
      {"entity Port\n  Void reset()\nentity Trunk : Port\n  Void reset(), override",
       "5: expected the name of an inherited virtual action instead of 'reset'"},
      {"entity Port\n  Void set(U8 a), virtual\nentity Trunk : Port\n  Void set(U16 a), override",
       "5: expected the result and the parameters of the inherited 'set'"},
      {"entity Port\n  Void reset(), virtual\nentity Trunk : Port\n  U8 a\n  Void reset(), "
       "override",
       "6: expected the overrides first, in the order of the bases"},
      {"entity Port : Used::Device, nameless",
       "2: expected a base without a name instead of 'Used::Device'"},
      {"entity Plug, nameless\nentity Port\n  Plug plug[Name], owned",
       "4: expected an entity with a name instead of 'Plug'"},
      {"entity Port\n  U8 speed, reference", "3: expected an entity instead of 'U8'"},
      {"entity Port\n  Used::Device device[U8], reference",
       "3: expected 'device[KEY], references'"},
      {"entity Port\n  U8 speed, local, unsent", "3: expected 'local' or 'unsent', not both"},
      {"entity Port\n  U8 speed, not virtual",
       "3: an attribute of an entity has no option 'not virtual'"},
      {"entity Port\n  U8 speed, aliased",
       "3: expected a type from the top level of a model in front of 'aliased' instead of 'U8'"},
      {"entity Hops\n  Used::Hops most, aliased",
       "3: expected another name than 'Hops', which is taken"},
      {"entity Port\n  U8 speed[U8], references", "3: expected an entity instead of 'U8'"},
      {"entity Port\n  String note, counter",
       "3: expected a number as the type of a counter instead of 'String'"},
      {"entity Port\n  Bool up, counter",
       "3: expected a number as the type of a counter instead of 'Bool'"},

      // Entities.
      {"entity Port\n  Used::Device device[U8], owned", "3: expected 'device[Name], owned'"},
      {"entity Plug\n  U8 pin\nentity Port\n  Plug plug[U8], owned, keyed by pin",
       "5: expected a constructor argument of Plug instead of 'pin'"},
      {"entity Port\n  Used::Device device[U8], owned, keyed by rack",
       "3: expected a constructor argument of Used::Device instead of 'rack'"},
      {"entity Port\n  Used::Device device[U16], owned, keyed by slot",
       "3: expected U8 as the key instead of 'U16'"},
      {"entity Port\n  Used::Device device[U8], keyed by slot",
       "3: expected 'owned' or 'references' behind an entity"},
      {"entity Port\n  Used::Device device[U8], references, keyed by slot",
       "3: a collection of references has no option 'keyed by slot'"},
      {"entity Plug\n  U8 pin, argument\nentity Port\n  Plug plug[Name], owned\n"
       "  Plug byPin[U8], owned, keyed by pin",
       "6: expected the key that Plug has elsewhere, 'name', instead of 'pin'"},
      {"entity Port\n  Bool up = true, computed", "3: expected no default instead of 'true'"},
      {"entity Port\n  Used::Device device, references", "3: expected 'device[KEY], references'"},
      {"entity Port\n  Used::Device device[Name], owned, references",
       "3: expected 'owned' or 'references', not both"},
      {"entity Port\n  U8 byte0 .. byte3",
       "3: expected one name: only the members of a value form a series"},
      {"entity Port\n  U8 slot = 1, argument", "3: expected no default instead of '1'"},
      {"entity Port, root\n  U8 slot, argument",
       "2: expected a root without constructor arguments instead of 'slot'"},
      {"entity Port : Used::Device, root",
       "2: expected a root without constructor arguments instead of 'slot'"},

      // Defaults and limits.
      {"value Port\n  Double weight = 9007199254740993",
       "3: expected a number instead of '9007199254740993'"},
      {"value Port\n  U8 most, constant", "3: expected 'most = VALUE, constant'"},
      {"entity Port\n  U8 speed = 256", "3: expected a number from 0 to 255 instead of '256'"},
      {"entity Port\n  U32 speed = -1, constant",
       "3: expected a number from 0 to 4294967295 instead of '-1'"},
      {"entity Port\n  U8 speed = 0100",
       "3: expected a number without a leading zero instead of '0100'"},
      {"entity Port\n  Hand::Speed speed = 0100",
       "3: expected a number without a leading zero instead of '0100'"},
      {"entity Port\n  Double time = soon", "3: expected a number instead of 'soon'"},
      {"entity Port\n  Bool up = 1", "3: expected true or false instead of '1'"},
      {"entity Port\n  Movra::EthAddr addr = ff:ff",
       "3: expected an address of six bytes instead of 'ff:ff'"},
      {"entity Port\n  U8 slot = 1:2", "3: expected a value of U8 instead of '1:2'"},
      {"entity Port\n  String note = 0", "3: expected no value for a text instead of '0'"},
      {"entity Port\n  Used::Pair pair = 0",
       "3: expected no value for Pair, which is not made from one number, instead of '0'"},
      {"entity Port\n  Used::Speed speed = quick",
       "3: expected an enumerator of Speed instead of 'quick'"},
      {"entity Port\n  Used::Speed speed = 0", "3: expected an enumerator of Speed instead of '0'"},
      {"entity Port\n  Used::Hops hops = 41", "3: expected a value within 1 .. 40 instead of '41'"},
      {"entity Port\n  U8 speed = 4, within 1 .. 3",
       "3: expected a value within 1 .. 3 instead of '4'"},
      {"value Port\n  U8 value, within least .. 40\n  U8 least = 1, constant",
       "3: expected a default within 1 .. 40"},
      {"entity Port\n  Used::Speed speed",
       "3: expected a default, or an enumeration with a 0, instead of 'Used::Speed'"},
      {"value Port\n  Used::Speed speed0 .. speed3",
       "3: expected a default, or an enumeration with a 0, instead of 'Used::Speed'"},
      {"entity Port\n  U8 speed, within 3 .. 0",
       "3: expected the lower limit first instead of '3 .. 0'"},
      {"entity Port\n  U8 speed, within 0 .. 256",
       "3: expected a number from 0 to 255 instead of '256'"},
      {"entity Port\n  U8 speed, within 0 .. most\n  U16 most = 256, constant",
       "3: expected a constant of the type U8 instead of 'most'"},
      {"value Port\n  U8 number, within 1 .. most",
       "3: expected a number or a constant instead of 'most'"},
      {"entity Port\n  String note, within 1 .. 3",
       "3: expected a number in front of 'within' instead of 'String'"},

      // Values and layouts.
      {"value Port\n  U8 value\n  U8 high, bits 4 .. 8",
       "4: expected a bit from 0 to 7 instead of '8'"},
      {"value Port : Movra::NetU16\n  Bool top, bit 16",
       "3: expected a bit from 0 to 15 instead of '16'"},
      {"value Port\n  U8 value\n  U8 high, bits 7 .. 4",
       "4: expected the lower bit first instead of '7 .. 4'"},
      {"value Port\n  U16 value\n  U8 low, bits 0 .. 7\n  U8 high, bits 7 .. 15",
       "5: expected a type of at least 9 bits instead of 'U8'"},
      {"value Port\n  U8 value\n  Bool top, bits 6 .. 7",
       "4: expected a type of at least 2 bits instead of 'Bool'"},
      {"value Port\n  Bool top, bit 0",
       "3: expected a whole number 'value' that can be set, to take bits of"},
      {"value Port\n  U8 hash, hash of number", "3: expected a member of Port instead of 'number'"},
      {"value Port\n  U8 speed[U8]", "3: expected 'speed[KEY], byte of SERIES'"},
      {"value Port, no comparison\n  U8 number",
       "2: expected a 'value' by which its holders can compare it"},
      {"value Port\n  Used::Number number0 .. number3",
       "3: expected a type that can be compared in a series instead of 'Used::Number'"},
      {"value Port, no comparison\n  Used::Number value",
       "2: expected a 'value' by which its holders can compare it"},
      {"value Port\n  String text0 .. text8",
       "2: expected a value of at most 64 bytes, texts taking 8"},
      {"value Port\n  U8 first\n  Double weight0 .. weight6\n  U8 last",
       "2: expected a value of at most 64 bytes, texts taking 8"},
      {"value Port\n  String hash", "3: expected a whole number as the hash instead of 'String'"},
      {"value Port\n  U8 hash = 1, constant\nentity Plug\n  U8 pin[Port]",
       "5: expected a whole number, a text or a value with a hash and an order as the key instead "
       "of 'Port'"},
      {"value Level\n  U8 level\nvalue Port\n  U8 value\n  Level low, bits 0 .. 3",
       "6: expected a type that is made from a whole number 'value' instead of 'Level'"},
      {"layout Port, size 0", "2: expected 'Port, size BYTES'"},
      {"layout Port, size 8\n  Movra::IntfId intfId, at 0",
       "3: expected a type that needs no alignment instead of 'Movra::IntfId'"},
      {"layout Port, size 2\n  U16 length, at 0",
       "3: expected a type that needs no alignment instead of 'U16'"},
      {"value Length\n  U16 value\nlayout Port, size 2\n  Length length, at 0",
       "5: expected a type that needs no alignment instead of 'Length'"},
      {"layout Port, size 1\n  Bool up, at 0",
       "3: expected a type without a stored Bool, such as U8 or a value with 'bit' views, instead "
       "of 'Bool'"},
      {"value Flags\n  Bool flag0 .. flag3\nvalue More : Flags\nlayout Port, size 4\n"
       "  More more, at 0",
       "6: expected a type without a stored Bool, such as U8 or a value with 'bit' views, instead "
       "of 'More'"},
      {"layout Port, size 1\n  U8 kind, at 1", "3: expected 'at 0' instead of 'at 1'"},
      {"layout Port : Used::Frame, size 1\n  U8 more, at 1",
       "2: expected 'size 2' instead of 'size 1'"},
      {"layout Port, size 1\n  Used::Hops hops, at 0\n  U8 count, view of hops.count",
       "4: expected an attribute of Hops instead of 'count'"},
      {"layout Port, size 1\n  Used::Number number, at 0\n  U8 count, view of number.value",
       "4: expected an attribute of Number that can be set instead of 'value'"},
  };
  for (auto const& [model, message] : cases) {
    // Compares the whole output, so a second message that follows from the first mistake would
    // fail the case too. The model is printed on failure, since the place of the check is the same
    // for all cases.
    EXPECT_EQ(compile(std::string("namespace Net\n") + model + "\n"),
              std::string("Net.model:") + message + "\n")
        << model;
  }
  EXPECT_EQ(compile("value Port\n"), "Net.model:1: expected a namespace\n");
  // The file's name counts as well: the dash in Net-1 can't be part of a C++ name.
  EXPECT_EQ(compile("namespace Net\nvalue Port\n", {"Net-1"}),
            "Net-1.model:1: expected a C++ name as that of the file instead of 'Net-1'\n");
  // Folders don't tell files apart: both are called Net, and the message goes to the second one.
  EXPECT_EQ(compile("namespace Net\nvalue Port\n", {"Net", "inner/Net"}),
            "inner/Net.model:1: expected another name than 'Net', which is taken\n");
  // The runs above are all meant to fail, so none may have left an output folder. A model that
  // compiles must not be added before this check, as its output would make it fail.
  EXPECT_FALSE(std::filesystem::exists(folder_ / "out"));
}

// Compiles one entity that touches many forms of output and looks for fragments of the result, so
// the text around them can change without breaking the test.
TEST_F(ModelCompiler, WritesHeadersForPeopleAndOnlyItsOwn) {
  // Fatal, since without generated files the searches below would only repeat the failure. The
  // comment above duplex ends in a backslash and a blank, which must not reach the header: at the
  // end of a '///' line a backslash can join the next line to the comment and swallow the
  // declaration.
  ASSERT_EQ(compile("namespace Net\n"
                    "entity Port : Used::Device\n"
                    "  # Who may talk.\n"
                    "  enum Duplex: half, full\n"
                    "  # As @fields@ with the other end. \\ \n"
                    "  Duplex duplex\n"
                    "  Hand::Mode mode = 2\n"
                    "  Double share = 1e-5, within -2.5E-7 .. 1e+3\n"
                    "  U8 value = 3, constant\n"
                    "  U8 speed, within 0 .. value\n"),
            "");
  std::string const header = written("Net.h");
  // Line breaks and indentation in a part tie a comment to the declaration right below it. The
  // include comes from the base, Used::Device, and half gets 0 as the first enumerator without a
  // number. Limits keep the spelling of the model, as in -2.5E-7. The constant appears as
  // Port::value, since the setter's parameter is also called value and would hide it.
  for (char const* const part : {
           "#include \"Used.h\"\n",
           "\n  /// Who may talk.\n  enum class Duplex : std::int32_t {\n    half = 0,\n",
           "\n  /// As @fields@ with the other end.\n  ::Net::Port::Duplex duplex() const",
           "moxSet(AttrId::duplex, ",
           "Hand::Mode mode_{2};",
           "void modeIs(Mox::Passed<Hand::Mode> value)",
           "double share_{1e-5};",
           "Mox::within(value, -2.5E-7, 1e+3)",
           "Mox::within(value, 0, Port::value)",
       }) {
    EXPECT_NE(header.find(part), std::string::npos) << part;
  }
  EXPECT_NE(written("Net.cpp").find("case AttrId::duplex:"), std::string::npos);
  // The compiler reads Used.model for its types, but the header for them belongs to the library
  // that owns that model.
  EXPECT_FALSE(std::filesystem::exists(folder_ / "out/Used.h"));
}

// Two types are both called Port and differ only by namespace, so short names in the manifest
// would not tell them apart.
TEST_F(ModelCompiler, PutsFullNamesIntoTheManifest) {
  // A namespace line holds until the next one, so the second Port becomes Net::Inner::Port and
  // doesn't clash with the first.
  ASSERT_EQ(compile("namespace Net\nvalue Port\nnamespace Net::Inner\nvalue Port\n"), "");
  // Raw strings keep their backslashes, so the text looked for has one before each quote, the way
  // a quoted name stands inside a string literal of the generated source. The quotes at both ends
  // make the whole name match and not a part of a longer one.
  for (char const* const name : {R"(\"Net::Port\")", R"(\"Net::Inner::Port\")"}) {
    EXPECT_NE(written("netModels.cpp").find(name), std::string::npos) << name;
  }
}

// A build commonly goes by modification times, so a header rewritten with the same text would have
// everything that includes it compiled again. Of three runs in one folder, the first creates the
// header, the second must leave it alone and the third must write it.
TEST_F(ModelCompiler, LeavesFilesAloneThatStayTheSame) {
  char const* const model = "namespace Net\nvalue Port\n  U8 number\n";
  EXPECT_EQ(compile(model), "");
  std::filesystem::path const header = folder_ / "out/Net.h";
  // An hour back, so that a rewrite can't give the same time however fast the runs follow each
  // other. Whole seconds survive a file system that stores times coarsely, which the exact
  // comparison below needs: 10:00:05.7 becomes 09:00:05.
  auto const past = std::chrono::floor<std::chrono::seconds>(
      std::filesystem::last_write_time(header) - std::chrono::hours(1));
  std::filesystem::last_write_time(header, past);
  // compile() writes the model files anew, so they are now younger than the header. A compiler
  // that went by dates would write the header again.
  EXPECT_EQ(compile(model), "");
  EXPECT_EQ(std::filesystem::last_write_time(header), past);
  // One more attribute has to change the generated header. Without this run, a compiler that never
  // replaces an existing file would pass.
  EXPECT_EQ(compile(std::string(model) + "  U8 speed\n"), "");
  EXPECT_NE(std::filesystem::last_write_time(header), past);
}

}  // namespace
