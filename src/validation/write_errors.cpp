// A reviewer writes errors: about rows of a layer, or about places where something is missing.

#include <algorithm>

#include "base/errors.h"
#include "json/vocabulary.h"
#include "validation/handlers.h"
#include "validation/published_classes.h"
#include "validation/review_request.h"

namespace orvane::validation {
namespace {

constexpr char kErrorLayerId[] = "errorLayerId";
constexpr int32_t kMissingFeature = 0;

using P = WriteErrorsParams;
constexpr ParameterKey<P> kKeys[] = {
    {c_category, ReadCategory, Need::Required},           {c_gdbVersion, Plain<&P::gdbVersion>, Need::Exact},
    {c_sessionId, Plain<&P::sessionId>, Need::Exact},     {c_errors, ReadErrors, Need::Required},
    {c_returnEdits, Plain<&P::returnEdits>, Need::Exact},
};

// -1 when the map does not show that table.
int32_t ErrorLayerId(const ServedTables& tables, ErrorType type) {
  const std::vector<int32_t> ids = tables.LayerIdsOf(ErrorTableName(type));
  return ids.empty() ? -1 : ids.back();
}

HRESULT CheckLayers(const Operation& operation, std::span<const int32_t> layerIds) {
  const ServedTables& tables = operation.call.server.Tables();
  for (const ErrorType type : {ErrorType::Point, ErrorType::Line, ErrorType::Polygon}) {
    constexpr char kNoErrorLayer[] = "There is no error layer found in the mapserver.";
    if (ErrorLayerId(tables, type) < 0) return operation.Report(Refuse(E_NO_SUCH_LAYER, kNoErrorLayer), kNoErrorLayer);
  }
  for (const int32_t id : layerIds) {
    ComPtr<ITable> table;
    if (const HRESULT opened = tables.Open(id, operation.workspace, table.Out()); Failed(opened))
      return operation.Report(opened, "GetTableFromLayerID failure", c_id);
    const TableInfoPtr info = table->Info();
    const auto has = [&](RuleKind kind) { return std::ranges::count(info->rules, kind, &AttributeRule::kind) > 0; };
    if (has(RuleKind::PlaceReview) && has(RuleKind::RowReview) && !ErrorTypeOfTable(info->name)) continue;
    return operation.Report(
        RefuseWith(E_NO_SUCH_RULE),
        "WriteErrors operation is not supported. Visual Review is not enabled for the specified layer.");
  }
  return S_OK;
}

// As the answer tells them: class by class, and within a class by the kind of error.
HRESULT ListErrors(const Operation& operation, const PublishedClasses& classes, std::vector<ErrorOfLayer>& sent,
                   std::vector<ReviewError>* errors) {
  const ServedTables& tables = operation.call.server.Tables();
  std::ranges::stable_sort(sent, {}, [&](const ErrorOfLayer& one) {
    return std::pair(tables.Find(one.layerId)->Id(), one.error.writeErrorType);
  });
  for (ErrorOfLayer& one : sent) {
    ReviewError& error = errors->emplace_back(std::move(one.error));
    error.about = *classes.Find(tables.Find(one.layerId)->Name());
    if (error.place) RETURN_IF_FAILED(CompleteReference(operation.call.server.Map(), &error.place->reference));
  }
  return S_OK;
}

String FailureText(const ReviewError& error, const ReviewResult& result) {
  const String text = ErrorText(result.status);
  return error.writeErrorType == kMissingFeature ? text : Format("%s [%d]", text, error.objectId.value_or(-1));
}

ComPtr<IJSONObject> ResultEntry(const ServedTables& tables, const ReviewError& error, const ReviewResult& result) {
  const auto entry = MakeJSONObject();
  if (Succeeded(result.status)) {
    entry->Put(c_objectId, result.errorId);
    entry->Put(gGlobalId, result.globalId);
    entry->Put(c_errorType, TextOf(validationWriteErrorTypes, error.writeErrorType));
  }
  entry->Put(kErrorLayerId, ErrorLayerId(tables, result.errorType));
  entry->Put(c_success, Succeeded(result.status));
  if (Succeeded(result.status)) return entry;
  entry->Put(c_extendedCode, result.status);
  entry->Put(c_message, FailureText(error, result));
  const auto list = MakeJSONArray();
  const auto failed = MakeJSONObject();
  list->Put(entry);
  failed->Put(c_error, list);
  return failed;
}

// A class that two layers show has one result, under the layer that was named first.
ComPtr<IJSONArray> ResultsByLayer(const ServedTables& tables, std::span<const int32_t> layerIds,
                                  std::span<const ReviewError> errors, std::span<const ReviewResult> results) {
  const auto layers = MakeJSONArray();
  ComPtr<IJSONArray> ofLayer;
  for (size_t i = 0; i < errors.size(); ++i) {
    const String& name = errors[i].about.name;
    if (i == 0 || name != errors[i - 1].about.name) {
      const auto layer = MakeJSONObject();
      ofLayer = MakeJSONArray();
      layer->Put(c_id, *std::ranges::find(layerIds, name, [&](int32_t id) { return tables.Find(id)->Name(); }));
      layer->Put(c_errors, ofLayer);
      layers->Put(layer);
    }
    ofLayer->Put(ResultEntry(tables, errors[i], results[i]));
  }
  return layers;
}

HRESULT WriteErrors(const Operation& operation, WriteErrorsParams& parameters, IJSONObject* answer) {
  constexpr char kFailure[] = "Insert visual reviewe errors operation failure";
  ComPtr<IValidation> validation;
  PublishedClasses classes;
  std::vector<ReviewError> errors;
  std::vector<ReviewResult> results;
  RETURN_IF_FAILED(CheckLayers(operation, parameters.layerIds));
  RETURN_IF_FAILED(operation.Check(operation.GetValidation(&validation), kFailure));
  RETURN_IF_FAILED(operation.Check(classes.Read(operation.call.server, validation), kFailure));
  RETURN_IF_FAILED(operation.Check(ListErrors(operation, classes, parameters.errors, &errors), kFailure));
  RETURN_IF_FAILED(operation.Check(validation->WriteReviewErrors(errors, &results), kFailure));

  if (!results.empty() && std::ranges::all_of(results, Failed, &ReviewResult::status)) {
    const HRESULT last = RefuseRequest(results.back().status, FailureText(errors.back(), results.back()));
    return AnswerObject(last, {}, nullptr, operation.call.response);
  }
  return answer->Add("writeErrorResults",
                     ResultsByLayer(operation.call.server.Tables(), parameters.layerIds, errors, results));
}

}  // namespace

constinit const ParameterTable<WriteErrorsParams> kWriteErrorsParameters = TableOf<kKeys>;

HRESULT HandleREST_WriteErrorsOperation(Call& call) {
  Operation operation(call);
  WriteErrorsParams parameters;
  RETURN_IF_FAILED(operation.Begin(kWriteErrorsParameters, &parameters));
  return operation.Edit(parameters.returnEdits,
                        [&](IJSONObject* answer) { return WriteErrors(operation, parameters, answer); });
}

}  // namespace orvane::validation
