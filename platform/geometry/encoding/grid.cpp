/*
 * Builds the grids to which coordinates are rounded, from a reference, decimals, quantization
 * parameters or a protobuf message, and writes them out again. Both ReadGrid functions start from
 * a default grid and replace only what the request gives. They refuse a scale of zero, as CellOf
 * divides by it.
 */
#include "geometry/detail/json_values.h"
#include "geometry/encoding/cells.h"
#include "geometry/geometry.pb.h"
#include "json/vocabulary.h"
#include "json/writer.h"

namespace kelvo {
namespace {

constexpr double kCellsOfView = 4096;

// Empty when there is none.
Envelope ReadExtent(IJSONObject* parameters, ISpatialReference* reference) {
  Envelope extent;
  if (!geo::IsGiven(parameters, c_extent)) return extent;
  if (const auto json = Member<ComPtr<IJSONObject>>(parameters, c_extent)) {
    extent = ReadEnvelope(*json);
    // Projected first, so that width and height are measured in the units of the target reference.
    extent.Project(reference);
  }
  const bool hasSize = extent.Width() > 0 || extent.Height() > 0;
  if (!hasSize) Fail(E_INVALIDARG, "The extent of the quantization has neither width nor height.");
  return extent;
}

void AppendPair(const double* values, String* out) {
  *out += '[';
  AppendJSONNumber(out, values[0]);
  *out += ',';
  AppendJSONNumber(out, values[1]);
  *out += ']';
}

}  // namespace

Grid GridOf(ISpatialReference* reference) {
  const Tolerances& tolerances = TolerancesOf(reference);
  return {{tolerances.xyResolution, tolerances.xyResolution, tolerances.zResolution, tolerances.mResolution}};
}

Grid geo::DecimalGrid(const int8_t (&decimals)[3]) {
  // Decimals of 2 give cells of 0.01, and -3 gives cells of 1000.
  const double xy = std::pow(10.0, -decimals[0]);
  return {{xy, xy, std::pow(10.0, -decimals[1]), std::pow(10.0, -decimals[2])}};
}

Grid ReadGrid(IJSONObject* parameters, ISpatialReference* reference) {
  const Envelope extent = ReadExtent(parameters, reference);
  Grid read = GridOf(reference);
  read.view = !EqualNoCase(Member<String>(parameters, "mode").value_or(""), "edit");
  if (read.view) {
    // An extent 8192 wide and 2000 high gives cells of 2 units. A given tolerance wins over the
    // extent, and one that cannot be read becomes 0 and is refused below.
    read.scale[0] = geo::IsGiven(parameters, "tolerance") ? Member<double>(parameters, "tolerance").value_or(0)
                                                          : std::max(extent.Width(), extent.Height()) / kCellsOfView;
    if (!std::isnormal(read.scale[0]) || read.scale[0] < 0) {
      Fail(E_INVALIDARG, "The quantization needs a tolerance above 0, or an extent.");
    }
  }
  const bool fromBelow = EqualNoCase(Member<String>(parameters, "originPosition").value_or(""), "lowerLeft");
  // By default the rows count down from the top: with yMax 100 and cells of 2, a y of 90 is row 5.
  // This holds for edit mode too.
  read.scale[1] = fromBelow ? read.scale[0] : -read.scale[0];
  if (!extent.IsEmpty()) {
    read.translate[0] = extent.xMin;
    read.translate[1] = fromBelow ? extent.yMin : extent.yMax;
  }
  return read;
}

// Only x and y are written, though the grid has four axes.
void AppendTransform(const Grid& grid, String* out) {
  *out += R"({"scale":)";
  AppendPair(grid.scale, out);
  *out += R"(,"translate":)";
  AppendPair(grid.translate, out);
  *out += '}';
}

void WriteGrid(const Grid& grid, kelvoPBuffer::KelvoTypes_Transform* message) {
  // The values are appended, so a message used before would otherwise keep its old ones in front.
  message->Clear();
  for (int axis = 0; axis < 4; ++axis) {
    message->add_scale(grid.scale[axis]);
    message->add_translate(grid.translate[axis]);
  }
}

Grid ReadGrid(const kelvoPBuffer::KelvoTypes_Transform& message, Grid otherwise) {
  Grid read = otherwise;
  // A lone scale would set x without y. Two leave z and m as they are in `otherwise`.
  bool sound = message.scale_size() <= 4 && message.translate_size() <= 4 && message.scale_size() != 1;
  for (int axis = 0; axis < 4; ++axis) {
    if (axis < message.scale_size()) read.scale[axis] = message.scale(axis);
    if (axis < message.translate_size()) read.translate[axis] = message.translate(axis);
    sound = sound && std::isnormal(read.scale[axis]) && std::isfinite(read.translate[axis]);
  }
  if (!sound) Fail(E_INVALIDARG, "The transform of the coordinates is not valid.");
  return read;
}

}  // namespace kelvo
