#include "host/door/upload_routes.h"

#include <algorithm>

#include "base/text.h"
#include "com/error_info.h"
#include "host/door/parameters.h"
#include "host/environment.h"
#include "host/uploads.h"

namespace kelvo {
namespace {

HRESULT Upload(RestCall& call) {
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

HRESULT FindItem(RestCall& call, UploadItem* item) {
  const HRESULT found = FindUpload(call.ids["uploads"], item);
  return found == E_INVALIDARG ? AnswerError(call.response, 404) : found;
}

HRESULT DescribeItem(RestCall& call) {
  UploadItem item;
  RETURN_IF_FAILED(FindItem(call, &item));
  return AnswerBytes(call.response, std::move(item.info));
}

HRESULT DeleteItem(RestCall& call) {
  UploadItem item;
  RETURN_IF_FAILED(FindItem(call, &item));
  RETURN_IF_FAILED(DeleteUpload(item.id));
  return AnswerBytes(call.response, R"({"success":true})");
}

// There is no list: an item's id is all that guards it.
constexpr RestRoute kRoutes[] = {
    {"uploads", "upload", Upload, "file", "json"},
    {"uploads/*", "", DescribeItem},
    {"uploads/*", "delete", DeleteItem, "", "json"},
};

}  // namespace

const RestDispatcher& UploadRoutes() {
  static const RestDispatcher dispatcher(kRoutes);
  return dispatcher;
}

bool IsUploadOperation(std::string_view name) {
  return std::any_of(std::begin(kRoutes), std::end(kRoutes),
                     [&](const RestRoute& route) { return EqualNoCase(route.operation, name); });
}

}  // namespace kelvo
