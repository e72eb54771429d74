/*
 * Implements cloning, comparison, assignment and storage once for all value objects. The struct's
 * ValueType describes its members to the helpers that do the work, and the private virtual methods
 * of the derived template reach the struct itself through untyped pointers. Clone and Load fill an
 * empty object first and hand it over or swap it in when it is complete.
 */
#include "xml/value_object.h"

#include "com/error_info.h"
#include "xml/members.h"

namespace kelvo {

Guid ValueObjectBase::ClassId() { return m_type.classId; }

// The classes that stand on one struct are one class to those who compare and assign.
ValueObjectBase* ValueObjectBase::OfSameStruct(IClone* other) {
  auto* object = dynamic_cast<ValueObjectBase*>(other);
  // The address is later cast to the struct's type, so the dynamic types must match exactly; a
  // null object gives null.
  return object && typeid(*object) == typeid(*this) ? object : nullptr;
}

HRESULT ValueObjectBase::Clone(IClone** copy) noexcept {
  if (!copy) return E_POINTER;
  *copy = nullptr;
  return Guarded([&] {
    const ComPtr<ValueObjectBase> made = MakeEmpty(m_type);
    made->CopyValue(Address());
    // CopyValue still shares the objects held in the struct; this step must follow, or a change
    // through the copy would show in the original.
    RETURN_IF_FAILED(UnshareMembers(m_type, made->Address()));
    return made.CopyTo(copy);
  });
}

HRESULT ValueObjectBase::Assign(IClone* source) noexcept {
  if (!source) return E_POINTER;
  if (!OfSameStruct(source)) return Refuse(E_FAIL, "An object of another class cannot be assigned.");
  ComPtr<IClone> copy;
  RETURN_IF_FAILED(source->Clone(copy.Out()));
  // The swap comes after the clone has succeeded, so a failure leaves this object unchanged. The
  // old value goes away with the copy.
  SwapValue(OfSameStruct(copy)->Address());
  return S_OK;
}

HRESULT ValueObjectBase::IsEqual(IClone* other, bool* equal) noexcept {
  if (!equal) return E_POINTER;
  return Guarded([&] {
    ValueObjectBase* object = OfSameStruct(other);
    *equal = object && EqualMembers(m_type, Address(), object->Address());
    return S_OK;
  });
}

HRESULT ValueObjectBase::GetClassID(Guid* classId) noexcept {
  if (!classId) return E_POINTER;
  *classId = m_type.classId;
  return S_OK;
}

HRESULT ValueObjectBase::Load(IStream* stream) noexcept {
  return Guarded([&] {
    const ComPtr<ValueObjectBase> loaded = MakeEmpty(m_type);
    RETURN_IF_FAILED(LoadMembers(m_type, loaded->Address(), stream));
    // A stream that breaks off halfway spoils the spare object and not this one.
    SwapValue(loaded->Address());
    return S_OK;
  });
}

HRESULT ValueObjectBase::Save(IStream* stream, bool clearDirty) noexcept {
  return StructCodec(&m_type).Save(Address(), stream, clearDirty);
}

HRESULT ValueObjectBase::Serialize(IXMLSerializeData* data) noexcept { return WriteMembers(m_type, Address(), data); }

HRESULT ValueObjectBase::Deserialize(IXMLSerializeData* data) noexcept { return ReadMembers(m_type, Address(), data); }

}  // namespace kelvo
