#include "geodatabase/dates.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "sql/date_ways.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

Moment At(const char* text) { return ParseDateParts(text).value().local; }

TEST(DateWays, LeadFromTheZoneOfEachColumnToTheClientsAndBack) {
  const Fields fields = {{.name = "name", .type = FieldType::String},
                         {.name = "seen", .type = FieldType::Date},
                         {.name = "created", .type = FieldType::Date}};
  const auto berlin = DateZone::But(DateZone::Named("W. Europe Standard Time"), {"Created"});
  const struct {
    const char *told, *seen, *created;
  } cases[] = {{"Etc/UTC", "2020-07-01 10:00", "2020-07-01 12:00"},
               {"Europe/Berlin", "2020-07-01 12:00", "2020-07-01 14:00"},
               {"Asia/Tokyo", "2020-07-01 19:00", "2020-07-01 21:00"}};
  for (const auto& [told, seen, created] : cases) {
    const std::vector<DateWay> ways = FindDateWays(fields, berlin, DateZone::Named(told));
    const Cell stored[] = {Cell::OfText("a"), Cell::OfDate(At("2020-07-01 12:00")),
                           Cell::OfDate(At("2020-07-01 12:00"))};
    std::vector<Cell> cells(std::begin(stored), std::end(stored));
    TellDates(ways, cells);
    EXPECT_EQ(cells[1].i, At(seen)) << told;
    EXPECT_EQ(cells[2].i, At(created)) << told;
    StoreDates(ways, cells);
    EXPECT_EQ(cells[1].i, stored[1].i) << told;
    EXPECT_EQ(cells[2].i, stored[2].i) << told;
  }
  EXPECT_TRUE(FindDateWays(fields, nullptr, DateZone::Named("UTC")).empty());
}

TEST(TimesOfATable, AClauseFindsTheRowsThatMeetATime) {
  TestGeodatabase town;
  const auto fairs = town.Create(Class("fairs").Text("name").Date("from").Date("to"));
  Insert(fairs, {{"name", "early"}, {"from", "2020-01-01"}, {"to", "2020-01-10"}});
  Insert(fairs, {{"name", "late"}, {"from", "2020-01-20"}, {"to", "2020-01-30"}});
  Insert(fairs, {{"name", "open"}, {"from", "2020-01-15"}});
  Insert(fairs, {{"name", "undated"}});
  const struct {
    const char *start, *end, *endField, *zone;
    int32_t relation;
    const char* expected;
  } cases[] = {
      {"2020-01-10", "2020-01-20", "to", "", TimeRelation::kOverlaps, "early late open"},
      {"2020-01-10", "2020-01-20", "to", "", TimeRelation::kOverlapsStartWithinEnd, "early open"},
      {"2020-01-10", "2020-01-20", "to", "", TimeRelation::kAfterStartOverlapsEnd, "late open"},
      {"2020-02-01", nullptr, "to", "", TimeRelation::kOverlaps, "open"},
      {nullptr, "2020-01-15", "", "", TimeRelation::kOverlaps, "early open"},
      {"2020-01-19 23:00", "2020-01-19 23:00", "", "Europe/Berlin", TimeRelation::kAfterStartWithinEnd, "late"},
  };
  const auto dateOf = [](const char* text) { return text ? std::optional(ToDate(At(text))) : std::nullopt; };
  ComPtr<ITimeValue> time;
  String where;
  for (const auto& one : cases) {
    Must(CreateTimeValue(dateOf(one.start), dateOf(one.end), time.Out()));
    ASSERT_OK(TimeClause(time, fairs, DateZone::Named(one.zone), "from", one.endField, one.relation, &where));
    EXPECT_EQ(Join(Rows(fairs, "name", where), " "), one.expected) << where;
  }
  EXPECT_EQ(TimeClause(time, fairs, nullptr, "name", "", 0, &where), E_NO_SUCH_FIELD);
}

}  // namespace
}  // namespace kelvo::test
