#include "map/analyses.h"

#include <algorithm>

#include "base/request_errors.h"
#include "com/error_info.h"
#include "geodatabase/each_row.h"
#include "geometry/stored.h"
#include "json/vocabulary.h"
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

// As SQLite has it.
constexpr int kMostColumns = 2000;

String MemberText(IJSONObject* object, std::string_view key) { return Member<String>(object, key).value_or(""); }

HRESULT ReadKind(IJSONObject* element, std::string_view key, std::span<const std::string_view> kinds, String* kind) {
  const String text = MemberText(element, key);
  const auto found = std::ranges::find_if(kinds, [&](std::string_view known) { return EqualNoCase(known, text); });
  if (found == kinds.end()) return RefuseParameter(E_PARAMETER_VALUE, key);
  *kind = *found;
  return S_OK;
}

HRESULT ReadElements(IJSONArray* list, std::string_view key, std::vector<ComPtr<IJSONObject>>* elements) {
  if (!list || list->Count() == 0) return RefuseParameter(E_PARAMETER_VALUE, key);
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

HRESULT AddOutFields(const LayerView& view, std::string_view list, Plan* plan) {
  std::vector<const Field*> fields;
  RETURN_IF_FAILED(ReadFieldList(view, list.empty() ? "*" : list, &fields));
  for (const Field* field : fields) {
    plan->analysis.measures.push_back({"value", QuoteName(field->name), field->name});
    plan->AddResult(field->name, field->type, field);
  }
  return S_OK;
}

// The element's "field" is a field or an expression; counts and ranks may do without.
HRESULT AddMeasure(const LayerView& view, IJSONObject* element, Measure measure, Plan* plan) {
  if (plan->results.Count() >= kMostColumns)
    return Refuse(E_INVALID_SQL, Format("A result has at most %d columns.", kMostColumns));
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
    measure.expression = parsed->Text();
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

HRESULT AddOrderAndPage(const PageParameters& page, int64_t limit, Plan* plan) {
  Analysis& analysis = plan->analysis;
  RETURN_IF_FAILED(ParseOrderBy(page.orderByFields, plan->results, &analysis.orderBy));
  analysis.offset = page.Offset();
  analysis.count = page.Count() > 0 ? std::min(page.Count(), limit) : limit;
  return S_OK;
}

HRESULT WritePlan(const ChosenRows& rows, const PageParameters& page, Plan plan, ResultFormat format, String* answer) {
  RETURN_IF_FAILED(AddOrderAndPage(page, rows.limit, &plan));
  // One row more tells that the page is not the last.
  const int64_t pageSize = plan.analysis.count++;
  ComPtr<ICursor> cursor;
  RowHook hook;
  RETURN_IF_FAILED(rows.view.table->Analyse(rows.filter, plan.analysis, cursor.Out()));
  RETURN_IF_FAILED(MakeResultHook(rows.view, plan.sources, &hook));
  return WriteResultSet(format, cursor, plan.results, pageSize, std::move(hook), answer);
}

// Looks at no more rows than the limit, and so needs no estimate, which other programs' edits would make wrong.
HRESULT WriteExceedsLimit(const ChosenRows& rows, IJSONObject* statistic, ResultFormat format, String* answer) {
  const int64_t limit = Member<int64_t>(statistic, "limit").value_or(-1);
  if (limit < 0) return RefuseParameter(E_PARAMETER_VALUE, "limit");
  QueryFilter beyond = rows.filter->Value();
  beyond.subFields = QuoteName(rows.view.table->Info()->fields[0].name);
  beyond.offset = limit;
  beyond.count = 1;
  ComPtr<ICursor> cursor;
  const Cell* row = nullptr;
  RETURN_IF_FAILED(rows.view.table->Search(MakeFilter(std::move(beyond)), true, cursor.Out()));
  const HRESULT stepped = cursor->Step(&row, nullptr);
  RETURN_IF_FAILED(stepped);

  const String name = Member<String>(statistic, c_name).value_or(names::StatisticType::ExceedsLimit);
  return WriteResultNumber(format, name, stepped == S_OK, answer);
}

HRESULT WriteCount(const ChosenRows& rows, const Plan& plan, ResultFormat format, String* answer) {
  ComPtr<ICursor> cursor;
  RETURN_IF_FAILED(rows.view.table->Analyse(rows.filter, plan.analysis, cursor.Out()));
  int64_t count = 0;
  RETURN_IF_FAILED(ForEachRow(cursor, [&](const Cell*) { ++count; }));
  return WriteResultCount(format, count, answer);
}

HRESULT AddStatistic(const LayerView& view, IJSONObject* statistic, String kind, Plan* plan) {
  Measure measure{.kind = std::move(kind)};
  if (measure.kind == "percentile") {
    measure.value = Member<double>(statistic, "value").value_or(-1);
    measure.discrete = Member<bool>(statistic, "discrete").value_or(false);
    if (measure.value < 0 || measure.value > 1) return RefuseParameter(E_PARAMETER_VALUE, "value");
  }
  return AddMeasure(view, statistic, std::move(measure), plan);
}

// The table will read the text anew, and must not find hidden fields in it.
HRESULT CheckHaving(const LayerView& view, std::string_view text, const Fields& results) {
  Having shown, read;
  RETURN_IF_FAILED(ParseHaving(text, view.published, results, &shown));
  RETURN_IF_FAILED(ParseHaving(text, view.table->Info()->fields, results, &read));
  const auto isSame = [](const Aggregate& a, const Aggregate& b) {
    return !a.argument || a.argument->Text() == b.argument->Text();
  };
  return std::ranges::equal(shown.aggregates, read.aggregates, isSame)
             ? S_OK
             : Refuse(E_INVALID_SQL, "The condition on the groups can be read in two ways.");
}

HRESULT WriteStatistics(const ChosenRows& rows, const QueryParameters& parameters, ResultFormat format,
                        String* answer) {
  std::vector<ComPtr<IJSONObject>> statistics;
  Plan plan;
  RETURN_IF_FAILED(ReadElements(parameters.outStatistics, "outStatistics", &statistics));
  RETURN_IF_FAILED(AddGroups(rows.view, parameters.groupByFieldsForStatistics, &plan));
  // No group for the fields that cannot be compared would be a total that nobody has asked for.
  if (plan.results.Count() == 0 && !Trim(parameters.groupByFieldsForStatistics).empty())
    return RefuseParameter(E_PARAMETER_VALUE, "groupByFieldsForStatistics");
  for (IJSONObject* statistic : statistics) {
    String kind;
    RETURN_IF_FAILED(ReadKind(statistic, "statisticType", kStatisticTypes, &kind));
    if (kind != names::StatisticType::ExceedsLimit) {
      RETURN_IF_FAILED(AddStatistic(rows.view, statistic, std::move(kind), &plan));
    } else if (statistics.size() == 1 && plan.results.Count() == 0) {
      return WriteExceedsLimit(rows, statistic, format, answer);
    } else {
      return Refuse(E_INVALIDARG, "The statistic exceedslimit cannot be grouped or combined with others.");
    }
  }
  plan.analysis.having = parameters.having;
  RETURN_IF_FAILED(CheckHaving(rows.view, plan.analysis.having, plan.results));
  return WritePlan(rows, parameters, std::move(plan), format, answer);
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

HRESULT MeasureExtent(ITable* table, IQueryFilter* filter, int64_t* shapes, Envelope* extent) {
  Analysis what{.measures = {{.kind = "extent"}}};
  if (shapes) what.measures.push_back({.kind = "shapes"});
  ComPtr<ICursor> rows;
  RETURN_IF_FAILED(table->Analyse(filter, what, rows.Out()));
  return ForEachRow(rows, [&](const Cell* row) {
    if (shapes) *shapes = row[1].i;
    if (row[0].IsNull()) return S_OK;
    Envelope bounds;
    RETURN_IF_FAILED(StoredEnvelope(row[0].View(), &bounds));
    extent->Union(bounds);
    return S_OK;
  });
}

HRESULT FindPublishedField(const LayerView& view, std::string_view name, const Field** field) {
  const int position = view.published.Find(name);
  if (position < 0) return Refuse(E_INVALID_SQL, Format("The layer has no field '%s'.", name));
  *field = &view.published[position];
  return S_OK;
}

HRESULT WriteRows(const ChosenRows& rows, const QueryParameters& parameters, ResultFormat format, String* answer) {
  if (parameters.outStatistics) return WriteStatistics(rows, parameters, format, answer);
  Plan plan;
  const auto add = parameters.returnDistinctValues ? AddGroups : AddOutFields;
  RETURN_IF_FAILED(add(rows.view, parameters.outFields, &plan));
  if (plan.results.Count() == 0) return RefuseParameter(E_PARAMETER_VALUE, "outFields");
  return parameters.returnCountOnly ? WriteCount(rows, plan, format, answer)
                                    : WritePlan(rows, parameters, std::move(plan), format, answer);
}

HRESULT WriteAnalytics(const ChosenRows& rows, const AnalyticParameters& parameters, ResultFormat format,
                       String* answer) {
  const LayerView& view = rows.view;
  std::vector<ComPtr<IJSONObject>> analytics;
  Plan plan;
  RETURN_IF_FAILED(ReadElements(parameters.outAnalytics, "outAnalytics", &analytics));
  RETURN_IF_FAILED(AddOutFields(view, parameters.outFields, &plan));
  for (IJSONObject* analytic : analytics) {
    Measure measure;
    RETURN_IF_FAILED(ReadKind(analytic, "analyticType", kAnalyticTypes, &measure.kind));
    RETURN_IF_FAILED(ReadWindow(view, analytic, &measure));
    RETURN_IF_FAILED(AddMeasure(view, analytic, std::move(measure), &plan));
  }
  plan.analysis.resultWhere = parameters.analyticWhere;
  ExpressionPtr checked;
  RETURN_IF_FAILED(ParseSql(plan.analysis.resultWhere, SqlKind::Where, plan.results, &checked));
  return WritePlan(rows, parameters, std::move(plan), format, answer);
}

}  // namespace kelvo
