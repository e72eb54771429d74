#pragma once

#include <string_view>

#include "module/platform.h"

// Result files that clients fetch by an address.
namespace orvane {

// <directory>/<prefix><32 random digits>.<extension>; the extension may have its dot, or be empty. Nobody can guess the
// name, and it is all that protects a result file. The file is not made.
String CreateUniqueFilePath(std::string_view directory, std::string_view prefix, std::string_view extension);

// The address of a file in the output directory. E_INVALIDARG for an empty text, E_FAIL for a file outside of it.
String GetOutputFileUrl(std::string_view outputDirectory, std::string_view virtualOutputDirectory,
                        std::string_view file);

struct OutputFile {
  String path, url;
};
// Both of the above: where a result is to be written (WriteWholeFile, CreateFile), and where clients will find it.
OutputFile NameOutputFile(std::string_view outputDirectory, std::string_view virtualOutputDirectory,
                          std::string_view prefix, std::string_view extension);

}  // namespace orvane
