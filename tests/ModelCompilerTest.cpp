// Runs the model compiler as the build does.

#include <gtest/gtest.h>
#include <stdlib.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <memory>

namespace {

class ModelCompiler : public testing::Test {
 protected:
  ModelCompiler() {
    char name[] = "/tmp/modelc-XXXXXX";
    folder_ = mkdtemp(name);
  }
  ~ModelCompiler() override { std::filesystem::remove_all(folder_); }

  /// What the compiler says to a model file.
  std::string compile(std::string const& model) {
    std::ofstream(folder_ / "Net.model") << model;
    std::string const command =
        MODELC " " + (folder_ / "out").string() + " " + folder_.string() + " net Net.model 2>&1";
    std::unique_ptr<FILE, int (*)(FILE*)> const pipe(popen(command.c_str(), "r"), &pclose);
    std::string said;
    for (int c; (c = std::fgetc(pipe.get())) != EOF;) said += static_cast<char>(c);
    return said;
  }

  std::filesystem::path folder_;
};

TEST_F(ModelCompiler, TellsWhereAModelIsWrongAndWhatItExpected) {
  struct {
    char const* model;
    char const* message;
  } const cases[] = {
      {"value Port\n", "Net.model:1: expected a namespace\n"},
      {"namespace Net\n\nport Port\n",
       "Net.model:3: expected namespace, include, enum, value, layout or entity\n"},
      {"namespace Net\nvalue\n", "Net.model:2: expected the type's name\n"},
      {"namespace Net\n  U8 number\n", "Net.model:2: expected a type to belong to before 'U8'\n"},
      {"namespace Net\nvalue Port\n  U8  # no name\n",
       "Net.model:3: expected an attribute's name\n"},
      {"namespace Net\nvalue Port\n  U8 number 3\n",
       "Net.model:3: expected the end of the line before '3'\n"},
      {"namespace Net\nvalue Port\n  U8 number, within 1 to 3\n",
       "Net.model:3: expected 'within LOW .. HIGH'\n"},
      {"namespace Net\nvalue Port\n  U8 number,\n    fixed\n  U8 speed, quick\n",
       "Net.model:5: an attribute of a value has no option 'quick'\n"},
      {"namespace Net\nenum Speed: slow = low\n",
       "Net.model:2: expected a number instead of 'low'\n"},

      {"namespace Net\nvalue Port\n  U17 number\n",
       "Net.model:3: expected a type instead of 'U17'\n"},
      {"namespace Net\nvalue Port : Socket\n",
       "Net.model:2: expected a type instead of 'Socket'\n"},
      {"namespace Net\nvalue Port : Port\n",
       "Net.model:2: expected a type declared further up instead of 'Port'\n"},
      {"namespace Net\nvalue Port\n  Speed speed\nvalue Speed\n  U8 value\n",
       "Net.model:3: expected a type declared further up instead of 'Speed'\n"},
      {"namespace Net\nvalue Port\n  U8 number\n  U8 number\n",
       "Net.model:4: expected another name than 'number', which is taken\n"},
      {"namespace Net\nenum Speed: slow = 1, fast = 1\n",
       "Net.model:2: expected another name than '1', which is taken\n"},
      {"namespace Net\nvalue Port\n  U8 number, within 1 .. most\n",
       "Net.model:3: expected a number or a constant instead of 'most'\n"},
      {"namespace Net\nvalue Port\n  U8 most, constant\n",
       "Net.model:3: expected 'most = VALUE, constant'\n"},
      {"namespace Net\nvalue Port\n  U8 hash, hash of number\n",
       "Net.model:3: expected an attribute instead of 'number'\n"},
      {"namespace Net\nvalue Port\n  U8 speed[U8]\n",
       "Net.model:3: expected 'speed[KEY], byte of SERIES'\n"},
  };
  for (auto const& [model, message] : cases) EXPECT_EQ(compile(model), message) << model;
  EXPECT_FALSE(std::filesystem::exists(folder_ / "out"));
}

TEST_F(ModelCompiler, LeavesFilesAloneThatStayTheSame) {
  char const* const model = "namespace Net\nvalue Port\n  U8 number\n";
  EXPECT_EQ(compile(model), "");
  std::filesystem::path const header = folder_ / "out/Net.h";
  auto const past = std::chrono::floor<std::chrono::seconds>(
      std::filesystem::last_write_time(header) - std::chrono::hours(1));
  std::filesystem::last_write_time(header, past);
  EXPECT_EQ(compile(model), "");
  EXPECT_EQ(std::filesystem::last_write_time(header), past);
  EXPECT_EQ(compile(std::string(model) + "  U8 speed\n"), "");
  EXPECT_NE(std::filesystem::last_write_time(header), past);
}

}  // namespace
