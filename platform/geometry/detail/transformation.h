#pragma once

#include <vector>

#include "geometry/projection.h"

// The steps of a datum transformation, for the code that projects.
namespace kelvo::geo {

// One operation of PROJ's database.
struct DatumStep {
  int32_t code = 0;
  bool forward = true;

  friend auto operator<=>(const DatumStep&, const DatumStep&) = default;
};

const std::vector<DatumStep>& StepsOf(IGeoTransformation* transformation);

// What the calling thread's datum scopes ask for between the two, in the order of travel; empty when they are silent.
std::vector<DatumStep> ScopedSteps(ISpatialReference* from, ISpatialReference* to);

}  // namespace kelvo::geo
