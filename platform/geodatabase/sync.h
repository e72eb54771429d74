#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "geodatabase/edits.h"
#include "geodatabase/replicas.h"
#include "sql/condition.h"

// Making replicas and extracts, and exchanging changes with them. Shapes are projected under the caller's datum scopes.
namespace kelvo {

class IRow;
struct IPropertySet;

enum class ReconcilePolicy : int32_t { None, ServerWins, ClientWins };

// What a caller adds to the making of a replica; either may be empty. A failure leaves no record, version or file.
struct ReplicaSteps {
  // On the file, when it holds its rows and its record, before it is sealed.
  std::function<HRESULT(IWorkspace* file, const Replica& replica)> complete;
  // Inside the unit of work that registers: names the replica's own version, a child of `parent` that starts as of
  // `generation`. The caller need not see the parent.
  std::function<HRESULT(IWorkspace* parent, Moment generation, String* version)> makeVersion;
};

// One table in one synchronisation. Tables without one take no part.
struct SyncLayer {
  int32_t layerId = -1;
  String table;
  bool isAttachmentTable = false;
  bool namesOtherRows = false;  // without a relationship class; it is written after all classes that do not
  bool takesInserts = true, takesUpdates = true, takesDeletes = true;  // by its kind, whoever asks
  Moment serverGen = -1, siblingGen = -1;                              // count for replicas that synchronise per layer
  SyncDirection direction = SyncDirection::Bidirectional;
  // What the caller may do now; an empty condition holds for every row.
  Condition readable, updatable, deletable;
  String shown;                // see ReplicaDataset; empty: unknown
  Condition definition;        // see `enforceWhere`
  std::vector<String> fields;  // those published now; empty: all
  DateZonePtr dates;           // how the dates are stored
  // Brings the values of an uploaded insert (`stored` null) or update into the row, as for any client. A shape that
  // the client cleared is a null among the attributes. S_FALSE drops the edit, a failure refuses it. Without a
  // function the class's own checks alone apply.
  std::function<HRESULT(IRow* stored, IPropertySet* attributes, IGeometry* shape, IRow* row, EditError* error)> write;
};

struct SyncOptions {
  Moment serverGen = -1, siblingGen = -1;
  String deltaPath;  // the upload; empty for none
  // That of the replica with its datum transformations.
  ComPtr<ISpatialReference> reference;
  std::vector<SyncLayer> layers;
  bool mayInsert = false, mayUpdate = false, mayDelete = false;
  bool returnIdsForAdds = false, rollbackOnFailure = false;
  bool sendMovedOut = false;  // a row that left the replica's filter is sent as a delete
  bool reconcileVersion = false;
  bool enforceWhere = false;  // an uploaded row must meet the layer's definition before and after
};

// What webhooks tell of an upload.
struct UploadSummary {
  Moment moment = -1, first = -1, last = -1;
  // From the lowest bit on: rows added, changed, deleted; then the same of attachments.
  uint64_t events = 0;
  int64_t dropped = 0;  // edits of other owners' rows, and of rows that are gone
};

// Files go to the output folder and are named by its address.
// A call that fails leaves none, but a killed one does: give it a folder that clients do not see.
// `version` is a name or GUID text, empty for that of the workspace.
class GeoDataServer {
 public:
  GeoDataServer(IWorkspace* workspace, std::string_view outputFolder, std::string_view outputUrl);

  // Registers the replica here and in the file, all or nothing. E_REPLICA_EXISTS: the name is taken.
  // E_INVALIDARG: a class without global ids, or a relationship by object id.
  HRESULT CreateReplica(std::string_view version, std::string_view name, const ReplicaDescription& description,
                        const ReplicaOptions& options, const ExportOptions& form, Replica* replica, GeoData* file,
                        const ReplicaSteps& steps = {});
  // The same copy with spatial indexes, registered in the file alone. `target` empty: a new name in the output folder.
  // The address of a file outside that folder is its path.
  HRESULT Extract(std::string_view version, std::string_view target, const ReplicaDescription& description,
                  const ReplicaOptions& options, const ExportOptions& form, GeoData* file,
                  const ReplicaSteps& steps = {});
  // For data that the client holds already. Generations below 1: those of the replica `reference`, else now.
  // With `registerForServer` a reference is the id that the new replica is to have.
  HRESULT RegisterReplica(std::string_view version, std::string_view name, std::string_view reference,
                          const ReplicaDescription& description, const ReplicaOptions& options, Moment serverGen,
                          Moment siblingGen, String* id, const ReplicaSteps& steps = {});

  // Applies the upload, reconciles when asked, and writes what the client lacks. `after` has the generations to answer.
  // `changes` is empty when there is nothing to tell; after a rollback it names a delta of the refused rows.
  // E_INVALIDARG: the upload is another replica's, or a backup has replaced data that the client knows.
  // E_HISTORY_MISSING: a generation before the history or in the future. E_LOCK_CONFLICT: a session edits the version.
  HRESULT Synchronize(std::string_view replicaId, const SyncOptions& options, GeoData* changes, UploadSummary* upload,
                      Replica* after);

  // The two halves, for the exchange of packages. An export starts at the registry's generation, which the next
  // import's moves on; an import is all or nothing, and the exports after it put right the edits that it dropped.
  HRESULT ExportChanges(std::string_view replica, SyncOptions options, const ExportOptions& form, GeoData* file);
  HRESULT ImportChanges(SyncOptions options, ReconcilePolicy policy, UploadSummary* upload, bool* conflicts);

  // Embedded bytes are written to a new file, an address is mapped. E_ACCESSDENIED outside the output folder.
  HRESULT LocalFile(const GeoData& data, std::string_view extension, String* file);

 private:
  GeoData HandOut(const path& file, bool compressed) const;

  ComPtr<IWorkspace> m_workspace;
  String m_outputFolder, m_outputUrl;
};

}  // namespace kelvo
