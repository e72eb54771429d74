#pragma once

// A layer package is a zip of a replica's data together with its layers, so that a client shows the data as the
// service does. Its folder holds:
//
//   Features/                    the data
//   Layers/                      a layer file for each layer
//   LayerTableAssociations.dat   which dataset each layer or table shows

#include <functional>
#include <map>
#include <span>

#include "base/files.h"
#include "geodatabase/workspace.h"
#include "map/map.h"
#include "module/class_identity.h"
#include "module/table_descriptions.h"

namespace orvane {

inline constexpr char kPackageDataFolder[] = "Features";
inline constexpr char kPackageLayersFolder[] = "Layers";

void SaveAssociations(const path& packageFolder, GFLayerTableDataMappings associations, int32_t documentVersion);
// Where the layer file of that name lies in the folder. The name may hold anything.
path LayerFilePath(const path& folder, std::string_view name);

// A package that has been unpacked.
struct PackageDescription {
  // The copy of the archive in the work folder.
  path archive;
  path dataFolder;
  // The caller's own, handed through.
  bool flag = false;
};

// Takes the data of a package and opens the place where it has put it; null when it wants no layers.
using PackageReceiver = std::function<HRESULT(const PackageDescription& package, IWorkspace** target)>;

// For tools that make packages and take them in.
struct IReplicationHelper : IUnknown {
  static constexpr Guid kIids[] = {"0D73307C-1716-4CDF-9DB2-1A44DB3E57C6"_guid};
  // The platform has no operation to take it: E_NOTIMPL, and E_POINTER without either object.
  virtual HRESULT Forward(IUnknown* first, IUnknown* second) noexcept = 0;
  // Layer files and associations for those `tables` that a layer of `source`, a map or a group, shows. `outputNames`
  // has the tables that bear another name in the package. With a `target` the layers show its data.
  virtual HRESULT WriteLayerPackageContent(IUnknown* source, IWorkspace* target,
                                           const std::map<String, String>& outputNames, std::span<const String> tables,
                                           std::string_view outputFolder) noexcept = 0;
  // Unpacks the archive in the work folder, where it stays, and writes layer files that show the receiver's data.
  virtual HRESULT ReadLayerPackage(const PackageReceiver& receiver, std::string_view archive, bool flag,
                                   std::string_view workFolder, std::string_view outputFolder) noexcept = 0;
};

inline constexpr ClassIdentity kReplicationHelperClass = {"7BA0DFB0-D120-48CF-A131-AD6053CDD700"_guid,
                                                          "ReplicationHelper"};

}  // namespace orvane
