/*
 * Reads the parameters of queries and edits from one JSON object into typed members. A table pairs
 * each known key with a reader; the members of the object are matched against it, and the readers
 * then run in the order of the table, whatever the order in the request, so that one can use what
 * an earlier row has stored. S_OK means that the value was dealt with, S_FALSE that it was passed
 * over, and a failure stops the run. An edit is stricter than a query: it is also refused when a
 * key that binds was given but passed over.
 */
#include "util/rest_parameters.h"

#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <unordered_map>

#include "com/class_table.h"
#include "geodatabase/feature_writers.h"
#include "geodatabase/json_requests.h"
#include "geometry/encoding.h"
#include "json/in_place.h"
#include "json/vocabulary.h"
#include "module/log.h"
#include "util/request_values.h"

namespace orvane {
namespace {

using Parameters = ZRNRestParameters;

// Each Take is S_OK when the member is of that kind, else S_FALSE with the value as it was. A form leaves "True" and
// "0.50" as texts; dropping them would silently run another request than the client meant.

HRESULT Take(IJSONObject* input, std::string_view key, bool* value) {
  if (const auto given = Member<bool>(input, key)) {
    *value = *given;
    return S_OK;
  }
  const auto code = CodeOfNoCase(boolTexts, Member<String>(input, key).value_or(""));
  // A word outside the table leaves the target alone, so the default of the member stays in force.
  if (code) *value = *code != 0;
  return code ? S_OK : S_FALSE;
}

template <IntegerValue T>
HRESULT Take(IJSONObject* input, std::string_view key, T* value) {
  auto number = Member<int64_t>(input, key);
  if (!number) number = ParseInteger(Member<String>(input, key).value_or(""));
  // Numbers are read at 64 bits and then compared with the range of the target. 3000000000 is
  // taken for an int64_t and passed over for an int32_t, where a bare cast would give -1294967296.
  if (!number || !std::in_range<T>(*number)) return S_FALSE;
  *value = static_cast<T>(*number);
  return S_OK;
}

HRESULT Take(IJSONObject* input, std::string_view key, double* value) {
  auto number = Member<double>(input, key);
  if (!number) number = ParseNumber(Member<String>(input, key).value_or(""));
  // NaN is false in every comparison of size, so later range checks could not be relied on to
  // catch it. It counts as unreadable.
  if (!number || std::isnan(*number)) return S_FALSE;
  *value = *number;
  return S_OK;
}

HRESULT Take(IJSONObject* input, std::string_view key, String* value) {
  // Unlike its siblings, this overload can also fail, since the text is validated. A reader that
  // must go on after that has to use Readable or Optional.
  return GetValidatedStringParameter(input, key, value);
}

template <class Child>
HRESULT Take(IJSONObject* input, std::string_view key, ComPtr<Child>* value) {
  auto child = Member<ComPtr<Child>>(input, key);
  if (child) *value = std::move(*child);
  return child ? S_OK : S_FALSE;
}

// Whether an optional value could be read; if not, its words must not turn up in a later error answer.
bool Readable(HRESULT result) {
  if (Failed(result)) ClearErrorInfo();
  return result == S_OK;
}

// The kinds of keys.

// By the type of its member; texts are checked for script.
template <auto member>
HRESULT Plain(Parameters& parameters, std::string_view key) {
  // The type of the member picks the overload of Take, so changing that type in the header also
  // changes which values the key accepts.
  return Take(parameters.input, key, &(parameters.*member));
}

template <auto member>
HRESULT Unchecked(Parameters& parameters, std::string_view key) {
  // The text is kept as it was sent, without the check that Plain makes. Code that uses such a
  // member, for instance as a condition, has to check it for that purpose.
  auto text = Member<String>(parameters.input, key);
  if (text) parameters.*member = std::move(*text);
  return text ? S_OK : S_FALSE;
}

enum class Case { Exact, Ignored };

// A text of a code table. Any other leaves the default, or with `refusal` stops the reader.
template <auto member, const auto& table, Case letters, HRESULT refusal = S_OK>
HRESULT Code(Parameters& parameters, std::string_view key) {
  String text;
  if (const HRESULT read = Take(parameters.input, key, &text); read != S_OK) return read;
  const auto code = letters == Case::Exact ? CodeOf(table, text) : CodeOfNoCase(table, text);
  if (!code) return Failed(refusal) ? RefuseParameter(refusal, key) : S_FALSE;
  // The table yields a number and the cast gives it the member's own type, so its codes must agree
  // with the enumerators. The expression names a reference, which has to be stripped before the
  // cast.
  parameters.*member = static_cast<std::remove_reference_t<decltype(parameters.*member)>>(*code);
  return S_OK;
}

// Not even script in it stops the reader.
template <HRESULT (*read)(Parameters&, std::string_view)>
HRESULT Optional(Parameters& parameters, std::string_view key) {
  // A failure becomes S_FALSE and not S_OK, so that a key that binds is still noticed: a query
  // goes on without an unreadable "datumTransformation", while an edit is refused.
  return Readable(read(parameters, key)) ? S_OK : S_FALSE;
}

// Passed over, it would choose other rows than the client meant.
template <auto member>
HRESULT Strict(Parameters& parameters, std::string_view key) {
  const HRESULT read = Plain<member>(parameters, key);
  return read == S_FALSE && IsGiven(parameters.input, key) ? RefuseParameter(E_INVALIDARG, key) : read;
}

// Keys with a rule of their own.

HRESULT ReadDeletes(Parameters& parameters, std::string_view key) {
  // An array is tried first and kept as JSON; otherwise the value is read into the other member.
  // One call fills at most one of the two.
  if (Take(parameters.input, key, &parameters.deletesArray) == S_OK) return S_OK;
  return Take(parameters.input, key, &parameters.deletes);
}

HRESULT ReadOutSR(Parameters& parameters, std::string_view key) {
  // The result is S_OK even if no reference could be read, so this key neither stops a query nor
  // makes an edit refuse.
  parameters.outSR = ParseSpatialReferenceParameter(parameters.input, key);
  return S_OK;
}

HRESULT ReadInSR(Parameters& parameters, std::string_view key) {
  parameters.inSR = ParseSpatialReferenceParameter(parameters.input, key);
  // The geometry has an earlier row than "inSR", so it is complete by now. A usable reference of
  // its own wins; "inSR" is put on it only when it has none. Were the rows swapped, such a shape
  // would stay without a reference.
  if (!parameters.inSR || !parameters.geometry || IsUsable(parameters.geometry->Get().reference)) return S_OK;
  return parameters.geometry->PutSpatialReference(parameters.inSR);
}

HRESULT ReadDatumTransformation(Parameters& parameters, std::string_view key) {
  Variant value;
  RETURN_IF_FAILED(parameters.input->GetVariant(key, &value));
  return ReadTransformation(value, parameters.datumTransformation.Out());
}

HRESULT ReadGeometryType(Parameters& parameters, std::string_view key) {
  String text;
  RETURN_IF_FAILED(Take(parameters.input, key, &text));
  // An unknown type is passed over and the member keeps its default. Parsing into a local variable
  // makes sure that a failed attempt leaves nothing in the member.
  if (GeometryType type{}; !text.empty() && Readable(ParseType(text, &type))) parameters.geometryType = type;
  return S_OK;
}

HRESULT ReadGeometry(Parameters& parameters, std::string_view key) {
  Shape shape;
  // The geometry type comes from the row just above and has to be known before the shape is read.
  // Objects and texts have parsers of their own. The table wraps this reader in Optional, so a
  // shape that cannot be read does not stop the request.
  if (const auto object = Member<ComPtr<IJSONObject>>(parameters.input, key)) {
    RETURN_IF_FAILED(ReadShape(*object, parameters.geometryType, &shape));
  } else {
    RETURN_IF_FAILED(ParseShape(Member<String>(parameters.input, key).value_or(""), parameters.geometryType, &shape));
  }
  return MakeGeometry(std::move(shape), parameters.geometry.Out());
}

HRESULT ReadSpatialRelation(Parameters& parameters, std::string_view key) {
  String text;
  RETURN_IF_FAILED(Take(parameters.input, key, &text));
  // An empty text keeps the default relation. An unknown one is refused, because the default would
  // choose other rows.
  const HRESULT parsed = text.empty() ? S_FALSE : ParseType(text, &parameters.spatialRel);
  return Failed(parsed) ? RefuseParameter(parsed, key) : parsed;
}

HRESULT ReadFormatOf3DObjects(Parameters& parameters, std::string_view key) {
  const HRESULT read = Take(parameters.input, key, &parameters.formatOf3DObjects);
  // Asking for a format sets this option too. "multipatchOption" has a later row, so a value that
  // the client gives there replaces this one; the two rows must keep their order.
  if (read == S_OK) parameters.multipatchOption = MultipatchOption::EmbedMaterials;
  return read;
}

HRESULT ReadServiceEditsOption(Parameters& parameters, std::string_view key) {
  // Without this line an empty text would go on to Code, which here stops the request for any word
  // that is not in the table.
  if (Member<String>(parameters.input, key) == "") return S_FALSE;
  return Code<&Parameters::returnServiceEditsOption, returnServiceEditsOptions, Case::Ignored, E_UNEXPECTED>(parameters,
                                                                                                             key);
}

HRESULT ReadMaxAllowableOffset(Parameters& parameters, std::string_view key) {
  Take(parameters.input, key, &parameters.maxAllowableOffset);
  // A positive offset also determines the number of decimals. "geometryPrecision" is read in the
  // next row, so a readable value there replaces the derived one.
  if (parameters.maxAllowableOffset > 0) parameters.geometryPrecision = DecimalsFor(parameters.maxAllowableOffset);
  return S_OK;
}

// Passed over, a time that cannot be read would choose the rows of all times.
HRESULT ReadTimeValue(Parameters& parameters, std::string_view key) {
  if (parameters.input->Kind(key) == JSONKind::object) return RefuseParameter(E_INVALIDARG, key);
  ComPtr<IJSONArray> ends;
  if (Take(parameters.input, key, &ends) != S_OK) {
    String text;
    RETURN_IF_FAILED(Take(parameters.input, key, &text));
    // A text is read as the inside of an array: "100,200" becomes [100,200] and "null,200" becomes
    // [null,200]. From here on both forms take the same path.
    if (!Readable(ParseJSON("[" + text + "]", ends.Out()))) return RefuseParameter(E_INVALIDARG, key);
  }
  if (Readable(ReadTime(ends, parameters.time.Out()))) return S_OK;
  // ReadTime has yielded no period. With both ends open, as in [null,null], there is no limit to
  // apply and the key is passed over; with any other content it is refused. Since the key binds,
  // an edit can still be refused after the first outcome.
  const bool isOpenAtBothEnds = ends->Kind(0) <= JSONKind::null && ends->Kind(1) <= JSONKind::null;
  return isOpenAtBothEnds ? S_FALSE : RefuseParameter(E_INVALIDARG, key);
}

HRESULT ReadResultOffset(Parameters& parameters, std::string_view key) {
  // Read at 64 bits, so that a value above the 32-bit range can be seen and refused below. An
  // offset of 0 moves nothing but still marks the request as paged, and a negative one does the
  // same and leaves the default offset.
  int64_t offset = 0;
  if (Take(parameters.input, key, &offset) == S_OK) parameters.isPaged = true;
  // Passed over, it would bring the first page again.
  if (offset > std::numeric_limits<int32_t>::max()) return RefuseParameter(E_INVALIDARG, key);
  if (offset > 0) parameters.resultOffset = static_cast<int32_t>(offset);
  return S_OK;
}

HRESULT ReadResultRecordCount(Parameters& parameters, std::string_view key) {
  // An unreadable count is passed over, in contrast to an offset that is too large, and does not
  // mark the request as paged.
  if (Take(parameters.input, key, &parameters.resultRecordCount) == S_OK) parameters.isPaged = true;
  return S_OK;
}

HRESULT ReadSessionId(Parameters& parameters, std::string_view key) {
  String text;
  RETURN_IF_FAILED(Take(parameters.input, key, &text));
  if (text.empty()) return S_FALSE;
  const Guid session = GuidOf(text).value_or(kNullGuid);
  // The null GUID is refused like a text that is no GUID. A session id that is not empty therefore
  // names a session, which ReadUsePreviousEditMoment relies on. It is stored in the spelling of
  // GuidText, however the client wrote it.
  if (session == kNullGuid) return RefuseParameter(E_PARAMETER_VALUE, key);
  parameters.sessionId = GuidText(session);
  return S_OK;
}

HRESULT ReadUseObjectIdsForAdds(Parameters& parameters, std::string_view key) {
  const HRESULT read = Take(parameters.input, key, &parameters.useObjectIdsForAdds);
  // "useGlobalIds" has the row above, so its value is final here. Only true needs it; false passes
  // in either case.
  return parameters.useObjectIdsForAdds && !parameters.useGlobalIds ? RefuseParameter(E_FAIL, key) : read;
}

HRESULT ReadUsePreviousEditMoment(Parameters& parameters, std::string_view key) {
  Take(parameters.input, key, &parameters.usePreviousEditMoment);
  // The session id has an earlier row, so an empty one means that the request has none, and there
  // is no earlier edit to take the moment from.
  return parameters.usePreviousEditMoment && parameters.sessionId.empty() ? RefuseParameter(E_FAIL, key) : S_OK;
}

// Passed over, a question about the past would be answered with the present.
HRESULT ReadHistoricMoment(Parameters& parameters, std::string_view key) {
  if (Take(parameters.input, key, &parameters.historicMoment) == S_OK) return S_OK;
  const String text = Member<String>(parameters.input, key).value_or("");
  // An empty text and the word "null" stand for the present and are passed over. Any other text
  // that cannot be read, such as "yesterday", is refused.
  return text.empty() || text == "null" ? S_FALSE : RefuseParameter(E_INVALIDARG, key);
}

HRESULT ReadFeatureEncoding(Parameters& parameters, std::string_view key) {
  return ParseFeatureEncoding(Member<String>(parameters.input, key).value_or(""), &parameters.featureEncoding);
}

HRESULT ReadLayers(Parameters& parameters, std::string_view key) {
  if (Take(parameters.input, key, &parameters.layers) == S_OK) return S_OK;
  const auto text = Member<String>(parameters.input, key);
  if (!text) return S_FALSE;
  // A text such as "0,2" is turned into the array [0,2], so that users of the member meet one form
  // only.
  parameters.layers = MakeJSONArray();
  for (const String& item : Split(*text, ",", true, false)) {
    RETURN_IF_FAILED(parameters.layers->Add(LeadingInteger(item)));
  }
  return S_OK;
}

HRESULT ReadApplyVCSProjection(Parameters& parameters, std::string_view key) {
  Take(parameters.input, key, &parameters.applyVCSProjection);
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
  // A single hash becomes an array of one. "assets" has the next row and fills the same member, so
  // if a request has both and both can be read, that one counts.
  parameters.assets = MakeJSONArray();
  return parameters.assets->Add(hash);
}

// One reader for two keys. It runs for the units and fetches the period itself; the period has no
// row in the table, so without units it has no effect.
HRESULT ReadRetention(Parameters& parameters, std::string_view unitsKey) {
  constexpr std::string_view kPeriodKey = "retentionPeriod";
  String unit;
  if (const HRESULT read = Take(parameters.input, unitsKey, &unit); read != S_OK) return read;
  const auto seconds = CodeOf(retentionPeriodUnits, unit);
  if (!seconds) return RefuseParameter(E_INVALIDARG, unitsKey);

  // The check below divides instead of multiplying, so that it cannot overflow itself. For a unit
  // of 86400 seconds the limit is 24855: that period gives 2147472000 and fits, while 24856 is
  // refused. A period that is zero, negative or unreadable leaves the default.
  int64_t period = 0;
  Take(parameters.input, kPeriodKey, &period);
  // A product that wrapped round would let the clean-up delete what is to be kept.
  if (period > std::numeric_limits<int32_t>::max() / *seconds) return RefuseParameter(E_INVALIDARG, kPeriodKey);
  if (period > 0) parameters.retentionPeriodSeconds = static_cast<int32_t>(period * *seconds);
  return S_OK;
}

HRESULT ReadApplyEditsOptions(Parameters& parameters, std::string_view key) {
  if (ComPtr<IJSONObject> options; Take(parameters.input, key, &options) == S_OK) {
    // Each part is optional and keeps its default if it is absent or of another type.
    Take(options, "utilityNetworkOptions", &parameters.utilityNetworkOptions);
    Take(options, "editingOptions", &parameters.editingOptions);
  }
  return S_OK;
}

struct Key {
  // Compared with the names in the request including case, so "Where" does not match "where".
  std::string_view name;
  // Called only when the input has the key.
  HRESULT (*read)(Parameters& parameters, std::string_view key);
  // It decides what an edit does, so an edit must not pass it over.
  bool binds = false;
};

constexpr bool kBinds = true;

// In the order of reading, which decides what a refusal names and lets a rule rely on the keys above it. The defaults
// are those of the members.
constexpr Key kKeys[] = {
    {"returnGeometry", Plain<&Parameters::returnGeometry>},
    {"returnIdsOnly", Plain<&Parameters::returnIdsOnly>},
    {"returnCountOnly", Plain<&Parameters::returnCountOnly>},
    {"returnExtentOnly", Plain<&Parameters::returnExtentOnly>},
    {"objectIds", Plain<&Parameters::objectIds>},
    {"globalIds", Plain<&Parameters::globalIds>},
    {"orderByFields", Plain<&Parameters::orderByFields>},
    {"size", Plain<&Parameters::size>},
    {"attachmentTypes", Plain<&Parameters::attachmentTypes>},
    {"returnUrl", Plain<&Parameters::returnUrl>},
    {"returnDistinctKeywords", Plain<&Parameters::returnDistinctKeywords>},
    {"attachmentsDefinitionExpression", Unchecked<&Parameters::attachmentsDefinitionExpression>},
    {"jobId", Unchecked<&Parameters::jobId>},
    {"returnDistinctValues", Plain<&Parameters::returnDistinctValues>},
    {"features", Plain<&Parameters::features>},
    {"adds", Plain<&Parameters::adds>, kBinds},
    {"updates", Plain<&Parameters::updates>, kBinds},
    {"edits", Plain<&Parameters::edits>, kBinds},
    {"deletes", ReadDeletes, kBinds},
    {"attachments", Plain<&Parameters::attachments>, kBinds},
    {"assetMaps", Plain<&Parameters::assetMaps>, kBinds},
    {"definitionExpression", Unchecked<&Parameters::definitionExpression>},
    {"groupBySourceOIDs", Plain<&Parameters::groupBySourceOIDs>},
    {"relationshipId", Plain<&Parameters::relationshipId>},
    {"outFields", Plain<&Parameters::outFields>},
    {"attachment", Plain<&Parameters::attachment>},
    {"attachmentId", Plain<&Parameters::attachmentId>},
    {"attachmentIds", Plain<&Parameters::attachmentIds>, kBinds},
    {"uploadId", Plain<&Parameters::uploadId>},
    {"editsUploadId", Plain<&Parameters::editsUploadId>, kBinds},
    {"editsUploadFormat", Code<&Parameters::editsUploadFormat, editsUploadFormats, Case::Ignored>},
    {"outSR", ReadOutSR},
    {"datumTransformation", Optional<ReadDatumTransformation>, kBinds},
    {"layerDefinitions", Plain<&Parameters::layerDefinitions>},
    {"geometryType", ReadGeometryType},
    {"geometry", Optional<ReadGeometry>},
    {"gdbVersion", Plain<&Parameters::gdbVersion>, kBinds},
    {"keywords", Plain<&Parameters::keywords>},
    {"exifInfo", Plain<&Parameters::exifInfo>},
    {"formatOf3DObjects", ReadFormatOf3DObjects},
    {"rollbackOnFailure", Plain<&Parameters::rollbackOnFailure>, kBinds},
    {"returnEditMoment", Plain<&Parameters::returnEditMoment>},
    {"returnServiceEditsInSourceSR", Plain<&Parameters::returnServiceEditsInSourceSR>},
    {"returnMetadata", Plain<&Parameters::returnMetadata>},
    {"returnServiceEditsOption", ReadServiceEditsOption},
    {"honorSequenceOfEdits", Plain<&Parameters::honorSequenceOfEdits>, kBinds},
    {"returnM", Plain<&Parameters::returnM>},
    {"returnZ", Plain<&Parameters::returnZ>},
    {"maxAllowableOffset", ReadMaxAllowableOffset},
    {"geometryPrecision", Plain<&Parameters::geometryPrecision>},
    {"time", ReadTimeValue, kBinds},
    {"inSR", ReadInSR},
    {"spatialRel", ReadSpatialRelation},
    {"multipatchOption", Code<&Parameters::multipatchOption, multipatchOptions, Case::Ignored, E_FAIL>},
    {"distance", Strict<&Parameters::distance>},
    {"units", Strict<&Parameters::units>},
    {"resultOffset", ReadResultOffset},
    {"resultRecordCount", ReadResultRecordCount},
    {"sql", Unchecked<&Parameters::sql>},
    {"sqlType", Code<&Parameters::sqlType, sqlTypes, Case::Exact>},
    {"where", Unchecked<&Parameters::where>, kBinds},
    {"calcExpression", Plain<&Parameters::calcExpression>},
    {"async", Plain<&Parameters::async>},
    {"sqlFormat", Code<&Parameters::sqlFormat, sqlFormats, Case::Exact>},
    {"sessionId", ReadSessionId, kBinds},
    {"useGlobalIds", Plain<&Parameters::useGlobalIds>, kBinds},
    {"useObjectIdsForAdds", ReadUseObjectIdsForAdds, kBinds},
    {"requestedCount", Plain<&Parameters::requestedCount>},
    {"startingId", Plain<&Parameters::startingId>},
    {"usePreviousEditMoment", ReadUsePreviousEditMoment},
    {"historicMoment", ReadHistoricMoment},
    {"returnTrueCurves", Plain<&Parameters::returnTrueCurves>},
    {"trueCurveClient", Plain<&Parameters::trueCurveClient>},
    {"layers", ReadLayers},
    {"returnExceededLimitFeatures", Plain<&Parameters::returnExceededLimitFeatures>},
    {"returnCentroid", Plain<&Parameters::returnCentroid>},
    {"quantizationParameters", Plain<&Parameters::quantizationParameters>},
    {"resultType", Optional<Code<&Parameters::resultType, queryResultTypes, Case::Ignored>>},
    {"featureEncoding", Optional<ReadFeatureEncoding>},
    {"applyVCSProjection", ReadApplyVCSProjection},
    {"returnVersion", Plain<&Parameters::returnVersion>},
    {"returnLastSyncDate", Plain<&Parameters::returnLastSyncDate>},
    {"replicaVersion", Plain<&Parameters::replicaVersion>},
    {"timeReferenceUnknownClient", Plain<&Parameters::timeReferenceUnknownClient>},
    {"assetHashes", ReadAssetHashes},
    {"assets", Plain<&Parameters::assets>},
    {"transportType", Code<&Parameters::transportType, transportTypes, Case::Ignored, E_INVALIDARG>},
    {"targetFormat", Plain<&Parameters::targetFormat>},
    {"retentionPeriodUnits", ReadRetention},
    {"w", Plain<&Parameters::w>},
    {"applyEditsOptions", ReadApplyEditsOptions},
    {"returnEnvelope", Plain<&Parameters::returnEnvelope>},
    {"cacheHint", Plain<&Parameters::cacheHint>},
    {"sourceTableName", Plain<&Parameters::sourceTableName>, kBinds},
    {"upsertMatchingField", Plain<&Parameters::upsertMatchingField>, kBinds},
    {"appendUploadId", Plain<&Parameters::appendUploadId>},
    {"appendItemId", Plain<&Parameters::appendItemId>},
    {"fieldMappings", Plain<&Parameters::fieldMappings>, kBinds},
    {"appendFields", Plain<&Parameters::appendFields>, kBinds},
    {"appendSourceInfo", Plain<&Parameters::appendSourceInfo>},
    {"truncateExisting", Plain<&Parameters::truncateExisting>, kBinds},
    {"upsert", Plain<&Parameters::upsert>, kBinds},
    {"skipInserts", Plain<&Parameters::skipInserts>, kBinds},
    {"skipUpdates", Plain<&Parameters::skipUpdates>, kBinds},
    {"updateGeometry", Plain<&Parameters::updateGeometry>, kBinds},
    {"appendUploadFormat", Code<&Parameters::appendUploadFormat, appendUploadFormats, Case::Ignored>},
    {"layerMappings", Plain<&Parameters::layerMappings>, kBinds},
};

// One bit for each row of kKeys.
using KeySet = std::array<uint64_t, (std::size(kKeys) + 63) / 64>;

// A request has few of the keys, so its members are looked up in the table and not the other way round.
KeySet KeysOf(IJSONObject* input) {
  // Built once, on the first call, and only read afterwards, so requests can share it; the
  // language makes its initialization safe between threads. Its keys point into the names of the
  // table, which live as long as the program.
  static const auto rowByName = [] {
    std::unordered_map<std::string_view, size_t> rows;
    for (size_t row = 0; row < std::size(kKeys); ++row) rows.emplace(kKeys[row].name, row);
    return rows;
  }();

  KeySet present{};
  String name;
  for (int32_t index = 0, count = input->Count(); index < count; ++index) {
    input->GetAt(index, &name, nullptr);
    // A name that is not in the table is ignored without an error. One that occurs twice sets the
    // same bit again, so its reader still runs once.
    if (const auto row = rowByName.find(name); row != rowByName.end()) {
      // Row 70 is bit 6 of word 1. The remainder is taken before the shift, and the 1 has to be 64
      // bits wide, since shifting an int that far is undefined.
      present[row->second / 64] |= uint64_t{1} << row->second % 64;
    }
  }
  return present;
}

}  // namespace

ZRNRestParameters::ZRNRestParameters() { CreateObject(kTimeReferenceClass, timeReference.Out()); }

HRESULT ZRNRestParameters::ReadParameters(std::string_view json) {
  ComPtr<IJSONObject> parsed;
  RETURN_IF_FAILED(ParseJSON(json, parsed.Out()));
  return ReadParameters(parsed);
}

// Meant for an object that has not read anything yet. Members whose keys are absent are not reset,
// nor is passedOver, so a second request read into the same object would mix with the first.
HRESULT ZRNRestParameters::ReadParameters(IJSONObject* json) {
  if (!json) return E_POINTER;
  // The readers fetch their values from this member, so it has to be set before the loop.
  input = json;
  const KeySet present = KeysOf(json);
  for (size_t word = 0; word < present.size(); ++word) {
    // Each round handles the lowest bit that is set and then clears it, so only the keys that are
    // present cost anything and the rows come in ascending order. The bits 10100 lead to row 2 and
    // then to row 4.
    for (uint64_t bits = present[word]; bits != 0; bits &= bits - 1) {
      const Key& key = kKeys[64 * word + std::countr_zero(bits)];
      const HRESULT read = key.read(*this, key.name);
      RETURN_IF_FAILED(read);
      // S_FALSE is no failure and gets past the line above. Only the first such key is kept, for
      // the refusal to name. Nothing stops here, because a query may go on without it;
      // ReadEditParameters is where it counts.
      if (read == S_FALSE && key.binds && passedOver.empty() && IsGiven(json, key.name)) passedOver = key.name;
    }
  }
  return S_OK;
}

HRESULT ZRNRestParameters::ReadEditParameters(std::string_view json) {
  ComPtr<IJSONObject> parsed;
  RETURN_IF_FAILED(ParseJSONInPlace(json, parsed.Out()));
  RETURN_IF_FAILED(ReadParameters(parsed));
  // This comes after all rows have been read, so a failure in any of them is reported first, even
  // if the passed-over key stands above it in the table.
  return passedOver.empty() ? S_OK : RefuseParameter(E_INVALIDARG, passedOver);
}

String ZRNRestParameters::GetQuantizationMode() const {
  // A mode that is absent or no text gives an empty result.
  return Member<String>(quantizationParameters, "mode").value_or("");
}

}  // namespace orvane
