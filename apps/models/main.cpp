// kelvo-models: reads and converts one 3D model for the platform. A model is hostile input that can crash its reader,
// so this is a process of its own. geodatabase/objects3d/bundle.h tells how it is asked.
#include <filesystem>
#include <fstream>
#include <iostream>
#include <new>

#include "confinement.h"
#include "model.h"

namespace kelvo::models {
namespace {

constexpr int kUsageError = 2;

std::string ReadFile(const char* file) {
  std::string bytes(std::filesystem::file_size(file), '\0');
  std::ifstream stream(file, std::ios::binary);
  stream.exceptions(std::ios::failbit | std::ios::badbit);
  stream.read(bytes.data(), std::ssize(bytes));
  return bytes;
}

std::vector<MadeFile> Convert(const char* requestFile, std::span<char*> exports) {
  LimitResources();
  const std::string request = ReadFile(requestFile);
  GiveUpSystemCalls();
  const auto files = ReadEntries(request);
  if (!files || files->empty()) throw std::runtime_error("The request is malformed.");

  const Model model(*files);
  const std::array<double, 6> bounds = model.Bounds();
  std::vector<MadeFile> made = {{kBoundsEntry, std::string(reinterpret_cast<const char*>(&bounds), sizeof bounds)}};
  for (size_t i = 0; i < exports.size(); i += 2) model.Export(exports[i], exports[i + 1], &made);
  return made;
}

int Run(std::span<char*> arguments) {
  if (arguments.size() < 3 || arguments.size() % 2 == 0) {
    std::cerr << "Usage: kelvo-models REQUEST ANSWER [EXPORTER NAME]...\n";
    return kUsageError;
  }
  std::ofstream answer(arguments[2], std::ios::binary);
  try {
    for (const MadeFile& file : Convert(arguments[1], arguments.subspan(3)))
      WriteEntry(answer, {file.name, file.bytes});
  } catch (const std::bad_alloc&) {
    WriteEntry(answer, {kErrorEntry, "The model needs too much memory."});
  } catch (const std::exception& error) {
    WriteEntry(answer, {kErrorEntry, error.what()});
  }
  answer.close();
  return answer ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace
}  // namespace kelvo::models

int main(int count, char** arguments) { return kelvo::models::Run({arguments, static_cast<size_t>(count)}); }
