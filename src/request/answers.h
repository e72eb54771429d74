#pragma once

#include <string_view>

#include "host/routes.h"
#include "module/platform.h"

namespace kelvo {
class JSONWriter;
}  // namespace kelvo

// Successful answers: their content type and entity tag.
namespace orvane {

// What this service calls its JSON answers.
inline constexpr char kDocumentType[] = "text/plain";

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
