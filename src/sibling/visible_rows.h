#pragma once

#include <optional>

#include "geodatabase/feature_writers.h"
#include "map/layer_view.h"
#include "module/platform.h"

// A sibling server shows of a layer what a query would show the same caller, and no more: its definition, its hidden
// fields and the ownership of rows hold, and values come out as the feature service writes them.
namespace orvane {

// Null for a service without one. E_OPERATION_NOT_ENABLED where it has not started, and with `toQuery` where it lets
// the caller query nothing.
ComPtr<IUnknown> FindFeatureService(IMapServer* map, bool toQuery = true);

class VisibleRows {
 public:
  // `outputReference` may be null. E_OPERATION_NOT_ENABLED where the feature service lets the caller query nothing.
  VisibleRows(IMapServer* map, int32_t layerId, ISpatialReference* outputReference);

  const LayerView& View() const { return m_view; }
  // With the datum transformation to the layer's.
  ISpatialReference* OutputReference() const { return m_outputReference; }
  // The visible rows with their visible fields, in whatever state of the layer's table it is used.
  QueryFilter Filter() const;
  // The same rows with their object ids alone.
  QueryFilter IdFilter() const;
  // Takes rows that the filter has found, and writes them as features with arcs, heights and measures.
  FeatureJSON FeatureWriter(JSONWriter& writer) const;

 private:
  LayerView m_view;
  ComPtr<ISpatialReference> m_outputReference;
  FeatureFormat m_format;
  RowHook m_hook;
};

}  // namespace orvane
