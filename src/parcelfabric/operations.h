#pragma once

#include "parcelfabric/method_trace.h"
#include "parcelfabric/parameters.h"
#include "parcelfabric/parcel_server.h"

// The parcel operations, a row each. What they have in common is in runner.h.
namespace orvane::parcelfabric {

// One request, as its operation sees it.
struct Request {
  const ParcelServer& server;
  const MethodTrace& trace;
  Parameters parameters;
  ComPtr<IJSONObject> answer = MakeJSONObject();
};

// Both functions throw.
struct ParcelOperation {
  const char* operation;  // in the address, and its word among the capabilities
  const char* handler;    // in the log, behind "HandleREST_"
  const char* name;       // in the log's line of success
  const Keys& keys;
  // Inside the edit. It may add members to the answer.
  void (*execute)(const parcels::Ledger& ledger, const Parameters& parameters, Request& request);
  // Before an edit or a job: checks the parameters and makes class names of their layer ids.
  void (*validate)(Request& request);
};

std::span<const ParcelOperation> ParcelOperations();

}  // namespace orvane::parcelfabric
