#pragma once

#include <optional>
#include <string_view>

#include "com/unknown.h"

// Spatial references, their units and tolerances.
namespace kelvo {

enum class ReferenceKind { Unknown, Geographic, Projected };

// `factor` is the metres, or square metres, of one unit.
struct Unit {
  int32_t code = 0;
  double factor = 1;
  String name;
};

// On the equator.
inline constexpr double kMetresOfDegree = 111'319.490'793'273'57;

// In the units of the reference. Those that a reference hands out are all above 0.
struct Tolerances {
  double xy = 0, z = 0, m = 0;
  double xyResolution = 0, zResolution = 0, mResolution = 0;

  friend bool operator==(const Tolerances&, const Tolerances&) = default;
};

inline constexpr Guid kGeographicReferenceIid = "40870D80-1DD2-11B2-BF4C-08002022F573"_guid;
inline constexpr Guid kProjectedReferenceIid = "F94E4C00-1DD1-11B2-BF4E-08002022F573"_guid;
inline constexpr Guid kUnknownReferenceIid = "B6EA1E3B-15E5-11D2-AACD-00C04FA33C20"_guid;
inline constexpr Guid kUsableReferenceIid = "550C91C6-6815-4BDA-BCCF-9CBF1B558C20"_guid;
inline constexpr Guid kSpatialReferenceClassId = "B286C06B-0879-11D2-AACA-00C04FA33C20"_guid;

// A coordinate system with its vertical part and tolerances; x is east and y north in all of them.
// Immutable and shared between threads.
struct ISpatialReference : IUnknown {
  static constexpr Guid kIids[] = {"4434D680-F4DA-11D1-BCA6-0000F875BCCE"_guid,
                                   "587DC301-2766-4597-A3E5-9FA152329EB8"_guid,
                                   "75F37757-465C-43B1-AFE8-8A4FDCB02839"_guid,
                                   kGeographicReferenceIid,
                                   kProjectedReferenceIid,
                                   kUnknownReferenceIid,
                                   kUsableReferenceIid};

  virtual ReferenceKind Kind() noexcept = 0;
  // The id as it was asked for, its EPSG equivalent, and the EPSG code of the vertical part; 0 for none.
  virtual int32_t Code() noexcept = 0;
  virtual int32_t CurrentCode() noexcept = 0;
  virtual int32_t VerticalCode() noexcept = 0;
  virtual const String& Name() noexcept = 0;
  // "EPSG" when there is a current code, else empty.
  virtual const String& Authority() noexcept = 0;
  // WKT 2; empty for the unknown reference.
  virtual const String& Definition() noexcept = 0;
  // Factor 1 and code 0 where there is none.
  virtual Unit LinearUnit() noexcept = 0;
  virtual Unit VerticalUnit() noexcept = 0;
  virtual const Tolerances& Tolerance() noexcept = 0;
  // The same system and vertical part; names, ids and tolerances aside. Null equals nothing.
  virtual bool IsEqual(ISpatialReference* other) noexcept = 0;
};

// As IsEqual, but two nulls are the same.
bool SameReference(ISpatialReference* a, ISpatialReference* b);
// Neither null nor the unknown reference.
bool IsUsable(ISpatialReference* reference);
// The defaults for a null reference.
const Tolerances& TolerancesOf(ISpatialReference* reference);

// The code of longitude and latitude in WGS 84.
inline constexpr int32_t kWgs84 = 4326;

// The reference of data that lies nowhere in particular.
ComPtr<ISpatialReference> UnknownReference();
// `verticalCode` 0 for none. E_INVALIDARG for an unknown code.
ComPtr<ISpatialReference> FindReference(int32_t code, int32_t verticalCode = 0);
// WKT 1 or 2, "EPSG:25832", an OGC URI or URN, or a plain number. Anything that names a file is refused.
ComPtr<ISpatialReference> ParseReference(std::string_view text);
// Values of 0 or below count as the default.
ComPtr<ISpatialReference> WithTolerances(ISpatialReference* reference, const Tolerances& tolerances);
// Lambert azimuthal equal-area in metres, centred on that place of 4326.
ComPtr<ISpatialReference> LocalReference(double longitude, double latitude);
// As JSON; none without a vertical part.
std::optional<String> HeightModel(ISpatialReference* reference);
// The WKT 1 that a GeoPackage keeps; "undefined" for what has none.
String Wkt1Definition(ISpatialReference* reference);

// None for a code that is no such unit. As an area unit, the EPSG code of a length stands for its square.
std::optional<Unit> FindLinearUnit(int32_t code);
std::optional<Unit> FindAreaUnit(int32_t code);
Unit SquareOf(const Unit& linear);
// A factor of 0 counts as 1.
double Convert(double value, const Unit& from, const Unit& to);

}  // namespace kelvo
