/*
 * Turns the JSON forms of applyEdits into one TableChanges for each table. FindEdits chooses where
 * the edits come from: an upload, the edits array of a service request, or the parameters of a
 * layer request. ReadChanges then checks each entry and moves its row lists into sources, and
 * GatherJSONEdits notes layer ids and a spatial reference before the tables go into the feed. A
 * null call.layer means the level of the service, which decides the permitted names, how the layer
 * is found, and whether splits and network edits are read.
 */
#include "edit/edit_answers.h"
#include "edit/gathering.h"
#include "edit/json_features.h"
#include "edit/network_requests.h"
#include "edit/rows/attachment_edits.h"
#include "geometry/encoding.h"
#include "geometry/parameters.h"
#include "json/vocabulary.h"
#include "layer/graphic_feature_layer.h"
#include "request/request_values.h"

namespace orvane {
namespace {

// CheckForms also uses this table for the objects under attachments and asset maps, so their adds,
// updates and deletes must be arrays as well.
constexpr std::pair<std::string_view, JSONKind> kEditMembers[] = {
    {"adds", JSONKind::array},   {"updates", JSONKind::array},      {"deletes", JSONKind::array},
    {"splits", JSONKind::array}, {"attachments", JSONKind::object}, {c_assetMaps, JSONKind::object},
};

constexpr ParameterName kSplitNames[] = {{c_objectId}, {c_geometry, kShapeNames}};
// Features tell of themselves as they are read.
constexpr ParameterName kLayerEditNames[] = {
    {c_id}, {c_adds}, {c_updates}, {c_deletes}, {"attachments", kAttachmentEditNames}, {c_assetMaps, kAssetEditNames}};
// ReadChanges reads splits and network edits at the level of the service alone, so a layer's
// upload is checked against kLayerEditNames without these.
constexpr ParameterName kOfServiceAlone[] = {{"splits", kSplitNames},
                                             {"divideGroupedObjects", kDivideNames},
                                             {"combineGroupedObjects", kCombineNames},
                                             {"DeleteAssociations", kAssociationNames}};
constexpr auto kServiceEditNames = Joined(kLayerEditNames, kOfServiceAlone);

std::vector<SplitEdit> ReadSplitEdits(IJSONArray* array, ISpatialReference* inSR) {
  std::vector<SplitEdit> splits;
  for (int32_t i = 0; array && i < array->Count(); ++i) {
    ComPtr<IJSONObject> split;
    array->Get(i, &split);
    const auto id = Member<int64_t>(split, c_objectId);
    const auto geometry = Member<ComPtr<IJSONObject>>(split, c_geometry);
    // One incomplete split refuses the request; it is not dropped from the list.
    if (!id || !geometry) Fail(E_INVALIDARG, "A split needs an objectId and a geometry.");
    Shape cutter = ReadShape(*geometry, GeometryType::Any);
    // A reference of the cutter's own wins, and inSR fills the gap alone.
    if (!cutter.reference) cutter.reference = inSR;
    splits.push_back({*id, MakeGeometry(std::move(cutter))});
  }
  return splits;
}

// Edits in another form would be left undone by a request that succeeds.
void CheckForms(IJSONObject* members, bool deletesMayBeText = false) {
  for (const auto& [key, kind] : kEditMembers) {
    if (!IsGiven(members, key) || members->Kind(key) == kind) continue;
    // With deletesMayBeText, "deletes":"1,2,3" passes and is parsed later as a list of ids. At the
    // level of the service the same text is refused, because ReadChanges does not read it there.
    const bool isIdList = deletesMayBeText && key == "deletes" && Member<String>(members, key);
    if (!isIdList) Fail(RefuseParameter(E_INVALIDARG, key));
  }
}

// They name features and files by global id.
void CheckAttachments(const ApplyEditsCall& call, IJSONObject* edits) {
  CheckForms(edits);
  const auto isFilled = [&](const char* key) {
    const ComPtr<IJSONArray> list = ArrayIn(edits, key);
    return list && list->Count() > 0;
  };
  const bool isEmpty = !isFilled("adds") && !isFilled("updates") && !isFilled("deletes");
  // Empty lists do no harm without global ids: {"adds":[]} passes, while one element in any of the
  // three lists needs useGlobalIds.
  if (!call.parameters.useGlobalIds && !isEmpty) Fail(RefuseParameter(E_INVALIDARG, "attachments"));
}

// Asset maps go with their feature, or make room for others: they cannot be deleted.
void CheckAssetMaps(IJSONObject* edits) {
  const ComPtr<IJSONArray> deletes = ArrayIn(edits, "deletes");
  // An empty deletes array passes; a filled one refuses the asset maps as a whole.
  if (deletes && deletes->Count() > 0) Fail(RefuseParameter(E_INVALIDARG, c_assetMaps));
  CheckForms(edits);
}

// Takes adds and updates out of `json`, so an entry can be read once. The layer has to be settled
// first, since both sources are opened against it.
TableChanges ReadChanges(const ApplyEditsCall& call, JSONTableEdits& json) {
  const bool isOfService = !call.layer;
  TableChanges changes;
  if (isOfService) {
    CheckNames(json.members, kServiceEditNames);
  } else if (!call.parameters.editsUploadId.empty()) {  // Else they are the request's own parameters.
    CheckNames(json.members, kLayerEditNames);
    // The rows of another layer have the same ids.
    if (Member<int32_t>(json.members, c_id).value_or(call.layer->id) != call.layer->id) {
      Fail(RefuseParameter(E_INVALIDARG, c_id));
    }
  }
  // An entry without an id is looked up as -1, which FindEditedLayer refuses if no table is found
  // for it.
  changes.layer = isOfService ? FindEditedLayer(call, Member<int32_t>(json.members, c_id).value_or(-1)) : call.layer;
  CheckForms(json.members, !isOfService);
  changes.adds = OpenJSONSource(*changes.layer, std::move(json.adds), call.answers, call.parameters.inSR);
  changes.updates = OpenJSONSource(*changes.layer, std::move(json.updates), call.answers, call.parameters.inSR);

  const String deletesText = isOfService ? "" : Member<String>(json.members, c_deletes).value_or("");
  ObjectIdList deletes = ParseObjectIdList(ArrayIn(json.members, "deletes"), deletesText);
  changes.deletes = std::move(deletes.ids);
  // What the parser rejects as object ids is taken for global ids. CheckDeletes must follow, as it
  // refuses a list that gave both kinds or the kind that useGlobalIds does not allow.
  changes.deletesGlobalIds = std::move(deletes.rejected);
  CheckDeletes(call, changes);

  changes.attachments = ObjectIn(json.members, "attachments");
  if (changes.attachments) CheckAttachments(call, changes.attachments);
  changes.assetMaps = ObjectIn(json.members, c_assetMaps);
  if (changes.assetMaps) CheckAssetMaps(changes.assetMaps);
  if (isOfService) {
    changes.splits = ReadSplitEdits(ArrayIn(json.members, "splits"), call.parameters.inSR);
    ReadNetworkEdits(json.members, changes);
  }
  return changes;
}

bool HasLayerEdits(const ApplyEditsParameters& parameters) {
  return parameters.adds || parameters.updates || parameters.deletes || !parameters.deletedIds.empty() ||
         parameters.attachments || parameters.assetMaps;
}

std::vector<JSONTableEdits> FindEdits(const ApplyEditsCall& call, uint64_t* uploadSize) {
  const ApplyEditsParameters& parameters = call.parameters;
  std::vector<JSONTableEdits> tables;
  if (const String& upload = parameters.editsUploadId; !upload.empty()) {
    // An upload takes precedence over edits in the request itself, and `uploadSize` is passed on
    // in this branch alone.
    if (!call.layer) return ReadUploadedServiceEdits(upload, uploadSize);
    tables.push_back(ReadUploadedLayerEdits(upload, uploadSize));
    return tables;
  }
  // A service request without an edits array gives no tables and is not refused here, unlike a
  // layer request without edits below.
  if (!call.layer) return TableEditsIn(parameters.edits);
  if (!HasLayerEdits(parameters)) {
    call.answers.RefuseWithText(
        500, "No edits ('adds', 'updates', 'deletes', 'attachment edits', or 'asset maps edits') were specified.");
  }
  // The whole input of the request stands as the one entry, with its other parameters among the
  // members. That is why ReadChanges checks names for a layer only when there is an upload.
  tables.push_back(TableEditsIn(parameters.input));
  return tables;
}

}  // namespace

GatheredEdits GatherJSONEdits(const ApplyEditsCall& call) {
  GatheredEdits edits;
  std::vector<TableChanges> tables;
  for (JSONTableEdits& entry : FindEdits(call, &edits.uploadSize)) {
    // The reference lasts until the next emplace_back, which may move the vector's elements, so it
    // must not be kept beyond this pass of the loop.
    const TableChanges& changes = tables.emplace_back(ReadChanges(call, entry));
    edits.layerIds.push_back(changes.layer->id);
    for (const EditSource* rows : {changes.adds.get(), changes.updates.get()}) {
      // The first source to name a reference wins, adds before updates and earlier tables before
      // later ones. If the first table has only updates in 4326 and the second has adds in 3857,
      // the result is 4326.
      if (rows && !edits.inputReference) edits.inputReference = rows->spatialReference;
    }
  }
  edits.feed = FeedOf(std::move(tables));
  return edits;
}

}  // namespace orvane
