#include "routes/all_routes.h"

#include "../apps/extension_types.h"
#include "host/rest.h"
#include "host/service_library.h"
#include "support/geodatabase.h"
#include "support/paths.h"

namespace kelvo::test {

std::vector<RouteOfServer> AllRoutes() {
  std::vector<RouteOfServer> routes;
  for (ExtensionType type : orvane::ExtensionTypes()) {
    type.library = testing_paths::Program().parent_path() / "liborvane.so";
    const ComPtr<IUnknown> server = CreateLibraryObject(type, type.classId);
    String text;
    Must(query<IRESTRequestHandler>(server)->GetSchema(&text));
    const ComPtr<IJSONObject> schema = ParseJSON(text);
    const auto rows = Member<ComPtr<IJSONArray>>(schema, "routes").value();
    for (int32_t i = 0; i < rows->Count(); ++i) {
      ComPtr<IJSONObject> row;
      rows->Get(i, &row);
      const auto member = [&](const char* key) { return Member<String>(row, key).value(); };
      routes.push_back({type.name, member("path"), member("operation"), member("callers"), member("word"),
                        member("parameters"), member("lenient")});
    }
  }
  return routes;
}

}  // namespace kelvo::test
