#include "edit/edit_errors.h"

namespace orvane {
namespace {

void AddFailures(const EditResults& results, EditErrors* errors) {
  for (const EditResult& result : results) {
    if (result.succeeded) continue;
    ++errors->failedCount;
    if (!result.description.empty()) errors->descriptions.push_back(result.description);
  }
}

void AddDefault(std::string_view message, EditErrors* errors) {
  if (errors->descriptions.empty() && !message.empty()) errors->descriptions.emplace_back(message);
}

}  // namespace

void CollectEditErrors(const EditResults& results, std::string_view defaultMessage, EditErrors* errors) {
  AddFailures(results, errors);
  AddDefault(defaultMessage, errors);
}

void CollectTableEditErrors(const TableEditResults& results, std::string_view defaultMessage, EditErrors* errors) {
  for (const TableEditResult& table : results) {
    for (const auto* list : {&table.addResults, &table.updateResults, &table.deleteResults}) {
      if (*list) AddFailures(**list, errors);
    }
  }
  AddDefault(defaultMessage, errors);
}

}  // namespace orvane
