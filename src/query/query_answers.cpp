#include "query/query_answers.h"

#include "json/vocabulary.h"
#include "json/writer.h"
#include "layer/graphic_feature_layer.h"
#include "map/describe.h"
#include "module/log.h"
#include "request/answers.h"
#include "rest/metering.h"
#include "writers/json_serializer.h"
#include "writers/pbf_serializer.h"

namespace orvane {
namespace {

// GeoJSON has no place for a count or ids but the properties of a collection without features.
void StartCollection(JSONWriter& writer) { writer.Write(c_type, "FeatureCollection"); }

void EndCollection(JSONWriter& writer) {
  writer.StartArray(gFeaturesName);
  writer.EndArray();
}

void WriteCount(JSONWriter& writer, bool geoJson, int64_t count) {
  if (geoJson) writer.StartObject(gProperties);
  writer.Write("count", count);
  if (geoJson) writer.EndObject();
}

HRESULT FinishDocument(JSONWriter& writer, QueryAnswer* answer) {
  writer.EndObject();
  RETURN_IF_FAILED(writer.Finish());
  *answer = {writer.TakeText(), kDocumentType};
  return S_OK;
}

}  // namespace

HRESULT CreateCountResponse(GraphicOrvane& service, ResultFormat format, int64_t count, QueryAnswer* answer) {
  ChargeRequest(service, kCostOfCount);
  if (format == ResultFormat::Pbf) {
    answer->contentType = kProtobufType;
    return PBFSerializerZRN().EncodeCount(static_cast<uint64_t>(count), &answer->bytes);
  }
  const bool geoJson = format == ResultFormat::GeoJson;
  JSONWriter writer;
  writer.StartObject();
  if (geoJson) StartCollection(writer);
  WriteCount(writer, geoJson, count);
  if (geoJson) EndCollection(writer);
  return FinishDocument(writer, answer);
}

HRESULT CreateExtentResponse(GraphicOrvane& service, ResultFormat format, const Envelope& extent,
                             std::optional<int64_t> count, QueryAnswer* answer) {
  const bool geoJson = format == ResultFormat::GeoJson;
  const auto members = MakeJSONObject();
  RETURN_IF_FAILED(geoJson ? AddGeoJSONExtent(extent, members) : AddJSONExtent(extent, "extent", members));

  JSONWriter writer;
  writer.StartObject();
  if (geoJson) StartCollection(writer);
  if (count) WriteCount(writer, geoJson, *count);
  RETURN_IF_FAILED(members->WriteContent(&writer));
  if (geoJson) EndCollection(writer);
  ChargeRequest(service, kCostOfCount);
  return FinishDocument(writer, answer);
}

HRESULT CreateIdsResponse(GraphicOrvane& service, ResultFormat format, const GraphicFeatureLayer& layer,
                          std::span<const int64_t> ids, bool exceeded, QueryAnswer* answer) {
  ChargeRequest(service, kCostOfObject, std::ssize(ids));
  if (format == ResultFormat::Pbf) {
    answer->contentType = kProtobufType;
    return PBFSerializerZRN().EncodeObjectIds(layer.fields.oidPropName, exceeded, ids, &answer->bytes);
  }
  const bool geoJson = format == ResultFormat::GeoJson;
  JSONWriter writer;
  writer.StartObject();
  if (geoJson) {
    StartCollection(writer);
    writer.StartObject(gProperties);
  }
  RETURN_IF_FAILED(JSONSerializerZRN(writer, layer).WriteObjectIds(ids));
  if (exceeded) writer.Write(gExceededTransferLimitName, true);
  if (geoJson) {
    writer.EndObject();
    EndCollection(writer);
  }
  return FinishDocument(writer, answer);
}

HRESULT CreateFeaturesResponse(GraphicOrvane& service, ResultFormat format, const GraphicFeatureLayer& layer,
                               ICursor* cursor, const QueryFilter& filter, FeatureOptions options,
                               QueryAnswer* answer) {
  if (format == ResultFormat::Pbf) {
    PBFSerializerZRN serializer;
    if (const HRESULT encoded = serializer.Encode(layer, cursor, filter, options, &answer->bytes); Failed(encoded)) {
      LogTrace(kWriteFeatures, "Failed to serialize query result for layer: %s.", layer.name);
      return encoded;
    }
    answer->contentType = kProtobufType;
    ChargeRequest(service, kCostOfObject, serializer.FeatureCount());
    return S_OK;
  }
  options.geoJson = format == ResultFormat::GeoJson;
  JSONWriter writer;
  JSONSerializerZRN serializer(writer, layer, std::move(options));
  writer.StartObject();
  RETURN_IF_FAILED(serializer.WriteInnerJSONFromCursor(cursor, filter));
  ChargeRequest(service, kCostOfObject, serializer.WrittenCount());
  return FinishDocument(writer, answer);
}

}  // namespace orvane
