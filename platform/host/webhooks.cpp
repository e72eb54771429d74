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

String RunningExtension() {
  const RequestScope* scope = RequestScope::Current();
  return Property<String>(scope ? scope->Properties() : nullptr, kExtensionTypeKey).value_or(kMapServerType);
}

}  // namespace

HRESULT WebhooksHelper::Init(std::string_view events, const Variant& queueConnection, const Variant& queueId,
                             std::string_view requestContextUrl) {
  m_database = queueConnection.Text();
  m_service = queueId.Text();
  m_contextUrl = requestContextUrl;
  m_collected = 0;
  m_wanted = WebhookBits(events);
  if (m_wanted == 0 || (!m_database.empty() && !m_service.empty())) return S_OK;
  m_wanted = 0;
  return E_INVALIDARG;
}

HRESULT WebhooksHelper::SetEditEvents(WebhookEditEvents events) {
  m_collected |= events.bits;
  return S_OK;
}

HRESULT WebhooksHelper::SendEventMessageToServerQueue(const std::set<int64_t>& generations, Moment moment) {
  const uint64_t bits = std::exchange(m_collected, 0);
  if ((bits & m_wanted) == 0) return S_OK;
  const HRESULT queued = Guarded([&] {
    SqliteConnection* database = nullptr;
    RETURN_IF_FAILED(OpenHostDatabase(m_database, &database));
    const RequestScope* scope = RequestScope::Current();
    const String base = Property<String>(scope ? scope->Properties() : nullptr, kHostUrlKey).value_or(m_contextUrl);
    const String body = MessageBody(base + ServiceUrlPath(m_service, RunningExtension()), bits, generations, moment);
    // A caller in the process knows the queue, but not who listens.
    const ServiceDefinition* service = RequestScope::Service();
    return service && !service->webhooks.empty() ? QueueWebhooks(*database, *service, bits, body, PresentMoment())
                                                 : QueueForAll(*database, m_service, bits, body, PresentMoment());
  });
  WarnIfFailed(queued, "A webhook message could not be queued");
  return S_OK;
}

}  // namespace kelvo
