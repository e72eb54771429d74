// Writes a sample geodatabase: Lindwell, an invented market town, its cadastre or its water network. The plan lies
// beside the file. Usage: make_sample samples/town.gpkg, and so for cadastre.gpkg and water.gpkg

#include <cstdio>

#include "base/errors.h"
#include "base/files.h"
#include "cadastre.h"
#include "com/error_info.h"
#include "geodatabase/workspace.h"
#include "plan/plan.h"
#include "town.h"
#include "water.h"

using namespace kelvo;

namespace {

town::Classes OpenClasses(IWorkspace* workspace) {
  const auto open = [&](std::string_view name) { return workspace->OpenTable(name); };
  // The values fill Classes by position, so their order must be that of its members.
  return {open("places"), open("trees"),       open("streets"), open("buildings"),
          open("land"),   open("inspections"), open("owners"),  open("ownership")};
}

void WriteSample(std::string_view file) {
  // "samples/town.gpkg" reads "samples/town.plan.json".
  const String plan = ReadWholeFile(path(file).replace_extension(".plan.json"));
  const ComPtr<IWorkspace> workspace = CreateScratchWorkspace(kGeoPackageFactory, file);
  // The plan makes the tables, so it must be applied before the rows open them by name.
  ApplyPlan(workspace, plan);
  // The stem alone picks the content; any name but "cadastre" and "water" gets the rows of the
  // town.
  if (path(file).stem() == "cadastre") {
    cadastre::AddRows(workspace);
  } else if (path(file).stem() == "water") {
    water::AddRows(workspace);
  } else {
    town::AddRows(workspace, OpenClasses(workspace));
    town::AddTemplates(workspace, OpenClasses(workspace));
  }
  // Sealing follows the last write.
  workspace->Seal();
}

}  // namespace

// Exits with 0 on success, 1 when writing fails and 2 on wrong usage.
int main(int count, char** arguments) {
  if (count != 2) {
    std::fputs("Usage: make_sample FILE    (FILE must not exist)\n", stderr);
    return 2;
  }
  // WriteSample returns nothing and reports failure by throwing; Guarded turns that into a result
  // code.
  const HRESULT result = Guarded([&] { return WriteSample(arguments[1]); });
  if (Succeeded(result)) return 0;
  // The recorded error says more than the bare code, whose general text is the fallback.
  const std::optional<ErrorInfo> error = TakeErrorInfo();
  std::fprintf(stderr, "make_sample: %s\n", (error ? ErrorInfoText(*error) : ErrorText(result)).c_str());
  return 1;
}
