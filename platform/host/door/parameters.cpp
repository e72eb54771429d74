#include "host/door/parameters.h"

#include <algorithm>

#include "base/disk_room.h"
#include "base/large_text.h"
#include "base/markup.h"
#include "base/text.h"
#include "base/url_text.h"
#include "host/door/accounts.h"
#include "host/door/packed_body.h"
#include "host/http/multipart_form.h"
#include "host/state/databases.h"
#include "json/in_place.h"
#include "json/parameters.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

constexpr char kToken[] = "token", kFormat[] = "f";
// What chooses rows, beside `where`.
constexpr std::string_view kSelection[] = {c_objectIds, c_geometry, "time", "fullText"};
constexpr int32_t kMostParameters = 1000;
// Of one that a service has read from JSON.
constexpr size_t kBytesOfValue = 50;
// One less than a document may have, since the input is one more object around it.
constexpr int kDeepestValue = 255;

// A packed body may unpack to so many times its size; a small one to more, as far as it stays small.
constexpr int64_t kLargestPackingRatio = 100;
constexpr int64_t kAlwaysUnpacked = 1 << 20;

// How much of a file comes between two looks at the disk.
constexpr int64_t kLookInterval = 1 << 20;

bool IsMultipart(const HttpRequest& request) { return MultipartForm::IsType(request.Header("Content-Type")); }

bool IsPacked(const HttpRequest& request) {
  const std::string_view encoding = request.Header("Content-Encoding");
  // Some clients take it for the place of the charset.
  return !encoding.empty() && !EqualNoCase(encoding, "identity") && !EqualNoCase(encoding, "utf-8");
}

bool CanBeUnpacked(std::string_view encoding) {
  return EqualAsciiNoCase(encoding, "gzip") || EqualAsciiNoCase(encoding, "deflate");
}

// 0 when it comes in chunks.
int64_t AnnouncedSize(const HttpRequest& request) {
  return request.Header("Transfer-Encoding").empty() ? LeadingInteger(request.Header("Content-Length")) : 0;
}

// Widgets that cut large files say so of each piece, and some of a whole file too.
bool IsPiece(const HttpRequest& request) {
  const std::string_view range = request.Header("Content-Range");
  const auto size = static_cast<uint64_t>(LeadingInteger(SplitOnce(range, '/').second));
  return !range.empty() && !EqualAsciiNoCase(range, Format("bytes 0-%d/%d", size - 1, size));
}

// Programs on Windows begin a file with it.
void PassOverMark(String& text) {
  constexpr std::string_view kMark = "\xEF\xBB\xBF";
  if (text.starts_with(kMark)) text.erase(0, kMark.size());
}

bool NestsTooDeeply(std::string_view value) {
  value = Trim(value);
  if (!value.starts_with('[') && !value.starts_with('{')) return false;
  int depth = 0;
  bool inText = false;
  for (size_t i = 0; i < value.size() && depth <= kDeepestValue; ++i) {
    const char c = value[i];
    if (c == '"') {
      inText = !inText;
    } else if (inText) {
      i += c == '\\';
    } else {
      depth += (c == '[' || c == '{') - (c == ']' || c == '}');
    }
  }
  return depth > kDeepestValue;
}

}  // namespace

void RequestInput::ReadForm(std::string_view form) {
  m_sent.clear();
  while (!form.empty()) {
    const auto [field, rest] = SplitOnce(form, '&');
    const auto [name, value] = SplitOnce(field, '=');
    AddField(PercentDecode(name, true), PercentDecode(value, true));
    form = rest;
  }
}

void RequestInput::LeaveToGateways(const std::function<bool(std::string_view name)>& isKnown) {
  if (!m_isBodyFilled) return;
  for (const String& name : m_ofAddress) {
    if (!isKnown(name)) m_input->Remove(name);
  }
}

bool RequestInput::ChoosesRows() const {
  const auto isFilled = [&](std::string_view name) { return IsFilled(m_input, name); };
  return isFilled("where") || std::ranges::any_of(kSelection, isFilled);
}

void RequestInput::ReadBody(HttpRequest& request) {
  for (const JSONMember& member : m_input->Members()) {
    if (member.key != kFormat) m_ofAddress.insert(member.key);
  }
  m_isBodyFilled = false;
  const std::string_view type = request.Header("Content-Type");
  if (IsMultipart(request)) return ReadParts(request);
  String body = ReadBytes(request);
  PassOverMark(body);
  // Command-line tools label JSON as a form unless they are told otherwise.
  if (StartsWithNoCase(type, kRestJsonType) || Trim(body).starts_with('{')) return ReadObject(std::move(body));
  if (!body.empty() && !type.empty() && !StartsWithNoCase(type, "application/x-www-form-urlencoded"))
    Refuse(415, "The body must be a form or a JSON object.");
  ReadForm(body);
}

String RequestInput::ReadBytes(HttpRequest& request) {
  String bytes;
  Receive(
      request, [&](const FormPart&) { Refuse(415, "The body must not be a form."); },
      [&](std::string_view piece) {
        KeepRoom(&bytes);
        bytes += piece;
      });
  return bytes;
}

String RequestInput::TakeInput(HttpRequest& request) {
  if (!request.KeepWhileServed(m_values * kBytesOfValue)) RefuseForRoom();
  String json = m_input->ToText();
  m_input->RemoveAll();
  m_texts.clear();
  return json;
}

void RequestInput::ReadObject(String text) {
  ComPtr<IJSONObject> body;
  const HRESULT parsed = Guarded([&] { body = ParseJSONInPlace(m_texts.emplace_front(std::move(text)), &m_values); });
  if (Failed(parsed)) Fail(AnswerError(m_refusal, parsed));
  for (auto& [name, node] : body->Members()) {
    Count(name);
    if (name == kToken) {
      TakeToken(node.Value().AsText());
    } else {
      // A service may read a text as one more document.
      if (node.Kind() == JSONKind::text) m_values += std::ranges::count(node.Value().Text(), ',');
      m_input->PutNode(name, std::move(node));
      DropForgedFile(name);
    }
  }
}

void RequestInput::ReadParts(HttpRequest& request) {
  m_sent.clear();
  String name, value;
  ComPtr<IStream> file;
  const auto endPart = [&] {
    if (file) {
      ThrowIfFailed(std::exchange(file, nullptr)->Commit());
    } else if (!name.empty()) {
      AddField(name, std::exchange(value, {}));
    }
  };
  const auto nextPart = [&](const FormPart& part) {
    endPart();
    name = part.name;
    value.clear();
    if (!part.fileName.empty()) file = BeginFile(part);
  };
  Receive(request, nextPart, [&](std::string_view bytes) {
    if (file) return ThrowIfFailed(WriteBytes(file, bytes));
    KeepRoom(&value);
    value += bytes;
  });
  endPart();
}

void RequestInput::Receive(HttpRequest& request, const Work<void(const FormPart&)>& nextPart,
                           const Work<void(std::string_view)>& bytes) {
  if (IsPiece(request)) Refuse(400, "By its Content-Range the body is only a part. Send the whole in one piece.");
  const bool isPacked = IsPacked(request);
  if (isPacked && !CanBeUnpacked(request.Header("Content-Encoding")))
    Refuse(415, "The encoding of the body is not known. Send it as it is, or packed with gzip.");
  if (isPacked && m_awaitsToken) Refuse(401, "A packed body needs the token in a header.");
  if (isPacked && IsMultipart(request)) Refuse(415, "A multipart form must not be packed.");
  const int64_t announced = AnnouncedSize(request);
  CheckSize(announced, IsMultipart(request) ? 0 : announced);
  if (IsMultipart(request)) CheckDisk(announced);

  int64_t arrived = 0, all = 0, besideFiles = 0, nextLook = kLookInterval;
  bool inFile = false;
  const auto take = [&](std::string_view piece) {
    all += std::ssize(piece);
    const bool counts = !inFile || m_awaitsToken || m_doubtsFiles;
    if (counts) besideFiles += std::ssize(piece);
    if (isPacked && all > kAlwaysUnpacked && all / kLargestPackingRatio > std::max(announced, arrived))
      Refuse(413, "The body unpacks to too much. Send it as it is.");
    CheckSize(all, besideFiles);
    if (inFile && all >= nextLook) {
      CheckDisk(0);
      nextLook = all + kLookInterval;
    }
    if (counts && !request.KeepInMemory(piece.size())) RefuseForRoom();
    bytes(piece);
  };
  std::optional<PackedBody> packed;
  if (isPacked) packed.emplace();
  const auto unpack = [&](std::string_view piece) {
    // What unpacks to nothing counts, too.
    CheckSize(arrived += std::ssize(piece), 0);
    if (!packed->Take(piece, take)) RefuseBroken();
  };
  // What reads the body knows no exceptions.
  HRESULT result = S_OK;
  const bool whole = request.ReadBody(
      [&](const FormPart& part) {
        inFile = !part.fileName.empty();
        return Succeeded(result = Guarded([&] { nextPart(part); }));
      },
      [&](std::string_view piece) {
        return Succeeded(result = Guarded([&] { packed ? unpack(piece) : take(piece); }));
      });
  ThrowIfFailed(result);
  if (!whole && request.IsTurnedAway()) RefuseForRoom();
  if (!whole || (packed && !packed->IsWhole())) RefuseBroken();
}

void RequestInput::CheckSize(int64_t all, int64_t besideFiles) {
  if (all > m_host.maxUploadSize) {
    Refuse(413,
           Format("A request may have at most %d bytes (maxUploadSize in the configuration).", m_host.maxUploadSize));
  }
  if (besideFiles <= m_host.maxRequestSize) return;
  if (m_doubtsFiles && m_isReader) Refuse(403, "This account may only read, which takes no large body.");
  if (m_awaitsToken || m_doubtsFiles) Refuse(401, "A large body needs the token before it.");
  Refuse(413, Format("Beside its files a request may have at most %d bytes (maxRequestSize in the configuration).",
                     m_host.maxRequestSize));
}

void RequestInput::CheckDisk(int64_t size) {
  if ((m_sparesDisk || m_doubtsFiles) && ReachesLastTenth(m_host.UploadFolder(), static_cast<uint64_t>(size)))
    Refuse(503, "The disk has no room for this: its last tenth is kept free for edits. Try again later.");
}

void RequestInput::TakeToken(String token) {
  m_token = std::move(token);
  m_doubtsFiles &= m_token.empty();
  if (!m_awaitsToken || m_token.empty()) return;
  Identify(m_host, m_token, m_refusal);
  m_awaitsToken = false;
}

ComPtr<IStream> RequestInput::BeginFile(const FormPart& part) {
  Count(part.name);
  // No operation takes more, and the others would be lost in silence.
  if (m_files) Refuse(400, "A request takes one file. Send each in a request of its own.");
  m_files.emplace(m_host.UploadFolder());
  const String stored = (m_files->Path() / NewRandomId()).string();
  const ComPtr<IJSONObject> entry = m_input->AddObject(part.name);
  entry->Put(kUploadedFilePath, stored);
  entry->Put(kClientFileName, PathOf(part.fileName).filename().string());
  entry->Put(c_contentType, part.contentType.empty() ? ContentTypeOf(PathOf(part.fileName).extension().string())
                                                     : String(part.contentType));
  return CreateFile(stored);
}

void RequestInput::AddField(std::string_view name, String value) {
  Count(name);
  if (name.empty()) return;
  if (!IsUtf8(name) || !IsUtf8(value)) Refuse(400, "Parameters must be UTF-8.");
  PassOverMark(value);
  // Libraries write a list as ids[]=1&ids[]=2 or as ids=1&ids=2, and an object as rows[0][id]=1. Passed over, it would
  // have all rows chosen, and the last value alone another row.
  const bool isPartOfList =
      name.find('[') != name.npos || (name == c_objectIds && !value.empty() && m_sent.contains(name));
  if (isPartOfList) Refuse(400, Format("'%s' is part of a list. %s", ShownName(name), kSeveralValues));
  if (value.empty()) {
    // A form sends every field, filled in or not. But parcels replaced without a record are deleted, and a calculation
    // without a selection is for all rows, so these must have been left out: null is refused there.
    const auto isName = [&](std::string_view key) { return EqualNoCase(name, key); };
    const bool mustTell = isName(c_record) || std::ranges::any_of(kSelection, isName);
    if (mustTell && m_input->Kind(name) == JSONKind::absent) m_input->Put(name, Variant::Null());
    return;
  }
  if (name == kToken) return TakeToken(std::move(value));
  if (!m_sent.emplace(name).second && name != kFormat) m_repeated = name;
  if (name == "exifInfo") return m_input->Put(name, value);  // A text, though it looks like a list.
  if (NestsTooDeeply(value)) Refuse(400, Format("The parameter '%s' is nested too deeply.", ShownName(name)));
  const bool mayBeObject = Trim(value).starts_with('{');
  AddFormValue(m_input, name, m_texts.emplace_front(std::move(value)), &m_values);
  if (mayBeObject) DropForgedFile(name);
}

void RequestInput::Count(std::string_view name) {
  if (++m_count > kMostParameters) Refuse(400, "The request has too many parameters.");
  if (const auto earlier = m_ofAddress.find(name); earlier != m_ofAddress.end()) m_ofAddress.erase(earlier);
  m_isBodyFilled |= name != kFormat && name != kToken;
}

void RequestInput::Refuse(int32_t status, std::string_view message) { Fail(AnswerError(m_refusal, status, message)); }

void RequestInput::RefuseBroken() { Refuse(400, "The body of the request is incomplete or malformed."); }

void RequestInput::RefuseForRoom() {
  Refuse(503, "The server has too many large requests at once. Send this one again later.");
}

// Only the door names files.
void RequestInput::DropForgedFile(std::string_view name) {
  const auto object = Member<ComPtr<IJSONObject>>(m_input, name);
  if (object && (*object)->Kind(kUploadedFilePath) != JSONKind::absent) m_input->Remove(name);
}

}  // namespace kelvo
