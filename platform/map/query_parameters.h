#pragma once

#include "geodatabase/filter.h"
#include "geometry/parameters.h"
#include "json/vocabulary.h"

// What clients may ask of a layer's rows. The feature service and the map service read it by the same tables.
namespace kelvo {

// The codes of parameters that are one of a few words, whose texts stand in json/vocabulary.h.
enum class SqlFormat : int32_t { Standard = 0, Native = 1, None = 2 };
enum class FeatureEncoding : int32_t { Default = 1, CompressedShapeBuffer = 2 };
enum class MultipatchOption : int32_t {
  EmbedMaterials = 0,
  XyFootprint = 1,
  ExternalizeTextures = 2,
  StripMaterials = 3,
  Extent = 4,
  BoundingBoxMultipatch = 5,
};

// Each is named as its key, and starts as that key's default. SQL is as it was sent: nobody has checked it.

// Where the rows lie.
struct PlaceCriteria {
  GeometryType geometryType = GeometryType::Any;
  std::optional<Shape> geometry;
  // Of a geometry that names no reference itself.
  ComPtr<ISpatialReference> inSR;
  SpatialRelation spatialRel = SpatialRelation::Intersects;
  // Round the geometry.
  double distance = 0;
  String units;
};

// Which rows. All hold together.
struct RowCriteria : PlaceCriteria {
  // Engaged and empty: none.
  std::optional<IdSet> objectIds;
  String where;
  ComPtr<ITimeValue> time;
  std::optional<std::vector<TextSearch>> fullText;
};

// In which state of the data.
struct StateParameters {
  String gdbVersion;
  // -1: the present.
  Moment historicMoment = -1;
};

// Which part of them, in which order.
struct PageParameters {
  String orderByFields;
  std::optional<int64_t> resultOffset, resultRecordCount;

  bool IsPaged() const { return resultOffset || resultRecordCount; }
  int64_t Offset() const { return std::max<int64_t>(resultOffset.value_or(0), 0); }
  // Not above 0: as many as there may be.
  int64_t Count() const { return resultRecordCount.value_or(0); }
};

// How shapes are written.
struct ShapeParameters {
  ComPtr<ISpatialReference> outSR;
  ComPtr<IGeoTransformation> datumTransformation;
  bool returnZ = false, returnM = false, returnTrueCurves = false;
  double maxAllowableOffset = 0;
  std::optional<int32_t> geometryPrecision;
  String formatOf3DObjects;
  std::optional<MultipatchOption> multipatchOption;

  // Where these two are absent, they follow from the two before them. -2 is all decimals.
  int32_t Decimals() const;
  MultipatchOption Multipatch() const;
};

struct QueryParameters : RequestParameters, RowCriteria, StateParameters, PageParameters, ShapeParameters {
  String outFields;
  bool returnGeometry = true, returnCentroid = false, returnEnvelope = false;
  bool returnIdsOnly = false, returnCountOnly = false, returnExtentOnly = false, returnDistinctValues = false;
  bool returnExceededLimitFeatures = true, cacheHint = false, timeReferenceUnknownClient = false;
  // A code of the table `queryResultTypes`, 0 for none.
  int32_t resultType = 0;
  double maxRecordCountFactor = 1;
  ComPtr<IJSONObject> quantizationParameters;
  FeatureEncoding featureEncoding = FeatureEncoding::Default;
  bool applyVCSProjection = false;
  SqlFormat sqlFormat = SqlFormat::None;

  // Statistics in place of rows.
  ComPtr<IJSONArray> outStatistics;
  String groupByFieldsForStatistics, having;
  std::optional<int64_t> lod;
};

struct AnalyticParameters : RequestParameters, RowCriteria, StateParameters, PageParameters {
  String outFields;
  ComPtr<IJSONArray> outAnalytics;
  String analyticWhere;
  SqlFormat sqlFormat = SqlFormat::None;
  bool async = false;
};

struct RendererParameters : RequestParameters, RowCriteria, StateParameters {
  ComPtr<IJSONObject> classificationDef;
};

extern const ParameterTable<QueryParameters> kQueryParameters;
extern const ParameterTable<AnalyticParameters> kAnalyticParameters;
extern const ParameterTable<RendererParameters> kRendererParameters;

// The place alone as a filter. `given` is the reference of a geometry that names none; it may be null.
QueryFilter FilterOf(const PlaceCriteria& criteria, ISpatialReference* given);
// The criteria as a filter, in which the condition has still to be checked. The time and the text search are not in it:
// they depend on the layer.
QueryFilter FilterOf(const RowCriteria& criteria, ISpatialReference* given);

bool Take(IJSONObject* input, std::string_view key, IdSet* value);
// One moment or two, between commas or in an array; null or nothing is an open end.
bool Take(IJSONObject* input, std::string_view key, ComPtr<ITimeValue>* value);
bool Take(IJSONObject* input, std::string_view key, std::vector<TextSearch>* value);
constexpr std::string_view MustBe(const IdSet*) { return MustBe(static_cast<const std::vector<int64_t>*>(nullptr)); }
constexpr std::string_view MustBe(const ComPtr<ITimeValue>*) {
  return "It must be one or two moments in milliseconds since 1970, like 1714521600000,null.";
}
constexpr std::string_view MustBe(const std::vector<TextSearch>*) {
  return R"(It must be like [{"searchTerms": "old mill", "searchKind": "prefix"}].)";
}

// The rows of these pieces, for the tables of operations that have them too.

template <class Parameters>
bool ReadGeometryOfType(Parameters& parameters, std::string_view key) {
  if (!IsGiven(parameters.input, key)) return false;
  try {
    parameters.geometry = ReadShapeParameter(parameters.input, key, parameters.geometryType);
    return true;
  } catch (const HResultError& error) {
    parameters.flaw = error.text;
    return false;
  }
}

// The store is never handed a client's text, so there is no SQL but the standard one.
template <class P>
bool ReadSqlFormat(P& parameters, std::string_view key) {
  const bool isKnown = Code<&P::sqlFormat, sqlFormats, Case::Exact>(parameters, key);
  if (parameters.sqlFormat == SqlFormat::Native) Fail(RefuseParameter(E_PARAMETER_VALUE, key, "It must be standard."));
  return isKnown;
}

// Any other word leaves the default, as it always did.
template <class P>
inline constexpr ParameterKey<P> kSqlFormat = {"sqlFormat", ReadSqlFormat<P>, Need::Lenient};

template <class P>
inline constexpr ParameterKey<P> kPlaceKeys[] = {
    {c_geometryType, Plain<&P::geometryType>},
    {c_geometry, ReadGeometryOfType<P>, Need::Exact, kShapeNames},
    {"inSR", Plain<&P::inSR>, Need::Exact, kReferenceNames},
    {"spatialRel", Plain<&P::spatialRel>},
    {"distance", Plain<&P::distance>},
    {"units", Plain<&P::units>},
};

template <class P>
inline constexpr ParameterKey<P> kOwnRowKeys[] = {
    {c_objectIds, Plain<&P::objectIds>},
    {"where", Unchecked<&P::where>},
    {"time", Plain<&P::time>},
    {"fullText", Plain<&P::fullText>, Need::Exact, kTextSearchNames},
};

template <class P>
inline constexpr auto kRowKeys = Joined(kOwnRowKeys<P>, kPlaceKeys<P>);

template <class P>
inline constexpr ParameterKey<P> kStateKeys[] = {
    {c_gdbVersion, Plain<&P::gdbVersion>},
    {"historicMoment", Plain<&P::historicMoment>},
};

template <class P>
inline constexpr ParameterKey<P> kPageKeys[] = {
    {"orderByFields", Listed<&P::orderByFields>},
    {"resultOffset", Plain<&P::resultOffset>},
    {"resultRecordCount", Plain<&P::resultRecordCount>},
};

template <class P>
inline constexpr ParameterKey<P> kProjectionKeys[] = {
    {c_outSR, Plain<&P::outSR>},
    {c_datumTransformation, Plain<&P::datumTransformation>},
};

// The first ones change only the detail of a picture, so a map that sends NaN is drawn.
template <class P>
inline constexpr ParameterKey<P> kShapeKeys[] = {
    {"maxAllowableOffset", Plain<&P::maxAllowableOffset>, Need::Lenient},
    {"geometryPrecision", Plain<&P::geometryPrecision>, Need::Lenient},
    {"returnZ", Plain<&P::returnZ>},
    {"returnM", Plain<&P::returnM>},
    {"returnTrueCurves", Plain<&P::returnTrueCurves>},
    {"formatOf3DObjects", Plain<&P::formatOf3DObjects>},
    {"multipatchOption", Code<&P::multipatchOption, multipatchOptions, Case::Ignored, E_FAIL>},
};

}  // namespace kelvo
