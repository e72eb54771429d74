#include "query/validate_sql.h"

#include "base/markup.h"
#include "json/vocabulary.h"
#include "layer/graphic_feature_layer.h"
#include "request/answers.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "rest/rest_parameters.h"

namespace orvane {
namespace {

HRESULT AddValidationError(const SqlError& error, IJSONObject* document) {
  ComPtr<IJSONArray> errors;
  ComPtr<IJSONObject> entry;
  RETURN_IF_FAILED(document->AddArray("validationErrors", errors.Out()));
  RETURN_IF_FAILED(errors->AddObject(entry.Out()));
  RETURN_IF_FAILED(entry->Add("errorCode", error.code));
  return entry->Add(c_description, Format(TextOf(sqlValidateErrors, error.code), EncodeMarkup(error.text)));
}

}  // namespace

HRESULT HandleREST_ValidateSQLOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_ValidateSQLOperation");
  RETURN_IF_FAILED(RequireFormat(call));
  ZRNRestParameters parameters;
  RETURN_IF_FAILED(parameters.ReadParameters(call.request.input));
  GraphicFeatureLayer* layer = nullptr;
  RETURN_IF_FAILED(GetDataTable(call, &layer));

  ExpressionPtr expression;
  SqlError error;
  const HRESULT parsed = ParseSql(parameters.sql, parameters.sqlType, layer->fields.published, &expression, &error);
  if (parsed != E_INVALID_SQL) RETURN_IF_FAILED(parsed);
  ClearErrorInfo();

  const auto document = MakeJSONObject();
  RETURN_IF_FAILED(document->Add("isValidSQL", Succeeded(parsed)));
  if (Failed(parsed)) RETURN_IF_FAILED(AddValidationError(error, document));
  return AnswerDocument(call.response, document);
}

}  // namespace orvane
