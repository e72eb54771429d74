/*
 * Fills ZRNRestParameters from the JSON of a request by way of the table kKeys, which pairs each
 * key with a reader. Simple keys use shared templates, and the functions here serve keys that
 * accept several forms, depend on other keys or must refuse bad values. A reader stores into the
 * parameters and returns S_OK, S_FALSE when it passes a value over, or a failure. Some rely on
 * members set by keys higher in the table, so its order is part of their logic. ReadEditParameters
 * is stricter than ReadParameters, as it also refuses when passedOver names a key.
 */
#include "rest/rest_parameters.h"

#include <limits>

#include "base/markup.h"
#include "com/class_table.h"
#include "geodatabase/feature_writers.h"
#include "geodatabase/json_requests.h"
#include "geometry/encoding.h"
#include "json/in_place.h"
#include "json/vocabulary.h"
#include "module/log.h"
#include "request/request_values.h"

namespace orvane {
namespace {

using Parameters = ZRNRestParameters;

// Keys with a rule of their own.

// Items between commas, which a JSON body may send as an array. Passed over, they would give other rows or fields.
template <String Parameters::*member>
HRESULT Listed(Parameters& parameters, std::string_view key) {
  // The plain text form is tried first. Only when that gives S_FALSE for a key that is really
  // there is the value read as an array; any other result is final.
  const HRESULT read = Plain<member>(parameters, key);
  if (read != S_FALSE || !IsGiven(parameters.input, key)) return read;
  ComPtr<IJSONArray> array;
  if (Take(parameters.input, key, &array) != S_OK) return RefuseParameter(E_INVALIDARG, key);
  std::vector<String> items;
  for (int32_t i = 0; i < array->Count(); ++i) {
    Variant item;
    RETURN_IF_FAILED(array->GetVariant(i, &item));
    // An item that is an object or nothing has no text to stand in the list, so the whole
    // parameter is refused rather than the item dropped.
    if (item.Object() || item.IsNothing()) return RefuseParameter(E_INVALIDARG, key);
    items.push_back(item.AsText());
  }
  // ["NAME","AGE"] becomes "NAME,AGE", so later code sees one form whichever the client sent. An
  // empty array gives an empty text.
  parameters.*member = Join(items, ",");
  // The array form did not get its text from Plain, so the joined text is tested here. It is
  // stored by then: after a refusal the member still holds it.
  return IsSafeText(parameters.*member) ? S_OK : RefuseParameter(E_FAIL, key);
}

// An array goes to deletesArray, and anything else is tried for the other member. Code that looks
// for deletes has to consider both.
HRESULT ReadDeletes(Parameters& parameters, std::string_view key) {
  if (Take(parameters.input, key, &parameters.deletesArray) == S_OK) return S_OK;
  return Take(parameters.input, key, &parameters.deletes);
}

// Relies on the geometry having been read, which the table sees to by listing its key earlier. A
// usable reference of the geometry's own wins; inSR is put on it only where that is lacking. The
// parsed inSR is kept in the parameters in either case.
HRESULT ReadInSR(Parameters& parameters, std::string_view key) {
  parameters.inSR = ParseSpatialReferenceParameter(parameters.input, key);
  if (!parameters.inSR || !parameters.geometry || IsUsable(parameters.geometry->Get().reference)) return S_OK;
  return parameters.geometry->PutSpatialReference(parameters.inSR);
}

// The value is fetched as a Variant, whatever its JSON kind, and ReadTransformation decides what
// it can use.
HRESULT ReadDatumTransformation(Parameters& parameters, std::string_view key) {
  Variant value;
  RETURN_IF_FAILED(parameters.input->GetVariant(key, &value));
  return ReadTransformation(value, parameters.datumTransformation.Out());
}

HRESULT ReadGeometryType(Parameters& parameters, std::string_view key) {
  String text;
  RETURN_IF_FAILED(Take(parameters.input, key, &text));
  // Parsed into a local variable, so a type that cannot be read leaves the member's default alone.
  // The result is S_OK even then, unlike ReadSpatialRelation, which refuses an unknown word.
  if (GeometryType type{}; !text.empty() && Readable(ParseType(text, &type))) parameters.geometryType = type;
  return S_OK;
}

HRESULT ReadGeometry(Parameters& parameters, std::string_view key) {
  Shape shape;
  // Uses geometryType as set by the key before it. Were the two swapped in the table, the shape
  // would be read with the default type.
  RETURN_IF_FAILED(ReadShapeParameter(parameters.input, key, parameters.geometryType, &shape));
  return MakeGeometry(std::move(shape), parameters.geometry.Out());
}

HRESULT ReadSpatialRelation(Parameters& parameters, std::string_view key) {
  String text;
  RETURN_IF_FAILED(Take(parameters.input, key, &text));
  // An empty text keeps the default relation and counts as passed over. Other text must parse, and
  // a failure is refused with the parser's own code.
  const HRESULT parsed = text.empty() ? S_FALSE : ParseType(text, &parameters.spatialRel);
  return Failed(parsed) ? RefuseParameter(parsed, key) : parsed;
}

HRESULT ReadFormatOf3DObjects(Parameters& parameters, std::string_view key) {
  const HRESULT read = Take(parameters.input, key, &parameters.formatOf3DObjects);
  // Asking for a format of 3D objects implies embedded materials. The key "multipatchOption" is
  // read later, so a value given there can still replace this one.
  if (read == S_OK) parameters.multipatchOption = MultipatchOption::EmbedMaterials;
  return read;
}

HRESULT ReadServiceEditsOption(Parameters& parameters, std::string_view key) {
  // An empty text ends here with S_FALSE. A missing key yields an optional without value, which is
  // not equal to "", so it goes on to Code.
  if (Member<String>(parameters.input, key) == "") return S_FALSE;
  return Code<&Parameters::returnServiceEditsOption, returnServiceEditsOptions, Case::Ignored, E_UNEXPECTED>(parameters,
                                                                                                             key);
}

HRESULT ReadMaxAllowableOffset(Parameters& parameters, std::string_view key) {
  Ignore(Take(parameters.input, key, &parameters.maxAllowableOffset));
  // A positive offset also determines the number of decimals. "geometryPrecision" comes next in
  // the table, so a precision that the client gives replaces the derived one.
  if (parameters.maxAllowableOffset > 0) parameters.geometryPrecision = DecimalsFor(parameters.maxAllowableOffset);
  return S_OK;
}

// Passed over, a time that cannot be read would choose the rows of all times.
HRESULT ReadTimeValue(Parameters& parameters, std::string_view key) {
  // Refused at once, since neither the array nor the text form below fits an object.
  if (parameters.input->Kind(key) == JSONKind::object) return RefuseParameter(E_INVALIDARG, key);
  ComPtr<IJSONArray> ends;
  if (Take(parameters.input, key, &ends) != S_OK) {
    String text;
    RETURN_IF_FAILED(Take(parameters.input, key, &text));
    // The brackets turn the text form into the array form: "1000,2000" is parsed as [1000,2000],
    // and "1000" as an array of one.
    if (!Readable(ParseJSON("[" + text + "]", ends.Out()))) return RefuseParameter(E_INVALIDARG, key);
  }
  if (Readable(ReadTime(ends, parameters.time.Out()))) return S_OK;
  // The comparison takes in null and every kind ranked below it. A value such as "null,null" that
  // ReadTime does not accept limits nothing, so it is passed over; with a real value at either end
  // it is refused.
  const bool isOpenAtBothEnds = ends->Kind(0) <= JSONKind::null && ends->Kind(1) <= JSONKind::null;
  return isOpenAtBothEnds ? S_FALSE : RefuseParameter(E_INVALIDARG, key);
}

HRESULT ReadResultOffset(Parameters& parameters, std::string_view key) {
  // Read in 64 bits so that an offset too large for the member can be noticed: 2147483648 is
  // refused instead of being cut to 32 bits.
  int64_t offset = 0;
  if (Take(parameters.input, key, &offset) == S_OK) parameters.isPaged = true;
  // Passed over, it would bring the first page again.
  if (offset > std::numeric_limits<int32_t>::max()) return RefuseParameter(E_INVALIDARG, key);
  // Zero and negative offsets leave the member's default, but the request counts as paged all the
  // same.
  if (offset > 0) parameters.resultOffset = static_cast<int32_t>(offset);
  return S_OK;
}

HRESULT ReadResultRecordCount(Parameters& parameters, std::string_view key) {
  // Being present and readable is enough to make the request paged, whatever the number. Either
  // this key or "resultOffset" can set isPaged.
  if (Take(parameters.input, key, &parameters.resultRecordCount) == S_OK) parameters.isPaged = true;
  return S_OK;
}

HRESULT ReadSessionId(Parameters& parameters, std::string_view key) {
  String text;
  RETURN_IF_FAILED(Take(parameters.input, key, &text));
  if (text.empty()) return S_FALSE;
  // Text that is no GUID and the null GUID are folded together, so that one test refuses both.
  const Guid session = GuidOf(text).value_or(kNullGuid);
  if (session == kNullGuid) return RefuseParameter(E_PARAMETER_VALUE, key);
  // Written back from the parsed value, so that different spellings of one session give the same
  // text for later comparisons.
  parameters.sessionId = GuidText(session);
  return S_OK;
}

HRESULT ReadUseObjectIdsForAdds(Parameters& parameters, std::string_view key) {
  const HRESULT read = Take(parameters.input, key, &parameters.useObjectIdsForAdds);
  // Needs useGlobalIds, which the table reads just before. Without it a true value is refused and
  // not quietly ignored.
  return parameters.useObjectIdsForAdds && !parameters.useGlobalIds ? RefuseParameter(E_FAIL, key) : read;
}

HRESULT ReadUsePreviousEditMoment(Parameters& parameters, std::string_view key) {
  Ignore(Take(parameters.input, key, &parameters.usePreviousEditMoment));
  // A previous edit moment has meaning only within a session, so sessionId must already be set;
  // its key stands above this one in the table.
  return parameters.usePreviousEditMoment && parameters.sessionId.empty() ? RefuseParameter(E_FAIL, key) : S_OK;
}

// Passed over, a question about the past would be answered with the present.
HRESULT ReadHistoricMoment(Parameters& parameters, std::string_view key) {
  if (Take(parameters.input, key, &parameters.historicMoment) == S_OK) return S_OK;
  // Reached when the value is no moment. A missing key, an empty text and the word "null" all mean
  // that none was given, while a text such as "yesterday" is refused.
  const String text = Member<String>(parameters.input, key).value_or("");
  return text.empty() || text == "null" ? S_FALSE : RefuseParameter(E_INVALIDARG, key);
}

HRESULT ReadFeatureEncoding(Parameters& parameters, std::string_view key) {
  return ParseFeatureEncoding(Member<String>(parameters.input, key).value_or(""), &parameters.featureEncoding);
}

HRESULT ReadApplyVCSProjection(Parameters& parameters, std::string_view key) {
  // A value that cannot be read is ignored and leaves the default, so this reader does not fail
  // the request.
  Ignore(Take(parameters.input, key, &parameters.applyVCSProjection));
  if (parameters.applyVCSProjection) {
    LogTrace("ZRNRestParameters::ReadParameters",
             "VCSProjecction will be applied, as the parameter applyVCSProjection is true.");
  }
  return S_OK;
}

HRESULT ReadAssetHashes(Parameters& parameters, std::string_view key) {
  if (Take(parameters.input, key, &parameters.assets) == S_OK) return S_OK;
  const String hash = Member<String>(parameters.input, key).value_or("");
  if (hash.empty()) return S_FALSE;
  // A single hash is wrapped in an array, so "abc" is held as ["abc"] and later code handles one
  // form. The gAssets key, next in the table, writes to the same member.
  parameters.assets = MakeJSONArray();
  return parameters.assets->Add(hash);
}

// Registered under the units key but reads the period as well, because neither is useful alone.
// Without units it returns early, and the period is not looked at.
HRESULT ReadRetention(Parameters& parameters, std::string_view unitsKey) {
  constexpr std::string_view kPeriodKey = "retentionPeriod";
  String unit;
  if (const HRESULT read = Take(parameters.input, unitsKey, &unit); read != S_OK) return read;
  const auto seconds = CodeOf(retentionPeriodUnits, unit);
  if (!seconds) return RefuseParameter(E_INVALIDARG, unitsKey);

  int64_t period = 0;
  Ignore(Take(parameters.input, kPeriodKey, &period));
  // A product that wrapped round would let the clean-up delete what is to be kept.
  if (period > std::numeric_limits<int32_t>::max() / *seconds) return RefuseParameter(E_INVALIDARG, kPeriodKey);
  // A period that is missing, unreadable, zero or negative leaves the default retention.
  if (period > 0) parameters.retentionPeriodSeconds = static_cast<int32_t>(period * *seconds);
  return S_OK;
}

HRESULT ReadApplyEditsOptions(Parameters& parameters, std::string_view key) {
  // Both inner options are optional and are taken independently. The result is S_OK even when
  // there is no such object, so this key alone cannot stop an edit.
  if (ComPtr<IJSONObject> options; Take(parameters.input, key, &options) == S_OK) {
    Ignore(Take(options, "utilityNetworkOptions", &parameters.utilityNetworkOptions));
    Ignore(Take(options, "editingOptions", &parameters.editingOptions));
  }
  return S_OK;
}

// In the order of reading, which decides what a refusal names and lets a rule rely on the keys above it. The defaults
// are those of the members.
constexpr ParameterKey<Parameters> kKeys[] = {
    {"returnGeometry", Plain<&Parameters::returnGeometry>},
    {"returnIdsOnly", Plain<&Parameters::returnIdsOnly>},
    {"returnCountOnly", Plain<&Parameters::returnCountOnly>},
    {"returnExtentOnly", Plain<&Parameters::returnExtentOnly>},
    {c_objectIds, Plain<&Parameters::objectIds>},
    {c_globalIds, Plain<&Parameters::globalIds>},
    {"orderByFields", Listed<&Parameters::orderByFields>},
    {gSize, Listed<&Parameters::size>},
    {"attachmentTypes", Listed<&Parameters::attachmentTypes>},
    {"returnUrl", Plain<&Parameters::returnUrl>},
    {"returnDistinctKeywords", Plain<&Parameters::returnDistinctKeywords>},
    {"attachmentsDefinitionExpression", Unchecked<&Parameters::attachmentsDefinitionExpression>},
    {"jobId", Unchecked<&Parameters::jobId>},
    {"returnDistinctValues", Plain<&Parameters::returnDistinctValues>},
    {c_features, Plain<&Parameters::features>},
    {gAdds, Plain<&Parameters::adds>, Need::Binding},
    {c_updates, Plain<&Parameters::updates>, Need::Binding},
    {"edits", Plain<&Parameters::edits>, Need::Binding},
    {c_deletes, ReadDeletes, Need::Binding},
    {"attachments", Plain<&Parameters::attachments>, Need::Binding},
    {gAssetMaps, Plain<&Parameters::assetMaps>, Need::Binding},
    {"definitionExpression", Unchecked<&Parameters::definitionExpression>},
    {"groupBySourceOIDs", Plain<&Parameters::groupBySourceOIDs>},
    {"relationshipId", Plain<&Parameters::relationshipId>},
    {"outFields", Listed<&Parameters::outFields>},
    {c_attachment, Plain<&Parameters::attachment>},
    {"attachmentId", Plain<&Parameters::attachmentId>},
    {"attachmentIds", Plain<&Parameters::attachmentIds>, Need::Binding},
    {"uploadId", Plain<&Parameters::uploadId>},
    {"editsUploadId", Plain<&Parameters::editsUploadId>, Need::Binding},
    {"editsUploadFormat", Code<&Parameters::editsUploadFormat, editsUploadFormats, Case::Ignored>},
    {c_outSR, Plain<&Parameters::outSR>},
    {gDatumTransformation, Optional<Parameters, ReadDatumTransformation>, Need::Binding},
    {"layerDefinitions", Plain<&Parameters::layerDefinitions>},
    {c_geometryType, ReadGeometryType},
    {c_geometry, Optional<Parameters, ReadGeometry>},
    {c_gdbVersion, Plain<&Parameters::gdbVersion>, Need::Binding},
    {"keywords", Listed<&Parameters::keywords>},
    {"exifInfo", Plain<&Parameters::exifInfo>},
    {gFormatOf3DObjects, ReadFormatOf3DObjects},
    {"rollbackOnFailure", Plain<&Parameters::rollbackOnFailure>, Need::Binding},
    {"returnEditMoment", Plain<&Parameters::returnEditMoment>},
    {c_returnServiceEditsInSourceSR, Plain<&Parameters::returnServiceEditsInSourceSR>},
    {"returnMetadata", Plain<&Parameters::returnMetadata>},
    {"returnServiceEditsOption", ReadServiceEditsOption},
    {"honorSequenceOfEdits", Plain<&Parameters::honorSequenceOfEdits>, Need::Binding},
    {"returnM", Plain<&Parameters::returnM>},
    {"returnZ", Plain<&Parameters::returnZ>},
    {"maxAllowableOffset", ReadMaxAllowableOffset},
    {"geometryPrecision", Plain<&Parameters::geometryPrecision>},
    {"time", ReadTimeValue, Need::Binding},
    {"inSR", ReadInSR},
    {"spatialRel", ReadSpatialRelation},
    {"multipatchOption", Code<&Parameters::multipatchOption, multipatchOptions, Case::Ignored, E_FAIL>},
    {"distance", Strict<&Parameters::distance>},
    {"units", Strict<&Parameters::units>},
    {"resultOffset", ReadResultOffset},
    {"resultRecordCount", ReadResultRecordCount},
    {"sql", Unchecked<&Parameters::sql>},
    {"sqlType", Code<&Parameters::sqlType, sqlTypes, Case::Exact>},
    {"where", Unchecked<&Parameters::where>, Need::Binding},
    {"calcExpression", Plain<&Parameters::calcExpression>},
    {c_async, Plain<&Parameters::async>},
    {"sqlFormat", Code<&Parameters::sqlFormat, sqlFormats, Case::Exact>},
    {c_sessionId, ReadSessionId, Need::Binding},
    {"useGlobalIds", Plain<&Parameters::useGlobalIds>, Need::Binding},
    {"useObjectIdsForAdds", ReadUseObjectIdsForAdds, Need::Binding},
    {"requestedCount", Plain<&Parameters::requestedCount>},
    {"startingId", Plain<&Parameters::startingId>},
    {c_usePreviousEditMoment, ReadUsePreviousEditMoment},
    {"historicMoment", ReadHistoricMoment},
    {"returnTrueCurves", Plain<&Parameters::returnTrueCurves>},
    {"trueCurveClient", Plain<&Parameters::trueCurveClient>},
    {c_layers, Numbers<&Parameters::layers>},
    {"returnExceededLimitFeatures", Plain<&Parameters::returnExceededLimitFeatures>},
    {"returnCentroid", Plain<&Parameters::returnCentroid>},
    {"quantizationParameters", Plain<&Parameters::quantizationParameters>},
    {c_resultType, Optional<Parameters, Code<&Parameters::resultType, queryResultTypes, Case::Ignored>>},
    {"featureEncoding", Optional<Parameters, ReadFeatureEncoding>},
    {"applyVCSProjection", ReadApplyVCSProjection},
    {"returnVersion", Plain<&Parameters::returnVersion>},
    {"returnLastSyncDate", Plain<&Parameters::returnLastSyncDate>},
    {"replicaVersion", Plain<&Parameters::replicaVersion>},
    {"timeReferenceUnknownClient", Plain<&Parameters::timeReferenceUnknownClient>},
    {gAssetHashes, ReadAssetHashes},
    {gAssets, Plain<&Parameters::assets>},
    {gTransportType, Code<&Parameters::transportType, transportTypes, Case::Ignored, E_INVALIDARG>},
    {gTargetFormat, Plain<&Parameters::targetFormat>},
    {gRetentionPeriodUnits, ReadRetention},
    {"w", Plain<&Parameters::w>},
    {"applyEditsOptions", ReadApplyEditsOptions},
    {"returnEnvelope", Plain<&Parameters::returnEnvelope>},
    {"cacheHint", Plain<&Parameters::cacheHint>},
    {"maxRecordCountFactor", Strict<&Parameters::maxRecordCountFactor>},
    {"sourceTableName", Plain<&Parameters::sourceTableName>, Need::Binding},
    {"upsertMatchingField", Plain<&Parameters::upsertMatchingField>, Need::Binding},
    {"appendUploadId", Plain<&Parameters::appendUploadId>},
    {"appendItemId", Plain<&Parameters::appendItemId>},
    {"fieldMappings", Plain<&Parameters::fieldMappings>, Need::Binding},
    {"appendFields", Plain<&Parameters::appendFields>, Need::Binding},
    {"appendSourceInfo", Plain<&Parameters::appendSourceInfo>},
    {"truncateExisting", Plain<&Parameters::truncateExisting>, Need::Binding},
    {"upsert", Plain<&Parameters::upsert>, Need::Binding},
    {"skipInserts", Plain<&Parameters::skipInserts>, Need::Binding},
    {"skipUpdates", Plain<&Parameters::skipUpdates>, Need::Binding},
    {"updateGeometry", Plain<&Parameters::updateGeometry>, Need::Binding},
    {"appendUploadFormat", Code<&Parameters::appendUploadFormat, appendUploadFormats, Case::Ignored>},
    {"layerMappings", Plain<&Parameters::layerMappings>, Need::Binding},
};

}  // namespace

// Gives timeReference an object before any key is read. A constructor has no HRESULT to return, so
// a failure is thrown.
ZRNRestParameters::ZRNRestParameters() { ThrowIfFailed(CreateObject(kTimeReferenceClass, timeReference.Out())); }

HRESULT ZRNRestParameters::ReadParameters(std::string_view json) {
  ComPtr<IJSONObject> parsed;
  // Text that does not parse returns here, before any member has changed.
  RETURN_IF_FAILED(ParseJSON(json, parsed.Out()));
  return ReadParameters(parsed);
}

// Both text overloads end up here. Start from a fresh object for each request: the readers above
// set isPaged to true but not back to false, and many leave a member as it was when they pass a
// value over.
HRESULT ZRNRestParameters::ReadParameters(IJSONObject* json) { return ReadKeys<kKeys>(json, this); }

HRESULT ZRNRestParameters::ReadEditParameters(std::string_view json) {
  ComPtr<IJSONObject> parsed;
  RETURN_IF_FAILED(ParseJSONInPlace(json, parsed.Out()));
  RETURN_IF_FAILED(ReadParameters(parsed));
  // An edit that went ahead without a parameter the client gave could change other rows than were
  // meant. The refusal comes after a successful read and carries the name in passedOver.
  return passedOver.empty() ? S_OK : RefuseParameter(E_INVALIDARG, passedOver);
}

String ZRNRestParameters::GetQuantizationMode() const {
  // A missing "mode" gives an empty text, so callers compare strings and need not handle an
  // optional.
  return Member<String>(quantizationParameters, "mode").value_or("");
}

}  // namespace orvane
