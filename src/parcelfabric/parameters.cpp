#include "parcelfabric/parameters.h"

#include <algorithm>

#include "geometry/encoding.h"
#include "json/serialize.h"
#include "json/vocabulary.h"

namespace orvane::parcelfabric {
namespace {

using P = Parameters;
using Key = ParameterKey<P>;
using enum Need;

template <auto member>
HRESULT Filled(P& parameters, std::string_view key) {
  return IsGiven(parameters.input, key) ? Plain<member>(parameters, key) : S_FALSE;
}

template <auto member>
HRESULT Record(P& parameters, std::string_view key) {
  return IsGiven(parameters.input, key) ? ReadRecord(parameters.input, key, &(parameters.*member)) : S_FALSE;
}

// Without a record what is replaced is deleted, so only who leaves the key out means none.
HRESULT ReplacingRecord(P& parameters, std::string_view key) {
  return IsGiven(parameters.input, key) ? Record<&P::record>(parameters, key) : RefuseParameter(E_INVALIDARG, key);
}

// An unknown unit would lose the stated areas.
HRESULT AreaUnit(P& parameters, std::string_view key) {
  const HRESULT read = Plain<&P::defaultAreaUnit>(parameters, key);
  if (read != S_OK || parameters.defaultAreaUnit == parcels::kCommonAreaUnit) return read;
  return FindAreaUnit(parameters.defaultAreaUnit) ? S_OK : RefuseParameter(E_INVALIDARG, key);
}

// A text of the table in any case; all others mean `otherwise`.
template <auto member, const auto& table, auto otherwise>
HRESULT Choice(P& parameters, std::string_view key) {
  String text;
  const HRESULT read = Take(parameters.input, key, &text);
  if (read != S_OK) return read;
  const std::optional<int32_t> code = CodeOfNoCase(table, text);
  parameters.*member = code ? static_cast<decltype(otherwise)>(*code) : otherwise;
  return S_OK;
}

HRESULT ReadDivideOption(P& parameters, std::string_view key) {
  if (!IsGiven(parameters.input, key)) return S_FALSE;
  return Choice<&P::divideOption, divideOptions, parcels::DivideMethod::EqualWidth>(parameters, key);
}

HRESULT ReadDivideParcelGuid(P& parameters, std::string_view key) {
  return IsGiven(parameters.input, key) ? Take(parameters.input, key, &parameters.divideParcel.id) : S_FALSE;
}

HRESULT ReadSessionId(P& parameters, std::string_view key) {
  Guid session;
  const HRESULT read = IsGiven(parameters.input, key) ? Take(parameters.input, key, &session) : S_FALSE;
  if (read == S_OK) parameters.sessionId = GuidText(session);
  return read;
}

HRESULT ReadDivideParcelType(P& parameters, std::string_view key) {
  return IsGiven(parameters.input, key) ? Take(parameters.input, key, &parameters.divideParcel.layer) : S_FALSE;
}

template <auto member>
HRESULT ParcelList(P& parameters, std::string_view key) {
  ComPtr<IJSONArray> array;
  if (Take(parameters.input, key, &array) != S_OK) return S_FALSE;
  Parcels parcels(array->Count());
  for (int32_t i = 0; i < array->Count(); ++i) {
    ComPtr<IJSONObject> element;
    if (array->Get(i, element.Out()) != S_OK) return E_PARAMETER_MISSING;
    RETURN_IF_FAILED(ReadParcel(element, &parcels[i]));
  }
  parameters.*member = std::move(parcels);
  return S_OK;
}

HRESULT ReadTransferParcel(P& parameters, std::string_view key) {
  ComPtr<IJSONObject> object;
  if (Take(parameters.input, key, &object) != S_OK) return S_FALSE;
  return ReadParcel(object, &parameters.transferParcelFeature.emplace());
}

HRESULT ReadFieldMap(P& parameters, std::string_view key) {
  ComPtr<IJSONArray> array;
  if (Take(parameters.input, key, &array) != S_OK) return S_FALSE;
  for (int32_t i = 0; i < array->Count(); ++i) {
    if (ComPtr<IJSONObject> element; array->Get(i, element.Out()) == S_OK)
      RETURN_IF_FAILED(ReadFieldMapEntry(element, &parameters.parcelFieldMap.emplace_back()));
  }
  return S_OK;
}

// What is no GUID becomes the null one, which the fabric refuses.
HRESULT ReadPoints(P& parameters, std::string_view key) {
  ComPtr<IJSONArray> array;
  if (Take(parameters.input, key, &array) != S_OK) return S_FALSE;
  for (int32_t i = 0; i < array->Count(); ++i) {
    String text;
    RETURN_IF_FAILED(array->Get(i, &text));
    parameters.points.push_back(GuidOf(text).value_or(kNullGuid));
  }
  return S_OK;
}

HRESULT ReadOverrides(P& parameters, std::string_view key) {
  ComPtr<IJSONObject> object;
  if (Take(parameters.input, key, &object) != S_OK) return S_FALSE;
  RETURN_IF_FAILED(CreatePropertySet(parameters.attributeOverrides.Out()));
  return FromJSON(object, nullptr, parameters.attributeOverrides);
}

HRESULT ReadExtent(P& parameters, std::string_view key) {
  if (ComPtr<IJSONObject> object; Take(parameters.input, key, &object) == S_OK)
    return Readable(GuardedOut(&parameters.extent.emplace(), [&] { return ReadEnvelope(object); })) ? S_OK : S_FALSE;
  Shape box;
  const HRESULT read = Take(parameters.input, key, &box);
  if (read == S_OK) parameters.extent = box.Bounds();
  return read;
}

constexpr Key kCommon[] = {
    {c_gdbVersion, Filled<&P::gdbVersion>, Required},
    {c_sessionId, ReadSessionId, Required},
    {c_usePreviousEditMoment, Plain<&P::usePreviousEditMoment>},
    {c_returnServiceEditsInSourceSR, Plain<&P::returnServiceEditsInSourceSR>},
    {c_async, Plain<&P::async>},
};
constexpr Key kPreview[] = {{c_updateFeatures, Plain<&P::updateFeatures>, Exact}};

// Whatever chooses land is Exact: passed over, it would have the operation do more than was asked.
constexpr Key kRecord = {c_record, Record<&P::record>, Exact};
constexpr Key kReplacingRecord = {c_record, ReplacingRecord, Exact};
constexpr Key kRequiredRecord = {c_record, Record<&P::record>, Required};
constexpr Key kParents = {"parentParcels", ParcelList<&P::parcels>, Required};
constexpr Key kParcels = {"parcels", ParcelList<&P::parcels>, Required};
constexpr Key kParcelFeatures = {c_parcelFeatures, ParcelList<&P::parcels>, Required};
constexpr Key kTargetType = {"targetParcelType", Plain<&P::targetParcelType>, Required};
constexpr Key kTargetSubtype = {c_targetParcelSubtype, Plain<&P::targetParcelSubtype>, Required};
constexpr Key kAreaUnit = {c_defaultAreaUnit, AreaUnit, Exact};
constexpr Key kOverrides = {"attributeOverrides", ReadOverrides, Exact};

constexpr Key kBuild[] = {{"buildExtent", ReadExtent, Exact}, kRecord};
constexpr Key kMerge[] = {
    kParents, kReplacingRecord, kTargetType, {"mergeInto", Plain<&P::mergeInto>, Exact}, kAreaUnit, kOverrides,
};
constexpr Key kClip[] = {
    kParents,
    kReplacingRecord,
    {"clippingParcels", ParcelList<&P::clippingParcels>, Required},
    {"clippingGeometry", Plain<&P::clippingGeometry>, Exact},
    {"clipOption", Choice<&P::clipOption, clipOptions, parcels::kKeepBoth>, Exact},
    kAreaUnit,
};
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
constexpr Key kDuplicate[] = {
    kParcels,
    {"parcelFieldMap", ReadFieldMap, Exact},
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
constexpr Key kCreateSeeds[] = {{c_extent, ReadExtent, Exact}, kRecord};
constexpr Key kAnalyze[] = {
    {"analysisType", Choice<&P::analysisType, parcelAnalysisTypes, parcels::kWeightedAdjustment>, Required},
    {"convergenceTolerance", Plain<&P::convergenceTolerance>, Required},
    {c_parcelFeatures, ParcelList<&P::parcels>, Exact},
};
constexpr Key kApply[] = {
    {"movementTolerance", Plain<&P::movementTolerance>, Required},
    {"updateAttributes", Plain<&P::updateAttributes>},
};
constexpr Key kReconstruct[] = {{c_extent, ReadExtent, Required}};
constexpr Key kTransfer[] = {
    {"transferParcelFeature", ReadTransferParcel, Required},
    {c_sourceParcelFeatures, ParcelList<&P::sourceParcelFeatures>},
    {"targetParcelFeatures", ParcelList<&P::parcels>, Required},
    kReplacingRecord,
    kAreaUnit,
};
constexpr Key kFeatures[] = {kParcelFeatures};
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
template <const auto& own>
constexpr const Keys& kKeysOf = TableOf<kAll<kPreview, own>>;

}  // namespace

constinit const Keys kBuildKeys = kKeysOf<kBuild>, kMergeKeys = kKeysOf<kMerge>, kClipKeys = kKeysOf<kClip>,
                     kDivideKeys = kKeysOf<kDivide>, kCopyLinesKeys = kKeysOf<kCopyLines>,
                     kChangeTypeKeys = kKeysOf<kChangeType>, kDuplicateKeys = kKeysOf<kDuplicate>,
                     kDeleteKeys = kKeysOf<kDelete>, kAssignKeys = kKeysOf<kAssign>, kReassignKeys = kKeysOf<kReassign>,
                     kHistoryKeys = kKeysOf<kHistory>, kCreateSeedsKeys = kKeysOf<kCreateSeeds>,
                     kAnalyzeKeys = kKeysOf<kAnalyze>, kApplyKeys = kKeysOf<kApply>,
                     kReconstructKeys = kKeysOf<kReconstruct>, kTransferKeys = kKeysOf<kTransfer>,
                     kFeaturesKeys = kKeysOf<kFeatures>, kMergePointsKeys = TableOf<kAll<kMergePoints>>;

HRESULT ReadParameters(const Keys& keys, IJSONObject* input, Parameters* parameters) {
  const HRESULT read = keys.Read(input, parameters);
  if (read != E_PARAMETER_MISSING && read != E_PARAMETER_VALUE) return read;
  const std::string_view key = parameters->badKey;
  if (read == E_PARAMETER_VALUE && std::ranges::find(keys.names, key, &ParameterName::name)->need != Required)
    return RefuseParameter(read, key);
  return Refuse(E_PARAMETER_MISSING, Format("The parameter '%s' is missing or cannot be read.", key));
}

}  // namespace orvane::parcelfabric
