#include "query/feature_resources.h"

#include "base/collections.h"
#include "json/vocabulary.h"
#include "layer/queries.h"
#include "query/attachments.h"
#include "query/com_queries.h"
#include "query/layer_read.h"
#include "query/request_options.h"
#include "request/answers.h"
#include "request/output_files.h"
#include "rest/com_values.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "rest/metering.h"
#include "rest/request_filter.h"
#include "service/graphic_orvane.h"
#include "writers/json_serializer.h"

namespace orvane {

struct FeatureParameters : RequestParameters, StateParameters, ShapeParameters {
  bool timeReferenceUnknownClient = false, returnMetadata = false;
  // The width to which a picture is reduced.
  int32_t w = -1;
};

namespace {

using Parameters = FeatureParameters;

constexpr ParameterKey<Parameters> kOwnFeatureKeys[] = {
    {"timeReferenceUnknownClient", Plain<&Parameters::timeReferenceUnknownClient>},
};
constexpr auto kFeatureKeys = Joined(kStateKeys<Parameters>, kShapeKeys<Parameters>, kOwnFeatureKeys);
constexpr ParameterKey<Parameters> kMetadataKey[] = {{"returnMetadata", Plain<&Parameters::returnMetadata>}};
constexpr auto kListKeys = Joined(kStateKeys<Parameters>, kMetadataKey);
constexpr ParameterKey<Parameters> kWidthKey[] = {{"w", Plain<&Parameters::w>}};
constexpr auto kItemKeys = Joined(kStateKeys<Parameters>, kWidthKey);
constexpr ParameterKey<Parameters> kPopupKeys[] = {{c_gdbVersion, Plain<&Parameters::gdbVersion>}};

// A larger attachment goes to the host as a file.
constexpr size_t kLargestInlineAttachment = 5'000'000;
constexpr char kWrongFeatureId[] = "Wrong feature id.";

struct ResourceFacts {
  const char* method;
  const char* costKey;
  const ParameterTable<FeatureParameters>& parameters;
};

constexpr ResourceFacts kFeature = {"GraphicOrvane::HandleREST_FeatureResource", "costUnitsPerRequestUnit_feature",
                                    kFeatureParameters};
constexpr ResourceFacts kAttachments = {"GraphicOrvane::HandleREST_AttachmentsResource",
                                        "costUnitsPerRequestUnit_Attachment", kAttachmentListParameters};
constexpr ResourceFacts kAttachment = {"GraphicOrvane::HandleREST_AttachmentResource",
                                       "costUnitsPerRequestUnit_Attachment", kAttachmentItemParameters};
constexpr ResourceFacts kHtmlPopup = {"GraphicOrvane::HandleREST_HtmlPopupResource",
                                      "costUnitsPerRequestUnit_htmlPopup", kPopupParameters};

// One read of the feature of the address.
class FeatureResource {
 public:
  FeatureResource(ServiceCall& call, const ResourceFacts& facts)
      : m_call(call), m_service(call.server), m_facts(facts), m_reporter(call, facts.method) {}

  HRESULT AnswerFeature();
  HRESULT AnswerAttachmentInfos();
  HRESULT AnswerAttachment();
  HRESULT AnswerHtmlPopup();

 private:
  HRESULT Begin();
  HRESULT ReadId(const char* collection, const char* refusal, int64_t* id) const;
  LayerRequest Request() const { return RequestOfCaller(m_parameters.gdbVersion, m_parameters.historicMoment); }
  HRESULT AnswerTagged(JSONWriter& writer);

  HRESULT QueryFeature(int64_t id, DataObjects* found) const;

  bool StoresWithAttachments(AttachmentRole role) const;
  bool ShowsExif() const {
    return m_service.settings.exifInfoEnabled && StoresWithAttachments(AttachmentRole::ExifInfo);
  }
  ComPtr<IJSONObject> Describe(const Attachment& attachment) const;
  ComPtr<IJSONObject> DescribeForList(const Attachment& info) const;
  bool WantsBase64() const;
  HRESULT AnswerContent(Attachment attachment);
  HRESULT AnswerThroughFile(const Attachment& attachment);

  ServiceCall& m_call;
  GraphicOrvane& m_service;
  const ResourceFacts& m_facts;
  const ServerAndRestLogReporter m_reporter;
  Parameters m_parameters;
  GraphicFeatureLayer* m_layer = nullptr;
};

HRESULT FeatureResource::Begin() {
  RETURN_IF_FAILED(m_facts.parameters.Read(m_call.request.input, &m_parameters));
  return GetDataTable(m_call, &m_layer);
}

HRESULT FeatureResource::ReadId(const char* collection, const char* refusal, int64_t* id) const {
  const std::optional<int64_t> read = StringToInt64(ResourceId(m_call, collection));
  if (!read) return m_reporter.RefuseWithStatus(404, refusal);
  *id = *read;
  return S_OK;
}

HRESULT FeatureResource::AnswerTagged(JSONWriter& writer) {
  RETURN_IF_FAILED(AnswerDocument(m_call.response, writer));
  ChargeRequest(m_service, m_facts.costKey);
  return ApplyETag(RequestETag(m_call), m_call.response);
}

HRESULT FeatureResource::AnswerFeature() {
  int64_t id = -1;
  RETURN_IF_FAILED(Begin());
  RETURN_IF_FAILED(RequireKnownTimeReference(m_reporter, *m_layer, m_parameters.timeReferenceUnknownClient));
  RETURN_IF_FAILED(ReadId("features", kWrongFeatureId, &id));
  const HRESULT refreshed = RefreshVersion(m_service, m_parameters.gdbVersion, m_parameters.historicMoment);
  if (Failed(refreshed)) return RefuseFailedRead(m_reporter, refreshed, "Refresh version failed.");

  DataObjects found;
  if (const HRESULT queried = QueryFeature(id, &found); Failed(queried)) {
    return RefuseFailedRead(m_reporter, LogFailure(queried, m_facts.method), "Unable to query feature.");
  }
  if (found.objects.empty()) return m_reporter.RefuseWithStatus(404, "Feature not found.");

  JSONWriter writer;
  JSONSerializerZRN serializer(writer, *m_layer, FeatureOptionsOf(m_parameters));
  writer.StartObject();
  RETURN_IF_FAILED(serializer.WriteFeature("feature", found.objects.front()));
  writer.EndObject();
  return AnswerTagged(writer);
}

HRESULT FeatureResource::QueryFeature(int64_t id, DataObjects* found) const {
  if (id < 0) return S_OK;
  LayerQuery query{Request()};
  query.filter.ids.emplace().Add(id);
  query.filter.timeReference = ClientTimeReference();
  bool exceeded = false;
  return Query(*m_layer, std::move(query), DataObjectOptionsOf(m_parameters, 1), found, &exceeded);
}

HRESULT FeatureResource::AnswerAttachmentInfos() {
  int64_t featureId = -1;
  RETURN_IF_FAILED(Begin());
  RETURN_IF_FAILED(ReadId("features", kWrongFeatureId, &featureId));
  // The feature itself is still sought at that moment.
  AttachmentsIgnoreMoment(*m_layer, m_parameters.historicMoment, m_facts.method);
  IdSet parent;
  parent.Add(featureId);
  std::vector<Attachment> infos;
  bool exceeded = false;
  const HRESULT queried = QueryAttachmentInfos_Internal(m_service, m_layer->id, Request(), parent, &infos, &exceeded);
  if (Failed(queried)) return RefuseFailedRead(m_reporter, queried, "Error in querying feature attachments.");

  JSONWriter writer;
  writer.StartObject();
  writer.StartArray("attachmentInfos");
  for (const Attachment& info : infos) writer.Write({}, DescribeForList(info));
  writer.EndArray();
  if (exceeded) writer.Write(c_exceededTransferLimit, true);
  writer.EndObject();
  return AnswerTagged(writer);
}

bool FeatureResource::StoresWithAttachments(AttachmentRole role) const {
  return RoleOf(m_layer->attachments.table->Info()->fields, role) >= 0;
}

ComPtr<IJSONObject> FeatureResource::Describe(const Attachment& attachment) const {
  const auto description = MakeJSONObject();
  description->Put(c_id, attachment.id);
  description->Put(gContentType, attachment.contentType);
  description->Put(gSize, attachment.size);
  description->Put(c_name, attachment.name);
  if (StoresWithAttachments(AttachmentRole::Keywords)) description->Put("keywords", attachment.keywords);
  return description;
}

ComPtr<IJSONObject> FeatureResource::DescribeForList(const Attachment& info) const {
  const ComPtr<IJSONObject> description = Describe(info);
  if (m_parameters.returnMetadata && ShowsExif()) {
    // Any client may have stored a text that is no array, which must not spoil the list.
    ComPtr<IJSONArray> exif;
    if (Succeeded(ParseJSON(info.exifInfo, exif.Out()))) description->Put("exifInfo", exif);
    ClearErrorInfo();
  }
  if (!info.globalId.empty()) description->Put(gGlobalId, info.globalId);
  if (!info.parentGlobalId.empty()) description->Put(gParentGlobalId, info.parentGlobalId);
  return description;
}

HRESULT FeatureResource::AnswerAttachment() {
  RETURN_IF_FAILED(Begin());
  AttachmentDataQuery query{Request()};
  int64_t id = -1;
  RETURN_IF_FAILED(ReadId("features", kWrongFeatureId, &query.parentObjectId));
  // To the layer such an id would mean any feature.
  if (query.parentObjectId <= 0) return m_reporter.RefuseWithStatus(404, kWrongFeatureId);
  RETURN_IF_FAILED(ReadId("attachments", "Wrong attachment id.", &id));
  query.attachmentIds.Add(id);
  query.resizeTo = m_parameters.w;
  std::vector<Attachment> found;
  const HRESULT queried = QueryAttachmentData_Internal(m_service, m_layer->id, query, &found);
  if (Failed(queried)) return RefuseFailedRead(m_reporter, queried, "Error in querying feature attachment.");
  if (found.empty()) return m_reporter.RefuseWithStatus(404, "No Attachment found.");

  const ComPtr<IJSONObject> description = Describe(found.front());
  if (ShowsExif()) description->Put("exifInfo", found.front().exifInfo);
  RETURN_IF_FAILED(AnswerContent(std::move(found.front())));
  ChargeRequest(m_service, m_facts.costKey);
  return m_call.response.Properties()->Add("attachmentInfo", description);
}

// The bare address of an attachment stands in links and picture elements, so it gives the file itself.
bool FeatureResource::WantsBase64() const {
  return EqualNoCase(m_call.request.format, "json") &&
         Member<bool>(m_call.request.properties, "defaultFormat") != true &&
         !m_service.settings.disableBase64EncodingForAttachments;
}

HRESULT FeatureResource::AnswerContent(Attachment attachment) {
  if (WantsBase64()) {
    JSONWriter writer;
    writer.StartObject();
    writer.Write("Attachment", EncodeBase64(attachment.data));
    writer.EndObject();
    return AnswerDocument(m_call.response, writer);
  }
  if (attachment.contentType.empty()) attachment.contentType = ContentTypeOf("");
  if (attachment.data.size() > kLargestInlineAttachment) return AnswerThroughFile(attachment);
  AnswerBytes(m_call.response, std::move(attachment.data), attachment.contentType);
  return S_OK;
}

HRESULT FeatureResource::AnswerThroughFile(const Attachment& attachment) {
  const String file =
      CreateUniqueFilePath(m_service.map.outputDirectory, "_opx_map_attach", ExtensionOf(attachment.contentType));
  if (const HRESULT written = WriteWholeFile(file, attachment.data); Failed(written)) {
    Ignore(LogFailure(written, m_facts.method));
    return AnswerError(m_call.response, 500, "Error in querying feature attachment.");
  }
  JSONWriter writer;
  writer.StartObject();
  writer.Write("outputPath", file);
  writer.Write(c_name, attachment.name);
  writer.Write(gContentType, attachment.contentType);
  writer.EndObject();
  AnswerBytes(m_call.response, writer.TakeText(), attachment.contentType);
  RETURN_IF_FAILED(m_call.response.Properties()->Add("returnType", "file"));
  // Else every download would leave a copy behind for a day.
  return m_call.response.Properties()->Add("removeFile", true);
}

HRESULT FeatureResource::AnswerHtmlPopup() {
  RETURN_IF_FAILED(Begin());
  const std::optional<int64_t> id = StringToLong(ResourceId(m_call, "features"));
  if (!id) return m_reporter.RefuseWithStatus(404, kWrongFeatureId);
  ComPtr<ILongArray> ids;
  RETURN_IF_FAILED(MakeIdList({&*id, 1}, ids.Out()));
  ComPtr<IStringArray> popups;
  const HRESULT queried = QueryHTMLPopups(m_service, m_parameters.gdbVersion, m_layer->id, ids, popups.Out());
  if (Failed(queried)) return m_reporter.RefuseWithCause("Error in querying feature HTMLPopup.");

  JSONWriter writer;
  writer.StartObject();
  writer.Write("htmlPopupType", TextOf(htmlPopupTypes, m_layer->description.htmlPopupType));
  writer.Write("content", popups->Items().empty() ? String() : popups->Items().front());
  writer.EndObject();
  return AnswerTagged(writer);
}

}  // namespace

constinit const ParameterTable<FeatureParameters> kFeatureParameters = TableOf<kFeatureKeys>,
                                                  kAttachmentListParameters = TableOf<kListKeys>,
                                                  kAttachmentItemParameters = TableOf<kItemKeys>,
                                                  kPopupParameters = TableOf<kPopupKeys>;

HRESULT HandleREST_FeatureResource(ServiceCall& call) { return FeatureResource(call, kFeature).AnswerFeature(); }

HRESULT HandleREST_AttachmentsResource(ServiceCall& call) {
  return FeatureResource(call, kAttachments).AnswerAttachmentInfos();
}

HRESULT HandleREST_AttachmentResource(ServiceCall& call) {
  return FeatureResource(call, kAttachment).AnswerAttachment();
}

HRESULT HandleREST_HtmlPopupResource(ServiceCall& call) { return FeatureResource(call, kHtmlPopup).AnswerHtmlPopup(); }

}  // namespace orvane
