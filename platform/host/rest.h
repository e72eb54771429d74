#pragma once

#include <string_view>
#include <vector>

#include "base/request_errors.h"
#include "com/variant.h"
#include "json/document.h"

// A REST request, its response, and the error document that all servers answer with.
namespace kelvo {

struct RestRequest {
  std::string_view capabilities;
  std::string_view resource;  // Without a leading slash; one is tolerated.
  std::string_view operation;
  std::string_view input;  // JSON text, or empty.
  std::string_view format;
  IJSONObject* properties = nullptr;
};

struct RestResponse {
  ComPtr<IJSONObject> properties;
  Variant body;  // Bytes, a JSON object (the dispatcher turns it into bytes), or empty.

  bool Answered() const { return properties != nullptr; }
  // The properties, made when there are none yet.
  IJSONObject* Properties();
  // The HTTP status: that of the error document, 304 for an answer that is not modified, else 200.
  int32_t Status() const;
};

// Properties of requests and responses that the host reads or writes.
inline constexpr char kRestStatus[] = "status";
inline constexpr char kRestContentType[] = "Content-Type";
inline constexpr char kRestEntityTag[] = "ETag";
inline constexpr char kRestNotModified[] = "Not-Modified";
inline constexpr char kRestLastModified[] = "Last-Modified";
inline constexpr char kRestIfModifiedSince[] = "If-Modified-Since";
inline constexpr char kRestJsonType[] = "application/json";

struct IRESTRequestHandler : IUnknown {
  static constexpr Guid kIids[] = {"9D66A418-D54A-48ED-88BD-043A25FA9C83"_guid};

  virtual HRESULT HandleRESTRequest(const RestRequest& request, RestResponse* response) noexcept = 0;
  // The object's routes as JSON; the door splits addresses by them.
  virtual HRESULT GetSchema(String* schema) noexcept = 0;
};

// Makes `bytes` the body without copying them.
void AnswerBytes(RestResponse& response, String bytes, std::string_view contentType = kRestJsonType);

enum class RestErrorKind { InvalidArgs, CapabilityError, PrivilegesError, OperationRolledBack };

struct ResultFile {
  String path;
  String url;
};

struct ErrorDetails {
  HRESULT code = S_OK;
  std::vector<String> details;
  IJSONArray* infos = nullptr;
  const ResultFile* job = nullptr;      // The document goes into that file, and the answer names its address.
  IJSONArray* detailObjects = nullptr;  // Further elements of "details".
};

// Write {"error": {"code", "extendedCode", "message", "details"}} and return E_ANSWERED, a failure: `Fail` with it, so
// that callers end and guards undo. The first error stays. `code` is an HTTP status or, being negative, an HRESULT.
// Without a message the thread's error information speaks, else the text of the HRESULT; the information is cleared.
HRESULT AnswerError(RestResponse& response, int32_t code, std::string_view message = {}, const ErrorDetails& more = {});
HRESULT AnswerError(RestResponse& response, RestErrorKind kind, std::string_view message = {},
                    const ErrorDetails& more = {});

// Success: the object is the answer. Failure: the error document with "success": false before it, E_ANSWERED.
HRESULT AnswerObject(HRESULT hr, std::string_view details, IJSONObject* object, RestResponse& response);

// Makes an answer of whatever a handler left: afterwards there are properties and a body of bytes.
void Finish(HRESULT hr, RestResponse& response);

int32_t StatusOfResult(HRESULT failure);

// JSON for the log; members whose names hold token, password, secret or key show as "***".
String RedactedText(IJSONObject* properties);

}  // namespace kelvo
