/*
 * Builds the JSON that describes a layer of a map. DescribeMapLayer gives the full description:
 * identity first, then place, drawing, time, indexes and abilities, as far as the layer's table
 * can be had. DescribeUpdates gives only what changes with the data, namely extent, time and the
 * last edit. The helpers each add their keys to the object they are handed, and leave a key out
 * where the layer has nothing to say for it.
 */
#include "map/layer_description.h"

#include <algorithm>

#include "com/stream.h"
#include "geodatabase/objects3d.h"
#include "json/vocabulary.h"
#include "map/analyses.h"
#include "map/describe.h"
#include "networks/controller.h"
#include "sql/date_zone.h"
#include "xml/namespaces.h"

namespace kelvo {
namespace {

void AddIdentity(IMap* map, IMapLayer* layer, IJSONObject* json) {
  const LayerInfo& info = layer->Info();
  json->Put(c_id, info.id);
  json->Put(c_name, info.name);
  json->Put(c_type, info.type);
  json->Put("cimVersion", VersionToJSON(kCurrentDocumentVersion));
  // A layer at the top has no parent and gets no such key, just as one without sublayers gets no
  // list of them.
  if (const IMapLayer* parent = map->GetParent(layer)) {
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

// False for a layer without a place.
bool AddPlace(IMapLayer* layer, IJSONObject* json) {
  // The result matters to DescribeMapLayer, which adds a drawing only to a layer with a place.
  const std::optional<Envelope> extent = layer->GetVisibleExtent();
  if (!extent) return false;
  AddJSONExtent(*extent, "extent", json);
  AddJSONReference(extent->reference, "spatialReference", json);
  if (const auto model = HeightModel(extent->reference)) json->AddRaw("heightModelInfo", *model);
  return true;
}

void AddDrawing(IMapLayer* layer, IJSONObject* json) {
  const ComPtr<IJSONObject> drawing = MakeJSONObject(), renderer = MakeJSONObject();
  layer->Definition().renderer.WriteJSON(renderer);
  drawing->Put("renderer", renderer);
  json->Put("drawingInfo", drawing);
}

void AddTimeExtent(IMapLayer* layer, IJSONObject* json) {
  ComPtr<ITimeValue> span;
  try {
    span = layer->GetTimeExtent();
  } catch (const HResultError& error) {
    // A layer whose time extent fails with this error is still described, with its time fields but
    // without the extent. Any other error goes up to the caller.
    if (error.code != E_INVALID_SQL) throw;
  }
  if (!span) return;
  ComPtr<ITimeReference> reference;
  Date ends[2] = {};
  ThrowIfFailed(span->GetTimeReference(reference.Out()));
  ThrowIfFailed(span->GetStart(&ends[0]));
  ThrowIfFailed(span->GetEnd(&ends[1]));
  const DateZonePtr zone = DateZone::Of(reference);
  const ComPtr<IJSONArray> extent = MakeJSONArray();
  // The ends come as clock times of the layer's time reference and are turned to UTC by its zone.
  // Without a zone they are written as they stand.
  for (const Date date : ends) extent->Put(zone ? zone->ToUtc(ToMoment(date)) : ToMoment(date));
  json->Put("timeExtent", extent);
}

void AddTimeInfo(IMapLayer* layer, IJSONObject* json) {
  const LayerTime& time = layer->Definition().time;
  // The start field decides whether a layer has time at all; the end and the track are optional
  // additions to it.
  if (time.start.empty()) return;
  const ComPtr<IJSONObject> info = MakeJSONObject();
  info->Put("startTimeField", time.start);
  if (!time.end.empty()) info->Put("endTimeField", time.end);
  if (!time.track.empty()) info->Put("trackIdField", time.track);
  AddTimeExtent(layer, info);
  info->Put("timeInterval", time.interval);
  info->Put("timeIntervalUnits", TextOf(timeUnits, time.units));
  json->Put("timeInfo", info);
}

// One over a hidden field would give its name away.
ComPtr<IJSONArray> Indexes(const TableInfo& table, const MapFields& shown) {
  ComPtr<IJSONArray> indexes = MakeJSONArray();
  for (const Index& index : table.indexes) {
    std::vector<String> fields;
    // The positions in an index count the fields of the table, not the shown ones, so the names
    // must come from the table before they are looked up among the shown.
    for (const int field : index.fields) fields.push_back(table.fields[field].name);
    // A single hidden field drops the whole index: one over NAME and a hidden CODE is not listed
    // as an index over NAME, which would be untrue.
    if (std::any_of(fields.begin(), fields.end(), [&](const String& name) { return shown.Find(name) < 0; })) continue;
    const ComPtr<IJSONObject> entry = MakeJSONObject();
    entry->Put(c_name, index.name);
    entry->Put("fields", Join(fields, ","));
    entry->Put("isAscending", index.ascending);
    entry->Put("isUnique", index.unique);
    entry->Put(c_description, "");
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

ComPtr<IJSONObject> DescribeMapLayer(IMap* map, IMapLayer* layer) {
  ComPtr<IJSONObject> json = MakeJSONObject();
  AddIdentity(map, layer, json);
  ComPtr<ITable> table;
  try {
    // Done before the table is asked for, so that such a layer keeps its place in the description
    // even if GetTable throws.
    if (query<IControllerLayer>(layer)) AddPlace(layer, json);
    table = layer->GetTable();
  } catch (const HResultError&) {
  }
  // Reached without a table also after an error above, which is dropped on purpose: one layer with
  // broken data still shows its identity and does not spoil the answer.
  if (!table) return json;

  const TableInfoPtr info = table->Info();
  // The call does its work in the condition: it adds the extent and the reference, and tells
  // whether there is something to draw.
  if (AddPlace(layer, json)) AddDrawing(layer, json);
  AddTimeInfo(layer, json);
  json->Put("hasAttachments", info->attachments >= 0);
  json->Put("htmlPopupType", TextOf(htmlPopupTypes, layer->Info().popupType));
  json->Put("indexes", Indexes(*info, *layer->GetFields()));
  AddQueryCapabilities(json);
  // Asks the table itself, since the formats only make sense for a class of 3D objects.
  if (Is3DObjectClass(table)) Add3DFormats(json);
  return json;
}

ComPtr<IJSONObject> DescribeUpdates(IMapLayer* layer) {
  ComPtr<IJSONObject> json = MakeJSONObject();
  // Errors are not caught here, unlike in DescribeMapLayer, so the caller must expect them. A
  // layer that has no table gives an empty object.
  const ComPtr<ITable> table = layer->GetTable();
  if (!table) return json;
  if (const auto extent = layer->GetVisibleExtent()) AddJSONExtent(*extent, "extent", json);
  AddTimeInfo(layer, json);
  // Zero stands for no known edit. The key is then left out, so that clients do not take it for a
  // real date.
  if (const Date edited = table->GetLastEdit(); edited != 0) json->Put("lastEditDate", ToMoment(edited));
  return json;
}

}  // namespace kelvo
