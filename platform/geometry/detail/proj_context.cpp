#include "geometry/detail/proj_context.h"

#include <charconv>
#include <cstring>

namespace kelvo::geo {
namespace {

struct ThreadContext {
  ThreadContext() : context(proj_context_create()) {
    if (!context) throw std::bad_alloc();
    proj_log_level(context, PJ_LOG_NONE);
    proj_log_func(context, nullptr, [](void*, int, const char*) {});
    proj_context_set_enable_network(context, false);
  }
  ~ThreadContext() { proj_context_destroy(context); }

  PJ_CONTEXT* context;
};

std::vector<String> ListAuthorities() {
  std::vector<String> authorities{"EPSG"};
  PROJ_STRING_LIST names = proj_get_authorities_from_database(ProjContext());
  for (auto name = names; name && *name; ++name) {
    if (*name != authorities.front()) authorities.emplace_back(*name);
  }
  proj_string_list_destroy(names);
  return authorities;
}

}  // namespace

PJ_CONTEXT* ProjContext() {
  thread_local const ThreadContext thread;
  return thread.context;
}

const std::vector<String>& Authorities() {
  static const std::vector<String> authorities = ListAuthorities();
  return authorities;
}

Pj FindByCode(int32_t code, PJ_CATEGORY category) {
  const String text = std::to_string(code);
  for (const String& authority : Authorities()) {
    Pj found(proj_create_from_database(ProjContext(), authority.c_str(), text.c_str(), category, false, nullptr));
    if (found) return found;
  }
  return nullptr;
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
  return std::from_chars(code, end, number).ptr == end ? number : 0;
}

String DatumOf(const PJ* crs) {
  const Pj geodetic(crs ? proj_crs_get_geodetic_crs(ProjContext(), crs) : nullptr);
  return geodetic ? NameOf(Pj(proj_crs_get_datum_forced(ProjContext(), geodetic.get())).get()) : String();
}

Pj EastNorth(const PJ* crs) { return Pj(crs ? proj_normalize_for_visualization(ProjContext(), crs) : nullptr); }

}  // namespace kelvo::geo
