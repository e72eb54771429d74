/*
 * Describes coordinate systems as plain values that threads can share, because a PROJ object is
 * tied to the context of one thread. Of reads those values from a PROJ object once and keeps the
 * system itself as WKT text, from which Open makes a fresh object when a thread has to compare or
 * calculate. Slow questions wait: CurrentCode settles its answer once for each system, and
 * IsEquivalent remembers results per thread under the serials that Of hands out.
 */
#include "geometry/detail/coordinate_system.h"

#include <proj_experimental.h>

#include <atomic>
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "geometry/detail/bounded_cache.h"

namespace kelvo::geo {
namespace {

constexpr double kDefaultTolerance = 0.001;
// The same millimetre on the equator.
constexpr double kDefaultDegreeTolerance = 8.983e-9;
// PROJ's confidence for a system that is equivalent but has another name.
constexpr int kEquivalent = 70;
// Old web maps still ask for this code. The database has retired it without naming its successor.
constexpr int32_t kRetiredWebMercator = 900913, kWebMercator = 3857;

Pj Unbound(Pj crs) {
  if (crs && proj_get_type(crs.get()) == PJ_TYPE_BOUND_CRS) return Pj(proj_get_source_crs(ProjContext(), crs.get()));
  return crs;
}

// Code 0 and no name when there is no such axis.
Unit UnitOfAxis(const PJ* crs, int axis) {
  Unit unit;
  const Pj axes(proj_crs_get_coordinate_system(ProjContext(), crs));
  const char *name = nullptr, *code = nullptr;
  // A missing axis leaves the unit without a name; asked for axis 2, that is how DescribeHeights
  // learns that a system has no heights.
  if (axes && axis < proj_cs_get_axis_count(ProjContext(), axes.get())) {
    proj_cs_get_axis_info(ProjContext(), axes.get(), axis, nullptr, nullptr, nullptr, &unit.factor, &name, nullptr,
                          &code);
  }
  if (name) unit.name = name;
  if (code) unit.code = static_cast<int32_t>(std::strtol(code, nullptr, 10));
  // A unit without a code whose factor is exactly 1 counts as the metre, 9001 in EPSG.
  if (unit.code == 0 && name && unit.factor == 1) unit.code = 9001;
  return unit;
}

ReferenceKind KindOf(const PJ* horizontal) {
  switch (horizontal ? proj_get_type(horizontal) : PJ_TYPE_UNKNOWN) {
    case PJ_TYPE_GEOGRAPHIC_2D_CRS:
    case PJ_TYPE_GEOGRAPHIC_3D_CRS:
      return ReferenceKind::Geographic;
    case PJ_TYPE_PROJECTED_CRS:
      return ReferenceKind::Projected;
    default:
      return ReferenceKind::Unknown;
  }
}

void DescribeHeights(const PJ* crs, const PJ* horizontal, CoordinateSystem* system) {
  const bool compound = proj_get_type(crs) == PJ_TYPE_COMPOUND_CRS;
  // Heights come from the second part of a compound system, or else from a third axis of the
  // horizontal one, which then measures from the ellipsoid of its datum.
  const Pj vertical = Unbound(Pj(compound ? proj_crs_get_sub_crs(ProjContext(), crs, 1) : nullptr));
  system->gravityRelated = vertical && proj_get_type(vertical.get()) == PJ_TYPE_VERTICAL_CRS;
  if (system->gravityRelated) {
    system->verticalUnit = UnitOfAxis(vertical.get(), 0);
    system->verticalCode = NumberOf(vertical.get(), "EPSG");
    system->verticalName = NameOf(vertical.get());
  } else {
    system->verticalUnit = UnitOfAxis(horizontal, 2);
    system->verticalName = system->datum;
  }
  system->hasHeights = !system->verticalUnit.name.empty();
}

int32_t Identify(const PJ* crs) {
  int* confidences = nullptr;
  const PjList matches(proj_identify(ProjContext(), crs, "EPSG", nullptr, &confidences));
  int32_t code = 0;
  for (int i = 0; matches && code == 0 && i < proj_list_get_count(matches.get()); ++i) {
    const Pj match(proj_list_get(ProjContext(), matches.get(), i));
    // The confidence alone would miss a system that differs in the order of its axes only.
    if (confidences[i] >= kEquivalent || AreEquivalent(crs, match.get())) code = NumberOf(match.get(), "EPSG");
  }
  proj_int_list_destroy(confidences);
  return code;
}

bool IsPositive(double value) { return std::isfinite(value) && value > 0; }

}  // namespace

Pj HorizontalPart(const PJ* crs) {
  // A binding can wrap the whole compound system or only its horizontal part, so it is taken off
  // both before and after the split.
  Pj part = Unbound(Pj(proj_clone(ProjContext(), crs)));
  if (!part || proj_get_type(part.get()) != PJ_TYPE_COMPOUND_CRS) return part;
  return Unbound(Pj(proj_crs_get_sub_crs(ProjContext(), part.get(), 0)));
}

bool AreEquivalent(const PJ* a, const PJ* b) {
  const Pj first = EastNorth(a), second = EastNorth(b);
  return first && second &&
         proj_is_equivalent_to_with_ctx(ProjContext(), first.get(), second.get(),
                                        PJ_COMP_EQUIVALENT_EXCEPT_AXIS_ORDER_GEOGCRS);
}

SystemPtr CoordinateSystem::Of(const PJ* crs, int32_t code) {
  static std::atomic<uint64_t> serials;
  const Pj horizontal = HorizontalPart(crs);
  const ReferenceKind kind = KindOf(horizontal.get());
  const char* const options[] = {"MULTILINE=NO", nullptr};
  // PROJ owns this text and may replace it at the next export of the same object, hence the copy
  // below.
  const char* wkt = kind == ReferenceKind::Unknown ? nullptr : proj_as_wkt(ProjContext(), crs, PJ_WKT2_2019, options);
  if (!wkt) return nullptr;

  auto system = std::make_shared<CoordinateSystem>();
  system->definition = wkt;
  // Counting starts at 1, so 0 stays with default objects.
  system->serial = ++serials;
  system->kind = kind;
  system->code = code;
  system->name = NameOf(crs);
  system->datum = DatumOf(horizontal.get());
  const Unit unit = UnitOfAxis(horizontal.get(), 0);
  // PROJ gives angular factors in radians: a grad has 0.015708, which makes 0.9 degrees. A degree
  // comes out within 1e-9 of 1 and keeps the default.
  if (kind == ReferenceKind::Projected) {
    system->linearUnit = unit;
  } else if (const double degrees = unit.factor * 180 / std::numbers::pi; std::abs(degrees - 1) > 1e-9) {
    system->degreesOfUnit = degrees;
  }
  DescribeHeights(crs, horizontal.get(), system.get());
  // Needs the kind and units set above. A factor of 0 or NaN would make the tolerance infinite or
  // NaN, and such a system is refused.
  if (!IsPositive(system->DefaultTolerances().xyResolution)) return nullptr;

  const bool isCurrent = code != 0 && (NumberOf(crs, "EPSG") == code || NumberOf(horizontal.get(), "EPSG") == code);
  // Using up the once flag here spares CurrentCode the database for codes that are still valid.
  if (isCurrent && !proj_is_deprecated(crs))
    std::call_once(system->m_identified, [&] { system->m_currentCode = code; });
  return system;
}

Pj CoordinateSystem::Open(bool heights) const {
  const char* const options[] = {"STRICT=NO", nullptr};
  Pj crs(proj_create_from_wkt(ProjContext(), definition.c_str(), options, nullptr, nullptr));
  if (!crs || heights || !hasHeights) return crs;
  return Pj(proj_crs_demote_to_2D(ProjContext(), nullptr, crs.get()));
}

int32_t CoordinateSystem::CurrentCode() const {
  // Other threads wait here for the first one's answer. If nothing is found, 0 stays for good.
  std::call_once(m_identified, [this] {
    // Gravity-related heights have a code of their own, so only the horizontal part is looked up;
    // ellipsoidal ones stay in the comparison.
    const Pj crs = kind == ReferenceKind::Unknown ? nullptr : Open(!gravityRelated);
    if (!crs) return;
    // The database knows the successors of an old id, which is much quicker than a search.
    const Pj old = code != 0 ? FindByCode(code, PJ_CATEGORY_CRS) : nullptr;
    const PjList successors(old ? proj_get_non_deprecated(ProjContext(), old.get()) : nullptr);
    for (int i = 0; successors && m_currentCode == 0 && i < proj_list_get_count(successors.get()); ++i) {
      const Pj successor(proj_list_get(ProjContext(), successors.get(), i));
      // A successor may be defined differently, so it has to prove equivalent.
      if (AreEquivalent(crs.get(), successor.get())) m_currentCode = NumberOf(successor.get(), "EPSG");
    }
    if (code == kRetiredWebMercator) m_currentCode = kWebMercator;
    // An old code without an equivalent successor stands for itself; only a system still without a
    // number is searched for.
    if (m_currentCode == 0) m_currentCode = NumberOf(old.get(), "EPSG");
    if (m_currentCode == 0) m_currentCode = Identify(crs.get());
  });
  return m_currentCode;
}

bool CoordinateSystem::IsEquivalent(const CoordinateSystem& other) const {
  if (kind != other.kind || hasHeights != other.hasHeights) return false;
  if (kind == ReferenceKind::Unknown) return name == other.name;
  if (serial == other.serial) return true;
  thread_local BoundedCache<std::pair<uint64_t, uint64_t>, bool> known(256);
  // Sorted, so that (7, 3) and (3, 7) share an entry. Serials are not reused, so an entry cannot
  // go stale, and a cache of the thread's own needs no lock.
  const std::pair<uint64_t, uint64_t> key = std::minmax(serial, other.serial);
  if (const bool* equivalent = known.Find(key)) return *equivalent;
  return *known.Put(key, AreEquivalent(Open(true).get(), other.Open(true).get()));
}

Tolerances CoordinateSystem::DefaultTolerances() const {
  // Converts lengths to the system's units: with feet of 0.3048 m, 0.001 becomes about 0.00328.
  // The last three values are a tenth of the first three.
  const double xy = kind == ReferenceKind::Geographic ? kDefaultDegreeTolerance / degreesOfUnit
                                                      : kDefaultTolerance / linearUnit.factor;
  return {xy, kDefaultTolerance, kDefaultTolerance, xy / 10, kDefaultTolerance / 10, kDefaultTolerance / 10};
}

}  // namespace kelvo::geo
