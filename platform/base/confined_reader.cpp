/*
 * Lets a separate process read files and brings back its exit code and answer. ReadConfined writes
 * the files as a bundle into a temporary folder, starts the program with both paths and the
 * command, and has Await poll until it ends or a time limit is reached. The answer is read after
 * exit code 0 alone, and the folder goes when the function returns or throws.
 */
#include "base/confined_reader.h"

#include <dlfcn.h>

#include <csignal>
#include <fstream>

#include "base/deadline.h"
#include "base/files.h"
#include "base/process.h"

namespace kelvo {
namespace {

constexpr int64_t kPollMilliseconds = 50;

// The address of this very function leads to the binary that contains it, so the program is looked
// for beside that, whatever the working directory.
path ReaderPath() {
  Dl_info library{};
  dladdr(reinterpret_cast<void*>(&ReaderPath), &library);
  return path(library.dli_fname ? library.dli_fname : "").parent_path() / "kelvo-models";
}

int32_t Await(Process process, const models::Limits& limits) {
  const int64_t end = MonotonicMilliseconds() + limits.seconds * 1000;
  while (true) {
    if (const std::optional<int32_t> exitCode = process.Wait(kPollMilliseconds)) return *exitCode;
    if (!IsPastDeadline() && MonotonicMilliseconds() < end) continue;
    // Killed before CheckDeadline may throw, or the process would run on. When the request still
    // has time, its own limit was the one reached, and -1 says so.
    process.Signal(SIGKILL);
    process.Wait(-1);
    CheckDeadline();
    return -1;
  }
}

}  // namespace

ConfinedReading ReadConfined(std::span<const models::BundleEntry> files, std::span<const String> command,
                             const models::Limits& limits) {
  const TempFolder folder;
  const path request = folder.Path() / "0", answer = folder.Path() / "1";
  std::ofstream bundle(request, std::ios::binary);
  for (const models::BundleEntry& file : files) WriteEntry(bundle, file);
  bundle.close();
  // Checked after closing, because buffered bytes may fail to reach the disk only then.
  if (!bundle) Fail(E_UNEXPECTED, "A file cannot be written to the temporary folder.");

  std::vector<String> arguments = {ReaderPath(), request, answer};
  arguments.insert(arguments.end(), command.begin(), command.end());
  const int32_t exitCode = Await(StartProcess(arguments), limits);
  return {exitCode, exitCode == 0 ? ReadWholeFile(answer) : String()};
}

}  // namespace kelvo
