#pragma once

#include <span>
#include <utility>

#include "com/persist.h"
#include "com/unknown.h"
#include "xml/serialize.h"

// Makes a counted object of a plain struct, which clones and stores itself.
namespace kelvo {

struct ValueType;

// Specialised beside each value type, before its first use. kType is defined in a .cpp file with xml/members.h; a type
// that is only a member of others needs no kIids.
//
//   template <>
//   struct ValueTraits<Attachment> {
//     static constexpr Guid kIids[] = {"74060067-8955-44DA-8653-C18F388893CE"_guid};
//     static const ValueType kType;
//   };
template <class T>
struct ValueTraits {};

// A counted object round a plain struct. It also answers IClone, IPersistStream and IXMLSerialize.
template <class T>
struct IValueObject : IUnknown {
  static constexpr std::span<const Guid> kIids = ValueTraits<T>::kIids;

  virtual T& Value() noexcept = 0;
};

// All of a value object that does not depend on its struct.
class ValueObjectBase : public Object<IClone, IPersistStream, IXMLSerialize> {
 public:
  explicit ValueObjectBase(const ValueType& type) : m_type(type) {}

  Guid ClassId() override;

  HRESULT Clone(IClone** copy) noexcept override;
  HRESULT Assign(IClone* source) noexcept override;
  HRESULT IsEqual(IClone* other, bool* equal) noexcept override;

  HRESULT GetClassID(Guid* classId) noexcept override;
  HRESULT Load(IStream* stream) noexcept override;
  HRESULT Save(IStream* stream, bool clearDirty) noexcept override;

  HRESULT Serialize(IXMLSerializeData* data) noexcept override;
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override;

 private:
  virtual void* Address() noexcept = 0;
  virtual ComPtr<ValueObjectBase> MakeEmpty(const ValueType& type) = 0;
  // From another of the same struct; the objects in it are shared.
  virtual void CopyValue(const void* value) = 0;
  virtual void SwapValue(void* value) = 0;

  ValueObjectBase* OfSameStruct(IClone* other);

  const ValueType& m_type;
};

template <class T>
class ValueObject final : public Object<ValueObjectBase, IValueObject<T>> {
 public:
  explicit ValueObject(const ValueType& type, T value = {})
      : Object<ValueObjectBase, IValueObject<T>>(type), m_value(std::move(value)) {}

  T& Value() noexcept override { return m_value; }

 private:
  void* Address() noexcept override { return &m_value; }
  ComPtr<ValueObjectBase> MakeEmpty(const ValueType& type) override { return Make<ValueObject>(type); }
  void CopyValue(const void* value) override { m_value = *static_cast<const T*>(value); }
  void SwapValue(void* value) override { std::swap(m_value, *static_cast<T*>(value)); }

  T m_value;
};

// `type` is given where one struct stands behind several classes.
template <class T>
ComPtr<IValueObject<T>> MakeObject(T value, const ValueType& type = ValueTraits<T>::kType) {
  return Make<ValueObject<T>>(type, std::move(value));
}

// ClassInfo::create of a value object.
template <class T, const ValueType& type = ValueTraits<T>::kType>
HRESULT CreateValueObject(const Guid& iid, void** object) {
  return Guarded([&] { return MakeObject(T{}, type)->QueryInterface(iid, object); });
}

}  // namespace kelvo
