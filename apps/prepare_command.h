#pragma once

#include <string_view>

// `orvane prepare DATA.gpkg PLAN.json`.
namespace orvane {

// Prints what it made. SIGINT and SIGTERM undo the work.
void RunPrepare(std::string_view data, std::string_view planFile);

}  // namespace orvane
