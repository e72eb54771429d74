/*
 * Ties the attachment, editor tracking and ownership values to their XML names and registers them
 * as classes. Each constexpr member table pairs C++ members with element names, a ValueType joins
 * such a table to a class id and an XML type name, and RowOf turns the ValueType into a row of
 * kClasses for kRegistration. The tables and types are fixed before any code runs, so the rows can
 * refer to them.
 */
#include "com/class_table.h"
#include "geodatabase/attachments.h"
#include "geodatabase/tracking.h"
#include "xml/members.h"

namespace kelvo {
namespace {

using AttachmentList = std::vector<ComPtr<IAttachment>>;

// The order counts: AttachmentInfo uses the first nine entries, AttachmentID to ExifInfo. A member
// put in before TransportType changes what an info holds unless kInfoMemberCount changes with it.
constexpr ValueMember kAttachmentMembers[] = {
    MemberOf<&Attachment::id>("AttachmentID"),
    MemberOf<&Attachment::parentId>("ParentID"),
    MemberOf<&Attachment::name>("Name"),
    MemberOf<&Attachment::contentType>("ContentType"),
    MemberOf<&Attachment::size>("Size"),
    MemberOf<&Attachment::globalId>("GlobalID").UnlessEmpty(),
    MemberOf<&Attachment::parentGlobalId>("ParentGlobalID").UnlessEmpty(),
    MemberOf<&Attachment::keywords>("Keywords").UnlessEmpty(),
    MemberOf<&Attachment::exifInfo>("ExifInfo").UnlessEmpty(),
    MemberOf<&Attachment::transport>("TransportType"),
    MemberOf<&Attachment::data, AsIs, AsBase64>("Data").UnlessEmpty(),
    MemberOf<&Attachment::url>("URL").UnlessEmpty(),
};
// An info is all that comes before the transport.
constexpr size_t kInfoMemberCount = 9;

// Both arrays have the same C++ type and differ only in the name that their elements bear.
constexpr ValueMember kDataElements[] = {ElementsOf<AttachmentList>("AttachmentData")};
constexpr ValueMember kInfoElements[] = {ElementsOf<AttachmentList>("AttachmentInfo")};

constexpr ValueMember kTrackingMembers[] = {
    MemberOf<&Tracking::enabled>("EnableEditorTracking"),
    MemberOf<&Tracking::created>("CreationDateField"),
    MemberOf<&Tracking::creator>("CreatorField"),
    MemberOf<&Tracking::edited>("EditDateField"),
    MemberOf<&Tracking::editor>("EditorField"),
    MemberOf<&Tracking::timeZone>("TimeZone").UnlessEmpty(),
    MemberOf<&Tracking::reference>("TimeReference").Of("TimeReference"),
    MemberOf<&Tracking::utc>("IsTimeInUTC"),
};

constexpr ValueMember kOwnershipMembers[] = {
    MemberOf<&OwnershipAccess::enabled>("EnableOwnershipBasedAccessControl"),
    MemberOf<&OwnershipAccess::othersMayDelete>("AllowOthersToDelete"),
    MemberOf<&OwnershipAccess::othersMayUpdate>("AllowOthersToUpdate"),
    MemberOf<&OwnershipAccess::othersMayQuery>("AllowOthersToQuery"),
};

}  // namespace

constinit const ValueType ValueTraits<Attachment>::kType = {kAttachmentClass, "Attachment", kAttachmentMembers};
constinit const ValueType kAttachmentDataType = {kAttachmentDataClass, "AttachmentData", kAttachmentMembers};
// A view of the shared table cut after nine entries, so the transport, the data and the URL stay
// out of an info.
constinit const ValueType kAttachmentInfoType = {
    kAttachmentInfoClass, "AttachmentInfo", {kAttachmentMembers, kInfoMemberCount}};
// ValueTraits can name one type for each C++ class. For lists that is the array of data; the array
// of infos must be named explicitly where it is wanted.
constinit const ValueType ValueTraits<AttachmentList>::kType = {kAttachmentDataArrayClass, "ArrayOfAttachmentData",
                                                                kDataElements};
constinit const ValueType kAttachmentInfoArrayType = {kAttachmentInfoArrayClass, "ArrayOfAttachmentInfo",
                                                      kInfoElements};
constinit const ValueType ValueTraits<Tracking>::kType = {kTrackingClass, "EditorTrackingInfo", kTrackingMembers};
constinit const ValueType ValueTraits<OwnershipAccess>::kType = {kOwnershipAccessClass, "OwnershipBasedAccessControl",
                                                                 kOwnershipMembers};

namespace {

// One C++ class can fill several rows: RowOf<Attachment>() takes the type from ValueTraits, while
// RowOf<Attachment, kAttachmentInfoType>() creates the same class under another id and XML name.
template <class T, const ValueType& type = ValueTraits<T>::kType>
ClassInfo RowOf() {
  return {type.classId, type.xmlType, nullptr, type.xmlType, true, CreateValueObject<T, type>};
}

const ClassInfo kClasses[] = {
    RowOf<Attachment>(),
    RowOf<Attachment, kAttachmentDataType>(),
    RowOf<Attachment, kAttachmentInfoType>(),
    RowOf<AttachmentList>(),
    RowOf<AttachmentList, kAttachmentInfoArrayType>(),
    RowOf<Tracking>(),
    RowOf<OwnershipAccess>(),
};
// Must stay below kClasses, as objects of one source file are initialized from top to bottom.
const ClassRegistration kRegistration(kClasses);

}  // namespace
}  // namespace kelvo
