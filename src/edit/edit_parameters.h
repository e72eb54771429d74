#pragma once

#include "json/vocabulary.h"
#include "map/query_parameters.h"
#include "module/platform.h"

// The parameters of the operations that edit.
namespace orvane {

enum class EditsUploadFormat : int32_t { None = 0, JSON = 1, PBF = 2 };
enum class AppendUploadFormat : int32_t { None = 0, FileGdb = 1, PBF = 2, CSV = 3 };
enum class ServiceEditsOption : int32_t { None = 0, OriginalAndCurrentFeatures = 1 };

// What each of them begins with.
struct EditParameters : ChangingParameters {
  String gdbVersion;
  // In braces and upper case.
  String sessionId;
  bool usePreviousEditMoment = false, returnEditMoment = false;
  bool rollbackOnFailure = false, trueCurveClient = false;
  bool timeReferenceUnknownClient = false;
};

bool ReadSessionId(EditParameters& parameters, std::string_view key);
// Needs a session.
bool ReadUsePreviousEditMoment(EditParameters& parameters, std::string_view key);

template <class P>
inline constexpr ParameterKey<P> kSessionKeys[] = {
    {c_gdbVersion, Plain<&P::gdbVersion>},
    {c_sessionId, By<ReadSessionId>},
    {c_usePreviousEditMoment, By<ReadUsePreviousEditMoment>},
    {"returnEditMoment", Plain<&P::returnEditMoment>},
};
template <class P>
inline constexpr ParameterKey<P> kRollbackKey[] = {{"rollbackOnFailure", Plain<&P::rollbackOnFailure>}};
template <class P>
inline constexpr ParameterKey<P> kClientKeys[] = {
    {"trueCurveClient", Plain<&P::trueCurveClient>},
    {"timeReferenceUnknownClient", Plain<&P::timeReferenceUnknownClient>},
};

struct ShapesParameters {
  // Of shapes that name no reference.
  ComPtr<ISpatialReference> inSR;
};
template <class P>
inline constexpr ParameterKey<P> kShapesKey[] = {{"inSR", Plain<&P::inSR>, Need::Exact, kReferenceNames}};

// Of "attachments" and "assetMaps".
extern const ParameterName kAttachmentEditNames[3], kAssetEditNames[3];

// Edits in their own forms, for applyEdits.
struct ApplyEditsParameters : EditParameters, ShapesParameters {
  // Of a layer; "deletes" is a text too. Their elements are read one by one.
  ComPtr<IJSONArray> adds, updates, deletes;
  String deletedIds;
  ComPtr<IJSONObject> attachments, assetMaps;
  // Of the service.
  ComPtr<IJSONArray> edits;
  // Or all of them in a file that was sent ahead.
  String editsUploadId;
  EditsUploadFormat editsUploadFormat = EditsUploadFormat::None;

  bool async = false, useGlobalIds = false, useObjectIdsForAdds = false;
  // Of "applyEditsOptions".
  int64_t utilityNetworkOptions = 0, editingOptions = 0;
  ComPtr<IGeoTransformation> datumTransformation;
  ServiceEditsOption returnServiceEditsOption = ServiceEditsOption::None;
  bool returnServiceEditsInSourceSR = false;
  MultipatchOption multipatchOption = MultipatchOption::XyFootprint;
};

struct FeaturesParameters : EditParameters, ShapesParameters {
  ComPtr<IJSONArray> features;
  // Of "applyEditsOptions".
  int64_t utilityNetworkOptions = 0;
};

struct DeleteParameters : EditParameters, RowCriteria, PageParameters {
  bool async = false;
};

struct CalculateParameters : EditParameters, RowCriteria {
  ComPtr<IJSONArray> calcExpression;
  SqlFormat sqlFormat = SqlFormat::None;
  bool async = false;
};

struct AttachmentEditParameters : EditParameters {
  // A file that came with the request, or was sent ahead.
  ComPtr<IJSONObject> attachment;
  String uploadId;
  String fileName;  // in place of the file's own
  String keywords, exifInfo;
  std::optional<int64_t> attachmentId;
  std::vector<int64_t> attachmentIds;
};

struct ReservationParameters : EditParameters {
  int32_t requestedCount = 0;
  int64_t startingId = 0;
};

struct AppendParameters : EditParameters {
  String appendUploadId, appendItemId;
  AppendUploadFormat appendUploadFormat = AppendUploadFormat::None;
  ComPtr<IJSONObject> appendSourceInfo;
  String sourceTableName, upsertMatchingField;
  ComPtr<IJSONArray> fieldMappings, appendFields, layerMappings;
  bool useGlobalIds = false, upsert = false, truncateExisting = false;
  bool skipInserts = false, skipUpdates = false, updateGeometry = true;
  // Of the service: its targets.
  std::vector<int32_t> layers;
};

extern const ParameterTable<ApplyEditsParameters> kLayerEditsParameters, kServiceEditsParameters;
extern const ParameterTable<FeaturesParameters> kAddParameters, kUpdateParameters;
extern const ParameterTable<DeleteParameters> kDeleteParameters;
extern const ParameterTable<CalculateParameters> kCalculateParameters;
extern const ParameterTable<AttachmentEditParameters> kAddAttachmentParameters, kUpdateAttachmentParameters,
    kDeleteAttachmentsParameters;
extern const ParameterTable<ReservationParameters> kReserveParameters, kReturnParameters;
extern const ParameterTable<AppendParameters> kLayerAppendParameters, kServiceAppendParameters;

}  // namespace orvane
