/*
 * Hands the queue's settings from the request's environment to the webhooks helper, a missing one
 * as an empty text; when Init declines, a warning is logged and the caller goes on.
 */
#include "request/webhook_queue.h"

#include "module/log.h"

namespace orvane {

void InitWebhookQueue(WebhooksHelper& webhooks, IPropertySet* environment, const WebhookKeys& keys,
                      std::string_view method) {
  const auto text = [&](const char* key) { return Property<String>(environment, key).value_or(""); };
  if (!webhooks.Init(text(keys.events), text(keys.queueConnection), text(keys.queueId), text(c_requestContextUrl))) {
    LogWarning(method, "Webhooks are off: their queue is not named.");
  }
}

}  // namespace orvane
