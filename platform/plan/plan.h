#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "com/hresult.h"

// A plan says what a geodatabase shall have; docs/prepare.md tells its members. What is there stays, and what is
// missing is made: all of it or nothing. A failure's words name the place in the plan and the reason.
namespace kelvo {

class IWorkspace;

struct PlanResult {
  std::vector<String> made;   // a line for each thing that was made or changed; with none the file is untouched
  std::vector<String> hints;  // what the file lacks for the work that it seems to be meant for
};

// In one unit of work.
PlanResult ApplyPlan(IWorkspace* workspace, std::string_view plan);

// Called again and again during long work, with the rows written so far. False stops the work, and undoes it.
using PlanProgress = std::function<bool(int64_t rowsWritten)>;

// The same for a file, which is made when it does not exist. E_DATA_LOCKED while a server has it open.
PlanResult PrepareFile(std::string_view file, std::string_view plan, const PlanProgress& progress = {});

}  // namespace kelvo
