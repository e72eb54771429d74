#include "networks/network/unit_heirs.h"

#include <algorithm>
#include <functional>

#include "base/deadline.h"
#include "base/log.h"
#include "base/text.h"
#include "geodatabase/row_lineage.h"
#include "networks/findings.h"
#include "networks/network/associations.h"
#include "networks/network/units.h"

namespace kelvo::network {
namespace {

// How many values two rows of a class share.
int Likeness(IRow* a, IRow* b) {
  int same = 0;
  for (int field = 0; field < a->GetFields().Count(); ++field) {
    const String& name = a->GetFields()[field].name;
    if (a->GetFields()[field].type != FieldType::Geometry) same += ValueIn(a, name) == ValueIn(b, name);
  }
  return same;
}

// Whether one row may have taken over units of the other: they lie in one place, or without shapes say the same.
bool AreTogether(IRow* a, IRow* b) {
  const TableInfoPtr info = a->GetTable()->Info();
  const auto isSame = [&](int field) {
    bool same = false;
    ThrowIfFailed(SameValue(a->GetValue(field), b->GetValue(field), &same));
    return same;
  };
  if (info->shape >= 0) return isSame(info->shape);
  for (int field = 0; field < info->fields.Count(); ++field) {
    const String& name = info->fields[field].name;
    const bool tells = !info->IsMaintained(field) && !EqualNoCase(name, kFirstUnit) && !EqualNoCase(name, kLastUnit);
    if (tells && !isSame(field)) return false;
  }
  return true;
}

int64_t CountShared(std::span<const Group> parts, Units units) {
  int64_t count = 0;
  for (const Group& part : parts) {
    if (part.units.Meets(units))
      count += std::min(part.units.last, units.last) - std::max(part.units.first, units.first) + 1;
  }
  return count;
}

// The rows that have the units now which `whole` had, by ascending units: somebody has divided it or combined it with
// others, so that it may have gone. The history tells which rows got units when another changed; of two that have the
// same unit the more similar one is right.
std::vector<Group> PartsOf(const Group& whole, bool hasGone, Units wanted, ITable* source) {
  std::vector<Group> parts;
  if (!hasGone) parts.push_back(whole);
  // Those that had them, one after the other; false for one that may have been another device's.
  std::vector<std::pair<int64_t, bool>> line = {{whole.row->Id(), true}};
  for (size_t next = 0; next < line.size() && CountShared(parts, wanted) < wanted.Count(); ++next) {
    CheckDeadline();
    const auto [former, isSure] = line[next];
    const UnitHeirs heirs = GetHeirs(source, former, wanted.first, wanted.last);
    IdSet present;
    std::vector<std::tuple<bool, int, Row>> found;
    std::vector<Row> elsewhere;
    if (!heirs.all.IsEmpty()) {
      ForEachRow(source, {.ids = heirs.all}, [&](IRow* row) {
        present.Add(row->Id());
        const auto isWith = [&](const Group& part) { return AreTogether(row, part.row); };
        const bool isHere = isWith(whole) || std::ranges::any_of(parts, isWith);
        if (isHere || (isSure && heirs.parts.Contains(row->Id()))) {
          found.emplace_back(isHere, Likeness(row, whole.row), row);
        } else if (heirs.joined.Contains(row->Id())) {
          elsewhere.push_back(row);
        }
      });
    }
    // It was combined with one that lies apart, if only one can be meant.
    if (found.empty() && elsewhere.size() == 1) found.emplace_back(false, 0, elsewhere.front());
    std::ranges::stable_sort(found, std::greater(),
                             [](const auto& one) { return std::pair(get<0>(one), get<1>(one)); });
    for (const auto& [isHere, likeness, row] : found) {
      const Units units = UnitsOf(row);
      const auto overlaps = [&](const Group& known) { return known.units.Meets(units); };
      if (!units.IsGiven() || std::ranges::any_of(parts, overlaps)) continue;
      parts.push_back({row, whole.sourceId, GlobalIdOf(row), units});
      line.emplace_back(row->Id(), true);
    }
    // One that has gone since has passed them on.
    for (const int64_t id : heirs.all) {
      const bool isKnown = std::ranges::count(line, id, &std::pair<int64_t, bool>::first) > 0;
      if (!present.Contains(id) && !isKnown) line.emplace_back(id, isSure && heirs.parts.Contains(id));
    }
  }
  std::ranges::sort(parts, {}, [](const Group& part) { return part.units.first; });
  return parts;
}

void LogLoss(const Tables& tables, const Association& association, int64_t lost, Units wanted) {
  const auto nameOf = [&](const AssociationEnd& end) {
    const ControllerClass* source = tables.FindSource(end.sourceId);
    return GuidText(end.id) + (source ? " of " + source->name : "");
  };
  FormattingLogger(kLogDegraded, "Network", 0)
      .Log("The association %s between %s and %s is dropped for %d of %d units: no row has them any more.",
           GuidText(association.id), nameOf(association.from), nameOf(association.to), lost, wanted.Count());
}

// Gives the rows that the association has become.
std::vector<Row> FollowUnits(const Tables& tables, const Tables& known, const Row& row, const EndColumns& side,
                             bool mayLose) {
  const AssociationEnd end = AssociationIn(row).*side.end;
  const ComPtr<ITable> source = tables.OpenSource(end.sourceId);
  const Row feature = FindRow(source, end.id);
  const Row former = &known == &tables ? feature : FindRow(known.OpenSource(end.sourceId), end.id);
  const Units present = feature ? UnitsOf(feature) : Units(), held = former ? UnitsOf(former) : Units();
  const bool isWhole = !UnitsOf(end).IsGiven();
  const Units wanted = isWhole ? held : UnitsOf(end);
  const bool hasGone = !feature && former, hasUnits = hasGone || present.IsGiven();
  if (!hasUnits || !wanted.IsGiven() || (isWhole ? present == wanted : present.Contains(wanted))) return {row};

  const Group whole =
      hasGone ? Group{former, end.sourceId, end.id, held} : Group{feature, end.sourceId, end.id, present};
  const std::vector<Group> parts = PartsOf(whole, hasGone, wanted, source);
  const int64_t lost = wanted.Count() - CountShared(parts, wanted);
  if (lost > 0 && !mayLose) {
    // Also where a copy has deleted the units and the office has connected them since: the upload only tells that the
    // row has fewer.
    Reject(E_INVALIDARG,
           Format("An association binds the units %d to %d of this row. Delete the association %s first; if "
                  "your copy lacks it, the office has to do that.",
                  wanted.first, wanted.last, GuidText(GlobalIdOf(row))));
  }
  if (lost > 0) LogLoss(tables, AssociationIn(row), lost, wanted);
  // It goes with its feature, unless that comes back.
  if (parts.empty()) return {row};
  NameBoundUnits(tables, known, row);
  std::vector<Row> shares = ShareOut(tables, row, side, parts, held);
  // Nobody has its units any more.
  if (shares.empty()) row->Delete();
  return shares;
}

}  // namespace

std::vector<Row> FollowUnits(const Tables& tables, const Tables& known, int64_t associationId, bool mayLose) {
  std::vector<Row> rows;
  ForEachRow(tables.Open(ClassRole::Associations), {.ids = IdSet{associationId}},
             [&](IRow* row) { rows.push_back(row); });
  for (const EndColumns& side : kEnds) {
    std::vector<Row> followed;
    for (const Row& row : rows)
      std::ranges::move(FollowUnits(tables, known, row, side, mayLose), std::back_inserter(followed));
    rows = std::move(followed);
  }
  return rows;
}

bool MayHaveHeirs(const Tables& tables, const AssociationEnd& end) {
  const ComPtr<ITable> source = tables.OpenSource(end.sourceId);
  return source->Info()->fields.Find(kFirstUnit) >= 0 && !FindRow(source, end.id) && HasEverHad(source, end.id);
}

std::vector<Row> FollowFeature(const Tables& tables, const Tables& known, int64_t subnetworkId) {
  const ComPtr<ITable> subnetworks = tables.Open(ClassRole::Subnetworks);
  const Row row = subnetworks->GetRows({subnetworkId})->NextRow();
  if (!row) return {};
  const int32_t sourceId = NumberOf(row, kSourceId);
  const Guid id = GuidIn(row, kFeatureId);
  const ComPtr<ITable> source = tables.OpenSource(sourceId);
  const Row former = FindRow(known.OpenSource(sourceId), id);
  const Units held = former ? UnitsOf(former) : Units();
  if (!held.IsGiven() || FindRow(source, id)) return {row};
  const std::vector<Group> heirs = PartsOf({former, sourceId, id, held}, true, held, source);
  // One that has passed them on again is among them.
  const auto heir = std::ranges::find_if(heirs, [&](const Group& part) { return part.units.Meets(held); });
  if (heir == heirs.end()) return {row};
  // Of two at one terminal this one goes with its feature.
  for (const Row& other : RowsNaming(subnetworks, kSourceId, kFeatureId, sourceId, heir->id)) {
    if (NumberOf(other, kTerminalId) == NumberOf(row, kTerminalId)) return {row};
  }
  PutInto(row, kFeatureId, GuidText(heir->id));
  row->Store();
  return {row};
}

void KeepUnits(const Tables& tables, const RowChange& change) {
  const TableInfoPtr info = change.table->Info();
  const int first = info->fields.Find(kFirstUnit), last = info->fields.Find(kLastUnit);
  if (first < 0 || last < 0 || !tables.control->Find(ClassRole::Associations)) return;
  const bool changes = Changes(change, first) || Changes(change, last);
  if (!changes && !IsShownAgain(change)) return;
  const auto unitsIn = [&](const Cell* row) {
    const auto numberAt = [&](int field) { return row[field].IsNull() ? -1 : static_cast<int32_t>(row[field].i); };
    return Units{numberAt(first), numberAt(last)};
  };
  const Units units = unitsIn(change.after);
  if (!change.isForeign && units.first >= 0 && units.last >= 0 && !units.IsGiven()) {
    Reject(E_INVALIDARG, Format("The units %d to %d are no range.", units.first, units.last));
  }
  if (!change.before || !units.IsGiven()) return;
  const Units former = unitsIn(change.before);
  const bool grows = !change.isForeign && former.IsGiven() && former != units && units.Contains(former);
  const Guid id = GuidOf(change.after[info->globalId].View()).value_or(kNullGuid);
  const int32_t sourceId = tables.control->FindClass(change.table->Id())->sourceId;
  const bool mayLose = change.isForeign || IsShownAgain(change);
  for (const EndColumns& side : kEnds) {
    for (const Row& row : RowsNaming(tables.Open(ClassRole::Associations), side.source, side.feature, sourceId, id)) {
      if (grows) KeepPairs(tables, row, side, former, units);
      const Units bound = UnitsOf(AssociationIn(row).*side.end);
      if (bound.IsGiven() && !units.Contains(bound)) FollowUnits(tables, tables, row->Id(), mayLose);
    }
  }
}

}  // namespace kelvo::network
