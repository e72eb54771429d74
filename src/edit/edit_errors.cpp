/*
 * Turns the results of failed edits into the lines of an error answer. Both collectors pass their
 * lists to one Gathering and call End once after the last, so that the default message and the
 * number of undone edits speak for all lists together.
 */
#include "edit/edit_errors.h"

#include "base/text.h"
#include "geodatabase/edits.h"

namespace orvane {
namespace {

// The object id is preferred, then the global id, then the place. Places count from 0 inside, so
// place 0 reads "Number 1 of the list".
String NameOf(const EditResult& result, size_t place) {
  if (result.objectId >= 0) return Format("Object %d", result.objectId);
  return result.globalId.empty() ? PlaceText(place + 1) : "Object " + result.globalId;
}

class Gathering {
 public:
  explicit Gathering(EditErrors* errors) : m_errors(*errors) {}

  void Add(const EditResults& results) {
    const int32_t undone = ErrorOf(EditErrorKind::RolledBack).code;
    for (size_t place = 0; place < results.size(); ++place) {
      const EditResult& result = results[place];
      if (result.succeeded) continue;
      // Undone edits count as failed too. With one row at fault and two rolled back, failedCount
      // is 3, with one line for the first and one that says 2 were undone.
      ++m_errors.failedCount;
      if (result.code == undone) {
        ++m_undone;
      } else if (!result.description.empty()) {
        // A result may carry its own place, which goes before its position in this list.
        m_errors.descriptions.push_back(NameOf(result, result.place.value_or(place)) + ": " + result.description);
      }
    }
  }

  void End(std::string_view defaultMessage) {
    // This has to precede the line on undone edits, which would make the list look filled and so
    // suppress the default message.
    if (m_errors.descriptions.empty() && !defaultMessage.empty()) m_errors.descriptions.emplace_back(defaultMessage);
    if (m_undone > 0) m_errors.descriptions.push_back(Format("The other edits, %d in number, were undone.", m_undone));
  }

 private:
  EditErrors& m_errors;
  int32_t m_undone = 0;
};

}  // namespace

String PlaceText(int64_t place) { return Format("Number %d of the list", place); }

void CollectEditErrors(const EditResults& results, std::string_view defaultMessage, EditErrors* errors) {
  Gathering gathering(errors);
  gathering.Add(results);
  gathering.End(defaultMessage);
}

void CollectTableEditErrors(const TableEditResults& results, std::string_view defaultMessage, EditErrors* errors) {
  Gathering gathering(errors);
  const auto addAll = [&](const auto& of) {
    for (const auto* list : {&of.addResults, &of.updateResults, &of.deleteResults}) {
      // A table may lack any of the three lists. Places start anew in each.
      if (*list) gathering.Add(**list);
    }
  };
  for (const TableEditResult& table : results) {
    addAll(table);
    if (table.attachmentEditsResults) addAll(*table.attachmentEditsResults);
  }
  gathering.End(defaultMessage);
}

}  // namespace orvane
