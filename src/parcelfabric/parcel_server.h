#pragma once

#include "networks/parcels.h"
#include "sibling/sibling_server.h"

namespace orvane::parcelfabric {

// What the handlers know of the parcel fabric server: a sibling that keeps the first fabric layer of its map.
class ParcelServer : public SiblingServer {
 public:
  using SiblingServer::SiblingServer;

  HRESULT Init(IServerObjectHelper* helper) noexcept override;
  HRESULT Construct(IPropertySet* properties) noexcept override;
  HRESULT Shutdown() noexcept override;
  HRESULT Activate() noexcept override;
  HRESULT Deactivate() noexcept override;
  HRESULT GetSchema(String* schema) noexcept override;
  HRESULT HandleRESTRequest(const RestRequest& request, RestResponse* response) noexcept override;

  bool HasFabric() const { return m_layer != nullptr; }
  // The published one, with its present catalogue.
  ComPtr<IWorkspace> GetWorkspace() const;
  // The fabric as it stands in that version, checked and ready for edits.
  ComPtr<IParcelFabric> GetParcelDataset(IWorkspace* version) const;

 protected:
  void ConnectMore(const MethodLog& log) override;

 private:
  ComPtr<IControllerDataset> GetPublishedFabric() const;

  ComPtr<IControllerLayer> m_layer;
};

using Call = ServerCall<ParcelServer>;

}  // namespace orvane::parcelfabric
