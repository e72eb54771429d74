#include "edit/calculate.h"

#include "base/caller.h"
#include "base/markup.h"
#include "base/time.h"
#include "edit/edit_answers.h"
#include "edit/edit_parameters.h"
#include "edit/engine.h"
#include "edit/rows/calculate.h"
#include "json/vocabulary.h"
#include "layer/abilities.h"
#include "layer/fields.h"
#include "layer/time_fields.h"
#include "module/results.h"
#include "query/layer_read.h"
#include "request/answers.h"
#include "rest/errors.h"
#include "rest/jobs.h"
#include "rest/lookup.h"
#include "rest/request_filter.h"
#include "service/graphic_orvane.h"
#include "sql/conversions.h"

namespace orvane {
namespace {

constexpr char kMethod[] = "GraphicOrvane::HandleREST_CalculateOperation";
constexpr char kInvalidExpression[] = "Invalid calc update expression.";

struct DateForm {
  FieldType type;
  // What SQL puts before such a literal.
  std::string_view keyword;
  IsoParts parts;
};
constexpr DateForm kDateForms[] = {{FieldType::Date, "timestamp", IsoParts::dateTime},
                                   {FieldType::DateOnly, "date", IsoParts::dateOnly},
                                   {FieldType::TimeOnly, "time", IsoParts::timeOnly},
                                   {FieldType::TimestampOffset, "timestamp", IsoParts::withOffset}};

// None unless the text is one string literal and nothing else.
std::optional<String> Unquote(std::string_view text) {
  if (text.size() < 2) return std::nullopt;
  String content = Replace(text.substr(1, text.size() - 2), "''", "'");
  return QuoteText(content) == text ? std::optional(std::move(content)) : std::nullopt;
}

// A date may come bare, in quotes, or in quotes behind a keyword.
String BareDate(std::string_view text) {
  for (const DateForm& form : kDateForms) {
    if (!StartsWithNoCase(text, form.keyword)) continue;
    if (const auto content = Unquote(Trim(text.substr(form.keyword.size())))) return *content;
  }
  return Unquote(text).value_or(String(text));
}

bool IsNumeric(FieldType type) {
  return type == FieldType::SmallInteger || type == FieldType::Integer || type == FieldType::BigInteger ||
         type == FieldType::Single || type == FieldType::Double;
}

// Milliseconds are UTC, as in every other edit; a date written out is SQL, and so is in the zone of the data.
HRESULT MoveToZoneOfField(const GraphicFeatureLayer& layer, const PropertyInfo& field, Variant* moment) {
  ComPtr<ITimeReference> utc;
  ComPtr<ITimeValueTransformer> transformer;
  RETURN_IF_FAILED(CreateTimeReference("UTC", utc.Out()));
  RETURN_IF_FAILED(CreateStoringTransformer(layer, field, utc, transformer.Out()));
  if (!transformer || Failed(FitValue(*moment, FieldType::Date, moment)) || moment->IsNothing()) return S_OK;
  Date date = moment->DateValue();
  RETURN_IF_FAILED(transformer->Transform(&date));
  *moment = Variant::FromDate(date);
  return S_OK;
}

// Whatever the client sent is read as a value of the field, and the literal is written anew from that.
HRESULT ValueLiteral(const GraphicFeatureLayer& layer, const PropertyInfo& field, const Variant& sent,
                     String* literal) {
  const String text(Trim(sent.AsText()));
  const auto form = std::find_if(std::begin(kDateForms), std::end(kDateForms),
                                 [&](const DateForm& candidate) { return candidate.type == field.type; });
  Variant value;
  if (form != std::end(kDateForms)) {
    Date date = 0;
    int16_t offset = 0;
    value = sent.IsText() ? BareDate(text) : sent;
    if (field.type == FieldType::Date && !sent.IsText()) RETURN_IF_FAILED(MoveToZoneOfField(layer, field, &value));
    if (field.type != FieldType::Date && !ParseIso(value.AsText(), form->parts, &date, &offset)) {
      return Refuse(E_INVALIDARG, Message(Msg::InvalidIsoFormat, EncodeMarkup(text)));
    }
  } else if (IsNumeric(field.type)) {
    value = text;
  } else if (const std::optional<String> content = Unquote(text)) {
    // Where markup is made harmless instead, the calculation sees to that.
    const bool refusesMarkup =
        layer.protection.xssRejectInvalidInput && !layer.protection.allFieldsTrusted && !field.trusted;
    if (!refusesMarkup || IsSafeText(*content)) value = *content;
  }
  if (!value.IsNothing() && Succeeded(Literal(value, field.type, literal))) return S_OK;
  return Refuse(E_INVALIDARG, Format("A value passed for the field %s is invalid.", field.name));
}

HRESULT ReadAssignment(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer, IJSONObject* element,
                       String* assignment) {
  const auto name = Member<String>(element, "field");
  const auto expressionText = Member<String>(element, "sqlExpression");
  const bool hasValue = Member<String>(element, "value").has_value();
  if (!name || (!hasValue && !expressionText)) return Refuse(E_INVALIDARG, kInvalidExpression);
  const PropertyInfo* field = FindPropertyInfo(layer, *name);
  if (!field) return Refuse(E_INVALIDARG, Format("Field %s is not found.", EncodeMarkup(*name)));
  if (!field->editable) return Refuse(E_INVALIDARG, Format("Field %s is not editable.", *name));

  String source;
  if (hasValue) {
    Variant value;
    RETURN_IF_FAILED(element->GetVariant("value", &value));
    RETURN_IF_FAILED(ValueLiteral(layer, *field, value, &source));
  } else {
    ExpressionPtr expression;
    if (Failed(ParseSql(*expressionText, SqlKind::Expression, layer.fields.published, &expression))) {
      return reporter.RefuseWithCause(kInvalidExpression);
    }
    source = expression->Text();
  }
  *assignment = QuoteName(field->name) + " = " + source;
  return S_OK;
}

// No text of the client's enters as it came. Ownership and the tracking fields are the calculation's matter.
HRESULT BuildStatement(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer,
                       const CalculateParameters& parameters, String* statement) {
  if (parameters.sqlFormat == SqlFormat::Native) {
    return Refuse(E_INVALIDARG, CurrentCaller().isOwner ? "The service only supports sqlFormat=standard."
                                                        : "Native sql format is not supported for non-admin user.");
  }
  if (!parameters.calcExpression) return Refuse(E_INVALIDARG, "Invalid Calculate Update Expression.");
  std::vector<String> assignments;
  for (int32_t i = 0; i < parameters.calcExpression->Count(); ++i) {
    ComPtr<IJSONObject> element;
    RETURN_IF_FAILED(parameters.calcExpression->Get(i, element.Out()));
    RETURN_IF_FAILED(ReadAssignment(reporter, layer, element, &assignments.emplace_back()));
  }
  Condition condition;
  if (Failed(CheckCondition(parameters.where, layer.fields.published, CurrentCaller().user, &condition))) {
    return reporter.RefuseWithCause(kInvalidExpression);
  }
  *statement = Format("UPDATE %s SET %s WHERE %s", QuoteName(layer.source.table->Name()), Join(assignments, ", "),
                      condition.IsEmpty() ? "1 = 1" : condition.Text());
  return S_OK;
}

HRESULT AnswerCalculation(ServiceCall& call, const EditOutcome& outcome, const PerformEditResults& results) {
  const auto document = MakeJSONObject();
  RETURN_IF_FAILED(document->Add(c_success, true));
  RETURN_IF_FAILED(document->Add("updatedFeatureCount", outcome.rowCount));
  if (results.editMoment) document->Put("editMoment", *results.editMoment);
  return AnswerDocument(call.response, document);
}

}  // namespace

HRESULT HandleREST_CalculateOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, kMethod);
  RETURN_IF_FAILED(RequireFormat(call));
  CalculateParameters parameters;
  RETURN_IF_FAILED(kCalculateParameters.Read(call.request.input, &parameters));
  RETURN_IF_FAILED(RefuseMisspelt(parameters.input, kCalculateParameters.names));
  GraphicFeatureLayer* layer = nullptr;
  RETURN_IF_FAILED(GetDataTable(call, &layer));
  RETURN_IF_FAILED(RequireKnownTimeReference(reporter, *layer, parameters.timeReferenceUnknownClient));
  if (!SupportsCalculate(*layer)) {
    return LogAndRefuse(E_OPERATION_NOT_SUPPORTED, kMethod, Msg::OperationNotSupported, layer->name, "calculate");
  }
  if (parameters.async) {
    LogTrace(kMethod, "Running calculate asynchronously.");
    return ProcessAsyncOperation(call);
  }

  String statement;
  RETURN_IF_FAILED(BuildStatement(reporter, *layer, parameters, &statement));
  QueryFilter chosen;
  RETURN_IF_FAILED(
      GuardedOut(&chosen, [&] { return SetupEditFilter(parameters, *layer, call.server.info->spatialReference); }));
  LogTrace(kMethod, "Sql update statement: %s", statement);
  PerformEditRequest request = RequestFrom(parameters, EditOperationKind::Calculate, {layer->id});
  request.options.rollbackOnFailure = true;
  const auto calculate = [&](const EditOptions& options, EditOutcome& outcome) {
    Calculate(*layer, statement, chosen, options, outcome);
  };
  EditOutcome outcome;
  PerformEditResults results;
  const HRESULT edited =
      GuardedOut(&results, [&] { return PerformLayerEdit(call.server, request, calculate, outcome); });
  if (Failed(edited)) {
    return reporter.RefuseWithCause("PerformEdit() failure.", StatusOfEdit(edited, 400));
  }
  return AnswerCalculation(call, outcome, results);
}

}  // namespace orvane
