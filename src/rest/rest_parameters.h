#pragma once

#include "base/time.h"
#include "geometry/geometry.h"
#include "geometry/projection.h"
#include "json/document.h"
#include "module/service_data.h"
#include "request/parameters.h"
#include "request/request_codes.h"
#include "sql/expression.h"

namespace orvane {

// The input of one REST request, whatever its operation; each handler takes what its operation defines.
//
//   ZRNRestParameters parameters;
//   RETURN_IF_FAILED(parameters.ReadParameters(input));
//
// A member is named as its key and keeps its default when the key is absent, null or of another kind. Arrays and
// objects are those of the request, not copies. Texts hold no script, except those marked as SQL, which nobody has
// checked yet.
struct ZRNRestParameters : RequestParameters {
  ZRNRestParameters();

  // Stops at the first invalid value; the error information names its key.
  HRESULT ReadParameters(std::string_view json);
  HRESULT ReadParameters(IJSONObject* json);
  // The same, but a criterion, list of edits or switch that cannot be read is refused: without it the request would
  // change other rows than were meant, or fewer and call that a success. Long lists stay in `json`, which must outlive
  // them.
  HRESULT ReadEditParameters(std::string_view json);

  // "mode" of the quantization parameters, else empty.
  String GetQuantizationMode() const;

  // Not from the input: the query handler sets it.
  bool geoJsonOutput = false;

  // Which rows.
  String objectIds, globalIds;
  String where, definitionExpression;  // SQL
  GeometryType geometryType = GeometryType::Envelope;
  // In `inSR` unless it names a reference itself.
  ComPtr<IGeometry> geometry;
  // Null when absent, unreadable or unknown.
  ComPtr<ISpatialReference> inSR, outSR;
  SpatialRelation spatialRel = SpatialRelation::Intersects;
  double distance = 0;
  String units;
  ComPtr<ITimeValue> time;
  // The client's zone: UTC.
  ComPtr<ITimeReference> timeReference;
  bool timeReferenceUnknownClient = false;
  String gdbVersion;
  Moment historicMoment = -1;
  // Also from "0,3".
  ComPtr<IJSONArray> layers;
  ComPtr<IJSONArray> layerDefinitions;
  int32_t relationshipId = -1;

  // What to answer with.
  String outFields, orderByFields;
  // The offset is only taken when it is above 0; `isPaged` tells that either was sent.
  int32_t resultOffset = -1, resultRecordCount = -1;
  bool isPaged = false;
  // A code of the table `queryResultTypes`, 0 for none.
  int32_t resultType = 0;
  double maxRecordCountFactor = 1;
  bool returnGeometry = true, returnCentroid = false, returnEnvelope = false;
  bool returnIdsOnly = false, returnCountOnly = false, returnExtentOnly = false, returnDistinctValues = false;
  bool returnExceededLimitFeatures = true, groupBySourceOIDs = true, cacheHint = false;

  // How shapes are written.
  bool returnZ = false, returnM = false, returnTrueCurves = false, applyVCSProjection = false;
  ComPtr<IGeoTransformation> datumTransformation;
  double maxAllowableOffset = 0;
  // Follows from the offset when it is absent; -2 is all decimals.
  int32_t geometryPrecision = -2;
  ComPtr<IJSONObject> quantizationParameters;
  FeatureEncoding featureEncoding = FeatureEncoding::Default;
  MultipatchOption multipatchOption = MultipatchOption::XyFootprint;
  String formatOf3DObjects;

  // Edits.
  ComPtr<IJSONArray> features, adds, updates, edits, calcExpression;
  // "deletes" is the one or the other.
  String deletes;
  ComPtr<IJSONArray> deletesArray;
  ComPtr<IJSONObject> attachments, assetMaps;
  String editsUploadId;
  EditsUploadFormat editsUploadFormat = EditsUploadFormat::None;
  bool rollbackOnFailure = false, honorSequenceOfEdits = true, trueCurveClient = false, async = false;
  bool useGlobalIds = false, useObjectIdsForAdds = false;
  bool returnEditMoment = false, returnServiceEditsInSourceSR = false;
  ServiceEditsOption returnServiceEditsOption = ServiceEditsOption::None;
  // In braces and upper case.
  String sessionId;
  bool usePreviousEditMoment = false;
  // The members of "applyEditsOptions".
  int64_t utilityNetworkOptions = 0, editingOptions = 0;
  int32_t requestedCount = 0;
  int64_t startingId = 0;

  // validateSQL and calculate.
  String sql;  // SQL
  SqlKind sqlType = SqlKind::Where;
  SqlFormat sqlFormat = SqlFormat::None;

  // Attachments.
  ComPtr<IJSONObject> attachment;
  String attachmentId, attachmentIds, uploadId, attachmentTypes, size, keywords, exifInfo;
  String attachmentsDefinitionExpression;  // SQL
  bool returnUrl = false, returnMetadata = false, returnDistinctKeywords = false;
  int32_t w = -1;

  // Append.
  String sourceTableName, upsertMatchingField, appendUploadId, appendItemId;
  AppendUploadFormat appendUploadFormat = AppendUploadFormat::None;
  ComPtr<IJSONArray> fieldMappings, appendFields, layerMappings;
  ComPtr<IJSONObject> appendSourceInfo;
  bool truncateExisting = false, upsert = false, skipInserts = false, skipUpdates = false, updateGeometry = true;

  // Jobs and replicas.
  String jobId;  // unchecked, like SQL
  String replicaVersion;
  bool returnVersion = false, returnLastSyncDate = false;

  // Assets. The list is "assets", else "assetHashes".
  ComPtr<IJSONArray> assets;
  TransportType transportType = TransportType::Url;
  String targetFormat;
  // "retentionPeriod" in its "retentionPeriodUnits".
  int32_t retentionPeriodSeconds = -1;
};

}  // namespace orvane
