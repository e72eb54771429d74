/*
 * Holds the map of a service and answers for its limits, properties, time zones and descriptions.
 * The map comes from a document, a ready definition or a path read from a stream; in the last case
 * it is loaded at the first question that needs it. Ownership rules and the zone of the service
 * are kept here as well as in the map, so they outlast a change of map and may be set before there
 * is one.
 */
#include "map/map_server.h"

#include <algorithm>
#include <limits>

#include "base/files.h"
#include "map/layer_description.h"
#include "map/popups.h"

namespace kelvo {

void IMapServer::TakeMap(MapDefinition definition) const {
  m_map = Make<IMap>(std::move(definition));
  // A new map knows nothing of what was set on the server before, so both settings are handed on
  // at once.
  m_map->PutOwnership(m_ownership);
  m_map->PutZoneOfService(DateZone::Of(m_zoneOfService));
}

IMap& IMapServer::LoadedMap() const {
  if (!m_map && m_path.empty()) Fail(E_FAIL, "No map is loaded.");
  // After a load from a stream there is just a path; the document is read here, and its errors
  // reach whoever asked first.
  if (!m_map) TakeMap(MapDefinition::Load(m_path));
  return *m_map;
}

void IMapServer::Load(std::string_view path, std::string_view document) {
  TakeMap(MapDefinition::Load(path, document));
  // The path is set after the map was taken, so a document that fails to load leaves the old pair
  // in place. It is made absolute, as a later change of the working folder would otherwise lead
  // elsewhere.
  m_path = std::filesystem::absolute(path).lexically_normal();
}

void IMapServer::Load(MapDefinition definition) {
  TakeMap(std::move(definition));
  // A map from a definition has no document, and an old path would let Save() write the wrong one.
  m_path.clear();
}

MapDescriptions IMapServer::DescribeLayers() {
  IMap& map = LoadedMap();
  MapDescriptions all{MakeJSONArray(), MakeJSONArray()};
  for (const auto& [id, layer] : map.ById()) {
    (layer->Info().isTable ? all.tables : all.layers)->Put(DescribeMapLayer(&map, layer));
  }
  return all;
}

ComPtr<IJSONObject> IMapServer::DescribeLayer(int32_t id) {
  IMap& map = LoadedMap();
  IMapLayer* layer = map.Find(id);
  return layer ? DescribeMapLayer(&map, layer) : nullptr;
}

std::vector<String> IMapServer::QueryPopups(int32_t id, std::string_view version, std::span<const int32_t> objectIds) {
  return MakePopups(this, id, version, objectIds);
}

std::optional<String> IMapServer::GetProperty(std::string_view name) const {
  // The settings of the service come before those of the map, and a hit here does not load the
  // map.
  if (std::optional<String> ofService = Property<String>(m_settings.properties, name)) return ofService;
  const MapDefinition& definition = LoadedMap().Definition();
  if (const auto found = definition.properties.find(name); found != definition.properties.end()) return found->second;
  // The last two answers are derived from the map's time zone when no property of that name was
  // set.
  if (definition.timeZone.empty()) return std::nullopt;
  if (EqualNoCase(name, "dateFieldsTimezoneID")) return definition.timeZone;
  if (EqualNoCase(name, "dateFieldsRespectsDayLightSavingTime")) return "true";
  return std::nullopt;
}

IMapServer::Output IMapServer::GetOutput() {
  if (m_settings.outputFolder.empty()) {
    TempFolder own;
    own.Keep();
    // The folder is stored in the settings, so later calls get the same one. Appending an empty
    // name ends the path with a separator.
    m_settings.outputFolder = m_settings.outputUrl = own.Path() / "";
  }
  return {m_settings.outputFolder, m_settings.outputUrl};
}

int32_t IMapServer::GetMaxRecordCount(int32_t resultType, double factor) const {
  const MapDefinition& limits = LoadedMap().Definition();
  const int32_t limit = resultType == 1   ? limits.standardMaxRecordCount
                        : resultType == 2 ? limits.tileMaxRecordCount
                                          : limits.maxRecordCount;
  // With a limit of 2000 and a highest factor of 3, a factor of 5 gives 6000, while 0.5 leaves
  // 2000. The product is capped as a double, because converting one beyond the range of the
  // integer is undefined.
  factor = std::min(factor, limits.maxRecordCountFactor);
  return factor > 1 ? static_cast<int32_t>(std::min<double>(limit * factor, INT32_MAX)) : limit;
}

float IMapServer::GetMaxRecordCountFactor() const {
  const double wanted = LoadedMap().Definition().maxRecordCountFactor;
  // Capped before the conversion, since a double beyond the range of float has no defined result.
  return static_cast<float>(std::min<double>(wanted, std::numeric_limits<float>::max()));
}

double IMapServer::GetCostUnits(std::string_view key) const {
  const auto& costs = LoadedMap().Definition().costUnits;
  const auto found = costs.find(key);
  return found == costs.end() ? 0 : found->second;
}

ComPtr<ITimeReference> IMapServer::GetTimeReference(int32_t id) {
  const IMapLayer* layer = LoadedMap().Find(id);
  // An unknown id gets the zone of the map. m_map can be used directly because LoadedMap() has
  // just filled it.
  const String& ofMap = layer ? layer->Definition().time.timeZone : m_map->Definition().timeZone;
  return ofMap.empty() ? m_zoneOfService : TimeReferenceOf(ofMap);
}

ComPtr<ITimeReference> IMapServer::GetPreferredTimeReference(int32_t id) {
  const IMapLayer* layer = LoadedMap().Find(id);
  // Unlike the time reference above, this does not fall back on the zone of the service; without a
  // name the answer is null.
  return TimeReferenceOf(layer ? layer->Definition().preferredTimeZone : m_map->Definition().preferredTimeZone);
}

int32_t IMapServer::ConnectionCheckInterval() const {
  const int64_t seconds = LeadingInteger(GetProperty("connectionCheckInterval").value_or(""));
  // Read as 64 bits and then clamped: -5 becomes 0 and 5000000000 becomes 2147483647.
  return static_cast<int32_t>(std::clamp<int64_t>(seconds, 0, std::numeric_limits<int32_t>::max()));
}

void IMapServer::PutOwnership(const OwnershipAccess& ownership) {
  m_ownership = ownership;
  // Without a map the rules just wait here; TakeMap() hands them on later.
  if (m_map) m_map->PutOwnership(ownership);
}

void IMapServer::PutZoneOfService(ITimeReference* zone) {
  m_zoneOfService = zone;
  if (m_map) m_map->PutZoneOfService(DateZone::Of(zone));
}

HRESULT IMapServer::GetClassID(Guid* classId) noexcept {
  return GuardedOut(classId, [&] { return kClass; });
}

HRESULT IMapServer::Load(IStream* stream) noexcept {
  return Guarded([&] {
    ThrowIfFailed(ReadValue(stream, &m_path));
    // Dropping the old map makes the next question load the document at the new path.
    m_map = nullptr;
  });
}

HRESULT IMapServer::Save(IStream* stream, bool) noexcept {
  return Guarded([&] {
    // Only the path goes into the stream, so a map that came from a definition has nothing to
    // write.
    if (m_path.empty()) Fail(E_FAIL, "A map without a document cannot be saved.");
    ThrowIfFailed(WriteValue(stream, m_path));
  });
}

}  // namespace kelvo
