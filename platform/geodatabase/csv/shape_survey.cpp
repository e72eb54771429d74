/*
 * Finds whether the texts of a column are WKT shapes, which one type holds them all, and how large
 * their coordinates get. Add takes one text at a time and hands its positions to AddPosition; a
 * text that does not fit sets hasOthers, after which later texts are ignored.
 */
#include "geodatabase/csv/shape_survey.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"

namespace kelvo {
namespace {

// Lines and areas may have one part or several.
constexpr std::pair<std::string_view, std::string_view> kTypes[] = {
    {"POINT", "POINT"},
    {"MULTIPOINT", "MULTIPOINT"},
    {"LINESTRING", "MULTILINESTRING"},
    {"MULTILINESTRING", "MULTILINESTRING"},
    {"POLYGON", "MULTIPOLYGON"},
    {"MULTIPOLYGON", "MULTIPOLYGON"},
};

}  // namespace

void ShapeSurvey::Add(std::string_view text) {
  if (hasOthers || (text = Trim(text)).empty()) return;
  const std::string_view word = text.substr(0, text.find_first_of(" ("));
  const auto found = std::ranges::find_if(kTypes, [&](const auto& row) { return EqualNoCase(row.first, word); });
  const size_t open = std::min(text.find('('), text.size());
  hasOthers = found == std::end(kTypes) || (open == text.size() && !EndsWithNoCase(text, " EMPTY"));
  if (hasOthers) return;
  if (!hasValues) type = found->second;
  // A cleared type stays empty, as no row of kTypes has an empty name.
  if (type != found->second) type = "";
  hasValues = true;
  if (open == text.size()) return;
  // LINESTRING (1 2, -4 3) has two positions, which bring x to at least 4 and y to at least 3.
  for (const String& position : Split(text.substr(open), ",")) hasOthers |= !AddPosition(position);
}

bool ShapeSurvey::AddPosition(std::string_view text) {
  const std::vector<String> numbers = Split(text, " ()");
  if (numbers.size() < 2 || numbers.size() > 4) return false;
  const std::optional<double> east = ParseNumber(numbers[0]), north = ParseNumber(numbers[1]);
  if (!east || !north) return false;
  x = std::max(x, std::abs(*east));
  y = std::max(y, std::abs(*north));
  if (numbers.size() > 2) type = "";
  return true;
}

}  // namespace kelvo
