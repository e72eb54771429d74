// True moments beside dates that are stored as some zone's clocks show them.
#include <random>

#include "base/time.h"
#include "query/wells.h"
#include "sql/conversions.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

// Offers one table with id 0, so a test has to name its class "visits".
String MapIn(const char* zone) {
  return Format(R"({"timeZone": "%s", "tables": [{"id": 0, "source": "visits"}]})", zone);
}

// The condition goes into the JSON as it is and must not contain double quotes. The count comes
// back as text.
String CountWhere(TestService& service, std::string_view where) {
  return service.Ask("layers/0", "query", Format(R"({"where": "%s", "returnCountOnly": true})", where)).At("count");
}

TEST(TimeZones, AStoredOffsetIsHeededInAnswersAndFilters) {
  // Written by SQL, so the offset stays in the stored text. 01:30 at +02:00 is 23:30 UTC on the
  // day before.
  const auto file = TestGeodatabase::Foreign(ForeignTable("visits", "seen DATETIME") +
                                             "; INSERT INTO visits(seen) VALUES('2024-05-02T01:30:00+02:00');");
  const std::pair<const char*, const char*> cases[] = {{"UTC", "2024-05-01 23:30:00"},
                                                       {"America/New_York", "2024-05-01 19:30:00"}};
  // The answered moment is the same in either zone, while the literal in the filter follows the
  // zone's clocks: New York is four hours behind UTC in May, so 23:30 becomes 19:30.
  for (const auto& [zone, local] : cases) {
    TestService service(file, {.map = MapIn(zone)});
    const Answer rows = service.Ask("layers/0", "query", AllRows(R"("outFields": "seen")"));
    EXPECT_EQ(rows.At("features/0/attributes/seen"), "1714606200000") << zone;
    EXPECT_EQ(CountWhere(service, Format("seen = TIMESTAMP '%s'", local)), "1") << zone;
  }
}

// In UTC it names one as well: "Z" and "+00:00" are offsets like any other.
TEST(TimeZones, ADateWithAnOffsetIsThatMoment) {
  constexpr char kMoment[] = "1714606200000";
  TestGeodatabase town;
  Insert(town.Create(Class("visits").Date("seen")), {});
  TestService service(town, {.map = MapIn("America/New_York")});
  // Writes the value into the only row and reads back the moment that a client is told.
  const auto calculate = [&](const String& said) {
    service.Ask("layers/0", "calculate", Format(R"({"calcExpression": [{"field": "seen", %s}]})", said));
    return service.Ask("layers/0", "query", AllRows(R"("outFields": "seen")")).At("features/0/attributes/seen");
  };
  // Digits are milliseconds in UTC, whether they come as a number or as a string.
  for (const char* milliseconds : {R"("value": %s)", R"("value": "%s")"}) {
    EXPECT_EQ(calculate(Format(milliseconds, kMoment)), kMoment) << milliseconds;
  }
  // Three spellings of 23:30 UTC. Were the offset dropped, the text would be taken for New York
  // time and the moment would be hours off.
  for (const char* date : {"2024-05-01T23:30:00Z", "2024-05-01 23:30:00+00:00", "2024-05-02T01:30:00+02:00"}) {
    // The last form has a delimiter of its own because the bracket and quote after TIMESTAMP would
    // end the raw string.
    for (const char* form : {R"("value": "%s")", R"("value": "timestamp '%s'")", R"("sqlExpression": "timestamp '%s'")",
                             R"-("sqlExpression": "CAST('%s' AS TIMESTAMP)")-"}) {
      const String said = Format(form, date);
      EXPECT_EQ(calculate(said), kMoment) << said;
    }
    // The row holds kMoment from the calculations above, so each way to write the condition must
    // find it.
    for (const char* condition : {"seen = '%s'", "seen = TIMESTAMP '%s'", "seen IN (TIMESTAMP '%s', '2020-01-01')",
                                  "seen = CAST('%s' AS TIMESTAMP)"}) {
      const String where = Format(condition, date);
      EXPECT_EQ(CountWhere(service, where), "1") << where;
    }
  }
}

TEST(TimeZones, TheCurrentTimeIsThatOfTheStoredDates) {
  TestGeodatabase town;
  Insert(town.Create(Class("visits").Date("seen").Tracked()), {});
  // Tokyo is nine hours ahead of UTC. A current time taken from the wrong clock would miss both
  // the bounds below and the window of one hour around now.
  TestService service(town, {.map = MapIn("Asia/Tokyo")});
  // Taken before the request, so that the calculated time must lie between this and the time of
  // the check.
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
    // The same condition must also hold where it filters the rows of a statistic.
    const String statistic =
        Format(R"({"where": "%s", "outStatistics": [{"statisticType": "count", "name": "n"}]})", isRecent);
    EXPECT_EQ(service.Ask("layers/0", "query", statistic).At("features/0/attributes/n"), "1") << field;
  }
}

// Registers write "without end" like this, and in UTC the one or the other lies beyond the calendar.
TEST(TimeZones, TheEndsOfTheCalendarAreToldAndTakenBack) {
  // New York is behind UTC, so its last second of 9999 falls into the year 10000 there. Tokyo is
  // ahead, so its first midnight of the year 100 still belongs to the year 99.
  for (const char* zone : {"America/New_York", "Asia/Tokyo"}) {
    TestGeodatabase town;
    const ComPtr<ITable> visits = town.Create(Class("visits").Date("seen"));
    for (const char* date : {"0100-01-01T00:00:00", "9999-12-31T23:59:59"}) {
      Insert(visits, {});
      // Finds just the row inserted a line before, as the earlier one has its date by then.
      town.Sql(Format("UPDATE visits SET seen = '%sZ' WHERE seen IS NULL", date));
    }
    const String map =
        Format(R"({"timeZone": "%s", "tables": [{"id": 0, "source": "visits", "time": {"start": "seen"}}]})", zone);
    TestService service(town, {.map = map});
    const String told =
        service.Ask("layers/0", "query", AllRows(R"("outFields": "seen")")).At("features/*/attributes/seen");
    const String extent = service.Ask("layers/0", "").At("timeInfo/timeExtent");
    // The layer's extent has to repeat the moments of the rows exactly: "a,b" from the rows
    // against "[a,b]" here.
    EXPECT_EQ(extent, "[" + told + "]") << zone;
    // A client may send the extent back as its filter, and both ends belong to the range.
    EXPECT_EQ(service.Ask("layers/0", "query", Format(R"({"time": %s, "returnCountOnly": true})", extent)).At("count"),
              "2")
        << zone;
    // The told moments are sent back as new rows. Each end of the calendar is then there twice,
    // once from SQL and once from the client, if the way back loses nothing.
    const auto [first, last] = SplitOnce(told, ',');
    service.Ask("layers/0", "addFeatures",
                Format(R"({"features": [{"attributes": {"seen": %s}}, {"attributes": {"seen": %s}}]})", first, last));
    EXPECT_EQ(CountWhere(service, "seen = TIMESTAMP '0100-01-01 00:00:00'"), "2") << zone;
    EXPECT_EQ(CountWhere(service, "seen = TIMESTAMP '9999-12-31 23:59:59'"), "2") << zone;
  }
}

TEST(TimeZones, TheSchemaSpeaksOfDatesAsTheRowsDo) {
  Domain shifts{.name = "shifts", .fieldType = FieldType::Date};
  // The codes are local times, without an offset, each named by its own text.
  for (const char* code : {"2024-07-01T12:00:00", "2024-07-01T18:00:00"}) {
    shifts.codes.push_back({*FitValue(code, FieldType::Date), code});
  }
  TestGeodatabase town;
  const auto visits = town.Create(Class("visits")
                                      .Add("seen", FieldType::Date, std::make_shared<Domain>(shifts))
                                      .Default(*FitValue("2024-07-01T12:00:00", FieldType::Date)));
  TestService service(town, {.map = MapIn("Europe/Berlin")});
  // 10:00 UTC, which is 12:00 in Berlin in summer.
  constexpr char kNoon[] = "1719828000000";
  const Answer layer = service.Ask("layers/0", "");
  EXPECT_EQ(layer.At("fields/1/defaultValue"), kNoon);
  EXPECT_EQ(layer.At("fields/1/domain/codedValues/0/code"), kNoon);
  EXPECT_EQ(layer.At("templates/0/prototype/attributes/seen"), kNoon);
  EXPECT_EQ(service.Ask("", "queryDomains", R"({"layers": [0]})").At("domains/0/codedValues/0/code"), kNoon);
  // The first feature takes the default and the second sends the code for noon. The third is 12:00
  // UTC, so 14:00 in Berlin, and no code of the domain: it would only fit if the zone were
  // ignored. That leaves two rows.
  service.Ask("layers/0", "addFeatures", R"({"features": [{"attributes": {}}, {"attributes": {"seen": 1719828000000}},
                                                          {"attributes": {"seen": 1719835200000}}]})");
  EXPECT_THAT(Rows(visits, "seen"), testing::ElementsAre("2024-07-01 12:00:00", "2024-07-01 12:00:00"));
  const Answer renderer = service.Ask("layers/0", "generateRenderer",
                                      R"({"classificationDef": {"type": "uniqueValues", "fields": ["seen"]}})");
  // A label is text rather than milliseconds and shows the local noon.
  EXPECT_EQ(renderer.At("classes/0/label"), "2024-07-01T12:00:00") << renderer.body;
}

struct Visit {
  Moment seen, created, edited;
};

// A path with "*" gives a whole column joined by commas. The three columns are matched by
// position, so each row must have a value in each of them.
std::vector<Visit> VisitsAsAnswered(TestService& service) {
  const Answer rows = service.Ask("layers/0", "query", AllRows(R"("orderByFields": "object_id", "outFields": "*")"));
  const auto column = [&](std::string_view name) {
    return Split(rows.At(Format("features/*/attributes/%s", name)), ",");
  };
  const std::vector<String> seen = column("seen"), created = column("created"), edited = column("edited");
  std::vector<Visit> visits;
  for (size_t i = 0; i < seen.size(); ++i) {
    visits.push_back({LeadingInteger(seen[i]), LeadingInteger(created[i]), LeadingInteger(edited[i])});
  }
  return visits;
}

// Half an hour apart, around the hours that the clocks skip and show twice. A date of its own is stored as they show
// it, a time stamp in UTC. What the answers tell of both is the model.
class ChangingClocks : public ::testing::Test {
 protected:
  // The changes are moments in UTC. The offset in standardHours moves "seen" to about what the
  // zone's clocks show then, while the tracked dates stay near the change in UTC.
  void Fill(TestGeodatabase& town, std::span<const Moment> changes, int standardHours) {
    constexpr int kRows = 150;
    constexpr Moment kHalfHour = 1'800'000;
    const ComPtr<ITable> visits = town.Create(Class("visits").Date("seen").Tracked());
    for (int id = 1; id <= kRows; ++id) {
      // Odd ids get the second change and even ids the first, so both are covered equally.
      const Moment change = changes[id % changes.size()];
      const auto near = [&](int hours) {
        // Counts in half hours, up to five either way, hence the factor 2 for the hours. In Vienna
        // the spring change is at 01:00 UTC, so "seen" falls between 23:30 and 04:30 on the clock.
        // Just eleven values are possible, which makes equal dates likely.
        const Moment moment = change + (std::uniform_int_distribution(-5, 5)(random) + 2 * hours) * kHalfHour;
        return String(StoredDateText(moment).View());
      };
      Insert(visits, {});
      // Replaces whatever the insert left in the tracked dates. The ids are expected to run from
      // 1.
      town.Sql(Format("UPDATE visits SET seen = '%s', created = '%s', edited = '%s' WHERE object_id = %d",
                      near(standardHours), near(0), near(0), id));
    }
  }

  std::mt19937 random{Seed(7)};
};

TEST_F(ChangingClocks, DatesMeetTimeStampsAsTheAnswersShowThem) {
  const struct {
    const char* zone;
    int standardHours;
    Moment changes[2];
  } places[] = {{"Europe/Vienna", 1, {1'711'846'800'000, 1'729'990'800'000}},
                {"America/New_York", -5, {1'710'054'000'000, 1'730'613'600'000}}};
  // Each condition stands beside the same rule for the answered moments. A difference of dates
  // counts in days: 0.03 is about 43 minutes, more than one step of half an hour, so the least
  // difference that passes is a full hour.
  const std::pair<const char*, bool (*)(const Visit&)> conditions[] = {
      {"seen < created", [](const Visit& v) { return v.seen < v.created; }},
      {"seen = created", [](const Visit& v) { return v.seen == v.created; }},
      {"NOT edited <= seen", [](const Visit& v) { return v.edited > v.seen; }},
      {"created BETWEEN seen AND edited", [](const Visit& v) { return v.seen <= v.created && v.created <= v.edited; }},
      {"seen IN (created, edited)", [](const Visit& v) { return v.seen == v.created || v.seen == v.edited; }},
      {"seen - created > 0.03", [](const Visit& v) { return v.seen - v.created >= 3'600'000; }},
      {"seen + INTERVAL '1' HOUR < created", [](const Visit& v) { return v.seen + 3'600'000 < v.created; }},
      {"CASE WHEN seen < created THEN created ELSE edited END > seen",
       [](const Visit& v) { return (v.seen < v.created ? v.created : v.edited) > v.seen; }},
      {"created < edited", [](const Visit& v) { return v.created < v.edited; }}};
  for (const auto& [zone, standardHours, changes] : places) {
    TestGeodatabase town;
    Fill(town, changes, standardHours);
    TestService service(town, {.map = MapIn(zone)});
    // Read before the calculation below, which overwrites "seen".
    const std::vector<Visit> visits = VisitsAsAnswered(service);
    for (const auto& [condition, holds] : conditions) {
      const String count = std::to_string(std::ranges::count_if(visits, holds));
      // A condition that holds for no row would prove nothing by agreeing.
      EXPECT_NE(count, "0") << condition;
      EXPECT_EQ(CountWhere(service, condition), count) << zone << ": " << condition;
    }

    service.Ask("layers/0", "calculate", R"({"calcExpression": [{"field": "seen", "sqlExpression": "created"}]})");
    ComPtr<ITimeReference> clocks;
    Must(CreateTimeReference(zone, clocks.Out()));
    // Stored as local time, a moment in the repeated autumn hour cannot be told from its twin: in
    // Vienna 00:30 and 01:30 UTC both show 02:30. So "seen" is compared with "created" taken to
    // the clocks and back, not with "created" itself.
    for (const Visit& visit : VisitsAsAnswered(service)) {
      Date shown = ToDate(visit.created);
      Must(clocks->FromUtc(shown, &shown));
      Must(clocks->ToUtc(shown, &shown));
      EXPECT_EQ(visit.seen, ToMoment(shown)) << zone;
    }
  }
}

}  // namespace
}  // namespace kelvo::test
