#include "sync/result_files.h"

#include "base/url_text.h"
#include "host/environment.h"
#include "module/log.h"
#include "request/output_files.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr char kWorkFolders[] = "_opx_work";

// A folder is locked before it is made, and a lock ends with its process.
void RemoveAbandonedFolders(const path& parent) {
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator(parent, ignored)) {
    if (NamedLock lock; lock.Take(entry.path().native(), 0) == S_OK) std::filesystem::remove_all(entry, ignored);
  }
}

HRESULT CopyToOutputStore(const GraphicOrvane& service, const path& file, std::string_view key) {
  constexpr char kMethod[] = "GraphicOrvane::GetResponseForTransportURLOutputStore";
  if (!exists(file)) {
    return Logged(E_FAIL, kMethod, "Could not find file %s. Failed to generate response.", file.native());
  }
  ComPtr<IStore> store;
  RETURN_IF_FAILED(GetOutputStore(service, store.Out()));
  if (Failed(store->PutFile(file.native(), key))) {
    return Logged(E_FAIL, kMethod, "Failed to copy file: %s to output store.", file.filename().native());
  }
  LogTrace(kMethod, "Successfully copied file to output store.");
  return S_OK;
}

}  // namespace

bool IsCloudDeployment() { return CurrentDeployment().hosted || CurrentDeployment().managedObjectStore; }

HRESULT GetOutputStore(const GraphicOrvane& service, IStore** store) {
  const auto stores = query<IServiceStores>(service.map.server);
  return stores ? stores->GetOutputStore(store) : E_UNEXPECTED;
}

ResultFiles::ResultFiles(GraphicOrvane& service) : m_service(service) {
  const path parent = std::filesystem::absolute(PathOf(service.map.outputDirectory)) / kWorkFolders;
  RemoveAbandonedFolders(parent);
  m_folder = CreateUniqueFilePath(parent.native(), "", "");
  ThrowIfFailed(m_lock.Take(m_folder.native(), -1));
  ThrowIfFailed(CreateFolder(m_folder));
}

ResultFiles::~ResultFiles() {
  std::error_code ignored;
  std::filesystem::remove_all(m_folder, ignored);
}

path ResultFiles::NewFile(std::string_view prefix, std::string_view extension) const {
  return CreateUniqueFilePath(m_folder.native(), prefix, extension);
}

GeoDataServer ResultFiles::MakeGeoDataServer() const {
  return GeoDataServer(m_service.data.workspace, m_folder.native(), m_service.map.virtualOutputDirectory,
                       UploadFolder());
}

String ResultFiles::UrlOf(std::string_view key) const {
  return m_service.map.virtualOutputDirectory + PercentEncode(key, "/");
}

path ResultFiles::NewCompanion(std::string_view prefix, std::string_view extension) {
  return m_companions.emplace_back(NewFile(prefix, extension));
}

HRESULT ResultFiles::Deliver(const path& file, String* url, std::string_view key) {
  const String name = key.empty() ? file.filename().native() : String(key);
  uint64_t size = 0;
  RETURN_IF_FAILED(FileSize(file, &size));
  RETURN_IF_FAILED(DeliverCompanions());
  RETURN_IF_FAILED(Publish(file, name));
  m_service.Meter().responseSize = static_cast<int64_t>(size);
  *url = UrlOf(name);
  return S_OK;
}

HRESULT ResultFiles::DeliverCompanions() {
  for (const path& file : std::exchange(m_companions, {})) RETURN_IF_FAILED(Publish(file, file.filename()));
  return S_OK;
}

HRESULT ResultFiles::Publish(const path& file, const String& key) {
  // A caller in the same process reads the output folder itself.
  const bool isDurable = key.starts_with(kDurableFolder);
  if (IsCloudDeployment() && (isDurable || !m_service.inProcess)) return CopyToOutputStore(m_service, file, key);
  path target;
  RETURN_IF_FAILED(ResolveInside(PathOf(m_service.map.outputDirectory), key, &target));
  return MoveReplacing(file, target);
}

}  // namespace orvane
