#pragma once

#include <string_view>

#include "com/unknown.h"

// A folder of text files as a workspace, opened and created like any other (workspace.h).
//
// Each "name.csv" is a table, named with or without its extension: UTF-8, commas, a header line. Opening a table reads
// it once, to refuse a malformed file and to find out whether a column is BigInteger, Double or text. Tables are read
// from the first row to the last and grow at their end; filters, changes of rows and units of work do not exist. Dates
// are written as "DateTimeFormat" in the table's section of "schema.ini" says.
namespace kelvo {

struct Cell;

inline constexpr Guid kTextFolderFactory = "72CE59EC-0BE8-11D4-AE03-00C04FA33A15"_guid;

// Answered by the cursors of such tables.
struct ITextRecord : IUnknown {
  static constexpr Guid kIids[] = {"6B1F0C52-93D7-4E28-A4B6-58E0D7C3F912"_guid};

  // A value of the present row as the file spells it: "1.10", where its cell holds 1.1. Good until the next step.
  virtual std::string_view Spelling(int field) noexcept = 0;
};

// Answered by their insert cursors.
struct ITextInsert : IUnknown {
  static constexpr Guid kIids[] = {"D94A7E13-2C65-4B8F-9E07-A1F35C6B82D4"_guid};

  // As Insert, without a row object between: one cell for each field.
  virtual HRESULT InsertCells(const Cell* row) noexcept = 0;
};

}  // namespace kelvo
