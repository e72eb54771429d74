#pragma once

#include <cstdint>
#include <string>

#include "host/http/connection.h"

namespace kelvo {

// A body that comes in chunks, without their frames. What the trailers say is passed over.
class ChunkedBody {
 public:
  explicit ChunkedBody(HttpConnection& connection) : m_connection(connection) {}

  // 0 at the end, negative for a frame that is broken or breaks off.
  ssize_t Read(char* buffer, size_t size);

 private:
  enum class Place { size, content, end, broken };

  bool ReadSize();
  bool ReadTrailers();
  bool ReadLine(std::string* line);

  HttpConnection& m_connection;
  Place m_place = Place::size;
  uint64_t m_left = 0;
};

}  // namespace kelvo
