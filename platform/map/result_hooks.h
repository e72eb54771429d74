#pragma once

#include <functional>

#include "geodatabase/feature_writers.h"

namespace kelvo {

struct LayerView;

// An extension that forwards a request keeps its own rules for the values of a layer: their zone, markup, user names.
// While this lives, the map service's answers on this thread follow them.
class ResultHookScope {
 public:
  // For rows of one cell, which shows `field`; one without a name was computed. The hook may stay empty.
  // S_FALSE for a layer that the extension does not know.
  using Maker = std::function<HRESULT(int32_t layerId, const Field& field, RowHook* hook)>;

  explicit ResultHookScope(Maker maker);
  ResultHookScope(const ResultHookScope&) = delete;
  ResultHookScope& operator=(const ResultHookScope&) = delete;
  ~ResultHookScope();

 private:
  Maker m_maker;
  const Maker* m_outer;
};

// For rows whose cells show these fields of the view. Outside a scope it only brings dates into UTC.
HRESULT MakeResultHook(const LayerView& view, std::span<const Field> shown, RowHook* hook);

}  // namespace kelvo
