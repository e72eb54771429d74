#pragma once

#include "com/hresult.h"

namespace kelvo {

class CachedStatement;
class Store;
struct DatasetEntry;

// A statement whose one column has, among others, the shapes that decide the extent of a class: a few where a spatial
// index tells which, else all.
HRESULT SelectOutermostShapes(Store& store, const DatasetEntry& entry, CachedStatement* shapes);

}  // namespace kelvo
