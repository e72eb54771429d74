#pragma once

#include <string_view>

#include "com/persist.h"
#include "module/class_identity.h"

// The base of the classes that this library hands out.
namespace orvane {

struct IClassID : IUnknown {
  static constexpr Guid kIids[] = {"9F9650F1-5F49-4041-BA0F-D10BAFF1D7BC"_guid};

  virtual HRESULT GetCLSID(Guid* classId) noexcept = 0;
  // REGDB_E_CLASSNOTREG for a class that is not in the object map.
  virtual HRESULT GetProgID(String* progId) noexcept = 0;
};

HRESULT GetProgIdOf(const Guid& classId, String* progId) noexcept;

// Refuse, with the class and the interface that failed. An empty text leaves the error information as it is.
HRESULT SetComErrorInfo(const ClassIdentity& source, HRESULT failure, std::string_view text,
                        const Guid& iid = kNullGuid) noexcept;

// Base of the classes in the object map: the platform's Object, which also tells its class and can be aggregated.
//
//   class GraphicOrvane : public ComObject<ServerObjectBase, IServerObjectExtension> {
//    public:
//     GraphicOrvane() : ComObject("GraphicOrvane", kDefaultCapabilities, Routes()) {}
//     const ClassIdentity& Identity() const noexcept override { return kGraphicOrvaneClass; }
//
// It must be the outermost of such bases: an Object<> round it would answer for itself, past the aggregate.
template <class... Interfaces>
class ComObject : public Object<Interfaces..., IClassID, ISupportErrorInfo> {
  using Own = Object<Interfaces..., IClassID, ISupportErrorInfo>;

 public:
  template <class... Arguments>
  explicit ComObject(Arguments&&... arguments) : Own(std::forward<Arguments>(arguments)...) {}

  virtual const ClassIdentity& Identity() const noexcept = 0;
  Guid ClassId() override { return Identity().id; }

  HRESULT QueryInterface(const Guid& iid, void** object) noexcept final {
    return m_outer ? m_outer->QueryInterface(iid, object) : QueryOwn(iid, object);
  }
  uint32_t AddRef() noexcept final { return m_outer ? m_outer->AddRef() : Own::AddRef(); }
  uint32_t Release() noexcept final { return m_outer ? m_outer->Release() : Own::Release(); }

  HRESULT GetCLSID(Guid* classId) noexcept final {
    if (!classId) return E_POINTER;
    *classId = Identity().id;
    return S_OK;
  }
  HRESULT GetProgID(String* progId) noexcept final { return GetProgIdOf(Identity().id, progId); }
  HRESULT InterfaceSupportsErrorInfo(const Guid&) noexcept final { return S_OK; }

  // For a new object: from now on its interfaces are the outer object's. Its one reference passes to the result, the
  // only pointer that still counts for the object itself.
  IUnknown* Aggregate(IUnknown* outer) noexcept {
    m_outer = outer;
    return &m_inner;
  }

 private:
  class Inner final : public IUnknown {
   public:
    explicit Inner(ComObject& owner) : m_owner(owner) {}

    HRESULT QueryInterface(const Guid& iid, void** object) noexcept override {
      if (!object || iid != IidOf<IUnknown>()) return m_owner.QueryOwn(iid, object);
      *object = this;
      AddRef();
      return S_OK;
    }
    uint32_t AddRef() noexcept override { return m_owner.Own::AddRef(); }
    uint32_t Release() noexcept override { return m_owner.Own::Release(); }

   private:
    ComObject& m_owner;
  };

  HRESULT QueryOwn(const Guid& iid, void** object) noexcept {
    if (!object || iid != IidOf<ISupportErrorInfo>() || Identity().errorSource) return Own::QueryInterface(iid, object);
    *object = nullptr;
    return E_NOINTERFACE;
  }

  IUnknown* m_outer = nullptr;
  Inner m_inner{*this};
};

// Listed among the interfaces of a ComObject, it answers from the class's minimum version.
struct DocumentVersionSupport : IDocumentVersionSupport {
  virtual const ClassIdentity& Identity() const noexcept = 0;

  HRESULT SupportsVersion(int32_t version, bool* supported) noexcept override;
  // No class has a substitute for older documents: null.
  HRESULT ConvertForVersion(int32_t version, IUnknown** substitute) noexcept override;
  HRESULT GetMinimumNamespace(String* xmlNamespace) noexcept override;
};

}  // namespace orvane
