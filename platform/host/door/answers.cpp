/*
 * A REST response becomes an HTTP answer in two steps. ToHttp turns its properties into headers
 * and a content type and, where AnswerWithFile has marked it, replaces the body by an open file. A
 * failure there is turned into an error document, which takes the same path. Seal comes
 * afterwards, since it needs the final content type and bytes to decide on compression, and it
 * appends its headers without looking for earlier ones of the same name.
 */
#include "host/door/answers.h"

#include <algorithm>

#include "base/text.h"
#include "base/url_text.h"
#include "host/door/gzip.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

constexpr char kReturnType[] = "returnType";
constexpr char kDisposition[] = "Content-Disposition";
// Both bounds are exclusive: a body of 1024 bytes goes out as it is, one of 1025 may be packed,
// and one of 1 << 30 = 1073741824 may not.
constexpr size_t kSmallestCompressed = 1024;
constexpr size_t kLargestCompressed = 1 << 30;

// The words are sought anywhere in the lower-cased type, so they must be lower case themselves.
// "html" also finds application/xhtml+xml.
bool HoldsAny(std::string_view contentType, std::initializer_list<std::string_view> words) {
  const String small = ToLower(contentType);
  return std::any_of(words.begin(), words.end(), [&](std::string_view word) { return small.find(word) != small.npos; });
}

// Anyone may have stored such a body as an attachment, and a browser would run it in our name.
bool IsActive(std::string_view contentType) {
  return HoldsAny(contentType, {"html", "svg", "xml", "xsl", "script", "multipart"});
}

String Disposition(const char* kind, std::string_view fileName) {
  const String name = SafeFileName(fileName);
  const String encoded = PercentEncode(name);
  // A name that needs no encoding except for its spaces is quoted, as in filename="road map.pdf".
  // Others take the encoded form, where "Straße.pdf" becomes filename*=UTF-8''Stra%C3%9Fe.pdf.
  return PercentEncode(name, " ") == name ? Format("%s; filename=\"%s\"", kind, name)
                                          : Format("%s; filename*=UTF-8''%s", kind, encoded);
}

void SetHeader(HttpAnswer& answer, std::string_view name, String value) {
  std::erase_if(answer.headers, [&](const auto& header) { return EqualNoCase(header.first, name); });
  answer.headers.emplace_back(name, std::move(value));
}

void ReadProperty(const String& name, const Variant& value, HttpAnswer& answer) {
  if (name == kRestContentType) {
    answer.contentType = value.AsText();
  } else if (name == kRestEntityTag) {
    // Quotes are removed before new ones are set, so abc and "abc" both go out as "abc".
    SetHeader(answer, name, '"' + Replace(value.AsText(), "\"", "") + '"');
  } else if (name == kRestLastModified) {
    SetHeader(answer, name, value.AsText());
  } else if (name == "attachmentInfo") {
    const auto fileName = Member<String>(query<IJSONObject>(value.Object()), "name");
    if (fileName) SetHeader(answer, kDisposition, Disposition("inline", *fileName));
  } else if (const auto [header, start] = SplitOnce(name, ": "); start.data()) {
    // The property's name may carry the start of the value: "Content-Range: bytes " with the value
    // "0-9/100" gives the header Content-Range with "bytes 0-9/100". Properties that match no
    // branch are not sent.
    SetHeader(answer, header, String(start) + value.AsText());
  }
}

void OpenNamedFile(const RestResponse& response, const path& outputFolder, HttpAnswer& answer) {
  const ComPtr<IJSONObject> json = TryParseJSON(response.body.Bytes());
  // A body that is no JSON, a missing path, one outside the folder and an unset folder all end as
  // the empty path, which the next check refuses.
  const path file = json && !outputFolder.empty()
                        ? FindInside(outputFolder, Member<String>(json, "outputPath").value_or("")).value_or("")
                        : "";
  if (!std::filesystem::is_regular_file(file)) Fail(E_FAIL, "The file of the answer is not in the output folder.");
  answer.file = OpenFile(file.string());
  ThrowIfFailed(answer.file->GetSize(&answer.fileSize));
  // One that was written for this answer alone lasts as long as it is open.
  if (Member<bool>(response.properties, "removeFile") == true) RemoveTree(file);
  // The body was only the description with the server's path, and must not be sent along with the
  // file.
  answer.bytes = Variant();
  answer.contentType = Member<String>(json, c_contentType).value_or(ContentTypeOf(file.extension().string()));
  SetHeader(answer, kDisposition,
            Disposition("inline", Member<String>(json, c_name).value_or(file.filename().string())));
}

void MakeDownload(HttpAnswer& answer) {
  for (auto& [name, value] : answer.headers) {
    if (!EqualNoCase(name, kDisposition)) continue;
    // Only the kind before the semicolon is replaced, so inline; filename="a.html" becomes
    // attachment; filename="a.html". Without a semicolon the whole value is replaced.
    value.replace(0, value.find(';'), "attachment");
    return;
  }
  answer.headers.emplace_back(kDisposition, "attachment");
}

HttpAnswer Translate(const RestResponse& response, const path& outputFolder) {
  HttpAnswer answer = {.status = response.Status(), .bytes = response.body};
  for (auto& [name, node] : response.properties->Members()) ReadProperty(name, node.Value(), answer);
  // Leaves with the headers gathered so far, such as the entity tag, before a default content type
  // would be filled in.
  if (answer.status == 304) {
    answer.contentType.clear();
    return answer;
  }
  if (Member<String>(response.properties, kReturnType) == "file") OpenNamedFile(response, outputFolder, answer);
  // A type that came with an attachment may be anything, and must not keep it from being read.
  if (answer.contentType.empty() || HasControlCharacter(answer.contentType)) answer.contentType = ContentTypeOf("");
  // Must follow every step that can set the type, including that of a file, or an active one could
  // still be shown inline.
  if (IsActive(answer.contentType)) MakeDownload(answer);
  if (answer.status == 401) SetHeader(answer, "WWW-Authenticate", "Bearer");
  const bool isText = answer.contentType.starts_with("text/") || answer.contentType.ends_with("json");
  // text/csv becomes "text/csv; charset=utf-8", while a type that already has parameters keeps
  // them unchanged.
  if (isText && answer.contentType.find(';') == String::npos) answer.contentType += "; charset=utf-8";

  const auto isBroken = [](const auto& header) { return HasControlCharacter(header.first + header.second); };
  if (std::any_of(answer.headers.begin(), answer.headers.end(), isBroken)) {
    Fail(E_FAIL, "A header of the answer holds a line break.");
  }
  return answer;
}

bool TakesGzip(std::string_view acceptedEncodings) {
  for (const String& encoding : Split(acceptedEncodings, ",")) {
    const auto [name, weight] = SplitOnce(encoding, ';');
    // Plain "gzip" has no weight and counts as 1, "gzip;q=0.5" is taken, and "gzip;q=0" is a
    // refusal. A lone "*" does not count as gzip.
    if (EqualNoCase(Trim(name), "gzip")) return ParseNumber(SplitOnce(weight, '=').second).value_or(1) > 0;
  }
  return false;
}

}  // namespace

void AnswerWithFile(RestResponse& response, const path& file) {
  const auto description = MakeJSONObject();
  description->Put("outputPath", file.string());
  response.body = description;
  response.Properties()->Put(kReturnType, "file");
}

HttpAnswer ToHttp(RestResponse& response, const path& outputFolder) {
  try {
    return Translate(response, outputFolder);
  } catch (const std::exception&) {
    const HRESULT failure = ResultOfException();
    // Drops the properties as well as the body. A bad header or file mark left behind would make
    // the second translation fail too, and that one is outside the try block.
    response = {};
    Ignore(AnswerError(response, failure));
  }
  return Translate(response, outputFolder);
}

void Seal(HttpAnswer& answer, const HostConfiguration& host, std::string_view origin,
          std::string_view acceptedEncodings) {
  const std::vector<String>& allowed = host.allowedOrigins;
  const auto isAllowed = [&](std::string_view one) {
    return std::find(allowed.begin(), allowed.end(), one) != allowed.end();
  };
  const bool allowsAll = allowed.empty() || isAllowed("*");
  answer.headers.emplace_back("X-Content-Type-Options", "nosniff");
  // A cache in front may hand it on for a second, and must then ask whether it still holds. Browsers ask each time.
  answer.headers.emplace_back("Cache-Control", answer.isForAll ? "max-age=0, s-maxage=1" : "private, no-cache");
  // Origin is named only when the headers depend on it. Otherwise a shared cache could give one
  // origin the answer meant for another.
  answer.headers.emplace_back("Vary",
                              allowsAll ? "Accept-Encoding, Authorization" : "Accept-Encoding, Authorization, Origin");
  if (allowsAll || isAllowed(origin)) {
    answer.headers.emplace_back("Access-Control-Allow-Origin", allowsAll ? "*" : origin);
    answer.headers.emplace_back("Access-Control-Expose-Headers", "ETag, Content-Disposition");
  }

  const std::string_view bytes = answer.bytes.Bytes();
  String packed;
  // Gzip runs last, after the cheap tests. If it fails or saves nothing, the plain bytes go out
  // without a Content-Encoding. An answer from a file has no bytes here and is not packed.
  if (bytes.size() > kSmallestCompressed && bytes.size() < kLargestCompressed && TakesGzip(acceptedEncodings) &&
      !HoldsAny(answer.contentType, {"image/", "video/", "audio/", "zip"}) && Gzip(bytes, &packed)) {
    // This ends the life of what `bytes` points to, so the view must not be read afterwards.
    answer.bytes = Variant::FromBytes(std::move(packed));
    answer.headers.emplace_back("Content-Encoding", "gzip");
  }
}

}  // namespace kelvo
