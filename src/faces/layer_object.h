/*
 * Gives a layer or table of the service its COM form: one object is both the plain
 * GraphicFeatureLayer and the interfaces on it. Code that holds an interface gets back to the
 * plain layer through Layer(), which returns the object itself, so the controller interfaces and
 * the time getters work on the same state. Tables and feature layers share this class, and
 * IsTable() decides which class identity they report and which ids they answer.
 */
#pragma once

#include "faces/controller_tables.h"
#include "layer/graphic_feature_layer.h"
#include "map/map.h"
#include "module/com_object.h"

// A layer or table of the service as callers outside the library see it.
namespace orvane {

// Both lead to the object; only a feature layer answers the second.
struct IDataObjectTable : IUnknown {
  // Several ids lead to this one method table, so a change to its methods touches the callers of
  // each id.
  static constexpr Guid kIids[] = {"72EE5F8A-F039-48DA-B057-E61C7B6382DA"_guid,
                                   "40360777-48A5-48E3-AAE9-1296D6F890F3"_guid,
                                   "A5C0E4BC-8A6F-47E0-8320-5E51B5C312F2"_guid};

  virtual GraphicFeatureLayer& Layer() noexcept = 0;
};
// Adds ids but no methods, so a pointer obtained through it is used just like an IDataObjectTable.
struct IGraphicFeatureLayer : Extends<IDataObjectTable> {
  static constexpr Guid kIids[] = {"D932A966-DAD8-4D0E-8807-DEAD0DAE0AAC"_guid,
                                   "27C6FF5D-631C-4E80-A77C-2C7229BB7B10"_guid,
                                   "537F00E4-4D5C-4BE9-9AC9-125731DB86BF"_guid};
};

// The layer itself with its doors. Streams and XML carry what describes it, not its data.
class LayerObject final
    : public ComObject<GraphicFeatureLayer, IGraphicFeatureLayer, IMapTableTimeInfo, IPersistStream, IXMLSerialize,
                       DocumentVersionSupport, INoPersistInMireloDocument, IUtilityNetworkTableImpl,
                       IParcelDatasetTableImpl, ITopologyTableImpl, ITraceNetworkTableImpl, INetworkDatasetTableImpl> {
 public:
  // Table or FeatureLayer.
  explicit LayerObject(OrvaneLayerType mode = OrvaneLayerType::FeatureLayer) : ComObject(mode) {}

  const ClassIdentity& Identity() const noexcept override {
    return IsTable() ? kDataObjectTableClass : kGraphicFeatureLayerClass;
  }
  bool Answers(const Guid& iid) override;
  // This one override also fills the private Layer() of the five controller interfaces, so their
  // put_Kind changes this very object.
  GraphicFeatureLayer& Layer() noexcept override { return *this; }

  HRESULT get_SupportsTime(bool* supports) noexcept override;
  HRESULT get_StartTimeFieldName(String* field) noexcept override;
  HRESULT get_EndTimeFieldName(String* field) noexcept override;
  HRESULT get_TimeValueFormat(String* format) noexcept override;
  HRESULT get_TrackIDFieldName(String* field) noexcept override;
  HRESULT get_TimeReference(ITimeReference** reference) noexcept override;
  HRESULT get_FullTimeExtent(ITimeValue** extent) noexcept override;
  HRESULT get_TimeInterval(double* interval) noexcept override;
  HRESULT get_TimeIntervalUnits(int32_t* units) noexcept override;

  HRESULT GetClassID(Guid* classId) noexcept override { return GetCLSID(classId); }
  // For IPersistStream S_OK means changed since the last save, so a container that asks will save
  // the layer each time; S_FALSE would let it skip the layer.
  HRESULT IsDirty() noexcept override { return S_OK; }
  HRESULT Load(IStream* stream) noexcept override;
  HRESULT Save(IStream* stream, bool clearDirty) noexcept override;
  HRESULT Serialize(IXMLSerializeData* data) noexcept override;
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override;
};

}  // namespace orvane
