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

using Transformations = std::vector<ComPtr<IGeoTransformation>>;

// What a reference carries, the latest last.
const Transformations& TransformationsOf(ISpatialReference* reference);
ComPtr<ISpatialReference> WithTransformations(ISpatialReference* reference, Transformations transformations);
// What the two ask for, in the order of travel; empty when they are silent.
std::vector<DatumStep> StepsBetween(ISpatialReference* from, ISpatialReference* to);

}  // namespace kelvo::geo
