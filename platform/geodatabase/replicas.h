#pragma once

#include <string_view>
#include <vector>

#include "geodatabase/filter.h"
#include "geodatabase/types.h"
#include "geometry/geometry.h"
#include "geometry/projection.h"

// What a replica takes of a geodatabase, and the registry that remembers it: in the geodatabase of the service, and
// with one row in every delivered file. A generation is a moment of the service's history.
namespace kelvo {

class IJSONArray;
class IJSONObject;
class IWorkspace;

// Their texts are the tables syncDirections, replicaTargetTypes, syncModels and so on of json/vocabulary.h.
enum class SyncDirection : int32_t { Upload, Download, Bidirectional, Snapshot };
enum class SyncTarget : int32_t { Client = 1, Server = 2 };
enum class SyncModel : int32_t { PerReplica, PerLayer, None };
enum class AttachmentsSyncDirection : int32_t { Unset, None, Upload, Bidirectional };
enum class GeoDataTransport : int32_t { Embedded, Url, Upload };
enum class ExportFormat : int32_t { FolderGeodatabase = 2, Sqlite = 4 };

constexpr bool Uploads(SyncDirection direction) {
  return direction == SyncDirection::Upload || direction == SyncDirection::Bidirectional;
}
constexpr bool Downloads(SyncDirection direction) { return direction != SyncDirection::Upload; }

// None: only rows that are related to rows taken, and without `includeRelated` none. Filtered: those in the area.
enum class RowChoice : int32_t { None, All, Filtered };

// A row that a client has added and deleted again without a download in between.
struct WithdrawnRow {
  String globalId;
  Moment added = 0;
};

// A class, an attachment table or a relationship class. Nothing is taken, and no relationship followed, that is not
// listed. Attachments and the pairs of a relationship go with their rows, whatever is said of them here.
struct ReplicaDataset {
  int32_t layerId = -1, datasetId = -1;
  DatasetType datasetType = DatasetType::Table;
  String layerName;  // as the client sees it
  String datasetName;
  // Holds for every choice of rows: the layer's definition and its ownership clause belong here.
  String where;
  // Empty: all. Object id, global id and shape always come along.
  std::vector<String> fields;
  ComPtr<IGeometry> area;  // in place of the description's
  // Of a layer over a class that takes any. None: shown as a table, whose copies have no shapes.
  GeometryType geometryType = GeometryType::Any;
  DateZonePtr dates;  // how the dates are stored; not kept in the registry
  RowChoice rows = RowChoice::Filtered;
  bool useGeometry = true, includeRelated = true, hasAttachments = false, isAttachmentTable = false;
  bool leaveOut = false;  // no output, no generation, not synchronised
  Moment serverGen = -1, siblingGen = -1;
  int64_t lastImport = 0;  // how far the last imported package reached in the client's log
  // The global ids of rows whose imported edits were dropped. Every export has them as the server does, until the
  // client names a generation from `droppedAt` on.
  std::vector<String> toCorrect;
  Moment droppedAt = 0;
  // An insert of one of these is no repeat of the first. Kept until the client's generation has passed it.
  std::vector<WithdrawnRow> withdrawn;
  // Global ids of rows that the client has although they lie outside of what it takes, or that an upload alone has
  // added, and when the last came to them.
  std::vector<String> strays;
  Moment strayedAt = 0;
  // The condition under which the caller's map showed rows when the copy was made; never empty once it is known.
  String shown;
  // While the map leaves out the table, or a field that the client has, or shows other rows, the client goes on without
  // what it hides. One that names a generation up to `missedUntil` lacks the changes since `missedFrom`.
  Moment missedFrom = 0, missedUntil = 0;
};

// A utility network, topology or parcel fabric, which its DatasetKind copies.
struct Controller {
  int32_t layerId = -1;
  DatasetType type{};
  String name;
  // Members that a copy gets without rows. They are no part of the replica, and are not registered.
  std::vector<ReplicaDataset> emptyClasses;
};

struct ReplicaDescription {
  std::vector<ReplicaDataset> datasets;
  std::vector<Controller> controllers;
  ComPtr<IGeometry> area;               // null: everywhere
  ComPtr<ISpatialReference> reference;  // null: that of the data
  std::vector<ComPtr<IGeoTransformation>> transformations;
  Registration registration = Registration::NotVersioned;
  SyncDirection direction = SyncDirection::Bidirectional;
  SyncTarget target = SyncTarget::Client;
  SyncDataOptions data;
  String serviceUrl, user;
  // Those made before have no table for pairs that only one side of came along with.
  bool hasPairsOfOneSide = true;
};

// Attachment tables are left out when `returnAttachments` is false and their direction is None; with any other
// direction they are there, but empty.
struct ReplicaOptions {
  SyncModel model = SyncModel::PerReplica;
  bool returnAttachments = true;
  // A class may be listed for several layers: the later ones get tables of their own, "<class>_<layer id>".
  bool manyLayersPerClass = false;
  bool registerForServer = false, uploadOnly = false;
  AttachmentsSyncDirection attachments = AttachmentsSyncDirection::Unset;
};

struct ExportOptions {
  ExportFormat format = ExportFormat::Sqlite;
  bool compressed = false;
};

// A file that is handed out or comes in. An empty address and no bytes: nothing to deliver.
struct GeoData {
  GeoDataTransport transport = GeoDataTransport::Url;
  bool compressed = false;
  String address, bytes;
};

// In a delivered file the datasets bear the names that they have there, and no where clause.
struct Replica {
  String id;  // in braces and upper case
  String name, owner;
  String version, versionId;  // its name when the replica was made, and its GUID
  String serviceUrl;
  bool isTraditional = false;  // made from traditionally versioned classes
  SyncModel model = SyncModel::PerReplica;
  SyncDirection direction = SyncDirection::Bidirectional;
  SyncTarget target = SyncTarget::Client;
  bool withAttachments = false;
  AttachmentsSyncDirection attachments = AttachmentsSyncDirection::Unset;
  Moment created = 0, synced = 0;
  // In the registry the newest that a client has named; those for an answer come from Synchronize.
  Moment serverGen = -1, siblingGen = -1;
  // The newest that the client is known to have; 0 in old records. Then the answers whose arrival nobody knows. A
  // client that names any other generation after these knows data that a backup has replaced.
  Moment handedOut = 0;
  std::vector<Moment> answers;
  ReplicaDescription description;
};

template <>
struct ValueTraits<ReplicaOptions> {
  static constexpr Guid kIids[] = {"5B0E7C34-91D6-4A2F-8E47-C3A6D1F09B58"_guid};
  static const ValueType kType;  // "GPReplicaOptions"
};
template <>
struct ValueTraits<ExportOptions> {
  static constexpr Guid kIids[] = {"FC23FBC0-DC6A-41FC-8914-36677FBA6855"_guid};
  static const ValueType kType;  // "GDSExportOptions"
};
template <>
struct ValueTraits<GeoData> {
  static constexpr Guid kIids[] = {"BDE719BE-0FC6-4FC1-9A6E-9D3E84B1897E"_guid};
  static const ValueType kType;  // "GDSData"
};
template <>
struct ValueTraits<Replica> {
  static constexpr Guid kIids[] = {"E2A94D17-3C58-4B60-A7F1-08D5B96C42E3"_guid};
  static const ValueType kType;  // "GPReplica", also read as "AlteredReplica"
};
template <>
struct ValueTraits<std::vector<Replica>> {
  static constexpr Guid kIids[] = {"71C4E8A2-5D39-4F06-B2E7-94A0D63C1F85"_guid};
  static const ValueType kType;  // "ArrayOfGPReplica"
};

// For each dataset, in their order, the filter that finds the rows which a replica would take of its table now.
HRESULT ChooseReplicaRows(IWorkspace* workspace, const ReplicaDescription& description,
                          std::vector<QueryFilter>* filters);

// By name or GUID text, case ignored. S_FALSE for an empty key; E_NO_SUCH_REPLICA; E_NOINTERFACE for a workspace that
// cannot hold replicas.
HRESULT FindReplica(IWorkspace* workspace, std::string_view key, Replica* replica);
// Of all users and services, oldest first.
HRESULT ListReplicas(IWorkspace* workspace, std::vector<Replica>* replicas);
// Gives the replica with that id the name and the choice of rows of this one; never other datasets, fields or
// generations. E_NOT_OWNER unless MaySynchronize.
HRESULT AlterReplica(IWorkspace* workspace, const Replica& replica, std::string_view serviceUrl);
// A version made for replicas goes with its last one, if it holds no changes. E_NO_SUCH_REPLICA; E_NOT_OWNER for
// another user's or another service's; E_DATA_LOCKED; else E_NOT_UNREGISTERED.
HRESULT UnregisterReplica(IWorkspace* workspace, std::string_view key, std::string_view serviceUrl, bool ignoreDomain);
// Whoever owns them, and under whatever domain they were made: for the removal of a service.
HRESULT UnregisterReplicasOf(IWorkspace* workspace, std::string_view serviceUrl);

// Those that the caller may synchronise; with a `version` only those in it.
HRESULT WriteReplicas(IWorkspace* workspace, std::string_view serviceUrl, bool withVersion, bool withLastSync,
                      std::string_view version, IJSONArray** list);
HRESULT WriteReplica(const Replica& replica, IJSONObject** object);

// Its owner and the owner of the service may, and only through the service that made it, under whatever domain and
// path.
bool MaySynchronize(const Replica& replica, std::string_view serviceUrl);
// Scheme and case do not count.
bool SameService(std::string_view url, std::string_view other, bool ignoreDomain);
// The prefix and a number. Creation still refuses a name that was taken meanwhile.
HRESULT UniqueReplicaName(IWorkspace* workspace, std::string_view prefix, String* name);

// A description for offline clients in a delivered file: type 0 the service (id -1), 1 a layer.
HRESULT AddServiceItem(IWorkspace* file, int32_t type, int32_t id, std::string_view name, std::string_view json,
                       std::string_view drawing);

}  // namespace kelvo
