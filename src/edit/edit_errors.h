#pragma once

#include <vector>

#include "module/table_edit.h"

// Gathers the reasons of failed edits for an error answer.
namespace orvane {

// What an error answer tells of the edits that failed.
struct EditErrors {
  int32_t failedCount = 0;
  std::vector<String> descriptions;
};

// Names a row that has no id, so that a client finds it among thousands. The first is number 1.
String PlaceText(int64_t place);

// Both add to `errors`: a line for each edit that was at fault, which names its row, and one for all that were undone
// with it. The default message, when there is one, stands where no edit was at fault.
void CollectEditErrors(const EditResults& results, std::string_view defaultMessage, EditErrors* errors);
// Of each table its rows and its attachments.
void CollectTableEditErrors(const TableEditResults& results, std::string_view defaultMessage, EditErrors* errors);

}  // namespace orvane
