#pragma once

#include <vector>

#include "geometry/encoding.h"

// Each writes a shape as it is: the encoder has projected and thinned it.
namespace kelvo::geo {

struct JsonStyle {
  int32_t decimals = -1;
  bool cells = false;  // x and y are whole numbers of a grid, written as differences within lines and rings
  bool geoJson = false;
};

// Without the closing brace, so that more members can follow.
void OpenJsonShape(const Shape& shape, const JsonStyle& style, String* out);
void OpenJsonBox(const Envelope& box, int32_t decimals, String* out);

// Takes shapes whose x and y are whole numbers of the grid already. A field number other than 0 puts PBF tag and
// length in front.
class BinaryWriter {
 public:
  void AppendPbf(const Shape& shape, const Grid& grid, int32_t fieldNumber, String* out);
  void AppendCompact(const Shape& shape, const Grid& grid, const int8_t (&decimals)[3], int32_t fieldNumber,
                     String* out);

 private:
  char* MakeRoom(const Shape& shape);
  void Flush(const char* end, int32_t fieldNumber, String* out) const;

  std::vector<char> m_scratch;
};

}  // namespace kelvo::geo
