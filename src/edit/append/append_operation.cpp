#include <algorithm>

#include "edit/append/append_engine.h"
#include "edit/append/handlers.h"
#include "edit/edit_answers.h"
#include "edit/edit_parameters.h"
#include "geodatabase/table.h"
#include "layer/fields.h"
#include "layer/membership.h"
#include "query/layer_read.h"
#include "request/answers.h"
#include "request/uploads.h"
#include "rest/errors.h"
#include "rest/jobs.h"
#include "rest/lookup.h"
#include "rest/metering.h"
#include "rest/request_filter.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

struct SourceKind {
  AppendUploadFormat format;
  // A file with another one is refused, or for a geodatabase unpacked.
  const char* extension;
  decltype(&OpenCsvAppender) open;
  bool servesSeveralLayers;
};

constexpr SourceKind kSourceKinds[] = {
    {AppendUploadFormat::FileGdb, ".gpkg", OpenGeodatabaseAppender, true},
    {AppendUploadFormat::PBF, ".pbf", OpenPbfAppender, true},
    {AppendUploadFormat::CSV, ".csv", OpenCsvAppender, false},
};

bool HasUniqueIndex(const GraphicFeatureLayer& layer, std::string_view field) {
  const TableInfoPtr info = layer.source.table->Info();
  const std::vector<int> alone = {info->fields.Find(field)};
  return std::any_of(info->indexes.begin(), info->indexes.end(),
                     [&](const Index& index) { return index.unique && index.fields == alone; });
}

// Of a file, or of the files in a folder.
uint64_t SizeOf(const path& source) {
  std::vector<path> files = {source};
  if (std::filesystem::is_directory(source) && Failed(ListFolder(source, &files))) return 0;
  uint64_t total = 0;
  for (const path& file : files) {
    if (uint64_t size = 0; Succeeded(FileSize(file, &size))) total += size;
  }
  return total;
}

// Checks, runs and answers one request, of a layer or of the service.
class AppendOperation {
 public:
  AppendOperation(ServiceCall& call, const char* method)
      : m_call(call), m_service(call.server), m_method(method), m_reporter(call, method) {}

  HRESULT ForLayer();
  HRESULT ForService();

 private:
  HRESULT Submit() const;
  HRESULT CheckTarget(const GraphicFeatureLayer& layer) const;
  HRESULT CheckMatchingField(const GraphicFeatureLayer& layer) const;
  HRESULT CheckGlobalIds(const GraphicFeatureLayer& layer) const;
  AppendContext ContextFor(int32_t layerId) const;
  HRESULT ReadLayerContext(const GraphicFeatureLayer& layer, AppendContext* context) const;
  HRESULT ReadServiceContexts(std::map<int32_t, AppendContext>* contexts) const;

  HRESULT FetchSource(bool forService);
  HRESULT FetchFile();
  HRESULT UnpackGeodatabase();
  HRESULT AddAppender(const AppendContext& context);
  HRESULT Run(const AppendOptions& options);
  HRESULT WriteAppendSummary(std::optional<Moment> editMoment) const;
  HRESULT ReportWithReason(Msg message) const;

  ServiceCall& m_call;
  GraphicOrvane& m_service;
  const char* m_method;
  const ServerAndRestLogReporter m_reporter;
  AppendParameters m_parameters;

  // In this order, so that the readers go before their files.
  const SourceKind* m_kind = nullptr;
  UploadedItemData m_item;
  std::optional<TempFolder> m_unpacked;
  path m_source;
  std::vector<AppenderPtr> m_appenders;
  LeftOutRows m_leftOut;
};

HRESULT AppendOperation::ForLayer() {
  RETURN_IF_FAILED(kLayerAppendParameters.Read(m_call.request.input, &m_parameters));
  GraphicFeatureLayer* layer = nullptr;
  if (const HRESULT found = GetDataTable(m_call, &layer); Failed(found)) {
    const int32_t id = StringToLong(ResourceId(m_call, "layers")).value_or(-1);
    return m_reporter.RefuseWithText(500, Message(Msg::NoSuchLayer, id), {.code = found});
  }
  if (!m_service.inProcess) return Submit();

  RETURN_IF_FAILED(CheckTarget(*layer));
  RETURN_IF_FAILED(m_parameters.upsertMatchingField.empty() ? CheckGlobalIds(*layer) : CheckMatchingField(*layer));
  AppendContext context = ContextFor(layer->id);
  RETURN_IF_FAILED(ReadLayerContext(*layer, &context));
  RETURN_IF_FAILED(FetchSource(false));
  RETURN_IF_FAILED(AddAppender(context));
  const uint64_t sourceSize = SizeOf(m_source);
  RETURN_IF_FAILED(Run({.truncateExisting = m_parameters.truncateExisting,
                        .upsert = m_parameters.upsert,
                        .upsertMatchingField = m_parameters.upsertMatchingField,
                        .skipInserts = m_parameters.skipInserts,
                        .skipUpdates = m_parameters.skipUpdates,
                        .updateGeometry = m_parameters.updateGeometry}));
  AddEditedObjectCount(m_service, sourceSize);
  return S_OK;
}

HRESULT AppendOperation::ForService() {
  RETURN_IF_FAILED(kServiceAppendParameters.Read(m_call.request.input, &m_parameters));
  if (!m_service.inProcess) return Submit();

  std::map<int32_t, AppendContext> contexts;
  RETURN_IF_FAILED(ReadServiceContexts(&contexts));
  RETURN_IF_FAILED(FetchSource(true));
  for (auto& [id, context] : contexts) {
    context.targetLayer = m_service.layers.GetLayer(id);
    if (!context.targetLayer) return m_reporter.RefuseWithStatus(500, Msg::NoSuchLayer, id);
    RETURN_IF_FAILED(CheckTarget(*context.targetLayer));
    RETURN_IF_FAILED(CheckGlobalIds(*context.targetLayer));
    RETURN_IF_FAILED(AddAppender(context));
  }
  return Run({.upsert = m_parameters.upsert, .upsertMatchingField = m_parameters.upsertMatchingField});
}

HRESULT AppendOperation::Submit() const {
  LogTrace(m_method, "Running applyEdits asynchronously.");
  return ProcessAsyncOperation(m_call);
}

HRESULT AppendOperation::CheckTarget(const GraphicFeatureLayer& layer) const {
  RETURN_IF_FAILED(RequireKnownTimeReference(m_reporter, layer, m_parameters.timeReferenceUnknownClient));
  const bool isEditable = TakesEdits(layer, EditKind::Append) && IsLayerExternallyEditable(layer);
  return isEditable ? S_OK : m_reporter.RefuseWithStatus(500, Msg::LayerNotEditable, layer.id);
}

HRESULT AppendOperation::CheckMatchingField(const GraphicFeatureLayer& layer) const {
  if (!m_parameters.upsert) return S_OK;
  const String& name = m_parameters.upsertMatchingField;
  const PropertyInfo* field = FindPropertyInfo(layer, name);
  if (!field) return m_reporter.RefuseWithStatus(400, Msg::UpsertFieldNotFound, name);
  const bool isId = field->type == FieldType::OID || field->type == FieldType::GlobalID;
  return isId || HasUniqueIndex(layer, field->name) ? S_OK
                                                    : m_reporter.RefuseWithStatus(400, Msg::UpsertFieldNotUnique, name);
}

HRESULT AppendOperation::CheckGlobalIds(const GraphicFeatureLayer& layer) const {
  if (!m_parameters.upsert || !m_parameters.useGlobalIds || layer.HasGlobalIDField()) return S_OK;
  return m_reporter.RefuseWithStatus(400, Msg::TargetWithoutGlobalId);
}

AppendContext AppendOperation::ContextFor(int32_t layerId) const {
  return {.targetLayerId = layerId, .timeReference = ClientTimeReference(), .includeUpdates = m_parameters.upsert};
}

HRESULT AppendOperation::ReadLayerContext(const GraphicFeatureLayer& layer, AppendContext* context) const {
  context->targetLayer = &layer;
  context->sourceTableName = m_parameters.sourceTableName;
  context->appendSourceInfo = m_parameters.appendSourceInfo;
  const auto refuse = [&](const char* key) { return m_reporter.RefuseWithStatus(400, Msg::ParameterNotRead, key); };
  if (Failed(ReadAppendFields(m_parameters.appendFields, *context))) return refuse("appendFields");
  if (Failed(ReadFieldMappings(m_parameters.fieldMappings, *context))) return refuse("fieldMappings");
  return Failed(ReadLayerMapping(m_parameters.layerMappings, *context)) ? refuse("layerMappings") : S_OK;
}

HRESULT AppendOperation::ReadServiceContexts(std::map<int32_t, AppendContext>* contexts) const {
  for (const int32_t id : m_parameters.layers) contexts->emplace(id, ContextFor(id));
  for (auto& [id, context] : *contexts) {
    if (Succeeded(ReadLayerMapping(m_parameters.layerMappings, context))) continue;
    return m_reporter.RefuseWithStatus(400, Msg::ParameterNotRead, "fieldMappings");
  }
  return S_OK;
}

HRESULT AppendOperation::FetchSource(bool forService) {
  for (const SourceKind& kind : kSourceKinds) {
    if (kind.format == m_parameters.appendUploadFormat && (kind.servesSeveralLayers || !forService)) m_kind = &kind;
  }
  if (!m_kind) return m_reporter.RefuseWithStatus(400, Msg::InvalidAppendFormat);
  ClearErrorInfo();
  if (Failed(FetchFile())) return ReportWithReason(Msg::InputFileNotLoaded);
  m_source = m_item.localPath;
  if (EndsWithNoCase(m_item.localPath, m_kind->extension)) return S_OK;
  if (m_kind->format != AppendUploadFormat::FileGdb) {
    return m_reporter.RefuseWithStatus(400, Msg::WrongFileExtension, m_kind->extension);
  }
  return Failed(UnpackGeodatabase()) ? ReportWithReason(Msg::InputFileNotLoaded) : S_OK;
}

HRESULT AppendOperation::FetchFile() {
  if (!m_parameters.appendUploadId.empty()) return FetchUpload(m_parameters.appendUploadId, &m_item);
  return GuardedOut(&m_item, [&] { return FetchPortalItem(m_parameters.appendItemId); });
}

HRESULT AppendOperation::UnpackGeodatabase() {
  return GuardedOut(&m_source, [&] {
    UnpackUploadedZip(m_item.localPath, m_unpacked.emplace());
    std::optional<path> found = FindGdbFolder(m_unpacked->Path());
    if (!found) Fail(E_FAIL, "The archive holds no folder named *.gdb.");
    return *std::move(found);
  });
}

HRESULT AppendOperation::AddAppender(const AppendContext& context) {
  if (Succeeded(m_kind->open(context, m_source, &m_appenders.emplace_back()))) return S_OK;
  LogTrace(m_method, "Failed to initialize Appender. Unable to perform append operation.");
  return ReportWithReason(Msg::AppendFailed);
}

HRESULT AppendOperation::Run(const AppendOptions& options) {
  std::vector<int32_t> layerIds;
  for (const AppenderPtr& appender : m_appenders) layerIds.push_back(appender->Target().id);
  PerformEditRequest request = RequestFrom(m_parameters, EditOperationKind::Append, std::move(layerIds));
  request.options.useGlobalIds = m_parameters.useGlobalIds;

  PerformEditResults results;
  const auto append = [&](EditSession& session) {
    ThrowIfFailed(PerformAppend(m_appenders, options, session, &m_leftOut));
  };
  const HRESULT performed = GuardedOut(&results, [&] { return PerformEdit(m_service, request, append); });
  if (Succeeded(performed)) return WriteAppendSummary(results.editMoment);
  String reason;
  Ignore(LogFailure(performed, m_method, &reason));
  return m_reporter.RefuseWithText(StatusOfEdit(performed, 500), Message(Msg::AppendFailed) + reason,
                                   {.code = performed});
}

HRESULT AppendOperation::WriteAppendSummary(std::optional<Moment> editMoment) const {
  const ComPtr<IJSONObject> summary = MakeJSONObject();
  summary->Put("layerName", m_appenders.back()->Target().name);
  summary->Put("recordCount", CountRowsRead(m_appenders));
  if (m_leftOut.count > 0) {
    summary->Put(kLeftOutCount, m_leftOut.count);
    summary->Put(kLeftOutReason, m_leftOut.firstReason);
  }
  if (editMoment > 0) summary->Put("editMoment", *editMoment);
  return AnswerDocument(m_call.response, summary);
}

// What is wrong with a file only its sender can mend.
HRESULT AppendOperation::ReportWithReason(Msg message) const {
  ErrorDetails more;
  if (const std::optional<ErrorInfo> info = TakeErrorInfo()) more.details.push_back(ErrorInfoText(*info));
  return m_reporter.RefuseWithText(500, Message(message), more);
}

}  // namespace

HRESULT HandleREST_AppendOperation(ServiceCall& call) {
  return AppendOperation(call, "GraphicOrvane::HandleREST_AppendOperation").ForLayer();
}

HRESULT HandleREST_AppendRootLevelOperation(ServiceCall& call) {
  return AppendOperation(call, "GraphicOrvane::HandleREST_AppendRootLevelOperation").ForService();
}

}  // namespace orvane
