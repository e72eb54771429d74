#include "map/layer_description.h"

#include <algorithm>

#include "com/error_info.h"
#include "com/stream.h"
#include "geodatabase/objects3d.h"
#include "json/vocabulary.h"
#include "map/analyses.h"
#include "map/describe.h"
#include "map/row_access.h"
#include "networks/controller.h"
#include "xml/namespaces.h"

namespace kelvo {
namespace {

void AddIdentity(IMap* map, IMapLayer* layer, IJSONObject* json) {
  const LayerInfo& info = layer->Info();
  json->Put(c_id, info.id);
  json->Put(c_name, info.name);
  json->Put(c_type, info.type);
  json->Put("cimVersion", VersionToJSON(kCurrentDocumentVersion));
  if (const ComPtr<IMapLayer> parent = map->GetParent(layer)) {
    const ComPtr<IJSONObject> entry = MakeJSONObject();
    entry->Put(c_id, parent->Info().id);
    entry->Put(c_name, parent->Info().name);
    json->Put("parentLayer", entry);
  }
  if (!info.subLayerIds.empty()) {
    const ComPtr<IJSONArray> ids = MakeJSONArray();
    for (const int32_t id : info.subLayerIds) ids->Put(id);
    json->Put("subLayerIds", ids);
  }
  json->Put("defaultVisibility", info.visible);
  if (!info.isTable) {
    json->Put("minScale", info.minScale);
    json->Put("maxScale", info.maxScale);
  }
  json->Put(c_description, info.description);
  json->Put("copyrightText", info.copyright);
}

HRESULT MeasureRows(IMapLayer* layer, const Condition& where, Envelope* extent) {
  ComPtr<ITable> table;
  RETURN_IF_FAILED(layer->GetTable(table.Out()));
  *extent = {.reference = extent->reference};
  return MeasureExtent(table, MakeFilter({.where = where}), nullptr, extent);
}

// Of the rows that the caller sees. S_FALSE for a layer without shapes.
HRESULT GetVisibleExtent(IMapLayer* layer, Envelope* extent) {
  const HRESULT found = layer->GetExtent(extent);
  RowAccess access;
  if (found != S_OK || query<IControllerLayer>(layer)) return found;
  HRESULT measured = GetRowAccess(layer, CurrentCaller(), Access::Query, &access);
  if (const Condition where = access.Where(); Succeeded(measured) && !where.IsEmpty())
    measured = MeasureRows(layer, where, extent);
  if (Succeeded(measured)) return S_OK;
  // A definition that cannot be read hides every row, but must not keep clients from the other layers.
  ClearErrorInfo();
  *extent = {.reference = extent->reference};
  return S_OK;
}

HRESULT AddPlace(IMapLayer* layer, IJSONObject* json) {
  Envelope extent;
  if (const HRESULT found = GetVisibleExtent(layer, &extent); found != S_OK) return found;
  RETURN_IF_FAILED(AddJSONExtent(extent, "extent", json));
  RETURN_IF_FAILED(AddJSONReference(extent.reference, "spatialReference", json));
  if (String model; extent.reference && HeightModel(extent.reference, &model) == S_OK)
    ThrowIfFailed(json->AddRaw("heightModelInfo", model));
  return S_OK;
}

HRESULT AddPlaceAndDrawing(IMapLayer* layer, IJSONObject* json) {
  if (const HRESULT placed = AddPlace(layer, json); placed != S_OK) return placed;
  const ComPtr<IJSONObject> drawing = MakeJSONObject(), renderer = MakeJSONObject();
  layer->Definition().renderer.WriteJSON(renderer);
  drawing->Put("renderer", renderer);
  return json->Add("drawingInfo", drawing);
}

HRESULT AddTimeExtent(IMapLayer* layer, IJSONObject* json) {
  ComPtr<ITimeValue> span;
  if (const HRESULT found = query<IMapTableTimeInfo>(layer)->get_FullTimeExtent(span.Out()); found != S_OK)
    return found;
  ComPtr<ITimeReference> zone;
  Date ends[2] = {};
  RETURN_IF_FAILED(span->GetTimeReference(zone.Out()));
  RETURN_IF_FAILED(span->GetStart(&ends[0]));
  RETURN_IF_FAILED(span->GetEnd(&ends[1]));
  const ComPtr<IJSONArray> extent = MakeJSONArray();
  for (Date date : ends) {
    if (zone) RETURN_IF_FAILED(zone->ToUtc(date, &date));
    extent->Put(ToMoment(date));
  }
  return json->Add("timeExtent", extent);
}

HRESULT AddTimeInfo(IMapLayer* layer, IJSONObject* json) {
  const LayerTime& time = layer->Definition().time;
  if (time.start.empty()) return S_OK;
  const ComPtr<IJSONObject> info = MakeJSONObject();
  info->Put("startTimeField", time.start);
  if (!time.end.empty()) info->Put("endTimeField", time.end);
  if (!time.track.empty()) info->Put("trackIdField", time.track);
  RETURN_IF_FAILED(AddTimeExtent(layer, info));
  info->Put("timeInterval", time.interval);
  info->Put("timeIntervalUnits", TextOf(timeUnits, time.units));
  return json->Add("timeInfo", info);
}

// One over a hidden field would give its name away.
ComPtr<IJSONArray> Indexes(const TableInfo& table, const MapFields& shown) {
  ComPtr<IJSONArray> indexes = MakeJSONArray();
  for (const Index& index : table.indexes) {
    std::vector<String> fields;
    for (const int field : index.fields) fields.push_back(table.fields[field].name);
    if (std::any_of(fields.begin(), fields.end(), [&](const String& name) { return shown.Find(name) < 0; })) continue;
    const ComPtr<IJSONObject> entry = MakeJSONObject();
    entry->Put(c_name, index.name);
    entry->Put("fields", Join(fields, ","));
    entry->Put("isUnique", index.unique);
    entry->Put("isAscending", index.ascending);
    indexes->Put(entry);
  }
  return indexes;
}

void Add3DFormats(IJSONObject* json) {
  const ComPtr<IJSONObject> info = MakeJSONObject();
  const ComPtr<IJSONArray> formats = MakeJSONArray();
  for (const String& format : ConvertibleFormats()) formats->Put(format);
  info->Put("formats", formats);
  json->Put("infoFor3D", info);
}

void AddQueryCapabilities(IJSONObject* json) {
  const ComPtr<IJSONObject> advanced = MakeJSONObject(), analytic = MakeJSONObject();
  const ComPtr<IJSONArray> types = MakeJSONArray();
  advanced->Put("supportsSqlExpression", true);
  advanced->Put("supportsQueryAnalytic", true);
  for (const std::string_view type : kAnalyticTypes) types->Put(type);
  analytic->Put("analyticTypes", types);
  json->Put("useStandardizedQueries", true);
  json->Put("advancedQueryCapabilities", advanced);
  json->Put("advancedQueryAnalyticCapabilities", analytic);
}

}  // namespace

HRESULT DescribeMapLayer(IMap* map, IMapLayer* layer, IJSONObject* json) {
  AddIdentity(map, layer, json);
  if (query<IControllerLayer>(layer) && Failed(AddPlace(layer, json))) ClearErrorInfo();
  ComPtr<ITable> table;
  if (Failed(layer->GetTable(table.Out()))) ClearErrorInfo();
  if (!table) return S_OK;

  const TableInfoPtr info = table->Info();
  RETURN_IF_FAILED(AddPlaceAndDrawing(layer, json));
  RETURN_IF_FAILED(AddTimeInfo(layer, json));
  json->Put("hasAttachments", info->attachments >= 0);
  json->Put("htmlPopupType", TextOf(htmlPopupTypes, layer->Info().popupType));
  const MapFields* shown = nullptr;
  RETURN_IF_FAILED(layer->GetFields(&shown));
  json->Put("indexes", Indexes(*info, *shown));
  AddQueryCapabilities(json);
  if (Is3DObjectClass(table)) Add3DFormats(json);
  return S_OK;
}

HRESULT DescribeUpdates(IMapLayer* layer, IJSONObject* json) {
  ComPtr<ITable> table;
  if (const HRESULT found = layer->GetTable(table.Out()); found != S_OK) return found;
  Envelope extent;
  const HRESULT hasExtent = GetVisibleExtent(layer, &extent);
  RETURN_IF_FAILED(hasExtent == S_OK ? AddJSONExtent(extent, "extent", json) : hasExtent);
  RETURN_IF_FAILED(AddTimeInfo(layer, json));
  Date edited = 0;
  RETURN_IF_FAILED(table->GetLastEdit(&edited));
  return edited == 0 ? S_OK : json->Add("lastEditDate", ToMoment(edited));
}

}  // namespace kelvo
