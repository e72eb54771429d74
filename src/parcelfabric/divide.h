#pragma once

#include "networks/parcel_division.h"
#include "parcelfabric/method_trace.h"

namespace orvane::parcelfabric {

// Divides a parcel and tells the log how long each step took: in a server line by line, elsewhere as one event. The
// trace, which may be null, learns which step has failed.
void DivideParcelImpl(const parcels::Ledger& ledger, const parcels::DivideParams& how, const MethodTrace* trace);

}  // namespace orvane::parcelfabric
