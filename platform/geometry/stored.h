#pragma once

#include <string_view>

#include "geometry/shape.h"

// The bytes of a geometry column: GeoPackage binary. Malformed ones are E_INVALID_GEOMETRY everywhere.
namespace kelvo {

// Reads into the memory that the shape has, so that a loop over rows allocates nothing.
HRESULT ReadStored(std::string_view bytes, ISpatialReference* reference, Shape* shape);

// `multi` suits the columns MULTIPOINT, MULTILINESTRING, MULTIPOLYGON, MULTICURVE and MULTISURFACE. `single` writes a
// lone point, line or polygon without the collection around it, as the other columns need it; several stay several.
enum class StoredForm { multi, single };

// An envelope is stored as polygon. E_INVALID_GEOMETRY for coordinates that are not finite and for parts that could
// not be read back.
HRESULT WriteStored(const Shape& shape, int32_t srsId, String* bytes, StoredForm form = StoredForm::multi);

// From the header where it has one. The reference stays as it is; an empty shape gives an empty box.
HRESULT StoredEnvelope(std::string_view bytes, Envelope* envelope);

struct StoredHeader {
  int32_t srsId = 0;
  const char* typeName = nullptr;  // as GeoPackage spells it: "MULTIPOLYGON"
  bool needsExtension = false;     // a type beyond the seven of plain GeoPackage
  bool hasZ = false, hasM = false;
};
HRESULT ReadStoredHeader(std::string_view bytes, StoredHeader* header);

}  // namespace kelvo
