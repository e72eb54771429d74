#include "map/analyses.h"

#include <algorithm>

#include "base/request_errors.h"
#include "com/error_info.h"
#include "geodatabase/each_row.h"
#include "json/vocabulary.h"
#include "map/result_hooks.h"
#include "map/result_sets.h"
#include "sql/expression.h"

namespace kelvo {
namespace {

constexpr std::string_view kStatisticTypes[] = {"count",  "sum", "min",        "max",         "avg",
                                                "stddev", "var", "percentile", "exceedslimit"};

// An analysis whose every text has been checked against the published fields.
struct Plan {
  Analysis analysis;
  // The columns of the result. One that shows the values of a field is that field, under its name in the result.
  Fields results;
  // For each of them that field, else one without a name.
  std::vector<Field> sources;

  void AddResult(String name, FieldType type, const Field* source) {
    Field result = sources.emplace_back(source ? *source : Field{.type = type});
    if (result.name != name) result.alias = name;
    result.name = std::move(name);
    results.Add(std::move(result));
  }
};

String MemberText(IJSONObject* object, std::string_view key) { return Member<String>(object, key).value_or(""); }

HRESULT ReadKind(IJSONObject* element, std::string_view key, std::span<const std::string_view> kinds, String* kind) {
  const String text = MemberText(element, key);
  const auto found = std::ranges::find_if(kinds, [&](std::string_view known) { return EqualNoCase(known, text); });
  if (found == kinds.end()) return RefuseParameter(E_PARAMETER_VALUE, key);
  *kind = *found;
  return S_OK;
}

HRESULT ReadElements(IJSONObject* input, std::string_view key, std::vector<ComPtr<IJSONObject>>* elements) {
  ComPtr<IJSONArray> list;
  if (input->Get(key, list.Out()) != S_OK || list->Count() == 0) return RefuseParameter(E_PARAMETER_VALUE, key);
  elements->resize(list->Count());
  for (int32_t i = 0; i < list->Count(); ++i) {
    if (list->Get(i, (*elements)[i].Out()) != S_OK) return RefuseParameter(E_PARAMETER_VALUE, key);
  }
  return S_OK;
}

// Plain fields; "*" stands for all that have comparable values.
HRESULT ReadFieldList(const LayerView& view, std::string_view list, std::vector<const Field*>* fields) {
  if (Trim(list).empty()) return S_OK;
  std::vector<SelectItem> items;
  RETURN_IF_FAILED(ParseFieldList(list, view.published, &items));
  for (const SelectItem& item : items) {
    const int position = item.expression->PlainField();
    if (position < 0) return Refuse(E_INVALID_SQL, Format("'%s' is not a field.", item.name));
    if (CellKindOf(view.published[position].type) != Cell::Blob) fields->push_back(&view.published[position]);
  }
  return S_OK;
}

HRESULT AddGroups(const LayerView& view, std::string_view list, Plan* plan) {
  std::vector<const Field*> fields;
  RETURN_IF_FAILED(ReadFieldList(view, list, &fields));
  for (const Field* field : fields) {
    plan->analysis.groupBy.push_back(QuoteName(field->name));
    plan->AddResult(field->name, field->type, field);
  }
  return S_OK;
}

HRESULT AddOutFields(const ViewQuery& query, Plan* plan) {
  std::vector<const Field*> fields;
  RETURN_IF_FAILED(ReadFieldList(query.view, Member<String>(query.input, "outFields").value_or("*"), &fields));
  for (const Field* field : fields) {
    plan->analysis.measures.push_back({"value", QuoteName(field->name), field->name});
    plan->AddResult(field->name, field->type, field);
  }
  return S_OK;
}

// The element's "field" is a field or an expression; counts and ranks may do without.
HRESULT AddMeasure(const LayerView& view, IJSONObject* element, Measure measure, Plan* plan) {
  const String field = MemberText(element, "field");
  const bool isPick = measure.kind == "min" || measure.kind == "max" || measure.discrete;
  const bool isCount = measure.kind == "count" || measure.kind == "rowNumber" || EndsWithNoCase(measure.kind, "rank");
  FieldType type = isCount ? FieldType::BigInteger : FieldType::Double;
  const Field* source = nullptr;
  if (!isCount || (!field.empty() && field != "*")) {
    if (field.empty()) return RefuseParameter(E_PARAMETER_VALUE, "field");
    ExpressionPtr parsed;
    measure.expression =
        view.published.Find(field) >= 0 ? QuoteName(view.published[view.published.Find(field)].name) : field;
    RETURN_IF_FAILED(ParseSql(measure.expression, SqlKind::Expression, view.published, &parsed));
    if (isPick) type = parsed->Type();
    if (isPick && parsed->PlainField() >= 0) source = &view.published[parsed->PlainField()];
  }
  measure.name = MemberText(element, "name");
  if (measure.name.empty()) measure.name = Format("%s_%d", measure.kind, plan->analysis.measures.size() + 1);
  if (plan->results.Find(measure.name) >= 0)
    return Refuse(E_INVALID_SQL, Format("The name '%s' is used twice.", measure.name));
  plan->AddResult(measure.name, type, source);
  plan->analysis.measures.push_back(std::move(measure));
  return S_OK;
}

HRESULT AddOrderAndPage(const ViewQuery& query, Plan* plan) {
  Analysis& analysis = plan->analysis;
  RETURN_IF_FAILED(ParseOrderBy(MemberText(query.input, "orderByFields"), plan->results, &analysis.orderBy));
  // As in a query for features, what is not above 0 counts as not given.
  const auto read = [&](std::string_view key, int64_t* number) {
    const String text = MemberText(query.input, key);
    const std::optional<int64_t> given = text.empty() ? 0 : ParseInteger(text);
    if (given > 0) *number = *given;
    return given ? S_OK : RefuseParameter(E_PARAMETER_VALUE, key);
  };
  analysis.count = query.recordLimit;
  RETURN_IF_FAILED(read("resultOffset", &analysis.offset));
  RETURN_IF_FAILED(read("resultRecordCount", &analysis.count));
  analysis.count = std::min<int64_t>(analysis.count, query.recordLimit);
  return S_OK;
}

HRESULT AnswerPlan(const ViewQuery& query, Plan plan, String* answer) {
  RETURN_IF_FAILED(AddOrderAndPage(query, &plan));
  // One row more tells that the page is not the last.
  const int64_t pageSize = plan.analysis.count++;
  ComPtr<ICursor> cursor;
  RowHook hook;
  RETURN_IF_FAILED(query.view.table->Analyse(query.filter, plan.analysis, cursor.Out()));
  RETURN_IF_FAILED(MakeResultHook(query.view, plan.sources, &hook));
  return WriteResultSet(ReadResultFormat(query.input), cursor, plan.results, pageSize, std::move(hook), answer);
}

// Looks at no more rows than the limit, and so needs no estimate, which other programs' edits would make wrong.
HRESULT AnswerExceedsLimit(const ViewQuery& query, IJSONObject* statistic, String* answer) {
  const int64_t limit = Member<int64_t>(statistic, "limit").value_or(-1);
  if (limit < 0) return RefuseParameter(E_PARAMETER_VALUE, "limit");
  QueryFilter beyond = query.filter->Value();
  beyond.subFields = QuoteName(query.view.table->Info()->fields[0].name);
  beyond.offset = limit;
  beyond.count = 1;
  ComPtr<ICursor> cursor;
  const Cell* row = nullptr;
  RETURN_IF_FAILED(query.view.table->Search(MakeFilter(std::move(beyond)), true, cursor.Out()));
  const HRESULT stepped = cursor->Step(&row, nullptr);
  RETURN_IF_FAILED(stepped);

  const String name = Member<String>(statistic, c_name).value_or(names::StatisticType::ExceedsLimit);
  return WriteResultNumber(ReadResultFormat(query.input), name, stepped == S_OK, answer);
}

HRESULT AnswerPlanOrCount(const ViewQuery& query, Plan plan, String* answer) {
  if (plan.results.Count() == 0) return RefuseParameter(E_PARAMETER_VALUE, "outFields");
  if (!Member<bool>(query.input, "returnCountOnly").value_or(false)) return AnswerPlan(query, std::move(plan), answer);
  ComPtr<ICursor> cursor;
  RETURN_IF_FAILED(query.view.table->Analyse(query.filter, plan.analysis, cursor.Out()));
  int64_t count = 0;
  RETURN_IF_FAILED(ForEachRow(cursor, [&](const Cell*) { ++count; }));
  return WriteResultCount(ReadResultFormat(query.input), count, answer);
}

HRESULT ReadWindow(const LayerView& view, IJSONObject* element, Measure* measure) {
  std::vector<const Field*> fields;
  RETURN_IF_FAILED(ReadFieldList(view, MemberText(element, "partitionBy"), &fields));
  std::vector<String> partition;
  for (const Field* field : fields) partition.push_back(QuoteName(field->name));
  measure->partitionBy = Join(partition, ",");
  return ParseOrderBy(MemberText(element, "orderBy"), view.published, &measure->orderBy);
}

}  // namespace

HRESULT FindPublishedField(const LayerView& view, std::string_view name, const Field** field) {
  const int position = view.published.Find(name);
  if (position < 0) return Refuse(E_INVALID_SQL, Format("The layer has no field '%s'.", name));
  *field = &view.published[position];
  return S_OK;
}

HRESULT AnswerRows(const ViewQuery& query, String* answer) {
  Plan plan;
  RETURN_IF_FAILED(AddOutFields(query, &plan));
  return AnswerPlanOrCount(query, std::move(plan), answer);
}

HRESULT AnswerStatistics(const ViewQuery& query, String* answer) {
  std::vector<ComPtr<IJSONObject>> statistics;
  Plan plan;
  RETURN_IF_FAILED(ReadElements(query.input, "outStatistics", &statistics));
  RETURN_IF_FAILED(AddGroups(query.view, MemberText(query.input, "groupByFieldsForStatistics"), &plan));
  for (IJSONObject* statistic : statistics) {
    Measure measure;
    RETURN_IF_FAILED(ReadKind(statistic, "statisticType", kStatisticTypes, &measure.kind));
    if (measure.kind == names::StatisticType::ExceedsLimit) {
      if (statistics.size() == 1 && plan.results.Count() == 0) return AnswerExceedsLimit(query, statistic, answer);
      return Refuse(E_INVALIDARG, "The statistic exceedslimit cannot be grouped or combined with others.");
    }
    if (measure.kind == "percentile") {
      measure.value = Member<double>(statistic, "value").value_or(-1);
      measure.discrete = Member<bool>(statistic, "discrete").value_or(false);
      if (measure.value < 0 || measure.value > 1) return RefuseParameter(E_PARAMETER_VALUE, "value");
    }
    RETURN_IF_FAILED(AddMeasure(query.view, statistic, std::move(measure), &plan));
  }
  plan.analysis.having = MemberText(query.input, "having");
  Having checked;
  RETURN_IF_FAILED(ParseHaving(plan.analysis.having, query.view.published, plan.results, &checked));
  return AnswerPlan(query, std::move(plan), answer);
}

HRESULT AnswerDistinctValues(const ViewQuery& query, String* answer) {
  Plan plan;
  RETURN_IF_FAILED(AddGroups(query.view, MemberText(query.input, "outFields"), &plan));
  return AnswerPlanOrCount(query, std::move(plan), answer);
}

HRESULT AnswerAnalytics(const ViewQuery& query, String* answer) {
  const LayerView& view = query.view;
  std::vector<ComPtr<IJSONObject>> analytics;
  Plan plan;
  RETURN_IF_FAILED(ReadElements(query.input, "outAnalytics", &analytics));
  RETURN_IF_FAILED(AddOutFields(query, &plan));
  for (IJSONObject* analytic : analytics) {
    Measure measure;
    RETURN_IF_FAILED(ReadKind(analytic, "analyticType", kAnalyticTypes, &measure.kind));
    RETURN_IF_FAILED(ReadWindow(view, analytic, &measure));
    RETURN_IF_FAILED(AddMeasure(view, analytic, std::move(measure), &plan));
  }
  plan.analysis.resultWhere = MemberText(query.input, "analyticWhere");
  ExpressionPtr checked;
  RETURN_IF_FAILED(ParseSql(plan.analysis.resultWhere, SqlKind::Where, plan.results, &checked));
  return AnswerPlan(query, std::move(plan), answer);
}

}  // namespace kelvo
