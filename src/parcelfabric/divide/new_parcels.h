#pragma once

#include <span>
#include <vector>

#include "geodatabase/table.h"
#include "module/platform.h"

// Parcels that a record creates and retires. These write in the caller's edit, and may throw.
namespace orvane::parcelfabric {

// A parcel for each polygon, in their order. Of the parent, which may be null, they take only the floor.
HRESULT AddParcelsFromGeometries(IFeatureClass* parcelClass, std::span<const Shape> polygons, const Guid& record,
                                 IRow* parent, std::vector<ComPtr<IRow>>* newParcels);

// E_INVALIDARG for the null record.
HRESULT RetireParcelFeature(IRow* parcel, const Guid& record);
// The same, and the record creates a copy without areas, misclose and blobs.
HRESULT RetireAndCopyParcelFeature(IRow* parcel, const Guid& record, IRow** copy);

}  // namespace orvane::parcelfabric
