#include "edit/edit_answers.h"
#include "edit/gathering.h"
#include "edit/json_features.h"
#include "edit/network_requests.h"
#include "geometry/encoding.h"
#include "json/vocabulary.h"
#include "layer/graphic_feature_layer.h"
#include "request/request_values.h"

namespace orvane {
namespace {

constexpr std::pair<std::string_view, JSONKind> kEditMembers[] = {
    {"adds", JSONKind::array},   {"updates", JSONKind::array},      {"deletes", JSONKind::array},
    {"splits", JSONKind::array}, {"attachments", JSONKind::object}, {gAssetMaps, JSONKind::object},
};

HRESULT ReadSplitEdits(IJSONArray* array, std::vector<SplitEdit>* splits) {
  for (int32_t i = 0; array && i < array->Count(); ++i) {
    ComPtr<IJSONObject> split;
    Ignore(array->Get(i, split.Out()));
    const auto id = Member<int64_t>(split, c_objectId);
    const auto geometry = Member<ComPtr<IJSONObject>>(split, c_geometry);
    if (!id || !geometry) return Refuse(E_INVALIDARG, "A split needs an objectId and a geometry.");
    Shape shape;
    RETURN_IF_FAILED(ReadShape(*geometry, GeometryType::Any, &shape));
    RETURN_IF_FAILED(MakeGeometry(std::move(shape), splits->emplace_back(SplitEdit{*id}).geometry.Out()));
  }
  return S_OK;
}

// Edits in another form would be left undone by a request that succeeds.
HRESULT CheckForms(IJSONObject* members, bool deletesMayBeText = false) {
  for (const auto& [key, kind] : kEditMembers) {
    if (!IsGiven(members, key) || members->Kind(key) == kind) continue;
    const bool isIdList = deletesMayBeText && key == "deletes" && Member<String>(members, key);
    if (!isIdList) return RefuseParameter(E_INVALIDARG, key);
  }
  return S_OK;
}

// They name features and files by global id.
HRESULT CheckAttachments(const ApplyEditsCall& call, IJSONObject* edits) {
  RETURN_IF_FAILED(CheckForms(edits));
  const auto isFilled = [&](const char* key) {
    const ComPtr<IJSONArray> list = ArrayIn(edits, key);
    return list && list->Count() > 0;
  };
  const bool isEmpty = !isFilled("adds") && !isFilled("updates") && !isFilled("deletes");
  return call.parameters.useGlobalIds || isEmpty ? S_OK : RefuseParameter(E_INVALIDARG, "attachments");
}

// Asset maps go with their feature, or make room for others: they cannot be deleted.
HRESULT ReadAssetMaps(IJSONObject* members, ComPtr<IJSONObject>* edits) {
  *edits = Member<ComPtr<IJSONObject>>(members, gAssetMaps).value_or(nullptr);
  if (!*edits) return S_OK;
  const ComPtr<IJSONArray> deletes = ArrayIn(*edits, "deletes");
  return deletes && deletes->Count() > 0 ? RefuseParameter(E_INVALIDARG, gAssetMaps) : CheckForms(*edits);
}

HRESULT ReadChanges(const ApplyEditsCall& call, JSONTableEdits& json, TableChanges* changes) {
  const bool isOfService = !call.layer;
  changes->layer = call.layer;
  if (isOfService) {
    RETURN_IF_FAILED(FindEditedLayer(call, Member<int32_t>(json.members, c_id).value_or(-1), &changes->layer));
  }
  RETURN_IF_FAILED(CheckForms(json.members, !isOfService));
  RETURN_IF_FAILED(OpenJSONSource(*changes->layer, std::move(json.adds), call.answers, &changes->adds));
  RETURN_IF_FAILED(OpenJSONSource(*changes->layer, std::move(json.updates), call.answers, &changes->updates));

  const String deletesText = isOfService ? "" : Member<String>(json.members, c_deletes).value_or("");
  ObjectIdList deletes = ParseObjectIdList(ArrayIn(json.members, "deletes"), deletesText);
  changes->deletes = std::move(deletes.ids);
  changes->deletesGlobalIds = std::move(deletes.rejected);
  RETURN_IF_FAILED(CheckDeletes(call, *changes));

  changes->attachments = Member<ComPtr<IJSONObject>>(json.members, "attachments").value_or(nullptr);
  if (changes->attachments) RETURN_IF_FAILED(CheckAttachments(call, changes->attachments));
  RETURN_IF_FAILED(ReadAssetMaps(json.members, &changes->assetMaps));
  if (!isOfService) return S_OK;
  RETURN_IF_FAILED(ReadSplitEdits(ArrayIn(json.members, "splits"), &changes->splits));
  return ReadNetworkEdits(json.members, changes);
}

bool HasLayerEdits(const ApplyEditsParameters& parameters) {
  return parameters.adds || parameters.updates || parameters.deletes || !parameters.deletedIds.empty() ||
         parameters.attachments || parameters.assetMaps;
}

HRESULT FindEdits(const ApplyEditsCall& call, std::vector<JSONTableEdits>* tables, uint64_t* uploadSize) {
  const ApplyEditsParameters& parameters = call.parameters;
  if (const String& upload = parameters.editsUploadId; !upload.empty()) {
    return call.layer ? ReadUploadedEdits(upload, &tables->emplace_back(), uploadSize)
                      : ReadUploadedEdits(upload, tables, uploadSize);
  }
  if (!call.layer) {
    *tables = TableEditsIn(parameters.edits);
    return S_OK;
  }
  if (!HasLayerEdits(parameters)) {
    return call.answers.RefuseWithText(
        500, "No edits ('adds', 'updates', 'deletes', 'attachment edits', or 'asset maps edits') were specified.");
  }
  tables->push_back(TableEditsIn(parameters.input));
  return S_OK;
}

}  // namespace

HRESULT GatherJSONEdits(const ApplyEditsCall& call, GatheredEdits* edits) {
  std::vector<JSONTableEdits> entries;
  RETURN_IF_FAILED(FindEdits(call, &entries, &edits->uploadSize));
  std::vector<TableChanges> tables;
  for (JSONTableEdits& entry : entries) {
    TableChanges& changes = tables.emplace_back();
    RETURN_IF_FAILED(ReadChanges(call, entry, &changes));
    edits->layerIds.push_back(changes.layer->id);
    for (const EditSource* rows : {changes.adds.get(), changes.updates.get()}) {
      if (rows && !edits->inputReference) edits->inputReference = rows->spatialReference;
    }
  }
  edits->feed = FeedOf(std::move(tables));
  return S_OK;
}

}  // namespace orvane
