#pragma once

#include <proj.h>

#include <functional>
#include <memory>
#include <vector>

#include "com/hresult.h"

// Each thread's access to PROJ and its database.
namespace kelvo::geo {

struct ProjDeleter {
  void operator()(PJ* object) const { proj_destroy(object); }
  void operator()(PJ_OBJ_LIST* list) const { proj_list_destroy(list); }
  void operator()(PJ_OPERATION_FACTORY_CONTEXT* factory) const { proj_operation_factory_context_destroy(factory); }
};

// These belong to the thread that made them. A thread_local that holds some must call ProjContext in its constructor,
// so that the context outlives it.
using Pj = std::unique_ptr<PJ, ProjDeleter>;
using PjList = std::unique_ptr<PJ_OBJ_LIST, ProjDeleter>;

// That of the calling thread: silent, and without the network.
PJ_CONTEXT* ProjContext();

// Tries the authorities of PROJ's database, EPSG first, until one fits.
bool AnyAuthority(const std::function<bool(const char* name)>& fits);
// Of the first authority that knows the code; null when none does.
Pj FindByCode(int32_t code, PJ_CATEGORY category);

String NameOf(const PJ* object);
// 0 unless the object has a number of that authority; null takes every authority.
int32_t NumberOf(const PJ* object, const char* authority);
// The name of the horizontal datum; empty for a system without one.
String DatumOf(const PJ* crs);
// The same system, or way between two, with x east and y north.
Pj EastNorth(const PJ* object);

}  // namespace kelvo::geo
