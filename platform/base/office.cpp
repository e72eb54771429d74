/*
 * Builds XLSX files with libxlsxwriter in its constant-memory mode. Create prepares a book under a
 * ".part" name, AddSheet hands out the sheets to fill, and Save closes the book, reads the result
 * back and then moves it to its final name. Numbers and dates outside their limits are passed on
 * to SetText. Save gives up the sheets and the library's book, so references to sheets end there.
 */
#include "base/office.h"

#include <xlsxwriter.h>

#include <algorithm>
#include <cctype>
#include <cmath>

#include "base/archive.h"
#include "base/text.h"
#include "base/text_limits.h"

namespace kelvo {
namespace {

// The built-in number formats of the file format, in the order of CellStyle.
constexpr uint8_t kNumberFormats[] = {0, 0, 1, 2, 22};
static_assert(std::size(kNumberFormats) == ValueCount<CellStyle>());

// Up to 2^53 a double holds every whole number; 9007199254740993, the next one, would come out as
// 9007199254740992.
constexpr int64_t kLargestExactInteger = int64_t{1} << 53;
constexpr double kLargestNumber = 9.99999999999999e307;
// 1900-03-01 and 10000-01-01. Spreadsheets take 1900 for a leap year, so earlier days would come out wrong.
constexpr Date kFirstDate = 61, kEndOfDates = 2'958'466;

void Check(lxw_error error) {
  if (error != LXW_NO_ERROR) Fail(E_FAIL, Format("Workbook: %s", lxw_strerror(error)));
}

// The suffix's length is taken off before the cut, so the whole name stays within the limit: 40
// letters with "_1" keep 29 of them. "a/b" becomes "a_b".
String ValidSheetName(std::string_view wanted, std::string_view suffix) {
  constexpr std::string_view kForbidden = "[]:*?/\\\t\r\n";
  String name = CarriableText(FirstChars(wanted.empty() ? "_" : wanted, Workbook::kMostNameCharacters - suffix.size()));
  name += suffix;
  std::ranges::replace_if(name, [&](char letter) { return kForbidden.find(letter) != kForbidden.npos; }, '_');
  // Spreadsheet programs refuse a sheet name that begins or ends with an apostrophe.
  for (char* end : {&name.front(), &name.back()}) {
    if (*end == '\'') *end = '_';
  }
  return name;
}

// Readers take "_x000D_" for a line end, and a text that has these letters itself must say so.
String EscapeCodes(String text) {
  // The code for "_", less its closing underscore, which the text itself supplies: "_x000D_"
  // becomes "_x005F_x000D_", and readers turn that back into "_x000D_".
  constexpr std::string_view kEscape = "_x005F";
  const auto isCode = [&](size_t at) {
    return text.size() > at + 6 && text[at + 6] == '_' &&
           std::all_of(&text[at + 2], &text[at + 6], [](unsigned char digit) { return std::isxdigit(digit); });
  };
  // After an insertion `at` moves on to the original "_x", so that is not escaped twice. Steps of
  // two leave the closing underscore to be tried as well: in "_x000D_x000D_" it also opens the
  // second code.
  for (size_t at = 0; (at = text.find("_x", at)) != text.npos; at += 2) {
    if (isCode(at)) text.insert(at, kEscape), at += kEscape.size();
  }
  return text;
}

[[noreturn]] void FailUnwritten() { Fail(E_FAIL, "Workbook: the rows could not be written. The disk may be full."); }

// The library puts a sheet together in a further file, and does not look at what came of writing that. A full disk
// takes its end, or whole blocks of it.
void CheckSheet(const path& book, size_t number, long sizeOfRows) {
  constexpr std::string_view kEnd = "</worksheet>";
  long size = 0;
  String end;
  ReadArchived(book, Format("xl/worksheets/sheet%d.xml", number), [&](std::string_view piece) {
    size += std::ssize(piece);
    // A piece may end within the closing tag, so the last 12 characters are carried over: "</work"
    // and then "sheet>" still match.
    end += piece.substr(piece.size() - std::min(piece.size(), kEnd.size()));
    end.erase(0, end.size() - std::min(end.size(), kEnd.size()));
  });
  // The finished sheet holds the rows and the XML around them, so fewer bytes than the rows had
  // mean a loss.
  if (size < sizeOfRows || end != kEnd) FailUnwritten();
}

}  // namespace

bool Workbook::Sheet::SetText(uint32_t row, uint16_t column, std::string_view text, CellStyle style) {
  lxw_format* const format = m_book.FormatOf(style);
  if (text.empty()) {
    Check(worksheet_write_blank(m_sheet, row, column, format));
    return true;
  }
  const std::string_view kept = FirstChars(text, kMostTextCharacters);
  Check(worksheet_write_string(m_sheet, row, column, EscapeCodes(CarriableText(kept)).c_str(), format));
  return kept.size() == text.size();
}

// The comparison is negated so that NaN, for which it is false, becomes text too.
bool Workbook::Sheet::SetNumber(uint32_t row, uint16_t column, double number, CellStyle style) {
  // One infinite number would make the whole file unreadable.
  if (!(std::abs(number) <= kLargestNumber)) return SetText(row, column, NumberText(number), style);
  Check(worksheet_write_number(m_sheet, row, column, number, m_book.FormatOf(style)));
  return true;
}

bool Workbook::Sheet::SetInteger(uint32_t row, uint16_t column, int64_t number, CellStyle style) {
  const bool isExact = number >= -kLargestExactInteger && number <= kLargestExactInteger;
  return isExact ? SetNumber(row, column, static_cast<double>(number), style)
                 : SetText(row, column, std::to_string(number), style);
}

// The end is exclusive: 2958465, or 9999-12-31, is still a number, and 2958466 becomes text.
bool Workbook::Sheet::SetDate(uint32_t row, uint16_t column, Date date, CellStyle style) {
  return date >= kFirstDate && date < kEndOfDates ? SetNumber(row, column, date, style)
                                                  : SetText(row, column, DateText(date), style);
}

// Save leaves m_book null once it gets to closing, so only a book that never came that far is
// freed here.
Workbook::~Workbook() {
  if (!m_book) return;
  // The library closes these only when it saves.
  for (const Sheet& sheet : m_sheets) std::fclose(std::exchange(sheet.m_sheet->optimize_tmpfile, nullptr));
  lxw_workbook_free(m_book);
}

void Workbook::Create(const path& file) {
  m_file = absolute(file);
  m_unfinished = m_file.native() + ".part";
  String folder = m_file.parent_path();
  CreateFolder(folder);
  lxw_workbook_options options{};
  options.constant_memory = LXW_TRUE;
  options.tmpdir = folder.data();
  m_book = workbook_new_opt(m_unfinished.c_str(), &options);
  if (!m_book) Fail(E_OUTOFMEMORY);

  for (size_t style = 0; style < m_formats.size(); ++style) {
    lxw_format* const format = m_formats[style] = workbook_add_format(m_book);
    if (!format) Fail(E_OUTOFMEMORY);
    format_set_font_name(format, "Courier New");
    format_set_font_size(format, 10);
    format_set_num_format_index(format, kNumberFormats[style]);
  }
  format_set_bold(FormatOf(CellStyle::heading));
}

bool Workbook::HasSheet(std::string_view name) const {
  return std::ranges::any_of(m_sheets, [&](const Sheet& sheet) { return EqualNoCase(sheet.m_sheet->name, name); });
}

Workbook::Sheet& Workbook::AddSheet(std::string_view name) {
  if (!m_book) Fail(E_UNEXPECTED);
  String valid = ValidSheetName(name, "");
  // Each try starts from the given name, so suffixes do not pile up: "Data" three times gives
  // "Data", "Data_1" and "Data_2".
  for (int number = 1; HasSheet(valid); ++number) valid = ValidSheetName(name, Format("_%d", number));
  lxw_worksheet* const added = workbook_add_worksheet(m_book, valid.c_str());
  if (!added) Fail(E_FAIL, Format("Workbook: the sheet '%s' cannot be added.", valid));
  // A deque does not move its elements when it grows at the end, so references to earlier sheets
  // stay valid.
  return m_sheets.emplace_back(*this, added);
}

void Workbook::Save() {
  if (m_sheets.empty()) Fail(E_FAIL, "A workbook needs a sheet.");
  std::vector<long> sizesOfRows;
  for (const Sheet& sheet : m_sheets) {
    // The library keeps the last row back, and does not look at what came of writing them.
    lxw_worksheet_write_single_row(sheet.m_sheet);
    FILE* const rows = sheet.m_sheet->optimize_tmpfile;
    // Flushing comes first, since a full disk may show only when the buffered rows are written
    // out.
    if (std::fflush(rows) != 0 || std::ferror(rows)) FailUnwritten();
    sizesOfRows.push_back(std::ftell(rows));
  }
  m_sheets.clear();
  try {
    // The library frees the book even when closing fails, so m_book is emptied first and the
    // destructor cannot free it again.
    Check(workbook_close(std::exchange(m_book, nullptr)));
    for (size_t i = 0; i < sizesOfRows.size(); ++i) CheckSheet(m_unfinished, i + 1, sizesOfRows[i]);
    MoveReplacing(m_unfinished, m_file);
  } catch (...) {
    std::error_code ignored;
    // With an error code this does not throw, and the first failure reaches the caller.
    std::filesystem::remove(m_unfinished, ignored);
    throw;
  }
}

}  // namespace kelvo
