#include <algorithm>

#include "base/request_errors.h"
#include "com/error_info.h"
#include "geodatabase/each_row.h"
#include "json/vocabulary.h"
#include "map/analyses.h"
#include "sql/conversions.h"
#include "sql/expression.h"

namespace kelvo {
namespace {

constexpr int32_t kMostBreaks = 64;

// Clients match a class against the values that their queries give, so these pass the same hook. Its name is for
// people, and has dates as the clocks of `zone` show them.
HRESULT AddValueClass(std::span<const Field> fields, const RowHook& hook, ITimeReference* zone, const Cell* row,
                      Renderer* renderer) {
  std::vector<Cell> cells(row, row + fields.size());
  RETURN_IF_FAILED(hook(cells));
  std::vector<String> values, labels;
  for (size_t i = 0; i < fields.size(); ++i) {
    const Field& field = fields[i];
    Variant value;
    RETURN_IF_FAILED(CellToVariant(cells[i], field.type, &value));
    values.push_back(value.IsNothing() ? kNullClassValue : value.AsText());
    const CodedValue* code = field.domain && !value.IsNothing() ? FindCode(*field.domain, value) : nullptr;
    if (Date local = 0; zone && cells[i].kind == Cell::Date) {
      RETURN_IF_FAILED(zone->FromUtc(ToDate(cells[i].i), &local));
      value = Variant::FromDate(local);
    }
    labels.push_back(code ? code->name : value.IsNothing() ? values.back() : value.AsText());
  }
  renderer->classes.push_back({.value = Join(values, renderer->delimiter),
                               .label = Join(labels, renderer->delimiter),
                               .symbol = DefaultSymbol(renderer->classes.size())});
  return S_OK;
}

HRESULT ClassifyByValue(const ChosenRows& rows, IJSONObject* definition, Renderer* renderer) {
  ComPtr<IJSONArray> names;
  if (definition->Get("fields", names.Out()) != S_OK || names->Count() == 0)
    return RefuseParameter(E_PARAMETER_VALUE, "fields");
  renderer->kind = Renderer::Kind::UniqueValues;
  Ignore(definition->Get("delimiter", &renderer->delimiter));
  std::vector<Field> fields;
  Analysis analysis{.count = rows.limit + int64_t{1}};
  for (int32_t i = 0; i < names->Count(); ++i) {
    String name;
    Ignore(names->Get(i, &name));
    const Field* field = nullptr;
    RETURN_IF_FAILED(FindPublishedField(rows.view, name, &field));
    fields.push_back(*field);
    renderer->fields.push_back(field->name);
    analysis.groupBy.push_back(QuoteName(field->name));
  }
  analysis.orderBy = Join(analysis.groupBy, ",");

  ComPtr<ICursor> cursor;
  RowHook hook;
  RETURN_IF_FAILED(rows.view.table->Analyse(rows.filter, analysis, cursor.Out()));
  RETURN_IF_FAILED(MakeResultHook(rows.view, fields, &hook));
  RETURN_IF_FAILED(
      ForEachRow(cursor, [&](const Cell* row) { return AddValueClass(fields, hook, rows.view.zone, row, renderer); }));
  if (std::ssize(renderer->classes) <= rows.limit) return S_OK;
  return Refuse(E_INVALIDARG, Format("The fields have more than %d different values.", rows.limit));
}

// From the least value to the greatest, one more than there are classes; none when no row has a value.
HRESULT FindBreaks(const ChosenRows& rows, const Field& field, int32_t classCount, bool byQuantile,
                   std::vector<double>* breaks) {
  const String name = QuoteName(field.name);
  Analysis analysis{.measures = {{"min", name, "least"}}};
  for (int32_t i = 1; byQuantile && i < classCount; ++i) {
    analysis.measures.push_back(
        {.kind = "percentile", .expression = name, .name = Format("break%d", i), .value = 1.0 * i / classCount});
  }
  analysis.measures.push_back({"max", name, "greatest"});

  ComPtr<ICursor> cursor;
  const Cell* row = nullptr;
  RETURN_IF_FAILED(rows.view.table->Analyse(rows.filter, analysis, cursor.Out()));
  if (const HRESULT stepped = cursor->Step(&row, nullptr); stepped != S_OK || row->IsNull()) return stepped;
  for (const Cell& cell : std::span(row, analysis.measures.size())) {
    if (cell.kind != Cell::Int && cell.kind != Cell::Real) return RefuseParameter(E_PARAMETER_VALUE, "field");
    breaks->push_back(cell.kind == Cell::Int ? static_cast<double>(cell.i) : cell.r);
  }
  const double least = breaks->front(), width = (breaks->back() - least) / classCount;
  for (int32_t i = 1; !byQuantile && i < classCount; ++i) breaks->insert(breaks->end() - 1, least + i * width);
  return S_OK;
}

HRESULT ClassifyByBreaks(const ChosenRows& rows, IJSONObject* definition, Renderer* renderer) {
  const Field* field = nullptr;
  RETURN_IF_FAILED(FindPublishedField(rows.view, Member<String>(definition, "field").value_or(""), &field));
  const String method = Member<String>(definition, "method").value_or("equalInterval");
  const bool byQuantile = EqualNoCase(method, "quantile");
  if (!byQuantile && !EqualNoCase(method, "equalInterval")) return RefuseParameter(E_PARAMETER_VALUE, "method");
  const int32_t classCount = Member<int32_t>(definition, "classCount").value_or(5);
  if (classCount < 1 || classCount > kMostBreaks) return RefuseParameter(E_PARAMETER_VALUE, "classCount");

  std::vector<double> breaks;
  RETURN_IF_FAILED(FindBreaks(rows, *field, classCount, byQuantile, &breaks));
  renderer->kind = Renderer::Kind::ClassBreaks;
  renderer->fields = {field->name};
  for (size_t i = 1; i < breaks.size(); ++i) {
    const double from = breaks[i - 1], to = breaks[i];
    if (i > 1 && from == to) continue;
    renderer->classes.push_back(
        {.label = NumberText(from) + " - " + NumberText(to), .from = from, .to = to, .symbol = DefaultSymbol(i - 1)});
  }
  return S_OK;
}

}  // namespace

HRESULT GenerateRenderer(const ChosenRows& rows, IJSONObject* definition, Renderer* renderer) {
  const String type = Member<String>(definition, c_type).value_or("");
  if (EqualNoCase(type, "uniqueValues")) return ClassifyByValue(rows, definition, renderer);
  if (EqualNoCase(type, "classBreaks")) return ClassifyByBreaks(rows, definition, renderer);
  return RefuseParameter(E_PARAMETER_VALUE, "classificationDef");
}

}  // namespace kelvo
