#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "base/collections.h"
#include "com/persist.h"
#include "map/map.h"

// The map service: a loaded map, on which the feature service and its siblings stand.
namespace kelvo {

// A feature service has rules of its own for the values of its layers: their zone, markup, user names. Makes the hook
// for rows of one cell, which shows `field`; one without a name was computed. The hook may stay empty. S_FALSE for a
// layer that the service does not know.
using OutputRules =
    std::function<HRESULT(int32_t layerId, const Field& field, std::function<HRESULT(std::span<Cell> cells)>* hook)>;

// One map, opened on one thread. Of two forms of a function the one that returns its result throws a failure. Datasets
// are opened at the first question; before Load every question is E_FAIL.
struct IMapServer : IUnknown {
  static constexpr Guid kIids[] = {
      "C1EE7009-1027-4F5A-89AE-0E2CEC6FCEF4"_guid, "56E179E3-974E-41A7-836B-C9A60EF6301B"_guid,
      "A3072B50-65E2-4035-B438-8363EDD349C0"_guid, "E20EE461-3231-4F54-BFFF-595863F5C98D"_guid,
      "B6B590A6-BFF5-4F45-8E5F-5515116A7346"_guid, "04D4FDDD-737F-4FC8-A918-B5ADAD738D88"_guid,
      "ACA07875-2F37-4B25-8DC8-3F79BBFEFD34"_guid, "8B458C1B-4E48-40CF-AB1F-965E515DBF11"_guid,
      "1FBE88F6-468D-4387-9DA6-B0B7C434386E"_guid, "7EC50A58-DE72-40DD-9990-87DD45F3E2F0"_guid};
  static constexpr Guid kClass = "84336D19-721E-44F6-8A6C-B8320C486679"_guid;

  // The codes of MapDefinition::Load.
  virtual HRESULT Load(std::string_view path) noexcept = 0;
  virtual HRESULT Load(MapDefinition definition) noexcept = 0;
  virtual HRESULT GetDefaultMapName(String* name) noexcept = 0;
  ComPtr<IMap> GetMap();
  virtual HRESULT GetMap(IMap** map) noexcept = 0;

  // S_FALSE and null for an unknown id.
  ComPtr<IMapLayer> GetLayer(int32_t id);
  virtual HRESULT GetLayer(int32_t id, IMapLayer** layer) noexcept = 0;

  // New objects, by ascending id. A layer whose data cannot be opened has the members that need none.
  virtual HRESULT DescribeLayers(IJSONArray** layers, IJSONArray** tables) noexcept = 0;
  // S_FALSE and null for an unknown id.
  ComPtr<IJSONObject> DescribeLayer(int32_t id);
  virtual HRESULT DescribeLayer(int32_t id, IJSONObject** description) noexcept = 0;
  // One text for each id, in order; empty for a row that is missing or not the caller's to see.
  virtual HRESULT QueryPopups(int32_t id, std::string_view version, ILongArray* objectIds,
                              IStringArray** texts) noexcept = 0;

  // The service's settings, then the definition's properties; always text. Absent: E_FAIL.
  virtual HRESULT GetProperty(std::string_view name, Variant* value) noexcept = 0;
  // Where result files go, and their address relative to the request's base address.
  virtual HRESULT GetOutputFolder(String* folder, String* url) noexcept = 0;
  // Result type 0 plain, 1 standard, 2 tile.
  int32_t GetMaxRecordCount(int32_t resultType = 0);
  virtual HRESULT GetMaxRecordCount(int32_t geometryType, int32_t resultType, bool perRequest,
                                    int32_t* count) noexcept = 0;
  virtual HRESULT GetMaxRecordCountFactor(float* factor) noexcept = 0;
  // S_FALSE and 0 when not configured.
  virtual HRESULT GetCostUnits(std::string_view key, double* units) noexcept = 0;
  // The zone of a layer's dates, for id -1 of the service's. S_FALSE and null: none is named, dates are UTC.
  ComPtr<ITimeReference> GetTimeReference(int32_t id);
  virtual HRESULT GetTimeReference(int32_t id, ITimeReference** reference) noexcept = 0;
  // The zone that clients should show; S_FALSE without.
  virtual HRESULT GetPreferredTimeReference(int32_t id, ITimeReference** reference) noexcept = 0;
  virtual bool DatesInUnknownTimeZone() const noexcept = 0;
  virtual bool IsIndoors() const noexcept = 0;
  // Seconds; 0 is never.
  virtual int32_t ConnectionCheckInterval() const noexcept = 0;
  // What users may do with each other's rows, on every road to the layers: see map/row_access.h.
  virtual void PutOwnership(const OwnershipAccess& ownership) noexcept = 0;
  virtual const OwnershipAccess& Ownership() const noexcept = 0;
  // Its own answers follow them. The service takes them back, with empty ones, before it goes.
  virtual void PutOutputRules(OutputRules rules) noexcept = 0;
  virtual const OutputRules& GetOutputRules() const noexcept = 0;
};

class Map;

// What a host tells its map service.
struct MapServerSettings {
  // Texts only.
  ComPtr<IPropertySet> properties;
  String outputFolder, outputUrl;
};

// Persists as the path of its document.
class MapServer : public Object<IMapServer, IPersistStream> {
 public:
  explicit MapServer(MapServerSettings settings = {});
  ~MapServer() override;

  Guid ClassId() override { return kClass; }

  HRESULT Load(std::string_view path) noexcept override;
  HRESULT Load(MapDefinition definition) noexcept override;
  HRESULT GetDefaultMapName(String* name) noexcept override;
  HRESULT GetMap(IMap** map) noexcept override;
  HRESULT GetLayer(int32_t id, IMapLayer** layer) noexcept override;
  HRESULT DescribeLayers(IJSONArray** layers, IJSONArray** tables) noexcept override;
  HRESULT DescribeLayer(int32_t id, IJSONObject** description) noexcept override;
  HRESULT QueryPopups(int32_t id, std::string_view version, ILongArray* objectIds,
                      IStringArray** texts) noexcept override;
  HRESULT GetProperty(std::string_view name, Variant* value) noexcept override;
  HRESULT GetOutputFolder(String* folder, String* url) noexcept override;
  HRESULT GetMaxRecordCount(int32_t geometryType, int32_t resultType, bool perRequest,
                            int32_t* count) noexcept override;
  HRESULT GetMaxRecordCountFactor(float* factor) noexcept override;
  HRESULT GetCostUnits(std::string_view key, double* units) noexcept override;
  HRESULT GetTimeReference(int32_t id, ITimeReference** reference) noexcept override;
  HRESULT GetPreferredTimeReference(int32_t id, ITimeReference** reference) noexcept override;
  bool DatesInUnknownTimeZone() const noexcept override;
  bool IsIndoors() const noexcept override;
  int32_t ConnectionCheckInterval() const noexcept override;
  void PutOwnership(const OwnershipAccess& ownership) noexcept override;
  const OwnershipAccess& Ownership() const noexcept override { return m_ownership; }
  void PutOutputRules(OutputRules rules) noexcept override { m_outputRules = std::move(rules); }
  const OutputRules& GetOutputRules() const noexcept override { return m_outputRules; }

  HRESULT GetClassID(Guid* classId) noexcept override;
  HRESULT Load(IStream* stream) noexcept override;
  HRESULT Save(IStream* stream, bool clearDirty) noexcept override;

 private:
  // Null, with error information, when there is none.
  Map* OpenMap() const noexcept;
  // The same for code that throws.
  Map& LoadedMap() const;
  void TakeMap(MapDefinition definition) const;
  std::optional<String> Setting(std::string_view name) const;

  MapServerSettings m_settings;
  String m_path;
  mutable ComPtr<Map> m_map;
  OwnershipAccess m_ownership;
  OutputRules m_outputRules;
};

}  // namespace kelvo
