/*
 * A token is turned into a configured account, and the account together with a service definition
 * into rights. Identify comes first, and its account goes into the checks and into the description
 * of the caller. An empty user name stands for an anonymous caller throughout. TellEditors puts
 * the whole account list through the same checks that apply to a single caller.
 */
#include "host/door/accounts.h"

#include <unistd.h>

#include <algorithm>

#include "base/hash.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "base/write_access.h"
#include "host/service_environment.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

bool IsOwner(const Account& account, const ServiceDefinition& service) {
  // Without the test for an empty user, an anonymous caller would count as owner of a service that
  // names no owner.
  return account.administrator || (!account.user.empty() && EqualNoCase(account.user, service.owner));
}

const Account kAnonymous;

const Account& AnonymousAccount(const HostConfiguration& host) {
  const auto listed = std::ranges::find(host.accounts, "", &Account::user);
  return listed == host.accounts.end() ? kAnonymous : *listed;
}

bool MayEdit(const Account& account) {
  // A missing list of privileges does not restrict; only a list without "edit" does.
  return account.administrator || !account.privileges || HasCapability(*account.privileges, "edit");
}

}  // namespace

// The reference points into host.accounts or to a constant, so the configuration must outlive its
// use.
const Account& Identify(const HostConfiguration& host, std::string_view token, RestResponse& refusal) {
  if (token.empty()) return AnonymousAccount(host);
  // Digests are compared, so the time of a comparison tells nothing about a token.
  const auto known = std::ranges::find(host.accounts, Sha256Hex(token), &Account::tokenSha256);
  // The refusal is filled before Fail throws, so the caller finds the 401 in it.
  if (known == host.accounts.end()) Fail(AnswerError(refusal, 401, "Invalid token."));
  return *known;
}

bool MayUse(const Account& account, const ServiceDefinition& service) {
  return service.isPublic || !account.user.empty();
}

bool MayOnlyRead(const Account& account, const ServiceDefinition& service) {
  return !MayEdit(account) && !IsOwner(account, service);
}

void DescribeCaller(const Account& account, const ServiceDefinition& service, IPropertySet* environment) {
  const bool isOwner = IsOwner(account, service);
  ThrowIfFailed(environment->SetProperty(c_serverLoggedInUser, account.user));
  ThrowIfFailed(environment->SetProperty(c_isServiceOwner, std::string_view(isOwner ? "true" : "false")));
  ThrowIfFailed(environment->SetProperty(c_realm, ""));
  // Without a list the property stays unset, which is not the same as an empty list.
  if (account.privileges) ThrowIfFailed(environment->SetProperty(c_portalPrivileges, *account.privileges));
}

String TellEditors(const HostConfiguration& host, const ServiceDefinition& service) {
  if (std::ranges::none_of(service.extensions, TakesEdits)) {
    // Made absolute because a bare name such as "roads.db" has an empty parent path, for which
    // access would fail even in a writable folder.
    const std::filesystem::path file = std::filesystem::absolute(service.map), folder = file.parent_path();
    String locked;
    if (access(folder.c_str(), W_OK) != 0) {
      locked = "the folder " + folder.native();
    } else if (IsSqliteFile(file.native()) && !MayWriteDatabase(file)) {
      locked = file;
    }
    return Format("%s is for reading only%s.", service.name,
                  locked.empty() ? "" : ": the server may not write to " + locked);
  }
  const Account& anonymous = AnonymousAccount(host);
  if (MayUse(anonymous, service) && !MayOnlyRead(anonymous, service)) {
    return Format("%s may be edited by everybody who reaches this port, without a token.", service.name);
  }
  std::vector<String> editors;
  for (const Account& account : host.accounts) {
    const bool isListed = std::ranges::count(editors, account.user) > 0;  // a user may have several tokens
    // A user with two tokens, one that may edit and one that may not, is listed once, whichever
    // comes first.
    if (!account.user.empty() && !isListed && !MayOnlyRead(account, service)) editors.push_back(account.user);
  }
  if (editors.empty()) return Format("%s may be edited by nobody.", service.name);
  return Format("%s may be edited by %s.", service.name, Join(editors, ", "));
}

}  // namespace kelvo
