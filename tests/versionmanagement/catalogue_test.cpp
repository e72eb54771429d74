// The server itself, the reading of its requests, and the catalogue of versions.

#include "com/class_table.h"
#include "host/server_object.h"
#include "service/graphic_orvane.h"
#include "sibling/rights.h"
#include "sibling/server_interfaces.h"
#include "version_service.h"

namespace kelvo::test {
namespace {

using ::testing::Contains;
using ::testing::HasSubstr;
using Server = VersionService;
using Catalogue = VersionService;

TEST_F(Server, DescribesItselfAndHasNoListOfJobs) {
  const Answer root = Ask("");
  EXPECT_EQ(KeysOf(root.json), "name,type,defaultVersionName,defaultVersionGuid,capabilities");
  EXPECT_EQ(root.At("name"), "Version Management Server");
  // A guid of 36 characters and its two braces.
  EXPECT_EQ(root.At("defaultVersionGuid").size(), 38u);
  // A new capability changes this count.
  EXPECT_EQ((*Member<ComPtr<IJSONObject>>(root.json, "capabilities"))->Count(), 13);
  EXPECT_EQ(Ask("jobs").Error(), "Resource: jobs is not supported. Resource: job is supported.");
  EXPECT_EQ(Ask("jobs/0123").status, 403);
  EXPECT_EQ(Service().AskSibling(kVersionManagementServer.type, "", "versionInfos", "", "html").status, 400);
}

TEST_F(Server, AllowsTheOperationsOfItsCapabilitiesAndLogsARefusal) {
  // Names are matched without regard to case: "Create" permits the operation "create".
  // "versionInfos" is not listed and is refused.
  options.siblings[0].capabilities = "Create,delete";
  Create("plan");
  const Answer refused = Ask("", "versionInfos");
  EXPECT_EQ(refused.result, orvane::E_OPERATION_NOT_ENABLED);
  EXPECT_EQ(refused.At("success"), "false");
  EXPECT_THAT(Service().log.Texts(1),
              Contains("CheckCapabilities failure (The operation is not supported by the service.)"));
  // The log gives the full name with the owner in front, although the request said "plan".
  EXPECT_THAT(Service().log.Texts(), Contains("End Create;Version Name:ann.plan;"));
}

TEST_F(Server, WorksWithoutAHostOnceItIsConnectedAndKeepsItsFirstCapabilities) {
  ComPtr<IRESTRequestHandler> versions, validation;
  Must(CreateObject(kVersionManagementServer.classId, versions.Out()));
  Must(CreateObject(kValidationServer.classId, validation.Out()));
  // Calls the handler directly and ignores its HRESULT, so the status written into the response is
  // what is compared.
  const auto ask = [](IRESTRequestHandler* server, const char* capabilities, const char* operation) {
    RestResponse response;
    Ignore(server->HandleRESTRequest({capabilities, "", operation, R"({"evaluationType": []})", "json"}, &response));
    return response.Status();
  };
  // Fails for want of a map, not of a capability, which is granted here.
  EXPECT_EQ(ask(versions, "versionInfos", "versionInfos"), 500);
  EXPECT_EQ(query<orvane::IVersionManagementServer>(versions)->Connect(nullptr), E_POINTER);
  EXPECT_FALSE(query<ILogSupport>(versions));

  // Lends the map of the running service to servers that were created without a host.
  IUnknown* const map = AsUnknown(Service().Service().map.server);
  EXPECT_OK(query<orvane::IVersionManagementServer>(versions)->Connect(map));
  // The list of the very first call, "versionInfos", stays in force although that call failed. An
  // empty list takes nothing away, and the longer list on the next line does not add lockInfos.
  EXPECT_EQ(ask(versions, "", "versionInfos"), 200);
  EXPECT_EQ(ask(versions, "versionInfos,lockInfos", "lockInfos"), 403);
  EXPECT_OK(query<orvane::IValidationServer>(validation)->Connect(map));
  // The capability "ReEvaluate" permits the operation "evaluate". Being the first list, it also
  // decides the next call, where updateErrors stays forbidden.
  EXPECT_EQ(ask(validation, "ReEvaluate", "evaluate"), 200);
  EXPECT_EQ(ask(validation, "updateErrors", "updateErrors"), 403);

  // A callback is taken for updateErrors alone, in either case, and by the validation server
  // alone.
  EXPECT_EQ(query<orvane::IRESTCallback>(versions)->TakesCallback("", "", "updateErrors"), E_NOTIMPL);
  EXPECT_EQ(query<orvane::IRESTCallback>(validation)->TakesCallback("", "", "UPDATEERRORS"), S_OK);
  EXPECT_EQ(query<orvane::IRESTCallback>(validation)->TakesCallback("", "", "evaluate"), E_NOTIMPL);
}

TEST(ServerWithoutBranches, SaysSo) {
  TestGeodatabase data;
  // Created without a history registration, so there is nothing to branch from.
  data.Create(Class("wells").Points());
  TestService service(data, {.siblings = {kVersionManagementServer}});
  const std::pair<const char*, const char*> requests[] = {{"", "create"}, {"", "versionInfos"}, {"versions", ""}};
  for (const auto& [resource, operation] : requests) {
    // Each request is judged by its own log lines.
    service.log.Clear();
    const Answer refused =
        service.AskSibling(kVersionManagementServer.type, resource, operation, R"({"versionName": "plan"})");
    EXPECT_EQ(refused.result, E_NOT_BRANCH_VERSIONED) << resource << operation;
    // One line tells the failure; the list that was never asked for has not failed too.
    EXPECT_THAT(service.log.Texts(1), ::testing::Not(Contains(HasSubstr("get_Versions")))) << resource << operation;
  }
}

TEST_F(Server, NamesTheKeyThatItCannotRead) {
  const KnownVersion plan = Editing();
  // An absent key gives E_PARAMETER_MISSING and an unreadable one E_PARAMETER_VALUE, with the key
  // as the first detail. Faults inside `rows` are reported under "rows", but a missing note under
  // its own name. `rows` as null is refused and not taken as absent, since a post without rows
  // posts the whole version. `more` begins with a comma because it follows other members.
  const struct {
    const char *operation, *more;
    HRESULT result;
    const char* key;
  } cases[] = {
      {"stopEditing", "", E_PARAMETER_MISSING, "saveEdits"},
      {"stopEditing", R"(, "saveEdits": "yes")", E_PARAMETER_VALUE, "saveEdits"},
      {"deleteForwardEdits", "", E_PARAMETER_MISSING, "moment"},
      {"alter", R"(, "accessPermission": "secret")", E_PARAMETER_VALUE, "accessPermission"},
      {"differences", R"(, "layers": [0, "a"])", E_PARAMETER_VALUE, "layers"},
      {"differences", R"(, "resultType": "rows")", E_PARAMETER_VALUE, "resultType"},
      {"conflicts", R"(, "outSR": "nowhere")", E_PARAMETER_VALUE, "outSR"},
      {"reconcile", R"(, "conflictDetection": "byColumn")", E_PARAMETER_VALUE, "conflictDetection"},
      {"inspectConflicts", "", E_PARAMETER_MISSING, "conflicts"},
      {"inspectConflicts", R"(, "conflicts": [{"layerId": 0, "features": [{"objectId": 1}]}])", E_PARAMETER_MISSING,
       "note"},
      {"post", R"(, "rows": null)", E_PARAMETER_VALUE, "rows"},
      {"post", R"(, "rows": [{"layerId": 0}])", E_PARAMETER_MISSING, "rows"},
      {"restoreRows", R"(, "rows": [{"layerId": 0, "objectIds": [1.5]}])", E_PARAMETER_VALUE, "rows"},
      {"partialPost", R"(, "rows": [{"layerId": 0, "objectIds": []}])", E_PARAMETER_VALUE, "rows"},
  };
  for (const auto& [operation, more, result, key] : cases) {
    const Answer answer = InSession(plan, operation, more);
    EXPECT_EQ(answer.result, result) << operation << more;
    EXPECT_EQ(answer.At("error/details/0"), key) << operation << more;
  }
  // A session id must be a guid.
  EXPECT_EQ(InSession(plan, "startReading", "", "mine").At("error/details/0"), "sessionId");
  EXPECT_EQ(Ask("diagnostics", "verify").result, E_PARAMETER_MISSING);
  // An empty list of layers is readable, so the complaint is about the unknown type.
  EXPECT_EQ(Ask("diagnostics", "verify", R"({"layerIds": [], "types": ["all"]})").At("error/details/0"), "types");
  EXPECT_EQ(Ask("diagnostics", "verify", R"({"layerIds": [7], "types": ["subnetworks"]})").body, "{}");
}

TEST_F(Catalogue, MakesListsAltersAndDeletesVersions) {
  const Answer made = Ask("", "create", R"({"versionName": "Plan", "description": "New wells"})");
  // The comparison fixes the order of the keys too.
  EXPECT_EQ(KeysOf(*Member<ComPtr<IJSONObject>>(made.json, "versionInfo")),
            "versionName,versionGuid,versionId,description,creationDate,modifiedDate,reconcileDate,evaluationDate,"
            "previousAncestorDate,commonAncestorDate,access");
  EXPECT_EQ(made.At("versionInfo/access"), "private");
  // A new version has its common ancestor at the moment of its creation.
  EXPECT_EQ(made.At("versionInfo/commonAncestorDate"), made.At("versionInfo/creationDate"));
  Create("other");
  // DEFAULT comes first, and names keep the case in which they were given.
  EXPECT_EQ(Ask("versions").At("versions/*/versionName"), "DVN.DEFAULT,ann.Plan,ann.other");
  // Both filters look for a part of the text, and the name filter ignores case: "PLA" finds "Plan"
  // and "an" finds "ann".
  EXPECT_EQ(Ask("", "versionInfos", R"({"nameFilter": "PLA", "ownerFilter": "an"})").At("versions/*/description"),
            "New wells");

  // A later refusal leaves the earlier change.
  const String address = "versions/" + made.At("versionInfo/versionGuid");
  // The new name is applied before the description is refused: 65 characters are one too many. The
  // document read below shows "Bridge" with the old description.
  EXPECT_EQ(Ask(address, "alter", Format(R"({"versionName": "Bridge", "description": "%s"})", String(65, 'd'))).result,
            E_TEXT_TOO_LONG);
  EXPECT_EQ(Ask(address, "alter", R"({"accessPermission": "protected", "ownerName": "bob"})").body, "{}");
  // The address is built from the guid, so it still works after the change of name and owner.
  const Answer document = Ask(address);
  EXPECT_EQ(document.At("versionName") + " " + document.At("access") + " " + document.At("description"),
            "bob.Bridge protected New wells");

  // Ann has just given the version to Bob and may no longer delete it.
  EXPECT_EQ(Ask("", "delete", R"({"versionName": "bob.Bridge"})").result, E_ACCESSDENIED);
  // The name is found without its owner and in another case.
  EXPECT_EQ(Ask("", "delete", Format(R"({"versionName": "OTHER", "sessionId": "%s"})", kS1)).body, "{}");
  EXPECT_EQ(Ask("", "delete", R"({"versionName": "DEFAULT"})").result, E_DEFAULT_VERSION);
  EXPECT_EQ(Ask("versions").At("versions/*/versionName"), "DVN.DEFAULT,bob.Bridge");
  // A version has its address by guid; its name does not serve as one.
  EXPECT_EQ(Ask("versions/bob.Bridge").result, E_NO_SUCH_VERSION);
}

TEST_F(Catalogue, RefusesANewVersionWholeAndSaysWhy) {
  // Takes the longest permitted name. The case with 62 capitals below then meets it as a
  // duplicate, since case does not count.
  Create(String(62, 'n'));
  // The detail must quote the rejected name or state the limit, so that the caller sees which
  // member was wrong.
  const struct {
    String members;
    HRESULT result;
    const char* detail;
  } cases[] = {
      {Format(R"("versionName": "%s")", String(63, 'n')), E_VERSION_NAME_LIMIT, "cannot exceed 62 characters. (nnn"},
      {R"("versionName": "a;b")", E_VERSION_NAME_LIMIT, "invalid characters. (a;b)"},
      {R"("versionName": "<script>")", E_VERSION_NAME_LIMIT, "invalid characters."},
      {Format(R"("versionName": "a", "description": "%s")", String(65, 'd')), E_TEXT_TOO_LONG, "cannot exceed 64"},
      {Format(R"("versionName": "%s")", String(62, 'N')), E_VERSION_EXISTS, "ann.NNN"},
      {R"("versionName": "a", "moment": 5)", E_HISTORY_MISSING, "ann.a"},
  };
  for (const auto& [members, result, detail] : cases) {
    const Answer answer = Ask("", "create", "{" + members + "}");
    EXPECT_EQ(answer.result, result) << members;
    EXPECT_THAT(answer.At("error/details/0"), HasSubstr(detail));
  }
  // Index 0 is DEFAULT and 1 the long name, so nothing at 2 means that no refused request left a
  // version behind.
  EXPECT_EQ(Ask("versions").At("versions/2"), "absent");
}

TEST_F(Catalogue, StartsAVersionAtAPastMoment) {
  // The moment lies after the first edit and before the second, so the version must see depth 20
  // for well 1 and still 10 for well 2.
  const String moment = SetDepth(Default(), 1, 20).At("editMoment");
  SetDepth(Default(), 2, 30);
  Succeeding(Ask("", "create", Format(R"({"versionName": "then", "moment": %s})", moment)));
  EXPECT_EQ(Depths({"ann.then", ""}), "20,10,10");
}

TEST_F(Catalogue, LeavesADamagedRecordOutOfTheList) {
  Create("good");
  Create("bad");
  // Written past the service, which would not accept such a value. One unreadable record must not
  // make the whole list fail.
  data.Sql("UPDATE kelvo_version SET access = 9 WHERE name = 'bad'");
  EXPECT_EQ(Ask("", "versionInfos").At("versions/*/versionName"), "DVN.DEFAULT,ann.good");
}

}  // namespace
}  // namespace kelvo::test
