#pragma once

// The lists in which uploads and downloads in JSON hold the changes of a table.

#include <utility>

#include "geodatabase/history.h"
#include "json/vocabulary.h"
#include "module/platform.h"

namespace orvane {

inline constexpr std::pair<Change, const char*> kEditLists[] = {
    {Change::Insert, c_adds}, {Change::Update, c_updates}, {Change::Delete, "deleteIds"}};

}  // namespace orvane
