/*
 * Starts a validation service over a planned geodatabase on the first request and sends it JSON
 * requests, so that tests can edit rows, evaluate rules and read the resulting errors. Ask, Edit
 * and Query pass their members through Input, which puts the current version and session in front.
 * `version` decides where those requests go: empty means DEFAULT, and WorkIn makes a version,
 * opens a session in it and remembers both. Helpers that prepare a test throw on failure, while
 * Ask and Mark hand back refusals for the test to examine.
 */
#pragma once

#include <gmock/gmock.h>

#include "geodatabase/validation.h"
#include "support/plans.h"
#include "support/test_service.h"

namespace kelvo::test {

// Well formed, but not the session of a version that WorkIn opens, because WorkIn makes a new id
// for each.
inline constexpr char kSession[] = "{11111111-1111-1111-1111-111111111111}";
inline constexpr char kPointErrors[] = "GDB_ValidationPointErrors", kObjectErrors[] = "GDB_ValidationObjectErrors",
                      kPolygonErrors[] = "GDB_ValidationPolygonErrors";

// Wells are layer 0, notes table 1, lots layer 2.
inline constexpr char kValidatedPlan[] = R"({"history": "branches", "validation": true, "tables": [
  {"name": "wells", "geometry": "Point", "tracking": true,
   "fields": [{"name": "name", "type": "String"}, {"name": "depth", "type": "Integer"}, {"name": "floor", "type": "String"}],
   "rules": [{"name": "deep", "kind": "Validation", "expression": "depth > 0", "message": "Too flat.", "severity": 2},
             {"name": "named", "kind": "Validation", "expression": "name IS NOT NULL"}]},
  {"name": "notes", "fields": [{"name": "text", "type": "String"}],
   "rules": [{"name": "said", "kind": "Validation", "expression": "text <> ''"}]},
  {"name": "lots", "geometry": "Polygon", "fields": [{"name": "floor", "type": "String"}]}],
  "topologies": [{"name": "land", "rules": [{"rule": "NoOverlap", "table": "lots"}]}]})";

// Ann is the caller, and works in DEFAULT until she opens a version.
class ValidationService : public ::testing::Test {
 protected:
  // The first request starts it with `options`.
  TestService& Service() {
    // A test has to fill `options` before its first request, since they are handed over just here.
    if (!m_service) m_service.emplace(data, options);
    return *m_service;
  }

  // `members` are those of the input beside the version and the session.
  Answer Ask(std::string_view operation, std::string_view members) {
    return Service().AskSibling(kValidationServer.type, "", operation, Input(members));
  }

  // Throws the server's own text, so a failed preparation ends the test there and not at a later,
  // misleading expectation.
  static Answer Succeeding(Answer answer) {
    if (answer.status != 200) throw std::runtime_error(answer.body);
    return answer;
  }

  // `more` are further members, each with a comma before it.
  Answer Evaluate(std::string_view more = "", std::string_view type = "validationRules") {
    return Succeeding(Ask("evaluate", Format(R"("evaluationType": ["%s"]%s)", type, more)));
  }

  // `attributes` goes in as raw JSON and `group` as bare members; a refusal comes back unthrown.
  Answer Mark(std::string_view globalId, std::string_view attributes,
              std::string_view group = R"("errorType": "point")") {
    return Ask("updateErrors", Format(R"("errorFeatures": [{%s, "features": [{"globalId": "%s", "attributes": %s}]}])",
                                      group, globalId, attributes));
  }

  // The request can answer 200 although a single edit failed, so the body is searched as well.
  void Edit(std::string_view table, std::string_view edits) {
    const Answer answer = Succeeding(Service().Ask(LayerOf(table), "applyEdits", Input(edits)));
    if (answer.body.find(R"("success":false)") != String::npos) throw std::runtime_error(answer.body);
  }

  // One field of all rows, by object id.
  String Column(std::string_view table, std::string_view field) {
    // The values are joined by commas in row order, as in "2,5"; no rows give "".
    return Query(table).At(Format("features/*/attributes/%s", field));
  }
  Answer Query(std::string_view table) {
    return Succeeding(Service().Ask(LayerOf(table), "query", Input(R"("where": "1=1", "outFields": "*")")));
  }
  String LayerOf(std::string_view table) const { return Format("layers/%d", IdOf(table)); }
  // Layer ids are table ids less one, for the error tables too.
  int32_t IdOf(std::string_view table) const { return data.Open(table)->Id() - 1; }

  // The following requests go to that version, in a session that edits it. The first call makes it.
  void WorkIn(const String& name) {
    version = name;
    if (name.empty() || m_versions.contains(name)) return;
    // Input cannot be used here: `version` is already the new name, and looking up its session
    // would throw.
    const String guid = Succeeding(Service().AskSibling(kVersionManagementServer.type, "", "create",
                                                        Format(R"({"versionName": "%s"})", name)))
                            .At("versionInfo/versionGuid");
    // Cuts the braces off the guid for the address. The entry must exist before Manage is called,
    // which reads address and session from it.
    m_versions[name] = {"versions/" + guid.substr(1, guid.size() - 2), GuidText(NewGuid())};
    Manage("startReading");
    Manage("startEditing");
  }
  Answer Manage(std::string_view operation, std::string_view members = "") {
    // Throws in DEFAULT, which has no entry. An empty operation reads the version's own document.
    return Succeeding(
        Service().AskSibling(kVersionManagementServer.type, m_versions.at(version).address, operation, Input(members)));
  }

  // Writes to the table directly, so the well lands in DEFAULT whatever `version` says.
  int64_t AddWell(double x, int depth, const Variant& name = "well") {
    return Insert(wells, {{"shape", Point(x, 0)}, {"depth", depth}, {"name", name}});
  }

  // Must stay before the tables and the service, which are built from it and have to be destroyed
  // first.
  PlannedGeodatabase data{kValidatedPlan};
  ComPtr<ITable> wells = data.Open("wells"), lots = data.Open("lots");
  ServiceOptions options = {.properties = {{"includeTopologyLayer", "true"}},
                            .caller = {.user = "ann"},
                            .siblings = {kVersionManagementServer, kValidationServer}};
  // May be set by hand to "" or to a name that WorkIn has opened.
  String version;

 private:
  struct OpenVersion {
    String address, session;
  };

  // `where` is never empty, so a comma can precede the members: "a": 1 becomes {"f": "json", "a":
  // 1} in DEFAULT.
  String Input(std::string_view members) const {
    const String where =
        version.empty() ? R"("f": "json")"
                        : Format(R"("gdbVersion": "%s", "sessionId": "%s")", version, m_versions.at(version).session);
    return Format("{%s%s%s}", where, members.empty() ? "" : ", ", members);
  }

  std::optional<TestService> m_service;
  std::map<String, OpenVersion> m_versions;
};

// A map with these layers, and the error tables under their usual ids.
inline String MapWithErrorLayers(const TestGeodatabase& data, std::string_view layers) {
  // Each entry is appended after a comma, so `layers` must hold at least one layer. The object
  // errors go under "tables".
  String all(layers), objects;
  for (const ErrorType type : kErrorTypes) {
    const String entry =
        Format(R"({"id": %d, "source": "%s"})", data.Open(ErrorTableName(type))->Id() - 1, ErrorTableName(type));
    type == ErrorType::Object ? objects = entry : all += ", " + entry;
  }
  return Format(R"({"layers": [%s], "tables": [%s]})", all, objects);
}

}  // namespace kelvo::test
