#pragma once

#include "geometry/shape.h"

// Shapes and boxes as counted objects.
namespace kelvo {

inline constexpr Guid kPointClassId = "00A5CB41-52DA-11D0-A8F2-00608C85EDE5"_guid;
inline constexpr Guid kMultipointClassId = "00A5CB40-52DA-11D0-A8F2-00608C85EDE5"_guid;
inline constexpr Guid kPolylineClassId = "30707210-52D5-11D0-A8F2-00608C85EDE5"_guid;
inline constexpr Guid kLineClassId = "6F4E63E0-5AB4-11D0-A8F6-00608C85EDE5"_guid;
inline constexpr Guid kPolygonClassId = "00A5CB42-52DA-11D0-A8F2-00608C85EDE5"_guid;
inline constexpr Guid kMultiPatchClassId = "5D1C7A86-3E0B-4F52-9A47-C21B86E4D903"_guid;
inline constexpr Guid kGeometryBagClassId = "10B5F5C0-3781-11D2-BCC5-0000F875BCCE"_guid;
inline constexpr Guid kEnvelopeClassId = "30707212-52D5-11D0-A8F2-00608C85EDE5"_guid;

// A shape as an object, for property sets, row values, streams and XML. Also answers IClone, IPersistStream and
// IXMLSerialize.
struct IGeometry : IUnknown {
  static constexpr Guid kIids[] = {
      "1B07790D-38C5-11D0-92D2-00805F7C28B0"_guid, "1B07790E-38C5-11D0-92D2-00805F7C28B0"_guid,
      "1B07790F-38C5-11D0-92D2-00805F7C28B0"_guid, "1B077911-38C5-11D0-92D2-00805F7C28B0"_guid,
      "1B077916-38C5-11D0-92D2-00805F7C28B0"_guid, "3BE78AD0-886E-11D1-BC78-0000F875BCCE"_guid,
      "52C59396-D744-11D2-9F34-00C04F6BDF06"_guid, "EFEEB8B3-DC23-11D2-9F2E-00C04F6BDF0D"_guid,
      "6039E192-4CC8-11D1-834E-0000F8775BE9"_guid, "B3FE6B20-4FC2-11D1-834E-0000F8775BE9"_guid,
      "C801565E-99CA-11D0-82F7-0000F8034032"_guid, "DE08A214-4FC2-11D1-834E-0000F8775BE9"_guid,
      "D4DC3B12-88EA-42D8-87B7-4EB7460737C1"_guid, "805AEEB0-1D4C-11D4-9F75-00C04F6BDD7F"_guid};

  virtual GeometryType Type() noexcept = 0;
  // Holds until the next change.
  virtual const Shape& Get() noexcept = 0;
  // E_INVALIDARG for a shape of another type than the object.
  virtual void Put(Shape shape) = 0;
  // A bag keeps the object, others append a copy of its parts.
  virtual void AddMember(IGeometry* member) = 0;
};

// Only geometries of that type answer these: `query<IGeometry>(object, kPolygonIid)`.
inline constexpr Guid kPointIid = "1B077915-38C5-11D0-92D2-00805F7C28B0"_guid;
inline constexpr Guid kMultipointIid = "032277B2-5704-11D1-8352-0000F8775BE9"_guid;
inline constexpr Guid kPolylineIid = "F2485894-4CBD-11D1-834E-0000F8775BE9"_guid;
inline constexpr Guid kPolygonIid = "A4C490B8-9441-11D0-82F7-0000F8034032"_guid;
inline constexpr Guid kGeometryBagIid = "BD2503EF-DEA7-11D0-867F-0000F8751720"_guid;

struct IEnvelope : Extends<IGeometry> {
  static constexpr Guid kIids[] = {"1B077914-38C5-11D0-92D2-00805F7C28B0"_guid,
                                   "984839B4-F7EA-42F8-AE20-48632369CC08"_guid};

  virtual const Envelope& Box() noexcept = 0;
  virtual void PutBox(const Envelope& box) noexcept = 0;
};

// The object that fits the shape's type; E_INVALIDARG for a shape without one.
ComPtr<IGeometry> MakeGeometry(Shape shape);
ComPtr<IEnvelope> MakeEnvelope(const Envelope& box);

}  // namespace kelvo
