/*
 * Gives tests a view of a geodatabase from outside their own connection. UnopenedCopy() lets
 * SQLite write a compact copy under a new name, and Spatialite() runs the command line tool
 * through the shell, with files for its input, output and errors.
 */
#include "program/outside.h"

#include <cstdlib>
#include <stdexcept>

#include "base/text.h"
#include "sql/expression.h"

namespace kelvo::test {

String UnopenedCopy(const TestGeodatabase& data, std::string_view name) {
  const path copy = data.Folder() / name;
  CreateFolder(copy.parent_path());
  data.Sql("VACUUM INTO " + QuoteText(copy.native()));
  return copy;
}

std::vector<String> Spatialite(const path& file, std::string_view sql) {
  const TempFolder folder;
  const path script = folder.Path() / "script", output = folder.Path() / "output", errors = folder.Path() / "errors";
  // The first line lets a statement wait up to 60 seconds for another program's lock.
  WriteWholeFile(script, Format(".timeout 60000\n%s;\n", sql));
  // It would fill a file that does not exist yet with tables of its own format.
  if (!std::filesystem::exists(file)) throw std::runtime_error(file.native() + " does not exist.");
  const String command = Format("spatialite -batch -bail -silent '%s' < '%s' > '%s' 2> '%s'", file.native(),
                                script.native(), output.native(), errors.native());
  const bool failed = std::system(command.c_str()) != 0;
  const String text = ReadWholeFile(failed ? errors : output);
  if (failed) throw std::runtime_error(Format("spatialite: %s\nin: %s", text, sql));
  return Split(text, "\n");
}

}  // namespace kelvo::test
