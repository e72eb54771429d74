/*
 * Answers the requests that add, update or delete features of one layer. A FeatureOperation lives
 * for one call: it reads the parameters, finds and checks the layer, and wraps the edit in a
 * function for the engine. Run has the engine perform it and writes either the results of the rows
 * or the failure. The engine may call that function again after a conflict, so it has to begin
 * from the start every time.
 */
#include <algorithm>

#include "edit/edit_answers.h"
#include "edit/edit_parameters.h"
#include "edit/engine.h"
#include "edit/handlers.h"
#include "edit/json_features.h"
#include "edit/result_writers.h"
#include "edit/rows/row_edits.h"
#include "json/vocabulary.h"
#include "json/writer.h"
#include "layer/query_preparation.h"
#include "request/refusals.h"
#include "rest/errors.h"
#include "rest/jobs.h"
#include "rest/lookup.h"
#include "rest/request_filter.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

// The name goes into the text of a failure, the method into the log, and resultsKey is the member
// of the answer that holds the rows' results.
struct OperationTexts {
  const char* name;
  const char* method;
  const char* resultsKey;
};

constexpr OperationTexts kAddFeatures = {"addFeatures", "GraphicOrvane::HandleREST_AddFeaturesOperation", c_addResults};
constexpr OperationTexts kUpdateFeatures = {"updateFeatures", "GraphicOrvane::HandleREST_UpdateFeaturesOperation",
                                            c_updateResults};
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

  void AddOrUpdateFeatures(EditOperationKind kind);
  void DeleteFeatures();

 private:
  void Run(const PerformEditRequest& request, const LayerOperation& operation);
  [[noreturn]] void ReportFailure(HRESULT failure, EditOperationKind kind, const EditResults& rows) const;

  ServiceCall& m_call;
  GraphicOrvane& m_service;
  const OperationTexts& m_texts;
  const ServerAndRestLogReporter m_trace;
  EditAnswers m_answers;
  // Null until the parameters are read; it must be set before Run, which asks it for the global id
  // field.
  GraphicFeatureLayer* m_layer = nullptr;
  // Of a delete by filter, and of one by a list, whose clients have always read it.
  bool m_tellsSuccess = false;
};

void FeatureOperation::AddOrUpdateFeatures(EditOperationKind kind) {
  const bool isAdd = kind == EditOperationKind::Add;
  FeaturesParameters parameters;
  (isAdd ? kAddParameters : kUpdateParameters).Read(m_call.request.input, &parameters);
  m_layer = &GetDataTable(m_call);
  CheckTimeReference(*m_layer, parameters, m_answers);
  CheckLayerEditable(*m_layer, m_answers);
  // Refuses a request without the array.
  if (!parameters.features) Fail(RefuseParameter(E_PARAMETER_VALUE, c_features, MustBe(&parameters.features)));
  const auto rows = OpenJSONSource(*m_layer, FeaturesIn(parameters.features), m_answers, parameters.inSR);
  PerformEditRequest request = RequestFrom(parameters, kind, {m_layer->id});
  // Set by hand because RequestFrom sees only the common EditParameters, which lack it.
  request.options.utilityNetworkOptions = parameters.utilityNetworkOptions;
  Run(request, [&](const EditOptions& options, EditOutcome& outcome) {
    // Without a source the edit still runs and is answered, with no results.
    if (!rows) return;
    // A repeated attempt would otherwise find the source where the last one stopped reading, and
    // skip those rows.
    rows->Rewind();
    isAdd ? Add(*m_layer, *rows, options, outcome) : Update(*m_layer, *rows, options, outcome);
  });
}

// All rows of a large class take longer than a request may: with "async" it is a job.
void FeatureOperation::DeleteFeatures() {
  m_answers.UseResultFileInJob();
  DeleteParameters parameters;
  kDeleteParameters.Read(m_call.request.input, &parameters);
  m_layer = &GetDataTable(m_call);
  CheckLayerEditable(*m_layer, m_answers);
  // Comes after the checks, so a layer that cannot be edited is refused at once and not first in
  // the job.
  if (parameters.async) return ThrowIfFailed(ProcessAsyncOperation(m_call));
  QueryFilter filter = SetupEditFilter(parameters, *m_layer);
  // Each id has a result of its own.
  if (parameters.objectIds) {
    std::vector<int64_t> ids;
    Take(parameters.input, c_objectIds, &ids);
    // An array gets "success" in its answer, a list in another form does not. The same flag lets
    // an empty array through, while another form without ids is refused.
    m_tellsSuccess = parameters.input->Kind(c_objectIds) == JSONKind::array;
    if (ids.empty() && !m_tellsSuccess) Fail(RefuseParameter(E_PARAMETER_VALUE, c_objectIds));
    return Run(RequestFrom(parameters, EditOperationKind::DeleteByID, {m_layer->id}),
               [&](const EditOptions& options, EditOutcome& outcome) {
                 // The filter goes along with the ids, so the other criteria of the request reach
                 // this deletion too.
                 DeleteByID(*m_layer, ids, &filter, options, outcome);
               });
  }
  // The service's own limit cuts no deletion: "success" could not tell of it. Listed ids have no pages.
  if (parameters.IsPaged()) {
    filter.orderBy = PrepareOrderBy(*m_layer, parameters.orderByFields);
    // Pages need a fixed order, or the same offset could meet other rows each time. With offset
    // 100 and count 50, the rows deleted are the 101st to the 150th by object id.
    if (filter.orderBy.empty()) filter.orderBy = QuoteName(m_layer->fields.oidPropName);
    filter.offset = parameters.Offset();
    // Without resultRecordCount the count stays as SetupEditFilter left it, and the deletion runs
    // from the offset on.
    if (parameters.resultRecordCount) filter.count = parameters.Count();
  }
  m_tellsSuccess = true;
  Run(RequestFrom(parameters, EditOperationKind::Delete, {m_layer->id}),
      [&](const EditOptions& options, EditOutcome& outcome) { Delete(*m_layer, {}, filter, options, outcome); });
}

void FeatureOperation::Run(const PerformEditRequest& request, const LayerOperation& operation) {
  // Kept outside the guarded call, so that the rows' results survive a failure and ReportFailure
  // can name their errors.
  EditOutcome outcome;
  PerformEditResults results;
  const HRESULT result = GuardedOut(&results, [&] { return PerformLayerEdit(m_service, request, operation, outcome); });
  if (Failed(result)) ReportFailure(result, request.kind, outcome.results);
  m_answers.WriteEditResponse([&](JSONWriter& writer) {
    writer.StartObject();
    // True also when there are no results: a filter that matches nothing is a success. One failed
    // row among three makes it false.
    if (m_tellsSuccess) writer.Write(c_success, std::ranges::all_of(outcome.results, &EditResult::succeeded));
    WriteEditResults(writer, m_texts.resultsKey, outcome.results, m_layer->HasGlobalIDField());
    WriteEditMoment(writer, results.editMoment);
    writer.EndObject();
  });
}

void FeatureOperation::ReportFailure(HRESULT failure, EditOperationKind kind, const EditResults& rows) const {
  const String text = Format("Unable to perform %s operation.", m_texts.name);
  // A delete by filter is answered with the words of the failure itself, and a bad field value
  // proposes status 400 instead of 500. The other kinds, DeleteByID among them, collect the errors
  // of their rows.
  if (kind == EditOperationKind::Delete) {
    String words;
    Ignore(LogFailure(failure, m_texts.method, &words));
    m_answers.ReportErrorList(StatusOfEdit(failure, failure == E_FIELD_VALUE ? 400 : 500), failure, {words, text});
  }
  EditErrors errors;
  CollectEditErrors(rows, text, &errors);
  m_answers.ReportEditFailure(failure, std::move(errors));
}

}  // namespace

// The texts and the kind must belong together: the kind chooses the parameter table and the event,
// the texts the key of the answer.
void HandleREST_AddFeaturesOperation(ServiceCall& call) {
  FeatureOperation(call, kAddFeatures).AddOrUpdateFeatures(EditOperationKind::Add);
}

void HandleREST_UpdateFeaturesOperation(ServiceCall& call) {
  FeatureOperation(call, kUpdateFeatures).AddOrUpdateFeatures(EditOperationKind::Update);
}

void HandleREST_DeleteFeaturesOperation(ServiceCall& call) { FeatureOperation(call, kDeleteFeatures).DeleteFeatures(); }

}  // namespace orvane
