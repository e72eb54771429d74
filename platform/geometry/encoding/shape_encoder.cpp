/*
 * Turns stored or live shapes into JSON, GeoJSON, PBF or the compact form. The constructor of
 * Pipeline settles the output options once; Encode then reworks m_shape in place: project, reduce
 * to what is asked for, fit dimensions, replace arcs, thin, orient rings, snap to the grid, write.
 * Each step relies on the ones before it, since offsets and cells are in units of the output
 * reference and the writers expect finished cell numbers. As the calls share the same buffers, one
 * encoder must not be used by two threads at once.
 */
#include <algorithm>

#include "geometry/detail/arcs.h"
#include "geometry/detail/seam.h"
#include "geometry/detail/structure.h"
#include "geometry/detail/thinning.h"
#include "geometry/encoding/cells.h"
#include "geometry/encoding/writers.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"
#include "geometry/stored.h"

namespace kelvo {
namespace {

constexpr int32_t kFootprintOption = 1, kExtentOption = 4, kBoundingBoxOption = 5;

enum class Aspect { whole, centroid, envelope };

// Decimals needed to show a resolution: 0.0001 gives 4, 0.0003 gives 3.52 and so 4, and 10 gives
// -1. The 1e-9 keeps rounding noise just above a whole number from adding a digit, and the clamp
// keeps the result, even for a resolution of 0, within int8_t.
int8_t DecimalsOf(double resolution) {
  return static_cast<int8_t>(std::clamp(std::ceil(-std::log10(resolution) - 1e-9), -100.0, 100.0));
}

// Call it only for a shape with z: otherwise the ordinate at index 2 is an m or the x of the next
// vertex.
bool HasUnsetHeights(const Shape& shape) {
  for (size_t i = 2; i < shape.ordinates.size(); i += shape.Stride()) {
    if (std::isnan(shape.ordinates[i])) return true;
  }
  return false;
}

}  // namespace

// Every shape of an answer passes through the same two Shape values, which soon have all the memory they need.
class ShapeEncoder::Pipeline {
 public:
  explicit Pipeline(const ShapeOutput& output) : m_output(output) {
    // Comes first, because the grid and the decimals below are taken from the reference that the
    // coordinates end up in.
    if (output.projector && output.projector->To()) m_output.reference = output.projector->To();
    m_shape.reference = m_output.reference;
    // A grid without a view switches off thinning, and with it the flattening of arcs that
    // thinning calls for.
    if (output.grid && !output.grid->view) m_output.offset = 0;
    if (output.format == ShapeFormat::GeoJson) m_output.m = m_output.curves = false;
    // Write dereferences the grid for both binary forms, so each must have one by the end of this
    // constructor.
    if (output.format == ShapeFormat::Pbf && !output.grid) m_output.grid = GridOf(m_output.reference);
    if (output.format == ShapeFormat::Compact) {
      const Tolerances& tolerances = TolerancesOf(m_output.reference);
      m_decimals[0] = DecimalsOf(tolerances.xyResolution);
      m_decimals[1] = DecimalsOf(tolerances.zResolution);
      m_decimals[2] = DecimalsOf(tolerances.mResolution);
      // Replaces a grid the caller gave, so that the cells match the decimals handed to the
      // writer.
      m_output.grid = geo::DecimalGrid(m_decimals);
    }
  }

  void Append(std::string_view stored, Aspect aspect, int32_t fieldNumber, String* out) {
    Undoable(out, [&] {
      if (stored.empty()) return WriteNothing(out);
      ReadStored(stored, m_shape.reference, &m_shape);
      Encode(aspect, fieldNumber, out);
    });
  }

  void Append(const Shape& shape, String* out) {
    Undoable(out, [&] {
      // The later steps step through the ordinates by stride, so a shape from a caller is checked
      // before it is copied in.
      if (const char* flaw = geo::FindLayoutFlaw(shape)) Fail(E_INVALID_GEOMETRY, flaw);
      m_shape = shape;
      Encode(shape.type == GeometryType::Envelope ? Aspect::envelope : Aspect::whole, 0, out);
    });
  }

 private:
  // Cuts the output back to its old length if the work throws, then passes the error on, so no
  // half-written shape stays in the answer.
  template <class Work>
  static void Undoable(String* out, Work&& work) {
    const size_t size = out->size();
    try {
      work();
    } catch (...) {
      out->resize(size);
      throw;
    }
  }

  bool IsJson() const { return m_output.format == ShapeFormat::Json || m_output.format == ShapeFormat::GeoJson; }

  // JSON needs a value in this place, while the binary forms simply add no bytes.
  void WriteNothing(String* out) const {
    if (IsJson()) *out += "null";
  }

  void Encode(Aspect aspect, int32_t fieldNumber, String* out) {
    if (m_shape.type == GeometryType::None || m_shape.type == GeometryType::Bag) return WriteNothing(out);
    if (m_output.projector) {
      // Projecting overwrites the shape, so the unprojected one is kept in m_chords, which is not
      // needed for arcs until later.
      if (aspect == Aspect::centroid) m_chords = m_shape;
      bool isPlaced = m_output.projector->Apply(&m_shape);
      // If the projected shape touches both ends of the world, its centroid is taken before
      // projecting and the point alone is projected.
      if (isPlaced && aspect == Aspect::centroid && geo::LiesOnBothEnds(m_shape, WorldSpanOf(m_output.reference))) {
        // The parts on both sides of the map balance each other in its middle.
        std::swap(m_shape, m_chords);
        Reduce(aspect);
        isPlaced = m_output.projector->Apply(&m_shape);
      }
      if (!isPlaced) return WriteNothing(out);
    }
    // JSON has a form for boxes, which skips the grid and the dimensions. In the binary forms an
    // envelope goes on and becomes a polygon with one ring.
    if (aspect == Aspect::envelope && IsJson()) {
      geo::OpenJsonBox(geo::PlainBounds(m_shape), m_output.decimals, out);
      *out += '}';
      return;
    }
    Reduce(aspect);
    FitDimensions();
    if (m_shape.HasArcs() && (!m_output.curves || m_output.offset > 0)) ToChords();
    if (m_output.offset > 0 && aspect == Aspect::whole) m_thinner.Generalise(&m_shape, m_output.offset);
    if (m_output.format == ShapeFormat::GeoJson && m_shape.type == GeometryType::Polygon) geo::OrientRings(&m_shape);
    if (m_output.grid) Quantize(*m_output.grid);
    Write(fieldNumber, out);
  }

  // To what the answer shows of the shape.
  void Reduce(Aspect aspect) {
    // Other types get 0, which matches none of the options. A centroid or envelope that was asked
    // for goes before the option.
    const int32_t option = m_shape.type == GeometryType::MultiPatch ? m_output.multipatchOption : 0;
    if (aspect == Aspect::centroid) {
      // Emptiness and centroid must be taken before Restart clears the shape. An empty shape
      // becomes a point without a vertex.
      const bool empty = m_shape.IsEmpty();
      const Vertex centroid = Centroid(m_shape);
      Restart(GeometryType::Point);
      if (!empty) m_shape.AddVertex(centroid);
    } else if (aspect == Aspect::envelope || option == kExtentOption) {
      const Envelope box = geo::PlainBounds(m_shape);
      Restart(GeometryType::Polygon);
      if (!box.IsEmpty()) geo::AddRing(box, &m_shape);
    } else if (option == kBoundingBoxOption) {
      m_shape = BoundingBox(m_shape);
    } else if (option == kFootprintOption) {
      m_shape = Footprint(m_shape);
    }
  }

  void Restart(GeometryType type) {
    m_shape.Clear();
    m_shape.type = type;
    m_shape.hasZ = m_shape.hasM = false;
  }

  // PBF gets the dimensions the output asks for, whether the shape has them or not; the other
  // forms show just those the shape has. In GeoJSON one unset height drops z from the whole shape.
  void FitDimensions() {
    if (m_output.format == ShapeFormat::Pbf) return m_shape.SetDimensions(m_output.z, m_output.m);
    // A position of GeoJSON holds nothing but numbers.
    const bool z = m_output.z && m_shape.hasZ && !(m_output.format == ShapeFormat::GeoJson && HasUnsetHeights(m_shape));
    m_shape.SetDimensions(z, m_output.m && m_shape.hasM);
  }

  void ToChords() {
    const double cell = m_output.grid && m_output.grid->view ? std::abs(m_output.grid->scale[0]) : 0;
    const double finest = geo::ChordDeviation(m_output.reference ? m_output.reference : m_shape.reference);
    // The largest of the three limits wins: with a finest deviation of 0.01, an offset of 10 and
    // cells of 4, chords may stray by 5. Finer ones would be lost in thinning or rounding anyway.
    geo::ToChords(m_shape, 0, std::max({finest, m_output.offset / 2, cell / 2}), &m_chords);
    // Swapping instead of copying keeps the memory of both shapes in use. Type and dimensions of
    // m_shape stay as they are.
    m_shape.ordinates.swap(m_chords.ordinates);
    m_shape.parts.swap(m_chords.parts);
    m_shape.arcs.clear();
  }

  // Puts cell numbers in place of x and y; z and m are left alone. Repeats are dropped afterwards,
  // since it is the rounding that makes neighbouring vertices equal.
  void Quantize(const Grid& grid) {
    std::vector<double>& ordinates = m_shape.ordinates;
    for (size_t i = 0, stride = m_shape.Stride(); i < ordinates.size(); i += stride) {
      ordinates[i] = static_cast<double>(geo::CellOf(grid, 0, ordinates[i]));
      ordinates[i + 1] = static_cast<double>(geo::CellOf(grid, 1, ordinates[i + 1]));
    }
    if (grid.view) m_thinner.DropRepeats(&m_shape);
  }

  void Write(int32_t fieldNumber, String* out) {
    if (m_output.format == ShapeFormat::Pbf) return m_binary.AppendPbf(m_shape, *m_output.grid, fieldNumber, out);
    if (!IsJson()) return m_binary.AppendCompact(m_shape, *m_output.grid, m_decimals, fieldNumber, out);
    const geo::JsonStyle style{m_output.decimals, m_output.grid.has_value(), m_output.format == ShapeFormat::GeoJson};
    geo::OpenJsonShape(m_shape, style, out);
    *out += '}';
  }

  ShapeOutput m_output;
  int8_t m_decimals[3] = {};
  Shape m_shape, m_chords;
  geo::Thinner m_thinner;
  geo::BinaryWriter m_binary;
};

// This and the special members below are defined here because unique_ptr needs the complete
// Pipeline to destroy it.
ShapeEncoder::ShapeEncoder(const ShapeOutput& output) : m_pipeline(std::make_unique<Pipeline>(output)) {}
ShapeEncoder::ShapeEncoder(ShapeEncoder&&) noexcept = default;
ShapeEncoder& ShapeEncoder::operator=(ShapeEncoder&&) noexcept = default;
ShapeEncoder::~ShapeEncoder() = default;

void ShapeEncoder::Append(std::string_view stored, String* out) { AppendField(0, stored, out); }

void ShapeEncoder::Append(const Shape& shape, String* out) { m_pipeline->Append(shape, out); }

void ShapeEncoder::AppendField(int32_t fieldNumber, std::string_view stored, String* out) {
  m_pipeline->Append(stored, Aspect::whole, fieldNumber, out);
}

void ShapeEncoder::AppendCentroid(std::string_view stored, String* out, int32_t fieldNumber) {
  m_pipeline->Append(stored, Aspect::centroid, fieldNumber, out);
}

void ShapeEncoder::AppendEnvelope(std::string_view stored, String* out, int32_t fieldNumber) {
  m_pipeline->Append(stored, Aspect::envelope, fieldNumber, out);
}

}  // namespace kelvo
