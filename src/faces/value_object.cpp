/*
 * Does the struct-independent work of the object templates, on a ClassIdentity, a ValueType and an
 * untyped pointer.
 */
#include "faces/value_object.h"

#include "xml/members.h"

namespace orvane {

HRESULT WriteMembersAs(const ClassIdentity& identity, const ValueType& type, const void* value,
                       IXMLSerializeData* data) noexcept {
  return WriteMembers({identity.id, identity.xmlType, type.members, type.saveVersions}, value, data);
}

HRESULT CheckAssignable(const ClassIdentity& target, IClone* source) noexcept {
  if (!source) return E_INVALIDARG;
  Guid classId;
  // The result of GetCLSID is dropped, since the comparison below alone decides.
  if (const auto identified = query<IClassID>(source)) Ignore(identified->GetCLSID(&classId));
  return classId == target.id ? S_OK : Refuse(E_FAIL, "An object of another class cannot be assigned.");
}

// A list's first member describes its elements, so `members` must not be empty.
const char* ElementTypeOf(const ValueType& list) noexcept { return list.members.front().typeName; }

}  // namespace orvane
