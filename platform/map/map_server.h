#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "map/map.h"

// The map service: a loaded map, on which the feature service and its siblings stand.
namespace kelvo {

// A feature service has rules of its own for the values of its layers: their zone, markup, user names. Makes the hook
// for rows of one cell, which shows `field`; one without a name was computed. The hook may stay empty. S_FALSE for a
// layer that the service does not know.
using OutputRules =
    std::function<HRESULT(int32_t layerId, const Field& field, std::function<HRESULT(std::span<Cell> cells)>* hook)>;

// What a host tells its map service.
struct MapServerSettings {
  // Texts only.
  ComPtr<IPropertySet> properties;
  String outputFolder, outputUrl;
};

// The descriptions of a map's layers and of its tables, by ascending id.
struct MapDescriptions {
  ComPtr<IJSONArray> layers, tables;
};

// One map, opened on one thread. Datasets are opened at the first question; before Load every question is E_FAIL. In a
// stream it is the path of its document.
class IMapServer : public ClassObject<IMapServer, IPersistStream> {
 public:
  static constexpr Guid kIids[] = {
      "C1EE7009-1027-4F5A-89AE-0E2CEC6FCEF4"_guid, "56E179E3-974E-41A7-836B-C9A60EF6301B"_guid,
      "A3072B50-65E2-4035-B438-8363EDD349C0"_guid, "E20EE461-3231-4F54-BFFF-595863F5C98D"_guid,
      "B6B590A6-BFF5-4F45-8E5F-5515116A7346"_guid, "04D4FDDD-737F-4FC8-A918-B5ADAD738D88"_guid,
      "ACA07875-2F37-4B25-8DC8-3F79BBFEFD34"_guid, "8B458C1B-4E48-40CF-AB1F-965E515DBF11"_guid,
      "1FBE88F6-468D-4387-9DA6-B0B7C434386E"_guid, "7EC50A58-DE72-40DD-9990-87DD45F3E2F0"_guid};
  static constexpr Guid kClass = "84336D19-721E-44F6-8A6C-B8320C486679"_guid;

  explicit IMapServer(MapServerSettings settings = {}) : m_settings(std::move(settings)) {}

  // The codes of MapDefinition::Load.
  void Load(std::string_view path, std::string_view document = {});
  void Load(MapDefinition definition);
  ComPtr<IMap> GetMap() { return &LoadedMap(); }
  // Null for an unknown id.
  ComPtr<IMapLayer> GetLayer(int32_t id) { return LoadedMap().Find(id); }

  // A layer whose data cannot be opened has the members that need none.
  MapDescriptions DescribeLayers();
  // Null for an unknown id.
  ComPtr<IJSONObject> DescribeLayer(int32_t id);
  // One text for each id, in order; empty for a row that is missing or not the caller's to see.
  std::vector<String> QueryPopups(int32_t id, std::string_view version, std::span<const int32_t> objectIds);

  // The service's settings, then the definition's properties.
  std::optional<String> GetProperty(std::string_view name) const;
  // Where result files go, and their address relative to the request's base address.
  struct Output {
    String folder, url;
  };
  Output GetOutput();
  // Result type 0 plain, 1 standard, 2 tile. A client may ask for a multiple, as far as the map's own factor allows.
  int32_t GetMaxRecordCount(int32_t resultType = 0, double factor = 1) const;
  float GetMaxRecordCountFactor() const;
  // 0 when not configured.
  double GetCostUnits(std::string_view key) const;
  // The zone of a layer's dates, for id -1 of the service's. Null: none is named, dates are UTC.
  ComPtr<ITimeReference> GetTimeReference(int32_t id);
  // The zone that clients should show, or null.
  ComPtr<ITimeReference> GetPreferredTimeReference(int32_t id);
  bool DatesInUnknownTimeZone() const { return LoadedMap().Definition().datesInUnknownTimeZone; }
  // Seconds; 0 is never.
  int32_t ConnectionCheckInterval() const;
  // What users may do with each other's rows, on every road to the layers: see map/row_access.h.
  void PutOwnership(const OwnershipAccess& ownership);
  const OwnershipAccess& Ownership() const { return m_ownership; }
  // For layers that name no zone, in a map that names none.
  void PutZoneOfService(ITimeReference* zone);
  // Its own answers follow them. The service takes them back, with empty ones, before it goes.
  void PutOutputRules(OutputRules rules) { m_outputRules = std::move(rules); }
  const OutputRules& GetOutputRules() const { return m_outputRules; }

  Guid ClassId() override { return kClass; }
  HRESULT GetClassID(Guid* classId) noexcept override;
  HRESULT Load(IStream* stream) noexcept override;
  HRESULT Save(IStream* stream, bool clearDirty) noexcept override;

 private:
  IMap& LoadedMap() const;
  void TakeMap(MapDefinition definition) const;

  MapServerSettings m_settings;
  String m_path;
  mutable ComPtr<IMap> m_map;
  OwnershipAccess m_ownership;
  ComPtr<ITimeReference> m_zoneOfService;
  OutputRules m_outputRules;
};

}  // namespace kelvo
