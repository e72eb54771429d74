/*
 * Fills the registry of the service from the layers and stand-alone tables of its map.
 * InitializeLayers sends a layer either to InitializeControllerLayer or to InitializeFeatureLayer;
 * the latter and InitializeStandAloneTables meet in AddLayerOrTable, which builds the layer,
 * judges its workspace, tells its flaws and only then registers it. Guarded turns the errors of a
 * single layer into a result, and ReportLeftOut decides whether the service starts without that
 * layer or not at all. The time reference for editor tracking must be set before either pass,
 * since AddLayerOrTable asks it for its zone name.
 */
#include <algorithm>

#include "base/errors.h"
#include "base/time.h"
#include "geodatabase/dates.h"
#include "geodatabase/names.h"
#include "host/host_log.h"
#include "host/start_doubts.h"
#include "layer/initialization.h"
#include "module/log.h"
#include "module/results.h"
#include "service/start/steps.h"
#include "sql/expression.h"

namespace orvane {
namespace {

constexpr char kLayersMethod[] = "GraphicOrvane::InitializeLayers";
constexpr char kTablesMethod[] = "GraphicOrvane::InitializeStandAloneTables";

constexpr char kLayerMethod[] = "GraphicOrvane::InitializeFeatureLayer";

// A type of layer that is served only from the standard class of its kind.
struct SpecialClass {
  const char *layerType, *kind;
  Guid classId, extensionId;
};
constexpr SpecialClass kSpecialClasses[] = {
    {c_AnnotationLayer, "annotation", kAnnotationClassId, kAnnotationExtensionId},
    {c_DimensionLayer, "dimensions", kDimensionClassId, kDimensionExtensionId},
};

// Outside a server, and unless the service is for packaging, annotation and dimension layers are
// skipped without a look at their table. Otherwise the table must carry both the class id and the
// extension id of its kind. A table that cannot be opened leaves nothing to compare, so its layer
// is skipped too.
bool IsSkippedSpecialClass(const ServiceSettings& settings, IMapLayer* mapLayer) {
  const LayerInfo& layer = mapLayer->Info();
  const auto special = std::ranges::find(kSpecialClasses, layer.type, &SpecialClass::layerType);
  if (special == std::end(kSpecialClasses)) return false;
  if (!ServerLogger::IsRunningInServer() && !settings.isUsedForPackaging) return true;
  const ComPtr<ITable> table = mapLayer->TryTable();
  if (table && table->Info()->classId == special->classId && table->Info()->extensionId == special->extensionId) {
    return false;
  }
  LogTrace(kLayersMethod, "Skipping Layer: %s, because it is an unsupported type of %s.", layer.name, special->kind);
  return true;
}

// The zDefault is missing here because it depends on the layer's geometry: AddLayerOrTable sets it
// once that is known.
LayerSettings SettingsForLayers(const ServiceSettings& settings) {
  return {.allowMultiColumnRenderer = settings.allowMultiColumnRenderer,
          .isUsedForPackaging = settings.isUsedForPackaging,
          .setDefaultsToNullForNotNullFieldsInTemplates = settings.setDefaultsToNullForNotNullFieldsInTemplates,
          .followMapFieldOrder = settings.ensureTableColumnsOrderPreserved,
          .allowGeometryUpdates = settings.allowGeometryUpdates,
          .allowTrueCurveUpdates = settings.allowTrueCurvesUpdates,
          .onlyAllowTrueCurveUpdatesByTrueCurveClients = settings.onlyAllowTrueCurveUpdatesByTrueCurveClients,
          .allowUpdateWithoutMValues = settings.allowUpdateWithoutMValues,
          .enforceDefinitionQueryDuringEdit = settings.enforceDefinitionQueryDuringEdit,
          .exifInfoEnabled = settings.exifInfoEnabled};
}

void InitializeFeatureLayer(GraphicOrvane& service, IMapLayer* mapLayer, WorkspaceCheck check) {
  const String& name = mapLayer->Info().name;
  LogTrace(kLayerMethod, "Initializing Layer: %s.", name);
  // Fails before AddLayerOrTable, so a layer without shapes never reaches the registry. Guarded in
  // InitializeLayers catches the failure, and the other layers go on.
  if (!query<IFeatureClass>(mapLayer->GetTable())) {
    Fail(E_FAIL, Message(Msg::LayerWithoutFeatureClass, name) + " In a map, what has no shapes stands under 'tables'.");
  }
  AddLayerOrTable(service, mapLayer, OrvaneLayerType::FeatureLayer, check);
  LogMessage(kLogEverything, kLayerMethod, LogCode::Failure, "Init on Layer: %s completed. ", name);
}

// Whoever starts the server reads it, and not only the log. A caller in the same process has only that.
void TellStarter(const GraphicOrvane& service, String doubt) {
  if (const auto host = query<IStartDoubts>(service.map.server)) host->StartDoubts().push_back(std::move(doubt));
}

// What the map asks of a layer and its data cannot give. Else it would show only in some request, or never.
void TellFlaws(const GraphicOrvane& service, const GraphicFeatureLayer& layer, IMapLayer* mapLayer) {
  const LayerDefinition& ofMap = mapLayer->Definition();
  const TableInfoPtr info = layer.source.table->Info();
  // Each flaw goes both to the log and to the starter, but none of them throws: the layer is
  // served all the same.
  const auto tell = [&](const char* member, std::string_view flaw) {
    const String doubt = Format("Layer %d (%s): its '%s' %s", layer.id, layer.name, member, flaw);
    LogWarning(kLayerMethod, doubt);
    TellStarter(service, doubt);
  };
  try {
    // Only whether the text parses matters; the result is dropped. No request and so no user
    // exists at the start, hence the made-up name for BindUser.
    ParseSql(BindUser(ofMap.info.definition, "somebody"), SqlKind::Where, info->fields);
  } catch (const SqlError& refusal) {
    tell("definition", "cannot be used, so no request will find a row. " + refusal.text);
  }
  for (const String& name : {ofMap.time.start, ofMap.time.end}) {
    const int field = info->fields.Find(name);
    // A field that is not found has a negative index, which must not be used on the list of
    // fields.
    if (field >= 0 && !HoldsMoments(info->fields[field].type))
      tell("time", Format("names the field '%s', which holds no dates.", name));
  }
  // A name passes if the table has it as it stands, or if its column part alone is a field:
  // 'roads.width' is accepted for a field 'width'. An empty name means that the map asks for
  // nothing, and is no flaw.
  const auto tellUnknown = [&](const char* member, const String& name) {
    if (name.empty() || info->fields.Find(name) >= 0 || info->fields.Find(SplitColumnName(name).column) >= 0) return;
    tell(member, Format("names the field '%s', which the table lacks.", name));
  };
  tellUnknown("displayField", ofMap.info.displayField);
  tellUnknown("floorField", ofMap.info.floorField);
  tellUnknown("time", ofMap.time.track);
  for (const String& name : ofMap.renderer.fields) tellUnknown("renderer", name);
  for (const EditTemplate& made : mapLayer->GetTemplates()) {
    // A template may come without values; the empty span then lets the loop end at once.
    for (const NamedValue& item : made.values ? made.values->Items() : std::span<const NamedValue>()) {
      tellUnknown("templates", item.name);
    }
  }
  for (const MapField& field : ofMap.fields) {
    const int position = info->fields.Find(field.name);
    // The position is tested first, so that a field the table lacks is never compared with the
    // indexes of the shape and the object id.
    if (!field.visible && position >= 0 && (position == info->shape || position == info->objectId))
      tell("fields", Format("hides '%s', without which clients cannot work: it stays visible.", field.name));
  }
}

void TellSlowSearches(const GraphicFeatureLayer& layer) {
  constexpr int64_t kManyRows = 100000;
  const auto features = query<IFeatureClass>(layer.source.table);
  // The row count is asked last, and so only for a feature class that lacks an index. Exactly
  // 100000 rows give no warning yet, 100001 do.
  if (layer.IsTable() || !features || !features->LacksSpatialIndex() || !features->HasMoreThan(kManyRows, {})) return;
  LogWarning(kLayerMethod,
             "Layer %d (%s): its table has no spatial index, so every search by place reads all rows. 'prepare' makes "
             "one for the tables of its plan.",
             layer.id, layer.name);
}

// Another program is writing it. Once that has finished, the service starts anew.
bool IsInMaking(IMapLayer* layer) {
  // CheckIsWhole tells of an unfinished table by failing, so a failure means yes here. A table
  // that cannot be opened gives no.
  const ComPtr<ITable> table = layer->TryTable();
  return table && Failed(Guarded([&] { table->GetWorkspace()->CheckIsWhole(table->Name()); }));
}

// What else passes by itself is no fault of the layer. A worker that went on without it would answer for as long as it
// lives that there is none, and the others that there is: so it does not start, and tries again at its next request.
void ReportLeftOut(const GraphicOrvane& service, HRESULT failure, std::string_view method, Msg message,
                   IMapLayer* layer) {
  // Fail leaves this method and, as the callers run it outside Guarded, the whole pass. Locked
  // data is left out only while its table is still being written; a locked layer without a table
  // that opens ends the start as well.
  if (failure == E_OUTOFMEMORY || (failure == E_DATA_LOCKED && !IsInMaking(layer))) Fail(failure);
  const std::optional<ErrorInfo> info = TakeErrorInfo();
  // Without error information, the name of the result code has to serve as the reason.
  const String reason = info ? ErrorInfoText(*info) : String(ErrorName(failure));
  LogError(method, reason);
  LogError(method, message, layer->Info().name);
  // The host itself tells of data that cannot be opened.
  if (layer->TryTable()) TellStarter(service, Format("'%s' is left out: %s", layer->Info().name, reason));
}

bool IsSupported(const ServiceSettings& settings, IMapLayer* mapLayer) {
  // The setting alone decides for a network dataset, before the interfaces are asked: while it is
  // off, the layer is refused even if it answers IControllerLayer.
  if (mapLayer->Info().type == c_NetworkDatasetLayerTypeName) return settings.exposeNetworkDataset;
  return query<IFeatureLayer>(mapLayer) || query<IControllerLayer>(mapLayer);
}

bool HasLayerOfType(std::span<IMapLayer* const> mapLayers, std::string_view type) {
  return std::ranges::any_of(mapLayers, [&](IMapLayer* layer) { return layer->Info().type == type; });
}

}  // namespace

// The workspace is judged last and before the registry has the layer: one that is refused leaves no trace.
void AddLayerOrTable(GraphicOrvane& service, IMapLayer* mapLayer, OrvaneLayerType type, WorkspaceCheck check) {
  LayerInit init = {.mapServer = service.map.server,
                    .mapLayer = mapLayer,
                    .editorTrackingTimeReference = service.time.editorTrackingTimeReference};
  ThrowIfFailed(init.editorTrackingTimeReference->GetZoneName(&init.editorTrackingTimeZone));

  const ComPtr<GraphicFeatureLayer> layer = service.MakeLayer(type);
  layer->settings = SettingsForLayers(service.settings);
  // Must come before the test of hasZ below, which reads the geometry of the layer once it has
  // been set up.
  layer->IsTable() ? InitByTable(*layer, init) : InitByLayer(*layer, init);
  if (service.settings.enableZDefaults && layer->geometry.hasZ) {
    layer->settings.zDefault = service.settings.zDefaultValue;
    LogMessage(kLogEverything, kLayerMethod, LogCode::Failure, Msg::ZDefaultSet,
               Format("%f", service.settings.zDefaultValue), layer->name);
  }
  InitializeWorkspaceEnvironment(service.data, *layer, check);
  TellFlaws(service, *layer, mapLayer);
  TellSlowSearches(*layer);
  service.layers.AddLayer(layer);
}

void InitializeLayers(GraphicOrvane& service, WorkspaceCheck check) {
  const std::span<IMapLayer* const> mapLayers = service.map.map->Layers();
  // Tested before any layer is set up and outside Guarded, so this failure ends the start instead
  // of leaving one layer out.
  if (HasLayerOfType(mapLayers, c_UNLayerTypeName) && HasLayerOfType(mapLayers, c_TNLayerTypeName)) {
    Fail(LogAndRefuse(E_FAIL, kLayersMethod, "Both Trace Network and Utility Network cannot be in one service."));
  }

  int32_t unsupported = 0, failed = 0;
  for (IMapLayer* mapLayer : mapLayers) {
    const LayerInfo& info = mapLayer->Info();
    // Groups count in the total of the summary but neither as unsupported nor as failed. For a map
    // of six layers with one group, one unsupported layer and one that fails, it reads 6 in all, 3
    // registered, 1 unsupported and 1 failed.
    if (info.isGroup) continue;
    if (!IsSupported(service.settings, mapLayer)) {
      LogWarning(kLayersMethod, Msg::LayerTypeNotSupported, info.name, info.type);
      ++unsupported;
      continue;
    }
    LogTrace(kLayersMethod, "Initializing Layer: %s of type: %s.", info.name, info.type);
    if (IsSkippedSpecialClass(service.settings, mapLayer)) {
      ++unsupported;
      continue;
    }
    const bool isController = query<IControllerLayer>(mapLayer) != nullptr;
    const HRESULT result = Guarded([&] {
      isController ? InitializeControllerLayer(service, mapLayer) : InitializeFeatureLayer(service, mapLayer, check);
    });
    if (Failed(result)) {
      ReportLeftOut(service, result, kLayersMethod, Msg::LayerNotInitialized, mapLayer);
      // The layer is reported first, so that its reason is in the log before this result ends the
      // start.
      if (result == E_LAYER_STOPS_START) Fail(result);
      ++failed;
    } else if (!isController) {
      LogTrace(kLayersMethod, "Initialization of Layer: %s succeeded.", info.name);
    }
  }
  LogDetail(kLayersMethod, Msg::LayerSummary, mapLayers.size(),
            service.layers.GetGraphicFeatureLayers().size() + service.layers.controllers.size(), unsupported, failed);
}

void InitializeStandAloneTables(GraphicOrvane& service, WorkspaceCheck check) {
  const std::span<IMapLayer* const> mapTables = service.map.map->Tables();
  for (IMapLayer* mapTable : mapTables) {
    // GetTable can fail or give null. S_FALSE stands for null; as it is a success code, Failed
    // would overlook it, and so the result is compared with S_OK.
    const HRESULT opened = Guarded([&] { return mapTable->GetTable() ? S_OK : S_FALSE; });
    if (opened != S_OK) {
      ReportLeftOut(service, opened, kTablesMethod, Msg::TableWithoutData, mapTable);
      continue;
    }
    const HRESULT added = Guarded([&] { AddLayerOrTable(service, mapTable, OrvaneLayerType::Table, check); });
    if (Failed(added)) ReportLeftOut(service, added, kTablesMethod, Msg::LayerNotInitialized, mapTable);
  }
  // What was left out is not counted but derived: with 5 tables in the map and 3 in the registry,
  // the log shows 5, 3 and 2.
  const size_t succeeded = service.layers.GetTables().size();
  LogDetail(kTablesMethod, Msg::TableSummary, mapTables.size(), succeeded, mapTables.size() - succeeded);
}

}  // namespace orvane
