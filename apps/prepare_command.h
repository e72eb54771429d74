#pragma once

#include <string_view>

#include "com/hresult.h"

// `orvane prepare DATA.gpkg PLAN.json`.
namespace orvane {

// Prints what it made. SIGINT and SIGTERM undo the work; a failure has its words in the error information.
kelvo::HRESULT RunPrepare(std::string_view data, std::string_view planFile);

}  // namespace orvane
