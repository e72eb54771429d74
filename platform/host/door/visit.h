/*
 * Carries one HTTP request through the host. Answer is the single public step; the private steps
 * share their findings through the members instead of passing them along. A Visit keeps references
 * to the container and the request, so both must outlive it.
 */
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "host/container.h"
#include "host/door/parameters.h"

namespace kelvo {

// One request on its way through the door. Steps that throw have answered, or leave that to Finish.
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

  void Route();
  void ListServices(Path folder);
  void CallRest(Path path);
  void CallUploads(const String& type, const RestRequest& request);
  void CallSoap(Path path);
  void SendOutput(Path path);

  // Takes the path by reference, unlike the steps above, so the view that the caller goes on with
  // can change here.
  void TakeService(Path& path, bool typeFollows);
  void ReadBody();
  void Identify();
  void Admit();
  bool MayOnlyRead() const;
  bool IsForAll() const;
  String BaseUrl();
  ComPtr<IJSONObject> RequestProperties() const;
  void LogRefusal() const;
  [[noreturn]] void Refuse(int32_t status, std::string_view message);
  [[noreturn]] void RefuseEdit();
  [[noreturn]] void RefuseUnknown(std::vector<String> details = {});

  Container& m_container;
  const HostConfiguration& m_host;
  HttpRequest& m_request;
  RestResponse m_response;
  // Built from m_host and m_response, so it must stay declared after both: members are initialised
  // in the order of declaration.
  RequestInput m_parameters;
  std::shared_ptr<const ServiceDefinition> m_service;
  // Only a view: the text behind it must stay in place for as long as this is read.
  std::string_view m_token;
  const Account* m_account = nullptr;
  ComPtr<IPropertySet> m_environment;
  bool m_hasReachedService = false;
  bool m_changes = false;
};

}  // namespace kelvo
