/*
 * Turns rows into the fixed-width records of a ".dbf". ColumnsOf picks the columns once from the
 * fields; SpellRecord then spells each row by them, so that all records come out equally long: one
 * byte for the mark and the widths of the columns.
 */
#include "geodatabase/shapefile/records.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/text.h"
#include "base/text_limits.h"
#include "geodatabase/fit_names.h"
#include "geodatabase/shapefile.h"

namespace kelvo::shapefile {
namespace {

constexpr char kText = 'C', kNumber = 'N', kDay = 'D';
constexpr size_t kLongestName = 10, kMostColumns = 255;
// Holds the shortest text of every double.
constexpr int kWidestNumber = 24;

Column ColumnOf(const Field& field) {
  switch (field.type) {
    // The widths hold the longest values with their sign: -32768 takes 6 characters, -2147483648
    // takes 11, and the lowest 64-bit id takes 20.
    case FieldType::SmallInteger:
      return {.type = kNumber, .width = 6};
    case FieldType::Integer:
      return {.type = kNumber, .width = 11};
    case FieldType::Single:
    case FieldType::Double:
    case FieldType::BigInteger:
      return {.type = kNumber, .width = kWidestNumber, .decimals = 15};
    case FieldType::Date:
      return {.type = kDay, .width = 8};
    case FieldType::OID:
      return {.type = kText, .width = 20};
    default:
      return {.type = kText,
              .width = field.length > 0 ? std::min(field.length, ShapefileWriter::kWidestText)
                                        : ShapefileWriter::kWidestText};
  }
}

// Empty for null, and for what is no finite number.
std::string_view Spell(const Cell& cell, char (&room)[kWidestNumber]) {
  // The result may point into `room` or into the cell, so both must outlive it.
  Calendar day;
  if (cell.kind == Cell::Int) return {room, std::to_chars(room, std::end(room), cell.i).ptr};
  if (cell.kind == Cell::Real && std::isfinite(cell.r)) return {room, std::to_chars(room, std::end(room), cell.r).ptr};
  if (cell.kind != Cell::Date || !ToCalendar(ToDate(cell.i), &day)) return cell.View();
  // The leading 1 keeps the zeros of a year before 1000.
  const int32_t digits = 100'000'000 + day.year * 10'000 + day.month * 100 + day.day;
  // 5 March 987 gives 109870305, which without its first digit reads 09870305.
  return {room + 1, std::to_chars(room, std::end(room), digits).ptr};
}

// Another program may have put something else into a column without a type.
bool Fits(const Cell& cell, char type) {
  return type == kText || cell.IsNull() ||
         (type == kDay ? cell.kind == Cell::Date : cell.kind == Cell::Int || cell.kind == Cell::Real);
}

}  // namespace

std::vector<Column> ColumnsOf(const Fields& fields) {
  std::vector<Column> columns;
  Fields named;
  for (int i = 0; i < fields.Count(); ++i) {
    if (CellKindOf(fields[i].type) == Cell::Blob) continue;
    // `position` counts the blobs that are left out, while `columns` and `named` do not and run in
    // parallel. With a blob as field 1, field 2 becomes column 1.
    columns.emplace_back(ColumnOf(fields[i])).position = i;
    named.Add(fields[i]);
  }
  if (columns.size() > kMostColumns)
    Fail(E_INVALIDARG, Format("A shapefile holds at most %d columns, not %d.", kMostColumns, columns.size()));
  FitFieldNames(kLongestName, &named);
  for (int i = 0; i < named.Count(); ++i) columns[i].name = named[i].name;
  return columns;
}

bool SpellRecord(const std::vector<Column>& columns, const Cell* row, String* record) {
  bool isWhole = true;
  record->assign(1, ' ');
  for (const Column& column : columns) {
    char room[kWidestNumber];
    const Cell& cell = row[column.position];
    // A value that does not fit the type becomes blanks, and the row counts as not whole.
    const bool fits = Fits(cell, column.type);
    const std::string_view whole = fits ? Spell(cell, room) : "";
    isWhole &= fits;
    const std::string_view text = FirstBytes(whole, column.width);
    if (text.size() < whole.size()) {
      // A number without its last digits would be another number, so it is refused where a text is
      // cut.
      if (column.type != kText) Fail(E_FAIL, Format("%s does not fit the column '%s'.", whole, column.name));
      isWhole = false;
    }
    // Texts are filled up behind, the others in front: 42 in a column of 11 gets nine blanks
    // before it.
    const size_t blanks = column.width - text.size();
    column.type == kText ? record->append(text).append(blanks, ' ') : record->append(blanks, ' ').append(text);
  }
  return isWhole;
}

}  // namespace kelvo::shapefile
