/*
 * Makes sites from nothing but their numbers, and writes their dates as text. MakeSite seeds a
 * generator of its own for each number, so a site comes out the same whichever range asks for it.
 * The number also fixes the cell, while the generator fills in the place within it and the other
 * fields.
 */
#include "bare/site.h"

#include <chrono>
#include <random>

namespace bare {
namespace {

// Has no factor in common with the number of cells, so its multiples reach each of them once.
constexpr int64_t kStride = 618'031;

constexpr const char* kCategories[] = {"civic", "food", "shop", "sight", "school"};
// One note has quotes that JSON must escape, others have letters that take two bytes in UTF-8.
constexpr const char* kNotes[] = {"Open on weekdays, entrance from the yard", "Rebuilt after the flood",
                                  "Known as the \"old mill\"", "Straße gesperrt, Zugang über den Hof"};

Site MakeSite(int number) {
  std::minstd_rand random(number * 1021 + 1);
  const auto below = [&](int64_t limit) { return static_cast<int64_t>(random() % limit); };
  // In centimetres, clear of the cell's edges.
  const auto inCell = [&](double origin, int64_t cell) {
    // The offset is 10 to 89.99 m in a cell of 100 m, so a polygon with a radius of 9 m stays
    // inside its cell as well.
    return ((origin + cell * kCellSize) * 100 + 1000 + below(8000)) / 100;
  };
  // Number 1 gets cell 618,031, in column 31 of row 618; number 2 gets 236,062, in column 62 of
  // row 236.
  const int64_t cell = number * kStride % kSites;
  // Initializers in braces run from first to last, so another order of the draws would change the
  // sites.
  return {.x = inCell(kWest, cell % kCellsOfSide),
          .y = inCell(kSouth, cell / kCellsOfSide),
          .name = "Site " + std::to_string(number),
          .category = kCategories[below(std::size(kCategories))],
          .note = kNotes[below(std::size(kNotes))],
          .rating = 1 + below(5),
          .visitors = below(200'000),
          .height = below(600) / 10.0,
          .price = below(100'000) / 100.0,
          .opened = below(1'700'000'000) * 1000};
}

void PutDigits(char* at, int digits, int64_t number) {
  // Fills from the last digit backwards and pads with zeros: 7 in two digits becomes "07".
  for (; digits > 0; number /= 10) at[--digits] = static_cast<char>('0' + number % 10);
}

}  // namespace

std::vector<Site> MakeSites(int first, int count) {
  std::vector<Site> sites;
  sites.reserve(count);
  for (int number = first; number < first + count; ++number) sites.push_back(MakeSite(number));
  return sites;
}

std::string DateText(int64_t milliseconds) {
  // Takes times from 1970 on, since division rounds towards zero. 981,173,106,000 gives day
  // 11,356, which is 2001-02-03, and 272,548 hours, of which % 24 leaves 4.
  const std::chrono::year_month_day day(std::chrono::sys_days(std::chrono::days(milliseconds / 86'400'000)));
  std::string text = "0000-00-00T00:00:00.000Z";
  PutDigits(&text[0], 4, static_cast<int>(day.year()));
  PutDigits(&text[5], 2, static_cast<unsigned>(day.month()));
  PutDigits(&text[8], 2, static_cast<unsigned>(day.day()));
  PutDigits(&text[11], 2, milliseconds / 3'600'000 % 24);
  PutDigits(&text[14], 2, milliseconds / 60'000 % 60);
  PutDigits(&text[17], 2, milliseconds / 1000 % 60);
  PutDigits(&text[20], 3, milliseconds % 1000);
  return text;
}

}  // namespace bare
