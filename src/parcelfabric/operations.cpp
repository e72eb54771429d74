/*
 * Ties the word in a request's address to the keys it may carry, the check before the edit and the
 * work inside it. The validate functions change the request's parameters in place, turning layer
 * ids into class names, and the execute functions then hand those parameters to the parcels
 * library. An execute function unwraps optional values with value(), so it relies on the key table
 * or on its validate function to have filled them. Results for the client go into the request's
 * answer.
 */
#include "parcelfabric/operations.h"

#include <algorithm>

#include "parcelfabric/divide.h"
#include "parcelfabric/layer_ids.h"
#include "parcelfabric/point_preview.h"

namespace orvane::parcelfabric {
namespace {

using parcels::Ledger;

// The pointer aims into the optional itself and lasts no longer than it. Here that is the
// request's own Parameters, which outlive the call. A value that was not sent becomes null.
template <class T>
const T* OrNull(const std::optional<T>& value) {
  return value ? &*value : nullptr;
}

// The validate step of the operations that have nothing to check beyond what the reading of their
// keys has checked.
void ConvertLayers(Request& request) { ConvertLayerIDsToClassNames(request.server.Tables(), request.parameters); }

// By their texts: "3" and "03" differ.
void ValidateMerge(Request& request) {
  // Looks for two neighbours with different layers; if there are none, all layers are equal. With
  // layers "3", "3", "5" the second and third differ and the request is refused, while an empty
  // list or a single parent passes. The test comes before the conversion, so it sees the ids as
  // they were sent.
  constexpr char kOneType[] = "Only one parent parcel type allowed";
  const Parcels& parents = request.parameters.parcels;
  if (std::ranges::adjacent_find(parents, std::not_equal_to(), &ParcelReference::layer) != parents.end())
    request.trace.Step(kOneType, [&] { RefuseWithDetail(kOneType); });
  ConvertLayers(request);
}

// The same conversion as elsewhere, wrapped in a step so that a failure is logged with this
// message before it is thrown on.
void ValidateClip(Request& request) {
  request.trace.Step("Cannot update Parcel Layer ID", [&] { ConvertLayers(request); });
}

// Both flags must hold a value afterwards, because CopyLines unwraps them with value(), which
// throws on an empty one. A flag sent as true stays true; one left out becomes false.
void ValidateCopyLines(Request& request) {
  Parameters& p = request.parameters;
  // Here values go along only when they are asked for.
  for (std::optional<bool>* flag : {&p.useSourcePolygonAttributes, &p.useSourceLineAttributes})
    *flag = flag->value_or(false);
  ConvertLayers(request);
}

// The key is not a required one in its table, so a request without it gets through the reading and
// is stopped here, with words that name the key. An empty list passes, since the optional then
// holds a list with nothing in it. Transfer relies on this when it calls value().
void ValidateTransfer(Request& request) {
  if (!request.parameters.sourceParcelFeatures)
    Fail(E_INVALIDARG, Format("'%s' must be a list, if only an empty one.", c_sourceParcelFeatures));
  ConvertLayers(request);
}

// Only the layer of divideParcel is mapped, as the keys of this operation read no other layer. The
// reference leads into the request's parameters, so the assignment changes what Divide later
// receives. Only the logged message depends on async, not the work.
void ValidateDivide(Request& request) {
  String& layer = request.parameters.divideParcel.layer;
  request.trace.Step(
      request.parameters.async ? "ConvertLayerIDToClassName failure" : "ConvertLayerIDToClassNames failed",
      [&] { layer = MapLayerIDToClassName(request.server.Tables(), layer); });
}

// Without a "buildExtent" the extent passed on is null.
void Build(const Ledger& ledger, const Parameters& p, Request&) { parcels::Build(ledger, OrNull(p.extent), p.record); }

// The target type is a required key of merge, so value() finds it filled. A "mergeInto" that was
// not sent arrives as the default Guid of Parameters.
void Merge(const Ledger& ledger, const Parameters& p, Request&) {
  parcels::Merge(ledger, {.parents = p.parcels,
                          .record = p.record,
                          .targetClass = p.targetParcelType.value(),
                          .into = p.mergeInto,
                          .areaUnit = p.defaultAreaUnit,
                          .overrides = p.attributeOverrides});
}

void Clip(const Ledger& ledger, const Parameters& p, Request&) {
  parcels::Clip(ledger, {.parents = p.parcels,
                         .record = p.record,
                         .clippers = p.clippingParcels,
                         .polygon = p.clippingGeometry,
                         .option = p.clipOption,
                         .areaUnit = p.defaultAreaUnit});
}

// The divide values are inherited members of Parameters, so it goes in whole, along with the trace
// for the log.
void Divide(const Ledger& ledger, const Parameters& p, Request& request) {
  DivideParcelImpl(ledger, p, &request.trace);
}

// Here value() rests on two things: the target type is a required key, and ValidateCopyLines has
// filled both flags. A subtype that was not sent goes on as -1.
void CopyLines(const Ledger& ledger, const Parameters& p, Request&) {
  parcels::CopyLinesToParcelType(ledger, {.parents = p.parcels,
                                          .record = p.record,
                                          .targetClass = p.targetParcelType.value(),
                                          .subtype = p.targetParcelSubtype,
                                          .retireParents = p.markParentAsHistoric,
                                          .lineAttributes = p.useSourceLineAttributes.value(),
                                          .polygonAttributes = p.useSourcePolygonAttributes.value(),
                                          .overrides = p.attributeOverrides});
}

void ChangeType(const Ledger& ledger, const Parameters& p, Request&) {
  parcels::ChangeParcelType(ledger, p.parcels, p.targetParcelType.value(), p.targetParcelSubtype);
}

void Duplicate(const Ledger& ledger, const Parameters& p, Request&) {
  parcels::DuplicateParcels(ledger, {.parcels = p.parcels,
                                     .record = p.record,
                                     .targetClass = p.targetParcelType.value(),
                                     .subtype = p.targetParcelSubtype,
                                     .count = p.repeatCount,
                                     .updateField = p.updateField,
                                     .start = p.startValue,
                                     .increment = p.incrementValue,
                                     .fields = p.parcelFieldMap});
}

void Delete(const Ledger& ledger, const Parameters& p, Request&) { parcels::DeleteParcels(ledger, p.parcels); }

// The last argument is a flag: true if "writeAttribute" names the column of the retiring record,
// in any case of letters, and false for all other texts.
void Assign(const Ledger& ledger, const Parameters& p, Request&) {
  parcels::AssignFeaturesToRecord(ledger, p.parcels, p.record,
                                  EqualNoCase(p.writeAttribute, parcelColumns::kRetiredByRecord));
}

void Reassign(const Ledger& ledger, const Parameters& p, Request&) {
  parcels::ReassignFeaturesToRecord(ledger, p.sourceRecord, p.targetRecord, p.deleteSourceRecord);
}

// Mind the order: the flag stands before the record here, and the record may be left out.
void UpdateHistory(const Ledger& ledger, const Parameters& p, Request&) {
  parcels::UpdateParcelHistory(ledger, p.parcels, p.setAsHistoric, p.record);
}

void CreateSeeds(const Ledger& ledger, const Parameters& p, Request&) {
  parcels::CreateSeeds(ledger, OrNull(p.extent), p.record);
}

void Analyze(const Ledger& ledger, const Parameters& p, Request&) {
  parcels::AnalyzeByLeastSquares(ledger, p.parcels, p.analysisType, p.convergenceTolerance);
}

void Apply(const Ledger& ledger, const Parameters& p, Request&) {
  parcels::ApplyLeastSquares(ledger, p.movementTolerance, p.updateAttributes);
}

// Unlike Build, this needs an extent: its key is required, so value() finds one. The count that
// comes back goes into the answer.
void Reconstruct(const Ledger& ledger, const Parameters& p, Request& request) {
  request.answer->Put("reconstructedParcelCount", parcels::ReconstructFromSeeds(ledger, p.extent.value()));
}

// The targets come from parcels, because "targetParcelFeatures" is read into that field. The
// sources are there because ValidateTransfer has refused a request without them.
void Transfer(const Ledger& ledger, const Parameters& p, Request&) {
  parcels::TransferParcel(ledger, {.parcel = p.transferParcelFeature.value(),
                                   .sources = p.sourceParcelFeatures.value(),
                                   .targets = p.parcels,
                                   .record = p.record,
                                   .areaUnit = p.defaultAreaUnit});
}

void SetLabels(const Ledger& ledger, const Parameters& p, Request&) {
  parcels::SetParcelLineLabelPositions(ledger, p.parcels);
}

void Shrink(const Ledger& ledger, const Parameters& p, Request&) { parcels::ShrinkToSeed(ledger, p.parcels); }

// The library's preview flag is the opposite of updateFeatures. With updateFeatures false the
// merged points go into the answer; with true the answer gets nothing here.
void MergePoints(const Ledger& ledger, const Parameters& p, Request& request) {
  const parcels::MergedPoints merged = parcels::MergeParcelPoints(ledger, {.points = p.points,
                                                                           .preserve = p.preservePointGuid,
                                                                           .location = p.locationPointGuid,
                                                                           .overrides = p.attributeOverrides,
                                                                           .removeLines = p.removeLines,
                                                                           .preview = !p.updateFeatures});
  if (!p.updateFeatures) AddPreview(request.server, merged, request.answer);
}

// A row holds only a reference to its keys, so this table can be constexpr although the key tables
// are defined in another source file. A new operation needs a row, a key table and a validate
// function that leaves class names in place of layer ids, since execute converts none.
constexpr ParcelOperation kOperations[] = {
    {"build", "BuildOperation", "Build", kBuildKeys, Build, ConvertLayers},
    {"merge", "MergeOperation", "Merge", kMergeKeys, Merge, ValidateMerge},
    {"clip", "ClipOperation", "Clip", kClipKeys, Clip, ValidateClip},
    {"divide", "DivideOperation", "Divide", kDivideKeys, Divide, ValidateDivide},
    {"copyLinesToParcelType", "CopyLinesToParcelTypeOperation", "CopyLinesToParcelType", kCopyLinesKeys, CopyLines,
     ValidateCopyLines},
    {"changeParcelType", "ChangeParcelTypeOperation", "ChangeParcelType", kChangeTypeKeys, ChangeType, ConvertLayers},
    {"duplicateParcels", "DuplicateParcelsOperation", "DuplicateParcels", kDuplicateKeys, Duplicate, ConvertLayers},
    {"deleteParcels", "DeleteParcelsOperation", "DeleteParcels", kDeleteKeys, Delete, ConvertLayers},
    {"assignFeaturesToRecord", "AssignFeaturesToRecordOperation", "AssignFeaturesToRecord", kAssignKeys, Assign,
     ConvertLayers},
    {"reassignFeaturesToRecord", "ReassignFeaturesToRecordOperation", "ReassignFeaturesToRecord", kReassignKeys,
     Reassign, ConvertLayers},
    {"updateParcelHistory", "UpdateParcelHistoryOperation", "UpdateParcelHistory", kHistoryKeys, UpdateHistory,
     ConvertLayers},
    {"createSeeds", "CreateSeedsOperation", "CreateSeeds", kCreateSeedsKeys, CreateSeeds, ConvertLayers},
    {"analyzeByLeastSquaresAdjustment", "AnalyzeByLSAOperation", "Analyze By LSA", kAnalyzeKeys, Analyze,
     ConvertLayers},
    {"applyLeastSquaresAdjustment", "ApplyLSAOperation", "Apply LSA", kApplyKeys, Apply, ConvertLayers},
    {"reconstructFromSeeds", "ReconstructFromSeedsOperation", "ReconstructFromSeeds", kReconstructKeys, Reconstruct,
     ConvertLayers},
    {"transferParcel", "TransferParcelOperation", "TransferParcel", kTransferKeys, Transfer, ValidateTransfer},
    {"setParcelLineLabelPosition", "SetParcelLineLabelPosition", "SetParcelLineLabelPosition", kFeaturesKeys, SetLabels,
     ConvertLayers},
    {"shrinkToSeed", "ShrinkToSeed", "ShrinkToSeed", kFeaturesKeys, Shrink, ConvertLayers},
    {"mergeParcelPoints", "MergeParcelPoints", "MergeParcelPoints", kMergePointsKeys, MergePoints, ConvertLayers},
};

}  // namespace

// The span looks at a static array, so it stays valid as long as the program runs.
std::span<const ParcelOperation> ParcelOperations() { return kOperations; }

}  // namespace orvane::parcelfabric
