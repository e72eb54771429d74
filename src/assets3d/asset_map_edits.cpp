/*
 * Applies a list of asset map edits by gathering them per feature and building one model for each
 * group. Scan checks the edits and collects their parents, FindParents makes groups for the
 * features that may be updated, and Accept sorts each edit into a group or refuses it. Build then
 * loads, converts, places and writes group by group inside AllOrNothing. Refusals of single edits
 * or features go into m_results, while thrown errors end the whole call.
 */
#include "assets3d/asset_map_edits.h"

#include <algorithm>

#include "assets3d/asset_request.h"
#include "geodatabase/controllers.h"
#include "layer/edit_call.h"
#include "layer/versioned_table.h"

namespace orvane {
namespace {

constexpr char kApplyAssetMapsEdits[] = "C3DObjectUtilities::ApplyAssetMapsEdits";

constexpr std::pair<std::string_view, EditErrorKind> kKindOfKey[] = {
    {c_globalId, EditErrorKind::GlobalIdMissing},
    {c_parentGlobalId, EditErrorKind::ParentGlobalIdMissing},
    {c_assetName, EditErrorKind::AssetNameMissing},
    {c_assetHash, EditErrorKind::AssetHashMissing},
};

EditResult Unreadable(std::string_view key, HRESULT cause, const AssetMapping& mapping) {
  const auto row = std::ranges::find(kKindOfKey, key, [](const auto& entry) { return entry.first; });
  // A key outside the table gives the general kind. The result carries the id read so far, except
  // when the global id itself was what could not be read.
  const EditErrorKind kind = row == std::end(kKindOfKey) ? EditErrorKind::Unreadable : row->second;
  return FailedEdit(kind, cause, -1, key == c_globalId ? "" : mapping.globalId);
}

EditResult Refused(EditErrorKind kind, const String& globalId, IJSONArray* details = nullptr) {
  EditResult result = EditResult::Failure(ErrorOf(kind), -1, globalId);
  result.details = details;
  return result;
}

EditResult Stored(const Asset& asset) {
  const ComPtr<IJSONObject> facts = MakeJSONObject();
  facts->Put(c_assetHash, asset.hash);
  facts->Put(c_assetName, asset.name);
  facts->Put(c_assetType, asset.type);
  EditResult result = EditResult::Success(-1, asset.globalId);
  result.details = MakeJSONArray();
  result.details->Put(facts);
  return result;
}

// A feature and its new asset maps.
struct Group {
  int64_t objectId = -1;
  String globalId;
  std::vector<AssetMapping> mappings;
};

// Picks the id under which a failed model is reported: the first 3D asset that was supplied and
// not generated, or the feature itself if there is none.
String FindSupplied3DAssetGlobalId(const Group& group) {
  for (const AssetMapping& mapping : group.mappings) {
    if (Is3DAssetType(mapping.assetType) && !mapping.IsGenerated()) return mapping.globalId;
  }
  return group.globalId;
}

class AssetMapEditor {
 public:
  AssetMapEditor(const GraphicFeatureLayer& layer, const EditOptions& options, bool mayReplace, ConvertedModels& models)
      : m_layer(layer),
        m_options(options),
        m_mayReplace(mayReplace && layer.settings.allowGeometryUpdates),
        m_models(models) {}

  EditOutcome Apply(IJSONArray* edits) {
    m_features = GetTableInVersionAndMoment(m_layer, kApplyAssetMapsEdits, m_options.gdbVersion, -1);
    const HRESULT opened = m_objects.Init(m_features);
    // A success code other than S_OK, such as S_FALSE, also counts as failure here. It is turned
    // into E_FAIL so that the error does not carry a code that means success.
    if (opened != S_OK) Fail(Failed(opened) ? opened : E_FAIL);
    Scan(edits);
    FindParents();
    for (const ComPtr<IJSONObject>& edit : m_edits) Accept(edit);
    AllOrNothing(m_features->GetWorkspace(), [&] {
      for (const Group& group : m_groups) Build(group);
    });
    EditOutcome outcome;
    // Must look at the results before they are moved out below. They do not follow the order of
    // the edits: refusals from Accept come first, then the results of the groups.
    if (std::ranges::any_of(m_results, &EditResult::succeeded)) outcome.editMoment = GetEditMoment(m_features);
    outcome.results = std::move(m_results);
    return outcome;
  }

 private:
  void Scan(IJSONArray* edits);
  void FindParents();
  void Accept(IJSONObject* edit);
  void Build(const Group& group);
  // Nothing for a feature that was abandoned.
  std::optional<AssetList> Load(const Group& group);
  void Place(const Group& group, ConvertedObject* object) const;
  void Abandon(const Group& group, const AssetMapping* culprit, EditErrorKind kind);

  const GraphicFeatureLayer& m_layer;
  const EditOptions& m_options;
  const bool m_mayReplace;
  ConvertedModels& m_models;
  ComPtr<ITable> m_features;
  Objects3D m_objects;
  std::vector<ComPtr<IJSONObject>> m_edits;
  // Holds the parents in the order of the edits, repeats included, but skips edits without one, so
  // its places do not match those of m_edits.
  std::vector<String> m_parents;
  // The features that the user may change, in the order of the edits, and their places by global id as it is stored.
  std::vector<Group> m_groups;
  std::map<String, size_t> m_groupOf;
  EditResults m_results;
};

void AssetMapEditor::Scan(IJSONArray* edits) {
  for (int32_t i = 0; i < edits->Count(); ++i) {
    ComPtr<IJSONObject>& edit = m_edits.emplace_back();
    if (!edits->Get(i, &edit)) Fail(E_FAIL, ErrorOf(EditErrorKind::AssetNoObject).text);
    const std::optional<String> parent = TextMember(edit, c_parentGlobalId);
    // An edit without a parent is left to Accept, which gives it a result of its own. A parent
    // that is no GUID fails the whole call instead.
    if (!parent) continue;
    if (!GuidOf(*parent)) Fail(E_INVALIDARG, Message(Msg::InvalidGuid, *parent));
    m_parents.push_back(GuidText(*GuidOf(*parent)));
  }
}

void AssetMapEditor::FindParents() {
  const std::vector<int64_t> ids = MapGlobalIdsToObjectIds(m_features, m_parents);
  const IdSet updatable = FindUpdatableIds(m_layer, kApplyAssetMapsEdits, m_options, ids);
  for (size_t i = 0; i < ids.size(); ++i) {
    // The index is taken before the group is added, so it is the group's place. For parents A, B,
    // A the third emplace fails and A keeps its one group. A feature that may not be updated gets
    // none, and Accept refuses its edits as if the parent were missing.
    if (!updatable.Contains(ids[i]) || !m_groupOf.emplace(m_parents[i], m_groups.size()).second) continue;
    m_groups.push_back({ids[i], m_parents[i]});
  }
}

// Puts the edit into the group of its feature, or gives it its result.
void AssetMapEditor::Accept(IJSONObject* edit) {
  AssetMapping mapping;
  String failedKey;
  if (const HRESULT read = ReadJSON(edit, &mapping, &failedKey); Failed(read)) {
    return m_results.push_back(Unreadable(failedKey, read, mapping));
  }
  if (mapping.assetType.empty()) mapping.assetType = AssetTypeOf(mapping.assetName);
  const auto group = m_groupOf.find(mapping.parentGlobalId);
  const std::optional<int32_t> size = m_objects.GetAssetSize(mapping.assetHash);
  // The parent is checked before the asset, so an edit that lacks both is reported for its parent.
  // An asset of size 0 passes, as only an absent size counts as missing.
  if (group == m_groupOf.end()) {
    m_results.push_back(Refused(EditErrorKind::ParentGlobalIdMissing, mapping.globalId));
  } else if (!size) {
    m_results.push_back(Refused(EditErrorKind::AssetMissing, mapping.globalId));
  } else {
    mapping.size = *size;
    m_groups[group->second].mappings.push_back(std::move(mapping));
  }
}

// Without a culprit all asset maps of the group are.
void AssetMapEditor::Abandon(const Group& group, const AssetMapping* culprit, EditErrorKind kind) {
  // The culprit is known by its address and must point into this group's mappings. If the second
  // of three is at fault, it gets `kind` and the other two Object3DNotStored.
  for (const AssetMapping& mapping : group.mappings) {
    const bool isCulprit = !culprit || culprit == &mapping;
    m_results.push_back(Refused(isCulprit ? kind : EditErrorKind::Object3DNotStored, mapping.globalId));
  }
}

std::optional<AssetList> AssetMapEditor::Load(const Group& group) {
  // Without the right to replace, one stored asset map is enough to refuse the whole group before
  // anything is loaded.
  if (!m_mayReplace && !m_objects.GetAssetMaps({&group.globalId, 1}).empty()) {
    Abandon(group, nullptr, EditErrorKind::SecondMainAsset);
    return std::nullopt;
  }
  AssetList assets;
  AssetLoader loader(m_objects);
  bool hasMain = false;
  for (const AssetMapping& mapping : group.mappings) {
    std::optional<Asset> asset = loader.Load(mapping.assetHash, mapping.assetName);
    // The exchange returns the old value and sets the flag, so the first main asset passes and a
    // second one abandons the group. If loading failed, the flag is not touched and the kind is
    // Unreadable.
    if (!asset || (asset->IsMain() && std::exchange(hasMain, true))) {
      Abandon(group, &mapping, asset ? EditErrorKind::SecondMainAsset : EditErrorKind::Unreadable);
      return std::nullopt;
    }
    // The loader is given only hash and name, so the id and the flags have to come from the edit.
    asset->globalId = mapping.globalId;
    asset->flags = mapping.flags;
    assets.push_back(std::move(*asset));
  }
  return assets;
}

// A box that has no place is the fault of this object alone.
void AssetMapEditor::Place(const Group& group, ConvertedObject* object) const {
  const ComPtr<IRow> feature = m_features->GetRow(group.objectId);
  try {
    Place3DObject(feature, object->bounds);
  } catch (const HResultError& error) {
    // Only an invalid geometry becomes an error of the object, which Build then reports. Others
    // are thrown on and end the call.
    if (error.code != E_INVALID_GEOMETRY) throw;
    object->errors = ErrorList(error.text);
  }
}

// A model with errors is not written: it would take the place of a good one.
void AssetMapEditor::Build(const Group& group) {
  if (group.mappings.empty()) return;
  const std::optional<AssetList> assets = Load(group);
  if (!assets) return;
  if (std::ranges::none_of(*assets, &Asset::IsMain)) {
    m_results.push_back(Refused(EditErrorKind::NoMainAsset, group.globalId));
  }

  ConvertedObject object = m_models.Convert(*assets);
  // Tried only on a model without errors, because Place may set object->errors and would overwrite
  // those of the conversion.
  if (!object.errors) Place(group, &object);
  if (object.errors) {
    constexpr EditErrorKind kKind = EditErrorKind::Object3DNotStored;
    m_results.push_back(Refused(kKind, FindSupplied3DAssetGlobalId(group), object.errors));
    for (const Asset& asset : *assets) m_results.push_back(Refused(kKind, asset.globalId, object.errors));
    return;
  }
  try {
    m_objects.WriteObject(group.globalId, &object.outputs);
  } catch (const HResultError& error) {
    // Unlike errors of the conversion, a global id that is already taken fails the whole call,
    // including groups built before this one.
    if (error.code != E_FIELD_VALUE) throw;
    Fail(E_INVALIDARG, Format("An asset map of %s has the global id of another.", group.globalId));
  }
  // Reports what was written and not what was asked for, so these results need not match the edits
  // one for one.
  for (const Asset& asset : object.outputs) m_results.push_back(Stored(asset));
}

}  // namespace

EditOutcome ApplyAssetMapsEdits(const GraphicFeatureLayer& layer, IJSONArray* edits, bool mayReplace,
                                const EditOptions& options, ConvertedModels& models) {
  return AssetMapEditor(layer, options, mayReplace, models).Apply(edits);
}

}  // namespace orvane
