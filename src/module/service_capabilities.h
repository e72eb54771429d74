#pragma once

#include <string_view>

#include "module/platform.h"

namespace orvane {

// What a service allows, read from a list like "Query,Create,Sync".
struct ServiceCapabilities {
  ServiceCapabilities() = default;
  // Case, blanks round a word and unknown words do not count.
  explicit ServiceCapabilities(std::string_view text);

  // The words in the order of the members.
  String ToString() const;

  // Without all that changes data.
  ServiceCapabilities ForReading() const;

  bool operator==(const ServiceCapabilities&) const = default;

  bool canQuery = false;
  bool canCreate = false;
  bool canUpdate = false;
  bool canDelete = false;
  bool uploads = false;
  bool editing = false;
  bool sync = false;
  bool extract = false;
  bool changeTracking = false;
  bool sharedTemplateEditing = false;
  bool append = false;
};

}  // namespace orvane
