#include "module/connection_points.h"

#include <optional>

namespace orvane {
namespace {

struct SinksOfPoint {
  using Interface = IEnumConnections;
  using Item = ConnectData;

  // The position is a cookie, so that it stays good whichever sinks go.
  std::optional<Item> Take(size_t* position) const {
    const auto found = point->GetSinks().lower_bound(static_cast<uint32_t>(*position));
    if (found == point->GetSinks().end()) return std::nullopt;
    *position = found->first + 1;
    return Item{found->second, found->first};
  }
  static IUnknown* ObjectOf(const Item& item) { return item.sink; }

  ComPtr<ConnectionPoint> point;
};

struct PointsOfContainer {
  using Interface = IEnumConnectionPoints;
  using Item = IConnectionPoint*;

  std::optional<Item> Take(size_t* position) const {
    if (*position == points.size()) return std::nullopt;
    return points[(*position)++].Get();
  }
  static IUnknown* ObjectOf(Item item) { return item; }

  ComPtr<IConnectionPointContainer> owner;
  std::vector<ComPtr<ConnectionPoint>> points;
};

template <class Source>
class Enumerator final : public Object<typename Source::Interface> {
 public:
  explicit Enumerator(Source source, size_t position = 0) : m_source(std::move(source)), m_position(position) {}

  HRESULT Next(uint32_t count, typename Source::Item* items, uint32_t* fetched) noexcept override {
    if (!items || (!fetched && count > 1)) return E_POINTER;
    uint32_t taken = 0;
    for (; taken < count; ++taken) {
      const auto item = m_source.Take(&m_position);
      if (!item) break;
      Source::ObjectOf(*item)->AddRef();
      items[taken] = *item;
    }
    if (fetched) *fetched = taken;
    return taken == count ? S_OK : S_FALSE;
  }

  HRESULT Skip(uint32_t count) noexcept override {
    for (; count > 0; --count) {
      if (!m_source.Take(&m_position)) return S_FALSE;
    }
    return S_OK;
  }

  HRESULT Reset() noexcept override {
    m_position = 0;
    return S_OK;
  }

  HRESULT Clone(typename Source::Interface** copy) noexcept override {
    return Guarded([&] { return Make<Enumerator>(m_source, m_position).CopyTo(copy); });
  }

 private:
  Source m_source;
  size_t m_position;
};

}  // namespace

HRESULT ConnectionPoint::GetConnectionInterface(Guid* iid) noexcept {
  if (!iid) return E_POINTER;
  *iid = m_iid;
  return S_OK;
}

HRESULT ConnectionPoint::GetConnectionPointContainer(IConnectionPointContainer** container) noexcept {
  RETURN_IF_FAILED(ComPtr(m_container).CopyTo(container));
  return m_container ? S_OK : E_UNEXPECTED;
}

HRESULT ConnectionPoint::Advise(IUnknown* sink, uint32_t* cookie) noexcept {
  if (!cookie) return E_POINTER;
  *cookie = 0;
  const auto listener = query<IUnknown>(sink, m_iid);
  if (!listener) return CONNECT_E_CANNOTCONNECT;
  return Guarded([&] {
    m_sinks.emplace(m_nextCookie, listener);
    *cookie = m_nextCookie++;
    return S_OK;
  });
}

HRESULT ConnectionPoint::Unadvise(uint32_t cookie) noexcept {
  if (cookie == 0) return E_INVALIDARG;
  // Released only once it is out of the map: its destructor may call again.
  const Sinks::node_type removed = m_sinks.extract(cookie);
  return removed ? S_OK : CONNECT_E_NOCONNECTION;
}

HRESULT ConnectionPoint::EnumConnections(IEnumConnections** connections) noexcept {
  if (!connections) return E_POINTER;
  *connections = nullptr;
  if (m_sinks.empty()) return OLE_E_NOCONNECTION;
  return Guarded([&] { return Make<Enumerator<SinksOfPoint>>(SinksOfPoint{this}).CopyTo(connections); });
}

ConnectionPointContainer::~ConnectionPointContainer() {
  for (const ComPtr<ConnectionPoint>& point : m_points) point->m_container = nullptr;
}

ConnectionPoint& ConnectionPointContainer::AddConnectionPoint(const Guid& iid) {
  return *m_points.emplace_back(Make<ConnectionPoint>(this, iid));
}

HRESULT ConnectionPointContainer::EnumConnectionPoints(IEnumConnectionPoints** points) noexcept {
  if (!points) return E_POINTER;
  *points = nullptr;
  if (m_points.empty()) return OLE_E_NOCONNECTION;
  return Guarded([&] { return Make<Enumerator<PointsOfContainer>>(PointsOfContainer{this, m_points}).CopyTo(points); });
}

HRESULT ConnectionPointContainer::FindConnectionPoint(const Guid& iid, IConnectionPoint** point) noexcept {
  if (!point) return E_POINTER;
  *point = nullptr;
  for (const ComPtr<ConnectionPoint>& own : m_points) {
    if (own->m_iid == iid) return own.CopyTo(point);
  }
  return E_NOINTERFACE;
}

}  // namespace orvane
