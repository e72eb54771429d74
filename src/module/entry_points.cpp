#include "module/entry_points.h"

#include <dlfcn.h>

#include <filesystem>

#include "module/object_map.h"

namespace orvane {

namespace {

HRESULT RegisterThisLibrary(std::span<const ClassInfo> classes) {
  Dl_info library{};
  if (!dladdr(reinterpret_cast<void*>(&RegisterThisLibrary), &library)) return SELFREG_E_CLASS;
  // The loader knows the path as it was given, which may be of no use from another folder.
  std::error_code error;
  const std::filesystem::path path = std::filesystem::canonical(library.dli_fname, error);
  return error ? SELFREG_E_CLASS : RegisterLibrary(path.native(), classes);
}

}  // namespace

}  // namespace orvane

using namespace orvane;

HRESULT DllGetClassObject(const Guid& classId, const Guid& iid, void** object) {
  IClassFactory* factory = FindClassFactory(classId);
  return factory ? factory->QueryInterface(iid, object) : CLASS_E_CLASSNOTAVAILABLE;
}

HRESULT DllCanUnloadNow() { return LiveObjects() > 0 ? S_FALSE : S_OK; }

HRESULT kelvoDllRegisterServer() {
  return Guarded([] { return RegisterThisLibrary(ServedClasses()); });
}

HRESULT kelvoDllUnregisterServer() {
  return Guarded([] { return RegisterThisLibrary({}); });
}

HRESULT DllRegisterServer() { return S_OK; }

HRESULT DllUnregisterServer() { return S_OK; }
