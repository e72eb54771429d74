#pragma once

#include <span>

#include "json/entry_reader.h"
#include "map/definition.h"

// Reads the layers of a map definition.
namespace kelvo {

// The ids above it are those of a network's system layers.
inline constexpr int32_t kHighestLayerId = 499'999;

// Where an entry stands in its document.
struct EntryPlace {
  String folder;
  // The one that it reads unless it names its own.
  String database;
  int32_t parentId = -1;
  bool isTable = false;
  int32_t highestId = kHighestLayerId;
};

// Appends the layer or table, then its children. Paths in the entry are made absolute on the way.
void ReadLayerEntry(EntryReader& entry, const EntryPlace& place, std::vector<LayerDefinition>* layers);

// The entry's "database" as an absolute path, which also replaces the member; `otherwise` when it names none.
String ReadDatabase(EntryReader& entry, std::string_view folder, const String& otherwise);
// Refuses a name that is no time zone.
void ReadTimeZone(EntryReader& entry, std::string_view key, String* zone);

// The values of an entry's "fields" and "templates".
ComPtr<IJSONArray> FieldEntries(std::span<const MapField> fields);
ComPtr<IJSONArray> TemplateEntries(std::span<const EditTemplate> templates);

}  // namespace kelvo
