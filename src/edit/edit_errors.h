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

// Both add to `errors`. The default message, when there is one, is added if no description stands there afterwards.
void CollectEditErrors(const EditResults& results, std::string_view defaultMessage, EditErrors* errors);
// Of each table its adds, updates and deletes.
void CollectTableEditErrors(const TableEditResults& results, std::string_view defaultMessage, EditErrors* errors);

}  // namespace orvane
