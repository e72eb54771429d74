#pragma once

// Cells as people read them.

#include "sql/fields.h"

namespace kelvo {

// Numbers with as few digits as their field's type needs, dates as DateText has them. Nothing for null and for blobs.
void AppendCellText(const Cell& cell, FieldType type, String* text);

}  // namespace kelvo
