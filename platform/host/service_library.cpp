/*
 * Makes extension objects through the COM entry points of shared libraries, or from the program's
 * own class table when a type names no library.
 */
#include "host/service_library.h"

#include <dlfcn.h>

#include "base/log.h"
#include "com/class_table.h"
#include "host/host_log.h"
#include "host/server_object.h"

namespace kelvo {

ComPtr<IUnknown> CreateLibraryObject(const ExtensionType& type, const Guid& classId) {
  ComPtr<IUnknown> object;
  if (type.library.empty()) {
    if (FindClass(classId)) ThrowIfFailed(CreateObject(classId, object.Out()));
    return object;
  }
  // RTLD_NODELETE keeps the code mapped, so objects and function pointers from the library stay
  // usable. The handle is not needed again.
  void* library = dlopen(type.library.c_str(), RTLD_LAZY | RTLD_LOCAL | RTLD_NODELETE);
  void* entry = library ? dlsym(library, "DllGetClassObject") : nullptr;
  // Reached when either the library or its entry point is missing; dlerror tells which.
  if (!entry) Fail(REGDB_E_CLASSNOTREG, Format("Cannot load the service library: %s", dlerror()));

  void* found = nullptr;
  const HRESULT sought = reinterpret_cast<GetClassObjectFunction*>(entry)(classId, IidOf<IClassFactory>(), &found);
  if (sought == CLASS_E_CLASSNOTAVAILABLE) return nullptr;
  ThrowIfFailed(sought);
  // The call has already counted a reference for its caller, so Adopt takes it over without adding
  // another.
  const auto factory = ComPtr<IClassFactory>::Adopt(static_cast<IClassFactory*>(found));
  ThrowIfFailed(factory->CreateInstance(nullptr, IidOf<IUnknown>(), &found));
  return ComPtr<IUnknown>::Adopt(static_cast<IUnknown*>(found));
}

void ReportLeaks(const ExtensionType& type) {
  // RTLD_NOLOAD finds a library only if it is loaded already, so asking does not load one.
  void* library = type.library.empty() ? nullptr : dlopen(type.library.c_str(), RTLD_LAZY | RTLD_NOLOAD);
  void* entry = library ? dlsym(library, "DllCanUnloadNow") : nullptr;
  if (entry && reinterpret_cast<CanUnloadNowFunction*>(entry)() != S_OK) {
    FormattingLogger(kLogDegraded, "Container", kHostWarningCode).Log("Objects of %s are still alive.", type.library);
  }
}

}  // namespace kelvo
