/*
 * Puts one question to a test service in several ways and compares what comes back: statistics,
 * distinct values and analytics beside counts and plain features. The tests lean on the three
 * wells of the fixture, whose depths are 10, 20 and 20, and some add a class of their own to the
 * town before they build a TestService over it. Requests are pieced together from strings of JSON
 * members, often wrapped by AllRows, and answers are read as text by a path.
 */
#include "geodatabase/features.pb.h"
#include "query/wells.h"

// The map service answers these for the feature service; a client must not notice.
namespace kelvo::test {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;
using StatisticsTest = WellsTest;

constexpr char kCountOfRows[] = R"("outStatistics": [{"statisticType": "count", "name": "n"}])";
// The envelope takes in all three wells, at (0,0), (100,50) and (40,80), so what is left are the
// two depths 10 and 20.
constexpr char kDistinctDepths[] = R"("returnDistinctValues": true, "outFields": "depth", "geometry": "-1,-1,200,200")";

TEST_F(StatisticsTest, CountTheRowsThatAQueryFinds) {
  const auto roads = town.Create(Class("roads").Points().Text("name").Tracked().History(Registration::BranchVersioned));
  Insert(roads, {{"name", "High Street"}});
  // Has to be taken between the two inserts: at this moment the class holds High Street alone, so
  // the past count is 1 and not 2.
  const Moment before = town->GetMoment();
  Insert(roads, {{"name", "Low Street"}});
  TestService service(town);

  const String past = Format(R"("historicMoment": %d)", before);
  // Wells are created without history, so a past moment leaves their count at 3, and the paging
  // members do not cut it either. For roads, a moment before the class had rows or a version that
  // does not exist gives no count at all.
  const std::tuple<const char*, String, const char*> cases[] = {
      {"layers/2", past, "1"},
      {"layers/0", past, "3"},
      {"layers/0", R"("gdbVersion": "DVN.DEFAULT", "resultRecordCount": 0, "resultOffset": -1)", "3"},
      {"layers/2", R"("historicMoment": 5)", "absent"},
      {"layers/2", R"("historicMoment": 0)", "absent"},
      {"layers/2", R"("gdbVersion": "nope")", "absent"}};
  for (const auto& [layer, members, count] : cases) {
    const Answer counted = service.Ask(layer, "query", AllRows(members + R"(, "returnCountOnly": true)"));
    const Answer statistic = service.Ask(layer, "query", AllRows(members + ", " + kCountOfRows));
    EXPECT_EQ(counted.At("count"), count) << members;
    EXPECT_EQ(statistic.At("features/0/attributes/n"), count) << members;
    // Whatever status the plain count gets, the statistic must get too, also where both are
    // refused.
    EXPECT_EQ(statistic.status, counted.status) << members;
  }
}

TEST_F(StatisticsTest, PassOverTheVersionWhereThereAreNone) {
  TestService service = Start();
  // No such version is created here, yet an unversioned layer answers as if none were named. The
  // comma at the end lets other members follow directly.
  const String version = R"("gdbVersion": "anna.draft", )";
  EXPECT_EQ(service.Ask("layers/0", "query", AllRows(version + R"("returnCountOnly": true)")).At("count"), "3");
  EXPECT_EQ(service.Ask("layers/0", "query", AllRows(version + kCountOfRows)).At("features/0/attributes/n"), "3");
  EXPECT_EQ(service.Ask("layers/0/features/1/htmlPopup", "", R"({"gdbVersion": "anna.draft"})").status, 200);
}

TEST_F(StatisticsTest, AreCountedByTheirGroups) {
  TestService service = Start();
  // Depths 10, 20 and 20 make two groups. The count is of groups, not of the three rows, and a
  // page size of 1 does not limit it.
  const char* byDepth = R"(, "groupByFieldsForStatistics": "depth", "returnCountOnly": true, "resultRecordCount": 1)";
  EXPECT_EQ(service.Ask("layers/0", "query", AllRows(String(kCountOfRows) + byDepth)).body, R"({"count":2})");
}

TEST_F(StatisticsTest, ComeInTheFormatAskedFor) {
  TestService service = Start();
  // Checks the content type and that the body parses, then hands over the message, so each caller
  // below looks only at the part it wants.
  const auto asPbf = [&](const String& members) {
    const Answer answer = service.Ask("layers/0", "query", AllRows(members), "pbf");
    EXPECT_EQ(JsonAt(answer.properties, "Content-Type"), "application/x-protobuf") << answer.body;
    kelvoPBuffer::Answer message;
    EXPECT_TRUE(message.ParseFromString(answer.body));
    return message;
  };
  // One of two distinct depths fits on the page, which is why the transfer limit counts as
  // exceeded below.
  const String firstDepth = String(kDistinctDepths) + R"(, "resultRecordCount": 1)";
  const kelvoPBuffer::Features page = asPbf(firstDepth).features();
  // Stops the test here, as reading field 0 of an empty list would be out of range.
  ASSERT_EQ(page.fields_size(), 1);
  EXPECT_EQ(page.fields(0).name(), "depth");
  EXPECT_EQ(page.features_size(), 1);
  EXPECT_TRUE(page.exceeded_transfer_limit());
  EXPECT_EQ(asPbf(String(kDistinctDepths) + R"(, "returnCountOnly": true)").count(), 2u);
  EXPECT_EQ(asPbf(R"("outStatistics": [{"statisticType": "exceedslimit", "limit": 1}])").features().features_size(), 1);

  // A statistic belongs to no place, so its GeoJSON feature carries a null geometry.
  EXPECT_EQ(service.Ask("layers/0", "query", AllRows(kCountOfRows), "geojson").body,
            R"({"type":"FeatureCollection","features":[{"type":"Feature","geometry":null,"properties":{"n":3}}]})");
  // An "f" among the members does not choose the format; the answer can still be read as JSON.
  EXPECT_EQ(service.Ask("layers/0", "query", AllRows(R"("f": "pbf", )" + firstDepth)).At("exceededTransferLimit"),
            "true");
}

TEST_F(StatisticsTest, TakeNamesAsTheFieldsSpellThem) {
  const auto people = town.Create(Class("people").Text("first name").Integer("order"));
  // The order is the distance of the first letter from A: 0 for each Ann and 1 for Bob.
  for (const char* name : {"Ann", "Bob", "Ann"}) Insert(people, {{"first name", name}, {"order", *name - 'A'}});
  TestService service(town, {.map = R"({"tables": [{"id": 0, "source": "people"}]})"});
  const Answer grouped =
      service.Ask("layers/0", "query",
                  AllRows(String(kCountOfRows) +
                          R"(, "groupByFieldsForStatistics": "first name", "orderByFields": "first name DESC")"));
  // Descending names put Bob with one row before Ann with two.
  EXPECT_EQ(grouped.At("features/*/attributes/n"), "1,2") << grouped.body;
  // Sorts by "r", which is no field but the name of the analytic. Bob has the highest order and
  // gets row number 1; the two Anns tie at 0, so either may come second.
  const Answer ranked = service.Ask("layers/0", "queryAnalytic", AllRows(R"("outFields": "order", "orderByFields": "r",
      "outAnalytics": [{"analyticType": "rowNumber", "name": "r", "orderBy": "order DESC"}])"));
  EXPECT_EQ(ranked.At("features/*/attributes/order"), "1,0,0") << ranked.body;
}

TEST_F(StatisticsTest, FillAsManyColumnsAsAResultHas) {
  TestService service(town);
  // The limit itself must still work: 2000 statistics are answered, one more is the client's
  // error.
  for (const auto& [count, status] : {std::pair(2000, 200), std::pair(2001, 400)}) {
    const String all = Join(std::vector<String>(count, R"({"statisticType": "count"})"), ",");
    const Answer answer = service.Ask("layers/0", "query", Format(R"({"outStatistics": [%s]})", all));
    EXPECT_EQ(answer.status, status) << answer.body.substr(0, 200);
  }
}

TEST_F(StatisticsTest, BlameTheRequestForAnExpressionWithoutAValue) {
  TestService service(town);
  const CapturedLog log(kLogDegraded);
  // The one is too large for each row, the other for their sum.
  constexpr const char* kFields[] = {R"("field": "depth * 9223372036854775807")",
                                     R"("field": "depth + 9223372036854775000")"};
  // With the second field each row still fits into 64 bits: 20 gives 9223372036854775020, below
  // the largest value ending in 5807. Grouped by depth, the group of 10 has one row and a valid
  // sum, but the two rows of 20 overflow, which is enough to refuse the request.
  const std::pair<const char*, const char*> cases[] = {
      {"query", R"("outStatistics": [{"statisticType": "sum", %s}])"},
      {"query", R"("outStatistics": [{"statisticType": "sum", %s}], "groupByFieldsForStatistics": "depth")"},
      {"queryAnalytic", R"("outFields": "name", "outAnalytics": [{"analyticType": "sum", "name": "s", %s}])"},
  };
  for (const auto& [operation, members] : cases) {
    for (const char* field : kFields) {
      const Answer answer = service.Ask("layers/0", operation, AllRows(Format(members, field)));
      EXPECT_EQ(answer.status, 400) << answer.body;
    }
  }
  // An overflow that the request brought about is told to the client alone and leaves nothing in
  // the captured log.
  EXPECT_THAT(log.Texts(), ::testing::IsEmpty());
}

TEST_F(StatisticsTest, ShowValuesAsFeaturesDo) {
  const auto posts = town.Create(Class("posts").Text("text").Date("seen").Tracked());
  Insert(posts, {{"text", "<script>x</script>"}, {"seen", Variant::FromDate(43831.5)}, {"creator", "anonymous"}});
  TestService service(
      town, {.map = R"({"tables": [{"id": 0, "source": "posts"}]})",
             .properties = {{"xssPreventionRule", "inputOutput"}, {"dateFieldsTimezoneID", "Europe/Berlin"}}});
  const Answer feature = service.Ask("layers/0", "query", AllRows(R"("outFields": "*")"));
  const auto valueOf = [](const Answer& answer, const char* name) {
    return answer.At(Format("features/0/attributes/%s", name));
  };
  // These are assertions because the feature is the model for all comparisons below. The stored
  // date is noon on 2020-01-01 in Berlin, one hour ahead of UTC, hence 11:00 UTC in milliseconds.
  ASSERT_THAT(feature.body, Not(HasSubstr("<script>")));
  ASSERT_EQ(valueOf(feature, "seen"), "1577876400000") << feature.body;

  // The raw string needs its own delimiter, since LOWER(text) followed by a quote would end a
  // plain one. With a single row, min and max are that row's value, and the text is in lower case
  // already, so each result must equal the field it comes from.
  const Answer grouped = service.Ask("layers/0", "query", R"json({"groupByFieldsForStatistics": "text,creator",
      "outStatistics": [{"statisticType": "min", "field": "seen", "name": "first"},
                        {"statisticType": "max", "field": "seen", "name": "last"},
                        {"statisticType": "max", "field": "LOWER(text)", "name": "small"}]})json");
  const std::pair<const char*, const char*> sources[] = {
      {"text", "text"}, {"small", "text"}, {"creator", "creator"}, {"first", "seen"}, {"last", "seen"}};
  for (const auto& [result, field] : sources) EXPECT_EQ(valueOf(grouped, result), valueOf(feature, field)) << result;

  const Answer renderer = service.Ask("layers/0", "generateRenderer",
                                      R"({"classificationDef": {"type": "uniqueValues", "fields": ["text"]}})");
  EXPECT_THAT(renderer.body, HasSubstr(valueOf(feature, "text")));
  EXPECT_THAT(renderer.body, Not(HasSubstr("<script>")));
}

}  // namespace
}  // namespace kelvo::test
