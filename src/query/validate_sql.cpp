#include "base/markup.h"
#include "json/vocabulary.h"
#include "layer/graphic_feature_layer.h"
#include "query/handlers.h"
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

void AddValidationError(const SqlError& error, IJSONObject* document) {
  const auto entry = MakeJSONObject();
  entry->Put("errorCode", error.code);
  entry->Put(c_description, Format(TextOf(sqlValidateErrors, error.code), EncodeMarkup(error.text)));
  const auto errors = MakeJSONArray();
  errors->Put(entry);
  document->Put("validationErrors", errors);
}

}  // namespace

constinit const ParameterTable<SqlParameters> kSqlParameters = TableOf<kKeys>;

void HandleREST_ValidateSQLOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_ValidateSQLOperation");
  RequireFormat(call);
  SqlParameters parameters;
  ThrowIfFailed(kSqlParameters.Read(call.request.input, &parameters));
  const Fields& published = GetDataTable(call).fields.published;

  ExpressionPtr expression;
  SqlError error;
  const HRESULT parsed = ParseSql(parameters.sql, parameters.sqlType, published, &expression, &error);
  if (parsed != E_INVALID_SQL) ThrowIfFailed(parsed);
  ClearErrorInfo();

  const auto document = MakeJSONObject();
  document->Put("isValidSQL", Succeeded(parsed));
  if (Failed(parsed)) AddValidationError(error, document);
  AnswerDocument(call.response, document);
}

}  // namespace orvane
