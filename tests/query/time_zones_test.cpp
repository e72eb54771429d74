// True moments beside dates that are stored as some zone's clocks show them.
#include "base/time.h"
#include "query/wells.h"

namespace kelvo::test {
namespace {

String MapIn(const char* zone) {
  return Format(R"({"timeZone": "%s", "tables": [{"id": 0, "source": "visits"}]})", zone);
}

String CountWhere(TestService& service, std::string_view where) {
  return service.Ask("layers/0", "query", Format(R"({"where": "%s", "returnCountOnly": true})", where)).At("count");
}

TEST(TimeZones, AStoredOffsetIsHeededInAnswersAndFilters) {
  const auto file = TestGeodatabase::Foreign(ForeignTable("visits", "seen DATETIME") +
                                             "; INSERT INTO visits(seen) VALUES('2024-05-02T01:30:00+02:00');");
  const std::pair<const char*, const char*> cases[] = {{"UTC", "2024-05-01 23:30:00"},
                                                       {"America/New_York", "2024-05-01 19:30:00"}};
  for (const auto& [zone, local] : cases) {
    TestService service(file, {.map = MapIn(zone)});
    const Answer rows = service.Ask("layers/0", "query", AllRows(R"("outFields": "seen")"));
    EXPECT_EQ(rows.At("features/0/attributes/seen"), "1714606200000") << zone;
    EXPECT_EQ(CountWhere(service, Format("seen = TIMESTAMP '%s'", local)), "1") << zone;
  }
}

TEST(TimeZones, TheCurrentTimeIsThatOfTheStoredDates) {
  TestGeodatabase town;
  Insert(town.Create(Class("visits").Date("seen").Tracked()), {});
  TestService service(town, {.map = MapIn("Asia/Tokyo")});
  const Moment before = NowMoment();
  service.Ask("layers/0", "calculate",
              R"({"calcExpression": [{"field": "seen", "sqlExpression": "CURRENT_TIMESTAMP"}]})");
  const Answer rows = service.Ask("layers/0", "query", AllRows(R"("outFields": "seen")"));
  const Moment seen = LeadingInteger(rows.At("features/0/attributes/seen"));
  EXPECT_TRUE(seen >= before && seen <= NowMoment()) << rows.body;

  // Editor tracking stays in UTC.
  for (const char* field : {"seen", "edited"}) {
    const String isRecent =
        Format("%s BETWEEN CURRENT_TIMESTAMP - INTERVAL '1' HOUR AND CURRENT_TIMESTAMP + INTERVAL '1' HOUR", field);
    EXPECT_EQ(CountWhere(service, isRecent), "1") << field;
    const String statistic =
        Format(R"({"where": "%s", "outStatistics": [{"statisticType": "count", "name": "n"}]})", isRecent);
    EXPECT_EQ(service.Ask("layers/0", "query", statistic).At("features/0/attributes/n"), "1") << field;
  }
}

}  // namespace
}  // namespace kelvo::test
