// The model compiler: reads the model files of a library and writes the C++ of their types.

#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "modelc/Writer.h"

namespace {

std::string read(std::filesystem::path const& path) {
  std::ifstream in(path);
  if (!in) throw std::runtime_error("cannot read " + path.string());
  std::ostringstream text;
  text << in.rdbuf();
  return text.str();
}

// Leaves a file alone that has its text already, so that nothing is compiled again for it.
void write(std::filesystem::path const& path, std::string const& text) {
  if (std::filesystem::exists(path) && read(path) == text) return;
  std::filesystem::create_directories(path.parent_path());
  std::ofstream out(path);
  out << text;
  if (!out.flush()) throw std::runtime_error("cannot write " + path.string());
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 5) {
    std::cerr << "usage: modelc OUTPUT-FOLDER SOURCE-FOLDER LIBRARY MODEL-FILE...\n"
                 "Name the model files as the source folder holds them, in start-up order.\n";
    return 2;
  }
  try {
    std::filesystem::path const output = argv[1];
    std::filesystem::path const source = argv[2];
    std::vector<modelc::File> files;
    for (int i = 4; i < argc; ++i) files.push_back(modelc::parse(argv[i], read(source / argv[i])));
    modelc::Library const library(argv[3], std::move(files));
    modelc::check(library);
    std::filesystem::path folder;
    for (modelc::File const& file : library.files()) {
      modelc::Code const code = modelc::writeFile(library, file);
      write(output / (file.path + ".h"), code.header);
      write(output / (file.path + ".cpp"), code.source);
      folder = std::filesystem::path(file.path).parent_path();
    }
    write(output / folder / (library.name() + "Models.cpp"), modelc::writeRegistration(library));
  } catch (std::exception const& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}
