#pragma once

// What a caller may do with the replicas of a service, and the checks that all requests about them share.

#include "request/refusals.h"
#include "service/service_call.h"

namespace orvane {

struct SyncPermissions {
  bool canExtract = false;
  // The service allows Sync and Query; without that the two below are false.
  bool canSync = false;
  // The service allows some kind of edit.
  bool isEditable = false;
  // The caller may send edits back: where the service is not editable, its owner alone.
  bool canUpload = false;
};

SyncPermissions GetSyncPermissions(const ServiceCall& call);

// What a refused client is told. Nothing where the data can be synchronised.
std::vector<String> HowDataGetsReady(const GraphicOrvane& service);

// Whether the request comes through a scalable service, for which some exemptions do not hold.
bool IsScalableCaller();

// Answers 400 where dates go out in an unknown zone and the client has not said that it knows this.
void CheckServiceTimeReference(const ServerAndRestLogReporter& reporter, const GraphicOrvane& service,
                               bool timeReferenceUnknownClient);

// The address by which a replica knows its service; empty outside of a host.
String FeatureServiceUrl();

}  // namespace orvane
