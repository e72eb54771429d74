#pragma once

// One createReplica request on its way, and the steps that its roads share.

#include "geodatabase/sync.h"
#include "request/refusals.h"
#include "service/service_call.h"
#include "sync/replica_layers.h"
#include "sync/sync_parameters.h"

namespace orvane {

struct ReplicaRequest {
  ServiceCall& call;
  const ServerAndRestLogReporter& reporter;
  ZRNSyncRESTParameters parameters{};
  // What the service and the caller's rights make of the request's.
  SyncDirection direction = SyncDirection::Download;
  SyncDataOptions data{};
  // For the service items; empty when nothing is delivered.
  String rootDocument{};

  // Whether it is to be submitted and not done now. A job does its work whatever an uploaded request says.
  bool WantsJob() const;
};

// What the platform is asked to copy or to register.
struct ReplicaPlan {
  ReplicaDescription description;
  ReplicaOptions options;
  // Of the layers and tables among the datasets.
  std::vector<int32_t> layerIds;
};

// Area, references and datasets. It answers nothing: each failure is the request's fault, and has its words.
ReplicaPlan PlanReplica(const ReplicaRequest& request);

// A name that nobody has, for a replica that is given none or the reserved one.
void SetDefaultReplicaName(ReplicaRequest& request);

// The version that a new replica is made from. Where it is to have one of its own, `steps` get the one that makes it.
// Both answer their failures.
String PrepareVersion(const ReplicaRequest& request, ReplicaSteps& steps);

// Unregisters a new replica, and with it its version, on every way out but Keep: its client would never learn of it.
class RegistrationGuard {
 public:
  RegistrationGuard(const GraphicOrvane& service, String replicaId);
  RegistrationGuard(const RegistrationGuard&) = delete;
  RegistrationGuard& operator=(const RegistrationGuard&) = delete;
  ~RegistrationGuard();

  void Keep() { m_replicaId.clear(); }

 private:
  const GraphicOrvane& m_service;
  String m_replicaId;
};

}  // namespace orvane
