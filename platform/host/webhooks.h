#pragma once

#include <set>
#include <string_view>

#include "com/date.h"
#include "com/variant.h"

namespace kelvo {

// The bits are those of webhookEditEvents.
struct WebhookEditEvents {
  uint64_t bits = 0;

  void SetEventBit(uint64_t bit) { bits |= bit; }
};

// Collects the edit events of one service object and queues them; the container delivers them.
class WebhooksHelper {
 public:
  // The values are those of the request environment. Empty `events` switches off. Collected bits are cleared. False,
  // and off, when events are wanted but no queue is named.
  bool Init(std::string_view events, const Variant& queueConnection, const Variant& queueId,
            std::string_view requestContextUrl);
  bool HasConfiguredEditEvents() const { return m_wanted != 0; }

  // Adds bits.
  void SetEditEvents(WebhookEditEvents events) { m_collected |= events.bits; }
  // Queues one message with the collected bits, if any, and clears them. A failure is logged and never harms an edit.
  void SendEventMessageToServerQueue(const std::set<int64_t>& generations, Moment moment);
  // After a rollback.
  void Clear() { m_collected = 0; }

 private:
  uint64_t m_wanted = 0;
  uint64_t m_collected = 0;
  String m_database;
  String m_service;
  String m_contextUrl;
};

}  // namespace kelvo
