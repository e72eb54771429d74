#include "query/result_data.h"

#include <functional>

#include "base/files.h"
#include "json/vocabulary.h"
#include "module/value_classes.h"
#include "query/query_answers.h"
#include "request/output_files.h"
#include "rest/metering.h"
#include "service/graphic_orvane.h"
#include "writers/amf_serializer.h"
#include "writers/json_serializer.h"

namespace orvane {
namespace {

// The three ways to give out one result, of which one is taken.
struct Formats {
  std::function<ComPtr<IUnknown>()> native;
  // The whole document; adds the objects written to `count`.
  std::function<HRESULT(JSONWriter& writer, int64_t* count)> json;
  std::function<HRESULT(AMFWriter& writer)> amf;
};

HRESULT WriteJSON(GraphicOrvane& service, const Formats& formats, ServiceData* result) {
  JSONWriter writer;
  int64_t count = 0;
  RETURN_IF_FAILED(formats.json(writer, &count));
  RETURN_IF_FAILED(writer.Finish());
  if (result->options.transportType == TransportType::Embedded) {
    result->embeddedData = writer.TakeText();
  } else {
    OutputFile file;
    RETURN_IF_FAILED(
        NameOutputFile(service.map.outputDirectory, service.map.virtualOutputDirectory, "_opx_qv", "json", &file));
    RETURN_IF_FAILED(WriteWholeFile(file.path, writer.TakeText()));
    result->uri = std::move(file.url);
  }
  ChargeRequest(service, kCostOfObject, count);
  return S_OK;
}

HRESULT WriteAMF(const Formats& formats, ServiceData* result) {
  ComPtr<IMemoryStream> stream;
  RETURN_IF_FAILED(CreateMemoryStream(stream.Out()));
  AMFWriter writer(stream);
  RETURN_IF_FAILED(formats.amf(writer));
  RETURN_IF_FAILED(writer.Finish());
  result->embeddedData = stream->Bytes();
  return S_OK;
}

HRESULT CreateResultServiceData(GraphicOrvane& service, const ServiceDataOptions& options, const Formats& formats,
                                ServiceData* result) {
  ServiceData data;
  data.options = options;
  data.notModified = false;
  if (options.IsNative()) {
    data.object = formats.native();
  } else if (EqualNoCase(options.format, "JSON")) {
    RETURN_IF_FAILED(WriteJSON(service, formats, &data));
  } else if (EqualNoCase(options.format, "AMF") && options.transportType == TransportType::Embedded && formats.amf) {
    RETURN_IF_FAILED(WriteAMF(formats, &data));
  } else {
    return Refuse(E_INVALIDARG,
                  Format("This result cannot be given in the format '%s' by this transport.", options.format));
  }
  *result = std::move(data);
  return S_OK;
}

HRESULT WriteFeatureSet(JSONWriter& writer, const GraphicFeatureLayer& layer, const DataObjects& objects,
                        const FeatureOptions& options, bool exceeded, int64_t* count) {
  JSONSerializerZRN serializer(writer, layer, options);
  RETURN_IF_FAILED(serializer.WriteFeatureSet(objects, exceeded));
  *count += serializer.WrittenCount();
  return S_OK;
}

// Of DataObjects or DataObjectGroups.
template <class Records>
HRESULT CreateRelatedData(GraphicOrvane& service, const GraphicFeatureLayer& related, Records records,
                          const ResultForm& form, ServiceData* result) {
  const Formats formats{.native = [&] { return ToObject(std::move(records)); },
                        .json =
                            [&](JSONWriter& writer, int64_t* count) {
                              JSONSerializerZRN serializer(writer, related, form.features);
                              RETURN_IF_FAILED(serializer.WriteRelatedQueryResult(records, form.returnCountOnly,
                                                                                  form.exceededTransferLimit));
                              *count = serializer.WrittenCount();
                              return S_OK;
                            },
                        .amf =
                            [&](AMFWriter& writer) {
                              AMFSerializerZRN serializer(writer, related, form.features);
                              return serializer.WriteRelatedRecordSet(records, form.exceededTransferLimit);
                            }};
  return CreateResultServiceData(service, form.options, formats, result);
}

HRESULT WriteLayerGroups(const GraphicOrvane& service, DataObjectGroups groups, const ResultForm& form,
                         JSONWriter& writer, int64_t* count) {
  writer.StartObject();
  writer.StartArray(c_layers);
  for (DataObjectGroup& group : groups.groups) {
    const GraphicFeatureLayer* layer = service.layers.GetLayer(static_cast<int32_t>(group.groupId));
    if (!layer) return E_INVALIDARG;
    const DataObjects objects{std::move(group.objects), groups.spatialReference, groups.timeReference};
    writer.StartObject();
    writer.Write(c_id, layer->id);
    RETURN_IF_FAILED(WriteFeatureSet(writer, *layer, objects, form.features, false, count));
    writer.EndObject();
  }
  writer.EndArray();
  if (form.exceededTransferLimit) writer.Write(c_exceededTransferLimit, true);
  writer.EndObject();
  return S_OK;
}

}  // namespace

HRESULT CreateFeatureSetData(GraphicOrvane& service, const GraphicFeatureLayer& layer, DataObjects objects,
                             const ResultForm& form, ServiceData* result) {
  const bool exceeded = form.exceededTransferLimit;
  const Formats formats{.native = [&] { return ToObject(std::move(objects)); },
                        .json =
                            [&](JSONWriter& writer, int64_t* count) {
                              writer.StartObject();
                              RETURN_IF_FAILED(WriteFeatureSet(writer, layer, objects, form.features, exceeded, count));
                              writer.EndObject();
                              return S_OK;
                            },
                        .amf =
                            [&](AMFWriter& writer) {
                              return AMFSerializerZRN(writer, layer, form.features).WriteFeatureSet(objects, exceeded);
                            }};
  return CreateResultServiceData(service, form.options, formats, result);
}

HRESULT CreateRelatedRecordsData(GraphicOrvane& service, const GraphicFeatureLayer& related, DataObjectGroups groups,
                                 bool grouped, const ResultForm& form, ServiceData* result) {
  if (grouped) return CreateRelatedData(service, related, std::move(groups), form, result);
  DataObjects all{{}, groups.spatialReference, groups.timeReference};
  for (const DataObjectGroup& group : groups.groups) {
    all.objects.insert(all.objects.end(), group.objects.begin(), group.objects.end());
    all.counted += group.counted;
  }
  return CreateRelatedData(service, related, std::move(all), form, result);
}

HRESULT CreateLayerGroupsData(GraphicOrvane& service, DataObjectGroups groups, const ResultForm& form,
                              ServiceData* result) {
  const Formats formats{
      .native = [&] { return ToObject(std::move(groups)); },
      .json = [&](JSONWriter& writer,
                  int64_t* count) { return WriteLayerGroups(service, std::move(groups), form, writer, count); },
      .amf = nullptr};
  return CreateResultServiceData(service, form.options, formats, result);
}

}  // namespace orvane
