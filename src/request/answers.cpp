/*
 * Puts a finished text into the response and tags it by a hash of its bytes, which is why
 * ApplyETag has to follow AnswerDocument.
 */
#include "request/answers.h"

#include "base/hash.h"
#include "base/text.h"
#include "json/writer.h"

namespace orvane {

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
  // Set before the comparison, so a "not modified" answer carries its tag too.
  response.Properties()->Put(kRestEntityTag, tag);
  // An empty request tag never equals a computed one of 64 digits, so the body stays.
  if (!EqualNoCase(tag, requestTag)) return;
  response.body = Variant();
  response.Properties()->Put(kRestNotModified, true);
}

}  // namespace orvane
