/*
 * Stores new parcels with their lines and measures, puts them in the place of old ones, adds what
 * a fabric lacks, and refuses land that is already taken. A new parcel is stored after its lines
 * are ensured, because its misclose is computed from them. The two overlap checks read and throw
 * but change no row.
 */
#include "networks/parcels/new_parcels.h"

#include "geometry/areas.h"
#include "networks/parcels/measures.h"

namespace kelvo::parcels {
namespace {

int64_t CountRows(const Ledger& ledger, std::initializer_list<ClassRole> roles) {
  int64_t sum = 0;
  for (const FabricClass* of : ledger.Classes(roles)) sum += of->table->Count();
  return sum;
}

}  // namespace

bool ShareFloor(const Feature& a, const Feature& b) { return a.of == b.of && FloorOf(a) == FloorOf(b); }

void AddParcels(const Ledger& ledger, const Features& drafts, const Features& models, const Guid& record) {
  for (const auto& [polygons, own] : ByClass(drafts)) {
    const LineSet lines = EnsureLines(ledger, *polygons, own, models, record);
    for (const Feature& parcel : own) {
      PutCalculatedArea(parcel);
      PutMisclose(parcel, lines);
      parcel.Store();
    }
  }
}

void ReplaceParcels(const Ledger& ledger, const Features& parents, const Features& drafts, const Guid& record) {
  // Read before the parents are retired. These lines are the models for the new ones, and at the
  // end they are searched for what has become surplus.
  const Features lines = LinesOf(ledger, parents);
  for (const Feature& parent : parents) Retire(parent, record);
  AddParcels(ledger, drafts, lines, record);
  RetireSurplus(ledger, FindSurplus(ledger, lines, parents), record);
}

bool CompleteParcels(const Ledger& ledger) {
  // Compared before and after, the count tells whether lines or points were added.
  const auto countParts = [&] { return CountRows(ledger, {ClassRole::ParcelLines, ClassRole::ParcelPoints}); };
  const int64_t before = countParts();
  bool hasMeasured = false;
  for (const FabricClass* polygons : ledger.Classes({ClassRole::ParcelPolygons})) {
    Features parcels = ledger.Search(*polygons, {}, IsParcel);
    std::erase_if(parcels, [](const Feature& parcel) { return parcel.shape.IsEmpty(); });
    if (parcels.empty()) continue;
    // Floors that have shared their lines until now go on doing so.
    const LineSet lines = LinesAround(ledger, *polygons, parcels);
    EnsurePoints(ledger, EndsOf(lines.Along(parcels)), kNullGuid);
    Features open = parcels;
    std::erase_if(open, [&](const Feature& parcel) { return lines.Close(parcel.shape); });
    EnsureLines(ledger, *polygons, open, {}, kNullGuid);
    for (const Feature& parcel : parcels) {
      if (parcel.Number(kCalculatedArea)) continue;
      PutCalculatedArea(parcel);
      // An area that cannot be computed stays null and is not stored; otherwise each later call
      // would report a change again.
      if (!parcel.Number(kCalculatedArea)) continue;
      parcel.Store();
      hasMeasured = true;
    }
  }
  return hasMeasured || countParts() != before;
}

void RefuseOverlaps(const Ledger& ledger, std::vector<Gain> gains) {
  // Land from the same class and floor was already taken there, so it brings no new overlap.
  std::erase_if(gains, [](const Gain& gain) { return ShareFloor(*gain.parcel, *gain.from); });
  RefuseLandOfOthers(ledger, gains);
}

void RefuseLandOfOthers(const Ledger& ledger, const std::vector<Gain>& gains) {
  if (gains.empty()) return;
  Boxes boxes;
  for (const Gain& gain : gains) boxes.push_back(gain.from->shape.Bounds());
  // The first gain's class stands for all, so the gains must go to parcels of one class.
  const Features others = ledger.Around(gains.front().parcel->of, boxes, IsParcel);
  BoxIndex index;
  // Added in the order of the others, so that the index gives positions in that list.
  for (const Feature& other : others) index.Add(other.shape.Bounds());
  for (const auto& [parcel, from] : gains) {
    for (const size_t i : index.Meeting(from->shape.Bounds(), 0)) {
      const Feature& other = others[i];
      // Boxes may meet where the shapes do not, so PiecesInside decides.
      if (other.Is(*parcel) || !ShareFloor(other, *parcel) || PiecesInside(from->shape, other.shape).empty()) continue;
      FailRequest(E_INVALIDARG, "The land of %s would overlap %s.", from->Name(), other.Name());
    }
  }
}

}  // namespace kelvo::parcels
