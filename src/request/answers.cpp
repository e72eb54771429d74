#include "request/answers.h"

#include "base/hash.h"
#include "base/text.h"
#include "json/writer.h"

namespace orvane {

void RequireFormat(RestCall& call, std::initializer_list<std::string_view> formats) {
  for (const std::string_view format : formats) {
    if (EqualNoCase(call.request.format, format)) return;
  }
  const String offered = Join(std::vector<String>(formats.begin(), formats.end()), ", ");
  Fail(AnswerError(call.response, RestErrorKind::InvalidArgs, {},
                   {.details = {Format("The parameter f must be one of: %s.", offered)}}));
}

void AnswerDocument(RestResponse& response, IJSONObject* document) { AnswerDocument(response, document->ToText()); }

void AnswerDocument(RestResponse& response, String json) { AnswerBytes(response, std::move(json), kDocumentType); }

void AnswerDocument(RestResponse& response, JSONWriter& writer) {
  writer.Finish();
  AnswerDocument(response, writer.TakeText());
}

String RequestETag(const RestCall& call) {
  return Member<String>(call.request.properties, kRestEntityTag).value_or("");
}

String ComputeResponseETag(std::string_view body) { return Sha256Hex(body); }

void ApplyETag(std::string_view requestTag, RestResponse& response) {
  ApplyETag(requestTag, ComputeResponseETag(response.body.Bytes()), response);
}

void ApplyETag(std::string_view requestTag, std::string_view tag, RestResponse& response) {
  response.Properties()->Put(kRestEntityTag, tag);
  if (!EqualNoCase(tag, requestTag)) return;
  response.body = Variant();
  response.Properties()->Put(kRestNotModified, true);
}

}  // namespace orvane
