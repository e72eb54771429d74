// What the server tells without being asked to do anything: itself, its versions, its jobs.

#include "sibling/job_document.h"
#include "versionmanagement/handlers.h"
#include "versionmanagement/parameter_readers.h"
#include "versionmanagement/version_documents.h"

namespace orvane::versions {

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

HRESULT CheckRepairTypes(VerifyParameters& parameters, std::string_view key) {
  ComPtr<IJSONArray> types;
  RETURN_IF_FAILED(TakeMember(parameters.input, key, &types));
  String text;
  for (int32_t i = 0; i < types->Count(); ++i) {
    if (types->Get(i, &text) != S_OK || !CodeOfNoCase(networkRepairTypes, text)) return E_PARAMETER_VALUE;
  }
  return S_OK;
}

constexpr ParameterKey<VerifyParameters> kVerifyKeys[] = {
    {c_layerIds, Plain<&VerifyParameters::layerIds>, Need::Required},
    {c_types, CheckRepairTypes, Need::Exact},
};

}  // namespace

constinit const ParameterTable<VerifyParameters> kVerifyParameters = TableOf<kVerifyKeys>;

HRESULT HandleREST_RootResource(Call& call) {
  const Operation operation(call);
  ComPtr<IWorkspace> workspace;
  ComPtr<IVersion> version;
  VersionInfo info;
  RETURN_IF_FAILED(operation.Check(call.server.Tables().GetWorkspace(workspace.Out()), "GetWorkspace failure"));
  RETURN_IF_FAILED(operation.Check(call.server.FindVersion({}, version.Out()), "get_DefaultVersion failure"));
  RETURN_IF_FAILED(operation.Check(version->GetInfo(&info), "get_DefaultVersion failure"));

  JSONWriter writer;
  writer.StartObject();
  writer.Write(c_name, "Version Management Server");
  writer.Write(c_type, "Map Server Extension");
  writer.Write(c_defaultVersionName, info.name);
  writer.Write(c_defaultVersionGuid, GuidText(info.guid));
  writer.StartObject(c_capabilities);
  for (const char* name : kSupported) writer.Write(name, true);
  writer.EndObject();
  writer.EndObject();
  operation.End();
  return AnswerDocument(call.response, writer);
}

HRESULT HandleREST_VersionsResource(Call& call) {
  const Operation operation(call);
  ComPtr<IJSONObject> input;
  ComPtr<IVersion> versions;
  std::vector<VersionInfo> list;
  RETURN_IF_FAILED(operation.Begin(input.Out()));
  RETURN_IF_FAILED(operation.GetVersions(versions.Out()));
  RETURN_IF_FAILED(operation.Check(versions->ListVersions({}, &list), "get_Versions failure"));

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
  return AnswerDocument(call.response, writer);
}

HRESULT HandleREST_VersionResource(Call& call) {
  VersionOperation operation(call);
  operation.log.Begin("Begin VersionResource");
  RETURN_IF_FAILED(operation.OpenByGuid());
  JSONWriter writer;
  RETURN_IF_FAILED(operation.Check(VersionResponse(operation.version, operation.info, operation.session, writer),
                                   "VersionResponse failure"));
  operation.End();
  return AnswerDocument(call.response, writer);
}

HRESULT HandleREST_JobResource(Call& call) {
  return AnswerJobDocument(call, call.server.LogOf("HandleREST_JobResource"), "Version Management Tools");
}

// It only carries "verify".
HRESULT HandleREST_DiagnosticsResource(Call& call) {
  const MethodLog log = call.server.LogOf("HandleREST_DiagnosticsResource");
  log.Begin("Begin Diagnostics Resource");
  log.Trace("End Diagnostics Resource");
  return S_OK;
}

// Clients send it before they repair a network. It checks the form of the request, and no data.
HRESULT HandleREST_DiagnosticsVerifyOperation(Call& call) {
  Operation operation(call);
  VerifyParameters parameters;
  RETURN_IF_FAILED(operation.Begin(kVerifyParameters, &parameters));
  return operation.Answer();
}

}  // namespace orvane::versions
