#pragma once

#include <map>
#include <vector>

#include "com/events.h"
#include "module/platform.h"

// How an object lets callers listen to it. All of it is for one thread.
namespace orvane {

// The sinks of one outgoing interface. Its enumerators see sinks come and go.
class ConnectionPoint final : public Object<IConnectionPoint> {
 public:
  using Sinks = std::map<uint32_t, ComPtr<IUnknown>>;

  ConnectionPoint(IConnectionPointContainer* container, const Guid& iid) : m_container(container), m_iid(iid) {}

  // By cookie; each answers the point's interface.
  const Sinks& GetSinks() const { return m_sinks; }

  // A sink may advise or unadvise while it is called.
  template <class Interface>
  void Tell(auto call) const {
    for (auto next = m_sinks.begin(); next != m_sinks.end();) {
      const uint32_t cookie = next->first;
      if (const auto sink = query<Interface>(next->second)) call(*sink);
      next = m_sinks.upper_bound(cookie);
    }
  }

  HRESULT GetConnectionInterface(Guid* iid) noexcept override;
  // E_UNEXPECTED when the point has outlived its container.
  HRESULT GetConnectionPointContainer(IConnectionPointContainer** container) noexcept override;
  HRESULT Advise(IUnknown* sink, uint32_t* cookie) noexcept override;
  HRESULT Unadvise(uint32_t cookie) noexcept override;
  // OLE_E_NOCONNECTION without sinks.
  HRESULT EnumConnections(IEnumConnections** connections) noexcept override;

 private:
  friend class ConnectionPointContainer;

  IConnectionPointContainer* m_container;
  Guid m_iid;
  Sinks m_sinks;
  uint32_t m_nextCookie = 100;
};

// Listed among the interfaces of the object that callers listen to.
class ConnectionPointContainer : public IConnectionPointContainer {
 public:
  // OLE_E_NOCONNECTION without points.
  HRESULT EnumConnectionPoints(IEnumConnectionPoints** points) noexcept override;
  HRESULT FindConnectionPoint(const Guid& iid, IConnectionPoint** point) noexcept override;

 protected:
  ~ConnectionPointContainer();

  // The point lives at least as long as the container.
  ConnectionPoint& AddConnectionPoint(const Guid& iid);

 private:
  std::vector<ComPtr<ConnectionPoint>> m_points;
};

}  // namespace orvane
