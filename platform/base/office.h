#pragma once

// Spreadsheets in the XLSX format. Rows go to a temporary file as they come, so memory stays flat, and the rows of a
// sheet must come in ascending order.

#include <array>
#include <cstdint>
#include <deque>
#include <string_view>

#include "base/enum_values.h"
#include "base/files.h"
#include "com/date.h"

struct lxw_format;
struct lxw_workbook;
struct lxw_worksheet;

namespace kelvo {

enum class CellStyle { heading, text, whole, decimal, dateTime };

class Workbook {
 public:
  static constexpr uint32_t kMostRows = 1'048'576;
  static constexpr size_t kMostNameCharacters = 31, kMostTextCharacters = 32'767;

  // Rows and columns count from 0. What a cell cannot hold as a number or a date is written as its text.
  class Sheet {
   public:
    Sheet(const Workbook& book, lxw_worksheet* sheet) : m_book(book), m_sheet(sheet) {}

    // An empty text is a blank cell in that style; one that is too long is cut. Then false, as the next three.
    bool SetText(uint32_t row, uint16_t column, std::string_view text, CellStyle style);
    bool SetNumber(uint32_t row, uint16_t column, double number, CellStyle style);
    bool SetInteger(uint32_t row, uint16_t column, int64_t number, CellStyle style);
    bool SetDate(uint32_t row, uint16_t column, Date date, CellStyle style);

   private:
    friend class Workbook;

    const Workbook& m_book;
    lxw_worksheet* m_sheet;
  };

  Workbook() = default;
  Workbook(const Workbook&) = delete;
  Workbook& operator=(const Workbook&) = delete;
  ~Workbook();

  // Temporary files lie beside it.
  void Create(const path& file);
  // The name is made valid and unique. The sheet lives until Save.
  Sheet& AddSheet(std::string_view name);
  // The file is complete or absent. A book without a sheet is a failure.
  void Save();

 private:
  lxw_format* FormatOf(CellStyle style) const { return m_formats[static_cast<size_t>(style)]; }
  bool HasSheet(std::string_view name) const;

  path m_file, m_unfinished;
  lxw_workbook* m_book = nullptr;
  std::array<lxw_format*, ValueCount<CellStyle>()> m_formats{};
  std::deque<Sheet> m_sheets;
};

}  // namespace kelvo
