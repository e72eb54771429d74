#pragma once

#include <memory>
#include <vector>

#include "host/webhooks.h"
#include "service/registry.h"

namespace orvane {

// For as long as it lives, each row that is written to a layer, a table or their attachments sets its webhook bit.
class TableEvents {
 public:
  // `webhooks` must outlive it.
  static HRESULT Listen(const OrvaneLayers& layers, WebhooksHelper& webhooks, std::unique_ptr<TableEvents>* events);
  ~TableEvents();

 private:
  HRESULT Advise(ITable* table, ITableEvents* sink);

  std::vector<std::pair<ComPtr<ITable>, ComPtr<ITableEvents>>> m_connections;
};

}  // namespace orvane
