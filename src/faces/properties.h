/*
 * Carries struct members out to COM clients and back in, with the overload chosen by the member's
 * type. Get copies plain values and wraps structs in objects; through HandOut, an absent member
 * gives null and S_FALSE. Put goes the other way, and a null object or array clears the member.
 */
#pragma once

#include "faces/value_members.h"
#include "module/id_lists.h"
#include "sql/domain_object.h"

// The ways of a struct's member out to a client and in.
namespace orvane {

template <class T>
concept Face = requires { typename T::Struct; };

// Get and Put, one for each kind of member.

template <class T>
HRESULT Get(const T& member, T* value) noexcept {
  return GuardedOut(value, [&] { return member; });
}

inline HRESULT Get(int64_t id, int32_t* value) noexcept { return Narrow(id, value); }

// `make` is asked only for a member that is there.
template <class Interface, class Make>
HRESULT HandOut(bool isThere, Interface** value, Make make) noexcept {
  // The client's pointer is nulled before `make` can fail, so after an error it holds no stale
  // object that might be released.
  if (!value) return E_POINTER;
  *value = nullptr;
  return isThere ? Guarded([&] { return query<Interface>(make()).CopyTo(value); }) : S_FALSE;
}

template <class Interface>
HRESULT Get(const ComPtr<Interface>& member, Interface** value) noexcept {
  return HandOut(member != nullptr, value, [&] { return member; });
}

template <Face Interface>
HRESULT Get(const typename Interface::Struct& member, Interface** value) noexcept {
  return HandOut(true, value, [&] { return ToObject(member); });
}

template <Face Interface>
HRESULT Get(const std::optional<typename Interface::Struct>& member, Interface** value) noexcept {
  return HandOut(member.has_value(), value, [&] { return ToObject(*member); });
}

inline HRESULT Get(const DomainPtr& member, IDomain** value) noexcept {
  return HandOut(member != nullptr, value, [&] { return MakeObject(*member); });
}

inline HRESULT Get(const std::vector<FieldDomain>& domains, IPropertySet** value) noexcept {
  return HandOut(!domains.empty(), value, [&] {
    ComPtr<IPropertySet> set;
    ThrowIfFailed(CreatePropertySet(set.Out()));
    for (const auto& [field, info] : domains) ThrowIfFailed(set->SetProperty(field, ToObject(info)));
    return set;
  });
}

using OptionalIds = std::optional<std::vector<int64_t>>;

template <class Array>
HRESULT Get(const OptionalIds& ids, Array** value) noexcept {
  return GuardedOut(value, [&] { return ids ? MakeIdList<Array>(*ids) : nullptr; });
}

// For callers to whom an absent member is no special case: S_FALSE becomes S_OK, and failures
// stay.
inline HRESULT NullIsFine(HRESULT result) { return Failed(result) ? result : S_OK; }

template <class Member, class Given>
HRESULT Put(Member& member, Given value) noexcept {
  return Guarded([&] {
    member = value;
    return S_OK;
  });
}

template <class Member, Face Interface>
HRESULT Put(Member& member, Interface* value) noexcept {
  const auto* given = ValueIn<typename Interface::Struct>(value);
  // `given` is null both for no object and for one of a foreign kind. The first resets the member
  // below; the second is refused here, before the member changes.
  if (value && !given) return E_NOINTERFACE;
  return Guarded([&] {
    member = given ? Member(*given) : Member();
    return S_OK;
  });
}

template <class Array>
HRESULT Put(OptionalIds& ids, Array* value) noexcept {
  return Guarded([&] {
    // An empty array gives a list without ids, while null gives no list at all.
    ids = value ? OptionalIds(std::in_place, value->Items().begin(), value->Items().end()) : OptionalIds();
    return S_OK;
  });
}

// The object round what a query has given; null for none.
ComPtr<IUnknown> ResultObject(const decltype(ServiceData::objects)& result);

}  // namespace orvane
