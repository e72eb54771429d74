#pragma once

#include "faces/object_list.h"
#include "faces/value_classes.h"
#include "module/com_object.h"
#include "module/object_map.h"
#include "xml/value_object.h"

// The object round a plain struct, for where it leaves the library. The struct's ValueTraits name its interfaces
// (kIids and Face), its class (kClass) and, if streams and XML hold it, its members (kType). Traits of a struct whose
// class depends on its value also have ClassOf(value) and Answers(value, iid). With kAbsentMeansNull a document
// replaces the whole struct, not only the members that it has.
namespace orvane {

// What the interfaces of value_faces.h stand on; by itself the face of a struct that clients never see.
template <class T>
struct ValueFace : IUnknown {
  using Struct = T;
  static constexpr std::span<const Guid> kIids{};

 protected:
  virtual const T& Held() const noexcept = 0;
  virtual T& Value() noexcept = 0;
};

// An index outside is E_INVALIDARG; null goes in as an empty element.
template <class List, class Item>
struct IListOf : ValueFace<List> {
  using ItemFace = Item;

  virtual int32_t Count() noexcept = 0;
  virtual HRESULT Element(int32_t index, Item** element) noexcept = 0;
  virtual HRESULT Remove(int32_t index) noexcept = 0;
  virtual void RemoveAll() noexcept = 0;
  virtual HRESULT Add(Item* element) noexcept = 0;
  // Before the element at that index; -1 appends.
  virtual HRESULT Insert(int32_t index, Item* element) noexcept = 0;
};

template <class T>
concept StoredStruct = requires { ValueTraits<T>::kType; };

template <class T>
concept StoredList = StoredStruct<T> && requires(T list) { list.emplace_back(); };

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
// E_INVALIDARG for null, E_FAIL for an object of another class.
HRESULT CheckAssignable(const ClassIdentity& target, IClone* source) noexcept;
// The XML type of a list's elements.
const char* ElementTypeOf(const ValueType& list) noexcept;

template <class T>
ComPtr<IValueObject<T>> ToObject(T value);
template <class T>
T* ValueIn(IUnknown* object) noexcept;

template <class T>
struct FaceOf {
  using Type = ValueFace<T>;
};
template <class T>
  requires requires { typename ValueTraits<T>::Face; }
struct FaceOf<T> {
  using Type = typename ValueTraits<T>::Face;
};

// It is dirty from the moment its struct is given or handed out, since nobody knows what is done with that.
template <class T, class... More>
class StoredObject
    : public ComObject<ValueObjectBase, IValueObject<T>, typename FaceOf<T>::Type, DocumentVersionSupport, More...> {
 public:
  StoredObject() : StoredObject::ComObject(ValueTraits<T>::kType) {}
  explicit StoredObject(T value)
      : StoredObject::ComObject(ValueTraits<T>::kType), m_value(std::move(value)), m_isDirty(true) {}
  // For a struct that is of several classes, by its first member.
  template <class Mode>
    requires std::is_enum_v<Mode>
  explicit StoredObject(Mode mode) : StoredObject::ComObject(ValueTraits<T>::kType), m_value{mode} {}

  T& Value() noexcept override {
    m_isDirty = true;
    return m_value;
  }
  const ClassIdentity& Identity() const noexcept override { return ClassOf(m_value); }

  bool Answers([[maybe_unused]] const Guid& iid) override {
    if constexpr (requires { ValueTraits<T>::Answers(m_value, iid); }) return ValueTraits<T>::Answers(m_value, iid);
    return true;
  }

  HRESULT Assign(IClone* source) noexcept override {
    RETURN_IF_FAILED(CheckAssignable(Identity(), source));
    return ValueObjectBase::Assign(source);
  }

  HRESULT GetClassID(Guid* classId) noexcept override { return this->GetCLSID(classId); }
  HRESULT IsDirty() noexcept override { return m_isDirty ? S_OK : S_FALSE; }
  HRESULT Save(IStream* stream, bool clearDirty) noexcept override {
    RETURN_IF_FAILED(ValueObjectBase::Save(stream, clearDirty));
    if (clearDirty) m_isDirty = false;
    return S_OK;
  }

  HRESULT Serialize(IXMLSerializeData* data) noexcept override {
    return WriteMembersAs(Identity(), ValueTraits<T>::kType, &m_value, data);
  }
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if constexpr (requires { ValueTraits<T>::kAbsentMeansNull; }) {
      if (data) m_value = {};
    }
    return ValueObjectBase::Deserialize(data);
  }

 protected:
  T m_value{};

 private:
  const T& Held() const noexcept override { return m_value; }
  void* Address() noexcept override { return &m_value; }
  ComPtr<ValueObjectBase> MakeEmpty(const ValueType&) override;
  void CopyValue(const void* value) override { m_value = *static_cast<const T*>(value); }
  // How Load and Assign end.
  void SwapValue(void* value) override {
    std::swap(m_value, *static_cast<T*>(value));
    m_isDirty = false;
  }

  bool m_isDirty = false;
};

// The traits of a list whose elements must answer more than their struct's first interface name it as kElementIid.
template <class T>
class ListObject final : public StoredObject<T, IXMLObjectArrayImpl, IJSONArraySerialize> {
  using Item = typename ValueTraits<T>::Face::ItemFace;

 public:
  using ListObject::StoredObject::StoredObject;

  int32_t Count() noexcept override { return static_cast<int32_t>(this->m_value.size()); }

  HRESULT GetElement(int32_t index, IUnknown** element) noexcept override {
    if (!element) return E_POINTER;
    *element = nullptr;
    if (index < 0 || index >= Count()) return E_INVALIDARG;
    if constexpr (kHoldsObjects) {
      return this->m_value[index].CopyTo(element);
    } else {
      return Guarded([&] { return ToObject(this->m_value[index]).CopyTo(element); });
    }
  }

  HRESULT RemoveElement(IUnknown* object) noexcept override {
    if (!object) return E_POINTER;
    const int32_t index = FindElement(*this, object);
    return index < 0 ? S_FALSE : Remove(index);
  }

  HRESULT AddElement(IUnknown* object) noexcept override { return InsertObject(-1, object); }

  HRESULT Element(int32_t index, Item** element) noexcept override {
    ComPtr<IUnknown> object;
    const HRESULT found = GetElement(index, object.Out());
    RETURN_IF_FAILED(query<Item>(object).CopyTo(element));
    return found;
  }

  HRESULT Remove(int32_t index) noexcept override {
    if (index < 0 || index >= Count()) return E_INVALIDARG;
    this->Value().erase(this->m_value.begin() + index);
    return S_OK;
  }

  void RemoveAll() noexcept override { this->Value().clear(); }
  HRESULT Add(Item* element) noexcept override { return InsertObject(-1, element); }
  HRESULT Insert(int32_t index, Item* element) noexcept override { return InsertObject(index, element); }

  HRESULT WriteJSON(IPropertySet* options, IJSONArray* array) noexcept override {
    return WriteElements(*this, options, array);
  }
  HRESULT ReadJSON(IPropertySet* options, IJSONArray* array) noexcept override {
    if (!array) return E_POINTER;
    this->Value().clear();
    return ReadElements(*this, ElementTypeOf(ValueTraits<T>::kType), options, array);
  }

 private:
  using Stored = typename T::value_type;
  static constexpr bool kHoldsObjects = std::is_same_v<Stored, ComPtr<IUnknown>>;

  HRESULT InsertObject(int32_t index, IUnknown* object) noexcept {
    if (index < -1 || index > Count()) return E_INVALIDARG;
    if constexpr (requires { ValueTraits<T>::kElementIid; }) {
      if (!query<IUnknown>(object, ValueTraits<T>::kElementIid)) object = nullptr;
    }
    return Guarded([&] {
      const auto place = index < 0 ? this->m_value.end() : this->m_value.begin() + index;
      if constexpr (kHoldsObjects) {
        this->Value().emplace(place, object);
      } else {
        const Stored* element = ValueIn<Stored>(object);
        this->Value().insert(place, element ? *element : Stored{});
      }
      return S_OK;
    });
  }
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
using ObjectOf = std::conditional_t<StoredList<T>, ListObject<T>,
                                    std::conditional_t<StoredStruct<T>, StoredObject<T>, PassingObject<T>>>;

template <class T, class... More>
ComPtr<ValueObjectBase> StoredObject<T, More...>::MakeEmpty(const ValueType&) {
  return Make<ObjectOf<T>>();
}

// In place of the platform's MakeObject, whose objects do not know the classes of this library.
template <class T>
ComPtr<IValueObject<T>> ToObject(T value) {
  return Make<ObjectOf<T>>(std::move(value));
}

// The same object as its clients know it.
template <class T>
ComPtr<typename FaceOf<T>::Type> ToFace(T value) {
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
