#pragma once

#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "networks/controller.h"

// A parcel fabric: parcels, their lines and points, each created and retired by a legal record, under a topology of
// their own. What is not retired is current. A parcel's lines are those of its type that run along its boundary, and
// its points those at their ends; no link is stored.
namespace kelvo {

struct IJSONObject;
struct IPropertySet;

// Which class has which of them stands in parcels/definition.cpp.
namespace parcelColumns {
inline constexpr std::string_view kName = "Name", kRecordedDate = "RecordedDate", kCreatedByRecord = "CreatedByRecord",
                                  kRetiredByRecord = "RetiredByRecord", kFloorOrder = "FloorOrder";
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

// Either class may be null.
struct ParcelType {
  int32_t number = 0;
  String name;
  ComPtr<IFeatureClass> lines, polygons;
  bool large = false;
};

// Records, points, connections and the adjustment classes come from GetClass. All lie in one reference.
struct IParcelFabric : Extends<IControllerDataset> {
  static constexpr Guid kIids[] = {
      "144C372D-5ACE-4046-BD84-2204975FCFE9"_guid, "6C1A4786-D278-427A-A630-087486D9024F"_guid,
      "4D2366B0-E2B1-4153-AC51-8695FFDEC439"_guid, "595A13BE-77EC-4494-94FF-AD421D3A97D5"_guid};

  // Checks that it has records and points, and each class its columns. Cheap when repeated.
  virtual HRESULT Prepare() noexcept = 0;
  // E_NOT_FOUND when this version has no such record, E_INVALIDARG for the null GUID.
  virtual HRESULT CheckRecord(const Guid& record) noexcept = 0;
  virtual HRESULT GetParcelTypes(std::vector<ParcelType>* types) noexcept = 0;
};

struct FabricDefinition {
  String name, featureDataset;
  std::vector<String> parcelTypes;      // the names of their polygon classes; the lines are "<type>_lines"
  ComPtr<ISpatialReference> reference;  // of a new fabric
  std::optional<bool> enabled;          // its topology's
};

// Makes the fabric, its classes and its topology "<name>_topology", or what they lack. A class that exists is taken in
// and given the fabric's columns, and its polygons the lines, points and areas that they lack; where they have heights,
// new parcels, lines and points have them too. S_FALSE when nothing had to change.
HRESULT DefineFabric(IWorkspace* workspace, const FabricDefinition& wanted);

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
HRESULT ReadParcel(IJSONObject* json, ParcelReference* parcel);
// {"sourceLayerId", "sourceField", "targetLayerId", "targetField"}
HRESULT ReadFieldMapEntry(IJSONObject* json, FieldMapEntry* entry);
// Absent, null or empty: S_FALSE and the null GUID. Anything else that is no record's id is E_INVALIDARG: without a
// record parcels are deleted, not retired, and a typing error must not do that.
HRESULT ReadRecord(IJSONObject* input, std::string_view key, Guid* record);

struct ChangedShape {
  ComPtr<ITable> table;
  int64_t objectId = -1;
  Shape shape;
};

struct PointMerge {
  std::vector<ChangedShape> shapes;  // of the rows that stay
  bool collapsed = false;            // something loses its extent
  bool corrupted = false;            // a ring crosses itself
};

// No narrower strip is cut off. Both its sides may be snapped by the XY tolerance, and it would then be lost among its
// neighbours.
inline constexpr double kTolerancesOfNarrowestStrip = 3;

// The options of Clip.
inline constexpr int32_t kKeepInside = 0, kKeepOutside = 1, kKeepBoth = 2;
// The types of AnalyzeByLeastSquares: the first finds bad measurements, the second holds the fixed points.
inline constexpr int32_t kFreeAdjustment = 0, kWeightedAdjustment = 1;
// As `areaUnit`: the one that the sources have in common.
inline constexpr int32_t kCommonAreaUnit = -1;

// Asked of a fabric. Each call is all or nothing; outside a unit of work it gives its out values and is undone.
//
// A GUID or class name that matches nothing is E_NOT_FOUND, the null GUID E_INVALIDARG. What is replaced is retired by
// the record, and deleted where the record is null. New parcels get the lines and points that they lack; lines and
// points that nothing current needs any more go with their parcels. Where land would come to lie on a parcel of
// another type or floor than it had, the call is refused. Stated areas are added and shared out, never measured anew.
// A subtype below 0 is the default one; `overrides` may be null.
struct IParcelEditing : IUnknown {
  static constexpr Guid kIids[] = {"D4EECB5D-9668-432C-BD6C-8BE5228FB56C"_guid,
                                   "045816A9-DE35-4BE6-8A95-C13951DC1058"_guid};

  // Each loop of current lines that lies wholly in the area (null: anywhere) becomes a parcel: its seed, else a new
  // one, unless a parcel is there, or has left land behind that nobody has drawn a line round since.
  virtual HRESULT Build(const Envelope* area, const Guid& record) noexcept = 0;
  // Build for the loops that hold a seed.
  virtual HRESULT ReconstructFromSeeds(const Envelope& area, int32_t* count) noexcept = 0;
  // A seed in each loop without a parcel, also on land that was retired.
  virtual HRESULT CreateSeeds(const Envelope* area, const Guid& record) noexcept = 0;
  virtual HRESULT ShrinkToSeed(const Parcels& features) noexcept = 0;

  // `into` names the parent whose values the union takes; null: the largest.
  virtual HRESULT Merge(const Parcels& parents, const Guid& record, std::string_view targetClass, const Guid& into,
                        int32_t areaUnit, IPropertySet* overrides) noexcept = 0;
  // By the clippers and the polygon together, which follow a side that they miss by a few tolerances. Each connected
  // piece that is kept becomes a parcel.
  virtual HRESULT Clip(const Parcels& parents, const Guid& record, const Parcels& clippers, const Shape* clipper,
                       int32_t option, int32_t areaUnit) noexcept = 0;
  // The parcel's land leaves the sources and joins the target with which it shares the longest boundary.
  virtual HRESULT TransferParcel(const ParcelReference& parcel, const Parcels& sources, const Parcels& targets,
                                 const Guid& record, int32_t areaUnit) noexcept = 0;

  // The parents' lines and a seed for each parent, ready for Build.
  virtual HRESULT CopyLinesToParcelType(const Parcels& parents, const Guid& record, bool retireParents,
                                        bool lineAttributes, bool polygonAttributes, std::string_view targetClass,
                                        int32_t subtype, IPropertySet* overrides) noexcept = 0;
  // Global ids and records are kept. E_FAIL where the move would delete attachments or composite children, or lose a
  // value for which the target has no column.
  virtual HRESULT ChangeParcelType(const Parcels& parcels, std::string_view targetClass, int32_t subtype) noexcept = 0;
  // `updateField` (empty: none) of copy i is start + i * increment. Needs a record.
  virtual HRESULT DuplicateParcels(const Parcels& parcels, std::string_view targetClass, int32_t subtype, int32_t count,
                                   std::string_view updateField, int32_t start, int32_t increment, const Guid& record,
                                   std::span<const FieldMapEntry> fields) noexcept = 0;
  // With the lines and points that nothing else uses, be it current or retired.
  virtual HRESULT DeleteParcels(const Parcels& parcels) noexcept = 0;

  // Of just these parcels, lines, points or connections.
  virtual HRESULT AssignFeaturesToRecord(const Parcels& features, const Guid& record, bool retired) noexcept = 0;
  virtual HRESULT ReassignFeaturesToRecord(const Guid& source, const Guid& target, bool deleteSource) noexcept = 0;
  // Retires them by the record, or makes them current again; a parcel takes its lines and points along. E_INVALIDARG
  // where another parcel has its land by now.
  virtual HRESULT UpdateParcelHistory(const Parcels& features, bool historic, const Guid& record) noexcept = 0;

  // Adjusts the directions and distances of these parcels, lines and connections (null or none: of all), and replaces
  // the rows of the adjustment classes. `convergence` is in metres.
  virtual HRESULT AnalyzeByLeastSquares(const Parcels* features, int32_t type, double convergence) noexcept = 0;
  // Moves the points whose vectors are longer than `movement` metres. What lay on a line lies on it afterwards.
  virtual HRESULT ApplyLeastSquares(double movement, bool updateAttributes) noexcept = 0;
  // The points become `preserve` (null: the first), at the place of `location` (null: its own). What would collapse or
  // be corrupted fails all but a preview, save lines that are removed.
  virtual HRESULT MergeParcelPoints(std::span<const Guid> points, const Guid& preserve, const Guid& location,
                                    IPropertySet* overrides, bool removeLines, bool preview,
                                    PointMerge* result) noexcept = 0;

  // LabelPosition 1 left, 2 right: the side on which the parcel lies; of two, the one named first.
  virtual HRESULT SetParcelLineLabelPositions(const Parcels& features) noexcept = 0;
  // The current lines of the parents, which go by object id, are replaced by their pieces between the cutters.
  virtual HRESULT SplitLines(IFeatureClass* polygons, std::span<const int64_t> parents, const Shape* cutters,
                             const Guid& record) noexcept = 0;
};

}  // namespace kelvo
