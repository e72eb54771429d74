/*
 * Derives the columns of a CSV file by reading it once from start to end: the names come from the
 * header, and a Survey for each column gathers what its values look like. The types are set after
 * the last row, since a single late value can turn a number column into text.
 */
#include "geodatabase/text/csv_columns.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/text/csv_reader.h"

namespace kelvo {
namespace {

// What the values of a column have been so far.
struct Survey {
  bool hasValues = false, hasFractions = false, hasLongIntegers = false, hasText = false;

  void Add(std::string_view text) {
    // Text is final, so later values need no look. Blank values say nothing about the type.
    if (hasText || (text = Trim(text)).empty()) return;
    hasValues = true;
    // Postal codes and serial numbers would not survive as numbers.
    const std::string_view digits = text.substr(text[0] == '-');
    // "007" and "-012" are text, while "0" and "0.5" stay numbers.
    const bool hasLeadingZero = digits.size() > 1 && digits[0] == '0' && digits[1] >= '0' && digits[1] <= '9';
    if (hasLeadingZero) {
      hasText = true;
    } else if (const std::optional<int64_t> integer = ParseInteger(text)) {
      // From 2^53 on a double no longer holds every integer, which matters if the column also has
      // fractions.
      hasLongIntegers |= std::abs(static_cast<double>(*integer)) >= 0x1p53;
    } else {
      hasFractions = true;
      // Digits too long for 64 bits fail as an integer and have no point or exponent, so they
      // become text.
      hasText = !std::isfinite(ParseNumber(text).value_or(NAN)) || digits.find_first_of(".eE") == digits.npos;
    }
  }

  FieldType Type() const {
    // Neither number type could hold long integers and fractions together exactly. A column
    // without values is text.
    if (!hasValues || hasText || (hasFractions && hasLongIntegers)) return FieldType::String;
    return hasFractions ? FieldType::Double : FieldType::BigInteger;
  }
};

}  // namespace

HRESULT SurveyColumns(const path& file, Fields* fields, int64_t* rowCount) {
  CsvReader reader;
  RETURN_IF_FAILED(reader.Open(file));
  HRESULT read = reader.Next();
  RETURN_IF_FAILED(read);
  if (read == S_FALSE) return Refuse(E_FAIL, Format("'%s' has no header line.", file.filename().native()));
  for (const CsvReader::Value& name : reader.Values()) {
    const std::string_view trimmed = Trim(name.text);
    // Counts from 1: a blank third name becomes "Field3".
    fields->Add({.name = trimmed.empty() ? Format("Field%d", fields->Count() + 1) : String(trimmed)});
  }

  std::vector<Survey> columns(fields->Count());
  // The header is already read and not counted. Next ends the loop with S_FALSE or a failure, told
  // apart below.
  for (*rowCount = 0; (read = reader.Next()) == S_OK; ++*rowCount) {
    for (size_t i = 0; i < columns.size(); ++i) columns[i].Add(reader.Values()[i].text);
  }
  RETURN_IF_FAILED(read);
  for (int i = 0; i < fields->Count(); ++i) (*fields)[i].type = columns[i].Type();
  return S_OK;
}

}  // namespace kelvo
