/*
 * Gives the codes and flags of the binary geometry format, and stops the build on big-endian
 * machines.
 */
#pragma once

#include <bit>
#include <cstdint>

// The numbers of GeoPackage binary and of the well-known binary inside it.
namespace kelvo::geo {

static_assert(std::endian::native == std::endian::little, "ordinates are copied as they lie in memory");

enum class Wkb : uint32_t {
  Point = 1,
  LineString = 2,
  Polygon = 3,
  MultiPoint = 4,
  MultiLineString = 5,
  MultiPolygon = 6,
  Collection = 7,
  CircularString = 8,
  CompoundCurve = 9,
  CurvePolygon = 10,
  MultiCurve = 11,
  MultiSurface = 12,
  PolyhedralSurface = 15,
  Tin = 16,
  Triangle = 17,
};

// Added to a type: 1003 is a polygon with z, 3003 one with z and m.
inline constexpr uint32_t kWkbZ = 1000;
inline constexpr uint32_t kWkbM = 2000;

// Bits of one header byte, to be combined with or.
inline constexpr uint8_t kLittleEndianFlag = 0x01;
inline constexpr uint8_t kXyEnvelopeFlag = 0x02;
inline constexpr uint8_t kEmptyFlag = 0x10;

}  // namespace kelvo::geo
