/*
 * Turns what a request handler leaves behind into an HTTP answer: a body of bytes and properties
 * with status and content type. Errors of each kind end in WriteError, which builds the JSON
 * document and marks the response with a status. That mark makes the first error stay, because
 * later calls see it and leave the response alone. Finish comes last, completes a good answer and
 * turns a remaining failure into an error. The thread's recorded error information supplies words
 * and is cleared on the way.
 */
#include "host/rest.h"

#include <algorithm>

#include "base/enum_values.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/edits.h"
#include "geodatabase/versions.h"
#include "json/vocabulary.h"
#include "json/writer.h"

namespace kelvo {
namespace {

// StatusOfResult gives 500 for a failure that is neither here nor among the asset errors below.
constexpr std::pair<HRESULT, int32_t> kStatusByResult[] = {
    {E_INVALIDARG, 400},         {E_INVALID_SQL, 400},        {E_PARAMETER_VALUE, 400},     {E_PARAMETER_MISSING, 400},
    {ResultOf(0x80040065), 400}, {E_NOT_OWNER, 401},          {ResultOf(0x80040070), 403},  {ResultOf(0x80040071), 403},
    {ResultOf(0x80040502), 403}, {ResultOf(0x80040505), 403}, {E_NO_SUCH_LAYER, 404},       {ResultOf(0x80040501), 404},
    {E_NO_SUCH_VERSION, 404},    {E_HISTORY_MISSING, 400},    {E_VERSION_NAME, 400},        {E_VERSION_NAME_LIMIT, 400},
    {E_TEXT_TOO_LONG, 400},      {E_DEFAULT_VERSION, 400},    {E_NO_CONFLICT, 400},         {E_IN_TOPOLOGY, 400},
    {E_ACCESSDENIED, 403},       {E_VERSION_EXISTS, 409},     {E_VERSION_IN_USE, 409},      {E_LOCK_CONFLICT, 409},
    {E_NO_SESSION_LOCK, 409},    {E_SESSION_EDITING, 409},    {E_SESSION_NOT_EDITING, 409}, {E_NOT_RECONCILED, 409},
    {E_NOT_POSTED, 409},         {E_DATA_LOCKED, 503},
};

// These tell of a wrong request for assets.
constexpr EditErrorKind kAssetRequestErrors[] = {EditErrorKind::NoObjects3D,      EditErrorKind::AssetNameMissing,
                                                 EditErrorKind::AssetHashMissing, EditErrorKind::AssetMissing,
                                                 EditErrorKind::NoMainAsset,      EditErrorKind::NotConverted};

// In the order of RestErrorKind.
constexpr std::pair<int32_t, std::string_view> kErrorKinds[] = {
    {400, "Invalid or missing parameters."},
    {403, "The requested capability is not supported."},
    {403, "User privileges do not allow the operation."},
    {400, "The operation was rolled back."},
};
// AnswerError uses the kind as an index, so a kind without a row would read past the end.
static_assert(std::size(kErrorKinds) == ValueCount<RestErrorKind>());

constexpr std::string_view kSecretWords[] = {"token", "password", "secret", "key"};

// The mere presence of a status counts, whatever its value. WriteError sets it together with a
// body of bytes, which is why Finish can then skip CompleteBody.
bool HasError(const RestResponse& response) {
  return response.properties && response.properties->Kind(kRestStatus) != JSONKind::absent;
}

String MessageOf(std::string_view given, const std::optional<ErrorInfo>& info, HRESULT result) {
  String message(given);
  // The description goes before the composed text of the information. The fixed sentence at the
  // end serves an HTTP status that came without words, information or failed result.
  if (message.empty() && info) message = info->description.empty() ? ErrorInfoText(*info) : info->description;
  if (message.empty() && Failed(result)) message = ErrorText(result);
  return message.empty() ? "Unable to complete operation." : message;
}

// The explanations that were recorded for the client, as far as they say something new.
void WriteExplanations(const ErrorInfo& info, const String& message, const std::vector<String>& given,
                       JSONWriter& writer) {
  for (const ErrorRecord& record : info.records) {
    if (record.code == E_DETAIL && message.find(record.text) == String::npos &&
        std::find(given.begin(), given.end(), record.text) == given.end()) {
      writer.Write({}, record.text);
    }
  }
}

String ErrorDocument(int32_t status, HRESULT result, std::string_view given, const ErrorDetails& more,
                     const std::optional<ErrorInfo>& info, bool withSuccess) {
  const String message = MessageOf(given, info, result);
  JSONWriter writer;
  writer.StartObject();
  if (withSuccess) writer.Write(c_success, false);
  writer.StartObject(c_error);
  writer.Write(c_code, status);
  if (Failed(result)) writer.Write(c_extendedCode, result);
  writer.Write(c_message, message);
  writer.StartArray(c_details);
  for (const String& detail : more.details) writer.Write({}, detail);
  if (more.detailObjects) more.detailObjects->WriteContent(&writer);
  // The recorded explanations belong to the recorded error, so they are left out when the caller
  // has given a message of its own.
  if (info && given.empty()) WriteExplanations(*info, message, more.details, writer);
  writer.EndArray();
  if (more.infos) writer.Write("infos", more.infos);
  writer.EndObject();
  writer.EndObject();
  return writer.TakeText();
}

// Of a job: beside the error its status and where the same document lies.
String FailedDocument(std::string_view error, std::string_view url) {
  // Parsed again so that the two members stand beside "error". The job's file has been written
  // before and does not contain them.
  const ComPtr<IJSONObject> failed = ParseJSON(error);
  failed->Put(c_status, "Failed");
  failed->Put("resultUrl", url);
  return failed->ToText();
}

HRESULT WriteError(RestResponse& response, int32_t code, std::string_view message, const ErrorDetails& more,
                   bool withSuccess) {
  const std::optional<ErrorInfo> info = TakeErrorInfo();
  if (HasError(response)) return E_ANSWERED;
  // A negative code such as E_INVALIDARG is a failure, whose status is looked up (400) and which
  // appears as "extendedCode". A code such as 404 is the status itself, and then "extendedCode"
  // comes from more.code, if that is a failure.
  const HRESULT failure = code < 0 ? ResultOf(code) : S_OK;
  int32_t status = Failed(failure) ? StatusOfResult(failure) : code;
  // An unlisted failure counts as the client's fault if its information was recorded under the
  // request error id.
  if (Failed(failure) && status == 500 && info && info->iid == kRequestErrorId) status = 400;
  String document = ErrorDocument(status, Failed(failure) ? failure : more.code, message, more, info, withSuccess);
  // Done after the document is built, so that it keeps the code as given: a code of 1000 stands in
  // the text, while the HTTP status becomes 500.
  if (status < 400 || status > 599) status = 500;
  // If the file cannot be written, the client gets the full document with its error status
  // instead. If it can, the request itself counts as successful, and the job's failure is told in
  // the body.
  if (more.job && Succeeded(Guarded([&] { WriteWholeFile(more.job->path, document); }))) {
    document = FailedDocument(document, more.job->url);
    status = 200;
  }
  ClearErrorInfo();
  // Tags and file names of the answer that was under way must not stick to the error.
  response.properties.Reset();
  response.Properties()->Put(kRestStatus, status);
  AnswerBytes(response, std::move(document));
  return E_ANSWERED;
}

void CompleteBody(RestResponse& response) {
  // HTTP allows no body with 304, so no content type is added either.
  if (response.Status() == 304) {
    response.body = Variant();
    return;
  }
  if (response.body.IsText()) {
    response.body = Variant::FromBytes(String(response.body.Text()));
  } else if (response.body.IsNothing()) {
    // This also replaces a content type that the handler had set, whereas the other cases below
    // keep it and fall back on JSON only when there is none.
    return AnswerBytes(response, "{}");
  } else if (!response.body.IsBytes()) {
    JSONWriter writer;
    writer.Write({}, response.body);
    writer.Finish();
    response.body = Variant::FromBytes(writer.TakeText());
  }
  IJSONObject* properties = response.Properties();
  if (properties->Kind(kRestContentType) == JSONKind::absent) properties->Put(kRestContentType, kRestJsonType);
}

bool IsSecret(std::string_view name) {
  // Secret words count anywhere in a name, so "apiKey" is hidden. "Keywords" would match "key"
  // too, but only "s" is left of it here and it stays readable.
  const String small = Replace(ToLower(name), "keyword", "");
  return std::any_of(std::begin(kSecretWords), std::end(kSecretWords),
                     [&](std::string_view word) { return small.find(word) != String::npos; });
}

void WriteRedacted(const JSONName& name, const Variant& value, JSONWriter& writer) {
  if (const auto object = query<IJSONObject>(value.Object())) {
    writer.StartObject(name);
    // A secret member is replaced as a whole, even when it holds an object or array. Objects
    // inside arrays are walked too, so secrets are found at any depth.
    for (auto& [key, node] : object->Members())
      WriteRedacted(key, IsSecret(key) ? Variant("***") : node.Value(), writer);
    writer.EndObject();
  } else if (const auto array = query<IJSONArray>(value.Object())) {
    writer.StartArray(name);
    for (int32_t i = 0; i < array->Count(); ++i) WriteRedacted({}, array->GetVariant(i), writer);
    writer.EndArray();
  } else {
    writer.Write(name, value);
  }
}

}  // namespace

IJSONObject* RestResponse::Properties() {
  // Making the object already turns Answered() true, even if nothing is put into it.
  if (!properties) properties = MakeJSONObject();
  return properties;
}

int32_t RestResponse::Status() const {
  // The status of an error goes before the mark for an unmodified answer.
  if (const auto status = Member<int32_t>(properties, kRestStatus)) return *status;
  return Member<String>(properties, kRestNotModified) == "true" ? 304 : 200;
}

void AnswerBytes(RestResponse& response, String bytes, std::string_view contentType) {
  // Other properties stay as they are. WriteError relies on this, as it sets the status just
  // before.
  response.body = Variant::FromBytes(std::move(bytes));
  response.Properties()->Put(kRestContentType, contentType);
}

int32_t StatusOfResult(HRESULT failure) {
  for (const auto& [result, status] : kStatusByResult) {
    if (result == failure) return status;
  }
  for (const EditErrorKind kind : kAssetRequestErrors) {
    if (ErrorOf(kind).code == failure) return 400;
  }
  return 500;
}

HRESULT AnswerError(RestResponse& response, int32_t code, std::string_view message, const ErrorDetails& more) {
  return WriteError(response, code, message, more, false);
}

HRESULT AnswerError(RestResponse& response, RestErrorKind kind, std::string_view message, const ErrorDetails& more) {
  const auto& [status, text] = kErrorKinds[static_cast<size_t>(kind)];
  return AnswerError(response, status, message.empty() ? text : message, more);
}

HRESULT AnswerObject(HRESULT hr, std::string_view details, IJSONObject* object, RestResponse& response) {
  // An error already answered stays, even when hr is a success; the object is then dropped.
  if (HasError(response)) return E_ANSWERED;
  String text = "{}";
  // A failure while writing the text becomes hr and is answered like one of the caller's. A null
  // object with success gives "{}".
  if (Succeeded(hr) && object) hr = Guarded([&] { text = object->ToText(); });
  if (Succeeded(hr)) {
    AnswerBytes(response, std::move(text));
    return S_OK;
  }
  ErrorDetails more;
  if (!details.empty()) more.details.emplace_back(details);
  return WriteError(response, hr, {}, more, true);
}

void Finish(HRESULT hr, RestResponse& response) {
  // If completing the body fails, that failure takes the place of hr and is answered in the next
  // step. When an error stands already, AnswerError leaves it unchanged.
  if (Succeeded(hr) && !HasError(response)) hr = Guarded([&] { CompleteBody(response); });
  if (Failed(hr)) Ignore(AnswerError(response, hr));
  // Also after success, so that the next request on this thread does not find old information.
  ClearErrorInfo();
}

String RedactedText(IJSONObject* properties) {
  if (!properties) return "{}";
  JSONWriter writer;
  WriteRedacted({}, properties, writer);
  return writer.TakeText();
}

}  // namespace kelvo
