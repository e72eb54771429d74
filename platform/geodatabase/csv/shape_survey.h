#pragma once

#include <string_view>

namespace kelvo {

// Whether a column has held shapes as WKT so far, and which.
struct ShapeSurvey {
  bool hasValues = false, hasOthers = false;
  // The column type of GeoPackage that takes all of them as they are. Empty for a mix, and for heights.
  std::string_view type;
  // The largest numbers without their sign.
  double x = 0, y = 0;

  bool HasShapes() const { return hasValues && !hasOthers; }
  void Add(std::string_view text);

 private:
  // False where these are no coordinates.
  bool AddPosition(std::string_view text);
};

}  // namespace kelvo
