/*
 * Works out what GDAL must be told of a CSV file's columns by reading every record once. Each
 * value goes to its Column, which gathers evidence on dates, numbers, shapes and the use of dots
 * and commas. The types are settled only after the last record, because whether a dot parts
 * decimals or thousands can depend on the other columns. A column with shapes then takes
 * precedence over a pair of coordinate columns, and either replaces the type found from the
 * values.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "base/text.h"
#include "base/time.h"
#include "geodatabase/csv.h"
#include "geodatabase/csv/csv_records.h"
#include "geodatabase/csv/number_survey.h"
#include "geodatabase/csv/shape_survey.h"

namespace kelvo {
namespace {

// 367.902, where the dot may part the thousands.
bool MayBeThousands(std::string_view number) {
  // The text must not be empty, which Column::Add() ensures. After the sign, one to three
  // characters must precede the dot and exactly three follow it: "367.902" has its dot at 3 and a
  // size of 7. "12.5" is too short, and "0.125" starts with a zero, as no grouped number does.
  number.remove_prefix(number[0] == '-' || number[0] == '+');
  const size_t dot = number.find('.');
  return dot >= 1 && dot <= 3 && number[0] != '0' && number.size() == dot + 4;
}

struct Column {
  // In small letters.
  String name;
  NumberSurvey numbers;
  ShapeSurvey shapes;
  bool hasOnlyDates = true, hasTimes = false;
  // What its numbers were written with.
  bool hasCommas = false, hasDecimalDots = false, hasThousands = false;

  void Add(std::string_view text, bool hasDecimalCommas) {
    // R writes NA for a missing value, and GDAL takes it for one where no text is due.
    if ((text = Trim(text)).empty() || text == "NA") return;
    shapes.Add(text);
    // Each value is tried as a plain date first, so a column that mixes dates with moments ends as
    // DateTime. One value that is neither settles it, and the later ones are not parsed.
    if (Date date{}; hasOnlyDates && !ParseIso(text, IsoParts::dateOnly, &date)) {
      hasTimes = true;
      hasOnlyDates = ParseIso(text, IsoParts::dateTime, &date);
    }
    // The survey gets decimals with a dot, so "1,5" arrives as "1.5"; the checks below still look
    // at the original spelling.
    numbers.Add(hasDecimalCommas ? Replace(text, ",", ".") : String(text));
    if (text.find(',') != text.npos) {
      hasCommas = true;
    } else if (text.find('.') != text.npos) {
      (MayBeThousands(text) ? hasThousands : hasDecimalDots) = true;
    }
  }

  bool HasNumbers() const { return numbers.Type() != FieldType::String; }
  bool LiesWithin(double limit) const { return numbers.least >= -limit && numbers.most <= limit; }

  const char* Type() const {
    constexpr double kMost = std::numeric_limits<int32_t>::max();
    // Must come first: hasOnlyDates starts as true, so a column without values would otherwise
    // pass for dates.
    if (!numbers.hasValues) return "String";
    if (hasOnlyDates) return hasTimes ? "DateTime" : "Date";
    if (!HasNumbers()) return "String";
    if (numbers.hasFractions) return "Real";
    // The limit is the same on both sides, so -2147483648 already makes the column Integer64.
    return LiesWithin(kMost) ? "Integer" : "Integer64";
  }
};

// What columns with places are called, in the order in which they are looked for.
constexpr struct {
  std::string_view x, y;
} kPlaceNames[] = {{"longitude", "latitude"}, {"lon", "lat"}, {"lng", "lat"}, {"long", "lat"}, {"x", "y"}};

// "lat" for "lon", "stop_lat" for "stop_lon".
std::optional<String> PartnerOf(std::string_view name, std::string_view x, std::string_view y) {
  // For a match at the very start, `at - 1` wraps to the largest size_t and fails the bounds
  // check, so the start of the name counts as a word boundary.
  const auto isLetter = [&](size_t at) {
    return at < name.size() && std::isalnum(static_cast<unsigned char>(name[at]));
  };
  for (size_t at = name.find(x); at != name.npos; at = name.find(x, at + 1)) {
    // Only whole words count: "lon" is passed over in "longitude", and "index_x" skips its first x
    // and gives "index_y".
    if (isLetter(at - 1) || isLetter(at + x.size())) continue;
    return Format("%s%s%s", name.substr(0, at), y, name.substr(at + x.size()));
  }
  return {};
}

// Whether dots part decimals in a file that may have commas for it.
bool HasDecimalDots(const std::vector<Column>& columns) {
  const auto anyNumbers = [&](bool Column::* have) {
    return std::ranges::any_of(columns, [&](const Column& column) { return column.HasNumbers() && column.*have; });
  };
  // One number such as 12.5 shows that dots part decimals, unless another numeric column uses
  // commas. Text columns have no say, since their punctuation proves nothing.
  return anyNumbers(&Column::hasDecimalDots) && !anyNumbers(&Column::hasCommas);
}

struct Places {
  size_t x = 0, y = 0;
};

std::optional<Places> FindPlaces(const std::vector<Column>& columns) {
  // The outer loop runs over the names, so a longitude and latitude pair wins over x and y
  // wherever the columns stand. Both columns must hold numbers.
  for (const auto& [x, y] : kPlaceNames) {
    for (size_t i = 0; i < columns.size(); ++i) {
      const std::optional<String> partner = PartnerOf(columns[i].name, x, y);
      if (!partner || !columns[i].HasNumbers()) continue;
      const auto found = std::ranges::find(columns, *partner, &Column::name);
      if (found != columns.end() && found->HasNumbers()) return Places{i, size_t(found - columns.begin())};
    }
  }
  return {};
}

String FreeName(const std::vector<Column>& columns, String name) {
  while (std::ranges::count(columns, name, &Column::name) > 0) name += '_';
  return name;
}

}  // namespace

CsvColumns DescribeCsvColumns(const path& file) {
  CsvRecords records(file, ",;\t");
  if (!records.Next()) Fail(E_FAIL, Format("'%s' has no header line.", file.filename().native()));
  std::vector<Column> columns;
  for (const CsvRecords::Value& name : records.Values()) columns.push_back({ToLower(Trim(name.text))});
  const bool hasDecimalCommas = records.Separator() == ';';
  while (records.Next()) {
    // Indexed by the header's columns, so each record must have at least as many values as the
    // header.
    for (size_t i = 0; i < columns.size(); ++i) columns[i].Add(records.Values()[i].text, hasDecimalCommas);
  }

  CsvColumns described;
  // Doubt arises only with semicolons, where commas are expected for decimals.
  const bool hasClearDots = !hasDecimalCommas || HasDecimalDots(columns);
  for (const Column& column : columns) {
    // Spreadsheets save what the sheet shows, and in Germany or Brazil 367.902 inhabitants are many.
    const bool hasThousands = column.hasThousands && !column.hasDecimalDots;
    // With semicolons, a column of values like 367.902 stays text unless another column proves
    // that dots are decimal, because reading it as Real would make it a thousand times too small.
    described.types.push_back(hasThousands && !hasClearDots ? "String" : column.Type());
  }
  const auto shapes = std::ranges::find_if(columns, [](const Column& column) { return column.shapes.HasShapes(); });
  if (shapes != columns.end()) {
    described.types[shapes - columns.begin()] = "WKT";
    described.hasShapes = true;
    // GDAL would keep its name, and newer data may bring that column as text.
    shapes->name.clear();
    described.shapeType = shapes->shapes.type;
    described.areDegrees = shapes->shapes.x <= 180 && shapes->shapes.y <= 90;
  } else if (const std::optional<Places> places = FindPlaces(columns)) {
    described.types[places->x] = "CoordX";
    described.types[places->y] = "CoordY";
    described.areDegrees = columns[places->x].LiesWithin(180) && columns[places->y].LiesWithin(90);
  }
  // Taken after the name of a shape column was cleared, so that a column called "geom" does not
  // block its own name. If another column has it, the result is "geom_".
  described.shapeColumn = FreeName(columns, "geom");
  return described;
}

}  // namespace kelvo
