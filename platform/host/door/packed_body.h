#pragma once

#include <zlib.h>

#include <string_view>

#include "com/work.h"

namespace kelvo {

// Unpacks what comes as gzip or deflate, piece by piece, so that whoever takes it can stop it at any size.
class PackedBody {
 public:
  PackedBody();
  PackedBody(const PackedBody&) = delete;
  ~PackedBody() { inflateEnd(&m_stream); }

  // False when it is malformed.
  bool Take(std::string_view piece, const Work<void(std::string_view)>& unpacked);
  // An empty body is one, too.
  bool IsWhole() const { return m_isWhole; }

 private:
  z_stream m_stream{};
  bool m_isWhole = true;
};

}  // namespace kelvo
