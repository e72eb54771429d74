#pragma once

#include <filesystem>
#include <span>
#include <string_view>

#include "com/unknown.h"

// The classes that can be created by their id, name or XML type.
namespace kelvo {

// The texts may be null. Only persistable classes are made for what a stream or a document names.
struct ClassInfo {
  Guid id;
  const char* name;
  const char* progId;
  const char* xmlType;
  bool persistable;
  HRESULT (*create)(const Guid& iid, void** object);
};

// ClassInfo::create of a class with a default constructor.
template <class T>
HRESULT CreateInstanceOf(const Guid& iid, void** object) {
  return Guarded([&] { return Make<T>()->QueryInterface(iid, object); });
}

// The rows must outlive the table. Of two rows with one id the later counts.
void AddClasses(std::span<const ClassInfo> classes);

// As a static object it adds a folder's classes while the library is loaded.
struct ClassRegistration {
  explicit ClassRegistration(std::span<const ClassInfo> classes) { AddClasses(classes); }
};

// REGDB_E_CLASSNOTREG for an unknown class, E_NOINTERFACE when the object does not answer the interface.
HRESULT CreateObject(const Guid& classId, const Guid& iid, void** object) noexcept;

template <class T>
HRESULT CreateObject(const Guid& classId, T** object) noexcept {
  if (!object) return E_POINTER;
  void* made = nullptr;
  const HRESULT result = CreateObject(classId, IidOf<T>(), &made);
  *object = static_cast<T*>(made);
  return result;
}

// Null when unknown. A ProgID is compared without regard to case.
const ClassInfo* FindClass(const Guid& id);
const ClassInfo* FindClassByXmlType(std::string_view xmlType);

struct IClassFactory : IUnknown {
  static constexpr Guid kIids[] = {"00000001-0000-0000-C000-000000000046"_guid};

  virtual HRESULT CreateInstance(IUnknown* outer, const Guid& iid, void** object) noexcept = 0;
  virtual HRESULT LockServer(bool lock) noexcept = 0;
};

// Replaces the lines of that library in the file `classes` of DataFolder(), so an empty list takes it out.
// SELFREG_E_CLASS when the file cannot be written.
HRESULT RegisterLibrary(std::string_view path, std::span<const ClassInfo> classes);

// The environment's KELVO_DATA.
std::filesystem::path DataFolder();

}  // namespace kelvo
