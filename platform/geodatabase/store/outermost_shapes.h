#pragma once

#include "com/hresult.h"

namespace kelvo {

class SqlText;
class Store;
struct DatasetEntry;

// Appends " FROM … WHERE …" with, among others, the rows whose shapes decide the extent of a class: a few where a
// spatial index tells which, else all.
void AppendOutermostRows(Store& store, const DatasetEntry& entry, SqlText* sql);

}  // namespace kelvo
