/*
 * Lays down which parameters each REST edit accepts and how they get into its struct. A key joins
 * a name to a reader, either a ready one like Plain, Code or Listed or a function written here,
 * and may add the names known inside its value. Groups of keys are joined into one list for each
 * operation, and the tables made of these lists are what the handlers read their input with. Some
 * readers look at members that other keys fill, so the order of keys matters.
 */
#include "edit/edit_parameters.h"

#include "edit/rows/attachment_edits.h"
#include "geodatabase/asset_mapping.h"
#include "request/request_values.h"

namespace orvane {
namespace {

using Apply = ApplyEditsParameters;

// The same key comes in two forms. The second is tried only if the value could not be taken as the
// first, so one request fills one member at most.
bool ReadDeletes(Apply& parameters, std::string_view key) {
  return Take(parameters.input, key, &parameters.deletes) || Take(parameters.input, key, &parameters.deletedIds);
}

bool ReadUseObjectIdsForAdds(Apply& parameters, std::string_view key) {
  const bool isRead = Take(parameters.input, key, &parameters.useObjectIdsForAdds);
  // This looks at useGlobalIds, which therefore has to be read already; keep this key behind that
  // one in kApplyKeys. Sending false is fine without it.
  if (parameters.useObjectIdsForAdds && !parameters.useGlobalIds) Fail(RefuseParameter(E_FAIL, key));
  return isRead;
}

constexpr ParameterName kOptionNames[] = {{"utilityNetworkOptions"}, {"editingOptions"}};

bool ReadAllOptions(Apply& parameters, std::string_view key) {
  ComPtr<IJSONObject> options;
  // A missing or unsuitable object ends the reading here. Its members are refused one by one by
  // the calls below, so a bad one does not pass unnoticed.
  if (!Take(parameters.input, key, &options)) return false;
  TakeOrRefuse(options, "utilityNetworkOptions", &parameters.utilityNetworkOptions);
  TakeOrRefuse(options, "editingOptions", &parameters.editingOptions);
  return true;
}

// Of the same parameter, plain adds take only the network options. The name editingOptions is
// still listed in kOptionNames, but its value is not stored.
bool ReadNetworkOptions(FeaturesParameters& parameters, std::string_view key) {
  ComPtr<IJSONObject> options;
  if (!Take(parameters.input, key, &options)) return false;
  TakeOrRefuse(options, "utilityNetworkOptions", &parameters.utilityNetworkOptions);
  return true;
}

// At a layer the edits stand directly in the request, each kind under its own key. At the service
// they come together under "edits", so these keys are not in that table.
constexpr ParameterKey<Apply> kLayerKeys[] = {
    {c_adds, Plain<&Apply::adds>},
    {c_updates, Plain<&Apply::updates>},
    {c_deletes, ReadDeletes},
    {"attachments", Plain<&Apply::attachments>, Need::Exact, kAttachmentEditNames},
    {c_assetMaps, Plain<&Apply::assetMaps>, Need::Exact, kAssetEditNames},
};
constexpr ParameterKey<Apply> kServiceKeys[] = {
    {"edits", Plain<&Apply::edits>},
    {"returnServiceEditsOption",
     Code<&Apply::returnServiceEditsOption, returnServiceEditsOptions, Case::Ignored, E_UNEXPECTED>},
    {c_returnServiceEditsInSourceSR, Plain<&Apply::returnServiceEditsInSourceSR>},
    {"multipatchOption", Code<&Apply::multipatchOption, multipatchOptions, Case::Ignored, E_FAIL>},
};
// Shared by the edits of a layer and of the whole service, so a key added here is accepted by
// both. useObjectIdsForAdds must follow useGlobalIds, which its reader checks.
constexpr ParameterKey<Apply> kApplyKeys[] = {
    {"editsUploadId", Plain<&Apply::editsUploadId>},
    {"editsUploadFormat", Code<&Apply::editsUploadFormat, editsUploadFormats, Case::Ignored>},
    {"useGlobalIds", Plain<&Apply::useGlobalIds>},
    {"useObjectIdsForAdds", ReadUseObjectIdsForAdds},
    {c_datumTransformation, Plain<&Apply::datumTransformation>, Need::Exact, kTransformationNames},
    {"applyEditsOptions", ReadAllOptions, Need::Exact, kOptionNames},
    {c_async, Plain<&Apply::async>},
};
// The two lists differ in their first group alone: kLayerKeys here, kServiceKeys below.
constexpr auto kAllLayerKeys =
    Joined(kLayerKeys, kApplyKeys, kShapesKey<Apply>, kSessionKeys<Apply>, kRollbackKey<Apply>, kClientKeys<Apply>);
constexpr auto kAllServiceKeys =
    Joined(kServiceKeys, kApplyKeys, kShapesKey<Apply>, kSessionKeys<Apply>, kRollbackKey<Apply>, kClientKeys<Apply>);

using Features = FeaturesParameters;

constexpr ParameterKey<Features> kFeaturesKey[] = {{c_features, Plain<&Features::features>}};
constexpr ParameterKey<Features> kNetworkKey[] = {{"applyEditsOptions", ReadNetworkOptions, Need::Exact, kOptionNames}};
// Adds build on this list, so a key put here is accepted for adds as well. What only adds may have
// belongs beside kNetworkKey.
constexpr auto kUpdateKeys =
    Joined(kFeaturesKey, kShapesKey<Features>, kSessionKeys<Features>, kRollbackKey<Features>, kClientKeys<Features>);
constexpr auto kAddKeys = Joined(kUpdateKeys, kNetworkKey);

// A page without a length would be all rows.
bool ReadPageLength(DeleteParameters& parameters, std::string_view key) {
  // The count is tested after it was taken, so 0 is treated like a value that cannot be read. 1 is
  // the least that passes.
  return Take(parameters.input, key, &parameters.resultRecordCount) && parameters.Count() > 0;
}

bool ReadPageStart(DeleteParameters& parameters, std::string_view key) {
  // An offset of 0 is the first row and valid; -1 is not. The optional is only dereferenced once
  // the value was taken.
  return Take(parameters.input, key, &parameters.resultOffset) && *parameters.resultOffset >= 0;
}

// Order, offset and length let a delete work through the matching rows in pages. They are no part
// of kRowKeys, which calculate uses too.
constexpr ParameterKey<DeleteParameters> kOwnDeleteKeys[] = {
    {"orderByFields", Listed<&DeleteParameters::orderByFields>},
    {"resultOffset", ReadPageStart},
    {"resultRecordCount", ReadPageLength},
    {c_async, Plain<&DeleteParameters::async>},
};
constexpr auto kDeleteKeys =
    Joined(kRowKeys<DeleteParameters>, kOwnDeleteKeys, kSessionKeys<DeleteParameters>, kRollbackKey<DeleteParameters>);

using Calculation = CalculateParameters;

constexpr ParameterName kAssignmentNames[] = {{"field"}, {"value"}, {"sqlExpression"}};

// The names field, value and sqlExpression are those that ReadAssignment looks for in each
// element. The word for the native format is read here as well, and the calculation then refuses
// it with a reason.
constexpr ParameterKey<Calculation> kOwnCalculateKeys[] = {
    {"calcExpression", Plain<&Calculation::calcExpression>, Need::Exact, kAssignmentNames},
    {"sqlFormat", Code<&Calculation::sqlFormat, sqlFormats, Case::Exact>, Need::Lenient},
    {c_async, Plain<&Calculation::async>},
    {"timeReferenceUnknownClient", Plain<&Calculation::timeReferenceUnknownClient>},
};
// There is no rollback key, because the handler sets rollback itself and a client has no say in
// it.
constexpr auto kCalculateKeys = Joined(kOwnCalculateKeys, kRowKeys<Calculation>, kSessionKeys<Calculation>);

using OfAttachment = AttachmentEditParameters;

// The server makes it of a form's file. A plain field has only the file's name, or its text.
bool ReadSentFile(OfAttachment& parameters, std::string_view key) {
  const bool isRead = Plain<&OfAttachment::attachment>(parameters, key);
  // The flaw is set only when the reading failed, to explain to the client why.
  if (!isRead) parameters.flaw = "The file comes in a multipart form: curl -F attachment=@photo.jpg, not -d.";
  return isRead;
}

// Both ways to send a file are accepted together; the operation then looks at the upload first.
constexpr ParameterKey<OfAttachment> kFileKeys[] = {
    {c_attachment, ReadSentFile},
    {"uploadId", Plain<&OfAttachment::uploadId>},
    {"keywords", Listed<&OfAttachment::keywords>},
    {"exifInfo", Plain<&OfAttachment::exifInfo>},
};
// What upload widgets say of a file. The file itself is called "blob" where they have made it smaller. Of the pieces of
// a large one they say more, which is refused: each piece would be stored as a file.
constexpr ParameterKey<OfAttachment> kWidgetKeys[] = {
    {"name", Plain<&OfAttachment::fileName>, Need::Lenient},
    {"qquuid", PassOver<OfAttachment>, Need::Lenient},
    {"qqfilename", Plain<&OfAttachment::fileName>, Need::Lenient},
    {"qqtotalfilesize", PassOver<OfAttachment>, Need::Lenient},
};
// An update is of one attachment and a delete of a list, so they have a key each, and neither
// operation knows the other's.
constexpr ParameterKey<OfAttachment> kAttachmentIdKey[] = {{"attachmentId", Plain<&OfAttachment::attachmentId>}};
constexpr ParameterKey<OfAttachment> kAttachmentIdsKey[] = {{"attachmentIds", Plain<&OfAttachment::attachmentIds>}};
// An update takes all of these keys too, with the attachment id before them.
constexpr auto kAddAttachmentKeys =
    Joined(kFileKeys, kWidgetKeys, kSessionKeys<OfAttachment>, kRollbackKey<OfAttachment>);
constexpr auto kUpdateAttachmentKeys = Joined(kAttachmentIdKey, kAddAttachmentKeys);
// A delete brings no file, so the keys for files and widgets are left out.
constexpr auto kDeleteAttachmentsKeys =
    Joined(kAttachmentIdsKey, kSessionKeys<OfAttachment>, kRollbackKey<OfAttachment>);

using Reservation = ReservationParameters;

// ReadSessionId is written for EditParameters, and By fits it to this struct. It is defined
// further down and is known here by its declaration.
constexpr ParameterKey<Reservation> kBlockKeys[] = {{c_gdbVersion, Plain<&Reservation::gdbVersion>},
                                                    {c_sessionId, By<ReadSessionId>}};
constexpr ParameterKey<Reservation> kRequestedCountKey[] = {{"requestedCount", Plain<&Reservation::requestedCount>}};
constexpr ParameterKey<Reservation> kStartingIdKey[] = {{"startingId", Plain<&Reservation::startingId>}};
// Reserving ids asks for a number of them, giving them back names where they start. Each list has
// only its own of these two keys.
constexpr auto kReserveKeys = Joined(kBlockKeys, kRequestedCountKey);
constexpr auto kReturnKeys = Joined(kBlockKeys, kStartingIdKey);

using Appending = AppendParameters;

constexpr ParameterName kSourceInfoNames[] = {{"coordinateFieldType"},
                                              {"coordinateFieldName"},
                                              {"longitudeFieldName"},
                                              {"latitudeFieldName"},
                                              {"sourceSR", kReferenceNames}};
constexpr ParameterName kFieldMappingNames[] = {{"name"}, {"source"}};
// The names nest like the JSON does: in {"id": 0, "fieldMappings": [{"name": "a", "source": "b"}]}
// the outer names are found here and the inner ones in kFieldMappingNames. The key fieldMappings
// of a single layer uses the same inner list.
constexpr ParameterName kLayerMappingNames[] = {
    {c_id}, {"sourceTableName"}, {"sourceId"}, {"fieldMappings", kFieldMappingNames}};

constexpr ParameterKey<Appending> kSourceKeys[] = {
    {"appendUploadId", Plain<&Appending::appendUploadId>},
    {"appendItemId", Plain<&Appending::appendItemId>},
    {"appendUploadFormat", Code<&Appending::appendUploadFormat, appendUploadFormats, Case::Ignored>},
    {"layerMappings", Plain<&Appending::layerMappings>, Need::Exact, kLayerMappingNames},
    {"upsert", Plain<&Appending::upsert>},
    {"useGlobalIds", Plain<&Appending::useGlobalIds>},
    {"upsertMatchingField", Plain<&Appending::upsertMatchingField>},
};
// These describe one target table, so only the append to a layer takes them. An append to the
// service names its targets by "layers" and pairs them with sources by layerMappings.
constexpr ParameterKey<Appending> kLayerTargetKeys[] = {
    {"appendSourceInfo", Plain<&Appending::appendSourceInfo>, Need::Exact, kSourceInfoNames},
    {"sourceTableName", Plain<&Appending::sourceTableName>},
    {"fieldMappings", Plain<&Appending::fieldMappings>, Need::Exact, kFieldMappingNames},
    {"appendFields", Plain<&Appending::appendFields>},
    {"truncateExisting", Plain<&Appending::truncateExisting>},
    {"skipInserts", Plain<&Appending::skipInserts>},
    {"skipUpdates", Plain<&Appending::skipUpdates>},
    {"updateGeometry", Plain<&Appending::updateGeometry>},
};
constexpr ParameterKey<Appending> kTargetsKey[] = {{c_layers, Plain<&Appending::layers>}};
constexpr auto kLayerAppendKeys =
    Joined(kSourceKeys, kLayerTargetKeys, kSessionKeys<Appending>, kRollbackKey<Appending>, kClientKeys<Appending>);
// A key in kSourceKeys counts for both kinds of append, while kLayerTargetKeys is absent here.
constexpr auto kServiceAppendKeys =
    Joined(kTargetsKey, kSourceKeys, kSessionKeys<Appending>, kRollbackKey<Appending>, kClientKeys<Appending>);

}  // namespace

// The key lists above refer to these names before they are defined, which works because only their
// addresses are needed there.
constinit const ParameterName kAttachmentEditNames[] = {
    {c_adds, kAttachmentNames}, {c_updates, kAttachmentNames}, {c_deletes}};
constinit const ParameterName kAssetEditNames[] = {{c_adds, kAssetMapNames}, {c_updates, kAssetMapNames}, {c_deletes}};
// constinit has the compiler reject a table that would need code at start-up. Other files keep
// references to these tables in constants of their own, and so do not depend on the order in which
// files are initialized.
constinit const ParameterTable<ApplyEditsParameters> kLayerEditsParameters = TableOf<kAllLayerKeys>,
                                                     kServiceEditsParameters = TableOf<kAllServiceKeys>;
constinit const ParameterTable<FeaturesParameters> kAddParameters = TableOf<kAddKeys>,
                                                   kUpdateParameters = TableOf<kUpdateKeys>;
constinit const ParameterTable<DeleteParameters> kDeleteParameters = TableOf<kDeleteKeys>;
constinit const ParameterTable<CalculateParameters> kCalculateParameters = TableOf<kCalculateKeys>;
constinit const ParameterTable<AttachmentEditParameters> kAddAttachmentParameters = TableOf<kAddAttachmentKeys>,
                                                         kUpdateAttachmentParameters = TableOf<kUpdateAttachmentKeys>,
                                                         kDeleteAttachmentsParameters = TableOf<kDeleteAttachmentsKeys>;
constinit const ParameterTable<ReservationParameters> kReserveParameters = TableOf<kReserveKeys>,
                                                      kReturnParameters = TableOf<kReturnKeys>;
constinit const ParameterTable<AppendParameters> kLayerAppendParameters = TableOf<kLayerAppendKeys>,
                                                 kServiceAppendParameters = TableOf<kServiceAppendKeys>;

bool ReadSessionId(EditParameters& parameters, std::string_view key) {
  // A parameter that is not given leaves sessionId empty, which other code may take as "no
  // session".
  if (!IsGiven(parameters.input, key)) return false;
  Guid session = kNullGuid;
  // A null id is rejected like an unreadable one, so sessionId is never set from it.
  if (!Take(parameters.input, key, &session) || session == kNullGuid) return false;
  // The text is made from the parsed id, so that different spellings of one id give the same
  // session.
  parameters.sessionId = GuidText(session);
  return true;
}

bool ReadUsePreviousEditMoment(EditParameters& parameters, std::string_view key) {
  const bool isRead = Take(parameters.input, key, &parameters.usePreviousEditMoment);
  // The moment of a previous edit needs a session to belong to. As this checks sessionId, that key
  // must be read before this one.
  if (parameters.usePreviousEditMoment && parameters.sessionId.empty()) Fail(RefuseParameter(E_FAIL, key));
  return isRead;
}

}  // namespace orvane
