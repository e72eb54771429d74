#include "service/table_events.h"

#include "geodatabase/table.h"

namespace orvane {
namespace {

struct EventBits {
  uint64_t created, changed, deleted;
};
constexpr EventBits kRowBits = {1, 2, 4};
constexpr EventBits kAttachmentBits = {8, 16, 32};

class Sink : public Object<ITableEvents> {
 public:
  Sink(WebhooksHelper& webhooks, EventBits bits) : m_webhooks(webhooks), m_bits(bits) {}

  HRESULT OnCreate(IRow*) noexcept override { return m_webhooks.SetEditEvents({m_bits.created}); }
  HRESULT OnChange(IRow*) noexcept override { return m_webhooks.SetEditEvents({m_bits.changed}); }
  HRESULT OnDelete(IRow*) noexcept override { return m_webhooks.SetEditEvents({m_bits.deleted}); }

 private:
  WebhooksHelper& m_webhooks;
  EventBits m_bits;
};

}  // namespace

HRESULT TableEvents::Listen(const OrvaneLayers& layers, WebhooksHelper& webhooks,
                            std::unique_ptr<TableEvents>* events) {
  auto made = std::make_unique<TableEvents>();
  const auto rows = Make<Sink>(webhooks, kRowBits), attachments = Make<Sink>(webhooks, kAttachmentBits);
  for (const auto& [id, layer] : layers.GetDataObjectTables()) {
    RETURN_IF_FAILED(made->Advise(layer->source.table, rows));
    if (layer->attachments.table) RETURN_IF_FAILED(made->Advise(layer->attachments.table, attachments));
  }
  *events = std::move(made);
  return S_OK;
}

HRESULT TableEvents::Advise(ITable* table, ITableEvents* sink) {
  m_connections.emplace_back(table, sink);
  return table->Advise(sink);
}

TableEvents::~TableEvents() {
  for (const auto& [table, sink] : m_connections) table->Unadvise(sink);
}

}  // namespace orvane
