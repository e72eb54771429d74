/*
 * Reads rows, tables and references for the steps of a divide, and makes the new features that
 * they fill. A read that fails goes through FailedRead, which logs it before it throws, while a
 * lacking field or a shape without a place is thrown directly. A new feature is handed back
 * unstored, so the caller still has to call Store on it.
 */
#include "parcelfabric/divide/rows.h"

#include "base/log.h"
#include "geodatabase/cursor.h"
#include "geometry/projection.h"
#include "networks/parcels.h"
#include "networks/windows.h"

namespace orvane::parcelfabric {
namespace {

using namespace parcelColumns;

constexpr int32_t kFailedCallEvent = 3;

bool Has(IRow* row, std::string_view field) { return row && row->GetFields().Find(field) >= 0; }

}  // namespace

void FailedRead(std::string_view context, const Guid& iid, HRESULT failure) {
  LogEvent(kFailedCallEvent, Format("Editing HRESULT encountered in %s.: Interface = %s HRESULT = %d", context,
                                    GuidText(iid), static_cast<int32_t>(failure)));
  throw HResultError(failure);
}

std::vector<ComPtr<IRow>> ReadRows(ITable* table, QueryFilter filter) {
  std::vector<ComPtr<IRow>> rows;
  // Guarded turns an exception from the cursor into a result, so that it can be logged before it
  // is thrown on.
  const HRESULT read = Guarded([&] {
    ForEachRow(table, std::move(filter), [&](IRow* row) { rows.emplace_back(row); });
    return S_OK;
  });
  if (Failed(read)) FailedRead("next NextAdaptor", IidOf<ICursor>(), read);
  return rows;
}

ComPtr<ITable> TableOf(IRow* row) {
  ComPtr<ITable> table;
  CheckRead<IRow>(row->GetTable(table.Out()));
  if (!table) throw HResultError(E_FAIL, "The row belongs to no table.");
  return table;
}

ComPtr<ISpatialReference> ReferenceOf(IDataset* dataset) {
  ComPtr<ISpatialReference> reference;
  CheckRead<IDataset>(dataset->GetSpatialReference(reference.Out()));
  return reference;
}

void RequireFields(ITable* table, std::initializer_list<std::string_view> fields) {
  const TableInfoPtr info = table->Info();
  for (const std::string_view field : fields) {
    if (info->fields.Find(field) < 0)
      throw HResultError(E_UNEXPECTED, Format("'%s' lacks the field '%s'.", info->name, field));
  }
}

Shape Projected(Shape shape, ISpatialReference* reference) {
  const HRESULT projected = Project(&shape, reference);
  // S_FALSE is a success code that ThrowIfFailed would let pass, so it is made a refusal first.
  ThrowIfFailed(projected == S_FALSE ? Refuse(E_INVALIDARG, "A shape has no place in the fabric.") : projected);
  return shape;
}

ComPtr<IRow> NewFeature(ITable* table, const Shape& shape, const Guid& record, IRow* parent) {
  const TableInfoPtr info = table->Info();
  Shape fitting = shape;
  // Works on a copy, since the shape has to carry Z and M just as the class's shape field does.
  fitting.SetDimensions(info->fields[info->shape].hasZ, info->fields[info->shape].hasM);
  ComPtr<IRow> row;
  ThrowIfFailed(table->CreateRow(row.Out()));
  ThrowIfFailed(row->PutShape(fitting));
  if (Has(row, kCreatedByRecord)) PutInto(row, kCreatedByRecord, GuidText(record));
  // Has is false for a null row, so a missing parent leaves the floor unset, as does a parent
  // whose floor holds no integer.
  if (Has(row, kFloorOrder) && Has(parent, kFloorOrder)) {
    if (const Variant floor = ValueIn(parent, kFloorOrder); floor.IsInteger()) PutInto(row, kFloorOrder, floor);
  }
  return row;
}

}  // namespace orvane::parcelfabric
