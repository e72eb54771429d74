#pragma once

#include <span>

#include "networks/topology.h"
#include "networks/validation/rules.h"

namespace kelvo::validation {

// Makes the error classes say what was found. An error that is found again keeps its row, and so its exception.
void WriteErrors(ITopology* topology, const Site& site, std::span<const Verdict> verdicts);

}  // namespace kelvo::validation
