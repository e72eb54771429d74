/*
 * Writes and reads the layer part of a package: layer files, plus a list that pairs each layer or
 * table name with a dataset name. When writing, WriteContent matches the wanted tables with the
 * layers of a map and saves both. When reading, ReadPackage unpacks the archive, lets the receiver
 * take the data, and then uses the list to point copies of the layers at the workspace the
 * receiver opened. The COM object at the end checks arguments and runs both inside Guarded.
 */
#include "faces/packages/layer_package.h"

#include <algorithm>

#include "base/text.h"
#include "com/persist.h"
#include "faces/packages/layer_file.h"
#include "faces/value_faces.h"
#include "geodatabase/names.h"
#include "geodatabase/table.h"
#include "map/map.h"
#include "request/output_files.h"
#include "request/uploads.h"

namespace orvane {
namespace {

constexpr char kAssociationsFile[] = "LayerTableAssociations.dat";

// Counterpart of SaveAssociations and bound to the same file name. A stream that loads without an
// object is an error here, not an empty list.
GFLayerTableDataMappings LoadAssociations(const path& packageFolder) {
  ComPtr<IValueObject<GFLayerTableDataMappings>> loaded;
  const ComPtr<IStream> stream = OpenFile((packageFolder / kAssociationsFile).native());
  ThrowIfFailed(LoadObject(stream, loaded.Out()));
  if (!loaded) Fail(E_POINTER);
  return loaded->Value();
}

// A copy of the layer that shows the dataset of `target`; without a target the layer as it is.
void SaveLayerShowing(IMapLayer* layer, IWorkspace* target, std::string_view dataset, const path& folder) {
  // The data source is changed on a copy, so the layer that was passed in keeps showing its own
  // data. The file is still named after that layer.
  const ComPtr<IMapLayer> copy = layer->MakeCopy();
  if (target) copy->PutDataSource(target->OpenTable(dataset));
  SaveLayerFile(LayerFilePath(folder, layer->Info().name), kCurrentDocumentVersion, copy);
}

void WriteContent(IUnknown* source, IWorkspace* target, const std::map<String, String>& outputNames,
                  std::span<const String> tables, const path& folder) {
  const auto map = query<IMap>(source);
  if (!map) Fail(E_NOINTERFACE);
  std::map<String, IMapLayer*> byName;
  for (IMapLayer* layer : map->Layers()) byName[layer->Info().name] = layer;

  GFLayerTableDataMappings associations;
  CreateFolder(folder / kPackageLayersFolder);
  for (const String& table : tables) {
    // Both names pass through NormalName, so that differences it evens out do not prevent a match.
    // A layer without a source name matches no table.
    const auto shows = [&](IMapLayer* layer) {
      const String shown = layer->GetSourceName();
      return !shown.empty() && NormalName(shown) == NormalName(table);
    };
    const auto shown = std::ranges::find_if(map->Layers(), shows);
    // A table that no layer shows is passed over: it gets neither an association nor a layer file.
    if (shown == map->Layers().end()) continue;
    const String& name = (*shown)->Info().name;
    const auto renamed = outputNames.find(table);
    // An entry with an empty new name counts as no entry. With "roads" mapped to "streets" the
    // dataset is "streets"; with "roads" mapped to "" or not listed, it is the table part of the
    // split name.
    const bool isRenamed = renamed != outputNames.end() && !renamed->second.empty();
    const String dataset = isRenamed ? renamed->second : SplitTableName(table).table;
    associations.push_back({.datasetName = dataset, .layerOrTableName = name});
    // The association is already recorded at this point, so a layer that is no feature layer is
    // still in the list, only without a file.
    if (IMapLayer* layer = byName.at(name); query<IFeatureLayer>(layer)) {
      SaveLayerShowing(layer, target, dataset, folder / kPackageLayersFolder);
    }
  }
  SaveAssociations(folder, std::move(associations), kCurrentDocumentVersion);
}

struct PackageContent : PackageDescription {
  std::vector<ComPtr<IMapLayer>> layers;
  GFLayerTableDataMappings associations;
};

// The packages of the service have everything inside one folder.
path ContentFolder(const path& unpacked) {
  const std::vector<path> entries = ListFolder(unpacked);
  // An archive whose one entry is a folder gives that folder. One with Features, Layers and the
  // association file at its top has three entries and gives the unpacked folder itself, as does
  // one that holds a single plain file.
  return entries.size() == 1 && is_directory(entries[0]) ? entries[0] : unpacked;
}

PackageContent ExtractLayerPackage(const path& archive, const path& workFolder) {
  if (!EndsWithNoCase(archive.native(), ".zip")) Fail(E_FAIL);
  PackageContent package;
  package.archive = workFolder / archive.filename();
  CopyFileTo(archive, package.archive);
  const TempFolder unpacking(workFolder);
  UnpackUploadedZip(package.archive, unpacking);
  const path unpacked = CreateUniqueFilePath(workFolder.native(), "_opx_data_layers", "");
  // The content moves to a unique path of its own, because the TempFolder object lasts only until
  // this function returns and the receiver reads the data after that.
  std::filesystem::rename(unpacking.Path(), unpacked);

  const path folder = ContentFolder(unpacked);
  std::vector<path> files;
  // A package without a layer folder is accepted and has no layers; the association file, by
  // contrast, must be there.
  if (is_directory(folder / kPackageLayersFolder)) files = ListFolder(folder / kPackageLayersFolder);
  for (const path& file : files) package.layers.push_back(LoadLayerFile(file));
  package.dataFolder = is_directory(folder / kPackageDataFolder) ? folder / kPackageDataFolder : folder;
  package.associations = LoadAssociations(folder);
  return package;
}

void ReadPackage(const PackageReceiver& receiver, const path& archive, bool flag, const path& workFolder,
                 const path& outputFolder) {
  CreateFolder(workFolder);
  PackageContent package = ExtractLayerPackage(archive, workFolder);
  package.flag = flag;
  ComPtr<IWorkspace> target;
  // The receiver runs before any layer file is written, since the layers need the workspace it
  // opens. A null target ends the work successfully, and only a call that goes on needs an output
  // folder. That is why ReadLayerPackage lets an empty one through.
  ThrowIfFailed(receiver(package, target.Out()));
  if (!target) return;
  if (outputFolder.empty()) Fail(E_INVALIDARG);

  std::map<String, String> datasets;
  for (const GFLayerTableDataMapping& entry : package.associations)
    datasets[entry.layerOrTableName] = entry.datasetName;
  CreateFolder(outputFolder);
  for (IMapLayer* layer : package.layers) {
    const auto dataset = datasets.find(layer->Info().name);
    // Layers are matched by name; one that the associations do not mention gets no file.
    if (dataset != datasets.end()) SaveLayerShowing(layer, target, dataset->second, outputFolder);
  }
}

class ReplicationHelper final : public ComObject<IReplicationHelper> {
 public:
  const ClassIdentity& Identity() const noexcept override { return kReplicationHelperClass; }

  HRESULT Forward(IUnknown* first, IUnknown* second) noexcept override {
    return first || second ? E_NOTIMPL : E_POINTER;
  }

  HRESULT WriteLayerPackageContent(IUnknown* source, IWorkspace* target, const std::map<String, String>& outputNames,
                                   std::span<const String> tables, std::string_view outputFolder) noexcept override {
    if (!source || outputFolder.empty()) return E_POINTER;
    return Guarded([&] { WriteContent(source, target, outputNames, tables, PathOf(outputFolder)); });
  }

  HRESULT ReadLayerPackage(const PackageReceiver& receiver, std::string_view archive, bool flag,
                           std::string_view workFolder, std::string_view outputFolder) noexcept override {
    if (!receiver || archive.empty() || workFolder.empty()) return E_POINTER;
    return Guarded([&] { ReadPackage(receiver, PathOf(archive), flag, PathOf(workFolder), PathOf(outputFolder)); });
  }
};

constexpr ObjectMapEntry kLayerPackageClasses[] = {EntryOf<ReplicationHelper>(kReplicationHelperClass)};
const ObjectMapRegistration kLayerPackageRegistration(kLayerPackageClasses);

}  // namespace

void SaveAssociations(const path& packageFolder, GFLayerTableDataMappings associations, int32_t documentVersion) {
  const ComPtr<IStream> stream = CreateFile((packageFolder / kAssociationsFile).native());
  // The version is set before the object is written, and the stream is committed last, once the
  // save has succeeded.
  ThrowIfFailed(stream->PutDocumentVersion(documentVersion));
  ThrowIfFailed(SaveObject(ToObject(std::move(associations)), stream, false));
  ThrowIfFailed(stream->Commit());
}

path LayerFilePath(const path& folder, std::string_view name) {
  // The extension is added after the name has been made safe, so it reaches the file name
  // unaltered.
  return folder / (SafeFileName(name) + kLayerFileExtension);
}

}  // namespace orvane
