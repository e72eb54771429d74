#pragma once

// The members that the requests and answers about replicas share.

namespace orvane::replica_keys {

inline constexpr char kReplicaName[] = "replicaName";
inline constexpr char kReplicaId[] = "replicaID";
inline constexpr char kReplicaServerGen[] = "replicaServerGen";
inline constexpr char kReplicaServerSibGen[] = "replicaServerSibGen";
inline constexpr char kLayerServerGens[] = "layerServerGens";
inline constexpr char kServerGen[] = "serverGen";
inline constexpr char kServerSibGen[] = "serverSibGen";
inline constexpr char kSyncModel[] = "syncModel";
inline constexpr char kSyncDirection[] = "syncDirection";
inline constexpr char kTargetType[] = "targetType";
inline constexpr char kResponseType[] = "responseType";
inline constexpr char kReturnAttachments[] = "returnAttachments";
inline constexpr char kAttachmentsSyncDirection[] = "attachmentsSyncDirection";
inline constexpr char kAttachments[] = "attachments";
inline constexpr char kEdits[] = "edits";
inline constexpr char kUrl[] = "URL";
inline constexpr char kWarnings[] = "warnings";

}  // namespace orvane::replica_keys
