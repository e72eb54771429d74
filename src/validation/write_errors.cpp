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
// The index of Msg::MissingFeature among the kinds that review_request.cpp lists.
constexpr int32_t kMissingFeature = 0;

// ReadErrors depends on the category, which is RowReview until it has been read; places would then
// be taken for rows.
constexpr ParameterKey<WriteErrorsParams> kWriteErrorsKeys[] = {
    {c_category, ReadCategory, Need::Required},
    {c_gdbVersion, Plain<&WriteErrorsParams::gdbVersion>, Need::Exact},
    {c_sessionId, Plain<&WriteErrorsParams::sessionId>, Need::Exact},
    {c_errors, Throwing<ReadErrors>, Need::Required, kErrorNames},
    {c_returnEdits, Plain<&WriteErrorsParams::returnEdits>, Need::Exact},
    kOtherKey<WriteErrorsParams>,
};

// -1 when the map does not show that table.
int32_t ErrorLayerId(const ServedTables& tables, ErrorType type) {
  const std::vector<int32_t> ids = tables.LayerIdsOf(ErrorTableName(type));
  // When several layers show the table, the last of the list stands for it.
  return ids.empty() ? -1 : ids.back();
}

void CheckLayers(const Operation& operation, std::span<const int32_t> layerIds) {
  const ServedTables& tables = operation.call.server.Tables();
  // All three are required whatever the request holds, so a review of points alone is also refused
  // when the map lacks the polygon errors.
  for (const ErrorType type : {ErrorType::Point, ErrorType::Line, ErrorType::Polygon}) {
    constexpr char kNoErrorLayer[] = "There is no error layer found in the mapserver.";
    if (ErrorLayerId(tables, type) < 0) Fail(operation.Report(Refuse(E_NO_SUCH_LAYER, kNoErrorLayer), kNoErrorLayer));
  }
  for (const int32_t id : layerIds) {
    // Opened in the client's version, so the rules tested below are those that hold there.
    const TableInfoPtr info =
        Checked([&] { return tables.Open(id, operation.workspace)->Info(); },
                [&](HRESULT failure) { return operation.Report(failure, "GetTableFromLayerID failure", c_id); });
    const auto has = [&](RuleKind kind) { return std::ranges::count(info->rules, kind, &AttributeRule::kind) > 0; };
    // Both kinds of rule are needed, whichever category was sent. An error table is refused as
    // well: PublishedClasses leaves these out, and ListErrors could not find its class.
    if (has(RuleKind::PlaceReview) && has(RuleKind::RowReview) && !ErrorTypeOfTable(info->name)) continue;
    Fail(operation.Report(
        RefuseWith(E_NO_SUCH_RULE),
        "WriteErrors operation is not supported. Visual Review is not enabled for the specified layer."));
  }
}

// As the answer tells them: class by class, and within a class by the kind of error.
std::vector<ReviewError> ListErrors(const Operation& operation, const PublishedClasses& classes,
                                    std::vector<ErrorOfLayer>& sent) {
  const ServedTables& tables = operation.call.server.Tables();
  // Sorted by table and not by layer id, so that the errors of two layers with the same table come
  // together, as ResultsByLayer needs. Kinds 3 of table 5, 1 of table 2 and 0 of table 5 become
  // 2/1, 5/0, 5/3. Equal ones keep the order sent.
  std::ranges::stable_sort(sent, {}, [&](const ErrorOfLayer& one) {
    return std::pair(tables.Find(one.layerId)->Id(), one.error.writeErrorType);
  });
  std::vector<ReviewError> errors;
  for (ErrorOfLayer& one : sent) {
    // Moves the errors out, so `sent` keeps its layer ids but its errors are spent.
    ReviewError& error = errors.emplace_back(std::move(one.error));
    // Dereferenced without a test for null, so CheckLayers must have passed the layers before.
    error.about = *classes.Find(tables.Find(one.layerId)->Name());
    if (error.place) CompleteReference(operation.call.server.Map(), &error.place->reference);
  }
  return errors;
}

String FailureText(const ReviewError& error, const ReviewResult& result) {
  const String text = ErrorText(result.status);
  // A missing feature has no row to name. For another kind about object 17 the text ends in
  // "[17]", and in "[-1]" when the error has no object id.
  return error.writeErrorType == kMissingFeature ? text : Format("%s [%d]", text, error.objectId.value_or(-1));
}

ComPtr<IJSONObject> ResultEntry(const ServedTables& tables, const ReviewError& error, const ReviewResult& result) {
  const auto entry = MakeJSONObject();
  if (Succeeded(result.status)) {
    entry->Put(c_objectId, result.errorId);
    entry->Put(c_globalId, result.globalId);
    entry->Put(c_errorType, TextOf(validationWriteErrorTypes, error.writeErrorType));
  }
  entry->Put(kErrorLayerId, ErrorLayerId(tables, result.errorType));
  entry->Put(c_success, Succeeded(result.status));
  if (Succeeded(result.status)) return entry;
  // A failed entry has no ids or kind, but the code and the text, and is wrapped in a list inside
  // an object of its own.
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
    // A new layer begins where the name changes. This works because ListErrors has put the errors
    // of a class next to each other; otherwise a class would appear twice.
    if (i == 0 || name != errors[i - 1].about.name) {
      const auto layer = MakeJSONObject();
      ofLayer = MakeJSONArray();
      // If layers 7 and 4 show the same class and were named in that order, its results stand
      // under 7. The search does not miss, since the class of each error comes from one of these
      // ids. A layer without errors gets no element.
      layer->Put(c_id, *std::ranges::find(layerIds, name, [&](int32_t id) { return tables.Find(id)->Name(); }));
      layer->Put(c_errors, ofLayer);
      layers->Put(layer);
    }
    // Pairs by position: results[i] must belong to errors[i].
    ofLayer->Put(ResultEntry(tables, errors[i], results[i]));
  }
  return layers;
}

void WriteErrors(const Operation& operation, WriteErrorsParams& parameters, IJSONObject* answer) {
  CheckLayers(operation, parameters.layerIds);
  // Declared outside the Check, as the answer below needs both.
  std::vector<ReviewError> errors;
  std::vector<ReviewResult> results;
  operation.Check(
      [&] {
        const ComPtr<IValidation> validation = operation.GetValidation();
        PublishedClasses classes;
        classes.Read(operation.call.server, validation);
        errors = ListErrors(operation, classes, parameters.errors);
        results = validation->WriteReviewErrors(errors);
      },
      "Insert visual reviewe errors operation failure");

  // The request fails when no error could be written, and then with the last failure. If at least
  // one was written, the edit goes on and the failures are told one by one. all_of is true for an
  // empty list, so without the first test a request without errors would reach back() on nothing.
  if (!results.empty() && std::ranges::all_of(results, Failed, &ReviewResult::status)) {
    const HRESULT last = RefuseRequest(results.back().status, FailureText(errors.back(), results.back()));
    Fail(AnswerObject(last, {}, nullptr, operation.call.response));
  }
  answer->Put("writeErrorResults",
              ResultsByLayer(operation.call.server.Tables(), parameters.layerIds, errors, results));
}

}  // namespace

constinit const ParameterTable<WriteErrorsParams> kWriteErrorsParameters = TableOf<kWriteErrorsKeys>;

void HandleREST_WriteErrorsOperation(Call& call) {
  Operation operation(call);
  // Not const, unlike in updateErrors: ListErrors sorts the errors in place and moves them out.
  WriteErrorsParams parameters = operation.Begin(kWriteErrorsParameters);
  operation.Edit(parameters.returnEdits, [&](IJSONObject* answer) { WriteErrors(operation, parameters, answer); });
}

}  // namespace orvane::validation
