/*
 * Takes in an uploaded file for a service, describes it and deletes it. HandleUploadRequest gives
 * the dispatcher the route table, with Admit as the check of the caller, and the handlers write
 * JSON into the response or fail. IsUploadOperation reads the same table, so a new route is known
 * to both.
 */
#include "host/door/upload_routes.h"

#include <algorithm>

#include "base/caller.h"
#include "base/text.h"
#include "host/door/parameters.h"
#include "host/environment.h"
#include "host/routes.h"
#include "host/service_environment.h"
#include "host/uploads.h"
#include "json/in_place.h"

namespace kelvo {
namespace {

using UploadCall = ServerCall<const ExtensionDefinition>;

void Admit(UploadCall& call) {
  const Caller& caller = CurrentCaller();
  if (caller.isOwner) return;  // He may append to any service, and for that he needs a file.
  if (const std::string_view word = call.route.rule.word; !HasCapability(*call.server.capabilities, word)) {
    const String detail = Format("The service lacks the capability %s.", word);
    Fail(AnswerError(call.response, RestErrorKind::CapabilityError, {}, {.details = {detail}}));
  }
  // Without privileges of his own the caller passes on the capability alone; with them, either of
  // the two edit rights is enough.
  const bool mayUpload = !caller.hasPrivileges || caller.mayEdit || caller.mayEditFully;
  if (!mayUpload) Fail(AnswerError(call.response, RestErrorKind::PrivilegesError));
}

void Upload(UploadCall& call) {
  const ComPtr<IJSONObject> input = ParseJSONInPlace(call.request.input);
  const auto file = ObjectIn(input, "file");
  const auto stored = Member<String>(file, kUploadedFilePath);
  if (!stored) Fail(E_PARAMETER_MISSING, "An upload is a multipart form with the file in the field 'file'.");
  // The file is moved, so a forged path would take it from its owner.
  const path arrived = ResolveInside(UploadFolder(), *stored);
  // The client's name for the file is optional and goes along as a mere label; the file itself is
  // found by the stored path.
  const UploadItem item = StoreUpload(arrived.native(), Member<String>(file, kClientFileName).value_or(""));
  // The info is JSON already, so it goes in without quotes.
  AnswerBytes(call.response, R"({"success":true,"item":)" + item.info + "}");
}

UploadItem FindItem(UploadCall& call) {
  try {
    return FindUpload(call.ids["uploads"]);
  } catch (const HResultError& error) {
    // Only E_INVALIDARG becomes a 404, with its own text; other errors, such as a failing disk,
    // must not look like a missing item.
    if (error.code != E_INVALIDARG) throw;
    Fail(AnswerError(call.response, 404, error.text));
  }
}

void DescribeItem(UploadCall& call) { AnswerBytes(call.response, FindItem(call).info); }

// FindItem goes first so that an unknown id is answered with 404 here as well.
void DeleteItem(UploadCall& call) {
  DeleteUpload(FindItem(call).id);
  AnswerBytes(call.response, R"({"success":true})");
}

// There is no list: an item's id is all that guards it.
constexpr Route<const ExtensionDefinition> kRoutes[] = {
    {"uploads", "upload", Upload, Editors("Uploads"), "file", "json"},
    {"uploads/*", "", DescribeItem, Editors("Uploads")},
    {"uploads/*", "delete", DeleteItem, Editors("Uploads"), "", "json"},
};

}  // namespace

void HandleUploadRequest(const ExtensionDefinition& extension, const RestRequest& request, RestResponse& response) {
  ThrowIfFailed(RestDispatcher(extension, kRoutes, Admit).Dispatch(request, &response));
}

// Compares the operation alone, whatever resource stands before it.
bool IsUploadOperation(std::string_view name) {
  return std::any_of(std::begin(kRoutes), std::end(kRoutes),
                     [&](const auto& route) { return EqualNoCase(route.operation, name); });
}

}  // namespace kelvo
