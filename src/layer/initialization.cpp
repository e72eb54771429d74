/*
 * Fills the state of one layer or table in a single pass: first the map's description and the open
 * table, then the geometry for layers, then the contents that both kinds share. The steps all
 * write to the same object and later ones read what earlier ones left there, so their order
 * matters. A failure is thrown as HResultError and ends the start with the object half filled.
 * Exceptions are a failed attachment step and, for a layer that is being packaged, a failed
 * version step.
 */
#include "layer/initialization.h"

#include "layer/editor_tracking.h"
#include "layer/feature_types.h"
#include "layer/fields.h"
#include "layer/membership.h"
#include "layer/relations.h"
#include "layer/templates.h"
#include "layer/time_fields.h"
#include "layer/versioning.h"
#include "map/row_access.h"
#include "module/log.h"

namespace orvane {
namespace {

const char* MethodOf(const GraphicFeatureLayer& layer) {
  return layer.IsTable() ? "GraphicFeatureLayer::InitByTable" : "GraphicFeatureLayer::InitByLayer";
}

// Tells the log how a step has ended.
void Step(const GraphicFeatureLayer& layer, std::string_view step, const auto& run) {
  // The texts take the step first and the object second, as in "Completed InitializeRelateInfos
  // for Layer: Roads." Only an HResultError is logged as a failure; another exception passes
  // through without a line.
  const auto tell = [&](const char* text) { LogStep(MethodOf(layer), text, step, layer.DataSourceTypeAndName()); };
  try {
    run();
  } catch (const HResultError&) {
    tell("Error in %s for %s.");
    throw;
  }
  tell("Completed %s for %s.");
}

// Layers get log lines of their own wording here, so this does not go through Step; a table's
// failure passes on without one.
void FieldsStep(GraphicFeatureLayer& layer) {
  if (layer.IsTable()) return InitializeFields(layer);
  try {
    InitializeFields(layer);
  } catch (const HResultError&) {
    LogStep(MethodOf(layer), "Error in generating Layer Specific Information for %s.", layer.name);
    throw;
  }
  LogStep(MethodOf(layer), "Generated Layer Specific Information for Layer: %s.", layer.name);
}

// Wraps the two steps that deal with types, one before and one after the fields. The error goes on
// to the caller in either case; the message about the renderer is for layers, as tables have none.
void RendererStep(GraphicFeatureLayer& layer, void (*run)(GraphicFeatureLayer&)) {
  try {
    run(layer);
  } catch (const HResultError&) {
    if (!layer.IsTable()) {
      LogMessage(kLogFailure, MethodOf(layer), LogCode::RendererNotInitialized, Msg::RendererNotInitialized,
                 layer.name);
    }
    throw;
  }
}

// Subtype groups are told as their plain kinds: the group layer as c_FeatureLayer, the group table
// as "Table" even if the object is not in table mode. Other layers keep the map's own text.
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
  // A table keeps the defaults for the rest: scales of -1, not visible, no texts.
  if (layer.IsTable()) return;
  description.copyrightText = ofMap.copyright;
  description.description = ofMap.description;
  description.minScale = ofMap.minScale;
  description.maxScale = ofMap.maxScale;
  description.visible = ofMap.visible;
}

void OpenSource(GraphicFeatureLayer& layer, const LayerInit& init) {
  if (!init.mapServer || !init.mapLayer) Fail(E_INVALIDARG);
  // Comes before the checks that can refuse, because their messages and the log need the layer's
  // name.
  Describe(layer, init.mapLayer->Info());
  LayerSource& source = layer.source;
  source.mapServer = init.mapServer;
  source.mapLayer = init.mapLayer;
  source.mapName = source.mapServer->GetMap()->Info().name;
  source.table = source.mapLayer->GetTable();
  // The later steps use the table without asking again, so a layer whose data cannot be reached
  // has to stop here.
  if (!source.table) {
    Fail(LogAndRefuse(E_FAIL, MethodOf(layer), "%s has no data source.", layer.DataSourceTypeAndName()));
  }
  source.workspace = source.table->GetWorkspace();
  source.mapReference = source.mapServer->GetMap()->ReferenceFor(source.table->GetSpatialReference());

  const TableInfoPtr info = source.table->Info();
  source.isRegisteredTable = info->registered;
  // This is what the data says. PutMembership can still withdraw it at the end, but does not grant
  // it.
  source.isEditable = info->editable;
  layer.description.modelName = info->modelName;
}

void InitGeometry(GraphicFeatureLayer& layer) {
  const TableInfoPtr info = layer.source.table->Info();
  // The shape is a position among the fields, so 0 is a valid one and a negative number means
  // there is none.
  if (info->shape < 0) {
    LogStep(MethodOf(layer), "FeatueClass for Layer: %s does not have Shape field.", layer.name);
    Fail(E_FAIL, Format("The data of Layer: %s has no shapes.", layer.name));
  }
  layer.description.coGoEnabled = info->cogo;
  layer.geometry.featureType = info->featureType;

  const ComPtr<ISpatialReference> reference = layer.source.table->GetSpatialReference();
  // Upholds the rule that the spatial reference of a feature layer is never null.
  if (!reference) Fail(LogAndRefuse(E_FAIL, MethodOf(layer), "Layer: %s has no extent.", layer.name));
  layer.geometry.spatialReference = reference;
  LogStep(MethodOf(layer), "Initialized common members in Layer: %s.", layer.name);
}

// Its rows are reached through their parents only, whose rights they share.
void RefuseAttachmentTable(const GraphicFeatureLayer& table) {
  if (!IsAttachmentTable(table.source.table)) return;
  const String text = Format("Table %s is an Attachment table, not adding it to the Service.", table.name);
  LogStep(MethodOf(table), text);
  Fail(E_FAIL, text);
}

// Without its attachments a layer is still of use.
void AttachmentsStep(GraphicFeatureLayer& layer) {
  try {
    Step(layer, "InitializeAttachmentInfo", [&] { InitializeAttachmentInfo(layer); });
  } catch (const HResultError& error) {
    // Step has already logged the failure, so the log holds two lines for it; this one adds the
    // error's text.
    LogWarning(MethodOf(layer), "%s is served without its attachments. %s", layer.DataSourceTypeAndName(), error.text);
  }
}

// Each step builds on those before it.
void InitContents(GraphicFeatureLayer& layer, const LayerInit& init) {
  // The type field has to be settled before the fields, since InitializeFields publishes
  // `typeIdPropName` even when the map hides it.
  RendererStep(layer, ChooseTypeField);
  FieldsStep(layer);
  RendererStep(layer, InitializeTypes);
  if (layer.description.layerDrawingDescription) {
    LogStep(MethodOf(layer), "Generated Renderer Specific Information for Layer: %s.", layer.name);
  }
  Step(layer, "InitializeTimeMetadata", [&] { InitializeTimeMetadata(layer); });
  AttachmentsStep(layer);
  Step(layer, "InitializeRelateInfos", [&] { InitializeRelateInfos(layer); });
  Step(layer, "InitializeEditorTrackingAndAccessControl",
       [&] { InitializeEditorTrackingAndAccessControl(layer, init); });
  // Follows the time and tracking steps because `dateFields` leaves out the start and end fields
  // and the tracking dates kept in UTC.
  InitializeDateFields(layer);
  Step(layer, layer.IsTable() ? "InitTypesAndTemplatesForTable" : "AddLayerTableTemplate",
       [&] { AddLayerTableTemplate(layer); });
  // For a table the error goes on even when packaging. Where it is dropped, the membership step
  // below still runs.
  try {
    Step(layer, "InitVersionAndChangeTrackingInfo", [&] { InitVersionAndChangeTrackingInfo(layer); });
  } catch (const HResultError&) {
    // Whoever only packages the service needs no version.
    if (!layer.settings.isUsedForPackaging || layer.IsTable()) throw;
  }
  // Stays last because it corrects what earlier steps have set: it takes names out of `dateFields`
  // and may clear `isEditable`. A step that filled these afterwards would undo that.
  InitMembership(layer);
}

}  // namespace

void InitByLayer(GraphicFeatureLayer& layer, const LayerInit& init) {
  if (layer.IsTable()) Fail(E_INVALIDARG);
  OpenSource(layer, init);
  InitGeometry(layer);
  InitContents(layer, init);
}

void InitByTable(GraphicFeatureLayer& table, const LayerInit& init) {
  if (!table.IsTable()) Fail(E_INVALIDARG);
  OpenSource(table, init);
  // Needs the table and name from OpenSource, and spares the remaining steps for a table that is
  // not served.
  RefuseAttachmentTable(table);
  InitContents(table, init);
}

}  // namespace orvane
