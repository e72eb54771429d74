#include "sync/result_files.h"

#include "base/url_text.h"
#include "host/environment.h"
#include "host/result_space.h"
#include "module/log.h"
#include "request/output_files.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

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

ResultFiles::ResultFiles(GraphicOrvane& service) : m_service(service), m_folder(service.map.outputDirectory) {}

path ResultFiles::NewFile(std::string_view prefix, std::string_view extension) const {
  return CreateUniqueFilePath(Folder().native(), prefix, extension);
}

GeoDataServer ResultFiles::MakeGeoDataServer() const {
  return GeoDataServer(m_service.data.workspace, Folder().native(), m_service.map.virtualOutputDirectory);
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
  if (!isDurable) KeepResult(target.native());
  return MoveReplacing(file, target);
}

}  // namespace orvane
