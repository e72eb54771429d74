#pragma once

#include "json/document.h"
#include "layer/graphic_feature_layer.h"

// Which column of an append's source goes to which field.
namespace orvane {

// From the name of a target field to that of the source field which feeds it.
using FieldMap = std::map<String, String, NoCaseLess>;

// What a request says about one target layer.
struct AppendContext {
  int32_t targetLayerId = -1;
  const GraphicFeatureLayer* targetLayer = nullptr;
  // The target fields to fill; none: all.
  NameSet appendFields;
  FieldMap fieldMappings;

  // In a geodatabase; empty: its only table.
  String sourceTableName;
  // In PBF: whose edits are taken (negative: the target's), and whether their updates too.
  int32_t sourceId = -1;
  bool includeUpdates = false;
  // In CSV: where the coordinates stand. May be null.
  ComPtr<IJSONObject> appendSourceInfo;
};

// Each takes the parameter of that name, null for an absent one, and is E_FAIL for an element of another form.
// The target layer must be set: its ids are always among the fields. E_FAIL if it has none of those that are named.
void ReadAppendFields(IJSONArray* appendFields, AppendContext& context);
void ReadFieldMappings(IJSONArray* fieldMappings, AppendContext& context);
// The first element with the target's id.
void ReadLayerMapping(IJSONArray* layerMappings, AppendContext& context);

// All target fields that a source may fill, whether it has their source field or not. The shape, its measures and the
// tracking fields are never among them.
FieldMap BuildFieldMap(const AppendContext& context);

}  // namespace orvane
