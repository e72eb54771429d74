#pragma once

#include <optional>

#include "geodatabase/known_structure.h"
#include "geodatabase/versions.h"
#include "host/server_object.h"
#include "host/webhooks.h"
#include "sibling/served_tables.h"

// Version management, validation and parcels are servers of their own beside the feature service, on the same map. This
// is what they all are:
//
//   class Mine : public ComObject<SiblingServer> {
//     Mine() : ComObject("Mine", "myOperation", RestDispatcher(*this, kRoutes, Gate)) {}
namespace orvane {

class SiblingServer : public Object<ServerObjectBase, IServerObjectExtension, IObjectActivate> {
 public:
  // `className` stands before the method names in the log.
  SiblingServer(std::string_view className, std::string_view defaultCapabilities, RestDispatcher dispatcher);

  // They take REST requests alone.
  bool Answers(const Guid& iid) override;
  HRESULT HandleRESTRequest(const RestRequest& request, RestResponse* response) noexcept override;

  HRESULT Init(IServerObjectHelper* helper) noexcept override;
  HRESULT Construct(IPropertySet* properties) noexcept override;
  HRESULT Shutdown() noexcept override;
  // Fails, as that of the feature service, when the data were replaced or have another structure.
  HRESULT Activate() noexcept override;
  HRESULT Deactivate() noexcept override { return S_OK; }

  // A log for the method of that name: "Connect" writes as "ValidationServer::Connect".
  MethodLog LogOf(std::string_view method) const;

  // Null before Init and after Shutdown.
  IMapServer* Map() const { return m_map; }
  const ServedTables& Tables() const { return m_tables; }
  // Those of the first request, whatever later ones bring.
  std::string_view Capabilities() const { return m_capabilities ? *m_capabilities : std::string_view(); }
  WebhooksHelper& Webhooks() { return m_webhooks; }

  // By name or GUID; the empty text is DEFAULT. E_NOT_BRANCH_VERSIONED for a file without versions, and
  // E_NO_SUCH_VERSION also for a version that the caller may not see.
  ComPtr<IVersion> FindVersion(std::string_view text) const;

 protected:
  // Learns the layers of the map, and then calls ConnectMore.
  void ConnectTo(IMapServer* map);
  // For what a server needs of the map beside its tables.
  virtual void ConnectMore(const MethodLog&) {}

 private:
  String m_className, m_defaultCapabilities;
  ComPtr<IServerObjectHelper> m_helper;
  IMapServer* m_map = nullptr;  // the host keeps it alive
  ServedTables m_tables;
  ComPtr<IWorkspace> m_workspace;  // null for a map without data
  KnownStructure m_structure;
  std::optional<String> m_capabilities;
  WebhooksHelper m_webhooks;
};

}  // namespace orvane
