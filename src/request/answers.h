#pragma once

#include <initializer_list>
#include <string_view>

#include "host/routes.h"
#include "module/platform.h"

namespace kelvo {
class JSONWriter;
}  // namespace kelvo

// Successful answers: their format, content type and entity tag.
namespace orvane {

// What this service calls its JSON answers.
inline constexpr char kDocumentType[] = "text/plain";

// Refuses a request for any other format. The case does not matter.
void RequireFormat(RestCall& call, std::initializer_list<std::string_view> formats = {"json"});

void AnswerDocument(RestResponse& response, IJSONObject* document);
void AnswerDocument(RestResponse& response, String json);
// Finishes the writer and takes its text.
void AnswerDocument(RestResponse& response, JSONWriter& writer);

// The tag of the answer that the client has already; empty without one.
String RequestETag(const RestCall& call);
// 64 lower-case digits.
String ComputeResponseETag(std::string_view body);
// Tags a finished answer. When that is `requestTag`, the answer becomes "not modified" and loses its body.
void ApplyETag(std::string_view requestTag, RestResponse& response);
// The same where the answer's tag is known already.
void ApplyETag(std::string_view requestTag, std::string_view tag, RestResponse& response);

}  // namespace orvane
