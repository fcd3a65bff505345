// The model compiler: reads the model files of a library and writes the C++ of their types.

#include <cctype>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "modelc/write/Writer.h"

namespace {

std::string read(std::filesystem::path const& path) {
  std::ifstream in(path);
  if (!in) throw std::runtime_error("cannot read " + path.string());
  std::ostringstream text;
  // For an empty file this marks `text` as failed, not `in`, and the result is an empty string.
  text << in.rdbuf();
  return text.str();
}

// Leaves a file alone that has its text already, so that nothing is compiled again for it.
void write(std::filesystem::path const& path, std::string const& text) {
  // The test for existence comes first because `read` raises for a file that is not there.
  if (std::filesystem::exists(path) && read(path) == text) return;
  std::filesystem::create_directories(path.parent_path());
  std::ofstream out(path);
  out << text;
  // Flushing here brings out a failure to open the file or to store its last bytes, which the
  // destructor would swallow.
  if (!out.flush()) throw std::runtime_error("cannot write " + path.string());
}

// A folder with an Export.h has the library's own macro, STP_API for "stp".
modelc::Export exportOf(std::string library, std::filesystem::path const& source,
                        std::filesystem::path const& folder) {
  if (!std::filesystem::exists(source / folder / "Export.h")) return {"MOX_API", ""};
  // `library` is a copy, so the caller's name keeps its case. The cast matters because toupper is
  // undefined for negative characters.
  for (char& c : library) c = static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
  return {library + "_API", (folder / "Export.h").string()};
}

}  // namespace

int main(int argc, char** argv) {
  // At least one model file must come before "--uses". Wrong usage ends with status 2, an error
  // later on with 1.
  if (argc < 5 || argv[4] == std::string("--uses")) {
    std::cerr << "usage: modelc OUTPUT-FOLDER SOURCE-FOLDER LIBRARY MODEL-FILE... "
                 "[--uses MODEL-FILE...]\n"
                 "Name the model files as the source folder holds them, in start-up order.\n"
                 "Those behind --uses belong to other libraries; no code is written for them.\n";
    return 2;
  }
  try {
    std::filesystem::path const output = argv[1];
    std::filesystem::path const source = argv[2];
    std::string const name = argv[3];
    std::vector<modelc::syntax::File> own;
    std::vector<modelc::syntax::File> used;
    // Points to the list being filled. "a.model --uses b.model" puts the first file into `own` and
    // the second into `used`, each list in the order of the command line.
    auto* files = &own;
    for (std::string const& argument : std::vector<std::string>(argv + 4, argv + argc)) {
      if (argument == "--uses") {
        files = &used;
      } else {
        files->push_back(modelc::syntax::parse(argument, read(source / argument)));
      }
    }
    // Everything is parsed and checked before the first write, so an error found up to here leaves
    // the output folder as it was.
    modelc::Library const library = modelc::check(used, own);
    for (modelc::File const& file : library.files) {
      std::filesystem::path const folder = std::filesystem::path(file.path).parent_path();
      // The export macro is looked up for each file, since model files of one library may lie in
      // different folders.
      modelc::Code const code = modelc::writeFile(file, exportOf(name, source, folder));
      write(output / (file.path + ".h"), code.header);
      write(output / (file.path + ".cpp"), code.source);
    }
    write(output / (name + "Models.cpp"), modelc::writeRegistration(name, library));
  } catch (std::exception const& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}
