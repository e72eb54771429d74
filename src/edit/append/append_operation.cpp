#include <algorithm>

#include "base/sqlite.h"
#include "edit/append/append_engine.h"
#include "edit/edit_answers.h"
#include "edit/edit_parameters.h"
#include "edit/handlers.h"
#include "geodatabase/table.h"
#include "layer/fields.h"
#include "layer/membership.h"
#include "query/layer_read.h"
#include "request/answers.h"
#include "request/refusals.h"
#include "request/uploads.h"
#include "rest/jobs.h"
#include "rest/lookup.h"
#include "rest/metering.h"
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
  if (std::filesystem::is_directory(source)) files = ListFolder(source);
  uint64_t total = 0;
  for (const path& file : files) {
    std::error_code noFile;
    const uint64_t size = std::filesystem::file_size(file, noFile);
    if (!noFile) total += size;
  }
  return total;
}

// Checks, runs and answers one request, of a layer or of the service.
class AppendOperation {
 public:
  AppendOperation(ServiceCall& call, const char* method)
      : m_call(call), m_service(call.server), m_method(method), m_reporter(call, method) {}

  void ForLayer();
  void ForService();

 private:
  void Submit() const;
  GraphicFeatureLayer& FindTarget(int32_t id) const;
  void CheckTarget(const GraphicFeatureLayer& layer) const;
  void CheckMatchingField(const GraphicFeatureLayer& layer) const;
  void CheckGlobalIds(const GraphicFeatureLayer& layer) const;
  AppendContext ContextFor(int32_t layerId) const;
  AppendContext ReadLayerContext(const GraphicFeatureLayer& layer) const;
  std::map<int32_t, AppendContext> ReadServiceContexts() const;

  void FetchSource(bool forService);
  void UnpackGeodatabase();
  void AddAppender(const AppendContext& context);
  void Run(const AppendOptions& options);
  void WriteAppendSummary(std::optional<Moment> editMoment) const;
  void Step(Msg failure, const auto& step) const;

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

void AppendOperation::ForLayer() {
  kLayerAppendParameters.Read(m_call.request.input, &m_parameters);
  GraphicFeatureLayer& layer = FindTarget(StringToLong(ResourceId(m_call, "layers")).value_or(-1));
  if (!m_service.inProcess) return Submit();

  CheckTarget(layer);
  m_parameters.upsertMatchingField.empty() ? CheckGlobalIds(layer) : CheckMatchingField(layer);
  const AppendContext context = ReadLayerContext(layer);
  FetchSource(false);
  AddAppender(context);
  const uint64_t sourceSize = SizeOf(m_source);
  Run({.truncateExisting = m_parameters.truncateExisting,
       .upsert = m_parameters.upsert,
       .upsertMatchingField = m_parameters.upsertMatchingField,
       .skipInserts = m_parameters.skipInserts,
       .skipUpdates = m_parameters.skipUpdates,
       .updateGeometry = m_parameters.updateGeometry});
  AddEditedObjectCount(m_service, sourceSize);
}

void AppendOperation::ForService() {
  kServiceAppendParameters.Read(m_call.request.input, &m_parameters);
  if (!m_service.inProcess) return Submit();

  std::map<int32_t, AppendContext> contexts = ReadServiceContexts();
  FetchSource(true);
  for (auto& [id, context] : contexts) {
    context.targetLayer = &FindTarget(id);
    CheckTarget(*context.targetLayer);
    CheckGlobalIds(*context.targetLayer);
    AddAppender(context);
  }
  Run({.upsert = m_parameters.upsert, .upsertMatchingField = m_parameters.upsertMatchingField});
}

void AppendOperation::Submit() const {
  LogTrace(m_method, "Running applyEdits asynchronously.");
  ThrowIfFailed(ProcessAsyncOperation(m_call));
}

GraphicFeatureLayer& AppendOperation::FindTarget(int32_t id) const {
  GraphicFeatureLayer* layer = nullptr;
  const HRESULT found = Guarded([&] { layer = &GetDataTable(m_service, id, m_method); });
  // Another program is writing it.
  if (found == E_DATA_LOCKED) Fail(found);
  if (Failed(found)) Fail(m_reporter.RefuseWithText(500, Message(Msg::NoSuchLayer, id), {.code = found}));
  return *layer;
}

void AppendOperation::CheckTarget(const GraphicFeatureLayer& layer) const {
  RequireKnownTimeReference(m_reporter, layer, m_parameters.timeReferenceUnknownClient);
  if (TakesEdits(layer, EditKind::Append) && IsLayerExternallyEditable(layer)) return;
  Fail(m_reporter.RefuseWithStatus(500, Msg::LayerNotEditable, layer.id));
}

void AppendOperation::CheckMatchingField(const GraphicFeatureLayer& layer) const {
  if (!m_parameters.upsert) return;
  const String& name = m_parameters.upsertMatchingField;
  const PropertyInfo* field = FindPropertyInfo(layer, name);
  if (!field) Fail(m_reporter.RefuseWithStatus(400, Msg::UpsertFieldNotFound, name));
  if (field->type == FieldType::OID || field->type == FieldType::GlobalID || HasUniqueIndex(layer, field->name)) return;
  Fail(m_reporter.RefuseWithStatus(400, Msg::UpsertFieldNotUnique, name));
}

void AppendOperation::CheckGlobalIds(const GraphicFeatureLayer& layer) const {
  if (!m_parameters.upsert || !m_parameters.useGlobalIds || layer.HasGlobalIDField()) return;
  Fail(m_reporter.RefuseWithStatus(400, Msg::TargetWithoutGlobalId));
}

AppendContext AppendOperation::ContextFor(int32_t layerId) const {
  return {.targetLayerId = layerId, .includeUpdates = m_parameters.upsert};
}

AppendContext AppendOperation::ReadLayerContext(const GraphicFeatureLayer& layer) const {
  AppendContext context = ContextFor(layer.id);
  context.targetLayer = &layer;
  context.sourceTableName = m_parameters.sourceTableName;
  context.appendSourceInfo = m_parameters.appendSourceInfo;
  const auto read = [&](const char* key, const auto& reader, IJSONArray* given) {
    if (Succeeded(Guarded([&] { reader(given, context); }))) return;
    Fail(m_reporter.RefuseWithStatus(400, Msg::ParameterNotRead, key));
  };
  read("appendFields", ReadAppendFields, m_parameters.appendFields);
  // Without their key the rows would match nothing.
  if (m_parameters.upsert && !context.appendFields.empty())
    context.appendFields.insert(m_parameters.upsertMatchingField);
  read("fieldMappings", ReadFieldMappings, m_parameters.fieldMappings);
  read("layerMappings", ReadLayerMapping, m_parameters.layerMappings);
  return context;
}

std::map<int32_t, AppendContext> AppendOperation::ReadServiceContexts() const {
  std::map<int32_t, AppendContext> contexts;
  for (const int32_t id : m_parameters.layers) contexts.emplace(id, ContextFor(id));
  for (auto& [id, context] : contexts) {
    if (Succeeded(Guarded([&] { ReadLayerMapping(m_parameters.layerMappings, context); }))) continue;
    Fail(m_reporter.RefuseWithStatus(400, Msg::ParameterNotRead, "fieldMappings"));
  }
  return contexts;
}

void AppendOperation::FetchSource(bool forService) {
  for (const SourceKind& kind : kSourceKinds) {
    if (kind.format == m_parameters.appendUploadFormat && (kind.servesSeveralLayers || !forService)) m_kind = &kind;
  }
  if (!m_kind) Fail(m_reporter.RefuseWithStatus(400, Msg::InvalidAppendFormat));
  ClearErrorInfo();
  Step(Msg::InputFileNotLoaded, [&] {
    const bool isUpload = !m_parameters.appendUploadId.empty();
    m_item = isUpload ? FetchUpload(m_parameters.appendUploadId) : FetchPortalItem(m_parameters.appendItemId);
  });
  m_source = m_item.localPath;
  if (EndsWithNoCase(m_item.localPath, m_kind->extension)) return;
  const bool isGeodatabase = m_kind->format == AppendUploadFormat::FileGdb;
  // Replicas and extracts are called *.geodatabase.
  if (isGeodatabase && IsSqliteFile(m_item.localPath)) return;
  if (!isGeodatabase) {
    Fail(m_reporter.RefuseWithStatus(400, Msg::WrongFileExtension, m_kind->extension));
  }
  Step(Msg::InputFileNotLoaded, [&] { UnpackGeodatabase(); });
}

void AppendOperation::UnpackGeodatabase() {
  UnpackUploadedZip(m_item.localPath, m_unpacked.emplace());
  const std::optional<path> found = FindGdbFolder(m_unpacked->Path());
  if (!found) Fail(E_FAIL, "The archive holds no folder named *.gdb.");
  m_source = *found;
}

void AppendOperation::AddAppender(const AppendContext& context) {
  Step(Msg::AppendFailed, [&] {
    try {
      m_appenders.push_back(m_kind->open(context, m_source));
    } catch (...) {
      LogTrace(m_method, "Failed to initialize Appender. Unable to perform append operation.");
      throw;
    }
  });
}

void AppendOperation::Run(const AppendOptions& options) {
  std::vector<int32_t> layerIds;
  for (const AppenderPtr& appender : m_appenders) layerIds.push_back(appender->Target().id);
  PerformEditRequest request = RequestFrom(m_parameters, EditOperationKind::Append, std::move(layerIds));
  request.options.useGlobalIds = m_parameters.useGlobalIds;

  PerformEditResults results;
  const auto append = [&](EditSession& session) { m_leftOut = PerformAppend(m_appenders, options, session); };
  const HRESULT performed = GuardedOut(&results, [&] { return PerformEdit(m_service, request, append); });
  if (Succeeded(performed)) return WriteAppendSummary(results.editMoment);
  String reason;
  Ignore(LogFailure(performed, m_method, &reason));
  Fail(m_reporter.RefuseWithText(StatusOfEdit(performed, 500), Message(Msg::AppendFailed) + reason,
                                 {.code = performed}));
}

void AppendOperation::WriteAppendSummary(std::optional<Moment> editMoment) const {
  const ComPtr<IJSONObject> summary = MakeJSONObject();
  summary->Put("layerName", m_appenders.back()->Target().name);
  summary->Put("recordCount", CountRowsRead(m_appenders));
  if (m_leftOut.count > 0) {
    summary->Put(kLeftOutCount, m_leftOut.count);
    summary->Put(kLeftOutReason, m_leftOut.firstReason);
  }
  if (editMoment > 0) summary->Put("editMoment", *editMoment);
  AnswerDocument(m_call.response, summary);
}

// What is wrong with a file only its sender can mend, so the reason goes along.
void AppendOperation::Step(Msg failure, const auto& step) const {
  if (Succeeded(Guarded(step))) return;
  ErrorDetails more;
  if (const std::optional<ErrorInfo> info = TakeErrorInfo()) more.details.push_back(ErrorInfoText(*info));
  Fail(m_reporter.RefuseWithText(500, Message(failure), more));
}

}  // namespace

void HandleREST_AppendOperation(ServiceCall& call) {
  AppendOperation(call, "GraphicOrvane::HandleREST_AppendOperation").ForLayer();
}

void HandleREST_AppendRootLevelOperation(ServiceCall& call) {
  AppendOperation(call, "GraphicOrvane::HandleREST_AppendRootLevelOperation").ForService();
}

}  // namespace orvane
