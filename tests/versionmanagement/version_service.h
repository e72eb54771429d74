/*
 * Fixture for tests of the version management service: a geodatabase with one branch versioned
 * class, and a service over it that starts on demand. Helpers build on each other, from Ask
 * through InSession to Create and Editing, while TryEdit and Query go through the feature service
 * to the same version. Each request is made as whoever Service().caller is at that time.
 */
#pragma once

#include <gmock/gmock.h>

#include "geodatabase/attachments.h"
#include "support/json_keys.h"
#include "support/test_service.h"

namespace kelvo::test {

inline constexpr char kS1[] = "{11111111-1111-1111-1111-111111111111}",
                      kS2[] = "{22222222-2222-2222-2222-222222222222}";

// A version as a client knows it.
struct KnownVersion {
  // The name is the one the service answers, such as ann.plan, and is empty for Default; the
  // address is the resource path with the GUID.
  String name, address;
};

// Layer 0 has the wells 1 to 3, ten metres deep, and attachments. Ann is the caller.
class VersionService : public ::testing::Test {
 protected:
  VersionService() {
    data.EnableAttachments(wells);
    for (const char* name : {"one", "two", "three"})
      Insert(wells, {{"name", name}, {"depth", 10}, {"shape", Point(1, 2)}});
  }

  // The first request starts it with `options`.
  TestService& Service() {
    // Even touching Service().caller starts the service, so a test sets `options` before any
    // helper that sends a request.
    if (!m_service) m_service.emplace(data, options);
    return *m_service;
  }

  Answer Ask(std::string_view resource, std::string_view operation = "", std::string_view input = "") {
    return Service().AskSibling(kVersionManagementServer.type, resource, operation, input);
  }

  // `more` are further members, each with a comma before it.
  Answer InSession(const KnownVersion& version, std::string_view operation, std::string_view more = "",
                   std::string_view session = kS1) {
    return Ask(version.address, operation, Format(R"({"sessionId": "%s"%s})", session, more));
  }

  // Throws instead of using ASSERT, which cannot be used in a function that returns a value. A
  // status of 200 is not enough: an edit reported as "success":false counts as a failure too.
  static Answer Succeeding(Answer answer) {
    if (answer.status != 200 || answer.body.find(R"("success":false)") != String::npos)
      throw std::runtime_error(answer.body);
    return answer;
  }

  // Cuts off the braces, so "{AB}" becomes "versions/AB"; the GUID must come with both.
  static String AddressOf(const String& guid) { return "versions/" + guid.substr(1, guid.size() - 2); }

  KnownVersion Default() { return {"", AddressOf(Ask("").At("defaultVersionGuid"))}; }

  KnownVersion Create(std::string_view name, std::string_view access = "public") {
    const Answer made =
        Succeeding(Ask("", "create", Format(R"({"versionName": "%s", "accessPermission": "%s"})", name, access)));
    return {made.At("versionInfo/versionName"), AddressOf(made.At("versionInfo/versionGuid"))};
  }

  // A new version that the session S1 edits.
  KnownVersion Editing(std::string_view name = "plan", std::string_view access = "public") {
    const KnownVersion version = Create(name, access);
    // The read lock must come first, or startEditing answers E_NO_SESSION_LOCK.
    Succeeding(InSession(version, "startReading"));
    Succeeding(InSession(version, "startEditing"));
    return version;
  }

  // Through the feature service, in the session S1.
  Answer TryEdit(const KnownVersion& version, std::string_view edits) {
    // Does not check the answer, so refusals can be tested. `edits` has no leading comma, unlike
    // `more` above. The edit moment is returned for use with deleteForwardEdits.
    return Service().Ask(
        "layers/0", "applyEdits",
        Format(R"({"gdbVersion": "%s", "sessionId": "%s", "returnEditMoment": true, %s})", version.name, kS1, edits));
  }

  Answer SetDepth(const KnownVersion& version, int id, int depth) {
    return Succeeding(
        TryEdit(version, Format(R"("updates": [{"attributes": {"object_id": %d, "depth": %d}}])", id, depth)));
  }

  Answer Query(const KnownVersion& version) {
    return Service().Ask("layers/0", "query",
                         Format(R"({"where": "1=1", "outFields": "*", "gdbVersion": "%s"})", version.name));
  }

  // Joins the depths in row order, such as "20,10,10"; a deleted well is simply missing from the
  // list.
  String Depths(const KnownVersion& version) { return Succeeding(Query(version)).At("features/*/attributes/depth"); }

  static void Attach(ITable* table, int64_t parent, const char* name) {
    table->GetAttachments()->Add(parent, {.name = name, .contentType = "text/plain", .data = "x"});
  }

  TestGeodatabase data;
  // Must stay below `data`, from which it is initialized.
  ComPtr<ITable> wells = data.Create(
      Class("wells").Points().Text("name").Integer("depth").Tracked().History(Registration::BranchVersioned));
  ServiceOptions options = {.caller = {.user = "ann"}, .siblings = {kVersionManagementServer}};

 private:
  // Declared last, so it is destroyed before the geodatabase that it was given.
  std::optional<TestService> m_service;
};

}  // namespace kelvo::test
