#include "edit/edit_answers.h"
#include "edit/edited_features.h"
#include "edit/gathering.h"
#include "edit/handlers.h"
#include "edit/result_writers.h"
#include "json/writer.h"
#include "rest/errors.h"
#include "rest/jobs.h"
#include "rest/lookup.h"
#include "rest/metering.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

// Gathers, runs and answers one request, of a layer or of the service.
class ApplyEditsOperation {
 public:
  ApplyEditsOperation(ServiceCall& call, const char* method)
      : m_call(call), m_service(call.server), m_trace(call, method), m_answers(call, method) {}

  HRESULT ForLayer() { return Answered(CheckAndApplyToLayer()); }
  HRESULT ForService() { return Answered(CheckAndApplyToService()); }

 private:
  HRESULT Answered(HRESULT result) const { return Failed(result) ? m_answers.ReportErrorCode(result) : result; }

  HRESULT CheckAndApplyToLayer();
  HRESULT CheckAndApplyToService();
  HRESULT CheckUploadFormat() const;
  HRESULT CheckLayerAbilities() const;
  HRESULT Submit();

  HRESULT Apply();
  HRESULT Run(const GatheredEdits& edits);
  HRESULT AskForServiceEdits(const GatheredEdits& edits, PerformEditRequest* request);
  void WriteLayerAnswer(JSONWriter& writer) const;
  void WriteServiceAnswer(JSONWriter& writer) const;

  ServiceCall& m_call;
  GraphicOrvane& m_service;
  const ServerAndRestLogReporter m_trace;
  EditAnswers m_answers;
  ApplyEditsParameters m_parameters;
  // Null at the level of the service.
  GraphicFeatureLayer* m_layer = nullptr;

  TableEditResults m_tables;
  PerformEditResults m_results;
  bool m_exceededTransferLimit = false;
};

HRESULT ApplyEditsOperation::CheckAndApplyToLayer() {
  RETURN_IF_FAILED(ReadInPlace(kLayerEditsParameters, m_call.request.input, &m_parameters));
  RETURN_IF_FAILED(GetDataTable(m_call, &m_layer));
  RETURN_IF_FAILED(CheckTimeReference(*m_layer, m_parameters, m_answers));
  RETURN_IF_FAILED(CheckLayerEditable(*m_layer, m_answers));
  RETURN_IF_FAILED(CheckUploadFormat());
  if (m_parameters.async) return Submit();
  m_answers.UseResultFileInJob();
  RETURN_IF_FAILED(CheckLayerAbilities());
  return Apply();
}

HRESULT ApplyEditsOperation::CheckAndApplyToService() {
  RETURN_IF_FAILED(ReadInPlace(kServiceEditsParameters, m_call.request.input, &m_parameters));
  if (m_parameters.async) return Submit();
  m_answers.UseResultFileInJob();
  RETURN_IF_FAILED(CheckUploadFormat());
  return Apply();
}

HRESULT ApplyEditsOperation::CheckUploadFormat() const {
  if (m_parameters.editsUploadId.empty() || m_parameters.editsUploadFormat != EditsUploadFormat::None) return S_OK;
  return m_answers.RefuseWithText(400, "Invalid 'editsUploadFormat' parameter.");
}

HRESULT ApplyEditsOperation::CheckLayerAbilities() const {
  if (m_parameters.useGlobalIds && !m_layer->versioning.supportsApplyEditsWithGlobalIds) {
    return m_answers.RefuseWithText(400, kNoEditsByGlobalId);
  }
  if (m_parameters.useObjectIdsForAdds && !m_layer->versioning.supportsOidReservation) {
    return m_answers.RefuseWithText(400, kNoIdReservation);
  }
  return S_OK;
}

HRESULT ApplyEditsOperation::Submit() {
  LogTrace(m_answers.Method(), "Running applyEdits asynchronously.");
  return ProcessAsyncOperation(m_call);
}

HRESULT ApplyEditsOperation::Apply() {
  const ApplyEditsCall call{m_service, m_parameters, m_answers, m_layer};
  const bool isPbf = !m_parameters.editsUploadId.empty() && m_parameters.editsUploadFormat == EditsUploadFormat::PBF;
  GatheredEdits edits;
  RETURN_IF_FAILED(isPbf ? GatherPbfEdits(call, &edits) : GatherJSONEdits(call, &edits));
  RETURN_IF_FAILED(Run(edits));
  const TimedLine timer(kLogEverything, m_answers.Method(), LogCode::Trace, "Serialize edit results");
  RETURN_IF_FAILED(m_answers.WriteEditResponse(
      [&](JSONWriter& writer) { m_layer ? WriteLayerAnswer(writer) : WriteServiceAnswer(writer); }));
  AddEditedObjectCount(m_service, static_cast<int64_t>(edits.uploadSize));
  return S_OK;
}

HRESULT ApplyEditsOperation::Run(const GatheredEdits& edits) {
  PerformEditRequest request = RequestFrom(m_parameters, EditOperationKind::ApplyEdits, edits.layerIds);
  request.options.useGlobalIds = m_parameters.useGlobalIds;
  request.options.useObjectIdsForAdds = m_parameters.useObjectIdsForAdds;
  request.options.editingOptions = m_parameters.editingOptions;
  request.options.utilityNetworkOptions = m_parameters.utilityNetworkOptions;
  request.options.datumTransformation = m_parameters.datumTransformation;
  if (!m_layer && m_parameters.returnServiceEditsOption != ServiceEditsOption::None) {
    RETURN_IF_FAILED(AskForServiceEdits(edits, &request));
  }

  const EditRights rights = RightsOfCaller(m_service, m_call.request.capabilities, RequestOrigin::Rest);
  ConvertedModels models;
  RETURN_IF_FAILED(GuardedOut(&models, [&] { return ConvertModelsAhead(m_service, edits.layerIds, edits.feed); }));
  const auto work = [&](EditSession& session) {
    PerformMultipleTableEdits(m_service, edits.feed, rights, models, session, m_tables);
    if (m_answers.HasReported()) Fail(E_ANSWERED);
  };
  const HRESULT result = GuardedOut(&m_results, [&] { return PerformEdit(m_service, request, work); });
  if (Succeeded(result)) return S_OK;
  EditErrors errors;
  CollectTableEditErrors(m_tables, "Unable to perform applyEdits operation.", &errors);
  return m_answers.ReportEditFailure(result, std::move(errors));
}

HRESULT ApplyEditsOperation::AskForServiceEdits(const GatheredEdits& edits, PerformEditRequest* request) {
  // A changed row would have no one layer to be told under. A layer may well be named twice.
  const std::set<int32_t> named(edits.layerIds.begin(), edits.layerIds.end());
  if (HasLayersSharingDataset(m_service, std::vector(named.begin(), named.end()))) {
    return m_answers.RefuseWithText(400,
                                    "The edits parameter contains multiple layers that expose a dataset, therefore, "
                                    "returnServiceEditsOption = originalAndCurrentFeatures is not supported.");
  }
  const EditedFeaturesOptions options{edits.inputReference, m_parameters.returnServiceEditsInSourceSR,
                                      m_parameters.multipatchOption};
  request->readServiceEdits = [this, options](IWorkspace* version) {
    if (!RightsOfCaller(m_service, m_call.request.capabilities, RequestOrigin::Rest).query) return;
    ThrowIfFailed(EnhanceTableEditResults(m_service, version, options, &m_tables, &m_exceededTransferLimit));
  };
  return S_OK;
}

void ApplyEditsOperation::WriteLayerAnswer(JSONWriter& writer) const {
  writer.StartObject();
  WriteEditMoment(writer, m_results.editMoment);
  WriteTableEditResults(writer, m_service, m_tables, EmptyLists::Written);
  writer.EndObject();
}

void ApplyEditsOperation::WriteServiceAnswer(JSONWriter& writer) const {
  writer.StartArray();
  for (const TableEditResult& table : m_tables) {
    writer.StartObject();
    writer.Write(c_id, table.layerOrTableId);
    WriteEditMoment(writer, m_results.editMoment);
    WriteTableEditResults(writer, m_service, {&table, 1}, EmptyLists::LeftOut);
    if (m_exceededTransferLimit || m_results.serviceEditsMissing) {
      writer.Write(c_exceededTransferLimit, true);
    } else if (table.editedFeatures) {
      writer.Write(c_editedFeatures, table.editedFeatures);
    }
    writer.EndObject();
  }
  writer.EndArray();
}

}  // namespace

HRESULT HandleREST_ApplyEditsOperation(ServiceCall& call) {
  return ApplyEditsOperation(call, "GraphicOrvane::HandleREST_ApplyEditsOperation").ForLayer();
}

HRESULT HandleREST_ApplyEditsRootLevelOperation(ServiceCall& call) {
  return ApplyEditsOperation(call, "GraphicOrvane::HandleREST_ApplyEditsRootLevelOperation").ForService();
}

}  // namespace orvane
