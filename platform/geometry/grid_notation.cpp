/*
 * Reads a position in military grid notation (MGRS), such as 31U DQ 4825 1193. The text is split
 * into zone number, three letters and digits; the letters lead to a square of 100 km, by
 * PolarSquare without a zone number and by ZoneSquare with one. The digits then place a point in
 * the square, which is projected to the wanted reference. Text that does not fit gives no value.
 */
#include <cmath>

#include "base/text.h"
#include "geometry/projection.h"

namespace kelvo {
namespace {

constexpr std::string_view kDigits = "0123456789";
constexpr std::string_view kLetters = "ABCDEFGHJKLMNPQRSTUVWXYZ";
constexpr std::string_view kBands = "CDEFGHJKLMNPQRSTUVWX";
constexpr double kSquare = 100'000;
constexpr double kRowCycle = 20 * kSquare;

// The row of the lowest square that reaches into each band of latitude.
constexpr int kLowestRows[] = {11, 20, 28, 37, 46, 55, 64, 73, 82, 91, 0, 8, 17, 26, 35, 44, 53, 62, 70, 79};

// Columns and rows count squares of 100 km from the origin of the reference. ZAH is column 20 + 0
// and row 13 + 7, which gives 2,000,000 for both x and y.
struct PolarZone {
  char letter;
  int32_t code;
  std::string_view columns;
  int firstColumn, firstRow, rows;
};

constexpr PolarZone kPolarZones[] = {
    {'A', 32761, "JKLPQRSTUXYZ", 8, 8, 24},
    {'B', 32761, "ABCFGHJKLPQR", 20, 8, 24},
    {'Y', 32661, "RSTUXYZ", 13, 13, 14},
    {'Z', 32661, "ABCFGHJ", 20, 13, 14},
};

// The south-west corner of a square of 100 km, in the reference of that code.
struct Square {
  int32_t code;
  double x, y;
};

std::optional<Square> PolarSquare(std::string_view letters) {
  for (const PolarZone& zone : kPolarZones) {
    const size_t column = zone.columns.find(letters[1]), row = kLetters.substr(0, zone.rows).find(letters[2]);
    if (zone.letter != letters[0] || column == String::npos || row == String::npos) continue;
    return Square{zone.code, (zone.firstColumn + column) * kSquare, (zone.firstRow + row) * kSquare};
  }
  return std::nullopt;
}

// Column letters come in three sets of eight that take turns by zone: A to H for zone 31, J to R
// for 32, S to Z for 33. For 31U DQ, D gives x 400,000. Q is row 14, so y starts at 1,400,000 and
// goes up by 2,000,000 until it reaches row 53, the lowest of band U: 5,400,000.
std::optional<Square> ZoneSquare(int zone, std::string_view letters) {
  if (zone < 1 || zone > 60) return std::nullopt;
  const size_t band = kBands.find(letters[0]), column = kLetters.substr((zone - 1) % 3 * 8, 8).find(letters[1]);
  const size_t row = kLetters.substr(0, 20).find(letters[2]);
  if (band == String::npos || column == String::npos || row == String::npos) return std::nullopt;
  // Row letters repeat every 2,000 km, and even zones begin five letters on.
  double y = (row + (zone % 2 == 0 ? 15 : 0)) % 20 * kSquare;
  while (y < kLowestRows[band] * kSquare) y += kRowCycle;
  // Bands from N on lie north of the equator and take the northern codes.
  return Square{(letters[0] >= 'N' ? 32600 : 32700) + zone, (column + 1) * kSquare, y};
}

}  // namespace

std::optional<Vertex> FromGridNotation(std::string_view text, ISpatialReference* reference) {
  const String compact = Replace(ToUpper(text), " ", "");
  const size_t zoneDigits = compact.find_first_not_of(kDigits);
  // Text without a letter gives npos here and is refused by the first test, before npos enters the
  // sum.
  if (zoneDigits > 2 || compact.size() < zoneDigits + 3) return std::nullopt;
  const String letters = compact.substr(zoneDigits, 3), digits = compact.substr(zoneDigits + 3);
  if (digits.size() > 16 || digits.size() % 2 != 0 || digits.find_first_not_of(kDigits) != String::npos)
    return std::nullopt;
  const auto square = zoneDigits == 0
                          ? PolarSquare(letters)
                          : ZoneSquare(static_cast<int>(LeadingInteger(compact.substr(0, zoneDigits))), letters);
  if (!square) return std::nullopt;

  const size_t half = digits.size() / 2;
  const auto within = [&](size_t begin) {
    // Adding a half aims at the middle of the cell, not its corner: 4825 has four digits, so
    // 4825.5 * 10 is 48,255 m from the square's edge.
    return (LeadingInteger(digits.substr(begin, half)) + 0.5) * kSquare / std::pow(10.0, half);
  };
  Shape point = PointShape({square->x + within(0), square->y + within(half)}, FindReference(square->code));
  // Without a usable reference the result is in WGS 84.
  const bool isPlaced = Project(&point, IsUsable(reference) ? ComPtr(reference) : FindReference(kWgs84));
  return isPlaced ? std::optional(point.VertexAt(0)) : std::nullopt;
}

}  // namespace kelvo
