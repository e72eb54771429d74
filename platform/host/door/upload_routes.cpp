#include "host/door/upload_routes.h"

#include <algorithm>

#include "base/caller.h"
#include "base/text.h"
#include "com/error_info.h"
#include "host/door/parameters.h"
#include "host/environment.h"
#include "host/routes.h"
#include "host/service_environment.h"
#include "host/uploads.h"

namespace kelvo {
namespace {

using UploadCall = ServerCall<const ExtensionDefinition>;

HRESULT Admit(UploadCall& call) {
  if (!HasCapability(*call.server.capabilities, call.route.rule.word)) {
    return AnswerError(call.response, RestErrorKind::CapabilityError);
  }
  const Caller& caller = CurrentCaller();
  const bool mayUpload = !caller.hasPrivileges || caller.mayEdit || caller.mayEditFully || caller.isOwner;
  return mayUpload ? S_OK : AnswerError(call.response, RestErrorKind::PrivilegesError);
}

HRESULT Upload(UploadCall& call) {
  ComPtr<IJSONObject> input;
  RETURN_IF_FAILED(ParseJSON(call.request.input, input.Out()));
  const auto file = Member<ComPtr<IJSONObject>>(input, "file").value_or(nullptr);
  const auto stored = Member<String>(file, kUploadedFilePath);
  if (!stored) return Refuse(E_PARAMETER_MISSING, "An upload is a multipart form with the file in the field 'file'.");
  // The file is moved, so a forged path would take it from its owner.
  path arrived;
  RETURN_IF_FAILED(ResolveInside(UploadFolder(), *stored, &arrived));
  UploadItem item;
  RETURN_IF_FAILED(StoreUpload(arrived.native(), Member<String>(file, kClientFileName).value_or(""), &item));
  return AnswerBytes(call.response, R"({"success":true,"item":)" + item.info + "}");
}

HRESULT FindItem(UploadCall& call, UploadItem* item) {
  const HRESULT found = FindUpload(call.ids["uploads"], item);
  return found == E_INVALIDARG ? AnswerError(call.response, 404) : found;
}

HRESULT DescribeItem(UploadCall& call) {
  UploadItem item;
  RETURN_IF_FAILED(FindItem(call, &item));
  return AnswerBytes(call.response, std::move(item.info));
}

HRESULT DeleteItem(UploadCall& call) {
  UploadItem item;
  RETURN_IF_FAILED(FindItem(call, &item));
  RETURN_IF_FAILED(DeleteUpload(item.id));
  return AnswerBytes(call.response, R"({"success":true})");
}

// There is no list: an item's id is all that guards it.
constexpr Route<const ExtensionDefinition> kRoutes[] = {
    {"uploads", "upload", Upload, Editors("Uploads"), "file", "json"},
    {"uploads/*", "", DescribeItem, Editors("Uploads")},
    {"uploads/*", "delete", DeleteItem, Editors("Uploads"), "", "json"},
};

}  // namespace

HRESULT HandleUploadRequest(const ExtensionDefinition& extension, const RestRequest& request, RestResponse* response) {
  return RestDispatcher(extension, kRoutes, Admit).Dispatch(request, response);
}

bool IsUploadOperation(std::string_view name) {
  return std::any_of(std::begin(kRoutes), std::end(kRoutes),
                     [&](const auto& route) { return EqualNoCase(route.operation, name); });
}

}  // namespace kelvo
