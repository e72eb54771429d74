#pragma once

#include <string>
#include <string_view>

#include "host/http/connection.h"
#include "host/http/request_head.h"

namespace kelvo {

// The body as it comes, without the frames of its chunks. What the trailers say is passed over.
class RequestBody {
 public:
  RequestBody(HttpConnection& connection, const RequestHead& head);

  // Holds until the next call. Empty at the end, and where the body is broken or breaks off.
  std::string_view Next();
  bool HasEnded() const { return m_place == Place::end; }

 private:
  enum class Place { size, content, end, broken };

  Place PassContentEnd();
  Place ReadSize();
  bool PassTrailers();
  bool ReadLine();

  HttpConnection& m_connection;
  const bool m_isInChunks;
  Place m_place;
  uint64_t m_left;  // Of the content, or of this chunk.
  size_t m_taken = 0;
  std::string m_line;
};

}  // namespace kelvo
