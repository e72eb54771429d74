// The table of asset maps, and their JSON form.
#include <algorithm>

#include "geodatabase/controllers.h"
#include "geodatabase/each_row.h"
#include "geodatabase/objects3d/layout.h"
#include "geodatabase/workspace.h"
#include "json/parameters.h"
#include "json/vocabulary.h"
#include "json/writer.h"

namespace kelvo {

using namespace objects3d;

namespace {

// What ReadText demands of a member: nothing, so that it may be absent or null, a text that is not
// empty, or a text that GuidOf can read.
enum class Need { Nothing, Text, Guid };

struct MappedText {
  const char* key;
  String AssetMapping::* value;
  Need need = Need::Nothing;
};

// ReadJSON and WriteJSON both walk this table, so a member added here is checked, read and written
// alike. Its key also belongs in kAssetMapNames, which is a list of its own.
constexpr MappedText kTexts[] = {
    {c_globalId, &AssetMapping::globalId, Need::Guid},
    {c_parentGlobalId, &AssetMapping::parentGlobalId, Need::Guid},
    {c_assetName, &AssetMapping::assetName, Need::Text},
    {c_assetHash, &AssetMapping::assetHash, Need::Text},
    {c_assetType, &AssetMapping::assetType},
    {c_assetURL, &AssetMapping::url},
    {"conversionStatus", &AssetMapping::conversionStatus},
    {"sourceHash", &AssetMapping::sourceHash},
};

// Unlike some of the texts, none of these is required: an absent or null number leaves the member
// as it was.
constexpr std::pair<const char*, int32_t AssetMapping::*> kNumbers[] = {{"flags", &AssetMapping::flags},
                                                                        {c_size, &AssetMapping::size},
                                                                        {"seqNo", &AssetMapping::seqNo},
                                                                        {"complexity", &AssetMapping::complexity}};

bool IsAbsent(JSONKind kind) { return kind == JSONKind::absent || kind == JSONKind::null; }

// Judges the text as it stands after reading, so a required member that is absent from the JSON
// passes if the caller's mapping already holds a good value. An optional one fails only on a wrong
// kind: "sourceHash": 5 is refused, null keeps the old value, and "" clears it.
bool ReadText(IJSONObject* json, const MappedText& member, String* text) {
  const JSONKind kind = json->Kind(member.key);
  if (kind == JSONKind::text) *text = Member<String>(json, member.key).value_or("");
  if (member.need == Need::Guid) return GuidOf(*text).has_value();
  return member.need == Need::Text ? !text->empty() : kind == JSONKind::text || IsAbsent(kind);
}

// Missing columns stay empty.
AssetMapping FromRow(const Fields& fields, const Cell* row) {
  AssetMapping mapping;
  ForEachMapColumn(mapping, [&]<class T>(const char* name, FieldType, T& value) {
    const int position = fields.Find(name);
    if (position < 0) return;
    // The branch is chosen at compile time by the type of the member. A number is taken from an
    // integer cell only, so a null in the table leaves the member's default.
    if constexpr (std::same_as<T, String>) {
      value = row[position].View();
    } else if (row[position].kind == Cell::Int) {
      value = static_cast<T>(row[position].i);
    }
  });
  return mapping;
}

void StoreMapping(const AssetMapping& mapping, IRow* row) {
  ForEachMapColumn(mapping, [&](const char* name, FieldType type, const Variant& value) {
    // A row that already has an id keeps its global id; it is put only into a new row, whose id is
    // still negative.
    if (type == FieldType::GlobalID && row->Id() >= 0) return;
    // Empty texts are stored as null. An asset that was not generated thus has a null source hash,
    // not an empty one.
    const bool isEmpty = value.IsText() && value.Text().empty();
    row->PutValue(row->GetFields().Find(name), isEmpty ? nullptr : value);
  });
  row->Store();
}

// The bytes must be there, since the size is taken from them. The source hash ties a generated
// file to the main asset it was made from. Of the asset's flags just the bits in kFlagsOfClient
// pass; kGenerated is added here from isGenerated.
AssetMapping MappingOf(const Asset& asset, const String& owner, const Asset& main) {
  return {.globalId = asset.globalId,
          .parentGlobalId = owner,
          .assetName = asset.name,
          .assetHash = asset.hash,
          .assetType = asset.type,
          .sourceHash = asset.isGenerated ? main.hash : "",
          .flags = (asset.flags & AssetMapping::kFlagsOfClient) | (asset.isGenerated ? AssetMapping::kGenerated : 0),
          .size = static_cast<int32_t>(asset.data->size())};
}

// By global id. A generated file takes over the row of the one that it replaces, so that to the history it is the same.
std::map<String, ComPtr<IRow>> TakeOverRows(ITable* maps, const String& owner, AssetList* assets) {
  std::map<String, ComPtr<IRow>> kept;
  const ComPtr<ICursor> cursor = maps->Search({.keyField = kParentGlobalId, .keys = {owner}}, false);
  ForEachRow(*cursor, [&](const Cell* cells, int64_t id) {
    const AssetMapping stored = FromRow(cursor->GetFields(), cells);
    // An asset with a global id claims the row of that id, compared as GUIDs and not as texts. One
    // without claims a generated row of its own type. As it then has an id, it cannot claim a
    // second such row, which is deleted unless another asset takes it.
    const auto heir = std::ranges::find_if(*assets, [&](const Asset& asset) {
      return asset.globalId.empty() ? stored.IsGenerated() && asset.type == stored.assetType
                                    : GuidOf(asset.globalId) == GuidOf(stored.globalId);
    });
    const ComPtr<IRow> row = maps->GetRow(id);
    if (heir == assets->end()) return row->Delete();
    // Takes the stored spelling of the id, because that is the key in `kept` and ReplaceMaps looks
    // it up as plain text.
    heir->globalId = stored.globalId;
    kept[stored.globalId] = row;
  });
  return kept;
}

void ReplaceMaps(ITable* maps, const String& owner, AssetList* assets) {
  const auto main = std::ranges::find_if(*assets, &Asset::IsMain);
  // Refused before any row is touched: without a main asset the generated files would have no
  // source hash.
  if (main == assets->end()) Fail(E_INVALIDARG);
  std::map<String, ComPtr<IRow>> kept = TakeOverRows(maps, owner, assets);
  for (Asset& asset : *assets) {
    // Only after TakeOverRows, which tells by the empty id that an asset may inherit a row. A
    // fresh id finds nothing in `kept` and so leads to a new row.
    if (asset.globalId.empty()) asset.globalId = GuidText(NewGuid());
    // A second asset with the same id is inserted, which the table refuses.
    const ComPtr<IRow> row = std::exchange(kept[asset.globalId], nullptr);
    StoreMapping(MappingOf(asset, owner, *main), row ? row : maps->CreateRow());
  }
}

}  // namespace

constinit const ParameterName kAssetMapNames[] = {
    {c_globalId}, {c_parentGlobalId},   {c_assetName},  {c_assetHash}, {c_assetType},
    {c_assetURL}, {"conversionStatus"}, {"sourceHash"}, {"flags"},     {c_size},
    {"seqNo"},    {"complexity"},       {kAnyName}};

// Stops at the first member at fault, texts before numbers, and names it in `failedKey`. What was
// read up to then stays in the mapping, so after a failure it is not to be used.
HRESULT ReadJSON(IJSONObject* json, AssetMapping* mapping, String* failedKey) {
  const auto refuse = [&](const char* key) {
    *failedKey = key;
    return E_INVALIDARG;
  };
  for (const MappedText& member : kTexts) {
    if (!ReadText(json, member, &(mapping->*member.value))) return refuse(member.key);
  }
  for (const auto& [key, number] : kNumbers) {
    if (!IsAbsent(json->Kind(key)) && !json->Get(key, &(mapping->*number))) return refuse(key);
  }
  return S_OK;
}

// Empty texts are left out, while numbers are written even when they are 0.
void WriteJSON(const AssetMapping& mapping, JSONWriter& writer) {
  writer.StartObject();
  for (const MappedText& member : kTexts) {
    if (const String& text = mapping.*member.value; !text.empty()) writer.Write(member.key, text);
  }
  for (const auto& [key, number] : kNumbers) writer.Write(key, mapping.*number);
  writer.EndObject();
}

// The empty mapping only serves to walk the columns. Those that the table lacks are skipped, and
// the rest come in the order of ForEachMapColumn, not of the table.
Fields Objects3D::AssetMapFields() const {
  const TableInfoPtr info = m_maps->Info();
  Fields fields;
  const AssetMapping any;
  ForEachMapColumn(any, [&](const char* name, FieldType, const auto&) {
    if (const int position = info->fields.Find(name); position >= 0) fields.Add(info->fields[position]);
  });
  return fields;
}

std::vector<AssetMapping> Objects3D::GetAssetMaps(std::span<const String> owners) const {
  std::vector<AssetMapping> mappings;
  // No features means no asset maps, and this spares a search with an empty list of keys.
  if (owners.empty()) return mappings;
  const ComPtr<ICursor> cursor = m_maps->Search({.keyField = kParentGlobalId, .keys = {owners.begin(), owners.end()}});
  ForEachRow(*cursor, [&](const Cell* row) { mappings.push_back(FromRow(cursor->GetFields(), row)); });
  return mappings;
}

// Only generated files are stored here; the others are merely named by their hash in the asset
// maps, so storing them is up to the caller. Every asset needs its bytes all the same, for the
// size. The global ids that are inherited or newly made are written back into `assets`.
void Objects3D::WriteObject(const String& owner, AssetList* assets) const {
  AssetList generated;
  std::ranges::copy_if(*assets, std::back_inserter(generated), &Asset::isGenerated);
  AllOrNothing(m_maps->GetWorkspace(), [&] {
    StoreAssets(generated);
    ReplaceMaps(m_maps, owner, assets);
  });
}

}  // namespace kelvo
