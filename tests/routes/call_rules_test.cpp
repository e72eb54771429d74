#include <gmock/gmock.h>

#include "../apps/extension_types.h"
#include "base/hash.h"
#include "routes/all_routes.h"
#include "support/plans.h"
#include "support/running_program.h"

// Every route of every server, against the rule that its row states. New routes and servers join by themselves.
namespace kelvo::test {
namespace {

// On which every server starts.
constexpr char kPlanWithAll[] = R"({"history": "branches", "sharedTemplates": true, "validation": true,
  "tables": [{"name": "wells", "geometry": "Point", "attachments": true}],
  "fabrics": [{"name": "cadastre", "parcelTypes": ["lots"]}]})";

// An operation that begins otherwise changes something, and must be for editors or holders.
constexpr char kReadingWords[] = "query get has generateRenderer validateSQL extract versionInfos";

// "open" offers all that the data allows, "closed" the same to accounts only, "bare" has no capability.
path WriteConfiguration(const TestGeodatabase& data) {
  std::vector<String> bare;
  for (const ExtensionType& type : orvane::ExtensionTypes())
    bare.push_back(Format(R"("%s": {"capabilities": ""})", type.name));
  const path file = data.Folder() / "host.json";
  WriteWholeFile(file, Format(R"({"workers": 1,
      "accounts": [{"user": "reader", "tokenSha256": "%s", "privileges": []},
                   {"user": "editor", "tokenSha256": "%s", "privileges": ["edit"]}],
      "services": [{"name": "open", "map": "test.gpkg"}, {"name": "closed", "map": "test.gpkg", "access": "accounts"},
                   {"name": "bare", "map": "test.gpkg", "extensions": {%s}}]})",
                              Sha256Hex("reader"), Sha256Hex("editor"), Join(bare, ",")));
  return file;
}

TEST(CallRules, HoldOnEveryRouteOfEveryServer) {
  const PlannedGeodatabase data(kPlanWithAll);
  const RunningProgram program({WriteConfiguration(data)});
  for (const RouteOfServer& route : AllRoutes()) {
    SCOPED_TRACE(route.type + route.Address("0"));
    const auto ask = [&](const char* service, const char* token) {
      Parameters form = {{"f", "json"}};
      if (token) form.emplace_back("token", token);
      return program.Service(service, route.type).Post(route.Address("0"), form);
    };
    const auto beginsWith = [&](const String& word) { return route.operation.starts_with(word); };
    const bool reads = route.operation.empty() || std::ranges::any_of(Split(kReadingWords, " "), beginsWith);
    EXPECT_TRUE(reads || route.callers == "editors" || route.callers == "holders");
    // What a synchronisation needs depends on its direction, so its handler is its own gate.
    EXPECT_TRUE(route.callers == "everybody" || !route.word.empty() || route.operation == "synchronizeReplica");

    EXPECT_EQ(ask("closed", nullptr).status, 401);
    const HttpResult ofReader = ask("open", "reader"), ofEditor = ask("open", "editor"), ofBare = ask("bare", "editor");
    EXPECT_NE(ofEditor.status, 503);
    if (route.callers == "editors") {
      EXPECT_EQ(ofReader.status, 403) << ofReader.body;
    } else {
      EXPECT_EQ(ofReader.status, ofEditor.status) << ofReader.body;
    }
    if (route.callers != "everybody") {
      EXPECT_EQ(ofBare.status, 403) << ofBare.body;
      EXPECT_NE(ofEditor.status, 403) << ofEditor.body;
    }
  }
}

}  // namespace
}  // namespace kelvo::test
