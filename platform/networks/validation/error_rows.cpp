/*
 * Brings the stored error rows into line with the verdicts of a validation. For each type of
 * geometry it loads the rows of a window, matches the faults against them, inserts those without a
 * match and deletes the rows that were judged but not found again. The order matters: a row's fate
 * is known only once Keep has seen all faults of its type, so DeleteMended has to come last.
 */
#include "networks/validation/error_rows.h"

#include <algorithm>

#include "geometry/linework.h"
#include "networks/findings.h"
#include "networks/windows.h"

namespace kelvo::validation {
namespace {

using namespace errorColumns;

int64_t FeatureIn(IRow* row, std::string_view column) { return ValueIn(row, column).AsInteger().value_or(kNoFeature); }

// Shapes with different vertices are still the same if neither has a stretch off the other. Both
// ways are asked, since a short line lies wholly on a longer one but not the reverse.
bool SameShape(const Shape& a, const Shape& b, double tolerance) {
  if (a.type == GeometryType::Point) return Distance(a.VertexAt(0), b.VertexAt(0)) <= tolerance;
  return SameCoordinates(a, b) || (StretchesOff(a, b).empty() && StretchesOff(b, a).empty());
}

// The rows of one error class in a window.
class ErrorRows {
 public:
  ErrorRows(ComPtr<IFeatureClass> table, const Envelope& window, double tolerance)
      : m_table(std::move(table)), m_tolerance(tolerance) {
    ForEachRow(m_table, InBox(window), [&](IRow* row) {
      m_rows.push_back({row, ValueIn(row, kRuleId).Integer(), ValueIn(row, kIsException).Integer() != 0,
                        Fault{ShapeIn(row), FeatureIn(row, kOriginId), FeatureIn(row, kDestinationId)}});
      // The index answers with positions in m_rows, so both must grow together.
      m_index.Add(m_rows.back().fault.shape.Bounds());
    });
  }

  // Two versions may each have written the same error: the exception stays, else the older.
  void Keep(const TopologyRule& rule, const Fault& fault) {
    std::vector<Row*> same;
    for (const size_t i : m_index.Meeting(fault.shape.Bounds(), m_tolerance)) {
      Row& row = m_rows[i];
      // A kept row is taken, so two equal faults need two rows. One marked Twice can still be
      // claimed by a later fault.
      const bool fits = row.fate != Fate::Kept && row.ruleId == rule.id && row.fault.origin == fault.origin &&
                        row.fault.destination == fault.destination;
      if (fits && SameShape(row.fault.shape, fault.shape, m_tolerance)) same.push_back(&row);
    }
    if (same.empty()) return Insert(rule, fault);
    for (Row* row : same) row->fate = Fate::Twice;
    // False sorts before true, so an exception with id 9 wins over a plain row with id 4; of two
    // plain rows, 4 and 6, the 4 stays.
    std::ranges::min(same, {}, [](const Row* row) { return std::pair(!row->isException, row->row->Id()); })->fate =
        Fate::Kept;
  }

  void DeleteMended(const Site& site, std::span<const Verdict> verdicts) {
    for (const Row& row : m_rows) {
      if (row.fate == Fate::Kept) continue;
      // A pair is checked only where it meets in a dirty area.
      const auto wasChecked = [&](const Verdict& verdict) {
        return verdict.rule.id == row.ruleId && row.fault.destination == kNoFeature &&
               verdict.origins.Contains(row.fault.origin);
      };
      // A row that was not found again goes only if this run could have found it. Others that
      // merely lie in the window stay.
      if (row.fate == Fate::Twice || std::ranges::any_of(verdicts, wasChecked) || site.Judges(row.fault.shape)) {
        row.row->Delete();
      }
    }
  }

 private:
  enum class Fate { NotFound, Kept, Twice };
  struct Row {
    ComPtr<IRow> row;
    int64_t ruleId;
    bool isException;
    Fault fault;
    Fate fate = Fate::NotFound;
  };

  // The new row joins neither m_rows nor the index, so it is not matched or deleted in this run.
  // Without a feature, as for a gap, the columns of class and id are both left alone.
  void Insert(const TopologyRule& rule, const Fault& fault) {
    const ComPtr<IRow> row = m_table->CreateRow();
    row->PutShape(fault.shape);
    PutInto(row, kRuleId, rule.id);
    PutInto(row, kRuleKind, static_cast<int32_t>(rule.kind));
    if (fault.origin != kNoFeature) {
      PutInto(row, kOriginClassId, rule.classId);
      PutInto(row, kOriginId, fault.origin);
    }
    if (fault.destination != kNoFeature) {
      PutInto(row, kDestinationClassId, DestinationClassOf(rule));
      PutInto(row, kDestinationId, fault.destination);
    }
    row->Store();
  }

  ComPtr<IFeatureClass> m_table;
  double m_tolerance;
  std::vector<Row> m_rows;
  BoxIndex m_index;
};

}  // namespace

void WriteErrors(ITopology* topology, const Site& site, std::span<const Verdict> verdicts) {
  Envelope window = site.Bounds();
  // Faults and features may reach beyond the site. Their bounds are taken in, and a margin added,
  // so that the older rows to compare them with are loaded.
  for (const Verdict& verdict : verdicts) window.Union(verdict.bounds);
  for (const GeometryType type : {GeometryType::Point, GeometryType::Polyline, GeometryType::Polygon}) {
    const ComPtr<IFeatureClass> table = topology->GetErrorClass(type);
    if (!table) Fail(E_FAIL, "The topology lacks an error class.");
    ErrorRows rows(table, window.Widened(2 * site.Tolerance()), site.Tolerance());
    for (const Verdict& verdict : verdicts) {
      for (const Fault& fault : verdict.faults) {
        if (fault.shape.type == type) rows.Keep(verdict.rule, fault);
      }
    }
    // This runs even when no fault has the type, or the last error of a type would never go.
    rows.DeleteMended(site, verdicts);
  }
}

}  // namespace kelvo::validation
