#pragma once

#include <string_view>

#include "base/log.h"
#include "base/process.h"
#include "com/unknown.h"
#include "host/routes.h"

// What a server object implements so that the host can start, ask and end it.
namespace kelvo {

class IWorkspace;
struct IPropertySet;
struct SoapMessage;

// What a service library exports with C linkage as DllGetClassObject and DllCanUnloadNow.
using GetClassObjectFunction = HRESULT(const Guid& classId, const Guid& iid, void** object);
using CanUnloadNowFunction = HRESULT();

struct IServerObjectHelper : IUnknown {
  static constexpr Guid kIids[] = {"5B0E6C1A-7D43-4F0B-9A6E-2C81D4F7A395"_guid};

  // The hosted map service: IMapServer, IRESTRequestHandler, IServerExtensionLookup, IServiceStores. E_FAIL after its
  // end. It outlives its extensions, which keep it without a reference.
  virtual HRESULT GetServerObject(IUnknown** server) noexcept = 0;
};

// An object beside a map service.
struct IServerObjectExtension : IUnknown {
  static constexpr Guid kIids[] = {"DE9A3831-3861-43DA-A35F-2E82900DB74E"_guid,
                                   "30FA4757-A2F3-4D11-B944-059AAD5C3991"_guid};

  virtual HRESULT Init(IServerObjectHelper* helper) noexcept = 0;
  // The settings of this extension, all of them texts. A failure keeps the object out of the service.
  virtual HRESULT Construct(IPropertySet* properties) noexcept = 0;
  // Drops every reference and pointer it was given.
  virtual HRESULT Shutdown() noexcept = 0;
};

struct IObjectActivate : IUnknown {
  static constexpr Guid kIids[] = {"E3B78022-143E-4E61-9099-ED319EC061E7"_guid};

  // Before each request. A failure has the whole instance built anew.
  virtual HRESULT Activate() noexcept = 0;
  // After every successful Activate, whatever the request did.
  virtual HRESULT Deactivate() noexcept = 0;
};

struct ILogSupport : IUnknown {
  static constexpr Guid kIids[] = {"4F6EE3E2-25D7-4957-B008-3A5E9CE28180"_guid};

  // Before Init. There is one log in the process, so `log` is null.
  virtual HRESULT InitLogging(IUnknown* log) noexcept = 0;
};

struct IRequestHandler : IUnknown {
  static constexpr Guid kIids[] = {"46A0E2EA-3B64-4A46-BD78-88A1660F35BB"_guid,
                                   "8319E7D0-8AD1-48ED-AA99-03F9D0C93BA8"_guid};

  // SOAP in, SOAP out; a failure becomes a fault and S_OK.
  virtual HRESULT HandleStringRequest(std::string_view capabilities, std::string_view request,
                                      String* response) noexcept = 0;
};

struct IServerExtensionLookup : IUnknown {
  static constexpr Guid kIids[] = {"25D8B9DD-C7E8-4DA4-BF4B-08A67087CEEA"_guid};

  // The very object that serves requests of that type on this thread; S_FALSE when the service has none.
  virtual HRESULT FindExtension(std::string_view type, IUnknown** extension) noexcept = 0;
};

// Is told when a service comes and goes. `host` answers IDataStoreLookup; E_NOTIMPL counts as done.
struct IConfigurationFactory : IUnknown {
  static constexpr Guid kIids[] = {"94E42963-1A3B-4413-847E-AFA37EE24A5A"_guid,
                                   "702ECF93-89D3-438D-B218-F1686C813F0F"_guid,
                                   "1EDFA167-4404-4295-B5BB-CC06A062F55C"_guid};

  virtual HRESULT OnStart(IUnknown* host, IPropertySet* configuration) noexcept = 0;
  // Only when the service is taken out of the configuration, never when the host stops.
  virtual HRESULT OnRemoveEx(IUnknown* host, IPropertySet* configuration) noexcept = 0;
};

// The property of a factory's configuration that holds the service's own property set.
inline constexpr char kMapServerFactoryKey[] = "kelvoCarto.MapServerObjectFactory*";

struct IDataStoreLookup : IUnknown {
  static constexpr Guid kIids[] = {"2E0AAB50-42F9-4893-AFF1-1EABF14FF405"_guid};

  // An entry of the configuration's `dataStores`, opened; E_INVALIDARG for an unknown name.
  virtual HRESULT OpenDataStore(std::string_view path, IWorkspace** workspace) noexcept = 0;
};

// What the current request did, for the access log.
struct RequestMeter {
  String category;
  int64_t objects = 0;
  int64_t editedObjects = 0;
  int64_t responseSize = 0;
  double cost = 0;
  bool edited = false;
};

struct IMetered : IUnknown {
  static constexpr Guid kIids[] = {"C4A9E1F2-38B6-4D57-8E0C-71F5B2D69A43"_guid};

  // The container clears it before each request.
  virtual RequestMeter& Meter() noexcept = 0;
};

// What every server object starts from: `class Mine : public Object<ServerObjectBase, IServerObjectExtension>`.
class ServerObjectBase : public Object<IRESTRequestHandler, IRequestHandler, ILogSupport, IMetered> {
 public:
  // The default capabilities stand in for a request that brings no text at all; an empty text allows nothing.
  ServerObjectBase(std::string_view className, std::string_view defaultCapabilities, RestDispatcher dispatcher);

  HRESULT HandleRESTRequest(const RestRequest& request, RestResponse* response) noexcept override;
  HRESULT GetSchema(String* schema) noexcept override;
  HRESULT HandleStringRequest(std::string_view capabilities, std::string_view request,
                              String* response) noexcept override;
  HRESULT InitLogging(IUnknown* log) noexcept override;
  RequestMeter& Meter() noexcept override { return m_meter; }

  // One decoded message; the response comes named after it. E_NOTIMPL unless overridden.
  virtual HRESULT HandleMessage(std::string_view capabilities, const SoapMessage& request, SoapMessage* response);

  ServerLogger& Log() { return m_logger; }

 private:
  String m_className;
  String m_defaultCapabilities;
  RestDispatcher m_dispatcher;
  ServerLogger m_logger;
  RequestMeter m_meter;
};

}  // namespace kelvo
