/*
 * Reads a map definition from a JSON document or from one made for a database. Load settles the
 * path, picks the document, has Parse turn it into a MapDefinition and finally takes a missing
 * time zone from the data. Parse hands one EntryReader through a chain of functions, which take
 * their members and reject bad values by name. Order matters in places: two limits default to
 * multiples of the first, and tables are checked against the ids of layers.
 */
#include "map/definition.h"

#include <algorithm>
#include <limits>

#include "base/files.h"
#include "base/sqlite.h"
#include "com/error_info.h"
#include "com/stream.h"
#include "geodatabase/dates.h"
#include "geometry/encoding.h"
#include "json/written_document.h"
#include "map/automatic_definition.h"
#include "map/databases.h"
#include "map/foreign_data.h"
#include "map/layer_entries.h"

namespace kelvo {
namespace {

constexpr const char* kDocumentMembers[] = {"Title", "Author", "Comments", "Subject", "Category", "Keywords"};

void ReadTexts(EntryReader& document, MapInfo* info) {
  if (!document.Read("name", &info->name) || info->name.empty()) info->name = "Map";
  document.Read("description", &info->description);
  document.Read("serviceDescription", &info->serviceDescription);
  document.Read("copyright", &info->copyright);
  document.ReadObject("document", [&](EntryReader& entry) {
    ThrowIfFailed(CreatePropertySet(info->documentInfo.Out()));
    for (const char* name : kDocumentMembers) {
      String text;
      entry.Read(name, &text);
      // An absent member is still set, as an empty text, so a "document" object gives all six
      // properties.
      ThrowIfFailed(info->documentInfo->SetProperty(name, text));
    }
  });
}

// Turns an HResultError from `read` into a rejection that names the member. Reject must not
// return, since no value follows it.
template <class Read>
auto ReadMember(EntryReader& document, std::string_view key, std::string_view reason, Read&& read) {
  try {
    return read(document.Value(key));
  } catch (const HResultError&) {
    document.Reject(key, reason);
  }
}

void ReadPlace(EntryReader& document, MapDefinition* map) {
  map->reference = ReadMember(document, "spatialReference", "is no known coordinate system",
                              [](const Variant& json) { return ReadReference(json); });
  map->transformations =
      ReadMember(document, "transformations", "names an unknown transformation", ReadTransformations);
  ComPtr<IJSONArray> corners;
  if (!document.Read("extent", &corners)) return;
  Envelope& extent = map->initialExtent;
  int32_t i = 0;
  for (double* ordinate : {&extent.xMin, &extent.yMin, &extent.xMax, &extent.yMax}) corners->Get(i++, ordinate);
  // Four corners are asked for whatever the length of the list, so the count has to be checked as
  // well.
  if (corners->Count() != 4 || extent.IsEmpty()) document.Reject("extent", "must be [xMin, yMin, xMax, yMax]");
}

void ReadZones(EntryReader& document, MapDefinition* map) {
  // "unknown" is not read as the name of a zone. It is kept as a flag and `timeZone` stays empty,
  // so TakeZoneOfData needs the flag to tell this from a map that names none.
  map->datesInUnknownTimeZone = EqualNoCase(document.Value("timeZone").Text(), "unknown");
  if (!map->datesInUnknownTimeZone) ReadTimeZone(document, "timeZone", &map->timeZone);
  ReadTimeZone(document, "preferredTimeZone", &map->preferredTimeZone);
}

void ReadLimits(EntryReader& document, MapDefinition* map) {
  // Defaults are computed in 64 bits and then capped: for a maxRecordCount of 1500000000, twice
  // that is 3000000000, which becomes 2147483647.
  const auto limit = [&](std::string_view key, int64_t otherwise) {
    auto count = static_cast<int32_t>(std::min<int64_t>(otherwise, std::numeric_limits<int32_t>::max()));
    if (document.Read(key, &count) && count < 1) document.Reject(key, "must be above 0");
    return count;
  };
  // Has to be read first, as both defaults below are multiples of it: 2000 gives 4000 and 8000.
  map->maxRecordCount = limit("maxRecordCount", map->maxRecordCount);
  map->standardMaxRecordCount = limit("standardMaxRecordCount", int64_t{2} * map->maxRecordCount);
  map->tileMaxRecordCount = limit("tileMaxRecordCount", int64_t{4} * map->maxRecordCount);
  document.Read("maxRecordCountFactor", &map->maxRecordCountFactor);
  if (map->maxRecordCountFactor <= 0) document.Reject("maxRecordCountFactor", "must be above 0");
}

template <class Value>
void ReadNamedValues(EntryReader& document, std::string_view key, std::map<String, Value, NoCaseLess>* values) {
  document.ReadObject(key, [&](EntryReader& entry) {
    for (const String& name : entry.Keys()) {
      // Names that differ only in case share one entry, and the one read last wins.
      if (Value value{}; entry.Read(name, &value)) (*values)[name] = value;
    }
  });
}

void ReadLayers(EntryReader& document, std::string_view folder, MapDefinition* map) {
  EntryPlace place{String(folder), ReadDatabase(document, folder, {})};
  // One set serves both lists, so a table cannot take the id of a layer.
  std::set<int32_t> ids;
  const auto read = [&](std::string_view key, std::vector<LayerDefinition>* list) {
    document.ReadEach(key, [&](EntryReader& entry) {
      size_t next = list->size();
      ReadLayerEntry(entry, place, list);
      // One entry may add several definitions, its own and those of its children, so all from
      // `next` on are checked.
      for (; next < list->size(); ++next) {
        const int32_t id = (*list)[next].info.id;
        if (!ids.insert(id).second) entry.Reject("id", Format("or that of a child uses %d a second time", id));
      }
    });
  };
  read("layers", &map->layers);
  // The lambda holds `place` by reference, so this affects the second call only as long as layers
  // are read before it.
  place.isTable = true;
  read("tables", &map->tables);
}

bool IsDatabase(const path& file) {
  std::error_code ignored;
  // Any directory counts as a database. With the error code, a missing path is simply no directory
  // instead of an exception.
  return std::filesystem::is_directory(file, ignored) || IsSqliteFile(file.native());
}

// Data in a format that is not served, GeoJSON among them.
bool IsOtherData(const path& file, std::string_view text) {
  const auto has = [&](std::string_view word) { return text.find(word) != text.npos; };
  // A .json file without the marker passes unless it is a feature collection, and Parse then says
  // what is missing. With any other extension it counts as foreign data.
  return !has("\"kelvoMap\"") && (file.extension() != ".json" || has("\"FeatureCollection\""));
}

String ReadJson(const path& file) {
  String bytes, json;
  const auto read = [&] {
    // A file that does not look like JSON is not read whole. It yields an empty text, which
    // IsOtherData then takes for foreign data.
    return file.extension() == ".json" || BeginsAsObject(file) ? ReadWholeFile(file) : String();
  };
  if (Failed(GuardedOut(&bytes, read))) Fail(E_INVALIDARG);
  const HRESULT decoded = GuardedOut(&json, [&] { return DecodeText(bytes); });
  if (Failed(decoded) || IsOtherData(file, json)) RefuseForeignData(file, json);
  return json;
}

String DocumentOf(const path& database) {
  try {
    return MakeAutomaticDefinition(database);
  } catch (const HResultError& error) {
    // The code becomes E_FAIL whatever it was, while the text is kept.
    Fail(E_FAIL, error.text);
  }
}

// A copy knows the zone of its service's dates, for a map that names none. What cannot be opened is told to whoever
// asks for its layers.
void TakeZoneOfData(MapDefinition* map) {
  if (!map->timeZone.empty() || map->datesInUnknownTimeZone) return;
  for (const std::vector<LayerDefinition>* list : {&map->layers, &map->tables}) {
    for (const LayerDefinition& layer : *list) {
      if (layer.database.empty()) continue;
      try {
        // Only the first layer or table with a database is asked, even when that cannot be opened.
        // UTC is not stored, since an empty zone already means it.
        const String zone = ZoneOfFile(Databases().Open(layer.database));
        if (zone != "UTC") map->timeZone = zone;
      } catch (const HResultError&) {
      }
      return;
    }
  }
}

template <class Read>
auto ReadFrom(std::string_view name, Read read) {
  // Clears what an earlier call left behind, so that the reason given below belongs to this one.
  ClearErrorInfo();
  try {
    path file = std::filesystem::absolute(name).lexically_normal();
    // A trailing slash leaves no file name: "maps/city.gdb/" becomes "maps/city.gdb", whose parent
    // is then the folder "maps".
    if (!file.has_filename()) file = file.parent_path();
    return read(file);
  } catch (...) {
    const HRESULT result = ResultOfException();
    const String reason = ErrorInfoText(TakeErrorInfo().value_or(ErrorInfo{}));
    Fail(result, Format("The map %s cannot be read. %s", name, reason));
  }
}

}  // namespace

MapDefinition MapDefinition::Load(std::string_view name, std::string_view document) {
  return ReadFrom(name, [&](const path& file) {
    // A given document replaces the reading of the file, but the path still sets the folder in
    // which relative databases are looked for.
    String json(document);
    if (json.empty()) json = IsDatabase(file) ? DocumentOf(file) : ReadJson(file);
    MapDefinition map = Parse(json, file.parent_path().native());
    TakeZoneOfData(&map);
    return map;
  });
}

String MapDefinition::ReadDocument(std::string_view name) {
  return ReadFrom(name, [](const path& file) { return IsDatabase(file) ? String() : ReadJson(file); });
}

MapDefinition MapDefinition::Parse(std::string_view text, std::string_view folder) {
  ComPtr<IJSONObject> json;
  if (Failed(GuardedOut(&json, [&] { return ParseWritten(text); }))) Fail(E_FAIL);
  EntryReader document(json, "");
  // Checked before the other members, so that a file of another kind is refused for this and not
  // for some detail.
  if (int32_t format = 0; !document.Read("kelvoMap", &format) || format != 1) {
    document.Reject("kelvoMap", "must be 1, unless this is a host configuration: that has services");
  }

  MapDefinition map;
  ReadTexts(document, &map.info);
  ReadPlace(document, &map);
  ReadZones(document, &map);
  ReadLimits(document, &map);
  document.Read("indoors", &map.indoors);
  ReadNamedValues(document, "costUnits", &map.costUnits);
  ReadNamedValues(document, "properties", &map.properties);
  ReadLayers(document, folder, &map);
  // Has to follow all the reads above, since it refuses the members that none of them asked for.
  document.RefuseOtherMembers();
  return map;
}

}  // namespace kelvo
