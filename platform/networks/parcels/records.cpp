#include "networks/parcels/boundaries.h"
#include "networks/parcels/operations.h"

namespace kelvo::parcels {
namespace {

constexpr std::initializer_list<ClassRole> kRecordedRoles = {ClassRole::ParcelPolygons, ClassRole::ParcelLines,
                                                             ClassRole::Connections, ClassRole::ParcelPoints};

void PutRecord(const Feature& feature, std::string_view column, const Guid& record) {
  feature.PutGuid(column, record);
  feature.Store();
}

// Parcels that one record has retired, with the lines and points that it took along.
void Revive(const Ledger& ledger, const Features& parcels, const Guid& record) {
  const auto revive = [&](const Features& features) {
    for (const Feature& feature : features) {
      if (feature.GuidIn(kRetiredByRecord) == record) PutRecord(feature, kRetiredByRecord, kNullGuid);
    }
  };
  Features lines = LinesOf(ledger, parcels, IsAny);
  revive(lines);
  std::erase_if(lines, IsRetired);
  revive(PointsAt(ledger, EndsOf(lines), IsRetired));
}

}  // namespace

void AssignFeaturesToRecord(const Ledger& ledger, const Parcels& named, const Guid& record, bool retired) {
  ledger.CheckRecord(record, true);
  for (const Feature& feature : ledger.Find(named, kRecordedRoles)) {
    PutRecord(feature, retired ? kRetiredByRecord : kCreatedByRecord, record);
  }
}

void ReassignFeaturesToRecord(const Ledger& ledger, const Guid& source, const Guid& target, bool deleteSource) {
  ledger.CheckRecord(source, true);
  ledger.CheckRecord(target, true);
  if (source == target) Fail(E_INVALIDARG, "The source and the target are one record.");
  for (const FabricClass* of : ledger.Classes(kRecordedRoles)) {
    for (const std::string_view column : {kCreatedByRecord, kRetiredByRecord}) {
      for (const Feature& feature : ledger.Search(*of, {.keyField = String(column), .keys = {GuidText(source)}})) {
        PutRecord(feature, column, target);
      }
    }
  }
  if (deleteSource) ThrowIfFailed(ledger.Find(ledger.Class(ClassRole::Records), {&source, 1}).front().row->Delete());
}

void UpdateParcelHistory(const Ledger& ledger, const Parcels& named, bool historic, const Guid& record) {
  ledger.CheckRecord(record, historic);
  std::map<Guid, Features> parcelsByRecord;
  for (const Feature& feature : ledger.Find(named, kRecordedRoles)) {
    if (feature.of->role == ClassRole::ParcelPolygons)
      parcelsByRecord[feature.GuidIn(kRetiredByRecord)].push_back(feature);
    PutRecord(feature, kRetiredByRecord, historic ? record : kNullGuid);
  }
  for (const auto& [former, parcels] : parcelsByRecord) {
    if (historic && former == kNullGuid) RetireUnused(ledger, LinesOf(ledger, parcels), record);
    if (!historic && former != kNullGuid) Revive(ledger, parcels, former);
  }
}

void DeleteParcels(const Ledger& ledger, const Parcels& named) {
  const Features parcels = ledger.Find(named, {ClassRole::ParcelPolygons});
  for (const Feature& parcel : parcels) ThrowIfFailed(parcel.row->Delete());
  const Features lines = UnusedLines(ledger, LinesOf(ledger, parcels, IsAny), IsAny);
  for (const Feature& line : lines) ThrowIfFailed(line.row->Delete());
  for (const Feature& point : UnusedPoints(ledger, lines, IsAny)) ThrowIfFailed(point.row->Delete());
}

}  // namespace kelvo::parcels
