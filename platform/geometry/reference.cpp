/*
 * Turns codes, identifiers, WKT text and places on the globe into shared references by way of
 * PROJ. ParseReference sends text without brackets to ReadIdentifier and the rest to ReadWkt; both
 * go on to FindReference when they end at a known code, so different spellings of one system can
 * share an object. LookUp, ReadWkt and MakeAzimuthal do the slow work behind Remembered, and
 * ReferenceOf is where a PROJ object becomes a reference or is refused. What cannot be resolved
 * leaves through Fail, before anything is put into a cache.
 */
#include "geometry/reference.h"

#include <proj.h>
#include <proj_experimental.h>

#include <cmath>
#include <mutex>

#include "base/text.h"
#include "geometry/detail/bounded_cache.h"
#include "geometry/detail/coordinate_system.h"
#include "geometry/detail/wkt_safety.h"
#include "geometry/unreadable_reference.h"

namespace kelvo {
namespace {

using geo::CoordinateSystem;
using geo::Pj;
using geo::ProjContext;

// Counted on the trimmed text, before it is searched, parsed or kept as a cache key.
constexpr size_t kMaxDefinitionBytes = 32 * 1024;

// The references of the process by what they were asked for. PROJ is not called under the lock.
template <class Create>
ComPtr<ISpatialReference> Remembered(const String& key, Create&& create) {
  // Statics of a template belong to one instantiation, and each lambda has its own type. So codes,
  // WKT texts and places have a mutex and a cache each, and their keys cannot meet.
  static std::mutex mutex;
  // Never destroyed: threads may still ask while the process ends.
  static auto& cache = *new geo::BoundedCache<String, ComPtr<ISpatialReference>>(512);
  {
    const std::lock_guard lock(mutex);
    if (const auto* known = cache.Find(key)) return *known;
  }
  // Made without the lock, since ReadWkt may itself call FindReference from in here. Two threads
  // can therefore build the same key at once; both then go through Put.
  ComPtr<ISpatialReference> made = create();
  const std::lock_guard lock(mutex);
  // The result is copied out before the lock is released, so a later Put on another thread cannot
  // take the entry away underneath it.
  return *cache.Put(key, std::move(made));
}

// Accepts null, so callers may hand over what PROJ returned without a check of their own. The
// empty tolerances are all 0 and become the defaults of the system when the object is built.
ComPtr<ISpatialReference> ReferenceOf(const PJ* crs, int32_t code) {
  geo::SystemPtr system = crs ? CoordinateSystem::Of(crs, code) : nullptr;
  if (!system) Fail(E_INVALIDARG, "The spatial reference is neither geographic nor projected.");
  return geo::MakeReference(std::move(system), {});
}

ComPtr<ISpatialReference> LookUp(int32_t code, int32_t verticalCode) {
  Pj crs = geo::FindByCode(code, PJ_CATEGORY_CRS);
  if (!crs) Fail(E_INVALIDARG, Format("The spatial reference %d is unknown.", code));
  if (verticalCode == 0) return ReferenceOf(crs.get(), code);

  const Pj vertical = geo::FindByCode(verticalCode, PJ_CATEGORY_CRS);
  // The type is checked because a code such as 4326 is found too but has no business as a height
  // system.
  if (!vertical || proj_get_type(vertical.get()) != PJ_TYPE_VERTICAL_CRS) {
    Fail(E_INVALIDARG, Format("The vertical reference %d is unknown.", verticalCode));
  }
  // A compound takes a horizontal system of two axes, so a height that the system has by itself
  // goes first. If that fails, `crs` becomes null below and ReferenceOf refuses it. The result
  // keeps the horizontal code as its id.
  const Pj horizontal(proj_crs_demote_to_2D(ProjContext(), nullptr, crs.get()));
  const String name = geo::NameOf(horizontal.get()) + " + " + geo::NameOf(vertical.get());
  crs.reset(horizontal ? proj_create_compound_crs(ProjContext(), name.c_str(), horizontal.get(), vertical.get())
                       : nullptr);
  return ReferenceOf(crs.get(), code);
}

ComPtr<ISpatialReference> MakeAzimuthal(double longitude, double latitude) {
  const Pj base = geo::FindByCode(kWgs84, PJ_CATEGORY_CRS);
  // The remainder brings the longitude into -180 to 180: 190 becomes -170 and 360 becomes 0. Null
  // unit names with factor 0 leave PROJ at degrees and metres.
  const Pj projection(proj_create_conversion_lambert_azimuthal_equal_area(
      ProjContext(), latitude, std::remainder(longitude, 360), 0, 0, nullptr, 0, nullptr, 0));
  const Pj axes(proj_create_cartesian_2D_cs(ProjContext(), PJ_CART2D_EASTING_NORTHING, nullptr, 0));
  const Pj crs(proj_create_projected_crs(ProjContext(), "Azimuthal", base.get(), projection.get(), axes.get()));
  return ReferenceOf(crs.get(), 0);
}

// Expects text that ParseReference has already checked. Engineering systems have no tie to the
// earth and become the unknown reference.
ComPtr<ISpatialReference> ReadWkt(const String& text) {
  const char* const options[] = {"STRICT=NO", nullptr};
  const Pj crs(proj_create_from_wkt(ProjContext(), text.c_str(), options, nullptr, nullptr));
  if (!crs || !proj_is_crs(crs.get())) Fail(E_INVALIDARG, "The spatial reference cannot be read.");
  if (proj_get_type(crs.get()) == PJ_TYPE_ENGINEERING_CRS) return UnknownReference();

  // The id that a text claims counts only when the text says the same as the database.
  const Pj horizontal = geo::HorizontalPart(crs.get());
  // A bound system wraps another one together with a shift, so the id is looked for in the
  // horizontal part instead of the wrapper.
  const bool bound = proj_get_type(crs.get()) == PJ_TYPE_BOUND_CRS;
  const PJ* claimant = bound ? horizontal.get() : crs.get();
  const int32_t code = geo::NumberOf(claimant, nullptr);
  // A text that claims 25832 and agrees with the database ends as FindReference(25832). One that
  // claims it with other parameters is kept as written, with code 0.
  if (code != 0 && geo::AreEquivalent(claimant, geo::FindByCode(code, PJ_CATEGORY_CRS).get())) {
    return FindReference(code);
  }
  return ReferenceOf(crs.get(), 0);
}

// None for 0, negative numbers and what exceeds INT32_MAX; the range is checked before the cast
// narrows the number.
std::optional<int32_t> CodeIn(std::string_view text) {
  const auto number = ParseInteger(text);
  if (!number || *number <= 0 || *number > INT32_MAX) return std::nullopt;
  return static_cast<int32_t>(*number);
}

// "EPSG:25832+7837", "urn:ogc:def:crs:EPSG::25832", "http://www.opengis.net/def/crs/EPSG/0/25832".
ComPtr<ISpatialReference> ReadIdentifier(std::string_view text) {
  // For "EPSG:25832+7837" the prefix is "EPSG" and the rest gives 25832 and 7837. A plain number
  // has no separator: npos + 1 wraps to 0, so the whole text is the rest and the prefix is empty.
  const size_t cut = text.find_last_of(":/#");
  const String prefix = ToUpper(text.substr(0, cut == text.npos ? 0 : cut));
  const auto [horizontal, vertical] = SplitOnce(text.substr(cut + 1), '+');
  // Comes before the codes are read because it is not a number. As x is east in all references
  // here, its axis order needs no reference of its own.
  if (EqualNoCase(horizontal, "CRS84")) return FindReference(kWgs84);
  const bool named =
      prefix.empty() || geo::AnyAuthority([&](const char* name) { return prefix.find(name) != prefix.npos; });
  // An absent vertical part gives 0, while an unreadable one gives none. Thus "25832" passes and
  // "25832+0" is refused.
  const auto code = CodeIn(horizontal), verticalCode = vertical.empty() ? 0 : CodeIn(vertical);
  if (!named || !code || !verticalCode) Fail(E_INVALIDARG, "The spatial reference cannot be read.");
  return FindReference(*code, *verticalCode);
}

}  // namespace

bool SameReference(ISpatialReference* a, ISpatialReference* b) { return a == b || (a && a->IsEqual(b)); }

bool IsUsable(ISpatialReference* reference) { return reference && reference->Kind() != ReferenceKind::Unknown; }

// The result points into the reference and is valid only as long as that lives; the defaults last
// for the whole process.
const Tolerances& TolerancesOf(ISpatialReference* reference) {
  static const Tolerances defaults = CoordinateSystem().DefaultTolerances();
  return reference ? reference->Tolerance() : defaults;
}

ComPtr<ISpatialReference> UnknownReference() {
  // Detach gives up ownership without a release, so this one object is never destroyed, not even
  // while the process ends.
  static ISpatialReference* const unknown = geo::MakeReference(geo::SystemOf(nullptr), {}).Detach();
  return unknown;
}

// Has the same empty system as the unknown reference, apart from the name and the reason, so
// IsUsable is false for it. Each call makes a new object.
ComPtr<ISpatialReference> UnreadableReference(String name, String reason) {
  auto system = std::make_shared<CoordinateSystem>();
  system->name = std::move(name);
  system->flaw = std::move(reason);
  return geo::MakeReference(std::move(system), {});
}

const String& ReasonUnreadable(ISpatialReference* reference) { return geo::SystemOf(reference)->flaw; }

// The key for 4326 without heights is "4326+0".
ComPtr<ISpatialReference> FindReference(int32_t code, int32_t verticalCode) {
  return Remembered(std::to_string(code) + '+' + std::to_string(verticalCode),
                    [&] { return LookUp(code, verticalCode); });
}

ComPtr<ISpatialReference> ParseReference(std::string_view text) {
  text = Trim(text);
  if (text.find_first_of("[(") == text.npos) return ReadIdentifier(text);
  // An embedded zero would end the text early for PROJ, which takes a C string, while the checks
  // here would still see the rest.
  if (text.size() > kMaxDefinitionBytes || text.find('\0') != text.npos) {
    Fail(E_INVALIDARG, "The spatial reference cannot be read.");
  }
  // PROJ takes printed quotes for straight ones.
  const String wkt = Replace(Replace(text, "\u201C", "\""), "\u201D", "\"");
  // Must follow the replacement of the quotes, so that the text that is examined is exactly the
  // text that PROJ parses and the cache uses as its key.
  if (const String danger = geo::FindDanger(wkt); !danger.empty()) Fail(E_INVALIDARG, danger);
  return Remembered(wkt, [&] { return ReadWkt(wkt); });
}

// The reference must not be null. Tolerances are compared after completion, so values of 0 on a
// reference with default tolerances return the very same object.
ComPtr<ISpatialReference> WithTolerances(ISpatialReference* reference, const Tolerances& tolerances) {
  const auto made = geo::MakeReference(geo::SystemOf(reference), tolerances);
  return made->Tolerance() == reference->Tolerance() ? ComPtr(reference) : made;
}

ComPtr<ISpatialReference> LocalReference(double longitude, double latitude) {
  // Written as a negated condition so that NaN, for which both comparisons are false, is refused
  // as well.
  if (!(std::abs(longitude) <= 360 && std::abs(latitude) <= 90)) Fail(E_INVALIDARG, "The place is not on the globe.");
  return Remembered(NumberText(longitude) + ' ' + NumberText(latitude),
                    [&] { return MakeAzimuthal(longitude, latitude); });
}

String Wkt1Definition(ISpatialReference* reference) {
  if (!IsUsable(reference)) return "undefined";
  const char* const options[] = {"MULTILINE=NO", nullptr};
  // Longitudes and latitudes with heights have no form of their own in it.
  for (const bool heights : {true, false}) {
    const Pj crs = geo::SystemOf(reference)->Open(heights);
    const char* wkt = crs ? proj_as_wkt(ProjContext(), crs.get(), PJ_WKT1_GDAL, options) : nullptr;
    // PROJ owns the text and frees it with `crs`; the return makes a copy before that happens.
    if (wkt) return wkt;
  }
  return "undefined";
}

}  // namespace kelvo
