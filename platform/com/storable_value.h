#pragma once

#include "com/persist.h"

namespace kelvo {

// The body of a getter.
template <class T>
HRESULT HandOut(const T& value, T* out) noexcept {
  if (!out) return E_POINTER;
  return Guarded([&] {
    *out = value;
    return S_OK;
  });
}

// Base of a value class: IClone and the class id, made of what `Self` brings beside Load and Save:
//   static constexpr Guid kClassId;  HRESULT CopyFrom(const Self&);  bool Equals(const Self&) const;
// CopyFrom may throw, and changes nothing when it fails.
template <class Self, class Interface>
class StorableValue : public Object<Interface, IClone, IPersistStream> {
 public:
  Guid ClassId() override { return Self::kClassId; }

  HRESULT GetClassID(Guid* classId) noexcept override { return HandOut(Self::kClassId, classId); }

  HRESULT Clone(IClone** copy) noexcept override {
    if (!copy) return E_POINTER;
    *copy = nullptr;
    return Guarded([&] {
      const ComPtr<Self> made = Make<Self>();
      RETURN_IF_FAILED(made->CopyFrom(*static_cast<Self*>(this)));
      return made.CopyTo(copy);
    });
  }

  HRESULT Assign(IClone* source) noexcept override {
    if (!source) return E_POINTER;
    const Self* other = dynamic_cast<Self*>(source);
    return other ? Guarded([&] { return static_cast<Self*>(this)->CopyFrom(*other); }) : E_FAIL;
  }

  HRESULT IsEqual(IClone* other, bool* equal) noexcept override {
    if (!equal) return E_POINTER;
    const Self* same = dynamic_cast<Self*>(other);
    *equal = same && static_cast<Self*>(this)->Equals(*same);
    return S_OK;
  }
};

}  // namespace kelvo
