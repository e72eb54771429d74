#include "host/door/accounts.h"

#include "base/hash.h"
#include "base/text.h"
#include "json/vocabulary.h"

namespace kelvo {

HRESULT Identify(const HostConfiguration& host, std::string_view token, RestResponse& refusal,
                 const Account** account) {
  static const Account kAnonymous;
  // Digests are compared, so the time of a comparison tells nothing about a token.
  const String digest = token.empty() ? String() : Sha256Hex(token);
  for (const Account& known : host.accounts) {
    if (token.empty() ? known.user.empty() : known.tokenSha256 == digest) {
      *account = &known;
      return S_OK;
    }
  }
  *account = &kAnonymous;
  return token.empty() ? S_OK : AnswerError(refusal, 401, "Invalid token.");
}

bool MayUse(const Account& account, const ServiceDefinition& service) {
  return service.isPublic || !account.user.empty();
}

void DescribeCaller(const Account& account, const ServiceDefinition& service, IPropertySet* environment) {
  const bool isOwner = account.administrator || (!account.user.empty() && EqualNoCase(account.user, service.owner));
  ThrowIfFailed(environment->SetProperty(c_serverLoggedInUser, account.user));
  ThrowIfFailed(environment->SetProperty(c_isServiceOwner, std::string_view(isOwner ? "true" : "false")));
  ThrowIfFailed(environment->SetProperty(c_realm, ""));
  if (account.privileges) ThrowIfFailed(environment->SetProperty(c_portalPrivileges, *account.privileges));
}

}  // namespace kelvo
