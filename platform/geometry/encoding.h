#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "geometry/shape.h"

namespace kelvoPBuffer {
class KelvoTypes_Geometry;
class KelvoTypes_SpatialReference;
class KelvoTypes_Transform;
}  // namespace kelvoPBuffer

// Shapes and references as JSON, GeoJSON, PBF and compact bytes.
namespace kelvo {

class Projector;
class Variant;
struct IGeoTransformation;
class IJSONObject;

// coordinate = whole number * scale + translate, for x, y, z and m. With `view`, vertices in the cell of the one before
// are dropped.
struct Grid {
  double scale[4] = {1, 1, 1, 1};
  double translate[4] = {};
  bool view = false;
};

// From the members "mode", "extent", "originPosition" and "tolerance"; `reference` is that of the answer.
Grid ReadGrid(IJSONObject* parameters, ISpatialReference* reference);
// The resolution without translation: the grid of PBF coordinates that come without a transform.
Grid GridOf(ISpatialReference* reference);

enum class ShapeFormat { Json, GeoJson, Pbf, Compact };

struct ShapeOutput {
  ShapeFormat format = ShapeFormat::Json;
  // JSON has them where the shape has them too; PBF has exactly these. GeoJSON has no m.
  bool z = false, m = false;
  // Else arcs become chords, as they always do in GeoJSON.
  bool curves = false;
  // Below 0: the shortest text that reads back the same.
  int32_t decimals = -1;
  // Generalises; ignored with a grid that is not for viewing.
  double offset = 0;
  std::shared_ptr<const Projector> projector;
  std::optional<Grid> grid;
  // 1 the footprint, 4 the extent as polygon, 5 the bounding box; all others the faces.
  int32_t multipatchOption = 0;
  // That of the answer, needed where there is no projector: it says how fine chords are, and PBF without a grid.
  ComPtr<ISpatialReference> reference;
};

// Writes the shapes of one answer, without an allocation for each. Each call appends one JSON value, or the body of a
// KelvoTypes_Geometry, or a compact buffer. No bytes, or a shape without a place in the answer's reference, give
// `null` in JSON, else nothing. After a failure `out` is as before.
class ShapeEncoder {
 public:
  explicit ShapeEncoder(const ShapeOutput& output);
  ShapeEncoder(ShapeEncoder&&) noexcept;
  ShapeEncoder& operator=(ShapeEncoder&&) noexcept;
  ~ShapeEncoder();

  void Append(std::string_view stored, String* out);
  void Append(const Shape& shape, String* out);
  // With PBF tag and length in front.
  void AppendField(int32_t fieldNumber, std::string_view stored, String* out);
  // A point. A field number other than 0 puts PBF tag and length in front.
  void AppendCentroid(std::string_view stored, String* out, int32_t fieldNumber = 0);
  // {"bbox":[...]} in JSON, else a polygon.
  void AppendEnvelope(std::string_view stored, String* out, int32_t fieldNumber = 0);

 private:
  class Pipeline;
  std::unique_ptr<Pipeline> m_pipeline;
};

// None, Envelope and Any take every type. Anything wrong: E_INVALIDARG.
Shape ReadShape(IJSONObject* json, GeometryType expected);
// Of a geometry: its extent.
Envelope ReadEnvelope(IJSONObject* json);
// "x,y" and "xmin,ymin,xmax,ymax", else JSON.
Shape ParseShape(std::string_view text, GeometryType expected);
// An object, a number or a text. Absent or null: none; {}: the unknown reference; unreadable: E_INVALIDARG.
ComPtr<ISpatialReference> ReadReference(const Variant& json);

// Each appends one JSON value; a null object gives `null`.
// The whole shape with z, m and arcs, as ReadShape reads it back.
void AppendShape(const Shape& shape, bool withReference, String* out);
void AppendEnvelope(const Envelope& envelope, String* out);
void AppendReference(ISpatialReference* reference, bool tolerances, String* out);
void AppendCrs(ISpatialReference* reference, String* out);
void AppendTransformation(IGeoTransformation* transformation, String* out);
void AppendTransform(const Grid& grid, String* out);

void WriteReference(ISpatialReference* reference, kelvoPBuffer::KelvoTypes_SpatialReference* message);
// Null for a message that names none.
ComPtr<ISpatialReference> ReadReference(const kelvoPBuffer::KelvoTypes_SpatialReference& message);
void WriteGrid(const Grid& grid, kelvoPBuffer::KelvoTypes_Transform* message);
// What the message leaves out (z, m, or all) is as in `otherwise`, a GridOf.
Grid ReadGrid(const kelvoPBuffer::KelvoTypes_Transform& message, Grid otherwise);

// The reference is that of the shape, and says how closely curves are followed. Anything wrong: E_INVALIDARG.
Shape DecodePbf(const kelvoPBuffer::KelvoTypes_Geometry& message, const Grid& grid, bool hasZ, bool hasM,
                ISpatialReference* reference = nullptr);
Shape DecodeCompact(std::string_view bytes, ISpatialReference* reference = nullptr);

}  // namespace kelvo
