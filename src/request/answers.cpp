#include "request/answers.h"

#include "base/hash.h"
#include "base/text.h"
#include "json/writer.h"

namespace orvane {

HRESULT RequireFormat(RestCall& call, std::initializer_list<std::string_view> formats) {
  for (const std::string_view format : formats) {
    if (EqualNoCase(call.request.format, format)) return S_OK;
  }
  const String offered = Join(std::vector<String>(formats.begin(), formats.end()), ", ");
  return AnswerError(call.response, RestErrorKind::InvalidArgs, {},
                     {.details = {Format("The parameter f must be one of: %s.", offered)}});
}

HRESULT AnswerDocument(RestResponse& response, IJSONObject* document) {
  String text;
  RETURN_IF_FAILED(document->ToText(&text));
  return AnswerDocument(response, std::move(text));
}

HRESULT AnswerDocument(RestResponse& response, String json) {
  AnswerBytes(response, std::move(json), kDocumentType);
  return S_OK;
}

HRESULT AnswerDocument(RestResponse& response, JSONWriter& writer) {
  RETURN_IF_FAILED(writer.Finish());
  return AnswerDocument(response, writer.TakeText());
}

String RequestETag(const RestCall& call) {
  return Member<String>(call.request.properties, kRestEntityTag).value_or("");
}

String ComputeResponseETag(std::string_view body) { return Sha256Hex(body); }

HRESULT ApplyETag(std::string_view requestTag, RestResponse& response) {
  return ApplyETag(requestTag, ComputeResponseETag(response.body.Bytes()), response);
}

HRESULT ApplyETag(std::string_view requestTag, std::string_view tag, RestResponse& response) {
  RETURN_IF_FAILED(response.Properties()->Add(kRestEntityTag, tag));
  if (!EqualNoCase(tag, requestTag)) return S_OK;
  response.body = Variant();
  return response.Properties()->Add(kRestNotModified, true);
}

}  // namespace orvane
