/*
 * Gives out one query result as native objects, JSON or AMF, as the caller's options ask. Each
 * public function wraps its records in a Formats of closures, and CreateResultServiceData calls
 * one of them at most, so no unused form is built and a closure may move the records away. JSON
 * text goes into the result itself or into an output file. Only the JSON path charges the request
 * here, by the number of objects its closure reports.
 */
#include "query/result_data.h"

#include <functional>

#include "base/files.h"
#include "com/work.h"
#include "json/vocabulary.h"
#include "query/query_answers.h"
#include "request/output_files.h"
#include "rest/metering.h"
#include "service/cost_keys.h"
#include "service/graphic_orvane.h"
#include "writers/amf_serializer.h"
#include "writers/json_serializer.h"

namespace orvane {
namespace {

// The three ways to give out one result, of which one is taken.
struct Formats {
  // Has the type of ServiceData::objects, so that single sets and groups of records both fit.
  std::function<decltype(ServiceData::objects)()> native;
  // The whole document; gives the number of objects written.
  std::function<int64_t(JSONWriter& writer)> json;
  // Empty for a result that has no AMF form, which is tested before the call.
  Work<void(AMFWriter& writer)> amf;
};

void WriteJSON(GraphicOrvane& service, const Formats& formats, ServiceData& result) {
  JSONWriter writer;
  const int64_t count = formats.json(writer);
  writer.Finish();
  if (result.options.transportType == TransportType::Embedded) {
    result.embeddedData = writer.TakeText();
  } else {
    // The file is written under its path, while the caller gets only its URL.
    OutputFile file =
        NameOutputFile(service.map.outputDirectory, service.map.virtualOutputDirectory, "_opx_qv", "json");
    WriteWholeFile(file.path, writer.TakeText());
    result.uri = std::move(file.url);
  }
  // Comes last, so that an exception while writing leaves the request uncharged.
  ChargeRequest(service, kCostOfObject, count);
}

// The stream is released on return, so its bytes are handed back as a String, and only after the
// writer has finished.
String WrittenAMF(const Formats& formats) {
  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  AMFWriter writer(stream);
  formats.amf(writer);
  writer.Finish();
  return String(stream->Bytes());
}

// Native wins whatever format is named. JSON goes by either transport, AMF only embedded and only
// if the result has a writer for it. Every other pairing, such as AMF to a file, fails with
// E_INVALIDARG.
ServiceData CreateResultServiceData(GraphicOrvane& service, const ServiceDataOptions& options, const Formats& formats) {
  ServiceData data;
  data.options = options;
  data.notModified = false;
  if (options.IsNative()) {
    data.objects = formats.native();
  } else if (EqualNoCase(options.format, "JSON")) {
    WriteJSON(service, formats, data);
  } else if (EqualNoCase(options.format, "AMF") && options.transportType == TransportType::Embedded && formats.amf) {
    data.embeddedData = WrittenAMF(formats);
  } else {
    Fail(E_INVALIDARG, Format("This result cannot be given in the format '%s' by this transport.", options.format));
  }
  return data;
}

// Writes only the members of a feature set. The caller opens and closes the object around them,
// which lets WriteLayerGroups put a layer's id in front.
int64_t WriteFeatureSet(JSONWriter& writer, const GraphicFeatureLayer& layer, const DataObjects& objects,
                        const ShapeParameters& shapes) {
  JSONSerializerZRN serializer(writer, layer, {.shapes = shapes});
  serializer.WriteFeatureSet(objects);
  return serializer.WrittenCount();
}

// Of DataObjects or DataObjectGroups.
template <class Records>
ServiceData CreateRelatedData(GraphicOrvane& service, const GraphicFeatureLayer& related, Records records,
                              const RelatedForm& form, const ServiceDataOptions& options) {
  // The closures refer to this function's arguments, so none of them may be kept beyond the call.
  return CreateResultServiceData(
      service, options,
      {.native = [&] { return std::move(records); },
       .json =
           [&](JSONWriter& writer) {
             JSONSerializerZRN serializer(writer, related, {.shapes = form.shapes});
             serializer.WriteRelatedQueryResult(records, form.countOnly);
             return serializer.WrittenCount();
           },
       .amf =
           [&](AMFWriter& writer) { AMFSerializerZRN(writer, related, form.shapes).WriteRelatedRecordSet(records); }});
}

// Takes the groups by value because their objects are moved out one group after another. Two
// layers with 3 and 2 features written give 5, the number to charge.
int64_t WriteLayerGroups(const GraphicOrvane& service, DataObjectGroups groups, const ShapeParameters& shapes,
                         JSONWriter& writer) {
  int64_t count = 0;
  writer.StartObject();
  writer.StartArray(c_layers);
  for (DataObjectGroup& group : groups.groups) {
    // The group's id is a layer's id here. One that the service does not have fails the whole
    // result, even after earlier layers have been written.
    const GraphicFeatureLayer* layer = service.layers.GetLayer(static_cast<int32_t>(group.groupId));
    if (!layer) Fail(E_INVALIDARG);
    writer.StartObject();
    writer.Write(c_id, layer->id);
    // Each layer's set gets the references that all groups share. The transfer limit flag is not
    // handed down, as it is written once for the whole document.
    count += WriteFeatureSet(writer, *layer, {std::move(group.objects), groups.spatialReference, groups.timeReference},
                             shapes);
    writer.EndObject();
  }
  writer.EndArray();
  if (groups.exceeded) writer.Write(c_exceededTransferLimit, true);
  writer.EndObject();
  return count;
}

}  // namespace

ServiceData CreateFeatureSetData(GraphicOrvane& service, const GraphicFeatureLayer& layer, DataObjects objects,
                                 const ShapeParameters& shapes, const ServiceDataOptions& options) {
  return CreateResultServiceData(
      service, options,
      {.native = [&] { return std::move(objects); },
       .json =
           [&](JSONWriter& writer) {
             writer.StartObject();
             const int64_t count = WriteFeatureSet(writer, layer, objects, shapes);
             writer.EndObject();
             return count;
           },
       .amf = [&](AMFWriter& writer) { AMFSerializerZRN(writer, layer, shapes).WriteFeatureSet(objects); }});
}

// Without grouping, the groups are joined into one list in their order, and nothing is dropped: a
// record found in two groups appears twice. Groups of 2 and 3 objects give a list of 5, which no
// longer shows the group of each record.
ServiceData CreateRelatedRecordsData(GraphicOrvane& service, const GraphicFeatureLayer& related,
                                     DataObjectGroups groups, const RelatedForm& form,
                                     const ServiceDataOptions& options) {
  if (form.grouped) return CreateRelatedData(service, related, std::move(groups), form, options);
  DataObjects all{
      .spatialReference = groups.spatialReference, .timeReference = groups.timeReference, .exceeded = groups.exceeded};
  for (const DataObjectGroup& group : groups.groups) {
    all.objects.insert(all.objects.end(), group.objects.begin(), group.objects.end());
    // Added up separately from the list, so that groups with counts of 4 and 3 give 7 even if they
    // hold no objects.
    all.counted += group.counted;
  }
  return CreateRelatedData(service, related, std::move(all), form, options);
}

// Layer groups have no AMF form, so a request for it ends in the E_INVALIDARG of
// CreateResultServiceData. The native and the JSON closure both move the same groups, which works
// only because no more than one of them runs, and only once.
ServiceData CreateLayerGroupsData(GraphicOrvane& service, DataObjectGroups groups, const ShapeParameters& shapes,
                                  const ServiceDataOptions& options) {
  return CreateResultServiceData(
      service, options,
      {.native = [&] { return std::move(groups); },
       .json = [&](JSONWriter& writer) { return WriteLayerGroups(service, std::move(groups), shapes, writer); },
       .amf = {}});
}

}  // namespace orvane
