/*
 * Gathers the header of a ".dbf" from pieces of any size, then counts UTF-8 characters in the
 * column names and the records, keeping its place in a character from one piece to the next.
 */
#include <algorithm>

#include "geodatabase/shapefile.h"

namespace kelvo {
namespace {

constexpr size_t kColumnsAt = 32, kColumnSize = 32, kNameSize = 11;

// Where the records begin.
size_t HeaderSize(std::string_view header) {
  const size_t stated = static_cast<uint8_t>(header[8]) | static_cast<uint8_t>(header[9]) << 8;
  return std::max(stated, kColumnsAt);
}

}  // namespace

void EncodingSurvey::Add(std::string_view piece) {
  if (m_hasHeader) return AddTexts(piece);
  m_header += piece;
  if (m_header.size() < kColumnsAt || m_header.size() < HeaderSize(m_header)) return;
  m_hasHeader = true;
  // Copied before the header is cut to its size, which drops these bytes.
  const String records = m_header.substr(HeaderSize(m_header));
  m_header.resize(HeaderSize(m_header));
  for (size_t at = kColumnsAt; at + kColumnSize <= m_header.size(); at += kColumnSize) {
    const std::string_view name = std::string_view(m_header).substr(at, kNameSize);
    AddTexts(name.substr(0, name.find('\0')));
  }
  AddTexts(records);
}

void EncodingSurvey::AddTexts(std::string_view bytes) {
  for (const char letter : bytes) {
    const auto byte = static_cast<uint8_t>(letter);
    // For C3 A9 the first byte counts as a fault and awaits one more; the second takes the fault
    // back and counts a character. C3 41 leaves the fault.
    if (m_missingBytes > 0 && (byte & 0xC0) == 0x80) {
      if (--m_missingBytes > 0) continue;
      --m_faults;
      ++m_characters;
    } else {
      m_faults += byte >= 0x80;
      m_missingBytes = byte >= 0xF0 ? 3 : byte >= 0xE0 ? 2 : byte >= 0xC0 ? 1 : 0;
    }
  }
}

}  // namespace kelvo
