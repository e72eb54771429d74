/*
 * Sets fields of a layer's rows by one UPDATE statement, built anew from the assignments that the
 * client sends. The handler reads the parameters, makes the checks that need no statement, and
 * then either hands the call over as a job or goes on itself. BuildStatement has ReadAssignment
 * turn each element into "field = value", where a value becomes a fresh literal and an expression
 * the text of its parsed form. The filter made of the parameters goes to the engine beside the
 * statement. The edit succeeds or fails as a whole, and the answer has the number of rows.
 */
#include "edit/rows/calculate.h"

#include <set>

#include "base/caller.h"
#include "base/markup.h"
#include "base/time.h"
#include "com/error_info.h"
#include "edit/edit_answers.h"
#include "edit/edit_parameters.h"
#include "edit/engine.h"
#include "edit/handlers.h"
#include "json/vocabulary.h"
#include "layer/abilities.h"
#include "layer/fields.h"
#include "layer/time_fields.h"
#include "module/results.h"
#include "query/layer_read.h"
#include "request/answers.h"
#include "request/refusals.h"
#include "rest/jobs.h"
#include "rest/lookup.h"
#include "rest/request_filter.h"
#include "service/graphic_orvane.h"
#include "sql/conversions.h"

namespace orvane {
namespace {

constexpr char kCalculateOperation[] = "GraphicOrvane::HandleREST_CalculateOperation";
constexpr char kInvalidExpression[] = "Invalid calc update expression.";

// Ties a field type to the way its dates are written: the keyword that may precede the literal,
// and the ISO parts that a value must have.
struct DateForm {
  FieldType type;
  // What SQL puts before such a literal.
  std::string_view keyword;
  IsoParts parts;
};
// "timestamp" has to stay ahead of "time", which is a prefix of it. The two types that share
// "timestamp" only make BareDate try the same keyword twice.
constexpr DateForm kDateForms[] = {{FieldType::Date, "timestamp", IsoParts::dateTime},
                                   {FieldType::DateOnly, "date", IsoParts::dateOnly},
                                   {FieldType::TimeOnly, "time", IsoParts::timeOnly},
                                   {FieldType::TimestampOffset, "timestamp", IsoParts::withOffset}};

// None unless the text is one string literal and nothing else.
std::optional<String> Unquote(std::string_view text) {
  // A lone quote would count as its own opening and closing one.
  if (text.size() < 2) return std::nullopt;
  // Quoting the content again proves that the text was one literal: 'it''s' gives it's and then
  // 'it''s' again, which matches. 'a' + 'b' gives a' + 'b, whose quotes are doubled on the way
  // back, so it differs and is rejected.
  String content = Replace(text.substr(1, text.size() - 2), "''", "'");
  return QuoteText(content) == text ? std::optional(std::move(content)) : std::nullopt;
}

// A date may come bare, in quotes, or in quotes behind a keyword.
String BareDate(std::string_view text) {
  for (const DateForm& form : kDateForms) {
    if (!StartsWithNoCase(text, form.keyword)) continue;
    // For date '2024-05-01' the keyword is cut off, the blank trimmed and the quotes removed,
    // which leaves 2024-05-01. If no literal follows the keyword, the loop goes on, and in the end
    // the text is returned as it came.
    if (const auto content = Unquote(Trim(text.substr(form.keyword.size())))) return *content;
  }
  return Unquote(text).value_or(String(text));
}

bool IsNumeric(FieldType type) {
  return type == FieldType::SmallInteger || type == FieldType::Integer || type == FieldType::BigInteger ||
         type == FieldType::Single || type == FieldType::Double;
}

// Milliseconds are UTC, as in every other edit, also when they come as text; a date written out is SQL, and so is in
// the zone of the data unless it names its offset.
bool IsMoment(const Variant& date) {
  // The text 1714550400000 is no written date, so there are no parts and it counts as a moment.
  // 2024-05-01 10:00:00 has parts but no offset and does not; with +02:00 behind it, it does.
  const std::optional<DateParts> parts = date.IsText() ? ParseDateParts(date.Text()) : std::nullopt;
  return !parts || parts->hasOffset;
}

void MoveToZoneOfField(const GraphicFeatureLayer& layer, const Field& field, Variant& moment) {
  // Only one field is asked about, so the first way is the one for it. Without any way the moment
  // stays unchanged.
  const std::vector<DateWay> ways = FindDateWays(layer, {&field, 1});
  if (!ways.empty()) moment = ways[0].Store(moment);
}

// Whatever the client sent is read as a value of the field, and the literal is written anew from that.
String ValueLiteral(const GraphicFeatureLayer& layer, const PropertyInfo& field, const Variant& sent) {
  const String text(Trim(sent.AsText()));
  const auto form = std::find_if(std::begin(kDateForms), std::end(kDateForms),
                                 [&](const DateForm& candidate) { return candidate.type == field.type; });
  Variant value;
  std::string_view hint;
  if (form != std::end(kDateForms)) {
    Date date = 0;
    int16_t offset = 0;
    // A number is kept as a number, so that IsMoment takes it for milliseconds. Only text has
    // quotes and a keyword to lose.
    value = sent.IsText() ? BareDate(text) : sent;
    if (field.type == FieldType::Date && IsMoment(value)) MoveToZoneOfField(layer, field, value);
    // A Date is left out because it may be milliseconds, which are not ISO text. For the other
    // types this is a check alone: the parsed date and offset are not used further.
    if (field.type != FieldType::Date && !ParseIso(value.AsText(), form->parts, &date, &offset)) {
      Fail(E_INVALIDARG, Message(Msg::InvalidIsoFormat, EncodeMarkup(text)));
    }
  } else if (IsNumeric(field.type)) {
    // The text is passed on unchecked. Whether it is a number of this type is decided by Literal
    // below.
    value = text;
  } else if (const std::optional<String> content = Unquote(text)) {
    // Where markup is made harmless instead, the calculation sees to that.
    const bool refusesMarkup =
        layer.protection.xssRejectInvalidInput && !layer.protection.allFieldsTrusted && !field.trusted;
    // Text that is refused leaves the value empty, which the check for a literal below turns into
    // the refusal. The hint stays empty then, since the quotes were right.
    if (!refusesMarkup || IsSafeText(*content)) value = *content;
  } else {
    hint = "A text stands in single quotes, like 'gravel'.";
  }
  // Both an empty value and one that does not fit the type of the field end in the same refusal.
  const std::optional<String> literal = value.IsNothing() ? std::nullopt : Literal(value, field.type);
  if (!literal)
    FailWithDetail(Refuse(E_INVALIDARG, Format("A value passed for the field %s is invalid.", field.name)), hint);
  return *literal;
}

// `targets` has the fields of the elements before it.
String ReadAssignment(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer, IJSONObject* element,
                      std::set<const PropertyInfo*>& targets) {
  const auto name = Member<String>(element, "field");
  const auto expressionText = Member<String>(element, "sqlExpression");
  // This only asks whether a value is there. The value itself is fetched as a variant later, since
  // a number must not turn into text on the way.
  const bool hasValue = Member<String>(element, "value").has_value();
  if (!name || (!hasValue && !expressionText))
    FailWithDetail(Refuse(E_INVALIDARG, kInvalidExpression), "It needs a field, and a value or an sqlExpression.");
  const PropertyInfo* field = FindPropertyInfo(layer, *name);
  if (!field) Fail(E_INVALIDARG, Format("Field %s is not found.", EncodeMarkup(*name)));
  if (!field->editable) Fail(E_INVALIDARG, Format("Field %s is not editable.", *name));
  // The set holds the fields found, not the names sent, so two spellings that lead to the same
  // field count as one.
  if (!targets.insert(field).second) Fail(E_INVALIDARG, Format("Field %s is set twice.", *name));

  // The value wins when an element has an sqlExpression too; the expression is then not even
  // parsed.
  if (hasValue) return QuoteName(field->name) + " = " + ValueLiteral(layer, *field, element->GetVariant("value"));
  ExpressionPtr expression;
  // The parser is given the published fields, so those are what an expression can be resolved
  // against.
  const auto parse = [&] { return ParseSql(*expressionText, SqlKind::Expression, layer.fields.published); };
  if (Failed(GuardedOut(&expression, parse))) Fail(reporter.RefuseWithCause(kInvalidExpression));
  return QuoteName(field->name) + " = " + expression->Text();
}

// No text of the client's enters as it came. Ownership and the tracking fields are the calculation's matter.
String BuildStatement(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer,
                      const CalculateParameters& parameters) {
  // The native format is refused for everyone. Only the words differ between the owner and others.
  if (parameters.sqlFormat == SqlFormat::Native) {
    Fail(E_INVALIDARG, CurrentCaller().isOwner ? "The service only supports sqlFormat=standard."
                                               : "Native sql format is not supported for non-admin user.");
  }
  if (!parameters.calcExpression || parameters.calcExpression->Count() == 0)
    Fail(E_INVALIDARG, "Invalid Calculate Update Expression.");
  std::vector<String> assignments;
  std::set<const PropertyInfo*> targets;
  for (int32_t i = 0; i < parameters.calcExpression->Count(); ++i) {
    ComPtr<IJSONObject> element;
    parameters.calcExpression->Get(i, &element);
    assignments.push_back(ReadAssignment(reporter, layer, element, targets));
  }
  Condition condition;
  const HRESULT checked = GuardedOut(
      &condition, [&] { return CheckCondition(parameters.where, layer.fields.published, CurrentCaller().user); });
  if (Failed(checked)) Fail(reporter.RefuseWithCause(kInvalidExpression));
  // An empty condition becomes 1 = 1, so the statement has a WHERE in either case. For one
  // assignment it reads like UPDATE roads SET width = 5 WHERE 1 = 1, with the names quoted.
  return Format("UPDATE %s SET %s WHERE %s", QuoteName(layer.source.table->Name()), Join(assignments, ", "),
                condition.IsEmpty() ? "1 = 1" : condition.Text());
}

// A page without a selection sends `objectIds=`, and means no row. Beside a filled filter it means nothing, since forms
// send all their fields.
void RefuseEmptySelection(IJSONObject* input) {
  constexpr std::string_view kFilters[] = {c_objectIds, c_geometry, "time", "fullText"};
  const auto isSent = [&](std::string_view key) { return input->Kind(key) != JSONKind::absent; };
  const auto isFilled = [&](std::string_view key) { return IsFilled(input, key); };
  // The first of the empty filters that were sent is the one the refusal names. So "objectIds="
  // alone is refused, "objectIds=" with a filled where goes on, and a request with no filter at
  // all means all rows. An empty where is not refused by itself.
  const auto sent = std::ranges::find_if(kFilters, isSent);
  if (sent == std::end(kFilters) || std::ranges::any_of(kFilters, isFilled) || isFilled("where")) return;
  Fail(RefuseParameter(E_PARAMETER_VALUE, *sent, "It is empty. Leave it out to calculate all rows."));
}

}  // namespace

void HandleREST_CalculateOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, kCalculateOperation);
  RequireFormat(call);
  CalculateParameters parameters;
  kCalculateParameters.Read(call.request.input, &parameters);
  RefuseEmptySelection(parameters.input);
  const GraphicFeatureLayer& layer = GetDataTable(call);
  RequireKnownTimeReference(reporter, layer, parameters.timeReferenceUnknownClient);
  if (!SupportsCalculate(layer)) {
    Fail(LogAndRefuse(E_OPERATION_NOT_SUPPORTED, kCalculateOperation, Msg::OperationNotSupported, layer.name,
                      "calculate"));
  }
  // The checks above are made before a job is started, so the client hears of their refusals at
  // once. The expressions and the where are checked only below, past this point.
  if (parameters.async) {
    LogTrace(kCalculateOperation, "Running calculate asynchronously.");
    return ThrowIfFailed(ProcessAsyncOperation(call));
  }

  const String statement = BuildStatement(reporter, layer, parameters);
  const QueryFilter chosen = SetupEditFilter(parameters, layer);
  LogTrace(kCalculateOperation, "Sql update statement: %s", statement);
  PerformEditRequest request = RequestFrom(parameters, EditOperationKind::Calculate, {layer.id});
  // The parameter table for calculate has no key for rollback, so it is fixed here: either all
  // rows are set or none.
  request.options.rollbackOnFailure = true;
  // The statement, the filter and the layer are captured by reference and have to live until
  // PerformLayerEdit has returned.
  const auto calculate = [&](const EditOptions& options, EditOutcome& outcome) {
    Calculate(layer, statement, chosen, options, outcome);
  };
  EditOutcome outcome;
  PerformEditResults results;
  const HRESULT edited =
      GuardedOut(&results, [&] { return PerformLayerEdit(call.server, request, calculate, outcome); });
  if (Failed(edited)) Fail(reporter.RefuseWithCause("PerformEdit() failure.", StatusOfEdit(edited, 400)));

  const auto document = MakeJSONObject();
  document->Put(c_success, true);
  document->Put("updatedFeatureCount", outcome.rowCount);
  // The member is left out, not written as null, when the edit has no moment.
  if (results.editMoment) document->Put("editMoment", *results.editMoment);
  AnswerDocument(call.response, document);
}

}  // namespace orvane
