#pragma once

#include "module/com_object.h"
#include "module/object_map.h"
#include "xml/value_object.h"

// The object round a plain struct, for where it leaves the library. The struct's ValueTraits name its interfaces
// (kIids), its class (kClass) and, if streams and XML hold it, its members (kType). Traits of a struct whose class
// depends on its value also have ClassOf(value) and Answers(value, iid).
namespace orvane {

template <class T>
concept StoredStruct = requires {
  ValueTraits<T>::kType;
};

template <class T>
const ClassIdentity& ClassOf(const T& value) noexcept {
  if constexpr (requires { ValueTraits<T>::ClassOf(value); }) {
    return ValueTraits<T>::ClassOf(value);
  } else {
    return ValueTraits<T>::kClass;
  }
}

// WriteMembers, with the XML type of that class.
HRESULT WriteMembersAs(const ClassIdentity& identity, const ValueType& type, const void* value,
                       IXMLSerializeData* data) noexcept;

template <class T>
class StoredObject final : public ComObject<ValueObjectBase, IValueObject<T>, DocumentVersionSupport> {
 public:
  template <class... Arguments>
  explicit StoredObject(Arguments&&... arguments)
      : StoredObject::ComObject(ValueTraits<T>::kType), m_value(std::forward<Arguments>(arguments)...) {}

  T& Value() noexcept override { return m_value; }
  const ClassIdentity& Identity() const noexcept override { return ClassOf(m_value); }

  bool Answers([[maybe_unused]] const Guid& iid) override {
    if constexpr (requires { ValueTraits<T>::Answers(m_value, iid); }) return ValueTraits<T>::Answers(m_value, iid);
    return true;
  }
  HRESULT GetClassID(Guid* classId) noexcept override { return this->GetCLSID(classId); }
  HRESULT Serialize(IXMLSerializeData* data) noexcept override {
    return WriteMembersAs(Identity(), ValueTraits<T>::kType, &m_value, data);
  }

 private:
  void* Address() noexcept override { return &m_value; }
  ComPtr<ValueObjectBase> MakeEmpty(const ValueType&) override { return Make<StoredObject>(); }
  void CopyValue(const void* value) override { m_value = *static_cast<const T*>(value); }
  void SwapValue(void* value) override { std::swap(m_value, *static_cast<T*>(value)); }

  T m_value;
};

// For a struct that lives only as long as its request.
template <class T>
class PassingObject final : public ComObject<IValueObject<T>> {
 public:
  explicit PassingObject(T value = {}) : m_value(std::move(value)) {}

  T& Value() noexcept override { return m_value; }
  const ClassIdentity& Identity() const noexcept override { return ClassOf(m_value); }

 private:
  T m_value;
};

template <class T>
using ObjectOf = std::conditional_t<StoredStruct<T>, StoredObject<T>, PassingObject<T>>;

// In place of the platform's MakeObject, whose objects do not know the classes of this library.
template <class T>
ComPtr<IValueObject<T>> ToObject(T value) {
  return Make<ObjectOf<T>>(std::move(value));
}

// The struct inside, good while the object lives. Null for a null object and for one of another class.
template <class T>
T* ValueIn(IUnknown* object) noexcept {
  const ComPtr<IValueObject<T>> found = query<IValueObject<T>>(object);
  return found ? &found->Value() : nullptr;
}

// The row of the object map for a struct's class.
template <class T>
constexpr ObjectMapEntry EntryOfValue() {
  return EntryOf<ObjectOf<T>>(ValueTraits<T>::kClass);
}

}  // namespace orvane
