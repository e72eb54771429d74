#pragma once

#include <string_view>

#include "geodatabase/schema/catalogue.h"

// The ids of all versions of a class come from the sequence of its plain table.
namespace kelvo {

class Store;

// What every client can hold exactly.
inline constexpr int64_t kHighestObjectId = int64_t{1} << 52;

// Both inside a unit of work. No insert into a registered class is given these ids afterwards; of any other class
// only the stored rows count.
int64_t DrawIds(Store& store, const DatasetEntry& entry, int64_t count);
void RaiseSequence(Store& store, const DatasetEntry& entry, int64_t highest);

}  // namespace kelvo
