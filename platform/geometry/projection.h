#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "geometry/shape.h"

// Brings shapes from one spatial reference into another, across datums too.
namespace kelvo {

class Variant;

// A datum transformation of one step or several. Immutable and shared between threads.
struct IGeoTransformation : IUnknown {
  static constexpr Guid kIids[] = {"9C4E27B1-6A58-4D13-B7F0-3E81D5A26C74"_guid};

  // 0 for one of several steps.
  virtual int32_t Code() noexcept = 0;
  virtual bool Forward() noexcept = 0;
  virtual const String& Name() noexcept = 0;
};

// A code, {"code":1672,"forward":false} or {"steps":[...]}, also as text. Absent or null: none; unreadable or unknown:
// E_INVALIDARG.
ComPtr<IGeoTransformation> ReadTransformation(const Variant& json);
std::vector<ComPtr<IGeoTransformation>> ReadTransformations(const Variant& json);
// Whether it leads from the one datum to the other; `forward` (may be null) is false when it must run backwards.
bool Joins(IGeoTransformation* transformation, ISpatialReference* from, ISpatialReference* to, bool* forward);

// A reference may carry datum transformations, by which shapes come to it and leave it; where it has none for the way,
// the best for the place is taken.
// Adds the given one, else the first of the map's that joins `reference` with `data`, if there is any. E_INVALIDARG
// when the given one does not fit.
void AddTransformation(std::span<const ComPtr<IGeoTransformation>> ofMap, ISpatialReference* data,
                       IGeoTransformation* given, ComPtr<ISpatialReference>* reference);
// The same reference with the transformations of `like`, for shapes that name theirs by themselves.
ComPtr<ISpatialReference> WithTransformationsOf(ISpatialReference* like, ISpatialReference* reference);

// In place. With no reference or the unknown one on either side the coordinates stay. False and an empty shape when a
// vertex has no place in the target: whoever stores must refuse it.
bool Project(Shape* shape, ISpatialReference* to);

// Whether a shape that was read in that reference can be sent back from there: it is neither torn nor turned inside
// out, and each place returns. The grid of a country does not show the other side of the earth.
bool IsSoundIn(const Shape& shape, ISpatialReference* reference);

struct ProjectionRoute;

// The way between two references. Any thread may use it.
class Projector {
 public:
  static std::shared_ptr<const Projector> Create(ISpatialReference* from, ISpatialReference* to);
  Projector(ISpatialReference* from, ISpatialReference* to, std::shared_ptr<const ProjectionRoute> route);

  ISpatialReference* From() const { return m_from; }
  ISpatialReference* To() const { return m_to; }
  bool MovesNothing() const { return !m_route; }
  // As Project, whatever reference the shape names.
  bool Apply(Shape* shape) const;

 private:
  ComPtr<ISpatialReference> m_from, m_to;
  std::shared_ptr<const ProjectionRoute> m_route;
};

// MGRS and USNG, blanks allowed: the middle of the square. None when the text is neither.
std::optional<Vertex> FromGridNotation(std::string_view text, ISpatialReference* reference);

}  // namespace kelvo
