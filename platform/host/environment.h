#pragma once

#include <string_view>

#include "base/caller.h"
#include "base/property_set.h"
#include "host/deployment.h"

// What a server object can learn of the request that it is working on.
namespace kelvo {

struct HostConfiguration;
struct ServiceDefinition;

// Keys of the environment beside the constants c_<key> of json/vocabulary.h.
inline constexpr char kServiceNameKey[] = "CfgName";
inline constexpr char kExtensionTypeKey[] = "extensionType";  // Which server object the request came for.

inline constexpr char kClientKey[] = "client";    // The user, else the address: whose work and whose results it is.
inline constexpr char kHostUrlKey[] = "hostUrl";  // As the host knows it, whatever the client wrote.

// Opens the thread's request environment and sets CurrentCaller() from its serverLoggedInUser, isServiceOwner and
// portalPrivileges. Its end brings back what was there before. All it is given must outlive it.
class RequestScope {
 public:
  // Host and service stay those of the scope around it, if any.
  explicit RequestScope(IPropertySet* properties);
  RequestScope(IPropertySet* properties, const HostConfiguration* host, const ServiceDefinition* service);
  RequestScope(const RequestScope&) = delete;
  RequestScope& operator=(const RequestScope&) = delete;
  ~RequestScope();

  // Null outside of a request.
  static const RequestScope* Current();
  IPropertySet* Properties() const { return m_properties; }

  // Null outside of a host.
  static const HostConfiguration* Host();
  static const ServiceDefinition* Service();

 private:
  ComPtr<IPropertySet> m_properties;
  const HostConfiguration* m_host;
  const ServiceDefinition* m_service;
  const RequestScope* m_outer;
  Caller m_outerCaller;
};

// Null outside of a request.
IPropertySet* GetServerEnvironment();

// What another server may be told of who asks. Empty for an anonymous caller.
struct CallerIdentity {
  String token;
  String referer;
};
CallerIdentity IdentityOfCaller();

// The address before /rest/services, without a slash at its end; empty outside of a request.
String RequestContextUrl();
// Of `publicUrl`, else of the machine; never of a request.
String HostName();
// <base>/rest/services/<name>/<type>; empty outside of a request.
String ServiceUrl(std::string_view type);
// <folder>/<name>; empty outside of a service.
String ServiceName();
// Where files that came with requests lie; empty outside of a host.
String UploadFolder();

const Deployment& CurrentDeployment();

// http and https only, each redirect checked again. This machine and private networks are reached, and the token is
// sent, only where `downloadHosts` lists the host. At most `maxUploadSize` bytes; a failure leaves no file.
void DownloadUrl(std::string_view url, std::string_view path, const CallerIdentity& caller);

}  // namespace kelvo
