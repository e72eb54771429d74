#pragma once

#include <chrono>
#include <map>
#include <memory>

#include "com/persist.h"
#include "map/databases.h"
#include "map/map.h"
#include "networks/controller.h"

// The object behind each layer and table of a map.
namespace kelvo {

// What a layer asks of the map that holds it.
class LayerOwner {
 public:
  // The lowest id of a layer or table that shows the dataset; -1 for none.
  virtual int32_t IdOfLayerShowing(IDataset* dataset) = 0;
  virtual const OwnershipAccess& Ownership() const = 0;

 protected:
  ~LayerOwner() = default;
};

class MapLayer : public Object<IMapLayer, IFeatureLayer, IControllerLayer, IMapTableTimeInfo, IClone, IPersistStream> {
 public:
  // Empty, to be loaded.
  MapLayer() : MapLayer({}, std::make_shared<Databases>(), nullptr) {}
  MapLayer(LayerDefinition definition, std::shared_ptr<Databases> databases, LayerOwner* owner)
      : m_definition(std::move(definition)), m_databases(std::move(databases)), m_owner(owner) {}

  // The layer may outlive its map.
  void LeaveMap() {
    m_ownership = Ownership();
    m_owner = nullptr;
  }

  Guid ClassId() override { return kClass; }
  bool Answers(const Guid& iid) override;

  const LayerInfo& Info() const noexcept override { return m_definition.info; }
  const LayerDefinition& Definition() const noexcept override { return m_definition; }
  const OwnershipAccess& Ownership() const noexcept override { return m_owner ? m_owner->Ownership() : m_ownership; }
  const MapFields* GetFields() override;
  ComPtr<ITable> GetTable() override;
  String GetSourceName() override { return m_table ? m_table->Name() : m_definition.source; }
  std::optional<Envelope> GetExtent() override;
  // See map/analyses.h.
  Envelope GetExtentOf(const QueryFilter& rows);
  ComPtr<IRelateInfos> GetRelateInfos() override;
  std::vector<EditTemplate> GetTemplates() override;
  HRESULT PutDataSource(ITable* table) noexcept override;

  ComPtr<IFeatureClass> GetFeatureClass() override;
  ComPtr<ILayerDrawing> GetDrawing() override { return MakeObject(m_definition.renderer); }
  HRESULT PutTemplates(std::vector<EditTemplate> templates) noexcept override;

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

  LayerDefinition m_definition;
  std::shared_ptr<Databases> m_databases;
  LayerOwner* m_owner;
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
