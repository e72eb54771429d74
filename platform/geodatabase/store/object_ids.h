#pragma once

#include <string_view>

#include "geodatabase/schema/catalogue.h"

// The ids of all versions of a class come from the sequence of its plain table.
namespace kelvo {

class Store;
class Table;

// What every client can hold exactly.
inline constexpr int64_t kHighestObjectId = int64_t{1} << 52;

// Both inside a unit of work. No insert into a registered class is given these ids afterwards; of any other class
// only the stored rows count.
int64_t DrawIds(Store& store, const DatasetEntry& entry, int64_t count);
void RaiseSequence(Store& store, const DatasetEntry& entry, int64_t highest);

// Of one reservation. Ids never come back, and many clients hold them in 32 bits.
inline constexpr int32_t kMostReservedIds = 10'000;

// As those of ITable.
int64_t ReserveIds(Table& table, std::string_view session, int32_t count);
void ReturnIds(Table& table, std::string_view session, int64_t first);

}  // namespace kelvo
