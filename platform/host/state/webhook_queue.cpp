/*
 * Stores webhook messages as rows and posts those that are due. A message is queued either for
 * each subscriber address or once without an address; DeliverWebhooks first turns the latter into
 * rows for each address, then goes through the subscribers and posts their rows in order of id. A
 * row is deleted or put off only after its post, so a process that dies in between leaves it to be
 * posted again.
 */
#include "host/state/webhook_queue.h"

#include <algorithm>
#include <map>

#include "base/hash.h"
#include "base/process.h"
#include "base/text.h"
#include "host/configuration.h"
#include "host/host_log.h"
#include "host/outbound/transfer.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

// For one post. The turn is checked before a post begins, so one that starts just before the 5
// seconds are over can stretch the turn to about 15.
constexpr int32_t kPatienceSeconds = 10;
// After that the next subscriber has its turn.
constexpr int64_t kTurnMilliseconds = 5'000;

struct Message {
  int64_t id;
  String body;
  Moment created;
  int64_t attempts;
};

// Other servers may share the state folder and have a service of that name, for other data and with other secrets.
String QueueOf(const ServiceDefinition& service) { return service.name + "\n" + service.map; }

// By address: one may be listed several times.
std::map<String, uint64_t> WantedEvents(const ServiceDefinition& service) {
  std::map<String, uint64_t> wanted;
  // Entries with one address are joined: wanted bits 1 and 4 make 5, and an event with both still
  // gives one message.
  for (const WebhookDefinition& subscriber : service.webhooks) wanted[subscriber.url] |= WebhookBits(subscriber.events);
  return wanted;
}

// A message for all becomes one for each subscriber that wants it.
void Distribute(SqliteConnection& database, const ServiceDefinition& service) {
  if (QueryNumber(database, "SELECT max(id) FROM webhook_message WHERE service = ? AND url = ''", service.name) == 0)
    return;
  // Copies and deletion take effect together. If the copies were saved alone, the next run would
  // distribute the same messages again.
  SqliteTransaction transaction(database);
  for (const auto& [url, bits] : WantedEvents(service)) {
    database.Execute(
        "INSERT INTO webhook_message(service, bits, url, body, created, next_try) SELECT ?1, bits, ?2, body, "
        "created, next_try FROM webhook_message WHERE service = ?3 AND url = '' AND bits & ?4 ORDER BY id",
        QueueOf(service), url, service.name, bits);
  }
  // This also drops the messages that no subscriber wants; they got no copy above.
  database.Execute("DELETE FROM webhook_message WHERE service = ? AND url = ''", service.name);
  transaction.Commit();
}

std::vector<Message> FindDue(SqliteConnection& database, const ServiceDefinition& service, const String& url,
                             Moment now) {
  // Read to the end before anything is posted, so that no query is open on the table while Settle
  // changes it. What exceeds the 1000 rows waits for a later run.
  std::vector<Message> messages;
  // None is put off for more than a day, unless the clock was ahead and has been set right.
  for (SqliteStatement row(database,
                           "SELECT id, body, created, attempts FROM webhook_message WHERE service = ?1 AND url = ?2 "
                           "AND next_try <= ?3 UNION ALL "
                           "SELECT id, body, created, attempts FROM webhook_message WHERE service = ?1 AND url = ?2 "
                           "AND next_try > ?3 + ?4 ORDER BY id LIMIT 1000",
                           QueueOf(service), url, now, kMillisecondsPerDay);
       row.Next();) {
    messages.push_back({row.Integer(0), String(row.Text(1)), row.Integer(2), row.Integer(3)});
  }
  return messages;
}

void Post(const WebhookDefinition& subscriber, const String& body, const std::atomic<bool>& stop) {
  // The address is the administrator's own, so it may be a private one.
  const int32_t status = Perform({.url = subscriber.url,
                                  .headers = {"Content-Type: application/json",
                                              "X-Signature: " + EncodeHex(HmacSha256(subscriber.secret, body))},
                                  .body = body,
                                  .mayReachPrivateAddresses = true,
                                  .timeoutSeconds = kPatienceSeconds,
                                  .stop = &stop})
                             .status;
  // Any 2xx is a success, such as 204; a redirect that comes back as 301 is a failure and is tried
  // again.
  if (status / 100 != 2) Fail(E_FAIL, Format("The subscriber answered %d.", status));
}

void Settle(SqliteConnection& database, const Message& message, bool delivered, Moment now) {
  // The wait doubles with each failure: 1 minute at 0 attempts, 8 at 3, and at 11 the 2048 minutes
  // are cut to a day. The shift stops at 20 to stay clear of overflow. A message goes as soon as
  // its next try would come after its lifetime; with punctual tries the thirteenth, after some 58
  // hours, is the last.
  const Moment next =
      now + std::min(kMillisecondsPerMinute << std::min<int64_t>(message.attempts, 20), kMillisecondsPerDay);
  if (delivered || next - message.created > kWebhookLifetime) {
    database.Execute("DELETE FROM webhook_message WHERE id = ?", message.id);
  } else {
    database.Execute("UPDATE webhook_message SET attempts = attempts + 1, next_try = ? WHERE id = ?", next, message.id);
  }
}

}  // namespace

uint64_t WebhookBits(std::string_view events) {
  uint64_t bits = 0;
  for (const String& word : Split(events, ",")) {
    bits |= static_cast<uint64_t>(CodeOfNoCase(webhookEditEvents, word).value_or(0));
  }
  return bits;
}

void QueueWebhooks(SqliteConnection& database, const ServiceDefinition& service, uint64_t bits, std::string_view body,
                   Moment now) {
  // All subscribers get their message or none does. The bits are stored whole, including those
  // that a subscriber did not ask for.
  SqliteTransaction transaction(database);
  for (const auto& [url, wantedBits] : WantedEvents(service)) {
    if ((bits & wantedBits) == 0) continue;
    database.Execute(
        "INSERT INTO webhook_message(service, bits, url, body, created, next_try) "
        "VALUES(?1, ?2, ?3, ?4, ?5, ?5)",
        QueueOf(service), bits, url, body, now);
  }
  transaction.Commit();
}

// The row carries the plain service name, not that of QueueOf, since the map is not known here.
// The first server to deliver for a service of that name distributes and removes it.
void QueueForAll(SqliteConnection& database, const String& service, uint64_t bits, std::string_view body, Moment now) {
  database.Execute("INSERT INTO webhook_message(service, bits, body, created, next_try) VALUES(?1, ?2, ?3, ?4, ?4)",
                   service, bits, body, now);
}

void DeliverWebhooks(SqliteConnection& database, const ServiceDefinition& service, Moment now,
                     const std::atomic<bool>& stop) {
  Distribute(database, service);
  for (const WebhookDefinition& subscriber : service.webhooks) {
    // A subscriber that is down costs one wait, not one for each message.
    HRESULT posted = S_OK;
    const std::vector<Message> messages = FindDue(database, service, subscriber.url, now);
    const int64_t end = MonotonicMilliseconds() + kTurnMilliseconds;
    for (const Message& message : messages) {
      // The time counts only while posts succeed. After a failure the loop runs on without
      // posting, so that the remaining messages are put off as well.
      if (Succeeded(posted) && MonotonicMilliseconds() >= end) break;
      if (Succeeded(posted)) posted = Guarded([&] { Post(subscriber, message.body, stop); });
      // A post broken off by the stop says nothing about the subscriber: the message keeps its
      // attempts and stays due. One that was delivered is still settled, or it would be sent
      // twice.
      if (stop && Failed(posted)) return;
      Settle(database, message, Succeeded(posted), now);
    }
    // The rest of an address often holds a secret.
    if (Failed(posted))
      WarnIfFailed(posted, Format("A webhook of %s for %s was not delivered", service.name, HostOfUrl(subscriber.url)));
  }
}

}  // namespace kelvo
