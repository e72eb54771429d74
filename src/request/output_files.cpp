/*
 * Names result files and derives the addresses under which clients fetch them, without creating
 * anything on disk. NameOutputFile joins the steps in a fixed order: it claims the result space
 * before a name is chosen, hands the new path to KeepResult, and then maps it from the output
 * directory to the virtual one.
 */
#include "request/output_files.h"

#include "base/files.h"
#include "base/text.h"
#include "host/result_space.h"

namespace orvane {

String CreateUniqueFilePath(std::string_view directory, std::string_view prefix, std::string_view extension) {
  // Random digits never meet, in this process or another: neither a lock nor a look at the folder is needed.
  String name = String(prefix) + ToLower(Replace(GuidText(NewGuid(), false), "-", ""));
  // "json" and ".json" both end the name in ".json"; an empty extension adds no dot.
  if (!extension.empty() && extension.front() != '.') name += '.';
  name += extension;
  return PathOf(directory) / name;
}

String GetOutputFileUrl(std::string_view outputDirectory, std::string_view virtualOutputDirectory,
                        std::string_view file) {
  if (outputDirectory.empty() || virtualOutputDirectory.empty() || file.empty()) Fail(E_INVALIDARG);
  const auto normal = [](std::string_view text) { return std::filesystem::absolute(PathOf(text)).lexically_normal(); };
  // Compared as normalised text: with /out as the directory, /out/a/../b.json gives b.json, while
  // /out2/b.json gives ../out2/b.json and is refused.
  const path relative = normal(file).lexically_relative(normal(outputDirectory));
  if (relative.empty() || relative == "." || *relative.begin() == "..") Fail(E_FAIL);
  return String(virtualOutputDirectory) + (virtualOutputDirectory.ends_with('/') ? "" : "/") + relative.native();
}

OutputFile NameOutputFile(std::string_view outputDirectory, std::string_view virtualOutputDirectory,
                          std::string_view prefix, std::string_view extension) {
  ClaimResultSpace();
  String file = CreateUniqueFilePath(outputDirectory, prefix, extension);
  KeepResult(file);
  String url = GetOutputFileUrl(outputDirectory, virtualOutputDirectory, file);
  return {std::move(file), std::move(url)};
}

}  // namespace orvane
