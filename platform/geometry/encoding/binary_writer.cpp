/*
 * Encodes a shape as protobuf fields or as a compact buffer without tags. Both ways fill the
 * scratch memory that MakeRoom has sized for the longest case, and Flush then copies the result to
 * the output, so the functions in between pass a bare pointer along and check no bounds. Parts,
 * arcs and coordinates are stored as differences, which keeps their varints short.
 */
#include <cstring>

#include "base/varint.h"
#include "geometry/encoding/cells.h"
#include "geometry/encoding/writers.h"

namespace kelvo::geo {
namespace {

constexpr size_t kLongestVarint = 10;
constexpr uint32_t kVarintField = 0, kLengthField = 2;
// The fields of KelvoTypes_Geometry.
constexpr uint32_t kTypeField = 1, kPartsField = 2, kCoordsField = 3, kArcsField = 4;

char* PutDifference(char* at, int64_t cell, int64_t* before) {
  return PutVarint(at, ZigZag(cell - std::exchange(*before, cell)));
}

// Each varint is the number of vertices of a part times 4, plus its kind. Parts that end at 5 and
// 9 give 20 and 16, each plus the kind.
char* PutParts(char* at, const Shape& shape) {
  uint32_t begin = 0;
  for (const Part& part : shape.parts) {
    at = PutVarint(at, uint64_t{part.end - std::exchange(begin, part.end)} * 4 + static_cast<uint64_t>(part.kind));
  }
  return at;
}

// The differences are unsigned, so the arcs must ascend: a smaller successor would wrap to a huge
// number.
char* PutArcs(char* at, const Shape& shape) {
  uint32_t before = 0;
  for (const uint32_t middle : shape.arcs) at = PutVarint(at, middle - std::exchange(before, middle));
  return at;
}

char* PutCoords(char* at, const Shape& shape, const Grid& grid) {
  int64_t before[4] = {};
  const bool hasZ = shape.hasZ, hasM = shape.hasM;
  const double* const end = shape.ordinates.data() + shape.ordinates.size();
  for (const double* next = shape.ordinates.data(); next < end;) {
    // x and y are only cut to integers, so they must be cells of the grid already, unlike z and m.
    at = PutDifference(at, static_cast<int64_t>(*next++), &before[0]);
    at = PutDifference(at, static_cast<int64_t>(*next++), &before[1]);
    if (hasZ) at = PutDifference(at, CellOf(grid, 2, *next++), &before[2]);
    if (hasM) at = PutDifference(at, CellOf(grid, 3, *next++), &before[3]);
  }
  return at;
}

// The length is known only afterwards: one byte is left for it, and a longer content is moved up.
template <class Put>
char* PutPacked(char* at, uint32_t field, Put&& put) {
  *at++ = static_cast<char>(field << 3 | kLengthField);
  const size_t size = put(at + 1) - (at + 1);
  size_t lengthBytes = 1;
  while (size >> (7 * lengthBytes)) ++lengthBytes;
  // A content of 300 bytes needs two bytes for its length, so it moves up by one before the length
  // would overwrite its first byte.
  if (lengthBytes > 1) std::memmove(at + lengthBytes, at + 1, size);
  return PutVarint(at, size) + size;
}

}  // namespace

char* BinaryWriter::MakeRoom(const Shape& shape) {
  // One varint for each number, and 80 bytes more for type, tags, lengths and decimals.
  const size_t size = (shape.ordinates.size() + shape.parts.size() + shape.arcs.size() + 8) * kLongestVarint;
  if (m_scratch.size() < size) m_scratch.resize(size);
  return m_scratch.data();
}

void BinaryWriter::Flush(const char* end, int32_t fieldNumber, String* out) const {
  const size_t size = end - m_scratch.data();
  // Field number 0 leaves the content bare; any other makes it a field of an enclosing message.
  if (fieldNumber != 0) {
    char front[2 * kLongestVarint];
    out->append(front,
                PutVarint(PutVarint(front, static_cast<uint64_t>(fieldNumber) << 3 | kLengthField), size) - front);
  }
  out->append(m_scratch.data(), size);
}

void BinaryWriter::AppendPbf(const Shape& shape, const Grid& grid, int32_t fieldNumber, String* out) {
  char* at = MakeRoom(shape);
  *at++ = kTypeField << 3 | kVarintField;
  *at++ = static_cast<char>(shape.type);
  if (!shape.IsEmpty()) {
    at = PutPacked(at, kPartsField, [&](char* content) { return PutParts(content, shape); });
    at = PutPacked(at, kCoordsField, [&](char* content) { return PutCoords(content, shape, grid); });
  }
  if (shape.HasArcs()) at = PutPacked(at, kArcsField, [&](char* content) { return PutArcs(content, shape); });
  Flush(at, fieldNumber, out);
}

// Without tags the order is the format. The coordinates have no count: it follows from the parts
// and the flags for z and m.
void BinaryWriter::AppendCompact(const Shape& shape, const Grid& grid, const int8_t (&decimals)[3], int32_t fieldNumber,
                                 String* out) {
  char* at = MakeRoom(shape);
  *at++ = static_cast<char>(static_cast<int>(shape.type) + shape.hasZ * kCompactZ + shape.hasM * kCompactM +
                            shape.HasArcs() * kCompactArcs);
  *at++ = decimals[0];
  if (shape.hasZ) *at++ = decimals[1];
  if (shape.hasM) *at++ = decimals[2];
  at = PutParts(PutVarint(at, shape.PartCount()), shape);
  if (shape.HasArcs()) at = PutArcs(PutVarint(at, shape.arcs.size()), shape);
  Flush(PutCoords(at, shape, grid), fieldNumber, out);
}

}  // namespace kelvo::geo
