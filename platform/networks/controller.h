#pragma once

#include <span>
#include <vector>

#include "geodatabase/controllers.h"
#include "geodatabase/table.h"

// Utility networks, trace networks, network datasets, topologies and parcel fabrics are each a name and a list of
// classes with roles. Those classes are ordinary ones, so versions, history and queries know nothing of all this.
namespace kelvo {

class ITopology;

// What the five kinds have in common. In another version it is opened by its name there.
class IControllerDataset : public Object<IDataset, ClassFace<IControllerDataset>> {
 public:
  static constexpr Guid kIids[] = {"5F636F00-4B3C-46EB-A684-C2D746357061"_guid};

  using Object::Object;

  // True but for a topology that is switched off.
  bool IsEnabled() noexcept;
  // A fabric's own topology, a topology itself, else null.
  ComPtr<ITopology> GetTopology();
  // The first class of that role, as it stands in this version; null when there is none.
  ComPtr<ITable> GetClass(ClassRole role);
  std::vector<ControllerClass> GetClasses();
  ControlPtr GetControl();
  // None for a stranger.
  ClassRole RoleOf(int64_t classId) noexcept;
};

// The dataset of that type that controls the table, in the table's version; else null.
ComPtr<IControllerDataset> FindController(ITable* table, DatasetType type);

// What a class is to its controller; of a fabric and its topology, to the one that gives it a role of its own.
struct Membership {
  DatasetType controller = DatasetType::AnyDataset;
  ClassRole role = ClassRole::None;
  int32_t usageType = 0, sourceType = 0;
};
Membership MembershipOf(ITable* table);

// The id under which a map serves such a class of a utility or trace network; 0 for none.
int32_t SystemServiceId(ClassRole role);
// The name that it has there; empty for none.
std::string_view SystemLayerName(ClassRole role);

// A map layer that shows a controller dataset. Each answers the first id and those of its own kind.
struct IControllerLayer : IUnknown {
  static constexpr Guid kIids[] = {
      "5B0C6E1D-83A4-4F27-9D61-2C7E40B9A3F5"_guid, "7265F033-6CD0-46D1-B80E-C1ECD4D75D36"_guid,
      "EBF26D2C-E3CA-409B-912D-3FAB13D4377C"_guid, "8AF8EA57-055C-403A-BC38-40A070B2896E"_guid,
      "197C23AD-6616-4B03-B8A5-5B41361F736C"_guid, "9CF3718D-4D08-45CB-8D0F-B03E5B74CA76"_guid,
      "6DE0157E-A978-437A-BF48-F1D4AD3381E8"_guid, "FFEBC1E5-AE7B-482E-87EB-736F640C6A62"_guid,
      "F88A6CDF-9A12-469C-91F4-39A89F9785E6"_guid};

  // The one object of the map's own version.
  virtual ComPtr<IControllerDataset> GetDataset() = 0;
};

// The ids by which the layers of one kind are asked for; none for a type that controls nothing.
std::span<const Guid> ControllerLayerIds(DatasetType type);

}  // namespace kelvo
