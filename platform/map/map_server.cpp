#include "map/map_server.h"

#include <algorithm>
#include <limits>

#include "base/files.h"
#include "com/error_info.h"
#include "map/layer_description.h"
#include "map/map_object.h"
#include "map/popups.h"

namespace kelvo {

MapServer::MapServer(MapServerSettings settings) : m_settings(std::move(settings)) {}

MapServer::~MapServer() = default;

void MapServer::TakeMap(MapDefinition definition) const {
  m_map = Make<Map>(std::move(definition));
  m_map->PutOwnership(m_ownership);
}

Map* MapServer::OpenMap() const noexcept {
  if (m_map) return m_map;
  Ignore(Guarded([&] {
    if (m_path.empty()) return Refuse(E_FAIL, "No map is loaded.");
    MapDefinition definition;
    RETURN_IF_FAILED(MapDefinition::Load(m_path, &definition));
    TakeMap(std::move(definition));
    return S_OK;
  }));
  return m_map;
}

template <class F>
HRESULT MapServer::WithMap(F&& work) noexcept {
  Map* map = OpenMap();
  return map ? Guarded([&] { return work(*map); }) : E_FAIL;
}

HRESULT MapServer::Load(std::string_view path) noexcept {
  return Guarded([&] {
    MapDefinition definition;
    RETURN_IF_FAILED(MapDefinition::Load(path, &definition));
    RETURN_IF_FAILED(Load(std::move(definition)));
    m_path = std::filesystem::absolute(path).lexically_normal();
    return S_OK;
  });
}

HRESULT MapServer::Load(MapDefinition definition) noexcept {
  return Guarded([&] {
    TakeMap(std::move(definition));
    m_path.clear();
    return S_OK;
  });
}

HRESULT MapServer::GetDefaultMapName(String* name) noexcept {
  if (!name) return E_POINTER;
  return WithMap([&](Map& map) {
    *name = map.Info().name;
    return S_OK;
  });
}

HRESULT MapServer::GetMap(IMap** map) noexcept {
  RETURN_IF_FAILED(ComPtr<Map>(OpenMap()).CopyTo(map));
  return *map ? S_OK : E_FAIL;
}

HRESULT MapServer::GetLayer(int32_t id, IMapLayer** layer) noexcept {
  if (!layer) return E_POINTER;
  *layer = nullptr;
  return WithMap([&](Map& map) { return map.Find(id) ? ComPtr<MapLayer>(map.Find(id)).CopyTo(layer) : S_FALSE; });
}

HRESULT MapServer::DescribeLayers(IJSONArray** layers, IJSONArray** tables) noexcept {
  if (!layers || !tables) return E_POINTER;
  *layers = *tables = nullptr;
  return WithMap([&](Map& map) {
    const ComPtr<IJSONArray> ofLayers = MakeJSONArray(), ofTables = MakeJSONArray();
    for (const auto& [id, layer] : map.ById()) {
      ComPtr<IJSONObject> description;
      RETURN_IF_FAILED((layer->Info().isTable ? ofTables : ofLayers)->AddObject(description.Out()));
      RETURN_IF_FAILED(DescribeMapLayer(&map, layer, description));
    }
    Ignore(ofLayers.CopyTo(layers));
    return ofTables.CopyTo(tables);
  });
}

HRESULT MapServer::DescribeLayer(int32_t id, IJSONObject** description) noexcept {
  if (!description) return E_POINTER;
  *description = nullptr;
  return WithMap([&](Map& map) {
    if (!map.Find(id)) return S_FALSE;
    const ComPtr<IJSONObject> json = MakeJSONObject();
    RETURN_IF_FAILED(DescribeMapLayer(&map, map.Find(id), json));
    return json.CopyTo(description);
  });
}

HRESULT MapServer::QueryPopups(int32_t id, std::string_view version, ILongArray* objectIds,
                               IStringArray** texts) noexcept {
  if (!objectIds || !texts) return E_POINTER;
  *texts = nullptr;
  return WithMap([&](Map&) { return MakePopups(this, id, version, objectIds->Items(), texts); });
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
  return WithMap([&](Map&) {
    const std::optional<String> text = Setting(name);
    *value = text ? Variant(*text) : Variant();
    return text ? S_OK : E_FAIL;
  });
}

HRESULT MapServer::GetOutputFolder(String* folder, String* url) noexcept {
  if (!folder || !url) return E_POINTER;
  return WithMap([&](Map&) {
    if (m_settings.outputFolder.empty()) {
      TempFolder own;
      own.Keep();
      m_settings.outputFolder = m_settings.outputUrl = own.Path() / "";
    }
    *folder = m_settings.outputFolder;
    *url = m_settings.outputUrl;
    return S_OK;
  });
}

HRESULT MapServer::GetMaxRecordCount(int32_t, int32_t resultType, bool, int32_t* count) noexcept {
  if (!count) return E_POINTER;
  return WithMap([&](Map& map) {
    const MapDefinition& limits = map.Definition();
    *count = resultType == 1   ? limits.standardMaxRecordCount
             : resultType == 2 ? limits.tileMaxRecordCount
                               : limits.maxRecordCount;
    return S_OK;
  });
}

HRESULT MapServer::GetMaxRecordCountFactor(float* factor) noexcept {
  if (!factor) return E_POINTER;
  return WithMap([&](Map& map) {
    *factor =
        static_cast<float>(std::min<double>(map.Definition().maxRecordCountFactor, std::numeric_limits<float>::max()));
    return S_OK;
  });
}

HRESULT MapServer::GetCostUnits(std::string_view key, double* units) noexcept {
  if (!units) return E_POINTER;
  return WithMap([&](Map& map) {
    const auto& costs = map.Definition().costUnits;
    const auto found = costs.find(key);
    *units = found == costs.end() ? 0 : found->second;
    return found == costs.end() ? S_FALSE : S_OK;
  });
}

HRESULT MapServer::GetTimeReference(int32_t id, ITimeReference** reference) noexcept {
  return WithMap([&](Map& map) {
    const MapLayer* layer = map.Find(id);
    return TimeReferenceOf(layer ? layer->Definition().time.timeZone : map.Definition().timeZone, reference);
  });
}

HRESULT MapServer::GetPreferredTimeReference(int32_t id, ITimeReference** reference) noexcept {
  return WithMap([&](Map& map) {
    const MapLayer* layer = map.Find(id);
    return TimeReferenceOf(layer ? layer->Definition().preferredTimeZone : map.Definition().preferredTimeZone,
                           reference);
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
