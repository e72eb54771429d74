#pragma once

#include "geodatabase/table_info.h"
#include "json/document.h"
#include "module/platform.h"

namespace orvane {

// The shorter description that a system layer or table of a network has, made from the one that any layer would get.
ComPtr<IJSONObject> AsSystemLayerDescription(IJSONObject* full, const TableInfo& table);

}  // namespace orvane
