/*
 * Undoes the chunked framing as a state machine: Read takes a size line when a chunk is due, hands
 * out content until m_left is 0, then takes the line end behind it. The chunk of size 0 leads
 * through the trailers to the end. A broken frame is final: later reads keep failing.
 */
#include "host/http/chunked_body.h"

#include <algorithm>
#include <charconv>

namespace kelvo {
namespace {

constexpr size_t kLongestLine = 8 * 1024;
constexpr int kMostTrailers = 100;

}  // namespace

ssize_t ChunkedBody::Read(char* buffer, size_t size) {
  if (m_place == Place::size && !ReadSize()) m_place = Place::broken;
  if (m_place == Place::end) return 0;
  if (m_place == Place::broken) return -1;

  const ssize_t read = m_connection.Read(buffer, static_cast<size_t>(std::min<uint64_t>(size, m_left)));
  m_left -= static_cast<uint64_t>(std::max<ssize_t>(read, 0));
  if (read <= 0) {
    m_place = Place::broken;
    return -1;
  }
  if (m_left == 0) {
    std::string line;
    m_place = ReadLine(&line) && line.empty() ? Place::size : Place::broken;
  }
  return read;
}

// Strict: where a proxy in front reads another length than we do, a body can hide a second request.
bool ChunkedBody::ReadSize() {
  std::string line;
  if (!ReadLine(&line)) return false;
  const char* const end = line.data() + std::min(line.find_first_of("; \t"), line.size());
  // "1a;x=y" gives 26. A sign, an empty line or more than 64 bits is an error, and "1g" or "0x1a"
  // stops before the end.
  const auto [stopped, error] = std::from_chars(line.data(), end, m_left, 16);
  if (error != std::errc() || stopped != end) return false;
  m_place = m_left > 0 ? Place::content : Place::end;
  return m_left > 0 || ReadTrailers();
}

bool ChunkedBody::ReadTrailers() {
  std::string line;
  // One turn more than there may be trailers, for the empty line: 100 pass, a 101st fails.
  for (int i = 0; i <= kMostTrailers; ++i) {
    if (!ReadLine(&line)) return false;
    if (line.empty()) return true;
  }
  return false;
}

bool ChunkedBody::ReadLine(std::string* line) {
  line->clear();
  for (char c = 0; line->size() <= kLongestLine; *line += c) {
    if (m_connection.Read(&c, 1) != 1) return false;
    if (c != '\n') continue;
    if (!line->ends_with('\r')) return false;
    line->pop_back();
    return true;
  }
  return false;
}

}  // namespace kelvo
