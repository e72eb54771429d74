#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "host/service_instance.h"
#include "json/document.h"
#include "support/geodatabase.h"

// A real service in this process, hosted as the program hosts it. Only for tests that link the service library.
//
//   TestGeodatabase town;
//   Insert(town.Create(Class("wells").Points().Text("name")), {{"name", "Old well"}});
//   TestService service(town, {.capabilities = "Query"});
//   const Answer answer = service.Ask("layers/0", "query", R"({"where": "1=1", "outFields": "name"})");
//   EXPECT_EQ(answer.At("features/0/attributes/name"), "Old well") << answer.body;
namespace orvane {
class GraphicOrvane;
}

namespace kelvo::test {

// What a slash-separated path of keys and indexes leads to: a text as it is, all else as JSON, "absent" for nothing.
// An element "*" stands for every item of an array and joins what it finds with commas: "layers/*/id" gives "0,3,5".
String JsonAt(IJSONObject* json, std::string_view path);

struct Answer {
  int32_t status = 0;
  // The error's "extendedCode"; E_ANSWERED for an error without one, S_OK for no error.
  HRESULT result = S_OK;
  String body;
  // Null unless the body is a JSON object. An array stands in an object of its own, under "items".
  ComPtr<IJSONObject> json;
  ComPtr<IJSONObject> properties;
  RequestMeter meter;

  String At(std::string_view path) const { return JsonAt(json, path); }
  String Error() const { return At("error/message"); }
};

struct TestCaller {
  String user;
  bool isOwner = false;
  // Words between commas. None: the capabilities alone decide.
  std::optional<String> privileges;
};

// A server beside the feature service: `{kVersionManagementServer.type, kVersionManagementServer.classId, "create"}`
// has that one capability.
struct Sibling {
  String type;
  Guid classId;
  String capabilities;
};

inline const Sibling kVersionManagementServer = {
    "VersionManagementServer", "63F46902-C61E-4522-A30C-46A6CA91A9F5"_guid,
    "create,delete,versionInfos,lockInfos,purgeLock,startEditing,stopEditing,startReading,stopReading,"
    "deleteForwardEdits,alter,differences,reconcile,conflicts,inspectConflicts,post,restoreRows,diagnostics"};

inline const Sibling kValidationServer = {"ValidationServer", "70746902-C61E-4522-A30C-46A6CA91A9F5"_guid,
                                          "evaluate,updateErrors,writeErrors"};

struct ServiceOptions {
  // A map definition, in which "kelvoMap" and "database" may be left out. Empty: all datasets, numbered from 0 in the
  // order in which they were made.
  String map;
  String capabilities = "Query,Create,Update,Delete,Uploads,Editing,Append";
  // Of the feature service, and of its map service.
  Settings properties, mapProperties;
  TestCaller caller;
  // The events of one subscriber: "rowsCreated,rowsDeleted".
  String webhookEvents;
  // The other servers beside the feature service.
  std::vector<Sibling> siblings;
  Deployment deployment;
};

// Takes the lines of the log, of all levels up to `level`, for as long as it lives. Several may be nested.
class CapturedLog {
 public:
  explicit CapturedLog(int32_t level = 100);
  CapturedLog(const CapturedLog&) = delete;
  CapturedLog& operator=(const CapturedLog&) = delete;
  ~CapturedLog();

  // The texts of the lines up to that level.
  std::vector<String> Texts(int32_t upToLevel = 100) const;
  void Clear();

 private:
  int32_t m_outerLevel;
  std::vector<String> m_lines;
};

class TestService {
 public:
  // A map that cannot be loaded throws; a service that does not start has a Failure and answers 503.
  explicit TestService(const TestGeodatabase& data, ServiceOptions options = {});
  // On a map definition, GeoPackage or geodatabase folder as it lies there.
  explicit TestService(const path& file, ServiceOptions options = {});

  // `resource` as in the table of routes: "" is the root, "layers/0/features/7" a feature.
  Answer Ask(std::string_view resource, std::string_view operation = "", std::string_view input = "",
             std::string_view format = "json");
  // The same of one of the `siblings`.
  Answer AskSibling(std::string_view type, std::string_view resource, std::string_view operation = "",
                    std::string_view input = "", std::string_view format = "json");
  // A SOAP message.
  Answer Send(std::string_view message);

  // Why it did not start; empty when it runs.
  String Failure() const;
  // Throws when it does not run. Another object after a request that had it built anew.
  orvane::GraphicOrvane& Service() const;
  const HostConfiguration& Host() const { return m_host; }
  TimeLimits& Limits() { return m_host.timeLimits; }
  // The messages that wait for the subscriber, oldest first.
  std::vector<ComPtr<IJSONObject>> QueuedWebhooks() const;

  // These hold for the following requests.
  TestCaller caller;
  String baseUrl = "http://localhost";
  // As JSON. The door sends "aggregate" false, and "ETag" or "If-Modified-Since" where the client does.
  String requestProperties = R"({"aggregate": false})";

  CapturedLog log;

 private:
  void Start(const String& map, const ServiceOptions& options);
  ComPtr<IPropertySet> Environment() const;

  TempFolder m_state;
  HostConfiguration m_host;
  std::unique_ptr<ServiceInstance> m_instance;
};

}  // namespace kelvo::test
