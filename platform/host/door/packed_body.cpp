/*
 * Inflates a body through one zlib stream and a fixed buffer, handing on each portion before it
 * makes the next.
 */
#include "host/door/packed_body.h"

#include <array>
#include <new>

namespace kelvo {

PackedBody::PackedBody() {
  constexpr int kEitherCoding = 32;
  // With 32 added, zlib finds out from the header whether gzip or zlib data comes.
  if (inflateInit2(&m_stream, MAX_WBITS + kEitherCoding) != Z_OK) throw std::bad_alloc();
}

bool PackedBody::Take(std::string_view piece, const Work<void(std::string_view)>& unpacked) {
  std::array<char, 32 * 1024> room;
  m_stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(piece.data()));
  m_stream.avail_in = static_cast<uInt>(piece.size());
  int result = Z_OK;
  // A full buffer may leave output behind in zlib, so only a partly filled one ends the loop.
  do {
    m_stream.next_out = reinterpret_cast<Bytef*>(room.data());
    m_stream.avail_out = static_cast<uInt>(room.size());
    result = inflate(&m_stream, Z_NO_FLUSH);
    if (const size_t size = room.size() - m_stream.avail_out; size > 0) unpacked({room.data(), size});
  } while (result == Z_OK && m_stream.avail_out == 0);
  m_isWhole = result == Z_STREAM_END;
  // Z_BUF_ERROR says that more must come first.
  return m_isWhole ? m_stream.avail_in == 0 : result == Z_OK || result == Z_BUF_ERROR;
}

}  // namespace kelvo
