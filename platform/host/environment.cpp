/*
 * Keeps a stack of request scopes for each thread, linked through m_outer, with t_scope at its
 * top. Opening a scope also derives the Caller from the properties and makes it current; closing
 * one restores both. The free functions read the innermost scope and fall back to null, empty text
 * or a default when there is none. Scopes must therefore end in reverse order, on the thread that
 * opened them.
 */
#include "host/environment.h"

#include <unistd.h>

#include "base/text.h"
#include "host/configuration.h"
#include "host/service_environment.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

// A thread started during a request begins with null here and sees no environment until it opens a
// scope of its own.
thread_local const RequestScope* t_scope = nullptr;

constexpr std::pair<std::string_view, bool Caller::*> kPrivileges[] = {
    {"edit", &Caller::mayEdit},
    {"fullEdit", &Caller::mayEditFully},
    {"indoors", &Caller::mayEditIndoors},
    {"manageVersions", &Caller::mayManageVersions},
};

Caller CallerOf(IPropertySet* properties) {
  Caller caller;
  caller.user = Property<String>(properties, c_serverLoggedInUser).value_or("");
  // The flag may be stored as a bool or as the text "true" in whatever case; either is enough.
  caller.isOwner = Property<bool>(properties, c_isServiceOwner).value_or(false) ||
                   EqualNoCase(Property<std::string_view>(properties, c_isServiceOwner).value_or(""), "true");
  const auto privileges = Property<std::string_view>(properties, c_portalPrivileges);
  // Presence is noted apart from content: a list that is there but names no right still sets this,
  // while each right stays off.
  caller.hasPrivileges = privileges.has_value();
  for (const String& word : Split(privileges.value_or(""), ",")) {
    for (const auto& [name, right] : kPrivileges) {
      // "edit,indoors" sets mayEdit and mayEditIndoors; a word that is not in the table is passed
      // over without an error.
      if (EqualNoCase(word, name)) caller.*right = true;
    }
  }
  return caller;
}

String EnvironmentText(std::string_view key) { return Property<String>(GetServerEnvironment(), key).value_or(""); }

}  // namespace

bool IsPrivilege(std::string_view word) {
  return std::ranges::any_of(kPrivileges, [&](const auto& row) { return EqualNoCase(row.first, word); });
}

// Host() and Service() are evaluated before the other constructor changes t_scope, so they still
// answer for the surrounding scope.
RequestScope::RequestScope(IPropertySet* properties) : RequestScope(properties, Host(), Service()) {}

RequestScope::RequestScope(IPropertySet* properties, const HostConfiguration* host, const ServiceDefinition* service)
    : m_properties(properties), m_host(host), m_service(service), m_outer(t_scope), m_outerCaller(CurrentCaller()) {
  if (!m_properties) ThrowIfFailed(CreatePropertySet(m_properties.Out()));
  SetCaller(CallerOf(m_properties));
  // Comes last: a constructor that throws gets no destructor call, and t_scope would be left
  // pointing at a dead object.
  t_scope = this;
}

RequestScope::~RequestScope() {
  t_scope = m_outer;
  SetCaller(std::move(m_outerCaller));
}

const RequestScope* RequestScope::Current() { return t_scope; }

const HostConfiguration* RequestScope::Host() { return t_scope ? t_scope->m_host : nullptr; }

const ServiceDefinition* RequestScope::Service() { return t_scope ? t_scope->m_service : nullptr; }

IPropertySet* GetServerEnvironment() { return t_scope ? t_scope->Properties() : nullptr; }

CallerIdentity IdentityOfCaller() {
  return {EnvironmentText(c_requestContextToken), EnvironmentText(c_requestContextReferer)};
}

String RequestContextUrl() {
  String url = EnvironmentText(c_requestContextUrl);
  while (url.ends_with('/')) url.pop_back();
  return url;
}

String HostName() {
  if (const HostConfiguration* host = RequestScope::Host(); host && !host->publicUrl.empty()) {
    const std::string_view authority = SplitOnce(SplitOnce(host->publicUrl, "://").second, '/').first;
    // Cuts off the port: "host:6443" gives "host", and "host" stays whole because rfind finds
    // nothing. "[::1]" must skip the cut, as its last colon belongs to the address.
    return String(authority.ends_with(']') ? authority : authority.substr(0, authority.rfind(':')));
  }
  // Zeroed and filled to one byte less than its size, so the name is terminated even when it had
  // to be cut.
  char name[256] = {};
  gethostname(name, sizeof name - 1);
  return name;
}

String ServiceUrl(std::string_view type) {
  return t_scope ? RequestContextUrl() + ServiceUrlPath(ServiceName(), type) : "";
}

String ServiceName() { return EnvironmentText(kServiceNameKey); }

String UploadFolder() {
  const HostConfiguration* host = RequestScope::Host();
  return host ? host->UploadFolder().string() : String();
}

const Deployment& CurrentDeployment() {
  static constexpr Deployment kOutside{.inServer = false};
  const HostConfiguration* host = RequestScope::Host();
  return host ? host->deployment : kOutside;
}

}  // namespace kelvo
