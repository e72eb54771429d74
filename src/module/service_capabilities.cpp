/*
 * Turns a comma-separated list into flags and back through one table of words and member pointers,
 * so that reading and writing agree. Reading only sets flags, so order and repeats do not matter:
 * "sync,QUERY,sync" is written back as "Query,Sync".
 */
#include "module/service_capabilities.h"

#include "base/text.h"

namespace orvane {

namespace {

struct CapabilityWord {
  std::string_view word;
  bool ServiceCapabilities::* flag;
};

// The order of the rows is the order of the words in ToString. A flag without a row would be
// neither read nor written.
constexpr CapabilityWord kWords[] = {
    {"Query", &ServiceCapabilities::canQuery},
    {"Create", &ServiceCapabilities::canCreate},
    {"Update", &ServiceCapabilities::canUpdate},
    {"Delete", &ServiceCapabilities::canDelete},
    {"Uploads", &ServiceCapabilities::uploads},
    {"Editing", &ServiceCapabilities::editing},
    {"Sync", &ServiceCapabilities::sync},
    {"Extract", &ServiceCapabilities::extract},
    {"ChangeTracking", &ServiceCapabilities::changeTracking},
    {"SharedTemplateEditing", &ServiceCapabilities::sharedTemplateEditing},
    {"Append", &ServiceCapabilities::append},
};

}  // namespace

ServiceCapabilities::ServiceCapabilities(std::string_view text) {
  for (const String& item : Split(text, ",")) {
    for (const auto& [word, flag] : kWords) {
      if (EqualNoCase(item, word)) this->*flag = true;
    }
  }
}

String ServiceCapabilities::ToString() const {
  String text;
  for (const auto& [word, flag] : kWords) {
    if (this->*flag) text.append(text.empty() ? "" : ",").append(word);
  }
  return text;
}

// Query, Sync, Extract and ChangeTracking stay as they were: "Query,Editing,Sync" becomes
// "Query,Sync".
ServiceCapabilities ServiceCapabilities::ForReading() const {
  ServiceCapabilities reading = *this;
  reading.canCreate = reading.canUpdate = reading.canDelete = reading.editing = false;
  reading.uploads = reading.append = reading.sharedTemplateEditing = false;
  return reading;
}

}  // namespace orvane
