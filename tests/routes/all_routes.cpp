/*
 * Collects the routes of all servers into one list. Each extension is created from the library
 * beside the test program, the map server from an empty map, and AddRoutes asks each for its
 * schema and copies the rows under the name of the server. No route is listed by hand, so new ones
 * appear by themselves.
 */
#include "routes/all_routes.h"

#include "../apps/extension_types.h"
#include "host/configuration.h"
#include "host/hosted_map_server.h"
#include "host/rest.h"
#include "host/service_library.h"
#include "support/geodatabase.h"
#include "support/paths.h"

namespace kelvo::test {

namespace {

// The host's own, which needs a map but asks nothing of it.
ComPtr<IUnknown> MakeMapServer() {
  const TempFolder folder;
  const path map = folder.Path() / "empty.map.json";
  WriteWholeFile(map, R"({"kelvoMap": 1, "layers": []})");
  HostConfiguration host;
  host.state = folder.Path();
  return CreateHostedMapServer(host, {.name = "empty", .map = map}, nullptr);
}

void AddRoutes(const String& type, IUnknown* server, std::vector<RouteOfServer>* routes) {
  String text;
  Must(query<IRESTRequestHandler>(server)->GetSchema(&text));
  const ComPtr<IJSONObject> schema = ParseJSON(text);
  const auto rows = Member<ComPtr<IJSONArray>>(schema, "routes").value();
  for (int32_t i = 0; i < rows->Count(); ++i) {
    ComPtr<IJSONObject> row;
    rows->Get(i, &row);
    // A row that lacks one of these members fails at value() instead of giving a route with gaps.
    const auto member = [&](const char* key) { return Member<String>(row, key).value(); };
    routes->push_back({type, member("path"), member("operation"), member("callers"), member("word"),
                       member("parameters"), member("lenient")});
  }
}

}  // namespace

std::vector<RouteOfServer> AllRoutes() {
  std::vector<RouteOfServer> routes;
  for (ExtensionType type : orvane::ExtensionTypes()) {
    // The loop variable is a copy, so the path can be set without changing the list.
    type.library = testing_paths::Program().parent_path() / "liborvane.so";
    AddRoutes(type.name, CreateLibraryObject(type, type.classId), &routes);
  }
  AddRoutes("MapServer", MakeMapServer(), &routes);
  return routes;
}

}  // namespace kelvo::test
