#pragma once

#include <span>
#include <vector>

#include "com/class_table.h"
#include "module/class_identity.h"

// The classes that this library serves. A folder adds its own:
//
//   constexpr ObjectMapEntry kClasses[] = {
//       EntryOf<LayerObject>(kGraphicFeatureLayerClass),
//       EntryOf<LayerObject, OrvaneLayerType::Table>(kDataObjectTableClass),
//   };
//   const ObjectMapRegistration kRegistration(kClasses);
namespace orvane {

struct ObjectMapEntry {
  const ClassIdentity* identity;
  HRESULT (*create)(const Guid& iid, void** object);
  // Gives the inner IUnknown; may throw.
  IUnknown* (*aggregate)(IUnknown* outer);
  // For an outer object that asks for another interface than IUnknown.
  HRESULT aggregationRefusal;
};

// T is a ComObject. Where it serves several class ids, `mode` is handed to its constructor.
template <class T, auto... mode>
constexpr ObjectMapEntry EntryOf(const ClassIdentity& identity) {
  // Not through Make: the loader may take a program's own copy of that, which counts objects as the program's.
  return {&identity,
          [](const Guid& iid, void** object) {
            return Guarded([&] { return ComPtr<T>::Adopt(new T(mode...))->QueryInterface(iid, object); });
          },
          [](IUnknown* outer) { return (new T(mode...))->Aggregate(outer); },
          sizeof...(mode) == 0 ? CLASS_E_NOAGGREGATION : E_INVALIDARG};
}

// As a static object it adds the classes, to the platform's class table too, while the library is loaded.
struct ObjectMapRegistration {
  explicit ObjectMapRegistration(std::span<const ObjectMapEntry> entries);
};

// Null for a class of another library. A factory lives as long as the library and does not keep it loaded.
IClassFactory* FindClassFactory(const Guid& classId) noexcept;
std::vector<ClassInfo> ServedClasses();

}  // namespace orvane
