#include "host/http/request_head.h"

#include <algorithm>
#include <charconv>

#include "base/url_text.h"

namespace kelvo {
namespace {

constexpr size_t kLargestHead = 64 * 1024;
constexpr char kHost[] = "Host";

// The names of methods and headers.
bool IsToken(std::string_view text) {
  constexpr std::string_view kMarks = "!#$%&'*+-.^_`|~";
  return !text.empty() && std::ranges::all_of(text, [&](char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || kMarks.find(c) != kMarks.npos;
  });
}

bool IsText(std::string_view value) {
  return std::ranges::none_of(value, [](unsigned char c) { return (c < 0x20 && c != '\t') || c == 0x7F; });
}

}  // namespace

size_t RequestHead::Take(std::string_view piece) {
  size_t taken = 0;
  while (IsArriving() && taken < piece.size()) {
    const std::string_view rest = piece.substr(taken);
    const size_t size = std::min(rest.find('\n'), rest.size() - 1) + 1;
    taken += size;
    m_size += size;
    m_line += rest.substr(0, size);
    if (m_size > kLargestHead) {
      Refuse(m_place == Place::headers ? 400 : 414);
    } else if (m_line.ends_with("\r\n")) {
      EndLine(std::string_view(m_line).substr(0, m_line.size() - 2));
      m_line.clear();
    } else if (m_line.ends_with('\n')) {
      Refuse(400);
    }
  }
  return taken;
}

std::string_view RequestHead::Header(std::string_view name) const {
  const auto found = m_headers.find(name);
  return found == m_headers.end() ? std::string_view() : found->second;
}

bool RequestHead::StaysConnected() const {
  // Nothing is promised to an old client: a proxy would send the requests of others after it.
  return !m_isOld && std::ranges::none_of(Split(Header("Connection"), ","),
                                          [](const String& word) { return EqualAsciiNoCase(word, "close"); });
}

void RequestHead::EndLine(std::string_view line) {
  if (line.empty() && m_place == Place::start) {
    m_place = Place::line;  // Some clients end a body with an empty line.
  } else if (m_place != Place::headers) {
    m_place = Place::headers;
    if (!ReadRequestLine(line)) Refuse(400);
  } else if (!line.empty()) {
    if (!ReadHeader(line)) Refuse(400);
  } else {
    m_place = Place::end;
    TakeHostFromTarget();
    if (!ReadFraming()) Refuse(400);
  }
}

bool RequestHead::ReadRequestLine(std::string_view line) {
  const auto [method, rest] = SplitOnce(line, ' ');
  const auto [target, version] = SplitOnce(rest, ' ');
  m_method = method;
  m_target = target;
  m_isOld = version == "HTTP/1.0";
  return IsToken(method) && !target.empty() && !HasControlCharacter(target) && (m_isOld || version == "HTTP/1.1");
}

// A line that goes on with the one before begins with a blank, and so has no name.
bool RequestHead::ReadHeader(std::string_view line) {
  const auto [name, rest] = SplitOnce(line, ':');
  if (!IsToken(name) || !rest.data() || !IsText(rest)) return false;
  const std::string_view value = Trim(rest);
  const auto [header, isNew] = m_headers.try_emplace(String(name), value);
  if (!isNew) header->second.append(", ").append(value);
  return true;
}

// Two ways in one request, or a length that others may read otherwise, are none.
bool RequestHead::ReadFraming() {
  const auto length = m_headers.find("Content-Length"), encoding = m_headers.find("Transfer-Encoding");
  if (encoding != m_headers.end()) {
    m_isInChunks = true;
    return length == m_headers.end() && EqualAsciiNoCase(encoding->second, "chunked");
  }
  if (length == m_headers.end()) return true;
  const char* const end = length->second.data() + length->second.size();
  const auto [stopped, error] = std::from_chars(length->second.data(), end, m_length);
  return error == std::errc() && stopped == end;
}

// "GET http://host/path": the address counts, not the Host header, which may name another.
void RequestHead::TakeHostFromTarget() {
  if (!StartsWithNoCase(m_target, "http://") && !StartsWithNoCase(m_target, "https://")) return;
  const size_t start = m_target.find("://") + 3, end = std::min(m_target.find_first_of("/?", start), m_target.size());
  const String host = m_target.substr(start, end - start);
  if (host.empty() || host.find('@') != host.npos) return;  // It stays an address that nobody knows.
  m_headers.insert_or_assign(kHost, host);
  m_target.erase(0, end);
  if (!m_target.starts_with('/')) m_target.insert(0, "/");
}

void RequestHead::Refuse(int32_t status) {
  m_refusal = status;
  m_place = Place::end;
}

}  // namespace kelvo
