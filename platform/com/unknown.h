#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <type_traits>
#include <utility>

#include "com/guid.h"
#include "com/hresult.h"

// Counted objects with interfaces: how to write one, hold one and ask what it answers.
namespace kelvo {

// Every interface lists in kIids the GUIDs it answers for; `query` asks for the first.
struct IUnknown {
  using Base = IUnknown;
  static constexpr Guid kIids[] = {"00000000-0000-0000-C000-000000000046"_guid};

  virtual HRESULT QueryInterface(const Guid& iid, void** object) noexcept = 0;
  virtual uint32_t AddRef() noexcept = 0;
  virtual uint32_t Release() noexcept = 0;

 protected:
  ~IUnknown() = default;
};

// `struct IMemoryStream : Extends<IStream>`: whoever answers the one answers the other too.
template <class Interface>
struct Extends : Interface {
  using Base = Interface;
};

template <class Interface>
constexpr const Guid& IidOf() {
  return Interface::kIids[0];
}

// A class with several interfaces has several IUnknowns; this picks one.
template <class T>
IUnknown* AsUnknown(T* object) noexcept {
  if constexpr (std::is_convertible_v<T*, IUnknown*>) {
    return object;
  } else {
    return object ? object->Unknown() : nullptr;
  }
}

template <class T>
class ComPtr {
 public:
  ComPtr() noexcept = default;
  ComPtr(std::nullptr_t) noexcept {}
  // Takes a reference of its own.
  ComPtr(T* object) noexcept : m_object(object) {
    if (m_object) m_object->AddRef();
  }
  ComPtr(const ComPtr& other) noexcept : ComPtr(other.m_object) {}
  ComPtr(ComPtr&& other) noexcept : m_object(other.Detach()) {}
  template <class U>
    requires std::is_base_of_v<T, U>
  ComPtr(ComPtr<U> other) noexcept : m_object(Upcast<T>(other.Detach())) {}
  ~ComPtr() { Reset(); }

  ComPtr& operator=(ComPtr other) noexcept {
    std::swap(m_object, other.m_object);
    return *this;
  }

  // Takes over the caller's reference.
  static ComPtr Adopt(T* object) noexcept {
    ComPtr pointer;
    pointer.m_object = object;
    return pointer;
  }

  T* Get() const noexcept { return m_object; }
  T* operator->() const noexcept { return m_object; }
  T& operator*() const noexcept { return *m_object; }
  operator T*() const noexcept { return m_object; }

  void Reset() noexcept {
    if (T* object = Detach()) object->Release();
  }
  // Lets go and takes an out value.
  T** Out() noexcept {
    Reset();
    return &m_object;
  }
  // Hands the reference on.
  T* Detach() noexcept { return std::exchange(m_object, nullptr); }
  // Hands out a reference of its own, or null.
  template <class U>
  HRESULT CopyTo(U** out) const noexcept {
    if (!out) return E_POINTER;
    *out = Upcast<U>(ComPtr(*this).Detach());
    return S_OK;
  }

 private:
  template <class To, class From>
  static To* Upcast(From* object) noexcept {
    if constexpr (std::is_same_v<To, IUnknown>) {
      return AsUnknown(object);
    } else {
      return object;
    }
  }

  T* m_object = nullptr;
};

template <class T>
IUnknown* AsUnknown(const ComPtr<T>& object) noexcept {
  return AsUnknown(object.Get());
}

// The interface or null, also for a null object. `iid` is another of its GUIDs, where only some objects answer that.
template <class Interface, class Pointer>
ComPtr<Interface> query(const Pointer& object, const Guid& iid = IidOf<Interface>()) noexcept {
  void* found = nullptr;
  if (auto* asked = std::to_address(object)) Ignore(asked->QueryInterface(iid, &found));
  return ComPtr<Interface>::Adopt(static_cast<Interface*>(found));
}

// The frame of a function that hands out an object, which `work` returns or puts into `out`. Without one: S_FALSE.
template <class Interface, class F>
HRESULT GuardedOut(Interface** out, F&& work) noexcept {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guarded([&] {
    if constexpr (std::is_same_v<decltype(work()), HRESULT>) {
      return work();
    } else {
      *out = work().Detach();
      return *out ? S_OK : S_FALSE;
    }
  });
}

template <class A, class B>
bool SameObject(const A& a, const B& b) noexcept {
  return query<IUnknown>(a) == query<IUnknown>(b);
}

// Hidden, or the linker would make one counter of all libraries.
[[gnu::visibility("hidden")]] inline std::atomic<int64_t> g_liveObjects{0};

// The objects of the calling library, which may be unloaded at 0.
[[gnu::visibility("hidden")]] inline int64_t LiveObjects() noexcept { return g_liveObjects.load(); }

template <class Self>
struct ClassFace : IUnknown {
  using Class = Self;
};

// What all objects share. A new one has one reference, that of its maker.
class ObjectRoot {
 public:
  ObjectRoot() = default;
  ObjectRoot(const ObjectRoot&) = delete;
  ObjectRoot& operator=(const ObjectRoot&) = delete;
  virtual ~ObjectRoot() { CountIn(nullptr); }

  virtual Guid ClassId() { return kNullGuid; }
  // Overridden where an object answers an interface only sometimes.
  virtual bool Answers(const Guid&) { return true; }

 protected:
  uint32_t AddReference() noexcept { return m_references.fetch_add(1, std::memory_order_relaxed) + 1; }
  uint32_t DropReference() noexcept;
  void CountIn(std::atomic<int64_t>* counter) noexcept {
    if (counter) counter->fetch_add(1, std::memory_order_relaxed);
    if (m_counter) m_counter->fetch_sub(1, std::memory_order_relaxed);
    m_counter = counter;
  }

  template <class Interface>
  static void* Match(Interface* self, const Guid& iid) noexcept {
    if constexpr (std::is_same_v<Interface, IUnknown>) {
      return nullptr;
    } else if constexpr (requires { typename Interface::Class; }) {
      using Class = typename Interface::Class;
      for (const Guid& own : Class::kIids) {
        if (own == iid) return static_cast<Class*>(self);
      }
      return nullptr;
    } else {
      for (const Guid& own : Interface::kIids) {
        if (own.data1 == iid.data1 && own == iid) return self;
      }
      return Match<typename Interface::Base>(self, iid);
    }
  }

 private:
  std::atomic<uint32_t> m_references{1};
  std::atomic<int64_t>* m_counter = nullptr;
};

// In place of ObjectRoot where the first type brings it along; a type of its own at each level.
template <class First>
struct RootInherited {};

// Base of every class: answers the GUIDs of its interfaces and of their bases. The first type may be such a class
// itself, which keeps its one count and is given the constructor's arguments.
template <class First, class... Rest>
class Object : public std::conditional_t<std::is_base_of_v<ObjectRoot, First>, RootInherited<First>, ObjectRoot>,
               public First,
               public Rest... {
 public:
  template <class... Arguments>
  [[gnu::visibility("hidden")]] explicit Object(Arguments&&... arguments)
      : First(std::forward<Arguments>(arguments)...) {
    this->CountIn(&g_liveObjects);
  }

  HRESULT QueryInterface(const Guid& iid, void** object) noexcept override {
    if (!object) return E_POINTER;
    void* found = nullptr;
    if constexpr (!kExtendsClass)
      found = iid == IidOf<IUnknown>() ? static_cast<void*>(Unknown()) : ObjectRoot::Match<First>(this, iid);
    ((found = found ? found : ObjectRoot::Match<Rest>(this, iid)), ...);
    if constexpr (kExtendsClass) {
      if (!found) return First::QueryInterface(iid, object);
    }
    *object = found && (iid == IidOf<IUnknown>() || this->Answers(iid)) ? found : nullptr;
    if (!*object) return E_NOINTERFACE;
    this->AddRef();
    return S_OK;
  }
  uint32_t AddRef() noexcept override {
    if constexpr (kExtendsClass) {
      return First::AddRef();
    } else {
      return this->AddReference();
    }
  }
  uint32_t Release() noexcept override {
    if constexpr (kExtendsClass) {
      return First::Release();
    } else {
      return this->DropReference();
    }
  }

  // The object's identity.
  IUnknown* Unknown() noexcept { return AsUnknown(static_cast<First*>(this)); }

 private:
  static constexpr bool kExtendsClass = std::is_base_of_v<ObjectRoot, First>;
};

// Base of a class that callers hold as it is, with no interface beside it: it answers the GUIDs in its own kIids, and
// those of the `Others`. A class that extends one is an `Object<First, ClassFace<Self>>`.
template <class Self, class... Others>
using ClassObject = Object<ClassFace<Self>, Others...>;

template <class T, class... Arguments>
ComPtr<T> Make(Arguments&&... arguments) {
  return ComPtr<T>::Adopt(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace kelvo
