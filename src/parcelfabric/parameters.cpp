/*
 * Turns the JSON of a request into Parameters, by tables that are put together at compile time. A
 * row ties a key to a reader, which fills a field and returns whether it found a usable value, and
 * to a Need, which says how strictly the key is taken. An operation's table joins the common keys
 * with its own, and ReadParameters runs the one it is given. Several keys share a field, such as
 * parcels, so the operations need not know under which name a list was sent.
 */
#include "parcelfabric/parameters.h"

#include <algorithm>

#include "geometry/encoding.h"
#include "geometry/parameters.h"
#include "json/serialize.h"
#include "json/vocabulary.h"

namespace orvane::parcelfabric {
namespace {

using P = Parameters;
using Key = ParameterKey<P>;
using enum Need;

// Plain runs only if IsGiven agrees, so otherwise the field keeps its default and the key counts
// as not read.
template <auto member>
bool Filled(P& parameters, std::string_view key) {
  return IsGiven(parameters.input, key) && Plain<member>(parameters, key);
}

// If ReadRecord yields nothing, the field stays as it was and the result is false; what follows
// from that depends on the row's Need. Compare ReplacingRecord, which fails at once.
template <auto member>
bool Record(P& parameters, std::string_view key) {
  const std::optional<Guid> record = ReadRecord(parameters.input, key);
  if (record) parameters.*member = *record;
  return record.has_value();
}

// Without a record what is replaced is deleted, so only who leaves the key out means none.
bool ReplacingRecord(P& parameters, std::string_view key) {
  if (!Record<&P::record>(parameters, key)) Fail(RefuseParameter(E_INVALIDARG, key));
  return true;
}

// An unknown unit would lose the stated areas.
bool AreaUnit(P& parameters, std::string_view key) {
  // The value is stored first and tested afterwards. The common unit passes without a lookup; all
  // others must be known to FindAreaUnit.
  if (!Plain<&P::defaultAreaUnit>(parameters, key)) return false;
  if (parameters.defaultAreaUnit != parcels::kCommonAreaUnit && !FindAreaUnit(parameters.defaultAreaUnit))
    Fail(RefuseParameter(E_INVALIDARG, key));
  return true;
}

// A text of the table in any case; all others mean `otherwise`.
template <auto member, const auto& table, auto otherwise>
bool Choice(P& parameters, std::string_view key) {
  // Returns false only if no text can be taken. An unknown text still counts as read: a
  // "clipOption" that is not in its table gives kKeepBoth. The type of `otherwise` also decides
  // the cast, so the same code fills an enum or a plain integer.
  String text;
  if (!Take(parameters.input, key, &text)) return false;
  const std::optional<int32_t> code = CodeOfNoCase(table, text);
  parameters.*member = code ? static_cast<decltype(otherwise)>(*code) : otherwise;
  return true;
}

// IsGiven has to come first, since Choice would turn whatever unknown text it could take into
// EqualWidth.
bool ReadDivideOption(P& parameters, std::string_view key) {
  return IsGiven(parameters.input, key) &&
         Choice<&P::divideOption, divideOptions, parcels::DivideMethod::EqualWidth>(parameters, key);
}

// "divideParcelGuid" and "divideParcelType" fill two halves of the same divideParcel: this reader
// the id, ReadDivideParcelType the layer.
bool ReadDivideParcelGuid(P& parameters, std::string_view key) {
  return IsGiven(parameters.input, key) && Take(parameters.input, key, &parameters.divideParcel.id);
}

// The id passes through a Guid, so sessionId holds the form that GuidText writes and not the text
// as it was sent.
bool ReadSessionId(P& parameters, std::string_view key) {
  Guid session;
  const bool isRead = IsGiven(parameters.input, key) && Take(parameters.input, key, &session);
  if (isRead) parameters.sessionId = GuidText(session);
  return isRead;
}

bool ReadDivideParcelType(P& parameters, std::string_view key) {
  return IsGiven(parameters.input, key) && Take(parameters.input, key, &parameters.divideParcel.layer);
}

// One element that is no object fails the whole list. The parcels are gathered in a local list and
// moved over at the end, so a failure leaves the field untouched. An empty array is a valid, empty
// list; for the optional sourceParcelFeatures this is what sets "empty" apart from "not sent", as
// ValidateTransfer needs.
template <auto member>
bool ParcelList(P& parameters, std::string_view key) {
  ComPtr<IJSONArray> array;
  if (!Take(parameters.input, key, &array)) return false;
  Parcels parcels;
  for (int32_t i = 0; i < array->Count(); ++i) {
    ComPtr<IJSONObject> element;
    if (!array->Get(i, &element)) Fail(E_PARAMETER_MISSING);
    parcels.push_back(ReadParcel(element));
  }
  parameters.*member = std::move(parcels);
  return true;
}

bool ReadTransferParcel(P& parameters, std::string_view key) {
  ComPtr<IJSONObject> object;
  if (!Take(parameters.input, key, &object)) return false;
  parameters.transferParcelFeature = ReadParcel(object);
  return true;
}

// An element that is no object is passed over here, unlike in ParcelList: an object, a number and
// an object give two entries.
bool ReadFieldMap(P& parameters, std::string_view key) {
  ComPtr<IJSONArray> array;
  if (!Take(parameters.input, key, &array)) return false;
  for (int32_t i = 0; i < array->Count(); ++i) {
    if (ComPtr<IJSONObject> element; array->Get(i, &element))
      parameters.parcelFieldMap.push_back(ReadFieldMapEntry(element));
  }
  return true;
}

// What is no GUID becomes the null one, which the fabric refuses.
bool ReadPoints(P& parameters, std::string_view key) {
  ComPtr<IJSONArray> array;
  if (!Take(parameters.input, key, &array)) return false;
  for (int32_t i = 0; i < array->Count(); ++i) {
    // Declared inside the loop, so that an element without a text cannot inherit the one before
    // it. Each element adds one entry, and the list is as long as the array.
    String text;
    array->Get(i, &text);
    parameters.points.push_back(GuidOf(text).value_or(kNullGuid));
  }
  return true;
}

// The property set is created only once there is an object to fill it from. Without the key
// attributeOverrides stays null.
bool ReadOverrides(P& parameters, std::string_view key) {
  ComPtr<IJSONObject> object;
  if (!Take(parameters.input, key, &object)) return false;
  ThrowIfFailed(CreatePropertySet(parameters.attributeOverrides.Out()));
  FromJSON(object, parameters.attributeOverrides);
  return true;
}

// An object is read as an envelope and nothing else is tried. Only if no object can be taken is
// the value read as a shape, of which just the bounds are kept.
bool ReadExtent(P& parameters, std::string_view key) {
  if (ComPtr<IJSONObject> object; Take(parameters.input, key, &object))
    return Readable(GuardedOut(&parameters.extent.emplace(), [&] { return ReadEnvelope(object); }));
  Shape box;
  if (!Take(parameters.input, key, &box)) return false;
  parameters.extent = box.Bounds();
  return true;
}

// Joined into the table of every operation. The version and the session are required; the three
// flags are false unless they are sent.
constexpr Key kCommon[] = {
    {c_gdbVersion, Filled<&P::gdbVersion>, Required},
    {c_sessionId, ReadSessionId, Required},
    {c_usePreviousEditMoment, Plain<&P::usePreviousEditMoment>},
    {c_returnServiceEditsInSourceSR, Plain<&P::returnServiceEditsInSourceSR>},
    {c_async, Plain<&P::async>},
};
// updateFeatures is true by default, so a value that was passed over would turn a preview into an
// edit that is kept. Exact prevents that.
constexpr Key kPreview[] = {{c_updateFeatures, Plain<&P::updateFeatures>, Exact}};

// Whatever chooses land is Exact: passed over, it would have the operation do more than was asked.
constexpr Key kRecord = {c_record, Record<&P::record>, Exact};
// For merge, clip and transfer. The key may be left out, but a record that is sent and cannot be
// read is refused.
constexpr Key kReplacingRecord = {c_record, ReplacingRecord, Exact};
// For divide and duplicate, which do not go on without a record.
constexpr Key kRequiredRecord = {c_record, Record<&P::record>, Required};
// This key and the next two fill the same field under different names. A table should hold only
// one of them, as ParcelList replaces what the field held before.
constexpr Key kParents = {"parentParcels", ParcelList<&P::parcels>, Required, kParcelNames};
constexpr Key kParcels = {"parcels", ParcelList<&P::parcels>, Required, kParcelNames};
constexpr Key kParcelFeatures = {c_parcelFeatures, ParcelList<&P::parcels>, Required, kParcelNames};
constexpr Key kTargetType = {"targetParcelType", Plain<&P::targetParcelType>, Required};
// Copying lines does not use this row but lists the same key as Exact, so there the subtype may be
// left out and stays -1.
constexpr Key kTargetSubtype = {c_targetParcelSubtype, Plain<&P::targetParcelSubtype>, Required};
constexpr Key kAreaUnit = {c_defaultAreaUnit, AreaUnit, Exact};
constexpr Key kOverrides = {"attributeOverrides", ReadOverrides, Exact};

constexpr Key kBuild[] = {{"buildExtent", ReadExtent, Exact, kShapeNames}, kRecord};
constexpr Key kMerge[] = {
    kParents, kReplacingRecord, kTargetType, {"mergeInto", Plain<&P::mergeInto>, Exact}, kAreaUnit, kOverrides,
};
constexpr Key kClip[] = {
    kParents,
    kReplacingRecord,
    {"clippingParcels", ParcelList<&P::clippingParcels>, Required, kParcelNames},
    {"clippingGeometry", Plain<&P::clippingGeometry>, Exact, kShapeNames},
    {"clipOption", Choice<&P::clipOption, clipOptions, parcels::kKeepBoth>, Exact},
    kAreaUnit,
};
// The area unit is required here, so the shared kAreaUnit row, which is only Exact, does not fit.
// The last two keys may be left out.
constexpr Key kDivide[] = {
    {"divideParcelGuid", ReadDivideParcelGuid, Required},
    {"divideParcelType", ReadDivideParcelType, Required},
    kRequiredRecord,
    {"divideOption", ReadDivideOption, Required},
    {"divideNumberOfParts", Plain<&P::divideNumberOfParts>, Required},
    {"dividePartAreaOrWidth", Plain<&P::dividePartAreaOrWidth>, Required},
    {"divideLineBearing", Plain<&P::divideLineBearing>, Required},
    {"divideLeftSide", Plain<&P::divideLeftSide>, Required},
    {"divideDistributeRemainder", Plain<&P::divideDistributeRemainder>, Required},
    {c_defaultAreaUnit, AreaUnit, Required},
    {"divideCogoLineBearing", Plain<&P::divideCogoLineBearing>, Exact},
    {"divideAssociatedLines", Plain<&P::divideAssociatedLines>, Exact},
};
// The two flags for attributes are optional values: left out, they stay empty until
// ValidateCopyLines makes them false.
constexpr Key kCopyLines[] = {
    kParents,
    kRecord,
    {"markParentAsHistoric", Plain<&P::markParentAsHistoric>, Exact},
    {"useSourceLineAttributes", Plain<&P::useSourceLineAttributes>, Exact},
    {"useSourcePolygonAttributes", Plain<&P::useSourcePolygonAttributes>, Exact},
    kTargetType,
    {c_targetParcelSubtype, Plain<&P::targetParcelSubtype>, Exact},
    kOverrides,
};
constexpr Key kChangeType[] = {kParcels, kTargetType, kTargetSubtype};
// The count, the start and the increment are 1 unless they are sent.
constexpr Key kDuplicate[] = {
    kParcels,
    {"parcelFieldMap", ReadFieldMap, Exact, kFieldMapNames},
    kTargetType,
    kTargetSubtype,
    {"repeatCount", Plain<&P::repeatCount>},
    {"updateField", Plain<&P::updateField>},
    {"startValue", Plain<&P::startValue>},
    {"incrementValue", Plain<&P::incrementValue>},
    kRequiredRecord,
};
constexpr Key kDelete[] = {kParcels};
constexpr Key kAssign[] = {kParcelFeatures, kRecord, {"writeAttribute", Plain<&P::writeAttribute>, Required}};
constexpr Key kReassign[] = {
    {"sourceRecord", Record<&P::sourceRecord>, Required},
    {"targetRecord", Record<&P::targetRecord>, Required},
    {"deleteSourceRecord", Plain<&P::deleteSourceRecord>},
};
constexpr Key kHistory[] = {kParcelFeatures, {"setAsHistoric", Plain<&P::setAsHistoric>, Required}, kRecord};
constexpr Key kCreateSeeds[] = {{c_extent, ReadExtent, Exact, kShapeNames}, kRecord};
// The list of parcels is not required. Without it Analyze passes on an empty one.
constexpr Key kAnalyze[] = {
    {"analysisType", Choice<&P::analysisType, parcelAnalysisTypes, parcels::kWeightedAdjustment>, Required},
    {"convergenceTolerance", Plain<&P::convergenceTolerance>, Required},
    {c_parcelFeatures, ParcelList<&P::parcels>, Exact, kParcelNames},
};
constexpr Key kApply[] = {
    {"movementTolerance", Plain<&P::movementTolerance>, Required},
    {"updateAttributes", Plain<&P::updateAttributes>},
};
constexpr Key kReconstruct[] = {{c_extent, ReadExtent, Required, kShapeNames}};
// "sourceParcelFeatures" is Exact and not Required, so leaving it out is not noticed here but in
// ValidateTransfer.
constexpr Key kTransfer[] = {
    {"transferParcelFeature", ReadTransferParcel, Required, kParcelNames},
    {c_sourceParcelFeatures, ParcelList<&P::sourceParcelFeatures>, Exact, kParcelNames},
    {"targetParcelFeatures", ParcelList<&P::parcels>, Required, kParcelNames},
    kReplacingRecord,
    kAreaUnit,
};
constexpr Key kFeatures[] = {kParcelFeatures};
// Here the client has to say whether it wants a preview. As updateFeatures is among these rows
// already, this table is joined without kPreview, which would list the key twice.
constexpr Key kMergePoints[] = {
    {"points", ReadPoints, Required},
    {"preservePointGuid", Plain<&P::preservePointGuid>, Exact},
    {"locationPointGuid", Plain<&P::locationPointGuid>, Exact},
    {c_updateFeatures, Plain<&P::updateFeatures>, Required},
    {"removeLines", Plain<&P::removeLines>, Required},
    kOverrides,
};

template <const auto&... rows>
constexpr auto kAll = Joined(kCommon, rows...);
// Adds the optional updateFeatures to an operation's own rows. kMergePoints goes through kAll
// directly.
template <const auto& own>
constexpr const Keys& kKeysOf = TableOf<kAll<kPreview, own>>;

}  // namespace

// constinit has the compiler reject a table that would need work at start-up, so they are ready
// before any dynamic initialization. They can be seen from other source files only because the
// header declares them extern; a const at namespace scope is otherwise local to its file.
constinit const Keys kBuildKeys = kKeysOf<kBuild>, kMergeKeys = kKeysOf<kMerge>, kClipKeys = kKeysOf<kClip>,
                     kDivideKeys = kKeysOf<kDivide>, kCopyLinesKeys = kKeysOf<kCopyLines>,
                     kChangeTypeKeys = kKeysOf<kChangeType>, kDuplicateKeys = kKeysOf<kDuplicate>,
                     kDeleteKeys = kKeysOf<kDelete>, kAssignKeys = kKeysOf<kAssign>, kReassignKeys = kKeysOf<kReassign>,
                     kHistoryKeys = kKeysOf<kHistory>, kCreateSeedsKeys = kKeysOf<kCreateSeeds>,
                     kAnalyzeKeys = kKeysOf<kAnalyze>, kApplyKeys = kKeysOf<kApply>,
                     kReconstructKeys = kKeysOf<kReconstruct>, kTransferKeys = kKeysOf<kTransfer>,
                     kFeaturesKeys = kKeysOf<kFeatures>, kMergePointsKeys = TableOf<kAll<kMergePoints>>;

void ReadParameters(const Keys& keys, IJSONObject* input, Parameters* parameters) {
  // Even an empty one: without a record what is replaced is deleted.
  const bool takesRecord = std::ranges::count(keys.names, std::string_view(c_record), &ParameterName::name) > 0;
  // Runs before any value is read. A key that looks like a slip of the record's name is refused,
  // since ignoring it would be the same as sending no record. Tables without that key, such as
  // kDelete, skip the test.
  for (const JSONMember& member : input->Members()) {
    if (takesRecord && member.key != c_record && IsSlipOf(c_record, member.key))
      Fail(RefuseParameter(E_PARAMETER_VALUE, member.key));
  }
  try {
    keys.Read(input, parameters);
  } catch (const HResultError& error) {
    const std::string_view key = parameters->badKey;
    // A misspelt one is not among them.
    const auto known = std::ranges::find(keys.names, key, &ParameterName::name);
    const bool isRequired = known != keys.names.end() && known->need == Required;
    // Decides which failures get the words below. E_PARAMETER_MISSING gets them for any key,
    // E_PARAMETER_VALUE only for a required one: an unreadable "targetParcelType" is reported as
    // missing, while an unreadable "clippingGeometry", which is Exact, keeps its own error. Other
    // codes, such as the E_INVALIDARG for an unknown area unit, also go on unchanged.
    if (error.code != E_PARAMETER_MISSING && (error.code != E_PARAMETER_VALUE || !isRequired)) throw;
    Fail(E_PARAMETER_MISSING, Format("The parameter '%s' is missing or cannot be read.", key));
  }
}

}  // namespace orvane::parcelfabric
