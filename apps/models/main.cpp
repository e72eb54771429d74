// kelvo-models: converts one 3D model for the platform, or makes a picture smaller. Both are hostile input that can
// crash its reader, so this is a process of its own. base/bundle.h tells how it is asked.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <new>

#include "confinement.h"
#include "model.h"
#include "picture.h"

namespace kelvo::models {
namespace {

constexpr int kUsageError = 2;

std::string ReadFile(const char* file) {
  std::string bytes(std::filesystem::file_size(file), '\0');
  std::ifstream stream(file, std::ios::binary);
  // Throws at once if the file could not be opened, and later if fewer bytes come than its size
  // promised.
  stream.exceptions(std::ios::failbit | std::ios::badbit);
  stream.read(bytes.data(), std::ssize(bytes));
  return bytes;
}

std::vector<MadeFile> Convert(std::span<const BundleEntry> files, std::span<char*> exports) {
  const Model model(files);
  const std::array<double, 6> bounds = model.Bounds();
  std::vector<MadeFile> made = {{kBoundsEntry, std::string(reinterpret_cast<const char*>(&bounds), sizeof bounds)}};
  // The exports are pairs of exporter and file name, so their count must be even; Run sees to
  // that.
  for (size_t i = 0; i < exports.size(); i += 2) model.Export(exports[i], exports[i + 1], &made);
  return made;
}

std::vector<MadeFile> Answer(const char* requestFile, std::span<char*> wanted) {
  const bool isPicture = wanted.size() == 1;
  LimitResources(isPicture ? kPictureLimits : kModelLimits);
  const std::string request = ReadFile(requestFile);
  // The request must be read by now, as no file can be opened after this. Its content is parsed
  // only behind this line.
  GiveUpSystemCalls();
  const auto files = ReadEntries(request);
  if (!files || files->empty()) throw std::runtime_error("The request is malformed.");
  if (!isPicture) return Convert(*files, wanted);
  const std::string smaller = ShrinkPicture(files->front(), std::atoi(wanted[0]));
  if (smaller.empty()) return {};
  return {{std::string(files->front().name), smaller}};
}

int Run(std::span<char*> arguments) {
  // The count includes the program's name: 3 asks for the bounds alone, 4 for a picture, 5 or 7
  // for one or two exports; 6 is refused.
  if (arguments.size() < 3 || (arguments.size() % 2 == 0 && arguments.size() > 4)) {
    std::cerr << "Usage: kelvo-models REQUEST ANSWER [WIDTH | EXPORTER NAME...]\n";
    return kUsageError;
  }
  // Opened before Answer gives up the system calls that this needs.
  std::ofstream answer(arguments[2], std::ios::binary);
  try {
    // Answer finishes before the first entry is written, so when it throws, the error is the only
    // entry.
    for (const MadeFile& file : Answer(arguments[1], arguments.subspan(3))) WriteEntry(answer, {file.name, file.bytes});
  } catch (const std::bad_alloc&) {
    WriteEntry(answer, {kErrorEntry, "The model needs too much memory."});
  } catch (const std::exception& error) {
    WriteEntry(answer, {kErrorEntry, error.what()});
  }
  // Closing flushes, so a failed write still reaches the exit code.
  answer.close();
  return answer ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace
}  // namespace kelvo::models

int main(int count, char** arguments) { return kelvo::models::Run({arguments, static_cast<size_t>(count)}); }
