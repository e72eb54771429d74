#include "map/map_server.h"

#include <algorithm>
#include <limits>

#include "base/files.h"
#include "com/error_info.h"
#include "map/layer_description.h"
#include "map/map_object.h"
#include "map/popups.h"

namespace kelvo {

ComPtr<IMap> IMapServer::GetMap() {
  ComPtr<IMap> map;
  ThrowIfFailed(GetMap(map.Out()));
  return map;
}

ComPtr<IMapLayer> IMapServer::GetLayer(int32_t id) {
  ComPtr<IMapLayer> layer;
  ThrowIfFailed(GetLayer(id, layer.Out()));
  return layer;
}

ComPtr<IJSONObject> IMapServer::DescribeLayer(int32_t id) {
  ComPtr<IJSONObject> description;
  ThrowIfFailed(DescribeLayer(id, description.Out()));
  return description;
}

int32_t IMapServer::GetMaxRecordCount(int32_t resultType) {
  int32_t count = 0;
  ThrowIfFailed(GetMaxRecordCount(0, resultType, true, &count));
  return count;
}

ComPtr<ITimeReference> IMapServer::GetTimeReference(int32_t id) {
  ComPtr<ITimeReference> reference;
  ThrowIfFailed(GetTimeReference(id, reference.Out()));
  return reference;
}

MapServer::MapServer(MapServerSettings settings) : m_settings(std::move(settings)) {}

MapServer::~MapServer() = default;

void MapServer::TakeMap(MapDefinition definition) const {
  m_map = Make<Map>(std::move(definition));
  m_map->PutOwnership(m_ownership);
}

Map* MapServer::OpenMap() const noexcept {
  if (m_map) return m_map;
  Ignore(Guarded([&] {
    if (m_path.empty()) Fail(E_FAIL, "No map is loaded.");
    TakeMap(MapDefinition::Load(m_path));
  }));
  return m_map;
}

Map& MapServer::LoadedMap() const {
  if (!OpenMap()) Fail(E_FAIL);
  return *m_map;
}

HRESULT MapServer::Load(std::string_view path) noexcept {
  return Guarded([&] {
    TakeMap(MapDefinition::Load(path));
    m_path = std::filesystem::absolute(path).lexically_normal();
  });
}

HRESULT MapServer::Load(MapDefinition definition) noexcept {
  return Guarded([&] {
    TakeMap(std::move(definition));
    m_path.clear();
  });
}

HRESULT MapServer::GetDefaultMapName(String* name) noexcept {
  return GuardedOut(name, [&] { return LoadedMap().Info().name; });
}

HRESULT MapServer::GetMap(IMap** map) noexcept {
  return GuardedOut(map, [&] { return ComPtr<Map>(&LoadedMap()); });
}

HRESULT MapServer::GetLayer(int32_t id, IMapLayer** layer) noexcept {
  return GuardedOut(layer, [&] { return ComPtr<MapLayer>(LoadedMap().Find(id)); });
}

HRESULT MapServer::DescribeLayers(IJSONArray** layers, IJSONArray** tables) noexcept {
  if (!layers || !tables) return E_POINTER;
  *layers = *tables = nullptr;
  return Guarded([&] {
    Map& map = LoadedMap();
    ComPtr<IJSONArray> ofLayers = MakeJSONArray(), ofTables = MakeJSONArray();
    for (const auto& [id, layer] : map.ById()) {
      (layer->Info().isTable ? ofTables : ofLayers)->Put(DescribeMapLayer(&map, layer));
    }
    *layers = ofLayers.Detach();
    *tables = ofTables.Detach();
  });
}

HRESULT MapServer::DescribeLayer(int32_t id, IJSONObject** description) noexcept {
  return GuardedOut(description, [&] {
    Map& map = LoadedMap();
    MapLayer* layer = map.Find(id);
    return layer ? DescribeMapLayer(&map, layer) : nullptr;
  });
}

HRESULT MapServer::QueryPopups(int32_t id, std::string_view version, ILongArray* objectIds,
                               IStringArray** texts) noexcept {
  if (!objectIds) return E_POINTER;
  return GuardedOut(texts, [&] {
    LoadedMap();
    return MakePopups(this, id, version, objectIds->Items());
  });
}

std::optional<String> MapServer::Setting(std::string_view name) const {
  if (std::optional<String> ofService = Property<String>(m_settings.properties, name)) return ofService;
  const Map* map = OpenMap();
  if (!map) return std::nullopt;
  const MapDefinition& definition = map->Definition();
  if (const auto found = definition.properties.find(name); found != definition.properties.end()) return found->second;
  if (definition.timeZone.empty()) return std::nullopt;
  if (EqualNoCase(name, "dateFieldsTimezoneID")) return definition.timeZone;
  if (EqualNoCase(name, "dateFieldsRespectsDayLightSavingTime")) return "true";
  return std::nullopt;
}

HRESULT MapServer::GetProperty(std::string_view name, Variant* value) noexcept {
  if (!value) return E_POINTER;
  return Guarded([&] {
    LoadedMap();
    const std::optional<String> text = Setting(name);
    *value = text ? Variant(*text) : Variant();
    return text ? S_OK : E_FAIL;
  });
}

HRESULT MapServer::GetOutputFolder(String* folder, String* url) noexcept {
  if (!folder || !url) return E_POINTER;
  return Guarded([&] {
    LoadedMap();
    if (m_settings.outputFolder.empty()) {
      TempFolder own;
      own.Keep();
      m_settings.outputFolder = m_settings.outputUrl = own.Path() / "";
    }
    *folder = m_settings.outputFolder;
    *url = m_settings.outputUrl;
  });
}

HRESULT MapServer::GetMaxRecordCount(int32_t, int32_t resultType, bool, int32_t* count) noexcept {
  return GuardedOut(count, [&] {
    const MapDefinition& limits = LoadedMap().Definition();
    return resultType == 1   ? limits.standardMaxRecordCount
           : resultType == 2 ? limits.tileMaxRecordCount
                             : limits.maxRecordCount;
  });
}

HRESULT MapServer::GetMaxRecordCountFactor(float* factor) noexcept {
  return GuardedOut(factor, [&] {
    const double wanted = LoadedMap().Definition().maxRecordCountFactor;
    return static_cast<float>(std::min<double>(wanted, std::numeric_limits<float>::max()));
  });
}

HRESULT MapServer::GetCostUnits(std::string_view key, double* units) noexcept {
  if (!units) return E_POINTER;
  return Guarded([&] {
    const auto& costs = LoadedMap().Definition().costUnits;
    const auto found = costs.find(key);
    *units = found == costs.end() ? 0 : found->second;
    return found == costs.end() ? S_FALSE : S_OK;
  });
}

HRESULT MapServer::GetTimeReference(int32_t id, ITimeReference** reference) noexcept {
  return GuardedOut(reference, [&] {
    Map& map = LoadedMap();
    const MapLayer* layer = map.Find(id);
    return TimeReferenceOf(layer ? layer->Definition().time.timeZone : map.Definition().timeZone);
  });
}

HRESULT MapServer::GetPreferredTimeReference(int32_t id, ITimeReference** reference) noexcept {
  return GuardedOut(reference, [&] {
    Map& map = LoadedMap();
    const MapLayer* layer = map.Find(id);
    return TimeReferenceOf(layer ? layer->Definition().preferredTimeZone : map.Definition().preferredTimeZone);
  });
}

bool MapServer::DatesInUnknownTimeZone() const noexcept {
  return OpenMap() && m_map->Definition().datesInUnknownTimeZone;
}

bool MapServer::IsIndoors() const noexcept { return OpenMap() && m_map->Definition().indoors; }

int32_t MapServer::ConnectionCheckInterval() const noexcept {
  const int64_t seconds = LeadingInteger(Setting("connectionCheckInterval").value_or(""));
  return static_cast<int32_t>(std::clamp<int64_t>(seconds, 0, std::numeric_limits<int32_t>::max()));
}

void MapServer::PutOwnership(const OwnershipAccess& ownership) noexcept {
  m_ownership = ownership;
  if (m_map) m_map->PutOwnership(ownership);
}

HRESULT MapServer::GetClassID(Guid* classId) noexcept {
  if (!classId) return E_POINTER;
  *classId = kClass;
  return S_OK;
}

HRESULT MapServer::Load(IStream* stream) noexcept {
  RETURN_IF_FAILED(ReadValue(stream, &m_path));
  m_map = nullptr;
  return S_OK;
}

HRESULT MapServer::Save(IStream* stream, bool) noexcept {
  if (m_path.empty()) return Refuse(E_FAIL, "A map without a document cannot be saved.");
  return WriteValue(stream, m_path);
}

}  // namespace kelvo
