#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "base/time.h"
#include "com/persist.h"
#include "map/databases.h"
#include "map/definition.h"
#include "map/relate_info.h"
#include "networks/controller.h"

// The layers and tables of a map.
namespace kelvo {

class IMap;

// The fields that a map shows of a table.
class MapFields {
 public:
  MapFields() = default;
  // In the order of the table, so that an alias for one moves none; in that of `differing` where it names them all.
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
  // Reads the data; the ends are in the layer's time reference. S_FALSE without rows or fields.
  virtual HRESULT get_FullTimeExtent(ITimeValue** extent) noexcept = 0;
  virtual HRESULT get_TimeInterval(double* interval) noexcept = 0;
  virtual HRESULT get_TimeIntervalUnits(int32_t* units) noexcept = 0;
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
  virtual void PutTemplates(std::vector<EditTemplate> templates) = 0;
};

// One layer or standalone table. A copy, a clone and a layer from a stream are free: no map holds them.
class IMapLayer final
    : public ClassObject<IMapLayer, IFeatureLayer, IControllerLayer, IMapTableTimeInfo, IClone, IPersistStream> {
 public:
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

  // Empty, to be loaded.
  IMapLayer() : IMapLayer({}, std::make_shared<Databases>(), nullptr) {}
  IMapLayer(LayerDefinition definition, std::shared_ptr<Databases> databases, IMap* map)
      : m_definition(std::move(definition)), m_databases(std::move(databases)), m_map(map) {}

  const LayerInfo& Info() const { return m_definition.info; }
  const LayerDefinition& Definition() const { return m_definition; }
  // What the service lets users do with each other's rows.
  const OwnershipAccess& Ownership() const;
  // How its dates are stored; null also where nobody knows.
  DateZonePtr GetDates();
  // They live as long as the layer. Null for a group.
  const MapFields* GetFields();
  // The very object that its workspace gives. Null for a layer without data of its own.
  ComPtr<ITable> GetTable();
  // The same where data that cannot be opened is passed over.
  ComPtr<ITable> TryTable();
  // Empty for a group.
  String GetSourceName() const { return m_table ? m_table->Name() : m_definition.source; }
  // Of the rows that the caller sees, with the reference of the data, also without any. Nothing for tables and groups.
  std::optional<Envelope> GetVisibleExtent();
  // The box round rows of its table. It is kept: after an edit it may be the old one for ten times as long as the
  // measuring takes.
  Envelope GetExtentOf(const QueryFilter& rows);
  // Of the rows that the caller sees, in the layer's time reference. Null without rows or fields.
  ComPtr<ITimeValue> GetTimeExtent();
  // A new list; attachments do not count. Null when there are none.
  ComPtr<IRelateInfos> GetRelateInfos();
  // Copies, which the caller may change.
  std::vector<EditTemplate> GetTemplates() const;
  // A free one.
  ComPtr<IMapLayer> MakeCopy();
  // On a free copy only, else E_ACCESSDENIED. E_INVALIDARG when a shape is missing or too much.
  void PutDataSource(ITable* table);
  // On a free copy that leaves the server. It keeps no word of where the data lies nor of any other field.
  void HideAllBut(const Fields& published);
  // For the map, which the layer may outlive.
  void LeaveMap();

  Guid ClassId() override { return kClass; }
  bool Answers(const Guid& iid) override;

  ComPtr<IFeatureClass> GetFeatureClass() override;
  ComPtr<ILayerDrawing> GetDrawing() override { return MakeObject(m_definition.renderer); }
  void PutTemplates(std::vector<EditTemplate> templates) override;

  ComPtr<IControllerDataset> GetDataset() override;

  HRESULT get_SupportsTime(bool* supports) noexcept override;
  HRESULT get_StartTimeFieldName(String* name) noexcept override;
  HRESULT get_EndTimeFieldName(String* name) noexcept override;
  HRESULT get_TimeValueFormat(String* format) noexcept override;
  HRESULT get_TrackIDFieldName(String* name) noexcept override;
  HRESULT get_TimeReference(ITimeReference** reference) noexcept override;
  HRESULT get_FullTimeExtent(ITimeValue** extent) noexcept override;
  HRESULT get_TimeInterval(double* interval) noexcept override;
  HRESULT get_TimeIntervalUnits(int32_t* units) noexcept override;

  HRESULT Clone(IClone** copy) noexcept override;
  HRESULT Assign(IClone* source) noexcept override;
  HRESULT IsEqual(IClone* other, bool* equal) noexcept override;

  HRESULT GetClassID(Guid* classId) noexcept override;
  HRESULT Load(IStream* stream) noexcept override;
  HRESULT Save(IStream* stream, bool clearDirty) noexcept override;

 private:
  struct MeasuredExtent {
    Envelope extent;
    Date lastEdit = 0;
    std::chrono::steady_clock::time_point at;
    std::chrono::steady_clock::duration took{};
  };

  void RefuseIfOfMap() const;
  void ChangeEntry(std::string_view key, const Variant& value);
  // All but the definition.
  void Forget();

  LayerDefinition m_definition;
  std::shared_ptr<Databases> m_databases;
  // Null for a free copy.
  IMap* m_map;
  // Of the map that it came from.
  OwnershipAccess m_ownership;
  ComPtr<ITable> m_table;
  ComPtr<IControllerDataset> m_controller;
  MapFields m_fields;
  // What m_fields were made from.
  TableInfoPtr m_fieldsSource;
  // By the conditions for their rows.
  std::map<String, MeasuredExtent> m_extents;
};

// Null for an empty name.
ComPtr<ITimeReference> TimeReferenceOf(const String& zone);

}  // namespace kelvo
