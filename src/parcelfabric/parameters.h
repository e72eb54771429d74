#pragma once

#include <optional>
#include <span>

#include "base/property_set.h"
#include "networks/parcel_division.h"
#include "request/parameters.h"

// The parameters of all parcel operations, each named as its key. An operation reads those of its own table of keys.
namespace orvane::parcelfabric {

struct Parameters : ChangingParameters, parcels::DivideParams {
  String gdbVersion, sessionId;
  bool usePreviousEditMoment = false, returnServiceEditsInSourceSR = false, async = false;
  // False: a preview, of which nothing is kept.
  bool updateFeatures = true;

  // In all of these a layer is an id as it was sent, until the operation has made it the name of a class.
  Parcels parcels;  // also "parentParcels", "parcelFeatures" and "targetParcelFeatures"
  Parcels clippingParcels;
  std::optional<Parcels> sourceParcelFeatures;
  std::optional<ParcelReference> transferParcelFeature;
  std::optional<String> targetParcelType;
  std::vector<FieldMapEntry> parcelFieldMap;

  int32_t targetParcelSubtype = -1;
  ComPtr<IPropertySet> attributeOverrides;
  std::optional<Envelope> extent;  // also "buildExtent"

  Guid mergeInto;
  std::optional<Shape> clippingGeometry;
  int32_t clipOption = parcels::kKeepBoth;
  bool markParentAsHistoric = false;
  // Empty in the operations that do not ask: all their new rows take the values of the old ones.
  std::optional<bool> useSourceLineAttributes, useSourcePolygonAttributes;

  int32_t repeatCount = 1, startValue = 1, incrementValue = 1;
  String updateField;

  String writeAttribute;
  Guid sourceRecord, targetRecord;
  bool deleteSourceRecord = false, setAsHistoric = false;

  int32_t analysisType = parcels::kWeightedAdjustment;
  double convergenceTolerance = 0, movementTolerance = 0;
  bool updateAttributes = false;

  std::vector<Guid> points;
  Guid preservePointGuid, locationPointGuid;
  bool removeLines = false;
};

// The keys of one operation, with those that all have.
using Keys = ParameterTable<Parameters>;

extern const Keys kBuildKeys, kMergeKeys, kClipKeys, kDivideKeys, kCopyLinesKeys, kChangeTypeKeys, kDuplicateKeys,
    kDeleteKeys, kAssignKeys, kReassignKeys, kHistoryKeys, kCreateSeedsKeys, kAnalyzeKeys, kApplyKeys, kReconstructKeys,
    kTransferKeys, kFeaturesKeys, kMergePointsKeys;

// Fails with words that name the key. A required one that cannot be read counts as missing.
void ReadParameters(const Keys& keys, IJSONObject* input, Parameters* parameters);

}  // namespace orvane::parcelfabric
