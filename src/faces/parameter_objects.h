/*
 * Builds the parameter interfaces from lists of property tags, where a tag's type chooses the
 * overload of Put or Get. List folds the tags into layers of With on top of None; each layer
 * brings one pair of virtual methods and one member, so the order of the tags is the order of the
 * methods in the table. The base of a tag, Value or Reference, settles which types go in, are held
 * and come out, and what a new object starts with. The interfaces at the end add only their
 * identities.
 */
#pragma once

#include <type_traits>

#include "base/collections.h"
#include "geometry/reference.h"
#include "module/class_identity.h"

// The parameters of each operation as an object, for a client in the same process that wants to keep them or hand them
// on. The handlers read theirs into plain structs. A property goes by its name:
//
//   RETURN_IF_FAILED(post->Put(property::SessionId(), session));
//   RETURN_IF_FAILED(post->Get(property::Async(), &async));
namespace orvane::versions {

namespace property {

// Of that type; a new object has `initial` in a number or a flag, and nothing in all others.
template <class T, int initial = 0>
struct Value {
  using In = std::conditional_t<std::is_same_v<T, String>, std::string_view, T>;
  using Out = T;
  using Held = T;

  // `initial` counts only for numbers and flags: NewAccessPermission starts at -1, and
  // SetInspected at true because 1 is cast to bool. Text and ids skip that branch and are
  // value-initialized.
  static T Initial() {
    if constexpr (std::is_arithmetic_v<T>) return static_cast<T>(initial);
    return {};
  }
  // A null `value` gives E_POINTER and leaves the held value alone. Copying text may throw, so
  // With::Get makes this call inside Guarded.
  static HRESULT HandOut(const T& held, T* value) {
    if (value) *value = held;
    return value ? S_OK : E_POINTER;
  }
};

// Shared, not copied. Without one Get gives S_OK and null.
template <class Interface>
struct Reference {
  using In = Interface*;
  using Out = Interface*;
  using Held = ComPtr<Interface>;

  static Held Initial() { return nullptr; }
  // By the COM rule for out pointers, the caller owns the reference it gets here and has to
  // release it.
  static HRESULT HandOut(const Held& held, Interface** value) { return held.CopyTo(value); }
};

// Each tag is a struct of its own, though many share a base. As aliases, VersionName and OwnerName
// would be one type, and the second Put would override the first instead of standing beside it.
struct VersionName : Value<String> {};
struct OwnerName : Value<String> {};
struct Description : Value<String> {};
struct NameFilter : Value<String> {};
struct OwnerFilter : Value<String> {};
struct VersionNameFilter : Value<String> {};
struct VersionOwnerFilter : Value<String> {};
struct LockOwnerFilter : Value<String> {};
struct SessionId : Value<Guid> {};
struct AccessPermission : Value<int32_t> {};
// -1 leaves it as it is.
struct NewAccessPermission : Value<int32_t, -1> {};
struct ConflictDetection : Value<int32_t> {};
struct LockTypeFilter : Value<int32_t> {};
struct ResultType : Value<int32_t> {};
// Starts at 0.0, and Get answers S_OK for that too, so a reader can't tell a moment that was never
// put from one put as 0.
struct Moment : Value<double> {};
struct FromMoment : Value<double> {};
struct AbortIfConflicts : Value<bool> {};
struct Async : Value<bool> {};
struct IncludeExpiredLocks : Value<bool> {};
struct IncludeHidden : Value<bool> {};
struct IncludeHiddenVersions : Value<bool> {};
struct InspectAll : Value<bool> {};
struct SaveEdits : Value<bool> {};
// `true` becomes the int argument 1 and is cast back to bool in Initial. It is the one flag here
// that is set in a new object.
struct SetInspected : Value<bool, true> {};
struct WithPost : Value<bool> {};
struct Layers : Reference<ILongArray> {};
struct Types : Reference<ILongArray> {};
struct OutSR : Reference<ISpatialReference> {};
// These three run side by side: an entry for each row.
struct LayerIds : Reference<ILongArray> {};
// Put stores each of the three arrays alone and compares no lengths, so keeping them equally long
// is up to the client.
struct ObjectIds : Reference<ILongLongArray> {};
struct Notes : Reference<IStringArray> {};
// They mean nothing, and keep the places of the properties behind them.
struct SpareGuid : Value<Guid> {};
// Starts at 1, unlike SecondSpare. In the reconcile list the two stand before WithPost and Async;
// without them those would move up by two pairs, which is four places in the method table.
struct FirstSpare : Value<int32_t, 1> {};
struct SecondSpare : Value<int32_t> {};

// The bottom of each chain. The deleted methods give the using declarations of the first With
// something to name; as they aren't virtual, they take no place in the method table.
struct None : IUnknown {
  void Put() = delete;
  void Get() = delete;
};

// One more property behind those of `Before`.
template <class Before, class Name>
class With : public Before {
 public:
  using Before::Get;
  using Before::Put;

  // Without the using declarations above, this Put would hide those of the layers below, and a
  // List<VersionName, SessionId> would take only a SessionId. The assignment turns In into Held,
  // such as a view into a String; it may throw, and an exception leaving a noexcept method would
  // end the process, hence Guarded.
  virtual HRESULT Put(Name, typename Name::In value) noexcept {
    return Guarded([&] {
      m_value = value;
      return S_OK;
    });
  }
  virtual HRESULT Get(Name, typename Name::Out* value) noexcept {
    return Guarded([&] { return Name::HandOut(m_value, value); });
  }

 private:
  // Every layer has a member of this name. They don't clash, being private to different classes,
  // and only the layer's own pair of methods reaches each one.
  typename Name::Held m_value = Name::Initial();
};

// The end of the recursion: with no names left, the layers built so far are the result.
template <class Before, class... Names>
struct Chain {
  using Type = Before;
};
// Puts the first name on top of the base and passes on the rest. Chain<None, VersionName,
// SessionId> becomes Chain<With<None, VersionName>, SessionId>, then Chain<With<With<None,
// VersionName>, SessionId>>, so VersionName has the earlier pair of methods. A name listed twice
// would override its first pair and add none.
template <class Before, class First, class... Rest>
struct Chain<Before, First, Rest...> : Chain<With<Before, First>, Rest...> {};

template <class... Names>
using List = typename Chain<None, Names...>::Type;

}  // namespace property

// SpareGuid has the third pair of methods, which keeps AccessPermission at the fourth and Moment
// at the fifth. Reordering a list or taking a name out moves the methods behind it, and clients
// built against the same interface id would then call the wrong ones.
struct IVMServerCreateParams : property::List<property::VersionName, property::Description, property::SpareGuid,
                                              property::AccessPermission, property::Moment> {
  static constexpr Guid kIids[] = {"240B0718-2668-42B7-8B64-030D0DC20B51"_guid};
  // kIids belongs to the interface, kClass to the object behind it: ParameterObject returns kClass
  // from Identity, and EntryFor registers the class under it.
  static constexpr ClassIdentity kClass = {"0E2497E5-2C36-4769-ABEB-F16874B71159"_guid, "VMServerCreateParams"};
};

struct IVMServerDeleteParams : property::List<property::VersionName, property::SessionId> {
  static constexpr Guid kIids[] = {"3DE4AD5E-EAB8-456B-8AA4-168F7014120E"_guid};
  static constexpr ClassIdentity kClass = {"86978D88-B593-4551-8BC9-69E028AC6ABF"_guid, "VMServerDeleteParams"};
};

struct IVMServerPurgeLockParams : property::List<property::VersionName> {
  static constexpr Guid kIids[] = {"7894AD5E-EAB8-456B-8AA4-168F7014120E"_guid};
  static constexpr ClassIdentity kClass = {"78978D88-B593-4551-8BC9-69E028AC6ABF"_guid, "VMServerPurgeLockParams"};
};

struct IVMServerVersionInfosParams
    : property::List<property::OwnerFilter, property::IncludeHidden, property::NameFilter> {
  static constexpr Guid kIids[] = {"1BC519F8-99E0-473F-B789-F966E6935B5C"_guid};
  static constexpr ClassIdentity kClass = {"C9E7503D-6CFB-4F7A-900D-EDC128C872CE"_guid, "VMServerVersionInfosParams"};
};

// Three of the six are text. The tags keep a lock owner from landing where a version owner
// belongs, which plain text arguments in a row wouldn't.
struct IVMServerLockInfosParams
    : property::List<property::VersionOwnerFilter, property::VersionNameFilter, property::LockOwnerFilter,
                     property::LockTypeFilter, property::IncludeHiddenVersions, property::IncludeExpiredLocks> {
  static constexpr Guid kIids[] = {"553B9AEE-788E-419D-8D07-58DE92CC6934"_guid};
  static constexpr ClassIdentity kClass = {"C79F5397-9423-4A12-B91E-9426AC4BCED3"_guid, "VMServerLockInfosParams"};
};

struct IVMServerReconcileParams
    : property::List<property::SessionId, property::AbortIfConflicts, property::ConflictDetection, property::FirstSpare,
                     property::SecondSpare, property::WithPost, property::Async> {
  static constexpr Guid kIids[] = {"7477FE25-E199-4F2A-934F-063DAE799BDB"_guid};
  static constexpr ClassIdentity kClass = {"707200C9-7A09-4E37-81CE-7238934586D1"_guid, "VMServerReconcileParams"};
};

// The bases of this and the two reading interfaces are the same type, With<None, SessionId>; only
// the derived structs and their ids keep them apart.
struct IVMServerStartEditingParams : property::List<property::SessionId> {
  static constexpr Guid kIids[] = {"F6E1DB2B-59D9-4CE7-B421-6B68A822B71B"_guid};
  static constexpr ClassIdentity kClass = {"FF325773-C603-4B79-97A4-9FF6C9F56390"_guid, "VMServerStartEditingParams"};
};

struct IVMServerStopEditingParams : property::List<property::SessionId, property::SaveEdits> {
  static constexpr Guid kIids[] = {"FE154F0E-5A0A-44D1-94DE-E8345C2FE1D4"_guid};
  static constexpr ClassIdentity kClass = {"5FA8F321-FD2C-4A93-8929-DFCB13DB9643"_guid, "VMServerStopEditingParams"};
};

struct IVMServerStartReadingParams : property::List<property::SessionId> {
  static constexpr Guid kIids[] = {"44161241-100D-4DFF-8287-3CC6C410B150"_guid};
  static constexpr ClassIdentity kClass = {"91F6AB8D-123A-4AC3-8897-D7478EAB58F0"_guid, "VMServerStartReadingParams"};
};

struct IVMServerStopReadingParams : property::List<property::SessionId> {
  static constexpr Guid kIids[] = {"3A96A8BE-156D-4B49-B1E9-376B1BC83B37"_guid};
  static constexpr ClassIdentity kClass = {"CFA78D3C-8F52-4E08-8321-FE61CC87675A"_guid, "VMServerStopReadingParams"};
};

struct IVMServerDeleteForwardEditsParams : property::List<property::SessionId, property::Moment> {
  static constexpr Guid kIids[] = {"4596B375-17DF-4B7D-8291-3281C258EED6"_guid};
  static constexpr ClassIdentity kClass = {"DF977037-1097-4CCA-8EC0-11B656743A62"_guid,
                                           "VMServerDeleteForwardEditsParams"};
};

// Takes NewAccessPermission and not AccessPermission: a client that puts only a description would
// otherwise seem to ask for permission 0.
struct IVMServerAlterParams
    : property::List<property::VersionName, property::OwnerName, property::Description, property::NewAccessPermission> {
  static constexpr Guid kIids[] = {"DE930430-4E05-472F-B806-83FF67049DA1"_guid};
  static constexpr ClassIdentity kClass = {"D008EDFA-1253-4FC8-8878-A4C85FA272EC"_guid, "VMServerAlterParams"};
};

struct IVMServerDifferencesParams
    : property::List<property::SessionId, property::Moment, property::ResultType, property::FromMoment,
                     property::Layers, property::Async, property::OutSR> {
  static constexpr Guid kIids[] = {"78766961-B53E-41C9-A91D-04CDDADCFD69"_guid};
  static constexpr ClassIdentity kClass = {"7878EDFA-1253-4FC8-8878-A4C85FA272EC"_guid, "VMServerDifferencesParams"};
};

struct IVMServerPostParams
    : property::List<property::SessionId, property::LayerIds, property::ObjectIds, property::Async> {
  static constexpr Guid kIids[] = {"87AC3F26-B5EF-4518-9B1B-59D72BC18D2E"_guid};
  static constexpr ClassIdentity kClass = {"236CB1BD-D424-4EDA-B197-A98B4CB4C54C"_guid, "VMServerPostParams"};
};

struct IVMServerConflictsParams : property::List<property::SessionId, property::OutSR> {
  static constexpr Guid kIids[] = {"0C766961-B53E-41C9-A91D-04CDDADCFD69"_guid};
  static constexpr ClassIdentity kClass = {"48A9DF85-BE43-4DDE-A8F3-4DC6CB26EAED"_guid, "VMServerConflictsParams"};
};

struct IVMServerInspectConflictsParams
    : property::List<property::SessionId, property::SetInspected, property::InspectAll, property::LayerIds,
                     property::ObjectIds, property::Notes> {
  static constexpr Guid kIids[] = {"78966961-B53E-41C9-A91D-04CDDADCFD69"_guid};
  static constexpr ClassIdentity kClass = {"7879DF85-BE43-4DDE-A8F3-4DC6CB26EAED"_guid,
                                           "VMServerInspectConflictsParams"};
};

struct IVMServerRestoreRowsParams : property::List<property::SessionId, property::LayerIds, property::ObjectIds> {
  static constexpr Guid kIids[] = {"8596A456-B64C-485B-B4F9-6B595CABDE3D"_guid};
  static constexpr ClassIdentity kClass = {"9CA0A7F0-ED6F-4300-B724-CD1454187C54"_guid, "VMServerRestoreRowsParams"};
};

struct IVMServerDiagnosticsVerifyParams : property::List<property::LayerIds, property::Types> {
  static constexpr Guid kIids[] = {"727E1858-4466-400D-A220-E2E2A4F24CB6"_guid};
  static constexpr ClassIdentity kClass = {"7890A7F0-ED6F-4300-B724-CD1454187C54"_guid,
                                           "VMServerDiagnosticsVerifyParams"};
};

// The first three layers are the same types as in the post and restore interfaces.
// ConflictDetection then pushes Async to the fifth pair, where IVMServerPostParams has it fourth,
// so a pointer to one can't stand in for the other.
struct IVMServerPartialPostParams : property::List<property::SessionId, property::LayerIds, property::ObjectIds,
                                                   property::ConflictDetection, property::Async> {
  static constexpr Guid kIids[] = {"80F5A7B3-D278-4A44-89D0-54ED35C37259"_guid};
  static constexpr ClassIdentity kClass = {"0DC5B28F-1CC8-4532-A8CD-C777295C5B82"_guid, "VMServerPartialPostParams"};
};

}  // namespace orvane::versions
