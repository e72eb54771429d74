#include "query/validate_sql.h"

#include "base/markup.h"
#include "json/vocabulary.h"
#include "layer/graphic_feature_layer.h"
#include "request/answers.h"
#include "rest/errors.h"
#include "rest/lookup.h"

namespace orvane {

struct SqlParameters : RequestParameters {
  String sql;
  SqlKind sqlType = SqlKind::Where;
};

namespace {

constexpr ParameterKey<SqlParameters> kKeys[] = {
    {"sql", Unchecked<&SqlParameters::sql>},
    // Any other word means a condition.
    {"sqlType", Code<&SqlParameters::sqlType, sqlTypes, Case::Exact>, Need::Lenient},
};

HRESULT AddValidationError(const SqlError& error, IJSONObject* document) {
  ComPtr<IJSONArray> errors;
  ComPtr<IJSONObject> entry;
  RETURN_IF_FAILED(document->AddArray("validationErrors", errors.Out()));
  RETURN_IF_FAILED(errors->AddObject(entry.Out()));
  RETURN_IF_FAILED(entry->Add("errorCode", error.code));
  return entry->Add(c_description, Format(TextOf(sqlValidateErrors, error.code), EncodeMarkup(error.text)));
}

}  // namespace

constinit const ParameterTable<SqlParameters> kSqlParameters = TableOf<kKeys>;

HRESULT HandleREST_ValidateSQLOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_ValidateSQLOperation");
  RETURN_IF_FAILED(RequireFormat(call));
  SqlParameters parameters;
  RETURN_IF_FAILED(kSqlParameters.Read(call.request.input, &parameters));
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
