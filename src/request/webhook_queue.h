#pragma once

#include "base/property_set.h"
#include "host/webhooks.h"
#include "json/vocabulary.h"
#include "module/platform.h"

// Every server that edits tells the service's subscribers, through the queue that the request's environment names.
namespace orvane {

// The properties of the environment that name it.
struct WebhookKeys {
  const char *events, *queueId, *queueConnection;
};
inline constexpr WebhookKeys kServerWebhookKeys = {c_QVWebhookEvents, c_queueId, c_queueConnection};

// Also drops the bits that an earlier request left behind, and switches off what is no longer configured. `method` is
// for the log.
void InitWebhookQueue(WebhooksHelper& webhooks, IPropertySet* environment, const WebhookKeys& keys,
                      std::string_view method);

}  // namespace orvane
