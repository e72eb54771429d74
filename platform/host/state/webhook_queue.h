#pragma once

#include <atomic>
#include <string_view>

#include "base/sqlite.h"
#include "com/date.h"

// Delivers the events that wait for subscribers.
namespace kelvo {

struct ServiceDefinition;

// Of event words joined by commas; unknown words count for nothing.
uint64_t WebhookBits(std::string_view events);

// One message for each subscriber of the service that wants one of the events.
void QueueWebhooks(SqliteConnection& database, const ServiceDefinition& service, uint64_t bits, std::string_view body,
                   Moment now);
// For whoever listens to the service of that name when the message is sent.
void QueueForAll(SqliteConnection& database, const String& service, uint64_t bits, std::string_view body, Moment now);

// Posts what is due at `now`, at least once. A message that was not taken comes again after 1, 2, 4 ... minutes, up to
// a day, and is given up after three days.
void DeliverWebhooks(SqliteConnection& database, const ServiceDefinition& service, Moment now,
                     const std::atomic<bool>& stop);

inline constexpr int64_t kWebhookLifetime = 3 * kMillisecondsPerDay;

}  // namespace kelvo
