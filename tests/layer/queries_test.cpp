/*
 * Runs layer queries against a small table of wells and checks which rows, fields, counts and
 * extents come out and which queries are refused. A LayerQuery passes through PrepareQuery, which
 * joins the client's conditions with the layer's definition, ownership and hidden fields; the rows
 * are then searched by SearchIds or one of the query functions. Rows are recognised by their
 * object ids, 1 to 4 in the order of insertion, so that order and the rows' values must stay as
 * they are. Layers read settings such as ownership and database from the fixture, which tests set
 * before they open one.
 */
#include "layer/queries.h"

#include "../geodatabase/version_helpers.h"
#include "support/test_service.h"
#include "test_layers.h"

namespace orvane::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

LayerQuery Where(std::string_view where, std::string_view user = "") {
  LayerQuery query;
  query.filter.where = where;
  query.userName = user;
  return query;
}

Ids IdsOf(const GraphicFeatureLayer& layer, const LayerQuery& query, const QueryRules& rules = {}) {
  return SearchIds(layer, PrepareQuery(layer, query, rules));
}

// Gives the text of the refusal, or "accepted" when the query passes. Only HResultError is caught,
// so another kind of exception fails the test by itself.
String RefusalOf(const GraphicFeatureLayer& layer, const LayerQuery& query, const QueryRules& rules = {}) {
  try {
    PrepareQuery(layer, query, rules);
    return "accepted";
  } catch (const HResultError& error) {
    return error.text;
  }
}

class LayerQueries : public LayerTest {
 protected:
  // The rows differ where the tests need it: "gold" stands only in the hidden field of rows 1 and
  // 3, "ann" and "ANN" differ only in case, row 3 has no shape, and the last creator contains a
  // quote.
  LayerQueries() {
    Class wanted("wells");
    wanted.Points().Text("name").FullText().Text("secret").FullText().Integer("depth").Date("dug").Tracked();
    table = db.Create(wanted);
    Add("old", "gold", 10, "ann", Point(0, 0));
    Add("new", "lead", 20, "bob", Point(100, 50));
    Add("dry", "gold", 30, "ANN", Variant::Null());
    Add("odd", "salt", 40, "o'neil", Point(300, 200));
  }

  void Add(const char* name, const char* secret, int32_t depth, const char* creator, const Variant& shape) {
    Insert(table, {{"name", name}, {"secret", secret}, {"depth", depth}, {"creator", creator}, {"shape", shape}});
  }

  // "secret" is hidden.
  ComPtr<GraphicFeatureLayer> Wells(std::string_view more = "") {
    return LayerOn("wells",
                   Format(R"("fields": [{"name": "secret", "visible": false}]%s%s)", more.empty() ? "" : ",", more));
  }

  ComPtr<ITable> table;
};

TEST_F(LayerQueries, NoTextOfAClientReachesAHiddenFieldOrASecondStatement) {
  const auto wells = Wells();
  // The attempts that leave the condition alone keep "1=1", so they are refused for their own
  // change and not for lack of criteria. The unbalanced one matters because, put in parentheses,
  // it would read (1=1) OR (1=1) and step out of the conditions joined to it by AND.
  const std::pair<const char*, void (*)(LayerQuery&)> attempts[] = {
      {"where", [](LayerQuery& q) { q.filter.where = "secret = 'gold'"; }},
      {"qualified", [](LayerQuery& q) { q.filter.where = "wells.secret = 'gold'"; }},
      {"subquery", [](LayerQuery& q) { q.filter.where = "name IN (SELECT secret FROM wells)"; }},
      {"statement", [](LayerQuery& q) { q.filter.where = "1=1; DROP TABLE wells"; }},
      {"unbalanced", [](LayerQuery& q) { q.filter.where = "1=1) OR (1=1"; }},
      {"definition", [](LayerQuery& q) { q.definitionExpression = "secret = 'gold'"; }},
      {"field", [](LayerQuery& q) { q.filter.subFields = "name, secret"; }},
      {"alias", [](LayerQuery& q) { q.filter.subFields = "UPPER(secret) AS name"; }},
      {"order", [](LayerQuery& q) { q.filter.orderBy = "secret DESC"; }},
      {"order text", [](LayerQuery& q) { q.filter.orderBy = "1;DROP TABLE x"; }},
      {"key", [](LayerQuery& q) { q.filter.keyField = "secret", q.filter.keys = {"gold"}; }},
      {"text field", [](LayerQuery& q) { q.filter.text = {{1, "gold", "", {"secret"}}}; }},
      {"text condition", [](LayerQuery& q) { q.filter.text = {{1, "", "secret = 'gold'", {}}}; }},
  };
  for (const auto& [name, change] : attempts) {
    LayerQuery query = Where("1=1");
    change(query);
    // One and the same text answers all attempts, so the refusal does not tell whether a hidden
    // field exists.
    EXPECT_EQ(RefusalOf(*wells, query), "Invalid query") << name;
  }
}

TEST_F(LayerQueries, AllFieldsAreThePublishedOnes) {
  const auto wells = Wells();
  for (const char* all : {"*", "", " * "}) {
    LayerQuery query = Where("1=1");
    query.filter.subFields = all;
    const ComPtr<ICursor> rows = QueryCursor(*wells, query);
    EXPECT_EQ(rows->Find("secret"), -1) << all;
    EXPECT_GE(rows->Find("shape"), 0) << all;
  }
  // No field list and "*" both mean the visible indexed fields. Searching for "gold" therefore
  // finds nothing, although rows 1 and 3 hold it in the hidden field, while "dry" finds row 3 by
  // its name.
  for (const std::vector<String>& indexed : {std::vector<String>{}, {"*"}}) {
    LayerQuery query;
    query.filter.text = {{1, "gold", "", indexed}};
    EXPECT_THAT(IdsOf(*wells, query), IsEmpty());
    query.filter.text[0].text = "dry";
    EXPECT_THAT(IdsOf(*wells, query), ElementsAre(3));
  }
}

TEST_F(LayerQueries, OddColumnNamesAreListedAndOpenNoHiddenOnes) {
  const auto foreign = TestGeodatabase::Foreign(
      ForeignTable("odd", R"("a.b" TEXT, b TEXT, "first name" TEXT, "order" TEXT)") +
      R"(INSERT INTO odd("a.b", b, "first name", "order") VALUES ('hidden', 'shown', 'Ann', 'x');)");
  database = foreign.Path();
  const auto odd = TableOn("odd", R"("fields": [{"name": "a.b", "visible": false}])");
  // The quoted name is not taken for the hidden column but for column b, as the lists below show.
  // The condition thus compares 'shown' with 'hidden' and finds no row, instead of being refused.
  EXPECT_THAT(IdsOf(*odd, Where(R"("a.b" = 'hidden')")), IsEmpty());

  const std::pair<const char*, const char*> lists[] = {
      {"first name,order", "Ann|x"}, {R"("a.b", "order")", "shown|x"}, {R"(UPPER("a.b") AS loud, b)", "SHOWN|shown"}};
  for (const auto& [list, expected] : lists) {
    LayerQuery query = Where("1=1");
    query.filter.subFields = list;
    const ComPtr<ICursor> rows = QueryCursor(*odd, query);
    const Cell* row = rows->Next();
    ASSERT_TRUE(row) << list;
    EXPECT_EQ(Format("%s|%s", row[0].View(), row[1].View()), expected);
  }
}

TEST_F(LayerQueries, OwnershipAndDefinitionHoldWhateverIsAsked) {
  ownership = {.enabled = true, .othersMayDelete = false, .othersMayUpdate = true, .othersMayQuery = false};
  const auto wells = Wells(R"("definition": "secret <> 'lead'")");
  // The creator is compared without regard to case, which gives ann rows 1 and 3. Bob owns only
  // row 2, which the definition removes, and no user at all owns nothing. A quote in a user name
  // stays part of the name: o'neil finds row 4, while the last name matches no creator.
  const std::tuple<const char*, const char*, Ids> cases[] = {
      {"1=1 OR 1=1", "ann", {1, 3}},
      {"", "ann", {1, 3}},
      {"1=1", "bob", {}},
      {"1=1", "", {}},
      {"creator = CURRENT_USER", "o'neil", {4}},
      {"1=1", "x' OR '1'='1", {}},
  };
  for (const auto& [where, user, expected] : cases) EXPECT_EQ(IdsOf(*wells, Where(where, user)), expected) << user;

  // Others may update but not delete, so ann reaches row 4 for an update only. The definition
  // still keeps row 2 out of both.
  EXPECT_THAT(IdsOf(*wells, Where("1=1", "ann"), {.access = Access::Update}), ElementsAre(1, 3, 4));
  EXPECT_THAT(IdsOf(*wells, Where("1=1", "ann"), {.access = Access::Delete}), ElementsAre(1, 3));
  // Edits by id need no condition and pass over the definition, so bob can delete his row 2 until
  // the setting below brings the definition back.
  EXPECT_THAT(IdsOf(*wells, Where("", "bob"), EditByIdRules(Access::Delete)), ElementsAre(2));
  wells->settings.enforceDefinitionQueryDuringEdit = true;
  EXPECT_THAT(IdsOf(*wells, Where("", "bob"), EditByIdRules(Access::Delete)), IsEmpty());

  // For the administrator the ownership condition falls away and the definition alone decides,
  // which leaves out row 2.
  const As owner(kAdministrator);
  EXPECT_THAT(IdsOf(*wells, Where("1=1", "root")), ElementsAre(1, 3, 4));
}

TEST_F(LayerQueries, AllRowsMustBeAskedFor) {
  constexpr char kRefusal[] = "Operation without query criteria is not allowed.";
  const auto wells = Wells();
  EXPECT_EQ(RefusalOf(*wells, Where(" ")), kRefusal);

  LayerQuery timed;
  ASSERT_OK(CreateTimeValue(Date(40000), Date(40001), timed.filter.time.Out()));
  // This layer has no time field, so the time restricts nothing. That is enough for reading, which
  // returns all four rows, but does not count as a criterion for deleting.
  EXPECT_THAT(IdsOf(*wells, timed), ElementsAre(1, 2, 3, 4));
  EXPECT_EQ(RefusalOf(*wells, timed, {.access = Access::Delete}), kRefusal);

  // Noon on 6 July 2009 is day 40000.5, inside the span from 40000 to 40001. With a start field
  // the time does restrict, so the delete is accepted and reaches only row 2; the other rows have
  // no date.
  test::Update(table, 2, {{"dug", "2009-07-06T12:00:00Z"}});
  EXPECT_THAT(IdsOf(*Wells(R"("time": {"start": "dug"})"), timed, {.access = Access::Delete}), ElementsAre(2));
  // A definition counts as a criterion too, so even an empty query passes.
  EXPECT_THAT(IdsOf(*Wells(R"("definition": "depth > 25")"), {}), ElementsAre(3, 4));
}

TEST_F(LayerQueries, LongConditionsSurviveBeingWrittenAnew) {
  String where = "depth = 20";
  // This makes 801 terms joined by OR, of which only the first matches a row. Joining them with
  // the definition must not fail on their number or depth.
  for (int depth = 100; depth < 900; ++depth) where += Format(" OR depth = %d", depth);
  EXPECT_THAT(IdsOf(*Wells(R"("definition": "depth > 0")"), Where(where)), ElementsAre(2));
}

TEST_F(LayerQueries, PagesTellWhetherMoreIsLeft) {
  const auto wells = Wells();
  // Descending depth puts the ids in the order 4, 3, 2, 1. The first page leaves row 1 over; the
  // second ends exactly with the last row, so a full page alone does not mean that more is left. A
  // count of -1 sets no limit.
  const std::tuple<int64_t, int64_t, Ids, bool> pages[] = {
      {0, 3, {4, 3, 2}, true}, {2, 2, {2, 1}, false}, {0, -1, {4, 3, 2, 1}, false}};
  for (const auto& [offset, count, expected, more] : pages) {
    LayerQuery query = Where("1=1");
    query.filter.orderBy = "depth DESC";
    query.filter.offset = offset;
    query.filter.count = count;
    const IdPage page = QueryIDs(*wells, query);
    const DataObjects objects = Query(*wells, query, {.maxRecordCount = 10});
    EXPECT_EQ(page.ids, expected);
    EXPECT_EQ(objects.objects.size(), expected.size());
    EXPECT_EQ(page.exceeded, more);
    EXPECT_EQ(objects.exceeded, more);
  }
}

TEST_F(LayerQueries, OnlyPlainDataIsCountedByEstimate) {
  // A stored count far from the real four rows shows which way the number was found: 777 is the
  // estimate, anything else was counted. Ids, a definition or ownership each force counting, even
  // with the condition that otherwise allows the estimate.
  db.Sql("UPDATE kelvo_class_state SET row_count = 777");
  LayerQuery named = Where("9999=9999");
  named.filter.ids = IdSet{1, 2};
  EXPECT_EQ(GetCount(*Wells(), Where("9999 = 9999")), 777);
  EXPECT_EQ(GetCount(*Wells(), Where("1=1")), 4);
  EXPECT_EQ(GetCount(*Wells(), named), 2);
  EXPECT_EQ(GetCount(*Wells(R"("definition": "depth > 15")"), Where("9999=9999")), 3);
  ownership = {.enabled = true, .othersMayQuery = false};
  EXPECT_EQ(GetCount(*Wells(), Where("9999=9999", "bob")), 1);
}

TEST_F(LayerQueries, TheExtentCoversTheShapesInTheReferenceAskedFor) {
  const auto wells = Wells();
  LayerQuery query = Where("depth > 15");
  int64_t count = 0;
  Envelope extent = QueryExtent(*wells, query, &count);
  // Three rows are deeper than 15, but row 3 has no shape and is left out of the count as well as
  // of the extent.
  EXPECT_EQ(count, 2);
  EXPECT_EQ(Format("%g %g %g %g", extent.xMin, extent.yMin, extent.xMax, extent.yMax), "100 50 300 200");

  query.filter.outputReference = Reference(4326);
  extent = QueryExtent(*wells, query, &count);
  // An x of 300 metres is about 0.002695 degrees near the equator.
  EXPECT_NEAR(extent.xMax, 0.002695, 1e-6);
  EXPECT_EQ(extent.reference, query.filter.outputReference);

  extent = QueryExtent(*wells, Where("depth = 30"), &count);
  EXPECT_EQ(count, 0);
  EXPECT_TRUE(extent.IsEmpty());
}

TEST_F(LayerQueries, WithoutAReferenceShapesAreInTheMaps) {
  LoadMap(R"("spatialReference": 4326, "layers": [{"id": 0, "name": "wells", "source": "wells"}])");
  LayerQuery query;
  // The box is in degrees and holds only row 4, which lies at about 0.002695, 0.0018. The query
  // names no output reference, so the shape comes back in the map's.
  query.filter.geometry = ShapeOf(Box(0.002, 0.001, 0.003, 0.002));
  const DataObjects found = Query(*Started(0), query, {.maxRecordCount = 10});
  ASSERT_EQ(found.objects.size(), 1u);
  EXPECT_NEAR(found.objects[0].geometry->Get().Bounds().xMin, 0.002695, 1e-6);
}

TEST_F(LayerQueries, TheLogTellsWhatWasAssumedAndHowLongItTook) {
  ownership = {.enabled = true, .othersMayQuery = false};
  const auto wells = Wells();
  LayerQuery query;
  query.filter.geometry = ShapeOf(Box(0, 0, 2, 2));
  query.filter.geometry->reference = nullptr;
  // The capture starts after the layer is opened, so that only the query's own messages are in it.
  // They must be exactly these five, the three assumptions before the two timings.
  const CapturedLog log(5);
  QueryCursor(*wells, query);
  EXPECT_THAT(log.Texts(), ElementsAre(HasSubstr("as Output Spatial Referernce"), HasSubstr("has no username"),
                                       HasSubstr("on Filter Geometry"), HasSubstr("GetTableInVersionAndMoment()"),
                                       HasSubstr("Table::Search()")));
}

TEST_F(LayerQueries, AFailingRowIsNoEnd) {
  // The first row is a good point inside the box, the second a geometry of two bytes that cannot
  // be read. Taking the failure for the end of the rows would yield a plausible result with one
  // row, so all three functions must throw.
  const auto foreign =
      TestGeodatabase::Foreign(ForeignFeatures("wells", "POINT", "name TEXT") +
                               Format("INSERT INTO wells(geom) VALUES (%s), (x'4750')", ShapeLiteral(Point(1, 1))));
  database = foreign.Path();
  const auto wells = LayerOn("wells");
  LayerQuery query;
  query.filter.geometry = ShapeOf(Box(0, 0, 2, 2));
  EXPECT_THROW(QueryIDs(*wells, query), HResultError);
  EXPECT_THROW(QueryExtent(*wells, query), HResultError);
  EXPECT_THROW(Query(*wells, query, {.maxRecordCount = 10}), HResultError);
}

}  // namespace
}  // namespace orvane::test
