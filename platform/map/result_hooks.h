#pragma once

#include <span>

#include "geodatabase/feature_writers.h"

// The rules of the feature service, applied to what the map service answers.
namespace kelvo {

struct LayerView;

// For rows whose cells show these fields of the view. Where no rules say more, it only brings dates into UTC.
HRESULT MakeResultHook(const LayerView& view, std::span<const Field> shown, RowHook* hook);

}  // namespace kelvo
