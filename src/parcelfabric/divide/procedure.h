#pragma once

#include "networks/parcels.h"
#include "parcelfabric/divide/division.h"

// Divides one parcel: from the checks and the cuts to the new rows.
namespace orvane::parcelfabric {

struct DivideParams {
  // With the name of its class.
  ParcelReference divideParcel;
  Guid record;
  DivideMethod divideOption = DivideMethod::ProportionalArea;
  int32_t divideNumberOfParts = -1;
  // In the unit of the fabric's coordinates, or its square; in metres where that is degrees.
  double dividePartAreaOrWidth = 0;
  // Degrees clockwise from north: the first places the lines, the second is written as their surveyed direction.
  double divideLineBearing = 0, divideCogoLineBearing = kNoOrdinate;
  bool divideLeftSide = false, divideDistributeRemainder = false;
  // The parcel's own lines are split where the new ones meet them.
  bool divideAssociatedLines = false;
  int32_t defaultAreaUnit = kCommonAreaUnit;
};

// Retires the parcel by the record, which creates its parts with their lines, points and stated areas; all in the
// caller's edit. A parcel that the fabric does not have: S_OK, and nothing is written. Whatever speaks against the
// division is found before the first write. After a failure `failedStep` is a text for the log. May throw.
HRESULT DivideParcelImpl(IParcelFabric* fabric, const DivideParams& parameters, std::string_view* failedStep);

}  // namespace orvane::parcelfabric
