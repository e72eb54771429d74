#pragma once

#include <map>

#include "base/text.h"
#include "geodatabase/table.h"
#include "host/webhooks.h"
#include "module/connection_points.h"
#include "service/registry.h"

namespace orvane {

// Each row that is written to a layer, a table or their attachments sets its webhook bit and is told to the listeners.
class TableEvents {
 public:
  using Event = HRESULT (ITableEvents::*)(IRow*) noexcept;

  // `webhooks` and `listeners` must outlive it.
  TableEvents(const OrvaneLayers& layers, WebhooksHelper& webhooks, const ConnectionPoint& listeners);
  ~TableEvents();

  // Has the tables tell their rows only while there is a subscriber or a listener: it costs an object for each row.
  void ListenWhileWanted();

  // For a row that none of the service's own table objects has written.
  void Report(IRow* row, Event event) noexcept;

 private:
  struct Watched {
    ComPtr<ITable> table;
    ComPtr<ITableEvents> sink;
    bool isAdvised = false;
  };

  void StopListening() noexcept;

  WebhooksHelper& m_webhooks;
  const ConnectionPoint& m_listeners;
  // By name, so that a table that two layers show tells its rows once.
  std::map<String, Watched, NoCaseLess> m_tables;
};

}  // namespace orvane
