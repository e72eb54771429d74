/*
 * Maps an attachment role to the index of the field with that role's column name.
 */
#include "geodatabase/schema/attachment_columns.h"

namespace kelvo {

int RoleOf(const Fields& fields, AttachmentRole role) {
  for (const schema::AttachmentColumn& column : schema::kAttachmentColumns) {
    if (column.role == role) return fields.Find(column.name);
  }
  return -1;
}

}  // namespace kelvo
