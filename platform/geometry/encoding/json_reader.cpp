/*
 * Reads geometries from JSON or a short text of numbers. ReadShape takes the reference first, then
 * the nested coordinates of a named type or else a bbox, and at last fits the type to the expected
 * one. Coordinates go straight into the shape, while curves are gathered apart, since they name
 * vertices by index and can be fitted only when all of these are there. The small readers return
 * false for bad input, and their callers turn that into E_INVALIDARG.
 */
#include <algorithm>
#include <cmath>

#include "geometry/detail/json_values.h"
#include "geometry/detail/structure.h"
#include "geometry/encoding.h"
#include "geometry/encoding/curves.h"
#include "geometry/parameters.h"
#include "json/in_place.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

struct JsonType {
  std::string_view name;
  GeometryType type;
  int depth;  // of the arrays around a position
};

// Two names may share a geometry type and differ only in depth, which CoordinateReader goes by.
constexpr JsonType kJsonTypes[] = {
    {"Point", GeometryType::Point, 0},           {"MultiPoint", GeometryType::Multipoint, 1},
    {"LineString", GeometryType::Polyline, 1},   {"MultiLineString", GeometryType::Polyline, 2},
    {"Polygon", GeometryType::Polygon, 2},       {"MultiPolygon", GeometryType::Polygon, 3},
    {"MultiPatch", GeometryType::MultiPatch, 3},
};

// Null for a missing or unknown name; ReadShape then looks for a bbox.
const JsonType* TypeOf(IJSONObject* json) {
  const String name = Member<String>(json, c_type).value_or("");
  for (const JsonType& row : kJsonTypes) {
    if (EqualAsciiNoCase(row.name, name)) return &row;
  }
  return nullptr;
}

class CoordinateReader {
 public:
  CoordinateReader(Shape& shape, bool thirdIsZ) : m_shape(shape), m_thirdIsZ(thirdIsZ) {}

  // Goes down one level of arrays with each call. A Polygon starts at depth 2, its rings are at
  // depth 1, where a part begins, and its positions at 0. `isFirst` is decided anew on each level,
  // so in a MultiPolygon the first ring of each polygon is an outer ring and the others are holes.
  // An empty array is refused.
  bool Read(IJSONArray* array, int depth, bool isFirst = true) {
    if (depth == 0) return ReadPosition(array);
    const int32_t count = array->Count();
    if (depth == 1) {
      m_shape.StartPart(!geo::HasRings(m_shape.type) ? PartKind::path : isFirst ? PartKind::outerRing : PartKind::hole);
    }
    ComPtr<IJSONArray> element;
    for (int32_t i = 0; i < count; ++i) {
      if (!array->Get(i, &element) || !Read(element, depth - 1, i == 0)) return false;
    }
    return count > 0;
  }

 private:
  bool ReadPosition(IJSONArray* position) {
    const int32_t count = position->Count();
    // The first position settles the layout of the whole shape: a third number is z, or m where
    // hasZ is false. One number or five set neither flag and fail the comparison with the stride.
    if (m_shape.IsEmpty()) {
      m_shape.hasZ = count == 4 || (count == 3 && m_thirdIsZ);
      m_shape.hasM = count == 4 || (count == 3 && !m_thirdIsZ);
      if (m_shape.parts.empty()) m_shape.StartPart(PartKind::path);
    }
    if (static_cast<size_t>(count) != m_shape.Stride()) return false;
    for (int32_t i = 0; i < count; ++i) {
      double ordinate = kNoOrdinate;
      // x and y must be numbers, while null may stand for a missing z or m.
      if (!position->Get(i, &ordinate) && (i < 2 || position->Kind(i) != JSONKind::null)) return false;
      m_shape.ordinates.push_back(ordinate);
    }
    ++m_shape.parts.back().end;
    return true;
  }

  Shape& m_shape;
  bool m_thirdIsZ;
};

// Appends exactly so many.
bool ReadNumbers(IJSONArray* array, int32_t count, std::vector<double>* numbers) {
  // A missing array is refused as well, so callers can pass on what ArrayIn gave them.
  if (!array || array->Count() != count) return false;
  for (int32_t i = 0; i < count; ++i) {
    if (!array->Get(i, &numbers->emplace_back())) return false;
  }
  return true;
}

bool ReadArcs(IJSONObject* json, std::vector<uint32_t>* arcs) {
  const auto array = ArrayIn(json, "arcs");
  // The member may be left out, but a value that is no array is an error.
  if (!array) return !geo::IsGiven(json, "arcs");
  for (int32_t i = 0, middle = 0; i < array->Count(); ++i) {
    if (!array->Get(i, &middle) || middle < 0) return false;
    arcs->push_back(middle);
  }
  // The binary writer stores the differences of neighbours and needs them ascending.
  std::sort(arcs->begin(), arcs->end());
  return true;
}

// The count of the numbers alone, 4 or 6, later tells which curve it is, and BezierPath and
// EllipsePath rely on their order. A bezier wins where both are given.
bool ReadCurve(IJSONObject* json, geo::Curve* curve) {
  const int32_t after = Member<int32_t>(json, "after").value_or(-1);
  if (after < 0) return false;
  curve->after = after;
  std::vector<double>& numbers = curve->numbers;
  if (const auto controls = ArrayIn(json, "bezier")) {
    ComPtr<IJSONArray> first, second;
    return controls->Count() == 2 && controls->Get(0, &first) && controls->Get(1, &second) &&
           ReadNumbers(first, 2, &numbers) && ReadNumbers(second, 2, &numbers);
  }
  const auto ellipse = ObjectIn(json, "ellipse");
  if (!ReadNumbers(ArrayIn(ellipse, "center"), 2, &numbers)) return false;
  // Without a major half axis the 0 makes EllipsePath refuse the curve.
  numbers.push_back(Member<double>(ellipse, "major").value_or(0));
  numbers.push_back(Member<double>(ellipse, "ratio").value_or(1));
  numbers.push_back(Member<double>(ellipse, "rotation").value_or(0));
  numbers.push_back(Member<bool>(ellipse, "clockwise").value_or(false));
  return true;
}

bool ReadCurves(IJSONObject* json, std::vector<geo::Curve>* curves) {
  const auto array = ArrayIn(json, "curves");
  if (!array) return !geo::IsGiven(json, "curves");
  ComPtr<IJSONObject> curve;
  for (int32_t i = 0; i < array->Count(); ++i) {
    if (!array->Get(i, &curve) || !ReadCurve(curve, &curves->emplace_back())) return false;
  }
  return true;
}

void ReadGeometry(IJSONObject* json, const JsonType& type, Shape* shape) {
  // Set before reading, as the reader chooses the kind of the parts by it.
  shape->type = type.type;
  const auto coordinates = ArrayIn(json, "coordinates");
  CoordinateReader reader(*shape, Member<bool>(json, c_hasZ).value_or(true));
  // An empty outermost array is an empty geometry; the reader would refuse it and is not asked.
  if (!coordinates || (coordinates->Count() > 0 && !reader.Read(coordinates, type.depth))) {
    Fail(E_INVALIDARG, Format("The coordinates are not those of a %s.", type.name));
  }
  std::vector<geo::Curve> curves;
  if (!ReadArcs(json, &shape->arcs) || !ReadCurves(json, &curves)) {
    Fail(E_INVALIDARG, "The arcs or curves of the geometry cannot be read.");
  }
  geo::FinishRequestShape(std::move(curves), shape);
}

// From the eastern half of the globe to the western one a box leads over 180 degrees.
bool LeadsOverDateLine(double west, double south, double east, double north, ISpatialReference* reference) {
  const bool isOnGlobe = west <= 180 && east >= -180 && south >= -90 && north <= 90;
  return isOnGlobe && west > 0 && east < 0 && south <= north &&
         (!reference || reference->Kind() == ReferenceKind::Geographic);
}

// 4 numbers, or 6 with heights; the corners may be any two opposite ones.
void TakeBox(std::span<const double> numbers, Shape* shape) {
  shape->type = GeometryType::Envelope;
  if (numbers.empty()) return;
  // The second corner is at 2 and 3 of four numbers, or at 3 and 4 of six, which skips the
  // heights.
  const double x = numbers[0], y = numbers[1], otherY = numbers[numbers.size() / 2 + 1];
  double otherX = numbers[numbers.size() / 2];
  if (LeadsOverDateLine(x, y, otherX, otherY, shape->reference)) otherX += 360;
  // Sorted only after the shift: before it, 170 and -170 would become a box 340 degrees wide.
  const auto [xMin, xMax] = std::minmax(x, otherX);
  const auto [yMin, yMax] = std::minmax(y, otherY);
  shape->AddVertex({xMin, yMin});
  shape->AddVertex({xMax, yMax});
  geo::FinishRequestShape({}, shape);
}

void ReadBox(IJSONObject* json, Shape* shape) {
  const auto box = ArrayIn(json, "bbox");
  if (!box) Fail(E_INVALIDARG, "The object is no geometry.");
  const int32_t count = box->Count();
  std::vector<double> numbers;
  // A bbox without numbers is an empty envelope.
  if ((count != 0 && count != 4 && count != 6) || !ReadNumbers(box, count, &numbers)) {
    Fail(E_INVALIDARG, "A bbox has four numbers.");
  }
  TakeBox(numbers, shape);
}

// GeoJSON's own member, {"type":"name","properties":{"name":"EPSG:25832"}}.
ComPtr<ISpatialReference> ReadCrs(IJSONObject* json) {
  if (!geo::IsGiven(json, "crs")) return nullptr;
  const auto crs = ObjectIn(json, "crs");
  const auto properties = ObjectIn(crs, "properties");
  const String name = Member<String>(properties, "name").value_or("");
  if (name.empty()) Fail(E_INVALIDARG, "The crs of the geometry has no name.");
  return ParseReference(name);
}

void FitType(GeometryType expected, Shape* shape) {
  using enum GeometryType;
  if (expected == None || expected == Envelope || expected == Any) return;
  if (expected == Path || expected == Line) expected = Polyline;
  if (expected == Ring) expected = Polygon;
  // A point and a multipoint of at most one vertex can stand for each other, empty ones included.
  const bool lonePoint = (shape->type == Point || shape->type == Multipoint) && shape->VertexCount() <= 1;
  if (lonePoint && (expected == Point || expected == Multipoint)) shape->type = expected;
  if (shape->type == expected) return;
  Fail(E_INVALIDARG, Format("The geometry is a %s, but a %s is needed.", TypeText(shape->type), TypeText(expected)));
}

void ParseNumbers(std::string_view text, Shape* shape) {
  std::vector<double> numbers;
  // One separator too many is enough to refuse it.
  const bool few = std::count(text.begin(), text.end(), ',') <= 3;
  for (const String& item : Split(few ? text : "", ",", true, false)) {
    // An item that is no number becomes kNoOrdinate, which the test for finite numbers refuses.
    numbers.push_back(ParseNumber(item).value_or(kNoOrdinate));
  }
  const auto finite = [](double number) { return std::isfinite(number); };
  if ((numbers.size() != 2 && numbers.size() != 4) || !std::all_of(numbers.begin(), numbers.end(), finite)) {
    Fail(E_INVALIDARG, "A geometry is JSON, \"x,y\" or \"xmin,ymin,xmax,ymax\".");
  }
  if (numbers.size() == 4) return TakeBox(numbers, shape);
  *shape = PointShape({numbers[0], numbers[1]});
}

// These lists repeat the names that the functions above ask for, nested as the objects are.
constexpr ParameterName kEllipseNames[] = {{"center"}, {"major"}, {"ratio"}, {"rotation"}, {"clockwise"}, {kAnyName}};
constexpr ParameterName kCurveNames[] = {{"after"}, {"bezier"}, {"ellipse", kEllipseNames}, {kAnyName}};
constexpr ParameterName kCrsPropertyNames[] = {{"name"}, {kAnyName}};
constexpr ParameterName kCrsNames[] = {{"properties", kCrsPropertyNames}, {kAnyName}};

}  // namespace

constinit const ParameterName kShapeNames[] = {{c_type},
                                               {"coordinates"},
                                               {c_hasZ},
                                               {"arcs"},
                                               {"curves", kCurveNames},
                                               {"bbox"},
                                               {"crs", kCrsNames},
                                               {c_spatialReference, kReferenceNames},
                                               {kAnyName}};

Shape ReadShape(IJSONObject* json, GeometryType expected) {
  if (!json) Fail(E_INVALIDARG, "The object is no geometry.");
  Shape shape;
  // Needed before the coordinates, as TakeBox and the fitting of curves look at it. A crs counts
  // only where spatialReference yields nothing.
  shape.reference = ReadReference(json->GetVariant(c_spatialReference));
  if (!shape.reference) shape.reference = ReadCrs(json);
  const JsonType* type = TypeOf(json);
  type ? ReadGeometry(json, *type, &shape) : ReadBox(json, &shape);
  FitType(expected, &shape);
  return shape;
}

// Any geometry will do, not only a bbox: a polygon gives its bounds.
Envelope ReadEnvelope(IJSONObject* json) { return ReadShape(json, GeometryType::Any).Bounds(); }

Shape ParseShape(std::string_view text, GeometryType expected) {
  // Plain numbers come without a reference, so a box of them may lead over the date line.
  if (Trim(text).starts_with('{')) return ReadShape(ParseJSONInPlace(text), expected);
  Shape shape;
  ParseNumbers(text, &shape);
  FitType(expected, &shape);
  return shape;
}

}  // namespace kelvo
