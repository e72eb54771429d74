#include "host/service_library.h"

#include <dlfcn.h>

#include "base/log.h"
#include "com/class_table.h"
#include "com/error_info.h"
#include "host/host_log.h"
#include "host/server_object.h"

namespace kelvo {

HRESULT CreateLibraryObject(const ExtensionType& type, const Guid& classId, IUnknown** object) {
  if (type.library.empty()) return FindClass(classId) ? CreateObject(classId, object) : CLASS_E_CLASSNOTAVAILABLE;
  void* library = dlopen(type.library.c_str(), RTLD_LAZY | RTLD_LOCAL | RTLD_NODELETE);
  void* entry = library ? dlsym(library, "DllGetClassObject") : nullptr;
  if (!entry) return Refuse(REGDB_E_CLASSNOTREG, Format("Cannot load the service library: %s", dlerror()));

  void* found = nullptr;
  RETURN_IF_FAILED(reinterpret_cast<GetClassObjectFunction*>(entry)(classId, IidOf<IClassFactory>(), &found));
  const auto factory = ComPtr<IClassFactory>::Adopt(static_cast<IClassFactory*>(found));
  RETURN_IF_FAILED(factory->CreateInstance(nullptr, IidOf<IUnknown>(), &found));
  *object = static_cast<IUnknown*>(found);
  return S_OK;
}

void ReportLeaks(const ExtensionType& type) {
  void* library = type.library.empty() ? nullptr : dlopen(type.library.c_str(), RTLD_LAZY | RTLD_NOLOAD);
  void* entry = library ? dlsym(library, "DllCanUnloadNow") : nullptr;
  if (entry && reinterpret_cast<CanUnloadNowFunction*>(entry)() != S_OK) {
    FormattingLogger(kLogDegraded, "Container", kHostWarningCode).Log("Objects of %s are still alive.", type.library);
  }
}

}  // namespace kelvo
