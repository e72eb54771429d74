#pragma once

#include <string_view>

#include "com/hresult.h"

// The names of tables and columns, with and without their qualifiers.
namespace kelvo {

struct TableName {
  String database, owner, table;
};

struct ColumnName {
  TableName table;
  String column;
};

// An unqualified name is all table, or all column.
TableName SplitTableName(std::string_view name);
ColumnName SplitColumnName(std::string_view name);

// The table part in upper case, for comparing.
String NormalName(std::string_view name);

// Of the table for a class's attachments when it is made. In copies and deltas it is always named after the class.
String AttachmentTableName(std::string_view table);

}  // namespace kelvo
