#pragma once

#include "geodatabase/row_mapper.h"

// The shapes of a RowMapper; `column` is the shape field of the class. Failures are E_INVALID_GEOMETRY with a text.
namespace kelvo {

// `stored` is the row whose shape is replaced, or null.
HRESULT CheckClientShape(const Shape& shape, const Field& column, const RowMapping& how, IRow* stored);
// Gives it the class's dimensions and, where it has none, the mapping's reference; polygons are made valid.
HRESULT FitClientShape(const Field& column, const RowMapping& how, Shape* shape);

}  // namespace kelvo
