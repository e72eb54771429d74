#include "sync/creation/replica_output.h"

#include "base/archive.h"
#include "request/answers.h"
#include "service/graphic_orvane.h"
#include "sync/creation/replica_json.h"
#include "sync/creation/service_items.h"
#include "sync/replica_answers.h"

namespace orvane {

HRESULT ReplicaOutput::Complete(IWorkspace* file, const Replica& replica) {
  const ZRNSyncRESTParameters& parameters = m_request.parameters;
  m_replica = replica;
  if (IsGeodatabase(parameters.dataFormat)) {
    const HRESULT added =
        Guarded([&] { AddServiceItems(m_request.call, m_request.rootDocument, replica.description, file); });
    if (Succeeded(added)) return S_OK;
    return m_request.reporter.RefuseWithCause(
        Format("Error while writing layer info in %s geodatabase.", DataFormatToString(parameters.dataFormat)));
  }

  // The copy from which an extract's document is written is nobody's replica.
  if (replica.model == SyncModel::None) m_replica.id = m_replica.name = {};
  const HRESULT written = Guarded([&] {
    m_document.Open(m_files, parameters.transportType == TransportType::Url);
    WriteReplicaData(m_request, m_replica, file, m_files, m_document.Writer());
    m_document.Finish();
  });
  if (Succeeded(written)) return S_OK;
  LogError("GraphicOrvane::GetCreateReplicaRespForDataFormatJSON", "Failed to write replicated data into JSON.");
  return m_request.reporter.RefuseWithCause("Failed to generate JSON for replicated data.", 500);
}

path ReplicaOutput::FindFile(const GeoData& copy) const {
  if (!IsGeodatabase(m_request.parameters.dataFormat)) return m_document.File();
  String local;
  ThrowIfFailed(m_files.MakeGeoDataServer().LocalFile(copy, {}, &local));
  const path file = local;
  if (!is_directory(file)) return file;
  path archive = path(local).replace_extension("zip");
  Zip(archive, {&file, 1});
  return archive;
}

void ReplicaOutput::Answer(std::string_view url, std::span<const String> warnings) {
  const GraphicOrvane& service = m_request.call.server;
  if (url.empty()) {
    m_files.DeliverCompanions();
    return AnswerDocument(m_request.call.response, m_document.Writer().TakeText());
  }
  const bool withTargetType = service.inProcess && IsGeodatabase(m_request.parameters.dataFormat);
  WriteReplicaResponse(service, m_replica, ReplicaResponseType::Data, withTargetType, url, m_request.call.response,
                       warnings);
}

}  // namespace orvane
