#pragma once

// Cells as people read them.

#include "sql/fields.h"

namespace kelvo {

// Numbers with as few digits as tell them apart, dates as DateText has them. Nothing for null and for blobs.
void AppendCellText(const Cell& cell, String* text);

}  // namespace kelvo
