/*
 * Brings parcels from one parcel type to another, with the lines that bound them. Parents can be
 * copied as seeds within new lines, parcels can be duplicated many times over, or their rows can
 * be moved with their global ids. Drafts carry the new values and are stored only once shape and
 * columns are settled. In a change of type the polygons go first, because whether a line moves, is
 * copied or is retired depends on which parcels of the old type still need it.
 */
#include <algorithm>
#include <array>
#include <set>

#include "base/deadline.h"
#include "base/property_set.h"
#include "networks/parcel_operations.h"
#include "networks/parcels/boundaries.h"
#include "networks/parcels/new_parcels.h"
#include "networks/parcels/seeds.h"

namespace kelvo::parcels {
namespace {

// Of one parcel, and of all together, which are held in memory.
constexpr int32_t kMostCopies = 10'000, kMostCopiesInAll = 100'000;

constexpr std::string_view kRecords[] = {kCreatedByRecord, kRetiredByRecord};
constexpr std::string_view kStated[] = {kStatedArea, kStatedAreaUnit};
// Only ChangeParcelType copies these, where the new row keeps the very shape and seed state of the
// old one.
constexpr std::string_view kOfShape[] = {kIsSeed, kCalculatedArea, kMiscloseRatio, kMiscloseDistance};

// The request names the subtype, and tracking is the store's.
bool IsOfUser(const TableInfo& table, int field) {
  const String& name = table.fields[field].name;
  const auto isThis = [&](const String& tracked) { return EqualNoCase(tracked, name); };
  const Tracking& tracking = table.tracking;
  return field != table.objectId && field != table.globalId && field != table.shape && field != table.subtypeField &&
         !std::ranges::any_of(std::array{tracking.created, tracking.creator, tracking.edited, tracking.editor}, isThis);
}

// What the other class has no column for.
void RefuseLostValues(const Feature& feature, const FabricClass& target) {
  const TableInfoPtr info = feature.of->table->Info(), other = target.table->Info();
  for (int field = 0; field < info->fields.Count(); ++field) {
    const String& name = info->fields[field].name;
    // A missing column alone is no obstacle: the move is refused only if this feature has a value
    // in it.
    if (IsOfUser(*info, field) && other->fields.Find(name) < 0 && !feature[name].IsNothing()) {
      FailRequest(E_FAIL, "Moving %s would lose its value of '%s', which '%s' lacks.", feature.Name(), name,
                  other->name);
    }
  }
}

// With its records.
Feature CopyOf(const Feature& feature, const FabricClass& in, std::optional<int32_t> subtype = {}) {
  // Draft gets no record, so that both record columns come from the feature: a retired one stays
  // retired in its new class.
  const Feature copy = Draft(in, feature.shape, kNullGuid, {&feature, subtype});
  CopyColumns(feature, copy, kRecords);
  return copy;
}

// The copy takes the place and the global id of the feature.
void MoveInto(const Ledger& ledger, const Feature& feature, const Feature& copy) {
  // Both refusals come before the first change. The old row is deleted before the copy is stored,
  // so that no two rows hold the same global id at once.
  RefuseDependents(ledger, feature);
  RefuseLostValues(feature, *copy.of);
  copy.row->PutValue(copy.of->table->Info()->globalId, GuidText(feature.GlobalId()));
  feature.row->Delete();
  copy.Store();
}

// Equal coordinates are not enough: two lines in one place that differ in distance or in their
// retiring record are no twins, and both are kept.
bool AreTwins(const Feature& a, const Feature& b) {
  const auto agree = [&](std::string_view column) { return a[column] == b[column]; };
  return SameCoordinates(a.shape, b.shape) && agree(kFloorOrder) && std::ranges::all_of(kMeasurements, agree) &&
         std::ranges::all_of(kRecords, agree);
}

// Those that bound no parcel of their old type go with the parcels. Of the others, and where the target has lines
// already, it gets the pieces that it lacks.
void MoveLines(const Ledger& ledger, const Features& former, const Features& arrived, const FabricClass& polygons) {
  const FabricClass& target = *ledger.Partner(polygons);
  const Features lines = LinesOf(ledger, former);
  const LineSet present(ledger, ledger.Around(&target, BoxesOf(lines), IsCurrent));
  // Moves whole lines first, with their ids. If a parcel has four lines, shares one with a parcel
  // that stays, and the target has none there, three move here; the fourth still bounds its
  // neighbour, so the target gets a piece of it from EnsureLines below.
  for (const auto& [line, needed] : FindSurplus(ledger, lines, former)) {
    if (needed.empty() && !present.Touches(line)) MoveInto(ledger, line, CopyOf(line, target));
  }
  // Searched again, since the lines moved above no longer belong to the old type.
  const Features rest = LinesOf(ledger, former);
  EnsureLines(ledger, polygons, arrived, rest, kNullGuid);
  const std::vector<Surplus> surplus = FindSurplus(ledger, rest, former);
  // The whole surplus is tested before RetireSurplus touches a line. That comes after EnsureLines,
  // which takes these lines as models.
  for (const auto& [line, needed] : surplus) {
    RefuseDependents(ledger, line);
    RefuseLostValues(line, target);
  }
  RetireSurplus(ledger, surplus, kNullGuid);
}

// A line that was copied before is not brought a second time.
void MoveRetiredLines(const Ledger& ledger, const Features& former, const FabricClass& target) {
  const Features lines = LinesOf(ledger, former, IsRetired);
  const LineSet present(ledger, ledger.Around(&target, BoxesOf(lines), IsAny));
  std::set<IRow*> unused;
  // With no former parcels given, the retired ones still in the old type decide what is needed. A
  // line needed even in part counts as used. The set relies on the surplus having the same row
  // objects as the lines.
  for (const auto& [line, needed] : FindSurplus(ledger, lines, {}, IsRetired)) {
    if (needed.empty()) unused.insert(line.row);
  }
  for (const Feature& line : lines) {
    const bool hasTwin =
        std::ranges::any_of(present.Along(line.shape), [&](auto* other) { return AreTwins(line, *other); });
    // A line still used stays and is at most copied. An unused one leaves the old type either way:
    // deleted if the target has its twin, else moved with its id.
    if (!unused.contains(line.row)) {
      if (!hasTwin) CopyOf(line, target).Store();
    } else if (hasTwin) {
      RefuseDependents(ledger, line);
      line.row->Delete();
    } else {
      MoveInto(ledger, line, CopyOf(line, target));
    }
  }
}

void ChangeSubtype(const Feature& parcel, int32_t subtype) {
  const TableInfoPtr info = parcel.of->table->Info();
  // This draft is never stored. It serves to turn the subtype into the value for the subtype
  // column, the one column that changes here.
  const Feature model = Draft(*parcel.of, parcel.shape, kNullGuid, {.subtype = subtype});
  if (info->subtypes.empty()) return;
  const String& column = info->fields[info->subtypeField].name;
  parcel.Put(column, model[column]);
  parcel.Store();
}

// By the names of the target's fields. Entries for other classes of the fabric may be among them.
ComPtr<IPropertySet> MappedValues(const Ledger& ledger, const Feature& parcel, const FabricClass& target,
                                  std::span<const FieldMapEntry> entries) {
  ComPtr<IPropertySet> values;
  ThrowIfFailed(CreatePropertySet(values.Out()));
  for (const FieldMapEntry& entry : entries) {
    const FabricClass &from = ledger.Named(entry.sourceLayer), &to = ledger.Named(entry.targetLayer);
    // Classes are compared by address, so both names must resolve to the ledger's own objects.
    if (&from == parcel.of && &to == &target)
      ThrowIfFailed(values->SetProperty(entry.targetField, parcel[entry.sourceField]));
  }
  return values;
}

}  // namespace

void CopyLinesToParcelType(const Ledger& ledger, const LineCopy& how) {
  ledger.CheckRecord(how.record, how.retireParents);
  const Features parents = ledger.FindParcels(how.parents);
  Features lines = LinesOf(ledger, parents);
  const FabricClass& polygons = ledger.ParcelsNamed(how.targetClass);
  const FabricClass* target = ledger.Partner(polygons);
  if (!target) FailRequest(E_INVALIDARG, "The parcel type '%s' has no lines.", how.targetClass);
  Features seeds;
  for (const Feature& parent : parents) {
    // The drafts keep the parent's full shape for now, as EnsureLines needs the boundary; they
    // shrink to seeds only afterwards.
    const Feature& seed = seeds.emplace_back(
        Draft(polygons, parent.shape, how.record, {how.polygonAttributes ? &parent : nullptr, how.subtype}));
    // Set even when no attributes are copied, because lines are matched by floor. Overrides follow
    // and may replace it.
    seed.Put(kFloorOrder, parent[kFloorOrder]);
    Override(seed, how.overrides);
    if (how.retireParents) Retire(parent, how.record);
  }
  EnsureLines(ledger, polygons, seeds, lines, how.record,
              how.lineAttributes ? Inheritance::Everything : Inheritance::Measurements);
  for (Feature& seed : seeds) {
    seed.Reshape(SeedIn(seed.shape));
    seed.Put(kIsSeed, 1);
    seed.Store();
  }
  if (!how.retireParents) return;
  // Seeds of the parents' own type have got no others.
  std::erase_if(lines, [&](const Feature& line) { return line.of == target; });
  // The parents are retired by now, so they no longer count as users; lines that other current
  // parcels need are kept.
  RetireSurplus(ledger, FindSurplus(ledger, lines, parents), how.record);
}

void DuplicateParcels(const Ledger& ledger, const Duplication& how) {
  if (how.count < 1 || how.count > kMostCopies)
    FailRequest(E_INVALIDARG, "The count must be from 1 to %d.", kMostCopies);
  ledger.CheckRecord(how.record, true);
  const Features parcels = ledger.Find(how.parcels, {ClassRole::ParcelPolygons});
  const FabricClass& target = ledger.ParcelsNamed(how.targetClass);
  // With 10,000 copies each, 10 parcels just pass and 11 are refused. The count was bounded above,
  // which keeps this product small.
  if (std::ssize(parcels) * how.count > kMostCopiesInAll)
    FailRequest(E_INVALIDARG, "At most %d copies are made at once.", kMostCopiesInAll);
  Features drafts;
  for (const Feature& parcel : parcels) {
    if (parcel.IsSet(kIsSeed)) FailRequest(E_INVALIDARG, "%s is a seed.", parcel.Name());
    const ComPtr<IPropertySet> values = MappedValues(ledger, parcel, target, how.fields);
    for (int64_t i = 0; i < how.count; ++i) {
      CheckDeadline();
      const Feature& copy = drafts.emplace_back(Draft(target, parcel.shape, how.record, {&parcel, how.subtype}));
      CopyColumns(parcel, copy, kStated);
      // The set is shared by the copies of one parcel, and each round overwrites this value: a
      // start of 5 and an increment of 10 give 5, 15, 25, and the next parcel begins at 5 again.
      // Override comes last, so mapped values win over copied ones.
      if (!how.updateField.empty()) ThrowIfFailed(values->SetProperty(how.updateField, how.start + i * how.increment));
      Override(copy, values);
    }
  }
  AddParcels(ledger, drafts, LinesOf(ledger, parcels), how.record);
}

void ChangeParcelType(const Ledger& ledger, const Parcels& named, std::string_view targetClass, int32_t subtype) {
  const FabricClass& target = ledger.ParcelsNamed(targetClass);
  Features current, retired, arrived;
  for (const Feature& parcel : ledger.Find(named, {ClassRole::ParcelPolygons})) {
    if (parcel.of == &target) {
      ChangeSubtype(parcel, subtype);
      continue;
    }
    const Feature copy = CopyOf(parcel, target, subtype);
    CopyColumns(parcel, copy, kStated);
    CopyColumns(parcel, copy, kOfShape);
    MoveInto(ledger, parcel, copy);
    // These tests read the feature after its old row was deleted, so they depend on the row object
    // keeping its values.
    if (IsRetired(parcel)) retired.push_back(parcel);
    if (!IsParcel(parcel)) continue;
    current.push_back(parcel);
    arrived.push_back(copy);
  }
  std::vector<Gain> gains;
  // Both lists grow in step, so equal places belong together. Pointers are taken only now, since
  // further push_back calls could move the elements.
  for (size_t i = 0; i < current.size(); ++i) gains.push_back({&arrived[i], &current[i]});
  RefuseOverlaps(ledger, gains);
  if (const FabricClass* lines = ledger.Partner(target)) {
    MoveLines(ledger, current, arrived, target);
    MoveRetiredLines(ledger, retired, *lines);
  }
}

}  // namespace kelvo::parcels
