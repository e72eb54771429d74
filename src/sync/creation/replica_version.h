#pragma once

// A replica that uploads into versioned data may get a version of its own, so that its edits can be looked at and
// reconciled before they count. The service's rule says whether each download has one, each user, or nobody.

#include "geodatabase/replicas.h"
#include "module/platform.h"

namespace orvane {

class GraphicOrvane;

struct ReplicaVersion {
  // Where the replica's rows come from: the service's version, or the one that its user has already.
  String source;
  // Whether CreateReplicaVersion is to make one from that.
  bool isWanted = false;
};

// Changes nothing. E_FAIL for a user whose name is too long for a version of his or her own.
ReplicaVersion GetVersionNameForReplica(const GraphicOrvane& service, SyncDirection direction);

// The name of a new private version of the caller that starts as `parent` was at that moment. Call it in the unit
// of work that registers the replica, so that neither is left without the other. E_NO_PERMISSION has its words.
String CreateReplicaVersion(const GraphicOrvane& service, IWorkspace* parent, Moment moment);

}  // namespace orvane
