/*
 * Runs the query functions against a small geodatabase hosted in a test service and checks the
 * rows, counts, groups, popups and error texts they give. The fixture fills the tables first,
 * because the service is built over them, and each test then asks that service or one of its own
 * over the same data. Answers land in one shared result that the next query overwrites. A refusal
 * is caught as an HRESULT, and its text is taken from the error info right after.
 */
#include "faces/com_queries.h"

#include <gmock/gmock.h>

#include <array>
#include <bit>

#include "faces/layer_object.h"
#include "faces/value_faces.h"
#include "query/popups.h"
#include "service/graphic_orvane.h"
#include "support/test_service.h"

namespace orvane::test {
namespace {

using namespace kelvo::test;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

ServiceDataOptions As(std::string_view format, TransportType transport = TransportType::Embedded) {
  ServiceDataOptions options;
  options.format = format;
  options.transportType = transport;
  return options;
}

// A star in the path visits each element and the values found come joined by commas, so two
// features can be compared as "2,3".
String At(std::string_view text, std::string_view path) {
  const ComPtr<IJSONObject> json = ParseJSON(text);
  return JsonAt(json, path);
}

// Three wells and two visits of the first; an answer holds three rows at most.
class ComQueries : public ::testing::Test {
 protected:
  // Rows are numbered from 1, so the visits with well 1 belong to the well at (1, 1). The names
  // carry angle brackets so that escaping can be seen in the answers.
  void SetUp() override {
    const auto wells = db.Create(Class("wells").Points().Text("name"));
    const auto visits = db.Create(Class("visits").Integer("well").Text("note"));
    relationship = db.Relate("well_visits", wells, visits, "well")->Id();
    for (int i = 1; i <= 3; ++i) Insert(wells, {{"name", Format("<w%d>", i)}, {"shape", Point(i, i)}});
    for (const char* note : {"a", "b"}) Insert(visits, {{"well", 1}, {"note", note}});
    ServiceOptions options;
    // The table has id 1 and the layer id 2, the reverse of the order in which the classes were
    // created. The data holds five rows, so a query for all of both must run into the limit of
    // three.
    options.map = R"({"maxRecordCount": 3, "tables": [{"id": 1, "name": "Visits", "source": "visits"}],
        "layers": [{"id": 2, "name": "Wells", "source": "wells", "popup": {"type": "text", "content": "{name}"}}]})";
    hosted.emplace(db, options);
  }

  GraphicOrvane& Service() { return hosted->Service(); }

  // Declared before the service, so it is destroyed after the service that reads from it.
  TestGeodatabase db;
  int32_t relationship = -1;
  std::optional<TestService> hosted;
  ServiceData result;
};

TEST_F(ComQueries, RowsComeInTheFormatAskedFor) {
  // Matches <w2> and <w3>, the points at x = 2 and x = 3.
  const ComQuery query{"", 2, "name > '<w1>'"};
  const auto ask = [&](const ServiceDataOptions& options) {
    return GuardedOut(&result, [&] { return Query(Service(), query, {}, options); });
  };
  ASSERT_OK(ask(As("native")));
  EXPECT_EQ(std::get<DataObjects>(result.objects).objects.size(), 2u);
  EXPECT_FALSE(result.notModified);

  ASSERT_OK(ask(As("json")));
  // A copy, because the next ask overwrites the result and the stored file is still to be compared
  // with this text.
  const String embedded = result.embeddedData;
  EXPECT_EQ(At(embedded, "features/*/geometry/coordinates/0"), "2,3");

  ASSERT_OK(ask(As("JSON", TransportType::Url)));
  // The part of the URI after the last slash is joined straight to the output directory, so the
  // directory must end in a separator.
  const String stored = ReadWholeFile(Service().map.outputDirectory + result.uri.substr(result.uri.rfind('/') + 1));
  EXPECT_EQ(stored, embedded);
  EXPECT_EQ(result.embeddedData, "");

  ASSERT_OK(ask(As("amf")));
  EXPECT_THAT(result.embeddedData, HasSubstr("<w3>"));
  // AMF comes embedded only. The spelling is not the reason, as the case of a format name does not
  // matter.
  EXPECT_EQ(ask(As("AMF", TransportType::Url)), E_INVALIDARG);
  EXPECT_EQ(ask(As("PBF")), E_INVALIDARG);
}

TEST(AmfAnswers, HaveHeightsOnlyWhenAskedAndThePrecisionAskedFor) {
  TestGeodatabase db;
  const ComPtr<IGeometry> top = MakeGeometry(PointShape({1.256, 2, 777.5}));
  Insert(db.Create(Class("masts").Shapes(GeometryType::Point, kTestReference, true)), {{"shape", top}});
  const TestService service(db);
  const auto ask = [&](const ComShapeOptions& shapes) {
    return Query(service.Service(), {"", 0, "1=1"}, shapes, As("AMF")).embeddedData;
  };
  // AMF writes a double with its high byte first, so the bytes of a little-endian host are
  // reversed before the search.
  const auto holds = [](double number) {
    const auto bytes = std::bit_cast<std::array<char, sizeof number>>(number);
    return HasSubstr(String(bytes.rbegin(), bytes.rend()));
  };
  // Without options x keeps its full 1.256 and the height stays out. With one decimal place x
  // becomes 1.3, while 777.5 has only one place and is unchanged.
  EXPECT_THAT(ask({}), AllOf(holds(1.256), Not(holds(777.5)), Not(HasSubstr("hasZ"))));
  EXPECT_THAT(ask({.returnZ = true, .geometryPrecision = 1}), AllOf(holds(1.3), holds(777.5), HasSubstr("hasZ")));
}

TEST_F(ComQueries, CountsAndIdsHonourFilterAndGeometry) {
  const auto filter = MakeFilter({.where = "name <> '<w2>'"});
  EXPECT_THAT(QueryIDs(Service(), {"", 2, "", filter}), ElementsAre(1, 3));
  // The filter leaves wells 1 and 3, and the query's own condition then drops well 1.
  EXPECT_EQ(GetCount(Service(), {"", 2, "object_id > 1", filter}), 1);
  EXPECT_EQ(Guarded([&] { GetCount(Service(), {"", 7, "1=1"}); }), E_INVALIDARG);
  EXPECT_EQ(TakeErrorInfo().value().description, "Invalid Layer or Table ID: 7.");

  const auto place = query<IGeometry>(Box(0, 0, 1.5, 1.5).Object());
  // The box reaches only the well at (1, 1). Visits have no shape, so the area does not hold them
  // back: 1 + 2 = 3.
  EXPECT_EQ(GetServiceObjectCount(Service(), "", {{2, ""}, {1, "1=1"}}, place), 3);
}

TEST_F(ComQueries, LayersShareOneBudgetAndSayWhenItIsSpent) {
  // Two visits and one well use the three rows exactly, which does not count as exceeded. In the
  // second case only one of three wells still fits. In the third the wells take everything, and
  // the visits are not even listed.
  const std::tuple<ZRNTableDescriptions, const char*, const char*> cases[] = {
      {{{1, "1=1"}, {2, "object_id = 1"}}, "1,2", "absent"},
      {{{1, "1=1"}, {2, "1=1"}}, "1,2", "true"},
      {{{2, "1=1"}, {1, "1=1"}}, "2", "true"},
  };
  for (const auto& [tables, layers, exceeded] : cases) {
    result = QueryFromService(Service(), "", tables, nullptr, nullptr, 0, As("JSON"));
    EXPECT_EQ(At(result.embeddedData, "layers/*/id"), layers);
    EXPECT_EQ(Split(At(result.embeddedData, "layers/*/features/*/attributes/object_id"), ",").size(), 3u);
    EXPECT_EQ(At(result.embeddedData, "exceededTransferLimit"), exceeded);
  }
}

TEST_F(ComQueries, RelatedObjectsComeInGroupsOrAsOneList) {
  const int64_t ids[] = {1, 2};
  // Goes from visits to wells. Both visits belong to well 1, so the plain list holds that well
  // twice, and the groups bear the ids of the visits.
  ComRelatedQuery query{"", 1, ids, relationship, "", "name, shape"};
  result = QueryRelatedObjects(Service(), query, As("Native"));
  // Refers into the shared result, so it must not be read once the next query has replaced that.
  const DataObjectArray& objects = std::get<DataObjects>(result.objects).objects;
  ASSERT_EQ(objects.size(), 2u);
  EXPECT_TRUE(objects[0].geometry);

  query.groupBySourceOIDs = true;
  result = QueryRelatedObjects(Service(), query, As("Native"));
  EXPECT_EQ(std::get<DataObjectGroups>(result.objects).groups.at(1).groupId, 2);

  // An unknown relationship leads to no target, which the message reports as id -1.
  query.relationshipId = 99;
  EXPECT_EQ(Guarded([&] { QueryRelatedObjects(Service(), query, As("Native")); }), E_INVALIDARG);
  EXPECT_EQ(TakeErrorInfo().value().description, "Invalid Target Layer or Table ID: -1.");
}

TEST_F(ComQueries, LayersTablesAndPopupsAreThoseOfTheMap) {
  const auto idsOf = [](const std::vector<ComPtr<IUnknown>>& objects) {
    std::vector<int32_t> ids;
    for (const auto& object : objects) ids.push_back(query<IDataObjectTable>(object)->Layer().id);
    return ids;
  };
  EXPECT_THAT(idsOf(GetLayers(Service())), ElementsAre(2));
  // With false the spatial layers are listed among the tables too; with true only those without
  // shapes.
  EXPECT_THAT(idsOf(GetTables(Service(), false)), ElementsAre(1, 2));
  EXPECT_THAT(idsOf(GetTables(Service(), true)), ElementsAre(1));

  constexpr int32_t kIds[] = {3};
  EXPECT_EQ(QueryHTMLPopups(Service(), "", 2, kIds)[0], "&lt;w3&gt;");
}

TEST_F(ComQueries, ScriptInAPopupIsMadeHarmlessWhereOutputIsProtected) {
  constexpr int32_t kIds[] = {1};
  for (const String rule : {"input", "inputOutput"}) {
    TestService service(db, {.map = R"({"layers": [{"id": 2, "source": "wells",
                                        "popup": {"type": "text", "content": "<script>{object_id}</script>"}}]})",
                             .properties = {{"xssPreventionRule", rule}}});
    const auto popups = QueryHTMLPopups(service.Service(), "", 2, kIds);
    // With "input" the script must come out unchanged, with "inputOutput" it must differ, so one
    // comparison serves both rules.
    EXPECT_EQ(popups[0] == "<script>1</script>", rule == "input") << popups[0];
  }
}

TEST_F(ComQueries, ScriptInRowsIsMadeHarmlessOnEachRoad) {
  Update(db.Open("wells"), 1, {{"name", "<script>"}});
  Update(db.Open("visits"), 1, {{"note", "<script>"}});
  for (const String rule : {"input", "inputOutput"}) {
    // No map is given here, so the wells are addressed as layer 0 instead of 2.
    TestService service(db, {.properties = {{"xssPreventionRule", rule}}});
    const String related = Format(R"({"objectIds": "1", "relationshipId": %d, "outFields": "note"})", relationship);
    const Answer answers[] = {service.Ask("layers/0", "query", R"({"objectIds": "1", "outFields": "name"})"),
                              service.Ask("", "query", R"({"layerDefs": {"0": "object_id = 1"}})"),
                              service.Ask("layers/0/features/1"),
                              service.Ask("layers/0", "queryRelatedRecords", related)};
    for (const Answer& answer : answers) {
      EXPECT_EQ(answer.body.find("<script>") != String::npos, rule == "input") << answer.body;
      // Looks for the escaped text as well, since an answer that merely dropped the value would
      // pass the check above.
      EXPECT_EQ(answer.body.find("&lt;script&gt;") != String::npos, rule != "input") << answer.body;
    }
  }
}

}  // namespace
}  // namespace orvane::test
