/*
 * Checks the shifting of date cells between time zones and the where clauses that select rows by
 * time. The first test transforms an array of cells in place; the second builds a clause for each
 * case and runs it on a real table, so the SQL itself is tested and not its wording.
 */
#include "geodatabase/time_transformer.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

ComPtr<ITimeReference> Zone(const char* name) {
  ComPtr<ITimeReference> zone;
  Must(CreateTimeReference(name, zone.Out()));
  return zone;
}

Moment At(const char* text) { return ParseDateParts(text).value().local; }

TEST(TimeTransformer, MovesEachOfItsDateColumnsOnce) {
  // The -1 is skipped, and column 1 is listed twice but may move only once: 12:00 in Berlin in
  // July is 10:00 UTC, and a second move would give 08:00. Column 3 is not listed and keeps its 5.
  const int columns[] = {-1, 0, 1, 1, 2};
  ComPtr<ITimeValueTransformer> transformer;
  // Both names mean the same zone, so there is nothing to move.
  EXPECT_EQ(CreateTimeTransformer(columns, Zone("UTC"), Zone("Etc/UTC"), transformer.Out()), S_FALSE);
  ASSERT_OK(CreateTimeTransformer(columns, Zone("Europe/Berlin"), Zone("UTC"), transformer.Out()));
  Cell cells[] = {Cell::OfDate(At("2020-01-01 12:00")), Cell::OfDate(At("2020-07-01 12:00")), {}, Cell::OfDate(5)};
  ASSERT_OK(transformer->Transform(cells));
  EXPECT_EQ(cells[0].i, At("2020-01-01 11:00"));
  EXPECT_EQ(cells[1].i, At("2020-07-01 10:00"));
  EXPECT_TRUE(cells[2].IsNull());
  EXPECT_EQ(cells[3].i, 5);
}

TEST(TimesOfATable, AClauseFindsTheRowsThatMeetATime) {
  TestGeodatabase town;
  const auto fairs = town.Create(Class("fairs").Text("name").Date("from").Date("to"));
  Insert(fairs, {{"name", "early"}, {"from", "2020-01-01"}, {"to", "2020-01-10"}});
  Insert(fairs, {{"name", "late"}, {"from", "2020-01-20"}, {"to", "2020-01-30"}});
  Insert(fairs, {{"name", "open"}, {"from", "2020-01-15"}});
  Insert(fairs, {{"name", "undated"}});
  // Bounds are inclusive: "early" ends on the 10th and "late" starts on the 20th, and both overlap
  // that span. A missing end date passes as open-ended, but a row without a start never matches.
  // With no end field, the start date alone decides.
  const struct {
    const char *start, *end, *endField, *zone;
    int32_t relation;
    const char* expected;
  } cases[] = {
      {"2020-01-10", "2020-01-20", "to", nullptr, TimeRelation::kOverlaps, "early late open"},
      {"2020-01-10", "2020-01-20", "to", nullptr, TimeRelation::kOverlapsStartWithinEnd, "early open"},
      {"2020-01-10", "2020-01-20", "to", nullptr, TimeRelation::kAfterStartOverlapsEnd, "late open"},
      {"2020-02-01", nullptr, "to", nullptr, TimeRelation::kOverlaps, "open"},
      {nullptr, "2020-01-15", "", nullptr, TimeRelation::kOverlaps, "early open"},
      {"2020-01-19 23:00", "2020-01-19 23:00", "", "Europe/Berlin", TimeRelation::kAfterStartWithinEnd, "late"},
  };
  const auto dateOf = [](const char* text) { return text ? std::optional(ToDate(At(text))) : std::nullopt; };
  ComPtr<ITimeValue> time;
  String where;
  for (const auto& one : cases) {
    Must(CreateTimeValue(dateOf(one.start), dateOf(one.end), time.Out()));
    ASSERT_OK(TimeClause(time, fairs, one.zone ? Zone(one.zone) : nullptr, "from", one.endField, one.relation, &where));
    EXPECT_EQ(Join(Rows(fairs, "name", where), " "), one.expected) << where;
  }
  // The column exists but holds text, not dates.
  EXPECT_EQ(TimeClause(time, fairs, nullptr, "name", "", 0, &where), E_NO_SUCH_FIELD);
}

}  // namespace
}  // namespace kelvo::test
