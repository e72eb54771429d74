#pragma once

#include <string_view>

#include "geodatabase/attachments.h"
#include "sql/fields.h"

// The columns of an attachment table.
namespace kelvo::schema {

struct AttachmentColumn {
  AttachmentRole role;
  std::string_view name;
  FieldType type;
};

// The bytes come last: SQLite reads a row only as far as it must.
inline constexpr AttachmentColumn kAttachmentColumns[] = {
    {AttachmentRole::AttachmentId, "attachment_id", FieldType::OID},
    {AttachmentRole::GlobalId, "global_id", FieldType::GlobalID},
    {AttachmentRole::ParentKey, "parent_global_id", FieldType::GUID},
    {AttachmentRole::ParentObjectId, "parent_object_id", FieldType::BigInteger},
    {AttachmentRole::Name, "name", FieldType::String},
    {AttachmentRole::ContentType, "content_type", FieldType::String},
    {AttachmentRole::Size, "size", FieldType::Integer},
    {AttachmentRole::Keywords, "keywords", FieldType::String},
    {AttachmentRole::ExifInfo, "exif_info", FieldType::String},
    {AttachmentRole::Data, "data", FieldType::Blob},
};

}  // namespace kelvo::schema
