/*
 * Puts a request's finished files where clients find them and answers with their address. Deliver
 * and DeliverCompanions both go through Publish, which either copies a file to the host's output
 * store or moves it from the request's work folder into the service's output directory. Companions
 * collect in m_companions as they are named and leave that list when they are handed out.
 */
#include "sync/result_files.h"

#include "base/url_text.h"
#include "host/environment.h"
#include "host/result_space.h"
#include "module/log.h"
#include "request/output_files.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

// A missing file gets a message of its own ahead of the copy; both failures end in E_FAIL.
void CopyToOutputStore(const GraphicOrvane& service, const path& file, std::string_view key) {
  constexpr char kGetResponseForTransportURLOutputStore[] = "GraphicOrvane::GetResponseForTransportURLOutputStore";
  if (!exists(file)) {
    Fail(Logged(E_FAIL, kGetResponseForTransportURLOutputStore, "Could not find file %s. Failed to generate response.",
                file.native()));
  }
  if (Failed(GetOutputStore(service)->PutFile(file.native(), key))) {
    Fail(Logged(E_FAIL, kGetResponseForTransportURLOutputStore, "Failed to copy file: %s to output store.",
                file.filename().native()));
  }
  LogTrace(kGetResponseForTransportURLOutputStore, "Successfully copied file to output store.");
}

}  // namespace

bool IsCloudDeployment() { return CurrentDeployment().hosted || CurrentDeployment().managedObjectStore; }

ComPtr<IStore> GetOutputStore(const GraphicOrvane& service) {
  const auto stores = query<IServiceStores>(service.map.server);
  ComPtr<IStore> store;
  ThrowIfFailed(stores ? stores->GetOutputStore(store.Out()) : E_UNEXPECTED);
  return store;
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

String ResultFiles::Deliver(const path& file, std::string_view key) {
  const String name = key.empty() ? file.filename().native() : String(key);
  // The size is taken before Publish, which may move the file away from this path.
  const uint64_t size = FileSize(file);
  DeliverCompanions();
  Publish(file, name);
  m_service.Meter().responseSize = static_cast<int64_t>(size);
  return UrlOf(name);
}

void ResultFiles::DeliverCompanions() {
  // The exchange empties the member before the loop, so a second call does not hand out the same
  // files again.
  for (const path& file : std::exchange(m_companions, {})) Publish(file, file.filename());
}

void ResultFiles::Publish(const path& file, const String& key) {
  // A caller in the same process reads the output folder itself.
  const bool isDurable = key.starts_with(kDurableFolder);
  // On a cloud deployment a durable key goes to the store even for a caller in the same process;
  // any other key of such a caller takes the move below.
  if (IsCloudDeployment() && (isDurable || !m_service.inProcess)) return CopyToOutputStore(m_service, file, key);
  const path target = ResolveInside(PathOf(m_service.map.outputDirectory), key);
  if (!isDurable) KeepResult(target.native());
  MoveReplacing(file, target);
}

}  // namespace orvane
