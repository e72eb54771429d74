#include "parcelfabric/operations.h"

#include <algorithm>

#include "parcelfabric/layer_ids.h"
#include "parcelfabric/point_preview.h"

namespace orvane::parcelfabric {
namespace {

template <class T>
const T* OrNull(const std::optional<T>& value) {
  return value ? &*value : nullptr;
}

HRESULT ConvertLayers(Request& request) {
  return ConvertLayerIDsToClassNames(request.server.Tables(), &request.parameters);
}

// By their texts: "3" and "03" differ.
HRESULT ValidateMerge(Request& request) {
  constexpr char kOneType[] = "Only one parent parcel type allowed";
  const Parcels& parents = request.parameters.parcels;
  if (std::ranges::adjacent_find(parents, std::not_equal_to(), &ParcelReference::layer) != parents.end())
    return request.trace.Report(RefuseWithDetail(kOneType), kOneType);
  return ConvertLayers(request);
}

HRESULT ValidateClip(Request& request) {
  return request.trace.Report(ConvertLayers(request), "Cannot update Parcel Layer ID");
}

HRESULT ValidateCopyLines(Request& request) {
  Parameters& p = request.parameters;
  // Here values go along only when they are asked for.
  for (std::optional<bool>* flag : {&p.useSourcePolygonAttributes, &p.useSourceLineAttributes})
    *flag = flag->value_or(false);
  return ConvertLayers(request);
}

HRESULT ValidateTransfer(Request& request) {
  if (request.parameters.sourceParcelFeatures) return ConvertLayers(request);
  return Refuse(E_INVALIDARG, Format("'%s' must be a list, if only an empty one.", c_sourceParcelFeatures));
}

HRESULT ValidateDivide(Request& request) {
  const HRESULT mapped = MapLayerIDToClassName(request.server.Tables(), &request.parameters.divideParcel.layer);
  return request.trace.Report(
      mapped, request.parameters.async ? "ConvertLayerIDToClassName failure" : "ConvertLayerIDToClassNames failed");
}

HRESULT Build(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.Build(OrNull(p.extent), p.record);
}

HRESULT Merge(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.Merge(p.parcels, p.record, p.targetParcelType.value(), p.mergeInto, p.defaultAreaUnit,
                      p.attributeOverrides);
}

HRESULT Clip(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.Clip(p.parcels, p.record, p.clippingParcels, OrNull(p.clippingGeometry), p.clipOption,
                     p.defaultAreaUnit);
}

HRESULT Divide(IParcelEditing&, const Parameters& p, Request& request) {
  std::string_view failedStep;
  const HRESULT divided = DivideParcelImpl(request.fabric, p, &failedStep);
  return request.trace.Report(divided, failedStep);
}

HRESULT CopyLines(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.CopyLinesToParcelType(p.parcels, p.record, p.markParentAsHistoric, p.useSourceLineAttributes.value(),
                                      p.useSourcePolygonAttributes.value(), p.targetParcelType.value(),
                                      p.targetParcelSubtype, p.attributeOverrides);
}

HRESULT ChangeType(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.ChangeParcelType(p.parcels, p.targetParcelType.value(), p.targetParcelSubtype);
}

HRESULT Duplicate(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.DuplicateParcels(p.parcels, p.targetParcelType.value(), p.targetParcelSubtype, p.repeatCount,
                                 p.updateField, p.startValue, p.incrementValue, p.record, p.parcelFieldMap);
}

HRESULT Delete(IParcelEditing& fabric, const Parameters& p, Request&) { return fabric.DeleteParcels(p.parcels); }

HRESULT Assign(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.AssignFeaturesToRecord(p.parcels, p.record,
                                       EqualNoCase(p.writeAttribute, parcelColumns::kRetiredByRecord));
}

HRESULT Reassign(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.ReassignFeaturesToRecord(p.sourceRecord, p.targetRecord, p.deleteSourceRecord);
}

HRESULT UpdateHistory(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.UpdateParcelHistory(p.parcels, p.setAsHistoric, p.record);
}

HRESULT CreateSeeds(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.CreateSeeds(OrNull(p.extent), p.record);
}

HRESULT Analyze(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.AnalyzeByLeastSquares(&p.parcels, p.analysisType, p.convergenceTolerance);
}

HRESULT Apply(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.ApplyLeastSquares(p.movementTolerance, p.updateAttributes);
}

HRESULT Reconstruct(IParcelEditing& fabric, const Parameters& p, Request& request) {
  int32_t count = 0;
  RETURN_IF_FAILED(fabric.ReconstructFromSeeds(p.extent.value(), &count));
  return request.answer->Add(c_reconstructedParcelCount, count);
}

HRESULT Transfer(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.TransferParcel(p.transferParcelFeature.value(), p.sourceParcelFeatures.value(), p.parcels, p.record,
                               p.defaultAreaUnit);
}

HRESULT SetLabels(IParcelEditing& fabric, const Parameters& p, Request&) {
  return fabric.SetParcelLineLabelPositions(p.parcels);
}

HRESULT Shrink(IParcelEditing& fabric, const Parameters& p, Request&) { return fabric.ShrinkToSeed(p.parcels); }

HRESULT MergePoints(IParcelEditing& fabric, const Parameters& p, Request& request) {
  PointMerge merge;
  RETURN_IF_FAILED(fabric.MergeParcelPoints(p.points, p.preservePointGuid, p.locationPointGuid, p.attributeOverrides,
                                            p.removeLines, !p.updateFeatures, &merge));
  return p.updateFeatures ? S_OK : AddPreview(request.server.Map(), merge, request.answer);
}

namespace Name = names::ParcelOperationName;

constexpr ParcelOperation kOperations[] = {
    {"build", "BuildOperation", Name::Build, kBuildKeys, Build, ConvertLayers},
    {"merge", "MergeOperation", Name::Merge, kMergeKeys, Merge, ValidateMerge},
    {"clip", "ClipOperation", Name::Clip, kClipKeys, Clip, ValidateClip},
    {"divide", "DivideOperation", Name::Divide, kDivideKeys, Divide, ValidateDivide},
    {"copyLinesToParcelType", "CopyLinesToParcelTypeOperation", Name::CopyLinesToParcelType, kCopyLinesKeys, CopyLines,
     ValidateCopyLines},
    {"changeParcelType", "ChangeParcelTypeOperation", Name::ChangeParcelType, kChangeTypeKeys, ChangeType,
     ConvertLayers},
    {"duplicateParcels", "DuplicateParcelsOperation", Name::DuplicateParcels, kDuplicateKeys, Duplicate, ConvertLayers},
    {"deleteParcels", "DeleteParcelsOperation", Name::DeleteParcels, kDeleteKeys, Delete, ConvertLayers},
    {"assignFeaturesToRecord", "AssignFeaturesToRecordOperation", Name::AssignFeaturesToRecord, kAssignKeys, Assign,
     ConvertLayers},
    {"reassignFeaturesToRecord", "ReassignFeaturesToRecordOperation", Name::ReassignFeaturesToRecord, kReassignKeys,
     Reassign, ConvertLayers},
    {"updateParcelHistory", "UpdateParcelHistoryOperation", Name::UpdateParcelHistory, kHistoryKeys, UpdateHistory,
     ConvertLayers},
    {"createSeeds", "CreateSeedsOperation", Name::CreateSeeds, kCreateSeedsKeys, CreateSeeds, ConvertLayers},
    {"analyzeByLeastSquaresAdjustment", "AnalyzeByLSAOperation", Name::AnalyzeByLeastSquaresAdjustment, kAnalyzeKeys,
     Analyze, ConvertLayers},
    {"applyLeastSquaresAdjustment", "ApplyLSAOperation", Name::ApplyLeastSquaresAdjustment, kApplyKeys, Apply,
     ConvertLayers},
    {"reconstructFromSeeds", "ReconstructFromSeedsOperation", Name::ReconstructFromSeeds, kReconstructKeys, Reconstruct,
     ConvertLayers},
    {"transferParcel", "TransferParcelOperation", Name::TransferParcel, kTransferKeys, Transfer, ValidateTransfer},
    {"setParcelLineLabelPosition", "SetParcelLineLabelPosition", Name::SetParcelLineLabelPosition, kFeaturesKeys,
     SetLabels, ConvertLayers},
    {"shrinkToSeed", "ShrinkToSeed", Name::ShrinkToSeed, kFeaturesKeys, Shrink, ConvertLayers},
    {"mergeParcelPoints", "MergeParcelPoints", Name::MergeParcelPoints, kMergePointsKeys, MergePoints, ConvertLayers},
};

}  // namespace

std::span<const ParcelOperation> ParcelOperations() { return kOperations; }

}  // namespace orvane::parcelfabric
