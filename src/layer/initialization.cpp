#include "layer/initialization.h"

#include "geometry/unreadable_reference.h"
#include "layer/editor_tracking.h"
#include "layer/feature_types.h"
#include "layer/fields.h"
#include "layer/membership.h"
#include "layer/relations.h"
#include "layer/templates.h"
#include "layer/time_fields.h"
#include "layer/versioning.h"
#include "map/databases.h"
#include "module/log.h"

namespace orvane {
namespace {

const char* MethodOf(const GraphicFeatureLayer& layer) {
  return layer.IsTable() ? "GraphicFeatureLayer::InitByTable" : "GraphicFeatureLayer::InitByLayer";
}

// Tells the log how a step has ended.
HRESULT Step(const GraphicFeatureLayer& layer, std::string_view step, HRESULT result) {
  LogStep(MethodOf(layer), Failed(result) ? "Error in %s for %s." : "Completed %s for %s.", step,
          layer.DataSourceTypeAndName());
  return result;
}

HRESULT FieldsStep(const GraphicFeatureLayer& layer, HRESULT result) {
  if (layer.IsTable()) return result;
  LogStep(MethodOf(layer),
          Failed(result) ? "Error in generating Layer Specific Information for %s."
                         : "Generated Layer Specific Information for Layer: %s.",
          layer.name);
  return result;
}

HRESULT RendererStep(const GraphicFeatureLayer& layer, HRESULT result) {
  if (Failed(result) && !layer.IsTable()) {
    LogMessage(kLogFailure, MethodOf(layer), LogCode::RendererNotInitialized, Msg::RendererNotInitialized, layer.name);
  }
  return result;
}

String LayerTypeNameOf(const GraphicFeatureLayer& layer, const LayerInfo& ofMap) {
  if (layer.IsTable() || EqualNoCase(ofMap.type, c_SubTypeGroupTable)) return "Table";
  return EqualNoCase(ofMap.type, c_SubTypeGroupLayer) ? c_FeatureLayer : ofMap.type;
}

void Describe(GraphicFeatureLayer& layer, const LayerInfo& ofMap) {
  layer.id = ofMap.id;
  layer.name = ofMap.name;
  layer.source.definitionExpression = ofMap.definition;
  LayerDescription& description = layer.description;
  description.layerTypeName = LayerTypeNameOf(layer, ofMap);
  description.displayPropName = ofMap.displayField;
  description.htmlPopupType = ofMap.popupType;
  if (layer.IsTable()) return;
  description.copyrightText = ofMap.copyright;
  description.description = ofMap.description;
  description.minScale = ofMap.minScale;
  description.maxScale = ofMap.maxScale;
  description.visible = ofMap.visible;
}

HRESULT OpenSource(GraphicFeatureLayer& layer, const LayerInit& init) {
  if (!init.mapServer || !init.mapLayer) return E_INVALIDARG;
  Describe(layer, init.mapLayer->Info());
  LayerSource& source = layer.source;
  source.mapServer = init.mapServer;
  source.mapLayer = init.mapLayer;
  RETURN_IF_FAILED(source.mapServer->GetDefaultMapName(&source.mapName));
  RETURN_IF_FAILED(source.mapLayer->GetTable(source.table.Out()));
  if (!source.table)
    return LogAndRefuse(E_FAIL, MethodOf(layer), "%s has no data source.", layer.DataSourceTypeAndName());
  RETURN_IF_FAILED(source.table->GetWorkspace(source.workspace.Out()));

  const TableInfoPtr info = source.table->Info();
  source.isRegisteredTable = info->registered;
  source.isEditable = info->editable;
  layer.description.modelName = info->modelName;
  return S_OK;
}

HRESULT InitGeometry(GraphicFeatureLayer& layer) {
  const TableInfoPtr info = layer.source.table->Info();
  if (info->shape < 0) {
    LogStep(MethodOf(layer), "FeatueClass for Layer: %s does not have Shape field.", layer.name);
    return Refuse(E_FAIL, Format("The data of Layer: %s has no shapes.", layer.name));
  }
  layer.description.coGoEnabled = info->cogo;
  layer.geometry.featureType = info->featureType;

  Envelope extent;
  RETURN_IF_FAILED(layer.source.mapLayer->GetExtent(&extent));
  if (!extent.reference) return LogAndRefuse(E_FAIL, MethodOf(layer), "Layer: %s has no extent.", layer.name);
  layer.geometry.spatialReference = extent.reference;
  if (const String& reason = ReasonUnreadable(extent.reference); !reason.empty()) {
    LogWarning(MethodOf(layer), "The spatial reference '%s' of Layer: %s cannot be used. %s", extent.reference->Name(),
               layer.name, reason);
  }
  return MakeEnvelope(extent, layer.geometry.spatialExtent.Out());
}

// Its rows are reached through their parents only, whose rights they share.
HRESULT RefuseAttachmentTable(const GraphicFeatureLayer& table) {
  const TableInfoPtr info = table.source.table->Info();
  if (info->relationships.empty()) return S_OK;
  std::vector<ComPtr<IDataset>> links;
  RETURN_IF_FAILED(ListAllDatasets(table.source.workspace, &links));
  for (const ComPtr<IDataset>& dataset : links) {
    const auto link = query<IRelationshipClass>(dataset);
    if (!link || !link->Relationship().attachment || link->Relationship().destination != info->id) continue;
    const String text = Format("Table %s is an Attachment table, not adding it to the Service.", table.name);
    LogStep(MethodOf(table), text);
    return Refuse(E_FAIL, text);
  }
  return S_OK;
}

// Each step builds on those before it.
HRESULT InitContents(GraphicFeatureLayer& layer, const LayerInit& init) {
  RETURN_IF_FAILED(RendererStep(layer, ChooseTypeField(layer)));
  RETURN_IF_FAILED(FieldsStep(layer, InitializeFields(layer)));
  RETURN_IF_FAILED(RendererStep(layer, InitializeTypes(layer)));
  if (layer.description.layerDrawingDescription) {
    LogStep(MethodOf(layer), "Generated Renderer Specific Information for Layer: %s.", layer.name);
  }
  RETURN_IF_FAILED(Step(layer, "InitializeTimeMetadata", InitializeTimeMetadata(layer, init.dateFieldsTimeReference)));
  // Without its attachments a layer is still of use.
  Ignore(Step(layer, "InitializeAttachmentInfo", InitializeAttachmentInfo(layer)));
  RETURN_IF_FAILED(Step(layer, "InitializeRelateInfos", InitializeRelateInfos(layer)));
  if (!init.skipEditorTracking) {
    RETURN_IF_FAILED(
        Step(layer, "InitializeEditorTrackingAndAccessControl", InitializeEditorTrackingAndAccessControl(layer, init)));
  }
  InitializeDateFields(layer);
  RETURN_IF_FAILED(Step(layer, layer.IsTable() ? "InitTypesAndTemplatesForTable" : "AddLayerTableTemplate",
                        AddLayerTableTemplate(layer)));
  const HRESULT versioned = Step(layer, "InitVersionAndChangeTrackingInfo", InitVersionAndChangeTrackingInfo(layer));
  InitMembership(layer);
  return layer.settings.isUsedForPackaging && !layer.IsTable() ? S_OK : versioned;
}

}  // namespace

HRESULT InitByLayer(GraphicFeatureLayer& layer, const LayerInit& init) {
  if (layer.IsTable()) return E_INVALIDARG;
  RETURN_IF_FAILED(OpenSource(layer, init));
  RETURN_IF_FAILED(InitGeometry(layer));
  LogStep(MethodOf(layer), "Initialized common members in Layer: %s.", layer.name);
  return InitContents(layer, init);
}

HRESULT InitByTable(GraphicFeatureLayer& table, const LayerInit& init) {
  if (!table.IsTable()) return E_INVALIDARG;
  RETURN_IF_FAILED(OpenSource(table, init));
  RETURN_IF_FAILED(RefuseAttachmentTable(table));
  return InitContents(table, init);
}

}  // namespace orvane
