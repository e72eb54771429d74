#include "edit/edit_answers.h"
#include "edit/engine.h"
#include "edit/handlers.h"
#include "edit/json_features.h"
#include "edit/result_writers.h"
#include "json/vocabulary.h"
#include "json/writer.h"
#include "layer/edits/row_edits.h"
#include "layer/query_filter.h"
#include "request/request_values.h"
#include "rest/errors.h"
#include "rest/jobs.h"
#include "rest/lookup.h"
#include "rest/request_filter.h"
#include "rest/rest_parameters.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

struct OperationTexts {
  const char* name;
  const char* method;
  const char* resultsKey;
};

constexpr OperationTexts kAddFeatures = {"addFeatures", "GraphicOrvane::HandleREST_AddFeaturesOperation", gAddResults};
constexpr OperationTexts kUpdateFeatures = {"updateFeatures", "GraphicOrvane::HandleREST_UpdateFeaturesOperation",
                                            gUpdateResults};
constexpr OperationTexts kDeleteFeatures = {"deleteFeatures", "GraphicOrvane::HandleREST_DeleteFeaturesOperation",
                                            "deleteResults"};

// One kind of edit on the layer of the address.
class FeatureOperation {
 public:
  FeatureOperation(ServiceCall& call, const OperationTexts& texts)
      : m_call(call),
        m_service(call.server),
        m_texts(texts),
        m_trace(call, texts.method),
        m_answers(call, texts.method) {}

  HRESULT AddOrUpdateFeatures(EditOperationKind kind);
  HRESULT DeleteFeatures();

 private:
  HRESULT Begin();
  HRESULT Run(EditOperationKind kind, const LayerOperation& operation);
  HRESULT ReportFailure(HRESULT failure, EditOperationKind kind, const EditResults& rows) const;

  ServiceCall& m_call;
  GraphicOrvane& m_service;
  const OperationTexts& m_texts;
  const ServerAndRestLogReporter m_trace;
  EditAnswers m_answers;
  ZRNRestParameters m_parameters;
  GraphicFeatureLayer* m_layer = nullptr;
};

HRESULT FeatureOperation::Begin() {
  RETURN_IF_FAILED(m_parameters.ReadEditParameters(m_call.request.input));
  return GetDataTable(m_call, &m_layer);
}

HRESULT FeatureOperation::AddOrUpdateFeatures(EditOperationKind kind) {
  const bool isAdd = kind == EditOperationKind::Add;
  RETURN_IF_FAILED(Begin());
  RETURN_IF_FAILED(CheckTimeReference(*m_layer, m_parameters, m_answers));
  RETURN_IF_FAILED(CheckLayerEditable(*m_layer, m_answers));
  if (!m_parameters.features) {
    return m_answers.RefuseWithText(isAdd ? 500 : 400, "Parser error: Some parameters could not be recognized.");
  }
  std::unique_ptr<EditSource> rows;
  RETURN_IF_FAILED(OpenJSONSource(*m_layer, FeaturesIn(m_parameters.features), m_answers, &rows));
  return Run(kind, [&](const EditOptions& options, EditOutcome* outcome) {
    if (!rows) return S_OK;
    RETURN_IF_FAILED(rows->Rewind());
    return isAdd ? Add(*m_layer, *rows, options, outcome) : Update(*m_layer, *rows, options, outcome);
  });
}

// All rows of a large class take longer than a request may: with "async" it is a job.
HRESULT FeatureOperation::DeleteFeatures() {
  m_answers.UseResultFileInJob();
  RETURN_IF_FAILED(Begin());
  RETURN_IF_FAILED(CheckLayerEditable(*m_layer, m_answers));
  if (m_parameters.async) return ProcessAsyncOperation(m_call);
  // Ids in a text are read below, more leniently than a query does. Those in an array are part of the filter.
  if (!m_parameters.objectIds.empty()) RETURN_IF_FAILED(m_parameters.input->Remove(c_objectIds));
  QueryFilter filter;
  RETURN_IF_FAILED(SetupEditFilter(m_parameters, *m_layer, m_service.info->spatialReference, &filter));

  if (m_parameters.objectIds.empty()) {
    return Run(EditOperationKind::Delete, [&](const EditOptions& options, EditOutcome* outcome) {
      return Delete(*m_layer, {}, filter, options, outcome);
    });
  }
  std::vector<int64_t> ids;
  RETURN_IF_FAILED(ParseIdsToDelete("objectIds", m_parameters.objectIds, &ids));
  if (ids.empty()) return RefuseParameter(E_INVALIDARG, "objectIds");
  return Run(EditOperationKind::DeleteByID, [&](const EditOptions& options, EditOutcome* outcome) {
    return DeleteByID(*m_layer, ids, &filter, options, outcome);
  });
}

HRESULT FeatureOperation::Run(EditOperationKind kind, const LayerOperation& operation) {
  EditOutcome outcome;
  PerformEditResults results;
  PerformEditRequest request = RequestFrom(m_parameters, kind, {m_layer->id});
  if (kind == EditOperationKind::Add) request.options.utilityNetworkOptions = m_parameters.utilityNetworkOptions;
  const HRESULT result = PerformLayerEdit(m_service, request, operation, &outcome, &results);
  if (Failed(result)) return ReportFailure(result, kind, outcome.results);
  return m_answers.WriteEditResponse([&](JSONWriter& writer) {
    writer.StartObject();
    if (kind == EditOperationKind::Delete) writer.Write(c_success, true);
    WriteEditResults(writer, m_texts.resultsKey, outcome.results, m_layer->HasGlobalIDField());
    WriteEditMoment(writer, results.editMoment);
    writer.EndObject();
  });
}

HRESULT FeatureOperation::ReportFailure(HRESULT failure, EditOperationKind kind, const EditResults& rows) const {
  const String text = Format("Unable to perform %s operation.", m_texts.name);
  if (kind == EditOperationKind::Delete) {
    String words;
    Ignore(LogFailure(failure, m_texts.method, &words));
    return m_answers.ReportErrorList(StatusOfEdit(failure, 500), failure, {words, text});
  }
  EditErrors errors;
  CollectEditErrors(rows, text, &errors);
  return m_answers.ReportEditFailure(failure, std::move(errors));
}

}  // namespace

HRESULT HandleREST_AddFeaturesOperation(ServiceCall& call) {
  return FeatureOperation(call, kAddFeatures).AddOrUpdateFeatures(EditOperationKind::Add);
}

HRESULT HandleREST_UpdateFeaturesOperation(ServiceCall& call) {
  return FeatureOperation(call, kUpdateFeatures).AddOrUpdateFeatures(EditOperationKind::Update);
}

HRESULT HandleREST_DeleteFeaturesOperation(ServiceCall& call) {
  return FeatureOperation(call, kDeleteFeatures).DeleteFeatures();
}

}  // namespace orvane
