/*
 * Gives each thread its own PROJ context and looks up systems, names, numbers and datums through
 * it. New PROJ objects are handed out in owning Pj pointers, and a lookup that finds nothing
 * yields null, an empty string or 0 instead of an error.
 */
#include "geometry/detail/proj_context.h"

#include <algorithm>
#include <charconv>
#include <cstring>

namespace kelvo::geo {
namespace {

constexpr char kCommonAuthority[] = "EPSG";

struct ProjThreadContext {
  ProjThreadContext() : context(proj_context_create()) {
    // In the calls below, null would stand for PROJ's shared default context.
    if (!context) throw std::bad_alloc();
    proj_log_level(context, PJ_LOG_NONE);
    proj_log_func(context, nullptr, [](void*, int, const char*) {});
    proj_context_set_enable_network(context, false);
  }
  ~ProjThreadContext() { proj_context_destroy(context); }

  PJ_CONTEXT* context;
};

std::vector<String> ListOtherAuthorities() {
  std::vector<String> authorities;
  PROJ_STRING_LIST names = proj_get_authorities_from_database(ProjContext());
  for (auto name = names; name && *name; ++name) {
    if (std::strcmp(*name, kCommonAuthority) != 0) authorities.emplace_back(*name);
  }
  // The names were copied into strings above, so the list can go.
  proj_string_list_destroy(names);
  return authorities;
}

}  // namespace

PJ_CONTEXT* ProjContext() {
  // Made at the thread's first call and destroyed when the thread ends.
  thread_local const ProjThreadContext thread;
  return thread.context;
}

bool AnyAuthority(const std::function<bool(const char* name)>& fits) {
  if (fits(kCommonAuthority)) return true;
  // Listing them reads much of the database: it took a fifth of the program's start.
  static const std::vector<String> others = ListOtherAuthorities();
  return std::ranges::any_of(others, [&](const String& name) { return fits(name.c_str()); });
}

Pj FindByCode(int32_t code, PJ_CATEGORY category) {
  const String text = std::to_string(code);
  Pj found;
  AnyAuthority([&](const char* authority) {
    // Each try replaces the one before, so `found` is null after a miss.
    found.reset(proj_create_from_database(ProjContext(), authority, text.c_str(), category, false, nullptr));
    return found != nullptr;
  });
  return found;
}

String NameOf(const PJ* object) {
  const char* name = object ? proj_get_name(object) : nullptr;
  return name ? name : "";
}

int32_t NumberOf(const PJ* object, const char* authority) {
  const char* name = object ? proj_get_id_auth_name(object, 0) : nullptr;
  const char* code = name ? proj_get_id_code(object, 0) : nullptr;
  if (!code || (authority && std::strcmp(name, authority) != 0)) return 0;
  int32_t number = 0;
  const char* end = code + std::strlen(code);
  // The whole code must parse: "4326" gives 4326, "32A" gives 0. One too large for int32_t leaves
  // `number` at 0.
  return std::from_chars(code, end, number).ptr == end ? number : 0;
}

String DatumOf(const PJ* crs) {
  const Pj geodetic(crs ? proj_crs_get_geodetic_crs(ProjContext(), crs) : nullptr);
  // For a system based on a datum ensemble, the forced call makes a datum out of the ensemble.
  return geodetic ? NameOf(Pj(proj_crs_get_datum_forced(ProjContext(), geodetic.get())).get()) : String();
}

Pj EastNorth(const PJ* object) {
  return Pj(object ? proj_normalize_for_visualization(ProjContext(), object) : nullptr);
}

}  // namespace kelvo::geo
