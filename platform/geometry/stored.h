#pragma once

#include <string_view>

#include "geometry/shape.h"

// The bytes of a geometry column: GeoPackage binary. Malformed ones are E_INVALID_GEOMETRY. The forms that begin with
// Try tell of them by their result: other programs leave such rows, and most work passes over them.
namespace kelvo {

// Reads into the memory that the shape has, so that a loop over rows allocates nothing. Malformed bytes leave it empty.
void ReadStored(std::string_view bytes, ISpatialReference* reference, Shape* shape);
[[nodiscard]] bool TryReadStored(std::string_view bytes, ISpatialReference* reference, Shape* shape);

// `multi` suits the columns MULTIPOINT, MULTILINESTRING, MULTIPOLYGON, MULTICURVE and MULTISURFACE. `single` writes a
// lone point, line or polygon without the collection around it, as the other columns need it; several stay several.
enum class StoredForm { multi, single };

// An envelope is stored as polygon. E_INVALID_GEOMETRY for coordinates that are not finite and for parts that could
// not be read back.
void WriteStored(const Shape& shape, int32_t srsId, String* bytes, StoredForm form = StoredForm::multi);
// Gives what is wrong with the shape, or null.
[[nodiscard]] const char* TryWriteStored(const Shape& shape, int32_t srsId, String* bytes,
                                         StoredForm form = StoredForm::multi);
// For a copy of a shape that was read: the short parts of other programs come along.
void RewriteStored(const Shape& shape, int32_t srsId, String* bytes, StoredForm form = StoredForm::multi);

// From the header where it has one, without a reference; an empty shape gives an empty box.
Envelope StoredEnvelope(std::string_view bytes);
std::optional<Envelope> TryStoredEnvelope(std::string_view bytes);

struct StoredHeader {
  int32_t srsId = 0;
  const char* typeName = nullptr;  // as GeoPackage spells it: "MULTIPOLYGON"
  bool needsExtension = false;     // a type beyond the seven of plain GeoPackage
  bool hasZ = false, hasM = false;
};
StoredHeader ReadStoredHeader(std::string_view bytes);
std::optional<StoredHeader> TryReadStoredHeader(std::string_view bytes);

}  // namespace kelvo
