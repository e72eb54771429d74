// What the server tells without being asked to do anything: itself, its versions, its jobs.

#include "versionmanagement/handlers.h"
#include "versionmanagement/parameter_readers.h"
#include "versionmanagement/version_documents.h"

namespace orvane::versions {

// The request also carries "types", but it has no field here because its reader checks the list
// and stores nothing.
struct VerifyParameters : RequestParameters {
  std::vector<int32_t> layerIds;
};

namespace {

constexpr const char* kSupported[] = {"supportsConflictDetectionByAttribute",
                                      "supportsPartialPost",
                                      "supportsDifferencesFromMoment",
                                      "supportsDifferencesWithLayers",
                                      "supportsAsyncReconcile",
                                      "supportsAsyncPost",
                                      "supportsAsyncDifferences",
                                      "supportsOutSR",
                                      "supportsPartialPostOperation",
                                      "supportsVersionInfosNameFilter",
                                      "supportsMultipleReadersSingleWriterLocking",
                                      "supportsLockInfos",
                                      "supportsCreateWithMoment"};

// Looks up each listed type among the network repair types, ignoring case. One unknown name fails
// the whole request with E_PARAMETER_VALUE, while an empty list passes because the loop has
// nothing to test.
void CheckRepairTypes(VerifyParameters& parameters, std::string_view key) {
  for (const String& type : TakeList<String>(parameters.input, key)) {
    if (!CodeOfNoCase(networkRepairTypes, type)) Fail(E_PARAMETER_VALUE);
  }
}

constexpr ParameterKey<VerifyParameters> kVerifyKeys[] = {
    {c_layerIds, Plain<&VerifyParameters::layerIds>, Need::Required},
    {"types", Throwing<CheckRepairTypes>, Need::Exact},
};

}  // namespace

// constinit makes the compiler reject a table that would need code at start-up, so the table is
// ready before dynamic initialisers run, such as the class registration in server.cpp.
constinit const ParameterTable<VerifyParameters> kVerifyParameters = TableOf<kVerifyKeys>;

void HandleREST_RootResource(Call& call) {
  const Operation operation(call);
  // The workspace itself is not used here. Asking for it first lets an unreachable geodatabase be
  // reported under its own message, before the default version is looked up.
  operation.Check([&] { call.server.Tables().GetWorkspace(); }, "GetWorkspace failure");
  // FindVersion gets an empty argument, which stands for the default version. GetInfo runs inside
  // the same Check, so a failure of either call is reported under the one message.
  const VersionInfo info =
      operation.Check([&] { return call.server.FindVersion({})->GetInfo(); }, "get_DefaultVersion failure");

  JSONWriter writer;
  writer.StartObject();
  writer.Write(c_name, "Version Management Server");
  writer.Write(c_type, "Map Server Extension");
  writer.Write("defaultVersionName", info.name);
  writer.Write("defaultVersionGuid", GuidText(info.guid));
  writer.StartObject(c_capabilities);
  // Each name is written with the value true, so a string added to kSupported is announced to
  // clients at once. Add one only together with the behaviour that it promises.
  for (const char* name : kSupported) writer.Write(name, true);
  writer.EndObject();
  writer.EndObject();
  operation.End();
  AnswerDocument(call.response, writer);
}

void HandleREST_VersionsResource(Call& call) {
  const Operation operation(call);
  operation.Begin();
  const ComPtr<IVersion> versions = operation.GetVersions();
  // The list is complete before the writer starts, so a failure to read the versions leaves no
  // half-built document.
  const std::vector<VersionInfo> list =
      operation.Check([&] { return versions->ListVersions({}); }, "get_Versions failure");

  JSONWriter writer;
  writer.StartObject();
  writer.StartArray(c_versions);
  for (const VersionInfo& version : list) {
    writer.StartObject();
    WriteVersionIdentity(version, writer);
    writer.EndObject();
  }
  writer.EndArray();
  writer.EndObject();
  operation.End();
  AnswerDocument(call.response, writer);
}

void HandleREST_VersionResource(Call& call) {
  VersionOperation operation(call);
  operation.log.Begin("Begin VersionResource");
  // Opening fills the operation's version, info and session, which VersionResponse reads below, so
  // it has to come first.
  operation.OpenByGuid();
  JSONWriter writer;
  // VersionResponse can itself fail, for instance on a version with an unknown access. Check
  // reports that, and the response is not touched because AnswerDocument comes later.
  operation.Check([&] { VersionResponse(operation.version, operation.info, operation.session, writer); },
                  "VersionResponse failure");
  operation.End();
  AnswerDocument(call.response, writer);
}

void HandleREST_JobResource(Call& call) { AnswerJobDocument(call, "Version Management Tools"); }

// It only carries "verify".
void HandleREST_DiagnosticsResource(Call& call) {
  // Writes two log entries and leaves the response as it is.
  const MethodLog log = call.server.LogOf("HandleREST_DiagnosticsResource");
  log.Begin("Begin Diagnostics Resource");
  log.Trace("End Diagnostics Resource");
}

// Clients send it before they repair a network. It checks the form of the request, and no data.
void HandleREST_DiagnosticsVerifyOperation(Call& call) {
  // No version is opened here. All the checking happens while Begin reads the parameters through
  // kVerifyParameters, which is where CheckRepairTypes runs.
  Operation operation(call);
  operation.Begin(kVerifyParameters);
  operation.Answer();
}

}  // namespace orvane::versions
