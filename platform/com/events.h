#pragma once

#include <cstdint>

#include "com/unknown.h"

// Connection points: how an object tells listeners of its events.
namespace kelvo {

struct IConnectionPoint;

// `sink` carries a reference when it comes from IEnumConnections::Next.
struct ConnectData {
  IUnknown* sink = nullptr;
  uint32_t cookie = 0;
};

// In both enumerators Next and Skip give S_FALSE when fewer than `count` were left.
struct IEnumConnections : IUnknown {
  static constexpr Guid kIids[] = {"B196B287-BAB4-101A-B69C-00AA00341D07"_guid};

  virtual HRESULT Next(uint32_t count, ConnectData* connections, uint32_t* fetched) noexcept = 0;
  virtual HRESULT Skip(uint32_t count) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Clone(IEnumConnections** copy) noexcept = 0;
};

struct IEnumConnectionPoints : IUnknown {
  static constexpr Guid kIids[] = {"B196B285-BAB4-101A-B69C-00AA00341D07"_guid};

  virtual HRESULT Next(uint32_t count, IConnectionPoint** points, uint32_t* fetched) noexcept = 0;
  virtual HRESULT Skip(uint32_t count) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Clone(IEnumConnectionPoints** copy) noexcept = 0;
};

struct IConnectionPointContainer : IUnknown {
  static constexpr Guid kIids[] = {"B196B284-BAB4-101A-B69C-00AA00341D07"_guid};

  virtual HRESULT EnumConnectionPoints(IEnumConnectionPoints** points) noexcept = 0;
  // E_NOINTERFACE when there is none for that interface.
  virtual HRESULT FindConnectionPoint(const Guid& iid, IConnectionPoint** point) noexcept = 0;
};

struct IConnectionPoint : IUnknown {
  static constexpr Guid kIids[] = {"B196B286-BAB4-101A-B69C-00AA00341D07"_guid};

  virtual HRESULT GetConnectionInterface(Guid* iid) noexcept = 0;
  virtual HRESULT GetConnectionPointContainer(IConnectionPointContainer** container) noexcept = 0;
  // The cookie is never 0. CONNECT_E_CANNOTCONNECT when the sink lacks the interface.
  virtual HRESULT Advise(IUnknown* sink, uint32_t* cookie) noexcept = 0;
  // CONNECT_E_NOCONNECTION for an unknown cookie.
  virtual HRESULT Unadvise(uint32_t cookie) noexcept = 0;
  virtual HRESULT EnumConnections(IEnumConnections** connections) noexcept = 0;
};

}  // namespace kelvo
