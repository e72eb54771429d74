#include "rest/authorization.h"

#include "host/environment.h"
#include "host/service_environment.h"
#include "json/vocabulary.h"
#include "module/results.h"
#include "service/graphic_orvane.h"
#include "support/wells.h"

namespace orvane {
namespace {

using namespace kelvo::test;

constexpr char kAllEdits[] = "Query,Create,Update,Delete";
constexpr HRESULT kNotOffered = E_CAPABILITY_NOT_SUPPORTED, kNotYours = E_USER_PRIVILEGES;

struct Case {
  const char* operation;
  const char* capabilities;
  HRESULT expected;
  // Null: the caller has none.
  const char* privileges = nullptr;
  bool owner = false, indoors = false;
  RequestOrigin origin = RequestOrigin::Rest;
  WorkspaceKind kind = WorkspaceKind::Multiuser;
};

HRESULT Check(GraphicOrvane& service, const Case& asked) {
  Settings facts = {{c_serverLoggedInUser, "ada"}, {c_isServiceOwner, asked.owner ? "true" : "false"}};
  if (asked.privileges) facts[c_portalPrivileges] = asked.privileges;
  const ComPtr<IPropertySet> environment = MakePropertySet(facts);
  const RequestScope scope(environment);
  service.data.workspaceKind = asked.kind;
  service.map.isIndoorsService = asked.indoors;
  return Guarded([&] { CheckOperationCapability(service, asked.capabilities, asked.operation, asked.origin); });
}

TEST(Authorization, WeighsCapabilitiesPrivilegesOwnerAndWorkspace) {
  constexpr auto kSoap = RequestOrigin::Message;
  constexpr auto kFolder = WorkspaceKind::FileGeodatabase;
  const Case cases[] = {
      {"query", "Query", S_OK},
      {"query", "Create,Update,Delete", kNotOffered},
      {"QUERY", "Query", E_FAIL},
      {"queryDomains", "", S_OK, ""},
      {"addFeatures", "Query,Update,Delete,Editing", kNotOffered},
      {"updateFeatures", "Query,Create,Delete", kNotOffered},
      {"deleteFeatures", "Query,Create,Update", kNotOffered},
      {"applyEdits", "Delete", S_OK},
      {"addAttachment", "Update", S_OK},
      {"addAttachment", "Delete", kNotOffered},
      {"applyEdits", "Query,Editing,Append", kNotOffered},
      {"DeleteAttachments", "Update", S_OK},
      {"DeleteAttachments", "Delete", kNotOffered},
      {"calculate", "Update", S_OK},
      {"calculate", "Query,Create", kNotOffered},
      {"append", kAllEdits, kNotOffered},
      {"job", "Extract", S_OK},
      {"job", "Query,Create", kNotOffered},

      {"query", "Query", S_OK, ""},
      {"addFeatures", "Create", kNotYours, ""},
      {"addFeatures", "Create", kNotYours, "fullEdit"},
      {"addFeatures", "Create", S_OK, "edit"},
      {"append", "Append", kNotYours, ""},
      {"append", "Append", S_OK, "edit"},
      {"deleteFeatures", "Create", kNotOffered, "edit"},
      {"deleteFeatures", "Create", S_OK, "edit,fullEdit"},
      {"deleteFeatures", "Query", kNotOffered, "edit,fullEdit"},
      {"addFeatures", "Create", kNotYours, "indoors"},
      {.operation = "addFeatures",
       .capabilities = "Create",
       .expected = S_OK,
       .privileges = "indoors",
       .indoors = true},

      {"deleteFeatures", "", S_OK, "", true},
      {"job", "", S_OK, "", true},
      {"createReplica", "Query", kNotOffered, nullptr, true},

      {"createReplica", "Sync", S_OK, ""},
      {"createReplica", kAllEdits, kNotOffered},
      {.operation = "CreateReplica", .capabilities = kAllEdits, .expected = S_OK, .origin = kSoap},
      {.operation = "CreateReplica", .capabilities = "Sync", .expected = kNotYours, .privileges = "", .origin = kSoap},
      {.operation = "createReplica",
       .capabilities = "Sync",
       .expected = kNotOffered,
       .kind = WorkspaceKind::Transactional},

      {.operation = "applyEdits", .capabilities = kAllEdits, .expected = kNotOffered, .owner = true, .kind = kFolder},
      {.operation = "extract", .capabilities = "Extract", .expected = S_OK, .kind = kFolder},
  };
  const ThreeWells data;
  const TestService service(data);
  for (const Case& asked : cases) {
    EXPECT_EQ(Check(service.Service(), asked), asked.expected)
        << asked.operation << " with " << asked.capabilities << ", case " << &asked - cases;
  }
}

TEST(Authorization, LabelsTheRequest) {
  const ThreeWells data;
  const TestService service(data);
  const std::pair<const char*, const char*> categories[] = {
      {"query", "query"}, {"append", "edit"}, {"GetTables", "layers"}, {"htmlPopup", "htmlPopup"}, {"job", "query"}};
  for (const auto& [operation, category] : categories) {
    Ignore(Check(service.Service(), {operation, kAllEdits, S_OK}));
    EXPECT_EQ(service.Service().Meter().category, category) << operation;
  }
}

TEST(Authorization, ARefusedEditStoresNothingAndSaysWhy) {
  const struct {
    const char* capabilities;
    TestCaller caller;
    HRESULT result;
    const char* message;
  } cases[] = {
      {"Query", {}, kNotOffered, "The requested capability is not supported."},
      {"Query,Create", {.user = "ada", .privileges = ""}, kNotYours, "User privileges do not allow the operation."},
  };
  const ThreeWells data;
  for (const auto& [capabilities, caller, result, message] : cases) {
    TestService service(data, {.capabilities = capabilities, .caller = caller});
    service.log.Clear();
    const Answer answer = service.Ask("layers/1", "addFeatures", R"({"features": [{"attributes": {"note": "wet"}}]})");
    EXPECT_EQ(answer.status, 403);
    EXPECT_EQ(answer.result, result);
    EXPECT_EQ(answer.Error(), message);
    EXPECT_EQ(service.log.Texts(kLogFailure), std::vector<String>{"The requested capability is not supported."});
  }
  EXPECT_EQ(Rows(data.visits, "note"), std::vector<String>{"dry"});
}

TEST(Authorization, GuardsJobs) {
  const ThreeWells data;
  TestService service(data, {.capabilities = "Create"});
  EXPECT_EQ(service.Ask("layers/0", "queryAnalytic", R"({"async": true})").result, kNotOffered);
  EXPECT_EQ(service.Ask("jobs/1").result, kNotOffered);
}

}  // namespace
}  // namespace orvane
