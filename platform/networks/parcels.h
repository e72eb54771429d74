#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "geodatabase/feature_mentions.h"
#include "networks/controller.h"

// A parcel fabric: parcels, their lines and points, each created and retired by a legal record, under a topology of
// their own. What is not retired is current. A parcel's lines are those of its type that run along its boundary, and
// its points those at their ends; no link is stored.
namespace kelvo {

class IJSONObject;
struct ParameterName;

// Which class has which of them stands in parcels/definition.cpp.
namespace parcelColumns {
inline constexpr std::string_view kName = "Name", kRecordedDate = "RecordedDate", kCreatedByRecord = kRecordMentions[0],
                                  kRetiredByRecord = kRecordMentions[1], kFloorOrder = "FloorOrder";
inline constexpr std::string_view kIsSeed = "IsSeed", kStatedArea = "StatedArea", kStatedAreaUnit = "StatedAreaUnit",
                                  kCalculatedArea = "CalculatedArea", kMiscloseRatio = "MiscloseRatio",
                                  kMiscloseDistance = "MiscloseDistance";
inline constexpr std::string_view kDirection = "Direction", kDistance = "Distance", kRadius = "Radius",
                                  kLabelPosition = "LabelPosition", kDirectionAccuracy = "DirectionAccuracy",
                                  kDistanceAccuracy = "DistanceAccuracy";
inline constexpr std::string_view kIsFixed = "IsFixed", kXYAccuracy = "XYAccuracy";
inline constexpr std::string_view kPointId = "PointId", kLineId = "LineId", kDirectionResidual = "DirectionResidual",
                                  kDistanceResidual = "DistanceResidual", kIsOutlier = "IsOutlier";
}  // namespace parcelColumns

// Records, points, connections and the adjustment classes come from GetClass. All lie in one reference.
class IParcelFabric final : public Object<IControllerDataset, ClassFace<IParcelFabric>> {
 public:
  static constexpr Guid kIids[] = {
      "144C372D-5ACE-4046-BD84-2204975FCFE9"_guid, "6C1A4786-D278-427A-A630-087486D9024F"_guid,
      "4D2366B0-E2B1-4153-AC51-8695FFDEC439"_guid, "595A13BE-77EC-4494-94FF-AD421D3A97D5"_guid};

  using Object::Object;
};

// Either class may be null.
struct ParcelType {
  String name;
  ComPtr<IFeatureClass> lines, polygons;
};

namespace parcels {

// Throws unless it has records and points, and each class its columns.
void CheckFabric(IParcelFabric* fabric);
std::vector<ParcelType> ParcelTypesOf(IParcelFabric* fabric);

}  // namespace parcels

struct FabricDefinition {
  String name, featureDataset;
  std::vector<String> parcelTypes;      // the names of their polygon classes; the lines are "<type>_lines"
  ComPtr<ISpatialReference> reference;  // of a new fabric
  std::optional<bool> enabled;          // its topology's
};

// Makes the fabric, its classes and its topology "<name>_topology", or what they lack. A class that exists is taken in
// and given the fabric's columns, and its polygons the lines, points and areas that they lack; where they have heights,
// new parcels, lines and points have them too. False when nothing had to change.
bool DefineFabric(IWorkspace* workspace, const FabricDefinition& wanted);

// `layer` is a layer id in a request, and a class name when it is handed to an operation.
struct ParcelReference {
  Guid id;
  String layer;
};
using Parcels = std::vector<ParcelReference>;

struct FieldMapEntry {
  String sourceLayer, sourceField, targetLayer, targetField;
};

// {"id": "{GUID}", "layerId": "3"}. A text that is no GUID gives the null GUID, which every operation refuses.
ParcelReference ReadParcel(IJSONObject* json);
// {"sourceLayerId", "sourceField", "targetLayerId", "targetField"}
FieldMapEntry ReadFieldMapEntry(IJSONObject* json);
extern const ParameterName kParcelNames[2], kFieldMapNames[4];
// Nothing when it is absent, null or empty. Anything else that is no record's id is E_INVALIDARG: without a record
// parcels are deleted, not retired, and a typing error must not do that.
std::optional<Guid> ReadRecord(IJSONObject* input, std::string_view key);

}  // namespace kelvo
