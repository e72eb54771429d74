#include "rest/authorization.h"

#include <algorithm>

#include "base/caller.h"
#include "module/com_object.h"
#include "module/log.h"
#include "module/results.h"
#include "service/graphic_orvane.h"
#include "service/operation_capabilities.h"

namespace orvane {
namespace {

using Code = OperationCapabilityCode;
using Codes = std::span<const Code>;

constexpr std::string_view kJob = "job";

// The others are a "query" or an "edit".
constexpr std::pair<std::string_view, std::string_view> kCategories[] = {
    {"GetServerInfo", "root"},
    {"GetLayers", "layers"},
    {"GetTables", "layers"},
    {"extract", "query"},
    {"htmlPopup", "htmlPopup"},
    {"feature", "feature"},
    {"attachment", "attachment"},
    {"attachments", "attachments"},
    {"queryRelatedRecords", "queryRelatedRecords"},
    {"queryDomains", "queryDomains"},
};

bool Grants(const AllowedOperations& allowed, Code code) {
  switch (code) {
    case Code::Query:
      return allowed.query;
    case Code::Editing:
      return allowed.edit;
    case Code::Create:
      return allowed.create;
    case Code::Update:
      return allowed.update;
    case Code::Delete:
      return allowed.remove;
    case Code::AddAttachment:
      return allowed.attach;
    case Code::Sync:
      return allowed.sync;
    case Code::Metadata:
      return true;
    case Code::Extract:
      return allowed.extract;
    case Code::Append:
      return allowed.append;
    case Code::SharedTemplateEditing:
      return allowed.editTemplates;
  }
  return false;
}

bool GrantsAny(const AllowedOperations& allowed, Codes codes) {
  return std::any_of(codes.begin(), codes.end(), [&](Code code) { return Grants(allowed, code); });
}

// Clients from before the Sync capability take data offline wherever they may edit it freely.
bool SyncFollowsFromEditing(const GraphicOrvane& service, const AllowedOperations& allowed, RequestOrigin origin) {
  if (!allowed.create || !allowed.update || !allowed.remove) return false;
  return origin == RequestOrigin::Message || (service.data.hasNonVersionedData && !service.data.hasChangeTrackedData &&
                                              service.settings.allowDisconnectedEditingForNVDataWithoutChangeTracking);
}

AllowedOperations OfferedBy(const GraphicOrvane& service, const ServiceCapabilities& capabilities,
                            RequestOrigin origin) {
  const WorkspaceKind kind = service.data.workspaceKind;
  const bool writable = kind != WorkspaceKind::FileGeodatabase || !ServerLogger::IsRunningInServer();
  AllowedOperations allowed = {.query = capabilities.canQuery,
                               .create = writable && capabilities.canCreate,
                               .update = writable && capabilities.canUpdate,
                               .remove = writable && capabilities.canDelete,
                               .extract = capabilities.extract,
                               .append = capabilities.append,
                               .editTemplates = capabilities.sharedTemplateEditing};
  allowed.edit = allowed.create || allowed.update || allowed.remove;
  allowed.attach = allowed.create || allowed.update;
  allowed.sync = kind != WorkspaceKind::Transactional && kind != WorkspaceKind::FileGeodatabase &&
                 (capabilities.sync || SyncFollowsFromEditing(service, allowed, origin));
  return allowed;
}

void SetEditing(AllowedOperations& allowed, bool may) {
  allowed.create = allowed.update = allowed.remove = allowed.edit = allowed.attach = may;
}

AllowedOperations LeftToCaller(const GraphicOrvane& service, AllowedOperations allowed, RequestOrigin origin) {
  const Caller& caller = CurrentCaller();
  if (!caller.hasPrivileges) return allowed;
  if (!caller.mayEdit && !(caller.mayEditIndoors && service.map.isIndoorsService)) {
    SetEditing(allowed, false);
    // Appending adds and overwrites rows like any other edit.
    allowed.append = allowed.editTemplates = false;
    if (origin == RequestOrigin::Message) allowed.sync = false;
  } else if (caller.mayEdit && caller.mayEditFully && allowed.edit) {
    SetEditing(allowed, true);
  }
  return allowed;
}

void SetCategory(RequestMeter& meter, std::string_view operation, Codes codes, const AllowedOperations& user) {
  for (const Code code : codes) {
    if (code != Code::Metadata) meter.category = IsReadOnly(code) ? "query" : "edit";
  }
  if (operation == kJob) meter.category = user.sync ? "edit" : "query";
  for (const auto& [name, category] : kCategories) {
    if (name == operation) meter.category = category;
  }
}

// The owner is above the capabilities, but cannot synchronise what is not set up for it.
bool IsOpenToOwner(std::string_view operation, Codes codes, const AllowedOperations& offered) {
  return offered.sync || operation == kJob || std::find(codes.begin(), codes.end(), Code::Sync) == codes.end();
}

struct Refusal {
  HRESULT result;
  int32_t logCode;
  Msg logged, told;
};

constexpr Refusal kUnknownName = {E_FAIL, LogCode::UnsupportedRequestName, Msg::UnsupportedRequestName,
                                  Msg::UnsupportedRequestName};
constexpr Refusal kNotOffered = {E_CAPABILITY_NOT_SUPPORTED, LogCode::CapabilityNotSupported,
                                 Msg::CapabilityNotSupported, Msg::CapabilityNotSupported};
constexpr Refusal kNotForCaller = {E_USER_PRIVILEGES, LogCode::PrivilegesRefused, Msg::CapabilityNotSupported,
                                   Msg::PrivilegesRefused};

HRESULT Report(const Refusal& refusal, std::string_view operation, RequestOrigin origin) {
  LogMessage(kLogFailure, operation, refusal.logCode, refusal.logged);
  return SetComErrorInfo(kGraphicOrvaneClass, refusal.result, MessageFormat(refusal.told), InterfaceOf(origin));
}

// Null when the operation may run. It logs nothing, but sets the request's category.
const Refusal* FindRefusal(GraphicOrvane& service, std::string_view capabilities, std::string_view operation,
                           RequestOrigin origin) {
  const Codes codes = FindOperationCapabilities(operation);
  if (codes.empty()) return &kUnknownName;
  if (service.data.workspaceKind == WorkspaceKind::FileGeodatabase &&
      std::none_of(codes.begin(), codes.end(), IsReadOnly)) {
    return &kNotOffered;
  }
  const AllowedCapabilities allowed = ResolveAllowedCapabilities(service, ServiceCapabilities(capabilities), origin);
  SetCategory(service.Meter(), operation, codes, allowed.user);
  if (GrantsAny(allowed.user, codes)) return nullptr;
  if (CurrentCaller().isOwner && IsOpenToOwner(operation, codes, allowed.service)) return nullptr;
  return GrantsAny(allowed.service, codes) ? &kNotForCaller : &kNotOffered;
}

[[noreturn]] void AnswerRefusal(ServiceCall& call, const Refusal& refusal, std::string_view operation,
                                std::vector<String> details = {}) {
  const HRESULT result = Report(refusal, operation, RequestOrigin::Rest);
  // Clients that reserve ids know only the one refusal.
  const bool namesPrivilege = result == E_USER_PRIVILEGES && !operation.ends_with("ObjectIds");
  const auto kind = namesPrivilege ? RestErrorKind::PrivilegesError : RestErrorKind::CapabilityError;
  if (result != E_CAPABILITY_NOT_SUPPORTED) details.clear();
  Fail(AnswerError(call.response, kind, {}, {.code = result, .details = std::move(details)}));
}

const Refusal* FindRefusal(ServiceCall& call, std::string_view operation) {
  return FindRefusal(call.server, call.request.capabilities, operation, RequestOrigin::Rest);
}

}  // namespace

const Guid& InterfaceOf(RequestOrigin origin) {
  return origin == RequestOrigin::Rest ? IidOf<IRESTRequestHandler>() : IidOf<IRequestHandler>();
}

AllowedCapabilities ResolveAllowedCapabilities(const GraphicOrvane& service, const ServiceCapabilities& capabilities,
                                               RequestOrigin origin) {
  const AllowedOperations offered = OfferedBy(service, capabilities, origin);
  return {offered, LeftToCaller(service, offered, origin)};
}

void CheckOperationCapability(GraphicOrvane& service, std::string_view capabilities, std::string_view operation,
                              RequestOrigin origin) {
  if (const Refusal* refusal = FindRefusal(service, capabilities, operation, origin))
    Fail(Report(*refusal, operation, origin));
}

void AuthorizeRoute(ServiceCall& call) { AuthorizeOperation(call, call.route.rule.word); }

void AuthorizeOperation(ServiceCall& call, std::string_view operation, std::vector<String> details) {
  if (const Refusal* refusal = FindRefusal(call, operation))
    AnswerRefusal(call, *refusal, operation, std::move(details));
}

void AuthorizePoll(ServiceCall& call, std::string_view jobOperation) {
  // The poll is judged last, so that its category stays.
  const bool maySubmit = !FindRefusal(call, jobOperation);
  const Refusal* refusal = FindRefusal(call, kJob);
  if (refusal && !maySubmit) AnswerRefusal(call, *refusal, kJob);
}

}  // namespace orvane
