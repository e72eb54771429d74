/*
 * Writes the count, extent, ids or features of a layer query as PBF, JSON or GeoJSON and charges
 * the request. The PBF branches return early with the serializer's bytes; the rest open a root
 * object, write its members and close it through Finished. Counts, ids and extents in GeoJSON are
 * framed by StartCollection and EndCollection, which must enclose all other members. Features are
 * charged after the cursor has been read, because their number is known only then.
 */
#include "query/query_answers.h"

#include "json/vocabulary.h"
#include "json/writer.h"
#include "layer/graphic_feature_layer.h"
#include "map/describe.h"
#include "module/log.h"
#include "request/answers.h"
#include "rest/metering.h"
#include "service/cost_keys.h"
#include "writers/cursor_answers.h"
#include "writers/json_serializer.h"

namespace orvane {
namespace {

// GeoJSON has no place for a count or ids but the properties of a collection without features.
void StartCollection(JSONWriter& writer) { writer.Write(c_type, "FeatureCollection"); }

// GeoJSON requires the "features" member of a collection, so it is written even though it stays
// empty.
void EndCollection(JSONWriter& writer) {
  writer.StartArray(c_features);
  writer.EndArray();
}

// A count of 12 gives "count": 12 in the root for JSON, and "properties": {"count": 12} for
// GeoJSON.
void WriteCount(JSONWriter& writer, bool geoJson, int64_t count) {
  if (geoJson) writer.StartObject(c_properties);
  writer.Write("count", count);
  if (geoJson) writer.EndObject();
}

// Closes the root object that the caller has opened; whatever was nested in it must be closed by
// then.
QueryAnswer Finished(JSONWriter& writer) {
  writer.EndObject();
  writer.Finish();
  return {writer.TakeText(), kDocumentType};
}

}  // namespace

QueryAnswer CreateCountResponse(GraphicOrvane& service, ResultFormat format, int64_t count) {
  ChargeRequest(service, kCostOfCount);
  // The encoder takes an unsigned number, so the count must not be negative: -1 would become the
  // largest 64-bit value.
  if (format == ResultFormat::Pbf) return {PBFSerializerZRN().EncodeCount(static_cast<uint64_t>(count)), kProtobufType};
  const bool geoJson = format == ResultFormat::GeoJson;
  JSONWriter writer;
  writer.StartObject();
  if (geoJson) StartCollection(writer);
  WriteCount(writer, geoJson, count);
  if (geoJson) EndCollection(writer);
  return Finished(writer);
}

QueryAnswer CreateExtentResponse(GraphicOrvane& service, ResultFormat format, const Envelope& extent,
                                 std::optional<int64_t> count) {
  const bool geoJson = format == ResultFormat::GeoJson;
  // The helpers add to a JSON object, not to a writer. The extent is therefore built apart, and
  // WriteContent then puts its members straight into the open root, after the count.
  const auto members = MakeJSONObject();
  if (geoJson) {
    AddGeoJSONExtent(extent, members);
  } else {
    AddJSONExtent(extent, "extent", members);
  }

  JSONWriter writer;
  writer.StartObject();
  if (geoJson) StartCollection(writer);
  if (count) WriteCount(writer, geoJson, *count);
  members->WriteContent(&writer);
  if (geoJson) EndCollection(writer);
  ChargeRequest(service, kCostOfCount);
  return Finished(writer);
}

QueryAnswer CreateIdsResponse(GraphicOrvane& service, ResultFormat format, const GraphicFeatureLayer& layer,
                              std::span<const int64_t> ids, bool exceeded) {
  ChargeRequest(service, kCostOfObject, std::ssize(ids));
  if (format == ResultFormat::Pbf)
    return {PBFSerializerZRN().EncodeObjectIds(layer.fields.oidPropName, exceeded, ids), kProtobufType};
  const bool geoJson = format == ResultFormat::GeoJson;
  JSONWriter writer;
  writer.StartObject();
  if (geoJson) {
    StartCollection(writer);
    // Both the ids and the transfer limit flag belong in "properties", which must be closed before
    // EndCollection writes the features array.
    writer.StartObject(c_properties);
  }
  JSONSerializerZRN(writer, layer).WriteObjectIds(ids);
  if (exceeded) writer.Write(c_exceededTransferLimit, true);
  if (geoJson) {
    writer.EndObject();
    EndCollection(writer);
  }
  return Finished(writer);
}

QueryAnswer CreateFeaturesResponse(GraphicOrvane& service, ResultFormat format, const GraphicFeatureLayer& layer,
                                   ICursor* cursor, const QueryFilter& filter, FeatureOptions options) {
  if (format == ResultFormat::Pbf) {
    PBFSerializerZRN serializer;
    QueryAnswer answer{{}, kProtobufType};
    // A failure is logged with the layer's name and passed on unchanged, so the charge below is
    // not reached for an answer that was never completed.
    try {
      answer.bytes = serializer.Encode(layer, cursor, filter, options);
    } catch (const HResultError&) {
      LogTrace(kWriteFeatures, "Failed to serialize query result for layer: %s.", layer.name);
      throw;
    }
    ChargeRequest(service, kCostOfObject, serializer.FeatureCount());
    return answer;
  }
  // Must be set before the options are moved into the serializer.
  options.geoJson = format == ResultFormat::GeoJson;
  JSONWriter writer;
  JSONSerializerZRN serializer(writer, layer, std::move(options));
  writer.StartObject();
  serializer.WriteInnerJSONFromCursor(cursor, filter);
  ChargeRequest(service, kCostOfObject, serializer.WrittenCount());
  return Finished(writer);
}

}  // namespace orvane
