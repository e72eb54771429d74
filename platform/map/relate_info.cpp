/*
 * Ties the fields of a relationship, and the list of such relationships, to the XML element names
 * under which they are exchanged. The member tables are constant, and the two type descriptions at
 * the end hand them, each with its class id, to the generic value object.
 */
#include "map/relate_info.h"

#include "xml/members.h"

namespace kelvo {
namespace {

constexpr ValueMember kMembers[] = {
    MemberOf<&RelateInfo::name>("Name"),
    MemberOf<&RelateInfo::id>("RelationshipID"),
    MemberOf<&RelateInfo::relatedId>("RelatedTableID"),
    MemberOf<&RelateInfo::className>("RelationshipClassName"),
    MemberOf<&RelateInfo::role>("Role"),
    MemberOf<&RelateInfo::cardinality>("Cardinality"),
    MemberOf<&RelateInfo::composite>("IsComposite"),
    MemberOf<&RelateInfo::keyField>("KeyField"),
    MemberOf<&RelateInfo::tableId>("RelationshipTableID"),
    MemberOf<&RelateInfo::keyFieldInTable>("KeyFieldInRelationshipTable"),
};
constexpr ValueMember kElements[] = {ElementsOf<RelateInfos>("RelateInfo")};

}  // namespace

const ValueType ValueTraits<RelateInfo>::kType = {kClass, "RelateInfo", kMembers};
const ValueType ValueTraits<RelateInfos>::kType = {kClass, "ArrayOfRelateInfo", kElements};

}  // namespace kelvo
