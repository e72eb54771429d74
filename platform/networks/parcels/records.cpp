/*
 * Books features to the records that created or retired them, and retires, revives or deletes
 * parcels together with their lines and points. The state of a feature lies in its retiring
 * record: writing one retires it, and the null GUID makes it current again. UpdateParcelHistory
 * and DeleteParcels change the parcels first and turn to the lines afterwards, since which lines
 * are still needed depends on the parcels that remain. On the way back, Revive does this work for
 * the parcels of one class and one former record at a time.
 */
#include <set>

#include "networks/parcel_operations.h"
#include "networks/parcels/boundaries.h"
#include "networks/parcels/new_parcels.h"

namespace kelvo::parcels {
namespace {

constexpr std::initializer_list<ClassRole> kRecordedRoles = {ClassRole::ParcelPolygons, ClassRole::ParcelLines,
                                                             ClassRole::Connections, ClassRole::ParcelPoints};

// Stores at once, so that the searches that follow in the same edit find the new state.
void PutRecord(const Feature& feature, std::string_view column, const Guid& record) {
  feature.PutGuid(column, record);
  feature.Store();
}

// Parcels of one class that one record has retired, with the lines and points that it took along. Where a piece of such
// a line has stayed, only the others come back.
void Revive(const Ledger& ledger, const FabricClass& polygons, const Features& parcels, const Guid& record) {
  // Taken before any line comes back, so that a revived line cannot pass for one that has stayed.
  const LineSet present = LinesAround(ledger, polygons, parcels);
  Features lines, models, others;
  for (const Feature& line : LinesOf(ledger, parcels, IsAny)) {
    const bool isOfRecord = line.GuidIn(kRetiredByRecord) == record;
    if (isOfRecord && present.Touches(line)) {
      models.push_back(line);
      continue;
    }
    if (isOfRecord) PutRecord(line, kRetiredByRecord, kNullGuid);
    // One that another record has retired still knows the measurements.
    (IsCurrent(line) ? lines : others).push_back(line);
  }
  // The latest first.
  Append(Features(others.rbegin(), others.rend()), &models);
  // A neighbour may have made points there meanwhile.
  Corners taken(ledger);
  // Current points claim their corners first. A retired point then returns only to a free corner
  // and claims it too, so of two that the record retired at one place just one comes back.
  for (const Feature& point : PointsAt(ledger, EndsOf(lines), IsCurrent)) taken.Add(point.shape.VertexAt(0));
  for (const Feature& point : PointsAt(ledger, EndsOf(lines), IsRetired)) {
    if (point.GuidIn(kRetiredByRecord) != record || taken.Has(point.shape.VertexAt(0))) continue;
    PutRecord(point, kRetiredByRecord, kNullGuid);
    taken.Add(point.shape.VertexAt(0));
  }
  EnsureLines(ledger, polygons, parcels, models, kNullGuid);

  std::vector<Gain> gains;
  // Nothing changes hands here, so each parcel stands as its own giver and is checked for others
  // on its land.
  for (const Feature& parcel : parcels) gains.push_back({&parcel, &parcel});
  RefuseLandOfOthers(ledger, gains);
}

// Lines and points that are named beside their parcel go and come along with it, as far as no neighbour needs them or
// has put others in their place.
void LeaveToParcels(const Ledger& ledger, Features* features) {
  Features parcels;
  std::set<Guid> records;
  for (const Feature& feature : *features) {
    if (feature.of->role != ClassRole::ParcelPolygons) continue;
    parcels.push_back(feature);
    records.insert(feature.GuidIn(kRetiredByRecord));
  }
  Features along = LinesOf(ledger, parcels, IsAny);
  Append(PointsAt(ledger, EndsOf(along), IsAny), &along);
  std::set<std::pair<const FabricClass*, int64_t>> ids;
  for (const Feature& one : along) ids.emplace(one.of, one.row->Id());
  // Both must hold: beside parcels retired by one record, a line that another record retired stays
  // in the list and is changed by itself.
  std::erase_if(*features, [&](const Feature& one) {
    return ids.contains({one.of, one.row->Id()}) && records.contains(one.GuidIn(kRetiredByRecord));
  });
}

}  // namespace

void AssignFeaturesToRecord(const Ledger& ledger, const Parcels& named, const Guid& record, bool retired) {
  ledger.CheckRecord(record, true);
  for (const Feature& feature : ledger.Find(named, kRecordedRoles)) {
    PutRecord(feature, retired ? kRetiredByRecord : kCreatedByRecord, record);
  }
}

void ReassignFeaturesToRecord(const Ledger& ledger, const Guid& source, const Guid& target, bool deleteSource) {
  ledger.CheckRecord(target, true);
  if (source == target) FailRequest(E_INVALIDARG, "The source and the target are one record.");
  // One feature that names the source is proof enough of it. The record itself is checked only
  // when none does.
  bool isKnown = false;
  for (const FabricClass* of : ledger.Classes(kRecordedRoles)) {
    for (const std::string_view column : {kCreatedByRecord, kRetiredByRecord}) {
      for (const Feature& feature : ledger.Search(*of, {.keyField = String(column), .keys = {GuidText(source)}})) {
        PutRecord(feature, column, target);
        isKnown = true;
      }
    }
  }
  // One that somebody has deleted may still be named.
  if (!isKnown) ledger.CheckRecord(source, true);
  if (!deleteSource) return;
  for (const Feature& record : ledger.FindPresent(ledger.Class(ClassRole::Records), {&source, 1})) record.row->Delete();
}

void UpdateParcelHistory(const Ledger& ledger, const Parcels& named, bool historic, const Guid& record) {
  ledger.CheckRecord(record, historic);
  Features features = ledger.Find(named, kRecordedRoles);
  std::erase_if(features, [&](const Feature& feature) { return IsRetired(feature) == historic; });
  LeaveToParcels(ledger, &features);
  std::map<std::pair<const FabricClass*, Guid>, Features> parcelsByRecord;
  for (const Feature& feature : features) {
    // The former record is read before PutRecord overwrites it. Seeds change their state too, but
    // no lines are retired or revived for them.
    if (feature.of->role == ClassRole::ParcelPolygons && !feature.IsSet(kIsSeed))
      parcelsByRecord[{feature.of, feature.GuidIn(kRetiredByRecord)}].push_back(feature);
    PutRecord(feature, kRetiredByRecord, historic ? record : kNullGuid);
  }
  // Runs when all parcels have changed, so that the side between two neighbours retired together
  // is needed by neither.
  for (const auto& [key, parcels] : parcelsByRecord) {
    const auto& [polygons, former] = key;
    if (historic) {
      RetireSurplus(ledger, FindSurplus(ledger, LinesOf(ledger, parcels), parcels), record);
    } else {
      Revive(ledger, *polygons, parcels, former);
    }
  }
}

void DeleteParcels(const Ledger& ledger, const Parcels& named) {
  const Features parcels = ledger.Find(named, {ClassRole::ParcelPolygons});
  // The rows go first, so that the deleted parcels no longer count as needing their lines. Their
  // shapes are still at hand in memory.
  for (const Feature& parcel : parcels) parcel.row->Delete();
  RetireSurplus(ledger, FindSurplus(ledger, LinesOf(ledger, parcels, IsAny), parcels, IsAny), kNullGuid, IsAny);
}

}  // namespace kelvo::parcels
