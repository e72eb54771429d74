#pragma once

#include <memory>
#include <optional>

#include "geodatabase/row_mapper.h"

// The shapes of a RowMapper. Failures are E_INVALID_GEOMETRY with a text.
namespace kelvo {

class Projector;

// The shape field of a class. Another program may have left it to each shape whether it has heights or measures.
struct ShapeColumn : Field {
  static ShapeColumn Of(ITable* table);

  // The way from the class's reference to degrees; null when it is made of them, repeats like a map of the world, or
  // knows none.
  const Projector* ToDegrees() const;

  bool optionalZ = false, optionalM = false;
  ComPtr<ITable> table;

 private:
  mutable std::optional<std::shared_ptr<const Projector>> m_toDegrees;
};

// `stored` is the row whose shape is replaced, or null.
void CheckClientShape(const Shape& shape, const ShapeColumn& column, const RowMapping& how, IRow* stored);
// Gives it the class's dimensions and, where it has none, the mapping's reference; polygons are made valid. What lies
// beyond the end of the world goes where it belongs.
void FitClientShape(const ShapeColumn& column, const RowMapping& how, IRow* stored, Shape* shape);

}  // namespace kelvo
