/*
 * Turns the JSON entries of a map definition into LayerDefinition values, and fields and edit
 * templates back into JSON. ReadLayerEntry leads: it reads an entry's own members, settles
 * database, type and parent, appends the layer to one flat list and then calls itself for the
 * entries under "layers". Folder, database, parent id and table kind go down through EntryPlace,
 * while child ids come back up into subLayerIds. The readers count on entry.Reject not to return.
 */
#include "map/layer_entries.h"

#include "base/files.h"
#include "base/time.h"
#include "com/error_info.h"
#include "json/serialize.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

// ReadType returns the spelling that stands here, so later code can compare types exactly, as
// ReadLayerEntry does for c_GroupLayer.
constexpr const char* kEntryTypes[] = {c_FeatureLayer,
                                       c_AnnotationLayer,
                                       c_DimensionLayer,
                                       c_GroupLayer,
                                       c_SubTypeGroupLayer,
                                       c_SubTypeGroupTable,
                                       c_CatalogLayer,
                                       c_TableTypeName,
                                       c_PDLayerTypeName,
                                       c_TNLayerTypeName,
                                       c_UNLayerTypeName,
                                       c_TopologyLayerTypeName,
                                       c_NetworkDatasetLayerTypeName};

constexpr CodeText kPopupTypes[] = {
    {LayerInfo::kNoPopup, "none"}, {LayerInfo::kUrlPopup, "url"}, {LayerInfo::kTextPopup, "text"}};

// A missing member leaves *code as the caller set it. Case does not count in the match, and an
// unknown text must end at Reject, since the last line dereferences the result.
void ReadCode(EntryReader& entry, std::string_view key, CodeTable table, int32_t* code) {
  String text;
  if (!entry.Read(key, &text)) return;
  const std::optional<int32_t> found = CodeOfNoCase(table, text);
  if (!found) entry.Reject(key, Format("cannot be '%s'", text));
  *code = *found;
}

String ReadType(EntryReader& entry, const char* otherwise) {
  String text = otherwise;
  entry.Read("type", &text);
  for (const char* type : kEntryTypes) {
    if (EqualNoCase(type, text)) return type;
  }
  entry.Reject("type", "is no layer type");
}

void ReadInfo(EntryReader& entry, int32_t highestId, LayerInfo* info) {
  if (!entry.ReadWithin("id", 0, highestId, &info->id)) entry.Reject("id", "is missing");
  entry.Read("name", &info->name);
  entry.Read("description", &info->description);
  entry.Read("copyright", &info->copyright);
  entry.Read("visible", &info->visible);
  entry.Read("minScale", &info->minScale);
  entry.Read("maxScale", &info->maxScale);
  entry.Read("definition", &info->definition);
  entry.Read("displayField", &info->displayField);
  entry.Read("floorField", &info->floorField);
}

MapField ReadField(EntryReader& entry) {
  MapField field;
  if (!entry.Read("name", &field.name)) entry.Reject("name", "is missing");
  entry.Read("alias", &field.alias);
  entry.Read("visible", &field.visible);
  entry.Read("editable", &field.editable);
  return field;
}

LayerTime ReadLayerTime(EntryReader& entry) {
  LayerTime time;
  entry.Read("start", &time.start);
  entry.Read("end", &time.end);
  entry.Read("track", &time.track);
  entry.Read("interval", &time.interval);
  ReadCode(entry, "units", timeUnits, &time.units);
  ReadTimeZone(entry, "timeZone", &time.timeZone);
  return time;
}

EditTemplate ReadTemplate(EntryReader& entry) {
  EditTemplate read;
  if (!entry.Read("name", &read.name)) entry.Reject("name", "is missing");
  entry.Read("description", &read.description);
  entry.Read("tags", &read.tags);
  entry.Read("tool", &read.tool);
  entry.Read("thumbnail", &read.thumbnail);
  if (ComPtr<IJSONObject> values; entry.Read("values", &values)) {
    ThrowIfFailed(CreatePropertySet(read.values.Out()));
    FromJSON(values, read.values);
  }
  return read;
}

void ReadPresentation(EntryReader& entry, LayerDefinition* layer) {
  entry.ReadEach("fields", [&](EntryReader& field) { layer->fields.push_back(ReadField(field)); });
  entry.ReadObject("time", [&](EntryReader& time) { layer->time = ReadLayerTime(time); });
  ReadTimeZone(entry, "preferredTimeZone", &layer->preferredTimeZone);
  entry.ReadObject("popup", [&](EntryReader& popup) {
    ReadCode(popup, "type", kPopupTypes, &layer->info.popupType);
    popup.Read("content", &layer->popupContent);
  });
  // The default symbol depends on the layer's id, so ReadInfo has to run first. It goes in before
  // the entry's renderer is read, because that one replaces the whole renderer, symbol included.
  layer->renderer.symbol = DefaultSymbol(layer->info.id);
  entry.ReadObject("renderer", [&](EntryReader& renderer) { layer->renderer = ReadRenderer(renderer); });
  entry.ReadEach("templates", [&](EntryReader& element) { layer->templates.push_back(ReadTemplate(element)); });
}

// Children have entries of their own, so "layers" is dropped. The database is written in because
// it may come from a parent, and the copy has to stand without that parent.
String EntryByItself(IJSONObject* entry, const String& database) {
  const ComPtr<IJSONObject> copy = MakeJSONObject();
  for (auto& [key, node] : entry->Members()) {
    if (key != "layers") copy->Put(key, node.Value());
  }
  copy->Put("database", database);
  return copy->ToText();
}

}  // namespace

void ReadLayerEntry(EntryReader& entry, const EntryPlace& place, std::vector<LayerDefinition>* layers) {
  LayerDefinition layer;
  ReadInfo(entry, place.highestId, &layer.info);
  ReadPresentation(entry, &layer);
  layer.database = ReadDatabase(entry, place.folder, place.database);
  const bool hasData = entry.Read("source", &layer.source) && !layer.source.empty();
  if (hasData && layer.database.empty()) entry.Reject("database", "is missing, here and in the map");
  for (const char* key : {"definition", "fields"}) {
    if (!hasData && entry.Value(key).Type() != VT_EMPTY)
      entry.Reject(key, "stands on a group, which has no rows: give it to each of its layers");
  }
  if (layer.info.name.empty()) layer.info.name = layer.source;
  // The default type follows the place first: an entry among the tables is a table, then a source
  // makes a feature layer, and the rest are groups. A type in the entry wins over these, so
  // isGroup below is taken from the type and not from hasData.
  layer.info.type = ReadType(entry, place.isTable ? c_TableTypeName : hasData ? c_FeatureLayer : c_GroupLayer);
  layer.info.parentId = place.parentId;
  layer.info.isTable = place.isTable;
  layer.info.isGroup = layer.info.type == c_GroupLayer;
  layer.entry = EntryByItself(entry.Entry(), layer.database);

  // The layer is found again by index, because the nested calls append to the same vector and may
  // move its elements. With 3 layers already listed, this one is at 3; if its first child is at 4
  // and a grandchild at 5, the next child is at 6, and subLayerIds gets the ids at 4 and 6.
  const size_t position = layers->size();
  // Built before the push, which moves the database out of the layer.
  const EntryPlace below{place.folder, layer.database, layer.info.id, place.isTable};
  layers->push_back(std::move(layer));
  entry.ReadEach("layers", [&](EntryReader& child) {
    const size_t childPosition = layers->size();
    ReadLayerEntry(child, below, layers);
    (*layers)[position].info.subLayerIds.push_back((*layers)[childPosition].info.id);
  });
  if (!hasData && layers->size() == position + 1) entry.Reject("source", "is missing, and the layer has no children");
}

String ReadDatabase(EntryReader& entry, std::string_view folder, const String& otherwise) {
  String named;
  if (!entry.Read("database", &named) || named.empty()) return otherwise;
  // A relative name hangs on the folder, and an absolute one replaces it. The dots are resolved in
  // the text alone: folder /maps/city with ../data/a.gdb gives /maps/data/a.gdb.
  String absolute = std::filesystem::absolute(path(folder) / PathOf(named)).lexically_normal();
  entry.Entry()->Put("database", absolute);
  return absolute;
}

// The reference is made just to test the name and is then dropped; an empty name passes and means
// no zone. The error information of a failed test is cleared first, so that it does not linger
// beside Reject's own message.
void ReadTimeZone(EntryReader& entry, std::string_view key, String* zone) {
  ComPtr<ITimeReference> reference;
  if (entry.Read(key, zone) && !zone->empty() && Failed(CreateTimeReference(*zone, reference.Out()))) {
    ClearErrorInfo();
    entry.Reject(key, Format("names the unknown time zone '%s'", *zone));
  }
}

ComPtr<IJSONArray> FieldEntries(std::span<const MapField> fields) {
  ComPtr<IJSONArray> entries = MakeJSONArray();
  for (const MapField& field : fields) {
    const ComPtr<IJSONObject> entry = MakeJSONObject();
    entry->Put(c_name, field.name);
    entry->Put("alias", field.alias);
    entry->Put("visible", field.visible);
    entry->Put("editable", field.editable);
    entries->Put(entry);
  }
  return entries;
}

ComPtr<IJSONArray> TemplateEntries(std::span<const EditTemplate> templates) {
  ComPtr<IJSONArray> entries = MakeJSONArray();
  for (const EditTemplate& written : templates) {
    const ComPtr<IJSONObject> entry = MakeJSONObject();
    entry->Put(c_name, written.name);
    entry->Put(c_description, written.description);
    entry->Put("tags", written.tags);
    entry->Put("tool", written.tool);
    // Unset values and thumbnails are left out, whereas the other members are written even when
    // empty.
    if (written.values) entry->Put("values", written.values);
    if (written.thumbnail) entry->Put("thumbnail", written.thumbnail);
    entries->Put(entry);
  }
  return entries;
}

}  // namespace kelvo
