#pragma once

#include <deque>
#include <map>
#include <vector>

#include "geodatabase/controllers.h"
#include "geodatabase/table.h"
#include "geometry/indexes.h"

// One window of dirty areas, with the features in and around it. All of validation/ throws HResultError.
namespace kelvo::validation {

struct Feature {
  int64_t id = 0;
  Shape shape;
  Envelope bounds;
  int64_t floor = 0;
};

// What a rule sees of a class.
struct Side {
  int32_t classId = 0, subtype = TopologyRule::kAllSubtypes;

  friend auto operator<=>(const Side&, const Side&) = default;
};

// The features of a side whose boxes meet `box`, by ascending id.
struct Layer {
  std::vector<const Feature*> Near(const Envelope& place, double reach) const;

  Envelope box;
  std::vector<Feature> features;
  BoxIndex index;
};

struct DirtyFeatures {
  std::vector<const Feature*> features;
  IdSet ids;
  Envelope bounds;
};

class Site {
 public:
  // All that is read has so many tolerances around it, so that asking for a little more does not read again.
  static constexpr double kMargin = 32;

  Site(IWorkspace* workspace, std::vector<Shape> areas);

  double Tolerance() const { return m_tolerance; }
  // Of the dirty areas.
  const Envelope& Bounds() const { return m_bounds; }
  // Whether what lies in that box may be dirty. It reaches a little further than the others.
  bool HasDirtyNear(const Envelope& box) const;
  // Whether a feature of that shape has to be checked, or an error to be written.
  bool IsDirty(const Shape& shape) const { return Meets(shape, 2 * m_tolerance); }
  // Whether an error of that shape would be found again, were it still there. Its reach is the shorter one, so that no
  // error is lost whose feature lies a hair further off.
  bool Judges(const Shape& error) const { return Meets(error, m_tolerance); }

  const DirtyFeatures& Dirty(const Side& side);
  // At least those within a few tolerances of the box. It lives as long as the site.
  const Layer& Around(const Side& side, const Envelope& box);
  // Whether the box of any row of the class meets that one.
  bool HasAnyIn(int32_t classId, const Envelope& box) const;

 private:
  struct Area {
    Shape shape;
    Envelope bounds;
    bool isRectangle;
  };

  bool Meets(const Shape& shape, double reach) const;

  IWorkspace* m_workspace;
  double m_tolerance;
  std::vector<Area> m_areas;
  BoxIndex m_index;
  Envelope m_bounds;
  std::map<Side, std::deque<Layer>> m_layers;
  std::map<Side, DirtyFeatures> m_dirty;
};

}  // namespace kelvo::validation
