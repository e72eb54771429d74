/*
 * Writes the parcel rows that a record creates or retires: new parcels from polygons, a retired
 * parcel, or a retired one with its copy. Retiring deletes nothing; it stores the record's id in
 * the parcel. The needed fields are checked before the first row is stored.
 */
#include "parcelfabric/divide/new_parcels.h"

#include <algorithm>

#include "base/text.h"
#include "networks/parcels.h"
#include "networks/windows.h"
#include "parcelfabric/divide/rows.h"

namespace orvane::parcelfabric {
namespace {

using namespace parcelColumns;

// These are also the fields that RetireAndCopyParcelFeature requires of the table, so a name added
// here becomes mandatory there.
constexpr std::string_view kNotCopied[] = {kCreatedByRecord, kRetiredByRecord, kStatedArea,      kStatedAreaUnit,
                                           kCalculatedArea,  kMiscloseRatio,   kMiscloseDistance};
constexpr FieldType kTypesNotCopied[] = {FieldType::OID, FieldType::Geometry, FieldType::Blob, FieldType::Raster,
                                         FieldType::GlobalID};

bool IsCopied(const Field& field) {
  return std::ranges::count(kTypesNotCopied, field.type) == 0 &&
         std::ranges::none_of(kNotCopied, [&](std::string_view name) { return EqualNoCase(name, field.name); });
}

HRESULT RequireRecord(const Guid& record) {
  return record == kNullGuid ? Refuse(E_INVALIDARG, "A record is needed.") : S_OK;
}

}  // namespace

HRESULT AddParcelsFromGeometries(IFeatureClass* parcelClass, std::span<const Shape> polygons, const Guid& record,
                                 IRow* parent, std::vector<ComPtr<IRow>>* newParcels) {
  RequireFields(parcelClass, {kCreatedByRecord, kIsSeed});
  // Handed over only when every parcel is stored: after a failure the caller's list is as it was.
  std::vector<ComPtr<IRow>> parcels;
  for (const Shape& polygon : polygons) {
    IRow* const parcel = parcels.emplace_back(NewFeature(parcelClass, polygon, record, parent));
    PutInto(parcel, kIsSeed, 0);
    RETURN_IF_FAILED(parcel->Store());
  }
  *newParcels = std::move(parcels);
  return S_OK;
}

HRESULT RetireParcelFeature(IRow* parcel, const Guid& record) {
  RETURN_IF_FAILED(RequireRecord(record));
  RequireFields(TableOf(parcel), {kRetiredByRecord});
  PutInto(parcel, kRetiredByRecord, GuidText(record));
  return parcel->Store();
}

HRESULT RetireAndCopyParcelFeature(IRow* parcel, const Guid& record, IRow** copy) {
  RETURN_IF_FAILED(RequireRecord(record));
  const ComPtr<ITable> table = TableOf(parcel);
  for (const std::string_view field : kNotCopied) RequireFields(table, {field});
  const ComPtr<IRow> row = NewFeature(table, ShapeIn(parcel), record, parcel);
  for (const Field& field : parcel->GetFields()) {
    if (!IsCopied(field)) continue;
    const HRESULT put = row->PutValue(row->GetFields().Find(field.name), ValueIn(parcel, field.name));
    // A read-only field is passed over, and the error text is cleared so that no message of a
    // tolerated refusal stays behind.
    if (put != E_FIELD_READ_ONLY) RETURN_IF_FAILED(put);
    ClearErrorInfo();
  }
  RETURN_IF_FAILED(row->Store());
  // Comes last, so that a copy that cannot be stored leaves the parcel unretired.
  RETURN_IF_FAILED(RetireParcelFeature(parcel, record));
  return row.CopyTo(copy);
}

}  // namespace orvane::parcelfabric
