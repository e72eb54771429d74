/*
 * Adds lines around parcels and fills in calculated areas where these are missing, and reports
 * whether it added anything, judged by row counts and stored areas.
 */
#include "networks/parcels/measures.h"
#include "networks/parcels/operations.h"

namespace kelvo::parcels {
namespace {

int64_t CountRows(const Ledger& ledger, std::initializer_list<ClassRole> roles) {
  int64_t sum = 0;
  for (const FabricClass* of : ledger.Classes(roles)) {
    int64_t count = 0;
    ThrowIfFailed(of->table->Count(nullptr, &count));
    sum += count;
  }
  return sum;
}

}  // namespace

bool CompleteParcels(const Ledger& ledger) {
  // What EnsureLines and its points add shows only in this sum: 10 rows before and 14 after give
  // true, even if no area was stored.
  const auto countParts = [&] { return CountRows(ledger, {ClassRole::ParcelLines, ClassRole::ParcelPoints}); };
  const int64_t before = countParts();
  bool hasMeasured = false;
  for (const FabricClass* polygons : ledger.Classes({ClassRole::ParcelPolygons})) {
    Features parcels = ledger.Search(*polygons, {}, IsParcel);
    std::erase_if(parcels, [](const Feature& parcel) { return parcel.shape.IsEmpty(); });
    if (parcels.empty()) continue;
    EnsureLines(ledger, *polygons, parcels, {}, kNullGuid);
    for (const Feature& parcel : parcels) {
      if (parcel.Number(kCalculatedArea)) continue;
      PutCalculatedArea(parcel);
      // PutCalculatedArea may leave the column empty; such a parcel is neither stored nor
      // reported.
      if (!parcel.Number(kCalculatedArea)) continue;
      parcel.Store();
      hasMeasured = true;
    }
  }
  return hasMeasured || countParts() != before;
}

}  // namespace kelvo::parcels
