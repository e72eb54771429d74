/*
 * Turns a client's JSON definition of a classification into a Renderer. GenerateRenderer picks the
 * way by the definition's type, in any case of letters, and refuses other types. Both ways look
 * their fields up among the published ones, let the table do the arithmetic in one Analysis under
 * the filter of the chosen rows, and make a class with a default symbol from what comes back. Bad
 * parameters end in Fail and no partial renderer is returned.
 */
#include "base/request_errors.h"
#include "geodatabase/domains.h"
#include "geodatabase/each_row.h"
#include "json/vocabulary.h"
#include "map/analyses.h"
#include "sql/conversions.h"

namespace kelvo {
namespace {

constexpr int32_t kMostBreaks = 64;

// Clients match a class against the values that their queries give, so these pass the same hook. Its name is for
// people, and has dates as the clocks of the map show them.
void AddValueClass(const TableInfo& table, std::span<const Field> fields, const RowHook& hook, const DateZone* zone,
                   const Cell* row, Renderer* renderer) {
  // The hook changes cells in place, so it gets a copy. The row itself is still needed below,
  // where the names of codes are looked up by the stored value.
  std::vector<Cell> cells(row, row + fields.size());
  ThrowIfFailed(hook(cells));
  // This needs a pass of its own: the subtype may stand behind a field whose code names depend on
  // it. It stays nothing when the subtype field is not among the grouped ones.
  Variant subtype;
  for (size_t i = 0; i < fields.size(); ++i) {
    if (table.fields.Find(fields[i].name) == table.subtypeField) subtype = CellToVariant(cells[i], fields[i].type);
  }
  std::vector<String> values, labels;
  for (size_t i = 0; i < fields.size(); ++i) {
    const Field& field = fields[i];
    Variant value = CellToVariant(cells[i], field);
    values.push_back(value.IsNothing() ? kNullClassValue : value.AsText());
    const String name = NameOfCode(table, table.fields.Find(field.name), subtype, CellToVariant(row[i], field));
    // The text for matching was taken above, before this shift, so only the label shows local
    // time.
    if (zone && cells[i].kind == Cell::Date) value = Variant::FromDate(ToDate(zone->FromUtc(cells[i].i)));
    labels.push_back(!name.empty() ? name : value.IsNothing() ? values.back() : value.AsText());
  }
  renderer->classes.push_back({.value = Join(values, renderer->delimiter),
                               .label = Join(labels, renderer->delimiter),
                               .symbol = DefaultSymbol(renderer->classes.size())});
}

Renderer ClassifyByValue(const ChosenRows& rows, IJSONObject* definition) {
  const auto names = Member<ComPtr<IJSONArray>>(definition, "fields");
  if (!names || (*names)->Count() == 0)
    Fail(RefuseParameter(E_PARAMETER_VALUE, "fields", "It must be a JSON array of names."));
  Renderer renderer{.kind = Renderer::Kind::UniqueValues};
  definition->Get("delimiter", &renderer.delimiter);
  std::vector<Field> fields;
  // Asks for one group more than is allowed, so that too many can be told from just enough: with a
  // limit of 100, a 101st row makes the check below fail. The sum is made in 64 bits, so a large
  // limit cannot overflow it.
  Analysis analysis{.count = rows.limit + int64_t{1}};
  for (int32_t i = 0; i < (*names)->Count(); ++i) {
    String name;
    (*names)->Get(i, &name);
    const Field& field = fields.emplace_back(FindPublishedField(rows.view, name));
    renderer.fields.push_back(field.name);
    analysis.groupBy.push_back(QuoteName(field.name));
  }
  // Symbols go by the position of a class, so a fixed order gives the same values the same colours
  // at each request.
  analysis.orderBy = Join(analysis.groupBy, ",");

  const ComPtr<ICursor> cursor = rows.view.table->Analyse(analysis, rows.filter->Value());
  const RowHook hook = MakeResultHook(rows.view, fields);
  const TableInfoPtr table = rows.view.table->Info();
  const DateZone* const zone = rows.view.dates.get();
  ForEachRow(*cursor, [&](const Cell* row) { AddValueClass(*table, fields, hook, zone, row, &renderer); });
  if (std::ssize(renderer.classes) > rows.limit)
    Fail(E_INVALIDARG, Format("The fields have more than %d different values.", rows.limit));
  return renderer;
}

// From the least value to the greatest, one more than there are classes; none when no row has a value.
std::vector<double> FindBreaks(const ChosenRows& rows, const Field& field, int32_t classCount, bool byQuantile) {
  const String name = QuoteName(field.name);
  Analysis analysis{.measures = {{"min", name, "least"}}};
  // Four classes by quantile ask for 0.25, 0.5 and 0.75. They stand between least and greatest
  // because the cells are read below in the order of the measures, which must be that of the
  // breaks.
  for (int32_t i = 1; byQuantile && i < classCount; ++i) {
    analysis.measures.push_back(
        {.kind = "percentile", .expression = name, .name = Format("break%d", i), .value = 1.0 * i / classCount});
  }
  analysis.measures.push_back({"max", name, "greatest"});

  std::vector<double> breaks;
  const ComPtr<ICursor> cursor = rows.view.table->Analyse(analysis, rows.filter->Value());
  const Cell* row = cursor->Next();
  // Without values the least one is null. The empty list then gives a renderer without classes.
  if (!row || row->IsNull()) return breaks;
  for (const Cell& cell : std::span(row, analysis.measures.size())) {
    if (cell.kind != Cell::Int && cell.kind != Cell::Real)
      Fail(RefuseParameter(E_PARAMETER_VALUE, "field", "Its values must be numbers."));
    breaks.push_back(cell.kind == Cell::Int ? static_cast<double>(cell.i) : cell.r);
  }
  // From 0 to 10 with five classes the width is 2, and 2, 4, 6 and 8 go in before the last break.
  // That one stays the greatest value as read, not a rounded sum, so the last class holds it.
  const double least = breaks.front(), width = (breaks.back() - least) / classCount;
  for (int32_t i = 1; !byQuantile && i < classCount; ++i) breaks.insert(breaks.end() - 1, least + i * width);
  return breaks;
}

Renderer ClassifyByBreaks(const ChosenRows& rows, IJSONObject* definition) {
  const Field& field = FindPublishedField(rows.view, Member<String>(definition, "field").value_or(""));
  // Only a missing method means equal intervals. One that is given but is no text becomes empty
  // and is refused.
  const String method =
      IsGiven(definition, "method") ? Member<String>(definition, "method").value_or("") : "equalInterval";
  const bool byQuantile = EqualNoCase(method, "quantile");
  if (!byQuantile && !EqualNoCase(method, "equalInterval"))
    Fail(RefuseParameter(E_PARAMETER_VALUE, "method", OneOf({"equalInterval", "quantile"})));
  int32_t classCount = 5;
  const bool isRead = TakeIfGiven(definition, "classCount", &classCount);
  if (!isRead || classCount < 1 || classCount > kMostBreaks) Fail(RefuseParameter(E_PARAMETER_VALUE, "classCount"));

  const std::vector<double> breaks = FindBreaks(rows, field, classCount, byQuantile);
  Renderer renderer{.kind = Renderer::Kind::ClassBreaks, .fields = {field.name}};
  for (size_t i = 1; i < breaks.size(); ++i) {
    const double from = breaks[i - 1], to = breaks[i];
    // Quantiles may repeat a break when many rows share a value. Breaks of 1, 1, 1, 5 give the
    // classes 1 - 1 and 1 - 5, with the symbols 0 and 2. The first class stays even if it has no
    // width, so that a field with a single value still gets one.
    if (i > 1 && from == to) continue;
    // Without the noise of a division: 15.4 and not 15.400000000000002.
    renderer.classes.push_back(
        {.label = Format("%.15g - %.15g", from, to), .from = from, .to = to, .symbol = DefaultSymbol(i - 1)});
  }
  return renderer;
}

}  // namespace

Renderer GenerateRenderer(const ChosenRows& rows, IJSONObject* definition) {
  const String type = Member<String>(definition, c_type).value_or("");
  if (EqualNoCase(type, "uniqueValues")) return ClassifyByValue(rows, definition);
  if (EqualNoCase(type, "classBreaks")) return ClassifyByBreaks(rows, definition);
  Fail(RefuseParameter(E_PARAMETER_VALUE, "classificationDef", "Its type must be uniqueValues or classBreaks."));
}

}  // namespace kelvo
