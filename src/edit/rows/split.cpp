/*
 * Splits features of one layer along the geometries that a client sent. SplitFeatures collects the
 * ids, opens the table, finds out which of the features may be updated and then cuts those in the
 * order of the input. A missing geometry or a repeated id is refused before the table is opened,
 * so nothing has been cut by then. Cutters carries the spatial reference of the call from one
 * feature to the next.
 */
#include "edit/rows/split.h"

#include <unordered_set>

#include "edit/rows/client_rows.h"
#include "edit/rows/edit_steps.h"
#include "module/logged_step.h"

namespace orvane {
namespace {

constexpr std::string_view kSplit = "GraphicFeatureLayer::Split";

std::vector<int64_t> CollectIds(std::span<const SplitEdit> splits) {
  std::vector<int64_t> ids;
  std::unordered_set<int64_t> met;
  for (const SplitEdit& split : splits) {
    if (!split.geometry) Fail(E_INVALIDARG);
    // The insert reports false for an id it already holds, so the ids 7, 9, 7 are refused at the
    // third.
    if (!met.insert(split.objectId).second) {
      Fail(LogAndRefuse(E_FAIL, kSplit, "Splitting a feature multiple times in the same layer edit is not supported."));
    }
    ids.push_back(split.objectId);
  }
  return ids;
}

// The geometries of one call share a reference, which the first settles.
class Cutters {
 public:
  Cutters(const GraphicFeatureLayer& layer, const EditOptions& options) : m_layer(layer), m_options(options) {}

  Shape Read(const SplitEdit& split) {
    constexpr std::string_view kStep = "GraphicFeatureLayer::SetupAndValidateSpatialReferenceFromSplittingGeometry";
    Shape cutter = split.geometry->Get();
    // The exchange returns false only on the first call, so the reference is set up once. Only
    // splits within reach are read, hence the first of those settles it, not necessarily the first
    // of the input.
    if (!std::exchange(m_isSettled, true)) {
      m_reference = SetupInputReference(m_layer, kStep, cutter.reference, m_options);
    }
    // A geometry without a reference counts as lying in the map's, and passes only if that is the
    // same as the settled one.
    if (!cutter.reference) cutter.reference = MapReferenceOf(m_layer);
    if (!SameReference(cutter.reference, m_reference)) {
      Fail(LogAndRefuse(E_FAIL, kStep, "Differing spatial references detected in features."));
    }
    cutter.reference = m_reference;
    return cutter;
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

// A request may have many splits, and must learn which one is refused.
std::vector<ComPtr<IRow>> SplitRow(IRow* row, const Shape& cutter) {
  try {
    return row->Split(cutter);
  } catch (const HResultError& refusal) {
    // Database failures and refusals without text pass through unchanged. Others keep their code
    // and get the id in front, as in "Object 12: ...".
    if (refusal.code == E_DATABASE || refusal.text.empty()) throw;
    Fail(refusal.code, Format("Object %d: %s", row->Id(), refusal.text));
  }
}

void SplitFeature(const GraphicFeatureLayer& layer, ITable* table, const Shape& cutter, SplitEdit& split) {
  const ComPtr<IRow> row = table->GetRow(split.objectId);
  const std::vector<ComPtr<IRow>> made =
      Logged([&] { return SplitRow(row, cutter); }, kSplit,
             "Split failed for Feature/Object with ObjectID: %lld while splitting it for %s: %s.", split.objectId,
             layer.KindWord(), layer.name);
  // The list starts with one entry, the feature's own id: if 12 is split and the new rows are 40
  // and 41, it becomes 12, 40, 41. A failed split throws before this, so its results stay unset.
  std::vector<int64_t>& ids = split.results.emplace(1, split.objectId);
  for (const ComPtr<IRow>& piece : made) ids.push_back(piece->Id());
  if (!WillLog(kLogStep)) return;
  LogStep(kSplit,
          "Split succeeded for Feature/Object with ObjectID: %lld while splitting it for %s: %s.  Results: %s .",
          split.objectId, layer.KindWord(), layer.name, IdsText(ids));
}

}  // namespace

void SplitFeatures(const GraphicFeatureLayer& layer, std::span<SplitEdit> splits, const EditOptions& options,
                   EditOutcome& outcome) {
  if (splits.empty()) return;
  if (!TakesEdits(layer, EditKind::Create) || !layer.settings.allowGeometryUpdates) FailUnsupported(layer, "split");
  const std::vector<int64_t> ids = CollectIds(splits);
  const ComPtr<ITable> table = OpenTable(layer, kSplit, options);
  const IdSet updatable = FindUpdatableIds(layer, kSplit, options, ids);

  Cutters cutters(layer, options);
  for (SplitEdit& split : splits) {
    // A feature out of reach is skipped without an error here. Its unset results are the only sign
    // of it, and the caller has to look for them.
    if (updatable.Contains(split.objectId)) SplitFeature(layer, table, cutters.Read(split), split);
  }
  if (!updatable.IsEmpty()) outcome.editMoment = GetEditMoment(table);
}

}  // namespace orvane
