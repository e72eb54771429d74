#pragma once

#include <memory>
#include <mutex>

#include "geometry/detail/proj_context.h"
#include "geometry/reference.h"

// A spatial reference as PROJ knows it.
namespace kelvo::geo {

// A spatial reference without its tolerances: what PROJ knows of it, as plain values that all threads may read.
// A default one is the unknown system.
class CoordinateSystem {
 public:
  // Null for what is neither geographic nor projected. `code` is the id it was asked for by.
  static std::shared_ptr<const CoordinateSystem> Of(const PJ* crs, int32_t code);

  // A new object of the calling thread; without `heights` the horizontal part alone.
  Pj Open(bool heights) const;
  // Finding it may search all of PROJ's database, so that waits until somebody asks.
  int32_t CurrentCode() const;
  bool IsEquivalent(const CoordinateSystem& other) const;
  Tolerances DefaultTolerances() const;

  uint64_t serial = 0;  // the key of the threads' caches, never given twice
  ReferenceKind kind = ReferenceKind::Unknown;
  int32_t code = 0, verticalCode = 0;
  String name = "Unknown", definition, datum;
  String flaw;  // why its definition cannot be read
  Unit linearUnit, verticalUnit;
  double degreesOfUnit = 1;
  bool hasHeights = false, gravityRelated = false;
  String verticalName;

 private:
  mutable std::once_flag m_identified;
  mutable int32_t m_currentCode = 0;
};

using SystemPtr = std::shared_ptr<const CoordinateSystem>;

// The horizontal part, and of one that is bound to a transformation the system itself.
Pj HorizontalPart(const PJ* crs);
// Names, ids and the order of the axes aside.
bool AreEquivalent(const PJ* a, const PJ* b);

ComPtr<ISpatialReference> MakeReference(SystemPtr system, const Tolerances& tolerances);
// The unknown system for null.
const SystemPtr& SystemOf(ISpatialReference* reference);

}  // namespace kelvo::geo
