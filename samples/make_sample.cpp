// Writes the sample geodatabase: Lindwell, an invented market town. Usage: make_sample samples/town.gpkg

#include <cstdio>

#include "base/errors.h"
#include "com/error_info.h"
#include "geodatabase/workspace.h"
#include "town.h"

using namespace kelvo;

namespace {

HRESULT WriteSample(std::string_view file) {
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(CreateScratchWorkspace(kGeoPackageFactory, file, workspace.Out()));
  town::Classes classes = town::CreateClasses(workspace);
  town::AddRows(workspace, classes);
  return workspace->Seal();
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 2) {
    std::fputs("Usage: make_sample FILE    (FILE must not exist)\n", stderr);
    return 2;
  }
  const HRESULT result = Guarded([&] { return WriteSample(arguments[1]); });
  if (Succeeded(result)) return 0;
  const std::optional<ErrorInfo> error = TakeErrorInfo();
  std::fprintf(stderr, "make_sample: %s\n", (error ? ErrorInfoText(*error) : ErrorText(result)).c_str());
  return 1;
}
