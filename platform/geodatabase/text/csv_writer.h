#pragma once

#include "geodatabase/text/text_table.h"

namespace kelvo {

// With its line end.
String CsvHeader(const Fields& fields);

// Writes at the end of the table's file; one at a time for a file.
HRESULT OpenCsvWriter(TextTable& table, bool buffered, IInsertCursor** cursor);

}  // namespace kelvo
