#include "json/vocabulary.h"
#include "layer/queries.h"
#include "module/id_lists.h"
#include "query/attachments.h"
#include "query/handlers.h"
#include "query/layer_read.h"
#include "query/popups.h"
#include "request/answers.h"
#include "request/output_files.h"
#include "rest/metering.h"
#include "service/cost_keys.h"
#include "service/graphic_orvane.h"
#include "writers/json_serializer.h"

namespace orvane {

struct FeatureParameters : RequestParameters, StateParameters, ShapeParameters {
  bool timeReferenceUnknownClient = false, returnMetadata = false;
  // The width to which a picture is reduced.
  int32_t w = -1;
};

namespace {

constexpr ParameterKey<FeatureParameters> kOwnFeatureKeys[] = {
    {"timeReferenceUnknownClient", Plain<&FeatureParameters::timeReferenceUnknownClient>},
};
constexpr auto kFeatureKeys = Joined(kStateKeys<FeatureParameters>, kShapeKeys<FeatureParameters>, kOwnFeatureKeys);
constexpr ParameterKey<FeatureParameters> kMetadataKey[] = {
    {"returnMetadata", Plain<&FeatureParameters::returnMetadata>}};
constexpr auto kListKeys = Joined(kStateKeys<FeatureParameters>, kMetadataKey);
constexpr ParameterKey<FeatureParameters> kWidthKey[] = {{"w", Plain<&FeatureParameters::w>}};
constexpr auto kItemKeys = Joined(kStateKeys<FeatureParameters>, kWidthKey);
constexpr ParameterKey<FeatureParameters> kPopupKeys[] = {{c_gdbVersion, Plain<&FeatureParameters::gdbVersion>}};

// A larger attachment goes to the host as a file.
constexpr size_t kLargestInlineAttachment = 5'000'000;
constexpr char kWrongFeatureId[] = "Wrong feature id.";

struct ResourceFacts {
  const char* method;
  const char* costKey;
  const ParameterTable<FeatureParameters>& parameters;
};

constexpr ResourceFacts kFeature = {"GraphicOrvane::HandleREST_FeatureResource", kCostOfFeature, kFeatureParameters};
constexpr ResourceFacts kAttachments = {"GraphicOrvane::HandleREST_AttachmentsResource", kCostOfAttachment,
                                        kAttachmentListParameters};
constexpr ResourceFacts kAttachment = {"GraphicOrvane::HandleREST_AttachmentResource", kCostOfAttachment,
                                       kAttachmentItemParameters};
constexpr ResourceFacts kHtmlPopup = {"GraphicOrvane::HandleREST_HtmlPopupResource", kCostOfPopup, kPopupParameters};

// One read of the feature of the address.
class FeatureResource {
 public:
  FeatureResource(ServiceCall& call, const ResourceFacts& facts)
      : m_call(call), m_service(call.server), m_facts(facts), m_reporter(call, facts.method) {
    facts.parameters.Read(call.request.input, &m_parameters);
    m_layer = &GetDataTable(call);
  }

  void AnswerFeature();
  void AnswerAttachmentInfos();
  void AnswerAttachment();
  void AnswerHtmlPopup();

 private:
  int64_t ReadId(const char* collection, const char* refusal) const;
  LayerRequest Request() const { return RequestOfCaller(m_parameters.gdbVersion, m_parameters.historicMoment); }
  void AnswerTagged(JSONWriter& writer);

  DataObjects QueryFeature(int64_t id) const;

  bool StoresWithAttachments(AttachmentRole role) const;
  bool ShowsExif() const {
    return m_service.settings.exifInfoEnabled && StoresWithAttachments(AttachmentRole::ExifInfo);
  }
  ComPtr<IJSONObject> Describe(const Attachment& attachment) const;
  ComPtr<IJSONObject> DescribeForList(const Attachment& info) const;
  bool WantsBase64() const;
  void AnswerContent(Attachment attachment);
  void AnswerThroughFile(const Attachment& attachment);

  ServiceCall& m_call;
  GraphicOrvane& m_service;
  const ResourceFacts& m_facts;
  const ServerAndRestLogReporter m_reporter;
  FeatureParameters m_parameters;
  const GraphicFeatureLayer* m_layer = nullptr;
};

int64_t FeatureResource::ReadId(const char* collection, const char* refusal) const {
  const std::optional<int64_t> id = StringToInt64(ResourceId(m_call, collection));
  if (!id) Fail(m_reporter.RefuseWithStatus(404, refusal));
  return *id;
}

void FeatureResource::AnswerTagged(JSONWriter& writer) {
  AnswerDocument(m_call.response, writer);
  ChargeRequest(m_service, m_facts.costKey);
  ApplyETag(RequestETag(m_call), m_call.response);
}

void FeatureResource::AnswerFeature() {
  RequireKnownTimeReference(m_reporter, *m_layer, m_parameters.timeReferenceUnknownClient);
  const int64_t id = ReadId("features", kWrongFeatureId);
  AnsweringFailure(m_reporter, "Refresh version failed.",
                   [&] { RefreshVersion(m_service, m_parameters.gdbVersion, m_parameters.historicMoment); });
  const DataObjects found = AnsweringFailure(m_reporter, "Unable to query feature.", [&] {
    return LoggingFailure(m_facts.method, [&] { return QueryFeature(id); });
  });
  if (found.objects.empty()) Fail(m_reporter.RefuseWithStatus(404, "Feature not found."));

  JSONWriter writer;
  writer.StartObject();
  JSONSerializerZRN(writer, *m_layer, {.shapes = m_parameters}).WriteFeature("feature", found.objects.front());
  writer.EndObject();
  AnswerTagged(writer);
}

DataObjects FeatureResource::QueryFeature(int64_t id) const {
  if (id < 0) return {};
  LayerQuery query{Request()};
  query.filter.ids.emplace().Add(id);
  return Query(*m_layer, std::move(query), {.maxRecordCount = 1, .shapes = m_parameters});
}

void FeatureResource::AnswerAttachmentInfos() {
  const int64_t featureId = ReadId("features", kWrongFeatureId);
  // The feature itself is still sought at that moment.
  AttachmentsIgnoreMoment(*m_layer, m_parameters.historicMoment, m_facts.method);
  IdSet parent;
  parent.Add(featureId);
  const AttachmentPage found = AnsweringFailure(m_reporter, "Error in querying feature attachments.", [&] {
    return QueryAttachmentInfos_Internal(m_service, m_layer->id, Request(), parent);
  });

  JSONWriter writer;
  writer.StartObject();
  writer.StartArray("attachmentInfos");
  for (const Attachment& info : found.attachments) writer.Write({}, DescribeForList(info));
  writer.EndArray();
  if (found.exceeded) writer.Write(c_exceededTransferLimit, true);
  writer.EndObject();
  AnswerTagged(writer);
}

bool FeatureResource::StoresWithAttachments(AttachmentRole role) const {
  return RoleOf(m_layer->attachments.table->Info()->fields, role) >= 0;
}

ComPtr<IJSONObject> FeatureResource::Describe(const Attachment& attachment) const {
  const auto description = MakeJSONObject();
  description->Put(c_id, attachment.id);
  description->Put(c_contentType, attachment.contentType);
  description->Put(c_size, attachment.size);
  description->Put(c_name, attachment.name);
  if (StoresWithAttachments(AttachmentRole::Keywords)) description->Put("keywords", attachment.keywords);
  return description;
}

ComPtr<IJSONObject> FeatureResource::DescribeForList(const Attachment& info) const {
  const ComPtr<IJSONObject> description = Describe(info);
  if (m_parameters.returnMetadata && ShowsExif()) {
    // Any client may have stored a text that is no array, which must not spoil the list.
    if (const ComPtr<IJSONArray> exif = TryParseJSON<IJSONArray>(info.exifInfo)) description->Put("exifInfo", exif);
  }
  if (!info.globalId.empty()) description->Put(c_globalId, info.globalId);
  if (!info.parentGlobalId.empty()) description->Put(c_parentGlobalId, info.parentGlobalId);
  return description;
}

void FeatureResource::AnswerAttachment() {
  AttachmentDataQuery query{Request()};
  query.parentObjectId = ReadId("features", kWrongFeatureId);
  // To the layer such an id would mean any feature.
  if (query.parentObjectId < 0) Fail(m_reporter.RefuseWithStatus(404, kWrongFeatureId));
  query.attachmentIds.Add(ReadId("attachments", "Wrong attachment id."));
  query.resizeTo = m_parameters.w;
  std::vector<Attachment> found = AnsweringFailure(m_reporter, "Error in querying feature attachment.", [&] {
    return QueryAttachmentData_Internal(m_service, m_layer->id, query);
  });
  if (found.empty()) Fail(m_reporter.RefuseWithStatus(404, "No Attachment found."));

  const ComPtr<IJSONObject> description = Describe(found.front());
  if (ShowsExif()) description->Put("exifInfo", found.front().exifInfo);
  AnswerContent(std::move(found.front()));
  ChargeRequest(m_service, m_facts.costKey);
  m_call.response.Properties()->Put("attachmentInfo", description);
}

// The bare address of an attachment stands in links and picture elements, so it gives the file itself.
bool FeatureResource::WantsBase64() const {
  return EqualNoCase(m_call.request.format, "json") &&
         Member<bool>(m_call.request.properties, "defaultFormat") != true &&
         !m_service.settings.disableBase64EncodingForAttachments;
}

void FeatureResource::AnswerContent(Attachment attachment) {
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
}

void FeatureResource::AnswerThroughFile(const Attachment& attachment) {
  const String file =
      CreateUniqueFilePath(m_service.map.outputDirectory, "_opx_map_attach", ExtensionOf(attachment.contentType));
  if (const HRESULT written = Guarded([&] { WriteWholeFile(file, attachment.data); }); Failed(written)) {
    Ignore(LogFailure(written, m_facts.method));
    Fail(AnswerError(m_call.response, 500, "Error in querying feature attachment."));
  }
  JSONWriter writer;
  writer.StartObject();
  writer.Write("outputPath", file);
  writer.Write(c_name, attachment.name);
  writer.Write(c_contentType, attachment.contentType);
  writer.EndObject();
  AnswerBytes(m_call.response, writer.TakeText(), attachment.contentType);
  m_call.response.Properties()->Put("returnType", "file");
  // Else every download would leave a copy behind for a day.
  m_call.response.Properties()->Put("removeFile", true);
}

void FeatureResource::AnswerHtmlPopup() {
  const std::optional<int64_t> id = StringToLong(ResourceId(m_call, "features"));
  if (!id) Fail(m_reporter.RefuseWithStatus(404, kWrongFeatureId));
  int32_t objectId = 0;
  ThrowIfFailed(Narrow(*id, &objectId));
  std::vector<String> popups;
  const HRESULT queried = GuardedOut(
      &popups, [&] { return QueryHTMLPopups(m_service, m_parameters.gdbVersion, m_layer->id, {&objectId, 1}); });
  if (Failed(queried)) Fail(m_reporter.RefuseWithCause("Error in querying feature HTMLPopup."));

  JSONWriter writer;
  writer.StartObject();
  writer.Write("htmlPopupType", TextOf(htmlPopupTypes, m_layer->description.htmlPopupType));
  writer.Write("content", popups.empty() ? String() : popups.front());
  writer.EndObject();
  AnswerTagged(writer);
}

}  // namespace

constinit const ParameterTable<FeatureParameters> kFeatureParameters = TableOf<kFeatureKeys>,
                                                  kAttachmentListParameters = TableOf<kListKeys>,
                                                  kAttachmentItemParameters = TableOf<kItemKeys>,
                                                  kPopupParameters = TableOf<kPopupKeys>;

void HandleREST_FeatureResource(ServiceCall& call) { FeatureResource(call, kFeature).AnswerFeature(); }

void HandleREST_AttachmentsResource(ServiceCall& call) { FeatureResource(call, kAttachments).AnswerAttachmentInfos(); }

void HandleREST_AttachmentResource(ServiceCall& call) { FeatureResource(call, kAttachment).AnswerAttachment(); }

void HandleREST_HtmlPopupResource(ServiceCall& call) { FeatureResource(call, kHtmlPopup).AnswerHtmlPopup(); }

}  // namespace orvane
