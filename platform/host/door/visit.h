#pragma once

#include <memory>
#include <span>

#include "host/container.h"
#include "host/door/parameters.h"

namespace kelvo {

// One request on its way through the door. Steps that fail have answered, or leave that to Finish.
class Visit {
 public:
  Visit(Container& container, HttpRequest& request)
      : m_container(container),
        m_host(container.Configuration()),
        m_request(request),
        m_parameters(m_host, m_response) {}

  HttpAnswer Answer();

 private:
  using Path = std::span<const String>;

  HRESULT Route();
  HRESULT ListServices(Path folder);
  HRESULT CallRest(Path path);
  HRESULT CallUploads(const String& type, const RestRequest& request);
  HRESULT CallSoap(Path path);
  HRESULT SendOutput(Path path);

  HRESULT TakeService(Path& path, bool typeFollows);
  HRESULT ReadBody();
  HRESULT Identify();
  HRESULT Admit();
  bool MayOnlyRead() const;
  HRESULT RefuseEdit();
  HRESULT BaseUrl(String* url);
  HRESULT NotFound();
  ComPtr<IJSONObject> RequestProperties() const;

  Container& m_container;
  const HostConfiguration& m_host;
  HttpRequest& m_request;
  RestResponse m_response;
  RequestInput m_parameters;
  std::shared_ptr<const ServiceDefinition> m_service;
  std::string_view m_token;
  const Account* m_account = nullptr;
  ComPtr<IPropertySet> m_environment;
};

}  // namespace kelvo
