#include "layer/edits/split.h"

#include <unordered_set>

#include "layer/edits/client_rows.h"
#include "layer/edits/edit_steps.h"
#include "layer/versioned_table.h"

namespace orvane {
namespace {

constexpr std::string_view kMethod = "GraphicFeatureLayer::Split";

HRESULT CollectIds(std::span<const SplitEdit> splits, std::vector<int64_t>* ids) {
  std::unordered_set<int64_t> met;
  for (const SplitEdit& split : splits) {
    if (!split.geometry) return E_INVALIDARG;
    if (!met.insert(split.objectId).second) {
      return LogAndRefuse(E_FAIL, kMethod,
                          "Splitting a feature multiple times in the same layer edit is not supported.");
    }
    ids->push_back(split.objectId);
  }
  return S_OK;
}

// The geometries of one call share a reference, which the first settles.
class Cutters {
 public:
  Cutters(const GraphicFeatureLayer& layer, const EditOptions& options) : m_layer(layer), m_options(options) {}

  HRESULT Read(const SplitEdit& split, Shape* cutter) {
    constexpr std::string_view kStep = "GraphicFeatureLayer::SetupAndValidateSpatialReferenceFromSplittingGeometry";
    *cutter = split.geometry->Get();
    if (!std::exchange(m_isSettled, true)) {
      RETURN_IF_FAILED(SetupInputReference(m_layer, kStep, cutter->reference, m_options, &m_reference));
    }
    if (!cutter->reference) cutter->reference = MapReferenceOf(m_layer);
    if (SameReference(cutter->reference, m_reference)) {
      cutter->reference = m_reference;
      return S_OK;
    }
    return LogAndRefuse(E_FAIL, kStep, "Differing spatial references detected in features.");
  }

 private:
  const GraphicFeatureLayer& m_layer;
  const EditOptions& m_options;
  bool m_isSettled = false;
  ComPtr<ISpatialReference> m_reference;
};

String IdsText(std::span<const int64_t> ids) {
  String text;
  for (int64_t id : ids) text += Format(text.empty() ? "%lld" : ",%lld", id);
  return text;
}

HRESULT SplitFeature(const GraphicFeatureLayer& layer, ITable* table, const Shape& cutter, SplitEdit* split) {
  ComPtr<IRow> row;
  std::vector<ComPtr<IRow>> made;
  RETURN_IF_FAILED(table->GetRow(split->objectId, row.Out()));
  if (const HRESULT result = row->Split(cutter, &made); Failed(result)) {
    return Logged(result, kMethod, "Split failed for Feature/Object with ObjectID: %lld while splitting it for %s: %s.",
                  split->objectId, layer.KindWord(), layer.name);
  }
  std::vector<int64_t>& ids = split->results.emplace(1, split->objectId);
  for (const ComPtr<IRow>& piece : made) ids.push_back(piece->Id());
  if (!WillLog(kLogStep)) return S_OK;
  LogStep(kMethod,
          "Split succeeded for Feature/Object with ObjectID: %lld while splitting it for %s: %s.  Results: %s .",
          split->objectId, layer.KindWord(), layer.name, IdsText(ids));
  return S_OK;
}

}  // namespace

HRESULT SplitFeatures(const GraphicFeatureLayer& layer, std::span<SplitEdit> splits, const EditOptions& options,
                      EditOutcome* outcome) {
  *outcome = {};
  if (splits.empty()) return S_OK;
  if (!TakesEdits(layer, EditKind::Create) || !layer.settings.allowGeometryUpdates)
    return RefuseOperation(layer, "split");
  std::vector<int64_t> ids;
  RETURN_IF_FAILED(CollectIds(splits, &ids));
  ComPtr<ITable> table;
  RETURN_IF_FAILED(GetTableInVersionAndMoment(layer, kMethod, options.gdbVersion, -1, table.Out()));
  IdSet updatable;
  RETURN_IF_FAILED(FindUpdatableIds(layer, kMethod, options, ids, &updatable));

  Cutters cutters(layer, options);
  for (SplitEdit& split : splits) {
    if (!updatable.Contains(split.objectId)) continue;
    Shape cutter;
    RETURN_IF_FAILED(cutters.Read(split, &cutter));
    RETURN_IF_FAILED(SplitFeature(layer, table, cutter, &split));
  }
  if (!updatable.IsEmpty()) outcome->editMoment = GetEditMoment(table);
  return S_OK;
}

}  // namespace orvane
