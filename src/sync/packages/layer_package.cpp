#include "sync/packages/layer_package.h"

#include <algorithm>

#include "base/text.h"
#include "com/persist.h"
#include "geodatabase/names.h"
#include "geodatabase/table.h"
#include "map/layer_package.h"
#include "module/value_classes.h"
#include "request/output_files.h"
#include "request/uploads.h"
#include "sync/packages/layer_file.h"

namespace orvane {
namespace {

constexpr char kAssociationsFile[] = "LayerTableAssociations.dat";

HRESULT LoadAssociations(const path& packageFolder, GFLayerTableDataMappings* associations) {
  ComPtr<IStream> stream;
  ComPtr<IValueObject<GFLayerTableDataMappings>> loaded;
  RETURN_IF_FAILED(OpenFile((packageFolder / kAssociationsFile).native(), stream.Out()));
  RETURN_IF_FAILED(LoadObject(stream, loaded.Out()));
  if (!loaded) return E_POINTER;
  *associations = loaded->Value();
  return S_OK;
}

// A copy of the layer that shows the dataset of `target`; without a target the layer as it is.
HRESULT SaveLayerShowing(IMapLayer* layer, IWorkspace* target, std::string_view dataset, const path& folder) {
  ComPtr<IUnknown> saved;
  RETURN_IF_FAILED(CloneOrShare(layer, saved.Out()));
  const auto copy = query<IMapLayer>(saved);
  if (target) {
    ComPtr<ITable> table;
    RETURN_IF_FAILED(target->OpenTable(dataset, table.Out()));
    RETURN_IF_FAILED(copy->PutDataSource(table));
  }
  return SaveLayerFile(LayerFilePath(folder, layer->Info().name), kCurrentDocumentVersion, copy);
}

HRESULT WriteContent(IUnknown* source, IWorkspace* target, const std::map<String, String>& outputNames,
                     std::span<const String> tables, const path& folder) {
  std::vector<ComPtr<IMapLayer>> layers;
  RETURN_IF_FAILED(ListLayers(source, &layers));
  std::map<String, IMapLayer*> byName;
  for (IMapLayer* layer : layers) byName[layer->Info().name] = layer;

  GFLayerTableDataMappings associations;
  RETURN_IF_FAILED(CreateFolder(folder / kPackageLayersFolder));
  for (const String& table : tables) {
    String name;
    const HRESULT shown = LayerNameOf(source, table, &name);
    RETURN_IF_FAILED(shown);
    if (shown == S_FALSE) continue;
    const auto renamed = outputNames.find(table);
    const bool isRenamed = renamed != outputNames.end() && !renamed->second.empty();
    const String dataset = isRenamed ? renamed->second : SplitTableName(table).table;
    associations.push_back({.datasetName = dataset, .layerOrTableName = name});
    if (IMapLayer* layer = byName.at(name); query<IFeatureLayer>(layer)) {
      RETURN_IF_FAILED(SaveLayerShowing(layer, target, dataset, folder / kPackageLayersFolder));
    }
  }
  return SaveAssociations(folder, std::move(associations), kCurrentDocumentVersion);
}

struct PackageContent {
  std::vector<ComPtr<IMapLayer>> layers;
  GFLayerTableDataMappings associations;
};

// The packages of the service have everything inside one folder.
path ContentFolder(const path& unpacked) {
  std::vector<path> entries;
  const bool isWrapped = Succeeded(ListFolder(unpacked, &entries)) && entries.size() == 1 && is_directory(entries[0]);
  return isWrapped ? entries[0] : unpacked;
}

HRESULT ExtractLayerPackage(const path& archive, const path& workFolder, PackageDescription* package,
                            PackageContent* content) {
  if (!EndsWithNoCase(archive.native(), ".zip")) return E_FAIL;
  package->archive = workFolder / archive.filename();
  RETURN_IF_FAILED(CopyFileTo(archive, package->archive));
  const TempFolder unpacking(workFolder);
  RETURN_IF_FAILED(UnpackUploadedZip(package->archive, unpacking));
  const path unpacked = CreateUniqueFilePath(workFolder.native(), "_opx_data_layers", "");
  std::filesystem::rename(unpacking.Path(), unpacked);

  const path folder = ContentFolder(unpacked);
  std::vector<path> files;
  if (is_directory(folder / kPackageLayersFolder)) RETURN_IF_FAILED(ListFolder(folder / kPackageLayersFolder, &files));
  for (const path& file : files) RETURN_IF_FAILED(LoadLayerFile(file, content->layers.emplace_back().Out()));
  package->dataFolder = is_directory(folder / kPackageDataFolder) ? folder / kPackageDataFolder : folder;
  return LoadAssociations(folder, &content->associations);
}

HRESULT ReadPackage(const PackageReceiver& receiver, const path& archive, bool flag, const path& workFolder,
                    const path& outputFolder) {
  PackageDescription package{.flag = flag};
  PackageContent content;
  ComPtr<IWorkspace> target;
  RETURN_IF_FAILED(CreateFolder(workFolder));
  RETURN_IF_FAILED(ExtractLayerPackage(archive, workFolder, &package, &content));
  RETURN_IF_FAILED(receiver(package, target.Out()));
  if (!target) return S_OK;
  if (outputFolder.empty()) return E_INVALIDARG;

  std::map<String, String> datasets;
  for (const GFLayerTableDataMapping& entry : content.associations)
    datasets[entry.layerOrTableName] = entry.datasetName;
  RETURN_IF_FAILED(CreateFolder(outputFolder));
  for (IMapLayer* layer : content.layers) {
    const auto dataset = datasets.find(layer->Info().name);
    if (dataset != datasets.end()) RETURN_IF_FAILED(SaveLayerShowing(layer, target, dataset->second, outputFolder));
  }
  return S_OK;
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
    return Guarded([&] { return WriteContent(source, target, outputNames, tables, PathOf(outputFolder)); });
  }

  HRESULT ReadLayerPackage(const PackageReceiver& receiver, std::string_view archive, bool flag,
                           std::string_view workFolder, std::string_view outputFolder) noexcept override {
    if (!receiver || archive.empty() || workFolder.empty()) return E_POINTER;
    return Guarded(
        [&] { return ReadPackage(receiver, PathOf(archive), flag, PathOf(workFolder), PathOf(outputFolder)); });
  }
};

constexpr ObjectMapEntry kClasses[] = {EntryOf<ReplicationHelper>(kReplicationHelperClass)};
const ObjectMapRegistration kRegistration(kClasses);

}  // namespace

HRESULT SaveAssociations(const path& packageFolder, GFLayerTableDataMappings associations, int32_t documentVersion) {
  ComPtr<IStream> stream;
  RETURN_IF_FAILED(CreateFile((packageFolder / kAssociationsFile).native(), stream.Out()));
  RETURN_IF_FAILED(stream->PutDocumentVersion(documentVersion));
  RETURN_IF_FAILED(SaveObject(ToObject(std::move(associations)), stream, false));
  return stream->Commit();
}

path LayerFilePath(const path& folder, std::string_view name) {
  return folder / (SafeFileName(name) + kLayerFileExtension);
}

}  // namespace orvane
