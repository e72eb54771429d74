/*
 * Parses the client's SQL text against a layer's published fields and answers whether it parsed,
 * with the error if it did not; the parsed expression itself is dropped.
 */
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

constexpr ParameterKey<SqlParameters> kSqlKeys[] = {
    {"sql", Unchecked<&SqlParameters::sql>},
    // Any other word means a condition.
    {"sqlType", Code<&SqlParameters::sqlType, sqlTypes, Case::Exact>, Need::Lenient},
};

// The array gets one entry, since parsing ends with the first error it throws. The piece of the
// client's text is encoded so that markup in it comes back as plain text.
void AddValidationError(const SqlError& error, IJSONObject* document) {
  const auto entry = MakeJSONObject();
  entry->Put("errorCode", error.reason);
  entry->Put(c_description, Format(TextOf(sqlValidateErrors, error.reason), EncodeMarkup(error.piece)));
  const auto errors = MakeJSONArray();
  errors->Put(entry);
  document->Put("validationErrors", errors);
}

}  // namespace

constinit const ParameterTable<SqlParameters> kSqlParameters = TableOf<kSqlKeys>;

void HandleREST_ValidateSQLOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_ValidateSQLOperation");
  RequireFormat(call);
  SqlParameters parameters;
  kSqlParameters.Read(call.request.input, &parameters);
  const Fields& published = GetDataTable(call).fields.published;

  const auto document = MakeJSONObject();
  // Invalid SQL is a successful answer, not a failed request. Exceptions of other types are not
  // caught here and end the call.
  try {
    ParseSql(parameters.sql, parameters.sqlType, published);
    document->Put("isValidSQL", true);
  } catch (const SqlError& error) {
    document->Put("isValidSQL", false);
    AddValidationError(error, document);
  }
  AnswerDocument(call.response, document);
}

}  // namespace orvane
