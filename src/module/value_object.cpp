/*
 * Writes a struct's members to XML under the identity passed in, with the member list of its type.
 */
#include "module/value_object.h"

#include "xml/members.h"

namespace orvane {

HRESULT WriteMembersAs(const ClassIdentity& identity, const ValueType& type, const void* value,
                       IXMLSerializeData* data) noexcept {
  return WriteMembers({identity.id, identity.xmlType, type.members, type.saveVersions}, value, data);
}

}  // namespace orvane
