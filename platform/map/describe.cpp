/*
 * Writes parts of a map's description as JSON, such as extents, references, transformations and
 * relationships, and buffers shapes by distances in named units. LookupUnitCode and BufferOf share
 * one table of metres per unit: the first searches it by size, the second indexes it by the code
 * of a name.
 */
#include "map/describe.h"

#include <cmath>

#include "geometry/encoding.h"
#include "geometry/overlay.h"
#include "json/vocabulary.h"
#include "map/map.h"

namespace kelvo {
namespace {

// The position of the degree in the table below; the two must change together.
constexpr int32_t kDegrees = 11;
// The survey foot is longer by about two millionths, far more than the 1e-9 that LookupUnitCode
// allows, so the two feet keep different codes.
constexpr double kSurveyFoot = 1200.0 / 3937, kFoot = 0.3048;

// By the codes of the table `units`.
constexpr double kMetresPerUnit[] = {0,
                                     kSurveyFoot / 12,
                                     kFoot / 12 / 72,
                                     kSurveyFoot,
                                     3 * kSurveyFoot,
                                     5280 * kSurveyFoot,
                                     1853.248,
                                     0.001,
                                     0.01,
                                     1,
                                     1000,
                                     kMetresOfDegree,
                                     0.1,
                                     kFoot / 12,
                                     kFoot,
                                     3 * kFoot,
                                     5280 * kFoot,
                                     1852};
// Guards the length only; the order of the two tables has to be kept in step by hand.
static_assert(std::size(kMetresPerUnit) == std::size(units));

}  // namespace

void AddRESTCurrentVersion(IJSONObject* json, std::string_view key) {
  if (json) json->Put(key, 3.7);
}

int32_t LookupUnitCode(ISpatialReference* reference) {
  if (!IsUsable(reference)) return 0;
  if (reference->Kind() == ReferenceKind::Geographic) return kDegrees;
  const double metres = reference->LinearUnit().factor;
  for (int32_t code = 1; code < std::ssize(kMetresPerUnit); ++code) {
    // The tolerance is relative, so it suits millimetres and miles alike. A factor of 0.3048
    // passes over the survey foot at 3 and stops at 14.
    if (std::abs(kMetresPerUnit[code] / metres - 1) < 1e-9) return code;
  }
  return 0;
}

void AddJSONDatumTransformations(IMap* map, IJSONObject* json) {
  // Without transformations the member is left out altogether, not written as an empty list.
  if (!map || map->Transformations().empty()) return;
  const ComPtr<IJSONArray> list = json->AddArray("datumTransformations");
  for (IGeoTransformation* transformation : map->Transformations()) {
    String text;
    AppendTransformation(transformation, &text);
    list->AddRaw(text);
  }
}

void AddGeoJSONExtent(const Envelope& extent, IJSONObject* json) {
  // GeoJSON has no empty box.
  if (extent.IsEmpty()) return;
  // GeoJSON assumes WGS 84, so only another system is named. An extent without a reference gets no
  // "crs" either.
  if (extent.reference && extent.reference->Code() != kWgs84) {
    String crs;
    AppendCrs(extent.reference, &crs);
    json->AddRaw("crs", crs);
  }
  const ComPtr<IJSONArray> corners = json->AddArray("bbox");
  for (const double ordinate : {extent.xMin, extent.yMin, extent.xMax, extent.yMax}) corners->Put(ordinate);
}

void AddJSONExtent(const Envelope& extent, std::string_view key, IJSONObject* json) {
  String text;
  AppendEnvelope(extent, &text);
  json->AddRaw(key, text);
}

void AddJSONReference(ISpatialReference* reference, std::string_view key, IJSONObject* json) {
  String text;
  AppendReference(reference, false, &text);
  json->AddRaw(key, text);
}

void QueryRelationship(int32_t id, const RelationshipClassWithLayerIDs& ends, IJSONObject* json) {
  IRelationshipClass* link = ends.relationship;
  if (!link) return;
  json->Put(c_id, id);
  if (link->CatalogId() != kNullGuid) json->Put("catalogID", GuidText(link->CatalogId()));
  json->Put(c_name, link->Name());
  json->Put("cardinality", TextOf(relationshipCardinalities, static_cast<int32_t>(link->Relationship().cardinality)));
  json->Put("originLayerId", ends.originLayerId);
  json->Put("destinationLayerId", ends.destinationLayerId);
  if (ends.tableId >= 0) json->Put("relationshipTableId", ends.tableId);
  json->Put("composite", link->Relationship().composite);
  // A relationship class counts as attributed when the same object is also a table.
  json->Put("attributed", query<ITable>(link) != nullptr);
}

Shape BufferOf(const Shape& shape, double distance, std::string_view unitName) {
  const int32_t unit = CodeOfNoCase(units, unitName).value_or(0);
  if (!unitName.empty() && unit == 0) Fail(E_INVALIDARG, Format("The unit '%s' is not known.", unitName));
  // Written this way round so that NaN is refused too.
  if (!(distance >= 0)) Fail(E_INVALIDARG, "The distance must not be negative.");
  ISpatialReference* reference = shape.reference;
  // Code 0 means here that no name was given: the distance is then in the unit of the shape's
  // reference, or taken as it is without one. With code 14, a distance of 10 becomes 3.048 metres.
  const double metresPerUnit = unit != 0 ? kMetresPerUnit[unit] : reference ? reference->LinearUnit().factor : 1;
  return Buffer(shape, distance * metresPerUnit);
}

}  // namespace kelvo
