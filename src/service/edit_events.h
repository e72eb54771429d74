#pragma once

#include <cstdint>

namespace orvane {

// What subscribers of webhooks are told.
enum EditEvent : uint64_t {
  kRowsCreated = 1,
  kRowsChanged = 2,
  kRowsDeleted = 4,
  kAttachmentsAdded = 8,
  kAttachmentsChanged = 16,
  kAttachmentsDeleted = 32,
};

}  // namespace orvane
