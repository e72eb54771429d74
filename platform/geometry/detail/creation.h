#pragma once

#include "geometry/shape.h"

// What the class table creates.
namespace kelvo::geo {

// Stands for all types in XML, where an element says its own.
inline constexpr Guid kAnyGeometryClassId = "B8E3F419-72C6-4A0D-8E95-6F2D1C47A0B3"_guid;

HRESULT CreateEmptyGeometry(GeometryType type, const Guid& iid, void** object);
// An unknown reference that can be loaded once.
HRESULT CreateReferenceInstance(const Guid& iid, void** object);

}  // namespace kelvo::geo
