/*
 * Hands out the body of a request piece by piece, as views of what the connection has received,
 * and strips the frames of the chunks on the way. Each call of Next first gives back the piece
 * before it, then moves m_place from spent content over its line break and the next size line to
 * new content. End and broken are final: every later call gives an empty piece.
 */
#include "host/http/request_body.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace kelvo {
namespace {

// What stands before a chunk, or all trailers.
constexpr size_t kLargestFrame = 8 * 1024;

}  // namespace

RequestBody::RequestBody(HttpConnection& connection, const RequestHead& head)
    : m_connection(connection),
      m_isInChunks(head.IsBodyInChunks()),
      m_place(m_isInChunks ? Place::size : Place::content),
      m_left(head.BodyLength()) {}

std::string_view RequestBody::Next() {
  m_connection.Pass(std::exchange(m_taken, 0));
  if (m_place == Place::content && m_left == 0) m_place = PassContentEnd();
  if (m_place == Place::size) m_place = ReadSize();
  if (m_place != Place::content) return {};

  const std::string_view content = m_connection.Await().substr(0, m_left);
  if (content.empty()) m_place = Place::broken;
  m_taken = content.size();
  m_left -= m_taken;
  return content;
}

RequestBody::Place RequestBody::PassContentEnd() {
  if (!m_isInChunks) return Place::end;
  return ReadLine() && m_line.empty() ? Place::size : Place::broken;
}

// Strict: where a proxy in front reads another length than we do, a body can hide a second request.
RequestBody::Place RequestBody::ReadSize() {
  if (!ReadLine()) return Place::broken;
  // For "1a;name=x" the number ends before the semicolon and gives 26. An empty line or "5x" is
  // refused.
  const char* const end = m_line.data() + std::min(m_line.find_first_of("; \t"), m_line.size());
  const auto [stopped, error] = std::from_chars(m_line.data(), end, m_left, 16);
  if (error != std::errc() || stopped != end) return Place::broken;
  return m_left > 0 ? Place::content : PassTrailers() ? Place::end : Place::broken;
}

bool RequestBody::PassTrailers() {
  for (size_t size = 0; size <= kLargestFrame; size += m_line.size()) {
    if (!ReadLine()) return false;
    if (m_line.empty()) return true;
  }
  return false;
}

bool RequestBody::ReadLine() {
  m_line.clear();
  while (!m_line.ends_with('\n')) {
    const std::string_view unread = m_connection.Await();
    if (unread.empty() || m_line.size() > kLargestFrame) return false;
    // With "5\r\nhello" this takes 3 bytes and leaves the content unread. Without a newline find
    // gives npos, and the whole piece is taken.
    const size_t size = std::min(unread.find('\n'), unread.size() - 1) + 1;
    m_line += unread.substr(0, size);
    m_connection.Pass(size);
  }
  if (!m_line.ends_with("\r\n")) return false;
  m_line.resize(m_line.size() - 2);
  return true;
}

}  // namespace kelvo
