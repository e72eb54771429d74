/*
 * Runs outside programs through the shell and hands back their exit code and both outputs. The
 * GDAL helpers stand on RunTool: Gdal turns a failure or a warning into an exception, and
 * GdalScript puts an opening part before the caller's Python. GdalComplaints returns the trouble
 * as text instead, for a test to compare.
 */
#include "support/gdal.h"

#include <sys/wait.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <stdexcept>

#include "base/text.h"

namespace kelvo::test {
namespace {

// Debian's modules belong to this one.
constexpr char kPython[] = "/usr/bin/python3";

constexpr char kOpenForUpdate[] = R"(
import sys
from osgeo import gdal, ogr, osr
gdal.UseExceptions()
ogr.UseExceptions()
data = gdal.OpenEx(sys.argv[1], gdal.OF_UPDATE | gdal.OF_VECTOR)
)";

constexpr char kValidateAndRead[] = R"(
import sys
from osgeo import gdal
from osgeo_utils.samples import validate_gpkg
# An exception would keep quiet about errors that GDAL gets over.
gdal.DontUseExceptions()
for requirement, text in validate_gpkg.check(sys.argv[1], abort_at_first_error=False, extra_checks=True):
    print("Requirement", requirement, text)
data = gdal.OpenEx(sys.argv[1], gdal.OF_VECTOR)
for number in range(data.GetLayerCount()):
    for feature in data.GetLayer(number):
        pass
)";

// Between single quotes the shell leaves everything as it is, except the quote itself: it's
// becomes 'it'\''s'.
String ForShell(std::string_view word) { return "'" + Replace(word, "'", R"('\'')") + "'"; }

}  // namespace

void LetRest(const path& database) {
  // The error code keeps this quiet when there is no log beside the file.
  std::error_code missing;
  const path log = database.native() + "-wal";
  std::filesystem::last_write_time(log, std::filesystem::file_time_type::clock::now() - std::chrono::seconds(2),
                                   missing);
}

ToolResult RunTool(const std::vector<String>& command) {
  const TempFolder folder;
  const path output = folder.Path() / "output", errors = folder.Path() / "errors";
  String line;
  for (const String& word : command) line += ForShell(word) + " ";
  const int status =
      std::system((line + "> " + ForShell(output.native()) + " 2> " + ForShell(errors.native())).c_str());
  // A shell that did not exit by itself gives -1, which no exit code can be.
  ToolResult result{WIFEXITED(status) ? WEXITSTATUS(status) : -1};
  result.output = ReadWholeFile(output);
  result.errors = ReadWholeFile(errors);
  // Words that are no database do no harm here, since LetRest passes over a missing log.
  for (const String& word : command) LetRest(word);
  return result;
}

String Gdal(const std::vector<String>& command) {
  const ToolResult result = RunTool(command);
  if (result.exitCode == 0 && result.errors.empty()) return result.output;
  throw std::runtime_error(Format("%s\nended with %d: %s", Join(command, " "), result.exitCode, result.errors));
}

String GdalScript(const path& file, std::string_view script) {
  // Dropping the last reference to the dataset closes it, and so writes what GDAL still holds
  // back.
  return Gdal({kPython, "-c", Format("%s%s\ndata = None", kOpenForUpdate, script), file});
}

void IndexShapes(const path& file) {
  GdalScript(file, R"py(
for layer in [data.GetLayer(i) for i in range(data.GetLayerCount())]:
    if layer.GetGeometryColumn():
        data.ExecuteSQL(f"SELECT CreateSpatialIndex('{layer.GetName()}', '{layer.GetGeometryColumn()}')"))py");
}

String GdalComplaints(const path& file) {
  const ToolResult result = RunTool({kPython, "-c", kValidateAndRead, file});
  return result.output + result.errors + (result.exitCode == 0 ? "" : Format("exit code %d", result.exitCode));
}

}  // namespace kelvo::test
