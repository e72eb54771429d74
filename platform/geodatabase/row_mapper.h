#pragma once

#include <memory>

#include "com/unknown.h"
#include "geometry/reference.h"
#include "geometry/shape.h"
#include "sql/date_ways.h"

// From the attributes that clients send to the rows of a class.
namespace kelvo {

class IRow;
class ITable;
struct EditError;
struct IGeometry;
struct IPropertySet;

// Why a value that has no place in the field is refused. Names the value if it has a text.
String MisfitText(const Field& field, const Variant& value);

struct RowMapping {
  // What clients see, and may write where it is editable (for an insert also the global id). None: the class's own.
  Fields published;
  GeometryType geometryType = GeometryType::Any;  // counts for a class that takes any kind of shape
  ComPtr<ISpatialReference> reference;            // of shapes that come without one; null for the class's
  double defaultZ = 0;                            // NaN: shapes for a class with z must bring their own
  // Of the class's fields, for what is written.
  std::vector<DateWay> dates;
  bool insert = false, skipShape = false;
  bool trueCurves = true;  // false: shapes with curves may neither come in nor be replaced
  bool allowNoM = true;    // whether an update of a class with m may bring a shape without
};

// Attributes and shapes of clients to rows. One for a call: it finds the fields once and serves all rows.
// After a failure of `Check` or `Write`, `error` holds code and text for the row's result.
class RowMapper {
 public:
  RowMapper();
  ~RowMapper();

  HRESULT Init(ITable* table, const RowMapping& how);

  // Types of values, kind and soundness of the shape; what else the class asks of a row is refused when it is stored.
  // `stored` is the row that an update changes, else null.
  HRESULT Check(IPropertySet* attributes, IGeometry* shape, IRow* stored, EditError* error);
  // Absent or VT_EMPTY leaves a column alone, VT_NULL clears it; unknown, unpublished and read-only names are passed
  // over. An insert starts from the defaults of its subtype, so one row object serves all. After a failure the row
  // must not be stored.
  HRESULT Write(IPropertySet* attributes, IGeometry* shape, IRow* row, EditError* error);

 private:
  class Mapping;
  std::unique_ptr<Mapping> m_mapping;
};

}  // namespace kelvo
