/*
 * Carries out one UPDATE statement by parsing it into assignments and a condition, then computing
 * and storing the new values row by row. LayerCalculator must be used in the order Parse, Filter,
 * Run, because the last two read the plan that the first makes. Filter narrows the query to the
 * fields that the plan needs, and Run reads and writes those fields through the cursor. Errors
 * leave as exceptions through LogFailureOf, so a failed statement sets neither the row count nor
 * the edit moment.
 */
#include "edit/rows/calculate.h"

#include <set>

#include "edit/rows/client_rows.h"
#include "edit/rows/edit_steps.h"
#include "request/refusals.h"
#include "sql/conversions.h"
#include "sql/expression.h"

namespace orvane {
namespace {

constexpr std::string_view kCalculate = "GraphicFeatureLayer::Calculate";

// Once such a field exists and is read only, the parser refuses it by name only as a target.
bool IsTarget(std::string_view statement, Fields fields, const String& name) {
  // Works on its own copy of the fields, so the caller's list stays as it is.
  fields.Add({.name = name, .editable = false});
  try {
    ParseUpdate(statement, fields);
    return false;
  } catch (const SqlError& error) {
    // For an unknown x, "SET x = 1" now fails with a syntax error at x, which makes it a target;
    // "SET a = x" parses, so x was only read.
    return error.reason == SqlError::kSyntax && error.piece == name;
  }
}

String RefusalText(std::string_view statement, const Fields& fields, const SqlError& error) {
  if (error.reason == SqlError::kUnknownField) {
    return Format(IsTarget(statement, fields, error.piece)
                      ? "Could not find standard field name, '%s', in layer field info map."
                      : "ColumnName='%s' not found in field name map.",
                  error.piece);
  }
  if (error.reason == SqlError::kTypes) {
    return Format("Semantic failure; expression result type does not match field type for assignment, '%s'.",
                  error.piece);
  }
  // Reached for the remaining errors: a text that does not start with UPDATE gets its own message,
  // and a broken UPDATE the general one.
  if (!StartsWithNoCase(Trim(statement), "UPDATE")) return "The parsed sql statement was not a valid update statement.";
  return "Call to SqlParse::ParseSqlStatement(..) failed.";
}

class LayerCalculator {
 public:
  // The cells and their memory are sized from m_fields, so m_fields has to be declared before
  // them.
  LayerCalculator(const GraphicFeatureLayer& layer, const String& userName)
      : m_layer(layer),
        m_fields(ToFields(layer.fields.propertyInfos)),
        m_cells(m_fields.Count()),
        m_memory(m_fields.Count()) {
    m_environment.user = userName;
    m_environment.needsValue = true;
  }

  void Parse(std::string_view statement) {
    try {
      m_plan = ParseUpdate(statement, m_fields);
    } catch (const SqlError& error) {
      Fail(E_FAIL, RefusalText(statement, m_fields, error));
    }
    // Each value is replaced in the plan itself, so Filter and Run both work with the version for
    // the layer's dates.
    for (auto& [field, value] : m_plan.targets) value = InZone(value, m_layer.time.dates, &m_fields[field]);
  }

  // The rows of the statement, with the fields that it reads or sets.
  QueryFilter Filter(QueryFilter chosen) const {
    // The set names a field once even if it is both read and set: "SET a = a + b, c = a" needs a,
    // b and c.
    std::set<int> needed;
    for (const auto& [field, value] : m_plan.targets) {
      needed.insert(field);
      needed.insert(value->UsedFields().begin(), value->UsedFields().end());
    }
    std::vector<String> names;
    for (int field : needed) names.push_back(QuoteName(m_fields[field].name));
    // The statement's condition replaces any where clause in chosen; its other criteria stay.
    chosen.where = m_plan.condition;
    chosen.subFields = Join(names, ", ");
    return chosen;
  }

  // Gives the number of rows.
  int64_t Run(ICursor& rows) {
    // Appends one column per field, so Run may be called only once on an object. Fields that
    // Filter left out get an entry too, to keep the positions equal, but it is not used.
    for (const Field& field : m_fields) m_columns.push_back(rows.Find(field.name));
    int64_t count = 0;
    for (; const ComPtr<IRow> row = rows.NextRow(); ++count) {
      const HRESULT calculated = Guarded([&] {
        // All assignments work on the same row before it is stored. With a = 5, "SET a = 1, b = a
        // + 1" gives b = 2, not 6.
        for (const auto& [field, value] : m_plan.targets) Assign(field, *value, row);
        row->Store();
      });
      // One row fails them all, and the reason alone does not tell which.
      if (Failed(calculated)) FailWithDetail(calculated, Format("Object %d", row->Id()));
    }
    return count;
  }

 private:
  void ReadCells(const Expression& expression, IRow* row) {
    for (int field : expression.UsedFields()) {
      // Read from the row again for each assignment, to see what earlier ones have put there. Each
      // field has its own memory, so reading one leaves the text of another alone.
      const auto cell = VariantToCell(row->GetValue(m_columns[field]), m_fields[field].type, &m_memory[field]);
      if (!cell) Fail(E_FIELD_VALUE);
      m_cells[field] = *cell;
    }
  }

  // The field number also serves as the position in the layer's propertyInfos when the markup is
  // screened, so m_fields must keep that order.
  void Assign(int field, const Expression& expression, IRow* row) {
    const Field& target = m_fields[field];
    ReadCells(expression, row);
    // The texts of the assignment before can go now, as its value is already in the row.
    m_environment.texts.clear();
    Cell result;
    try {
      result = expression.Evaluate(m_cells.data(), m_environment);
    } catch (const HResultError&) {
      Fail(E_FAIL, Format("Call to Assignment::Evaluate(..) failed while evaluating '%s = %s'", target.name,
                          expression.Text()));
    }
    // The result first becomes a variant of the expression's type and is then fitted to the field;
    // if either step gives nothing, the statement fails.
    std::optional<Variant> value = TryCellToVariant(result, expression.Type());
    if (value) value = FitValue(*value, target.type);
    if (!value) Fail(E_FAIL, Format("Could not change type for FieldName='%s'.", target.name));
    // An expression can put together what no single value of the request shows.
    ThrowIfFailed(ScreenMarkup(m_layer, field, *value, &*value));
    row->PutValue(m_columns[field], *value);
  }

  const GraphicFeatureLayer& m_layer;
  // Without the shape.
  const Fields m_fields;
  UpdatePlan m_plan;
  SqlEnvironment m_environment;
  // These three by position in m_fields; the first holds the positions in the row.
  std::vector<int> m_columns;
  std::vector<Cell> m_cells;
  std::vector<String> m_memory;
};

}  // namespace

void Calculate(const GraphicFeatureLayer& layer, std::string_view updateStatement, const QueryFilter& chosen,
               const EditOptions& options, EditOutcome& outcome) {
  CheckEditable(layer, EditKind::Calculate);
  LogFailureOf(kCalculate, [&] {
    LayerCalculator calculator(layer, options.userName);
    calculator.Parse(updateStatement);
    const LayerQuery query{LayerRequestOf(options), {}, calculator.Filter(chosen)};
    QueryRules rules = EditByIdRules(Access::Update, kCalculate);
    // Asks whether ids were given at all, so an empty list counts as well.
    rules.definitionOnlyIfEnforced = chosen.ids.has_value();
    const PreparedQuery prepared = PrepareQuery(layer, query, rules);
    outcome.rowCount = calculator.Run(*prepared.table->OpenForUpdate(prepared.filter->Value()));
    // Read after the run, when the last row has been stored.
    outcome.editMoment = GetEditMoment(prepared.table);
  });
}

}  // namespace orvane
