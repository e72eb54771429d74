/*
 * Turns the parameters of a request into an Analysis for the table to compute, and writes the rows
 * that come back. The readers check each text against the published fields and fill a Plan, groups
 * or shown fields first and measures after them. WriteAnswer then either counts the resulting rows
 * or lets WritePlanned add order and page and write them. The statistic exceedslimit goes its own
 * way with a plain search, and MeasureExtent asks the table directly, without a plan.
 */
#include "map/analyses.h"

#include <algorithm>

#include "base/request_errors.h"
#include "geodatabase/each_row.h"
#include "geometry/stored.h"
#include "json/vocabulary.h"
#include "map/client_filter.h"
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

  // Adds to `sources` and `results` together, so that one position means the same column in both.
  // The result starts as a copy of its source and takes the new name; its alias changes only when
  // the name does, so a field shown under its own name keeps its alias.
  void AddResult(String name, FieldType type, const Field* source) {
    Field result = sources.emplace_back(source ? *source : Field{.type = type});
    if (result.name != name) result.alias = name;
    result.name = std::move(name);
    results.Add(std::move(result));
  }
};

// As SQLite has it.
constexpr int kMostColumns = 2000;

// Passed over, a member in another form would give the values of another question.
String MemberText(IJSONObject* object, std::string_view key) {
  String text;
  if (!TakeSqlIfGiven(object, key, &text)) Fail(RefuseParameter(E_PARAMETER_VALUE, key));
  return text;
}

String ReadKind(IJSONObject* element, std::string_view key, std::span<const std::string_view> kinds) {
  const String text = MemberText(element, key);
  const auto found = std::ranges::find_if(kinds, [&](std::string_view known) { return EqualNoCase(known, text); });
  if (found == kinds.end()) Fail(RefuseParameter(E_PARAMETER_VALUE, key, OneOf({kinds.begin(), kinds.end()})));
  // Answers the spelling of the list, not that of the request, so that later exact comparisons
  // such as kind == "percentile" also hold for "PERCENTILE".
  return String(*found);
}

std::vector<ComPtr<IJSONObject>> ReadElements(IJSONArray* list, std::string_view key) {
  std::vector<ComPtr<IJSONObject>> elements(list ? list->Count() : 0);
  // Stops at the first element that is no object. Of three elements with a text in second place,
  // `read` stays 1 and the whole list is refused, as is a null or empty one.
  int32_t read = 0;
  while (read < std::ssize(elements) && list->Get(read, &elements[read])) ++read;
  if (read == 0 || read < std::ssize(elements)) Fail(RefuseParameter(E_PARAMETER_VALUE, key));
  return elements;
}

enum class FieldUse { show, group };

// Plain fields with comparable values. An answer goes without the others, but groups by fewer fields would be wrong.
std::vector<const Field*> ReadFieldList(const LayerView& view, std::string_view list, FieldUse use) {
  // The pointers lead into view.published and are good only as long as the view is.
  std::vector<const Field*> fields;
  if (Trim(list).empty()) return fields;
  // The list is tried as plain field names first, which are then quoted; only when that fails is
  // it parsed as it stands.
  const auto names = QuoteFieldNames(list, view.published);
  for (const SelectItem& item : ParseFieldList(names ? Join(*names, ",") : list, view.published)) {
    const int position = item.expression->PlainField();
    // PlainField is negative for anything computed, so an expression such as a + 1 is refused
    // here.
    if (position < 0) Fail(E_INVALID_SQL, Format("'%s' is not a field.", item.name));
    const Field& field = view.published[position];
    // Blob columns are left out of what is shown. When grouping, one that was named is an error,
    // but `*` names none and passes over it.
    if (CellKindOf(field.type) != Cell::Blob) {
      fields.push_back(&field);
    } else if (use == FieldUse::group && Trim(list) != "*") {
      Fail(E_INVALID_SQL, Format("Rows cannot be grouped by '%s'.", field.name));
    }
  }
  return fields;
}

// Also serves returnDistinctValues: groups without any measure give each combination of values
// once.
void AddGroups(const LayerView& view, std::string_view list, Plan* plan) {
  for (const Field* field : ReadFieldList(view, list, FieldUse::group)) {
    plan->analysis.groupBy.push_back(QuoteName(field->name));
    plan->AddResult(field->name, field->type, field);
  }
}

void AddOutFields(const LayerView& view, std::string_view list, Plan* plan) {
  // Here an empty list means all fields, whereas AddGroups takes it as no groups. A list of mere
  // blanks is not replaced and adds nothing.
  for (const Field* field : ReadFieldList(view, list.empty() ? "*" : list, FieldUse::show)) {
    plan->analysis.measures.push_back({"value", QuoteName(field->name), field->name});
    plan->AddResult(field->name, field->type, field);
  }
}

// The element's "field" is a field or an expression; counts and ranks may do without.
void AddMeasure(const LayerView& view, IJSONObject* element, Measure measure, Plan* plan) {
  // Checked before each measure, so the groups or shown fields already in the plan count towards
  // the limit.
  if (plan->results.Count() >= kMostColumns)
    Fail(E_INVALID_SQL, Format("A result has at most %d columns.", kMostColumns));
  const String field = MemberText(element, "field");
  // A minimum, a maximum and a discrete percentile answer a value that occurs in the rows, so they
  // keep the type of the expression and, for a plain field, the field itself as source. Counts and
  // ranks are integers, and the rest, such as sum and avg, are Double.
  const bool isPick = measure.kind == "min" || measure.kind == "max" || measure.discrete;
  const bool isCount = measure.kind == "count" || measure.kind == "rowNumber" || EndsWithNoCase(measure.kind, "rank");
  FieldType type = isCount ? FieldType::BigInteger : FieldType::Double;
  const Field* source = nullptr;
  // A count or rank with no field or with `*` has no expression; any other kind must name one.
  if (!isCount || (!field.empty() && field != "*")) {
    if (field.empty()) Fail(RefuseParameter(E_PARAMETER_VALUE, "field"));
    // A text that matches a published field is quoted as a name, so that it is not read as an
    // expression; any other text is taken as one.
    measure.expression =
        view.published.Find(field) >= 0 ? QuoteName(view.published[view.published.Find(field)].name) : field;
    // Parsed against the published fields alone, and the table gets the text of the parsed
    // expression instead of the request's.
    const ExpressionPtr parsed = ParseSql(measure.expression, SqlKind::Expression, view.published);
    measure.expression = parsed->Text();
    if (isPick) type = parsed->Type();
    if (isPick && parsed->PlainField() >= 0) source = &view.published[parsed->PlainField()];
  }
  measure.name = MemberText(element, "name");
  // Numbers by the measures already present, shown fields included but groups not: the first
  // unnamed sum becomes "sum_1", and a rank behind two shown fields "rank_3".
  if (measure.name.empty()) measure.name = Format("%s_%d", measure.kind, plan->analysis.measures.size() + 1);
  if (plan->results.Find(measure.name) >= 0) Fail(E_INVALID_SQL, Format("The name '%s' is used twice.", measure.name));
  // Must come before the move below, which takes the name out of `measure`.
  plan->AddResult(measure.name, type, source);
  plan->analysis.measures.push_back(std::move(measure));
}

String WritePlanned(const ChosenRows& rows, const PageParameters& page, Plan plan, ResultFormat format) {
  Analysis& analysis = plan.analysis;
  Fields known = plan.results;
  for (const Field& field : rows.view.published) {
    // Without groups the order may also use published fields that are not in the result. With
    // groups such a field has no single value for a row. A result column goes before a published
    // field of the same name.
    if (analysis.groupBy.empty() && known.Find(field.name) < 0) known.Add(field);
  }
  analysis.orderBy = ReadClientOrder(page.orderByFields, known);
  // The limit of the service caps the request: with a limit of 1000 and 5000 asked for, the page
  // is 1000 and the table is asked for 1001.
  const int64_t pageSize = page.Count() > 0 ? std::min<int64_t>(page.Count(), rows.limit) : rows.limit;
  analysis.offset = page.Offset();
  // One row more tells that the page is not the last.
  analysis.count = pageSize + 1;
  const ComPtr<ICursor> cursor = rows.view.table->Analyse(analysis, rows.filter->Value());
  return WriteResultSet(format, *cursor, plan.results, pageSize, MakeResultHook(rows.view, plan.sources));
}

// Looks at no more rows than the limit, and so needs no estimate, which other programs' edits would make wrong.
String WriteExceedsLimit(const ChosenRows& rows, IJSONObject* statistic, ResultFormat format) {
  // A missing limit becomes -1 and is refused together with negative ones; 0 is valid and asks
  // whether there is any row.
  const int64_t limit = Member<int64_t>(statistic, "limit").value_or(-1);
  if (limit < 0) Fail(RefuseParameter(E_PARAMETER_VALUE, "limit"));
  QueryFilter beyond = rows.filter->Value();
  beyond.subFields = QuoteName(rows.view.table->Info()->fields[0].name);
  // Skips as many rows as are allowed and asks for one more. With a limit of 100, a row comes back
  // only if there is a 101st.
  beyond.offset = limit;
  beyond.count = 1;
  const bool exceeds = rows.view.table->Search(std::move(beyond))->Next() != nullptr;
  const String name = Member<String>(statistic, c_name).value_or(c_exceedslimit);
  return WriteResultNumber(format, name, exceeds);
}

String WriteCount(const ChosenRows& rows, const Plan& plan, ResultFormat format) {
  int64_t count = 0;
  // Counts the rows of the result, so with groups it is the number of groups that meet `having`.
  // Order and page are not in the plan yet, since only WritePlanned sets them.
  ForEachRow(*rows.view.table->Analyse(plan.analysis, rows.filter->Value()), [&](const Cell*) { ++count; });
  return WriteResultCount(format, count);
}

String WriteAnswer(const ChosenRows& rows, const QueryParameters& parameters, Plan plan, ResultFormat format) {
  return parameters.returnCountOnly ? WriteCount(rows, plan, format)
                                    : WritePlanned(rows, parameters, std::move(plan), format);
}

void AddStatistic(const LayerView& view, IJSONObject* statistic, String kind, Plan* plan) {
  Measure measure{.kind = std::move(kind)};
  if (measure.kind == "percentile") {
    // A percentile needs its value: a missing one becomes -1 and falls out of the range 0 to 1,
    // whose ends are both allowed.
    measure.value = Member<double>(statistic, "value").value_or(-1);
    if (measure.value < 0 || measure.value > 1) Fail(RefuseParameter(E_PARAMETER_VALUE, "value"));
    TakeOrRefuse(statistic, "discrete", &measure.discrete);
  }
  AddMeasure(view, statistic, std::move(measure), plan);
}

// The table will read the text anew, and must not find hidden fields in it.
void CheckHaving(const LayerView& view, std::string_view text, const Fields& results) {
  // Reads the condition once with the published fields and once with all fields of the table. If
  // an aggregate's argument comes out differently, a name means something else to the table than
  // to the user, and the condition is refused. Aggregates without an argument have nothing to
  // compare.
  const Having shown = ParseHaving(text, view.published, results);
  const Having read = ParseHaving(text, view.table->Info()->fields, results);
  const auto isSame = [](const Aggregate& a, const Aggregate& b) {
    return !a.argument || a.argument->Text() == b.argument->Text();
  };
  if (!std::ranges::equal(shown.aggregates, read.aggregates, isSame))
    Fail(E_INVALID_SQL, "The condition on the groups can be read in two ways.");
}

String WriteStatistics(const ChosenRows& rows, const QueryParameters& parameters, ResultFormat format) {
  Plan plan;
  const auto statistics = ReadElements(parameters.outStatistics, "outStatistics");
  // Groups go in before the loop, so that the check for exceedslimit sees them as well as earlier
  // statistics.
  AddGroups(rows.view, parameters.groupByFieldsForStatistics, &plan);
  // No group for the fields that cannot be compared would be a total that nobody has asked for.
  if (plan.results.Count() == 0 && !Trim(parameters.groupByFieldsForStatistics).empty())
    Fail(RefuseParameter(E_PARAMETER_VALUE, "groupByFieldsForStatistics"));
  for (IJSONObject* statistic : statistics) {
    String kind = ReadKind(statistic, "statisticType", kStatisticTypes);
    if (kind != c_exceedslimit) {
      AddStatistic(rows.view, statistic, std::move(kind), &plan);
    } else if (statistics.size() == 1 && plan.results.Count() == 0) {
      return WriteExceedsLimit(rows, statistic, format);
    } else {
      Fail(E_INVALIDARG, "The statistic exceedslimit cannot be grouped or combined with others.");
    }
  }
  plan.analysis.having = parameters.having;
  CheckHaving(rows.view, plan.analysis.having, plan.results);
  return WriteAnswer(rows, parameters, std::move(plan), format);
}

Measure ReadWindow(const LayerView& view, IJSONObject* element) {
  Measure measure{.kind = ReadKind(element, "analyticType", kAnalyticTypes)};
  std::vector<String> partition;
  for (const Field* field : ReadFieldList(view, MemberText(element, "partitionBy"), FieldUse::group))
    partition.push_back(QuoteName(field->name));
  measure.partitionBy = Join(partition, ",");
  // The order inside a window may use published fields only, not other result columns, unlike the
  // order of the page.
  measure.orderBy = ReadClientOrder(MemberText(element, "orderBy"), view.published);
  return measure;
}

}  // namespace

Envelope MeasureExtent(ITable* table, QueryFilter filter, int64_t* shapes, const char* measure) {
  Analysis what{.measures = {{.kind = measure}}};
  // Makes the number of shapes the second column, so row[1] exists only when `shapes` is given.
  if (shapes) what.measures.push_back({.kind = "shapes"});
  Envelope extent;
  extent.reference = table->GetSpatialReference();
  ForEachRow(*table->Analyse(what, std::move(filter)), [&](const Cell* row) {
    if (shapes) *shapes = row[1].i;
    // No box comes back when there is nothing to measure; the extent then keeps its initial state,
    // with the reference already set.
    if (row[0].IsNull()) return;
    extent.Union(StoredEnvelope(row[0].View()));
  });
  return extent;
}

// The reference leads into the view's fields and must not outlive them.
const Field& FindPublishedField(const LayerView& view, std::string_view name) {
  const int position = view.published.Find(name);
  if (position < 0) Fail(E_INVALID_SQL, Format("The layer has no field '%s'.", name));
  return view.published[position];
}

String WriteRows(const ChosenRows& rows, const QueryParameters& parameters, ResultFormat format) {
  // Statistics go before returnDistinctValues and outFields, neither of which is read when they
  // are given.
  if (parameters.outStatistics) return WriteStatistics(rows, parameters, format);
  Plan plan;
  (parameters.returnDistinctValues ? AddGroups : AddOutFields)(rows.view, parameters.outFields, &plan);
  if (plan.results.Count() == 0) Fail(RefuseParameter(E_PARAMETER_VALUE, "outFields"));
  return WriteAnswer(rows, parameters, std::move(plan), format);
}

String WriteAnalytics(const ChosenRows& rows, const AnalyticParameters& parameters, ResultFormat format) {
  Plan plan;
  const auto analytics = ReadElements(parameters.outAnalytics, "outAnalytics");
  AddOutFields(rows.view, parameters.outFields, &plan);
  for (IJSONObject* analytic : analytics) AddMeasure(rows.view, analytic, ReadWindow(rows.view, analytic), &plan);
  // Tests computed columns, so it can be parsed only after all measures have put their names into
  // plan.results.
  plan.analysis.resultWhere = parameters.analyticWhere;
  // Refuses what cannot be read.
  ParseSql(plan.analysis.resultWhere, SqlKind::Where, plan.results);
  return WritePlanned(rows, parameters, std::move(plan), format);
}

}  // namespace kelvo
