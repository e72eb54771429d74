/*
 * Gathers the features around one window of dirty areas, keeps them, and answers whether a shape
 * or box lies near those areas. A Site indexes its areas first; Dirty then asks Around for the
 * features within their bounds and keeps those that Meets finds close enough. Around reads a table
 * through FeatureReader only when no layer of that side covers the box. The pointers that Near and
 * Dirty give lead into those layers, so a layer must stay where it is and keep its features.
 */
#include "networks/validation/site.h"

#include <algorithm>

#include "base/log.h"
#include "geodatabase/each_row.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/stored.h"
#include "networks/parcels.h"
#include "networks/windows.h"

namespace kelvo::validation {
namespace {

// Must stay below Site::kMargin, or a layer just read would not satisfy the test in Around that
// looks for it.
constexpr double kNeighbourhood = 4;  // in tolerances

// The rules of a fabric see neither retired rows nor seeds.
class FeatureReader {
 public:
  FeatureReader(ITable* table, const Side& side) : m_table(table), m_info(table->Info()), m_side(side) {
    m_reference = table->GetSpatialReference();
    if (m_info->controller != DatasetType::ParcelFabric && m_info->controller2 != DatasetType::ParcelFabric) return;
    m_retired = m_info->fields.Find(parcelColumns::kRetiredByRecord);
    m_seed = m_info->fields.Find(parcelColumns::kIsSeed);
    m_floor = m_info->fields.Find(parcelColumns::kFloorOrder);
  }

  std::vector<Feature> Read(const Envelope& box) const {
    std::vector<Feature> features;
    ForEachRow(m_table, InBox(box), [&](const Cell* cells, int64_t id) {
      if (!IsSeen(cells)) return;
      Feature feature{.id = id, .floor = IntegerIn(cells, m_floor)};
      ReadStored(cells[m_info->shape].View(), m_reference, &feature.shape);
      feature.bounds = feature.shape.Bounds();
      if (!IsOutOfReach(feature)) features.push_back(std::move(feature));
    });
    std::ranges::sort(features, {}, &Feature::id);
    return features;
  }

 private:
  // Other programs store coordinates that are too large for any overlay. The row is named, and the others are judged.
  bool IsOutOfReach(const Feature& feature) const {
    // The maximum below is the greatest distance of an edge from zero: x from -5 to 3 and y from 2
    // to 7 give 7. Only from this limit on is the shape overlaid with itself, to see whether that
    // throws.
    constexpr double kSurelyWithin = 1e9;
    const Envelope& box = feature.bounds;
    if (std::max({-box.xMin, -box.yMin, box.xMax, box.yMax}) < kSurelyWithin) return false;
    try {
      Intersect(feature.shape, feature.shape, kAreaDimension);
      return false;
    } catch (const HResultError& failure) {
      FormattingLogger(kLogDegraded, "Validate", failure.code)
          .Log("Row %d of %s is not judged: %s", feature.id, m_info->name, failure.text);
      return true;
    }
  }

  // A missing column, a null and a cell of another kind all read as 0: floor 0, and no seed.
  static int64_t IntegerIn(const Cell* cells, int field) {
    return field >= 0 && cells[field].kind == Cell::Int ? cells[field].i : 0;
  }

  bool IsSeen(const Cell* cells) const {
    if (m_side.subtype != TopologyRule::kAllSubtypes) {
      // As for all other rules, a row without a code is of the default subtype.
      const int field = m_info->subtypeField;
      const bool hasCode = field >= 0 && !cells[field].IsNull();
      if ((hasCode ? IntegerIn(cells, field) : m_info->defaultSubtype) != m_side.subtype) return false;
    }
    return (m_retired < 0 || cells[m_retired].View().empty()) && IntegerIn(cells, m_seed) == 0;
  }

  ITable* m_table;
  TableInfoPtr m_info;
  Side m_side;
  ComPtr<ISpatialReference> m_reference;
  int m_retired = -1, m_seed = -1, m_floor = -1;
};

}  // namespace

std::vector<const Feature*> Layer::Near(const Envelope& place, double reach) const {
  std::vector<const Feature*> near;
  // The index numbers match, since Around adds the bounds in the order of the features.
  for (const size_t i : index.Meeting(place, reach)) near.push_back(&features[i]);
  return near;
}

// Needs at least one area, as the reference of the first gives the tolerance.
Site::Site(IWorkspace* workspace, std::vector<Shape> areas)
    : m_workspace(workspace), m_tolerance(TolerancesOf(areas.front().reference).xy) {
  for (Shape& shape : areas) {
    const Envelope bounds = shape.Bounds();
    // A 10 by 10 box around a triangle of half its area has 50 to spare and is no rectangle; at a
    // tolerance of 0.001 the gap must be below 0.000001.
    const bool isRectangle = bounds.Width() * bounds.Height() - kelvo::Area(shape) < m_tolerance * m_tolerance;
    m_index.Add(bounds);
    m_bounds.Union(bounds);
    m_areas.push_back({std::move(shape), bounds, isRectangle});
  }
}

bool Site::HasDirtyNear(const Envelope& box) const {
  return !m_index.Meeting(box, kNeighbourhood * m_tolerance).empty();
}

bool Site::Meets(const Shape& shape, double reach) const {
  const Envelope bounds = shape.Bounds();
  const std::vector<size_t> near = m_index.Meeting(bounds, reach);
  // Only in a rectangle does lying within the bounds prove lying within the area: the bounds of an
  // L also cover its notch. It is asked of all candidates first, as it needs no distance.
  const auto holds = [&](size_t i) { return m_areas[i].isRectangle && m_areas[i].bounds.Contains(bounds); };
  // NaN, where GEOS gave up, counts as near.
  const auto meets = [&](size_t i) { return !(Distance(m_areas[i].shape, shape) > reach); };
  return std::ranges::any_of(near, holds) || std::ranges::any_of(near, meets);
}

const DirtyFeatures& Site::Dirty(const Side& side) {
  const auto [entry, isNew] = m_dirty.try_emplace(side);
  DirtyFeatures& dirty = entry->second;
  if (!isNew) return dirty;
  for (const Feature& feature : Around(side, m_bounds).features) {
    if (!IsDirty(feature.shape)) continue;
    dirty.features.push_back(&feature);
    dirty.ids.Add(feature.id);
    dirty.bounds.Union(feature.bounds);
  }
  return dirty;
}

const Layer& Site::Around(const Side& side, const Envelope& box) {
  static const Layer kNothing;
  if (box.IsEmpty()) return kNothing;
  // A deque, since adding a layer at its end leaves references to the earlier ones valid.
  std::deque<Layer>& layers = m_layers[side];
  for (const Layer& layer : layers) {
    // At a tolerance of 0.001 a layer read for x from 0 to 100 spans -0.032 to 100.032. A box from
    // -0.02 to 100 is widened to begin at -0.024 and served by it; one from -0.03 would begin at
    // -0.034 and is read anew.
    if (layer.box.Contains(box.Widened(kNeighbourhood * m_tolerance))) return layer;
  }
  Layer& layer = layers.emplace_back();
  layer.box = box.Widened(kMargin * m_tolerance);
  layer.features = FeatureReader(m_workspace->OpenTable(side.classId), side).Read(layer.box);
  for (const Feature& feature : layer.features) layer.index.Add(feature.bounds);
  return layer;
}

bool Site::HasAnyIn(int32_t classId, const Envelope& box) const {
  // Asks the table and not a layer, so subtypes, retired rows and seeds count like any other row.
  QueryFilter filter = InBox(box);
  filter.count = 1;
  bool hasAny = false;
  ForEachRow(m_workspace->OpenTable(classId), std::move(filter), [&](IRow*) { hasAny = true; });
  return hasAny;
}

}  // namespace kelvo::validation
