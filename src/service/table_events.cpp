#include "service/table_events.h"

#include "geodatabase/cursor.h"
#include "service/edit_events.h"

namespace orvane {
namespace {

struct EventBits {
  uint64_t created, changed, deleted;
};
constexpr EventBits kRowBits = {kRowsCreated, kRowsChanged, kRowsDeleted};
constexpr EventBits kAttachmentBits = {kAttachmentsAdded, kAttachmentsChanged, kAttachmentsDeleted};

// Not the service itself: a table holds its sinks, and the service its tables.
class Sink : public Object<ITableEvents> {
 public:
  Sink(WebhooksHelper& webhooks, const ConnectionPoint& listeners, EventBits bits)
      : m_webhooks(webhooks), m_listeners(listeners), m_bits(bits) {}

  HRESULT OnCreate(IRow* row) noexcept override { return Pass(row, &ITableEvents::OnCreate, m_bits.created); }
  HRESULT OnChange(IRow* row) noexcept override { return Pass(row, &ITableEvents::OnChange, m_bits.changed); }
  HRESULT OnDelete(IRow* row) noexcept override { return Pass(row, &ITableEvents::OnDelete, m_bits.deleted); }

 private:
  HRESULT Pass(IRow* row, TableEvents::Event event, uint64_t bit) noexcept {
    m_listeners.Tell<ITableEvents>([&](ITableEvents& listener) { Ignore((listener.*event)(row)); });
    m_webhooks.SetEditEvents({bit});
    return S_OK;
  }

  WebhooksHelper& m_webhooks;
  const ConnectionPoint& m_listeners;
  EventBits m_bits;
};

}  // namespace

TableEvents::TableEvents(const OrvaneLayers& layers, WebhooksHelper& webhooks, const ConnectionPoint& listeners)
    : m_webhooks(webhooks), m_listeners(listeners) {
  const auto rows = Make<Sink>(webhooks, listeners, kRowBits);
  const auto attachments = Make<Sink>(webhooks, listeners, kAttachmentBits);
  for (const auto& [id, layer] : layers.GetDataObjectTables()) {
    // An attachment table that is published itself counts as a table.
    m_tables[layer->source.table->Name()] = {layer->source.table, rows};
    if (ITable* table = layer->attachments.table) m_tables.try_emplace(table->Name(), Watched{table, attachments});
  }
}

TableEvents::~TableEvents() { StopListening(); }

void TableEvents::ListenWhileWanted() {
  if (!m_webhooks.HasConfiguredEditEvents() && m_listeners.GetSinks().empty()) {
    return StopListening();
  }
  for (auto& [name, watched] : m_tables) {
    if (!watched.isAdvised) watched.table->Advise(watched.sink);
    watched.isAdvised = true;
  }
}

void TableEvents::StopListening() noexcept {
  for (auto& [name, watched] : m_tables) {
    if (std::exchange(watched.isAdvised, false)) watched.table->Unadvise(watched.sink);
  }
}

void TableEvents::Report(IRow* row, Event event) noexcept {
  if (!row) return;
  if (const auto found = m_tables.find(row->GetTable()->Name()); found != m_tables.end())
    Ignore((*found->second.sink.*event)(row));
}

}  // namespace orvane
