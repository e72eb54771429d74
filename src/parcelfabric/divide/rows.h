#pragma once

#include "geodatabase/table.h"
#include "module/platform.h"

// What the editing steps of a divide share. These throw HResultError.
namespace orvane::parcelfabric {

// Writes a line to the event log, and throws.
[[noreturn]] void FailedRead(std::string_view context, const Guid& iid, HRESULT failure);
// For the result of reading from an object of that interface.
template <class Interface>
void CheckRead(HRESULT result) {
  if (Failed(result)) FailedRead("COMReadImpl", IidOf<Interface>(), result);
}

std::vector<ComPtr<IRow>> ReadRows(ITable* table, QueryFilter filter);
ComPtr<ITable> TableOf(IRow* row);
ComPtr<ISpatialReference> ReferenceOf(IDataset* dataset);
// E_UNEXPECTED for a class that lacks one of them.
void RequireFields(ITable* table, std::initializer_list<std::string_view> fields);

// In that reference; E_INVALIDARG where it has no place there.
Shape Projected(Shape shape, ISpatialReference* reference);

// Not yet stored: of the default subtype, with the shape as the class keeps it. Where the class has the fields, it is
// created by the record and lies on the floor of `parent`, which may be null.
ComPtr<IRow> NewFeature(ITable* table, const Shape& shape, const Guid& record, IRow* parent);

}  // namespace orvane::parcelfabric
