#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "base/time.h"
#include "geodatabase/table.h"
#include "map/definition.h"
#include "map/relate_info.h"

// A map and its layers, as server objects see them. Functions that return what they find throw a failure.
namespace kelvo {

// The fields that a map shows of a table, in the map's order.
class MapFields {
 public:
  MapFields() = default;
  // Those named in `differing` come first, the table's others after them.
  MapFields(const Fields& ofTable, std::span<const MapField> differing);

  size_t size() const { return m_visible.size(); }
  const MapField& operator[](size_t position) const { return m_visible[position]; }
  auto begin() const { return m_visible.begin(); }
  auto end() const { return m_visible.end(); }
  // -1 for hidden and unknown ones. Case is ignored, and so are qualifiers when the whole name is not there.
  int32_t Find(std::string_view name) const;
  // Hidden ones too.
  const MapField* FindAny(std::string_view name) const;

 private:
  std::vector<MapField> m_visible, m_hidden;
};

struct IMapTableTimeInfo : IUnknown {
  static constexpr Guid kIids[] = {"3BB80BF2-3E29-4B85-B6D6-551ABE327EAF"_guid};

  virtual HRESULT get_SupportsTime(bool* supports) noexcept = 0;
  virtual HRESULT get_StartTimeFieldName(String* name) noexcept = 0;
  virtual HRESULT get_EndTimeFieldName(String* name) noexcept = 0;
  virtual HRESULT get_TimeValueFormat(String* format) noexcept = 0;
  virtual HRESULT get_TrackIDFieldName(String* name) noexcept = 0;
  // S_FALSE without.
  virtual HRESULT get_TimeReference(ITimeReference** reference) noexcept = 0;
  // Reads the data; the ends are as stored, in the layer's time reference. S_FALSE without rows or fields.
  virtual HRESULT get_FullTimeExtent(ITimeValue** extent) noexcept = 0;
  virtual HRESULT get_TimeInterval(double* interval) noexcept = 0;
  virtual HRESULT get_TimeIntervalUnits(int32_t* units) noexcept = 0;
};

// One layer or standalone table. It also answers IMapTableTimeInfo, IPersistStream and IClone; a clone is a free copy
// that no map holds.
struct IMapLayer : IUnknown {
  static constexpr Guid kIids[] = {
      "CA469C38-C9E4-4DC3-9C32-86AEF3B33DF2"_guid, "F763BDBE-8EF9-4DA8-9628-DBE8EE4EB6DE"_guid,
      "34C20002-4D3C-11D0-92D8-00805F7C28B0"_guid, "5979B91D-9EBA-40AC-8E97-5E26BAEB4C40"_guid,
      "BA47F991-DDAC-4319-B8C7-F4601EE13503"_guid, "1E51DE45-D298-45D1-8C11-C55A977B1493"_guid,
      "08AB1BE0-D464-4882-A721-D72FBB36903A"_guid, "824D76D9-DD2B-4197-98D0-460373F40626"_guid,
      "1095230C-75D1-459C-BD67-5C2C3F3B01B7"_guid, "70C23ACE-D2FA-4D3B-8847-9987454B01F0"_guid,
      "2425B413-1FFC-4407-B9F0-B4AC9ED50BDE"_guid, "ED242088-B822-4E8A-8260-CDCD1DA3044B"_guid,
      "F12874C3-3358-40A5-8E32-C824DD1D75FA"_guid, "9F45DF65-DE39-4A88-B174-B2AD3D3020A8"_guid,
      "B4B769DF-095B-4018-B55A-F1F0CB35BE60"_guid, "CBF26122-B94C-4D6A-8892-F7527A259E57"_guid,
      "3948215D-70AC-4725-AF8A-52861C585CF8"_guid};

  virtual const LayerInfo& Info() const noexcept = 0;
  virtual const LayerDefinition& Definition() const noexcept = 0;
  // What the service lets users do with each other's rows.
  virtual const OwnershipAccess& Ownership() const noexcept = 0;
  // They live as long as the layer. Null for a group.
  virtual const MapFields* GetFields() = 0;
  // The very object that its workspace gives. Null for a layer without data of its own.
  virtual ComPtr<ITable> GetTable() = 0;
  // Empty for a group.
  virtual String GetSourceName() = 0;
  // With the reference of the data, also for an empty class. Nothing for tables and groups.
  virtual std::optional<Envelope> GetExtent() = 0;
  // A new list; attachments do not count. Null when there are none.
  virtual ComPtr<IRelateInfos> GetRelateInfos() = 0;
  // Copies, which the caller may change.
  virtual std::vector<EditTemplate> GetTemplates() = 0;
  // On a free copy only, else E_ACCESSDENIED. E_INVALIDARG when a shape is missing or too much.
  virtual HRESULT PutDataSource(ITable* table) noexcept = 0;

  // For callers who still hand HRESULTs on. S_FALSE where there is nothing.
  HRESULT GetFields(const MapFields** fields) noexcept {
    return Guarded([&] { return (*fields = GetFields()) ? S_OK : S_FALSE; });
  }
  HRESULT GetTable(ITable** table) noexcept {
    return GuardedOut(table, [&] { return GetTable(); });
  }
  HRESULT GetExtent(Envelope* extent) noexcept {
    return Guarded([&] {
      std::optional<Envelope> found = GetExtent();
      if (found) *extent = std::move(*found);
      return found ? S_OK : S_FALSE;
    });
  }
  HRESULT GetRelateInfos(IRelateInfos** infos) noexcept {
    return GuardedOut(infos, [&] { return GetRelateInfos(); });
  }
  HRESULT GetTemplates(std::vector<EditTemplate>* templates) noexcept {
    return GuardedOut(templates, [&] { return GetTemplates(); });
  }
};

// Asked of an IMapLayer that has something to draw.
struct IFeatureLayer : IUnknown {
  static constexpr Guid kIids[] = {"E31254D4-23BC-4053-B6E6-60198607DB91"_guid,
                                   "40A9E885-5533-11D0-98BE-00805F7CED21"_guid,
                                   "E156D7E5-22AF-11D3-9F99-00C04F6BC78E"_guid};
  static constexpr Guid kClass = "E663A651-8AAD-11D0-BEC7-00805F7C4268"_guid;

  virtual ComPtr<IFeatureClass> GetFeatureClass() = 0;
  virtual ComPtr<ILayerDrawing> GetDrawing() = 0;
  // On a free copy only, else E_ACCESSDENIED.
  virtual HRESULT PutTemplates(std::vector<EditTemplate> templates) noexcept = 0;

  // For callers who still hand HRESULTs on.
  HRESULT GetDrawing(ILayerDrawing** drawing) noexcept {
    return GuardedOut(drawing, [&] { return GetDrawing(); });
  }
};

struct IMap : IUnknown {
  static constexpr Guid kIids[] = {
      "76507496-6454-4DB0-BDB3-9BA2CAD1CB5D"_guid, "012A4036-5C4D-4677-BB19-ED4E3DED3D75"_guid,
      "9211306C-970E-420A-B1A6-B79BF4B49676"_guid, "DD9D66F4-7395-4ED8-976A-F8FEF0E48817"_guid};

  virtual const MapInfo& Info() const noexcept = 0;
  // The full or the initial extent, in the map's reference; empty for a map without rows. Without an initial one in the
  // definition both go round the rows that the caller sees.
  virtual Envelope GetExtent(bool full) = 0;
  // Null for a map without.
  virtual ComPtr<ISpatialReference> GetSpatialReference() = 0;
  // All layers, groups included, each parent before its children. Ids are unique over layers and tables.
  virtual std::span<IMapLayer* const> Layers() const noexcept = 0;
  virtual std::span<IMapLayer* const> Tables() const noexcept = 0;
  // Those of the layers that answer the interface `kind`.
  std::vector<ComPtr<IMapLayer>> GetLayers(const Guid& kind) const;
  // Null at the top.
  virtual ComPtr<IMapLayer> GetParent(IMapLayer* layer) = 0;
  // In order of preference.
  virtual const std::vector<ComPtr<IGeoTransformation>>& Transformations() const noexcept = 0;

  // For callers who still hand HRESULTs on.
  HRESULT GetExtent(bool full, Envelope* extent) noexcept {
    return GuardedOut(extent, [&] { return GetExtent(full); });
  }
  HRESULT GetSpatialReference(ISpatialReference** reference) noexcept {
    return GuardedOut(reference, [&] { return GetSpatialReference(); });
  }
  HRESULT GetTransformations(std::vector<ComPtr<IGeoTransformation>>* list) noexcept {
    return GuardedOut(list, [&] { return Transformations(); });
  }
};

}  // namespace kelvo
