/*
 * Gathers the edit events of a service as bits and queues them as one JSON message in the host
 * database. Init fixes the wanted events and the queue, edits then add bits, and sending takes
 * them all at once. The body is complete when it is queued, so a later delivery needs nothing from
 * the request.
 */
#include "host/webhooks.h"

#include "host/configuration.h"
#include "host/environment.h"
#include "host/host_log.h"
#include "host/state/databases.h"
#include "host/state/webhook_queue.h"
#include "json/vocabulary.h"
#include "json/writer.h"

namespace kelvo {
namespace {

String MessageBody(std::string_view serviceUrl, uint64_t bits, const std::set<int64_t>& generations, Moment moment) {
  JSONWriter writer;
  writer.StartObject();
  writer.Write("service", serviceUrl);
  writer.StartArray("events");
  for (const CodeText& event : webhookEditEvents) {
    if (bits & static_cast<uint64_t>(event.code)) writer.Write({}, event.text);
  }
  writer.EndArray();
  writer.StartArray("serverGens");
  for (const int64_t generation : generations) writer.Write({}, generation);
  writer.EndArray();
  writer.Write("editMoment", moment);
  writer.EndObject();
  return writer.TakeText();
}

}  // namespace

bool WebhooksHelper::Init(std::string_view events, const Variant& queueConnection, const Variant& queueId,
                          std::string_view requestContextUrl) {
  m_database = queueConnection.Text();
  m_service = queueId.Text();
  m_contextUrl = requestContextUrl;
  m_collected = 0;
  m_wanted = WebhookBits(events);
  if (m_wanted == 0 || (!m_database.empty() && !m_service.empty())) return true;
  // With nothing wanted, later sends return early and do not touch the unnamed queue.
  m_wanted = 0;
  return false;
}

void WebhooksHelper::SendEventMessageToServerQueue(const std::set<int64_t>& generations, Moment moment) {
  // Cleared before anything can fail or return, so that these events do not slip into the message
  // of the next edit.
  const uint64_t bits = std::exchange(m_collected, 0);
  // One wanted event is enough, and the body then lists all that were collected: with bits 6 and
  // wanted 4, both 2 and 4 are reported.
  if ((bits & m_wanted) == 0) return;
  const HRESULT queued = Guarded([&] {
    SqliteConnection& database = OpenHostDatabase(m_database);
    IPropertySet* environment = GetServerEnvironment();
    const String extension = Property<String>(environment, kExtensionTypeKey).value_or(kMapServerType);
    const String base = Property<String>(environment, kHostUrlKey).value_or(m_contextUrl);
    const String body = MessageBody(base + ServiceUrlPath(m_service, extension), bits, generations, moment);
    // A caller in the process knows the queue, but not who listens.
    const ServiceDefinition* service = RequestScope::Service();
    if (service && !service->webhooks.empty()) {
      QueueWebhooks(database, *service, bits, body, NowMoment());
    } else {
      QueueForAll(database, m_service, bits, body, NowMoment());
    }
  });
  WarnIfFailed(queued, "A webhook message could not be queued");
}

}  // namespace kelvo
