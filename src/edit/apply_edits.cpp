/*
 * Answers applyEdits requests for one layer or for the whole service. Each handler builds an
 * operation that reads and checks the parameters, and then either submits the request as a job or
 * applies it in the same call. Apply gathers the edits from the request or its upload, Run
 * performs them in an edit session, and a writer turns the results into JSON. m_tables carries the
 * results from the session to the writer and also to the error report. m_layer decides between the
 * two levels: it is set for a layer and stays null for the service.
 */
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

  void ForLayer() {
    m_answers.Answering([&] { CheckAndApplyToLayer(); });
  }
  void ForService() {
    m_answers.Answering([&] { CheckAndApplyToService(); });
  }

 private:
  void CheckAndApplyToLayer();
  void CheckAndApplyToService();
  void CheckUploadFormat() const;
  void RefuseEditsBesideUpload() const;
  void CheckLayerAbilities() const;
  void Submit();

  void Apply();
  void Run(const GatheredEdits& edits);
  void AskForServiceEdits(const GatheredEdits& edits, PerformEditRequest& request);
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
  // Set through a reference by EnhanceTableEditResults, so it stays false unless service edits
  // were asked for.
  bool m_exceededTransferLimit = false;
};

void ApplyEditsOperation::CheckAndApplyToLayer() {
  kLayerEditsParameters.Read(m_call.request.input, &m_parameters);
  // Comes before the checks and before Apply, which tells a layer request by this pointer.
  m_layer = &GetDataTable(m_call);
  CheckTimeReference(*m_layer, m_parameters, m_answers);
  CheckLayerEditable(*m_layer, m_answers);
  CheckUploadFormat();
  RefuseEditsBesideUpload();
  // Ends the call for an async request: the ability checks and the edits below are not run in it.
  if (m_parameters.async) return Submit();
  m_answers.UseResultFileInJob();
  CheckLayerAbilities();
  Apply();
}

void ApplyEditsOperation::CheckAndApplyToService() {
  kServiceEditsParameters.Read(m_call.request.input, &m_parameters);
  RefuseEditsBesideUpload();
  if (m_parameters.async) return Submit();
  m_answers.UseResultFileInJob();
  CheckUploadFormat();
  Apply();
}

void ApplyEditsOperation::CheckUploadFormat() const {
  // Without an upload the format does not matter; with one, None is refused.
  if (m_parameters.editsUploadId.empty() || m_parameters.editsUploadFormat != EditsUploadFormat::None) return;
  m_answers.RefuseWithText(400, "Invalid 'editsUploadFormat' parameter.");
}

// The upload takes their place, so they would be lost.
void ApplyEditsOperation::RefuseEditsBesideUpload() const {
  const ApplyEditsParameters& own = m_parameters;
  // A missing list and an empty one both count as no edits, so empty adds beside an upload are
  // accepted.
  const auto isFilled = [](const auto& edits) { return edits && edits->Count() > 0; };
  const bool hasOwn = isFilled(own.adds) || isFilled(own.updates) || isFilled(own.deletes) || !own.deletedIds.empty() ||
                      isFilled(own.attachments) || isFilled(own.assetMaps) || isFilled(own.edits);
  if (own.editsUploadId.empty() || !hasOwn) return;
  m_answers.RefuseWithText(400, "Edits come in the request or in the upload that it names, not in both.");
}

void ApplyEditsOperation::CheckLayerAbilities() const {
  // Needs m_layer, so just the layer request may call this.
  if (m_parameters.useGlobalIds && !m_layer->versioning.supportsApplyEditsWithGlobalIds) {
    m_answers.RefuseWithText(400, kNoEditsByGlobalId);
  }
  if (m_parameters.useObjectIdsForAdds && !m_layer->versioning.supportsOidReservation) {
    m_answers.RefuseWithText(400, kNoIdReservation);
  }
}

void ApplyEditsOperation::Submit() {
  LogTrace(m_answers.Method(), "Running applyEdits asynchronously.");
  ThrowIfFailed(ProcessAsyncOperation(m_call));
}

void ApplyEditsOperation::Apply() {
  const ApplyEditsCall call{m_service, m_parameters, m_answers, m_layer};
  // A PBF format without an upload id leads to GatherJSONEdits, as does an upload in another
  // format.
  const bool isPbf = !m_parameters.editsUploadId.empty() && m_parameters.editsUploadFormat == EditsUploadFormat::PBF;
  const GatheredEdits edits = isPbf ? GatherPbfEdits(call) : GatherJSONEdits(call);
  Run(edits);
  const TimedLine timer(kLogEverything, m_answers.Method(), LogCode::Trace, "Serialize edit results");
  m_answers.WriteEditResponse(
      [&](JSONWriter& writer) { m_layer ? WriteLayerAnswer(writer) : WriteServiceAnswer(writer); });
  AddEditedObjectCount(m_service, static_cast<int64_t>(edits.uploadSize));
}

void ApplyEditsOperation::Run(const GatheredEdits& edits) {
  PerformEditRequest request = RequestFrom(m_parameters, EditOperationKind::ApplyEdits, edits.layerIds);
  request.options.useGlobalIds = m_parameters.useGlobalIds;
  request.options.useObjectIdsForAdds = m_parameters.useObjectIdsForAdds;
  request.options.editingOptions = m_parameters.editingOptions;
  request.options.utilityNetworkOptions = m_parameters.utilityNetworkOptions;
  request.options.datumTransformation = m_parameters.datumTransformation;
  // A layer request does not get service edits, even when its parameters ask for them.
  if (!m_layer && m_parameters.returnServiceEditsOption != ServiceEditsOption::None) AskForServiceEdits(edits, request);

  const EditRights rights = RightsOfCaller(m_service, m_call.request.capabilities, RequestOrigin::Rest);
  // Done before PerformEdit, so that the conversion does not take place inside the edit session.
  ConvertedModels models = ConvertModelsAhead(m_service, edits.layerIds, edits.feed);
  const auto work = [&](EditSession& session) {
    PerformMultipleTableEdits(m_service, edits.feed, rights, models, session, m_tables);
    // A problem already answered would else let the work return normally, and PerformEdit would
    // see success.
    if (m_answers.HasReported()) Fail(E_ANSWERED);
  };
  const HRESULT result = GuardedOut(&m_results, [&] { return PerformEdit(m_service, request, work); });
  if (Succeeded(result)) return;
  EditErrors errors;
  // The tables are filled outside m_results, so what they noted before the failure can still be
  // told.
  CollectTableEditErrors(m_tables, "Unable to perform applyEdits operation.", &errors);
  m_answers.ReportEditFailure(result, std::move(errors));
}

void ApplyEditsOperation::AskForServiceEdits(const GatheredEdits& edits, PerformEditRequest& request) {
  // A changed row would have no one layer to be told under. A layer may well be named twice.
  const std::set<int32_t> named(edits.layerIds.begin(), edits.layerIds.end());
  // Ids 3, 3, 5 are passed as 3, 5, so that a layer named twice is not taken for two that share a
  // dataset.
  if (HasLayersSharingDataset(m_service, std::vector(named.begin(), named.end()))) {
    m_answers.RefuseWithText(400,
                             "The edits parameter contains multiple layers that expose a dataset, therefore, "
                             "returnServiceEditsOption = originalAndCurrentFeatures is not supported.");
  }
  const EditedFeaturesOptions options{edits.inputReference, m_parameters.returnServiceEditsInSourceSR,
                                      m_parameters.multipatchOption};
  // The options are copied, as this callback runs after the function has returned; the operation
  // itself lives on, since Run performs the request.
  request.readServiceEdits = [this, options](IWorkspace* version) {
    // Edited features are read back from the data, so the right to edit is not enough here.
    if (!RightsOfCaller(m_service, m_call.request.capabilities, RequestOrigin::Rest).query) Fail(E_ACCESSDENIED);
    EnhanceTableEditResults(m_service, version, options, m_tables, m_exceededTransferLimit);
  };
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
    // Both flags concern the whole answer, so when one is set every table gets the limit flag in
    // place of its features.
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

void HandleREST_ApplyEditsOperation(ServiceCall& call) {
  // The operation is a temporary, so its state ends with this call.
  ApplyEditsOperation(call, "GraphicOrvane::HandleREST_ApplyEditsOperation").ForLayer();
}

void HandleREST_ApplyEditsRootLevelOperation(ServiceCall& call) {
  ApplyEditsOperation(call, "GraphicOrvane::HandleREST_ApplyEditsRootLevelOperation").ForService();
}

}  // namespace orvane
