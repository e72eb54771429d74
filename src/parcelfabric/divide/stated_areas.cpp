/*
 * Works out which stated area each new parcel of a divide gets, and writes it with its unit and
 * the calculated area. The shares are computed for the whole list first, in the order of the
 * parcels, and only then are the rows changed and stored one by one. The size of a part is in
 * square metres but a stated area is in the unit of its own code, so values are converted between
 * the two.
 */
#include "parcelfabric/divide/stated_areas.h"

#include <algorithm>
#include <cmath>

#include "geometry/measure.h"
#include "networks/parcels.h"
#include "networks/windows.h"
#include "parcelfabric/divide/rows.h"

namespace orvane::parcelfabric {
namespace {

using namespace parcelColumns;

struct StatedAreaValue {
  double area = 0;
  int32_t unit = 0;
};
using Share = std::optional<StatedAreaValue>;

std::optional<double> SquareMetresOf(int32_t unitCode) {
  Unit unit;
  return FindAreaUnit(unitCode, &unit) == S_OK ? std::optional(unit.factor) : std::nullopt;
}

Share GetStatedArea(IRow* parcel) {
  const Variant area = ValueIn(parcel, kStatedArea), unit = ValueIn(parcel, kStatedAreaUnit);
  // A number without its unit cannot be shared out, so both must be there.
  if (!area.IsDouble() || !unit.IsInteger()) return std::nullopt;
  return StatedAreaValue{area.Number(), static_cast<int32_t>(unit.Integer())};
}

// In square metres, as the parts were cut: on the map, and in degrees on the globe.
double AreaAsDivided(const Shape& polygon) {
  if (!polygon.reference || polygon.reference->Kind() == ReferenceKind::Geographic) return AreaInSquareMetres(polygon);
  return Area(polygon) * SquareOf(polygon.reference->LinearUnit()).factor;
}

// The one that is least like a part. The stated rest would be no guide: stated and measured areas may differ by more.
size_t FindRemainder(std::span<const ComPtr<IRow>> parcels, double partArea) {
  std::vector<double> differences;
  for (const ComPtr<IRow>& parcel : parcels) differences.push_back(std::abs(AreaAsDivided(ShapeIn(parcel)) - partArea));
  // Of parcels equally far from the part, the first is taken. With a part of 500 and parcels of
  // 500, 500 and 200 the differences are 0, 0 and 300, so index 2 is the remainder.
  return std::ranges::max_element(differences) - differences.begin();
}

std::vector<Share> SharesOf(const Share& whole, std::span<const ComPtr<IRow>> parcels, const DivideValues& values,
                            int32_t partAreaUnit) {
  std::vector<Share> shares(parcels.size());
  if (!whole || shares.empty() || values.count < 1 || values.method == DivideMethod::EqualWidth) return shares;
  // Stays in the parent's own unit: 1000 with a count of 4 gives 250 for each parcel.
  if (values.method == DivideMethod::ProportionalArea) {
    std::ranges::fill(shares, StatedAreaValue{whole->area / values.count, whole->unit});
    return shares;
  }
  const std::optional<double> partUnit = SquareMetresOf(partAreaUnit);
  if (!partUnit || whole->area == 0) return shares;
  std::ranges::fill(shares, StatedAreaValue{values.size / *partUnit, partAreaUnit});
  if (values.distributeRemainder) return shares;
  const double inParts = static_cast<double>(shares.size() - 1) * values.size;
  // With three parcels, a size of 5000 and a parent of 1.2 hectares, two parts take 10000 square
  // metres, which is 1 hectare, and 0.2 hectares remain. A rest below zero becomes no share at
  // all.
  const double rest = whole->area - inParts / SquareMetresOf(whole->unit).value_or(1);
  shares[FindRemainder(parcels, values.size)] = rest < 0 ? Share() : StatedAreaValue{rest, whole->unit};
  return shares;
}

}  // namespace

HRESULT UpdateArea(IRow* parent, std::span<const ComPtr<IRow>> newParcels, const DivideValues& values,
                   int32_t partAreaUnit) {
  if (std::ranges::count(newParcels, nullptr, &ComPtr<IRow>::Get) > 0)
    return Refuse(E_UNEXPECTED, "One of the new parcels is missing.");
  RequireFields(TableOf(parent), {kStatedArea, kStatedAreaUnit, kCalculatedArea});
  const std::vector<Share> shares = SharesOf(GetStatedArea(parent), newParcels, values, partAreaUnit);
  for (size_t i = 0; i < shares.size(); ++i) {
    IRow* const parcel = newParcels[i];
    const Share& share = shares[i];
    PutInto(parcel, kStatedArea, share ? Variant(share->area) : Variant::Null());
    PutInto(parcel, kStatedAreaUnit, share ? Variant(share->unit) : Variant::Null());
    // The calculated area is given in the unit of the share beside it, so that the two can be
    // compared; without a share it is in square metres.
    const double unit = share ? SquareMetresOf(share->unit).value_or(1) : 1;
    PutInto(parcel, kCalculatedArea, AreaInSquareMetres(ShapeIn(parcel)) / unit);
    RETURN_IF_FAILED(parcel->Store());
  }
  return S_OK;
}

}  // namespace orvane::parcelfabric
