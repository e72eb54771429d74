/*
 * Runs searches and analyses and compares the rows, their order and the failures with expected
 * values. Most tests of the program's own classes share five wells, and a table of filters is run
 * on their present state and again on a past one, with both kinds of cursor. The foreign tests
 * fill files by plain SQL with values that do not fit their columns, and check that conditions,
 * sorting, grouping and reading agree on what such values mean. Cursors are also tested while
 * other work goes on beside them. The last tests cover the filter as an object, the JSON form of
 * text searches and the set of ids.
 */
#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "base/deadline.h"
#include "base/log.h"
#include "com/persist.h"
#include "com/stream.h"
#include "geodatabase/history.h"
#include "geodatabase/work.h"
#include "geometry/projection.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Optional;

using Change = std::function<void(QueryFilter&)>;

// Starts from a fresh default filter at each call, so one case cannot leave criteria behind for
// the next.
QueryFilter Filter(const Change& change) {
  QueryFilter filter;
  change(filter);
  return filter;
}

// Without a reference the numbers are taken in the coordinates of the searched table.
Shape Window(double xMin, double yMin, double xMax, double yMax, ISpatialReference* reference = nullptr) {
  return EnvelopeShape({xMin, yMin, xMax, yMax, reference});
}

// Fills the members by position: kind, text, an empty expression, fields. An empty list of fields
// leaves the choice to the search.
TextSearch Words(String text, std::vector<String> fields = {}, int32_t kind = TextSearch::kWords) {
  return {kind, std::move(text), {}, std::move(fields)};
}

// Gives one text per row in the order of the cursor, with "|" between several fields, so the
// callers check order as well as content.
std::vector<String> Found(ITable* table, const QueryFilter& filter, bool recycling, std::string_view fields = "name") {
  return Rows(table->Search(filter, recycling), fields);
}

constexpr char kKnownGuid[] = "{0A1B2C3D-0000-4000-8000-00000000000F}";

// Five wells with ids 1 to 5 in the order of insertion. The expected results rest on their values:
// depths 30, 10, 30, 20 and none, one flow, three notes and four points.
class SearchTest : public ::testing::Test {
 protected:
  SearchTest() {
    Insert(wells, {{"name", "a"}, {"depth", 30}, {"note", "Old mill"}, {"shape", Point(0, 0)}, {"flow", 0.5}});
    Insert(wells, {{"name", "b"}, {"depth", 10}, {"note", "Café OR mill"}, {"shape", Point(10, 0)}});
    Insert(wells,
           {{"name", "c"}, {"depth", 30}, {"note", "Miller's"}, {"shape", Point(10, 10)}, {"global_id", kKnownGuid}});
    Insert(wells, {{"name", "d"}, {"depth", 20}, {"shape", Point(1, 9)}});
    // Has a name and nothing else, which tests nulls: no window finds it, and it comes last when
    // depths descend.
    Insert(wells, {{"name", "e"}});
  }

  // Must stay above `wells`, whose initialiser uses it. Both exist by the time the body of the
  // constructor inserts the rows.
  TestGeodatabase town;
  // Archiving is switched on so that a test can open the table at an earlier moment.
  ComPtr<ITable> wells =
      town.Create(Class("wells").Points().Text("name").Integer("depth").Double("flow").Text("note").FullText().History(
          Registration::ArchivingOnly));
};

// In the tree a depth is a fraction, and so is half of it; the column holds whole numbers.
TEST_F(SearchTest, PartsOfAConditionHoldTogetherAndForTheTypesOfTheColumns) {
  const auto found = [&](const char* tree, FieldType typeOfDepth, const char* text) {
    // The type given here is the one the tree is read with, and it may differ from the column's
    // real type.
    const ExpressionPtr read = ParseSql(tree, SqlKind::Where, {{.name = "depth", .type = typeOfDepth}});
    return Found(wells, {.where = And(read, text)}, true);
  };
  EXPECT_THAT(found("depth >= 20", FieldType::Integer, "name <> 'b'"), ElementsAre("a", "c", "d"));
  // The column is an integer, so 30 / 20 gives 1 in the database and 1.5 is not reached by a row,
  // although the tree was read with a fractional depth.
  EXPECT_THAT(found("depth / 20 = 1.5", FieldType::Double, ""), IsEmpty());
  // A depth of 20 also gives 1; the condition in text form is what removes well "d".
  EXPECT_THAT(found("depth / 20 = 1", FieldType::Double, "depth > 20"), ElementsAre("a", "c"));
}

struct SearchCase {
  const char* what;
  Change change;
  std::vector<String> names;
};

// An empty list of ids or keys finds nothing, unlike a list that was not set. The triangle lies
// below y = x + 1, so "d" at (1, 9) is inside its box but not in it. In "together" the OR must be
// bracketed, or "a" would pass by its depth alone. For the page, "b", "d" and "a" pass in order of
// depth, and skipping one leaves "d": rows have to be cut after the exact test of shapes.
const SearchCase kSearchCases[] = {
    {"all", [](auto&) {}, {"a", "b", "c", "d", "e"}},
    {"where", [](auto& f) { f.where = "depth > 15 OR name = 'e'"; }, {"a", "c", "d", "e"}},
    {"ids", [](auto& f) { f.ids = {4, 2, 99}; }, {"b", "d"}},
    {"no ids", [](auto& f) { f.ids.emplace(); }, {}},
    {"number keys", [](auto& f) { f.keyField = "DEPTH", f.keys = {"20", "10", "x"}; }, {"b", "d"}},
    {"fraction keys", [](auto& f) { f.keyField = "flow", f.keys = {"0.5", "x"}; }, {"a"}},
    {"GUID in any form",
     [](auto& f) { f.keyField = "global_id", f.keys = {"0a1b2c3d-0000-4000-8000-00000000000f"}; },
     {"c"}},
    {"no keys", [](auto& f) { f.keyField = "name"; }, {}},
    {"window", [](auto& f) { f.geometry = Window(5, -1, 11, 11); }, {"b", "c"}},
    {"window over all", [](auto& f) { f.geometry = Window(-5, -5, 50, 50); }, {"a", "b", "c", "d"}},
    {"exact behind the index",
     [](auto& f) { f.geometry = ShapeOf(Polygon({{{-2, -1}, {11, -1}, {11, 12}}})); },
     {"a", "b", "c"}},
    {"window in degrees", [](auto& f) { f.geometry = Window(0.00005, -1, 1, 1, Reference(4326)); }, {"b", "c"}},
    {"whole world", [](auto& f) { f.geometry = Window(-180, -90, 180, 90, Reference(4326)); }, {"a", "b", "c", "d"}},
    {"words", [](auto& f) { f.text = {Words("MILL")}; }, {"a", "b"}},
    {"all words, no operators", [](auto& f) { f.text = {Words("cafe OR \"mill", {"note"})}; }, {"b"}},
    {"any word", [](auto& f) { f.text = {{TextSearch::kWords, "nowhere mill", "", {}, true}}; }, {"a", "b"}},
    {"beginnings", [](auto& f) { f.text = {Words("mill", {"*"}, TextSearch::kPrefix)}; }, {"a", "b", "c"}},
    {"words without index", [](auto& f) { f.text = {Words("D", {"name", "note"})}; }, {"d"}},
    {"together",
     [](auto& f) { f.where = "depth = 30 OR depth = 10", f.ids = {2, 3, 4}, f.geometry = Window(0, 5, 20, 20); },
     {"c"}},
    {"ties by id", [](auto& f) { f.orderBy = "depth DESC"; }, {"a", "c", "d", "b", "e"}},
    {"page of what passes",
     [](auto& f) { f.geometry = Window(0, -1, 10, 9.5), f.orderBy = "depth", f.offset = 1, f.count = 1; },
     {"d"}},
    {"one more", [](auto& f) { f.count = 2, f.oneMore = true; }, {"a", "b", "c"}},
    {"offset alone", [](auto& f) { f.offset = 4, f.oneMore = true; }, {"e"}},
};

// A recycling cursor reuses its row and the other kind does not; the results must be the same.
TEST_F(SearchTest, CriteriaOrderAndPageHoldForEveryKindOfCursor) {
  for (const SearchCase& test : kSearchCases) {
    for (bool recycling : {true, false}) {
      EXPECT_THAT(Found(wells, Filter(test.change), recycling), ElementsAreArray(test.names)) << test.what;
    }
  }
}

TEST_F(SearchTest, APastMomentIsSearchedAlikeThoughTheIndexesHaveMovedOn) {
  // Taken before the edits. Afterwards the indexes describe the new state: "mill" now stands in
  // the note of "d", "a" has moved and "b" is gone, yet the expected names do not change.
  const Moment then = town->GetMoment();
  Update(wells, 1, {{"note", "gone"}, {"shape", Point(7, 7)}});
  Update(wells, 4, {{"note", "mill"}, {"shape", Point(500, 500)}});
  Delete(wells, 2);
  // The filters and expected names are those of the present-day test, so a past search that
  // trusted the current indexes would miss "b" or find "d" by its new note.
  const ComPtr<ITable> past = OpenTableAt(wells, "", then);
  for (const SearchCase& test : kSearchCases) {
    for (bool recycling : {true, false}) {
      EXPECT_THAT(Found(past, Filter(test.change), recycling), ElementsAreArray(test.names)) << test.what;
    }
  }
}

TEST_F(SearchTest, RefusesWhatItCannotSearchBy) {
  // Covers a second statement, a subquery among the columns, a function in the order, a field name
  // with a quote in it, keys without a key field, and a text search in a number field.
  const std::pair<Change, HRESULT> cases[] = {
      {[](auto& f) { f.where = "1=1; DROP TABLE wells"; }, E_INVALID_SQL},
      {[](auto& f) { f.subFields = "(SELECT sql FROM sqlite_master) AS x"; }, E_INVALID_SQL},
      {[](auto& f) { f.orderBy = "random()"; }, E_INVALID_SQL},
      {[](auto& f) { f.keyField = "name\" OR 1 --"; }, E_NO_SUCH_FIELD},
      {[](auto& f) { f.keys = {"a"}; }, E_NO_SUCH_FIELD},
      {[](auto& f) { f.text = {Words("x", {"depth"})}; }, E_NO_SUCH_FIELD},
  };
  for (const auto& [change, expected] : cases) {
    // Fails in `Search` itself, before a row is requested.
    EXPECT_EQ(Guarded([&] { wells->Search(Filter(change)); }), expected);
  }
}

TEST_F(SearchTest, StepGivesTheListedColumnsAndTheIdUnseen) {
  // Mixes a field in other capitals with a calculated column that gets its name from the alias.
  const ComPtr<ICursor> cursor = wells->Search({.where = "depth = 20", .subFields = "NAME, depth * 2 AS twice"});
  ASSERT_EQ(cursor->GetFields().Count(), 2);
  int64_t id = 0;
  // The id comes through the argument even though it is not among the listed columns, and the
  // count above must not include it.
  const Cell* row = cursor->Next(&id);
  ASSERT_TRUE(row);
  EXPECT_EQ(id, 4);
  EXPECT_EQ(row[cursor->Find("name")].View(), "d");
  EXPECT_EQ(row[cursor->Find("twice")].i, 40);
  // Asked again after the end, the cursor must answer the same instead of starting over.
  EXPECT_FALSE(cursor->Next());
  EXPECT_FALSE(cursor->Next());
}

TEST_F(SearchTest, CountIgnoresThePageAndHeedsDistinct) {
  QueryFilter filter{.subFields = "depth", .orderBy = "depth DESC", .count = 2};
  // Counts what the criteria let through, so the page of 2 plays no part.
  EXPECT_EQ(wells->Count(filter), 5);
  filter.distinct = true;
  // Three depths and the missing one make four distinct values.
  EXPECT_EQ(wells->Count(filter), 4);
  EXPECT_THAT(Found(wells, filter, false, "depth"), ElementsAre("30", "20"));

  const ComPtr<IRow> value = wells->Search(filter, false)->NextRow();
  ASSERT_TRUE(value);
  // A distinct value may stand for several rows, so there is no row it could be stored in.
  EXPECT_EQ(Guarded([&] { value->Store(); }), E_NO_SUCH_ROW);
}

TEST_F(SearchTest, RowsComeInTheOutputReferenceAndAreStoredInTheirOwn) {
  const ComPtr<ICursor> cursor = wells->Search({.ids = IdSet{2}, .outputReference = Reference(4326)}, false);
  EXPECT_TRUE(cursor->GetProjector());
  const ComPtr<IRow> row = cursor->NextRow();
  ASSERT_TRUE(row);
  Shape shape = row->GetShape().value();
  // The point is stored at x = 10 metres. Divided by the radius of 6378137 and turned into
  // degrees, that is 0.0000898315.
  EXPECT_NEAR(shape.VertexAt(0).x, 8.98315e-5, 1e-9);
  // Moves by its own x and so doubles it while still in degrees. After storing, the well must
  // stand at 20 metres: `Store` has to project back into the reference of the table.
  shape.Move(shape.VertexAt(0).x, 0);
  row->PutShape(shape);
  row->Store();
  EXPECT_NEAR(ShapeOf(ValueOf(wells, 2, "shape")).VertexAt(0).x, 20, 1e-6);
}

TEST_F(SearchTest, ARowWithoutAPlaceInTheOutputReferenceShowsNoShape) {
  const ComPtr<ITable> poles = town.Create(Class("poles").Points(4326));
  // There is no latitude of 95 degrees, so the point can be stored in the table but not projected.
  Insert(poles, {{"shape", Point(9, 95)}});
  const ComPtr<IRow> row = poles->Search({.outputReference = Reference(3857)}, false)->NextRow();
  // The failure stays with the shape: the row still comes, and both ways of reading the field
  // report nothing.
  EXPECT_FALSE(row->GetShape().has_value());
  EXPECT_TRUE(row->GetValue(row->GetFields().Find("shape")).IsNothing());
}

TEST_F(SearchTest, AUnitOfWorkEndsARunningSearchWithAFailure) {
  // Left standing on its first row, so that its statement is still open when the work starts.
  const ComPtr<ICursor> running = wells->Search();
  const Cell* row = running->Next();
  ASSERT_TRUE(row);
  // Another writer has moved the file on, so the running search would make the write lock unreachable.
  const ComPtr<ITable> theirs = town.Connect()->OpenTable("wells");
  Delete(theirs, 5);
  EditGuard work(town.Get());
  work.Start();
  // The cells were handed out before the search was ended and must still be readable, so their
  // contents have to be kept when the statement goes.
  EXPECT_EQ(row[running->Find("name")].View(), "a");
  // Asked twice, because a cursor that reported a plain end the second time would make a partial
  // result look complete.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Guarded([&] { running->Next(); }), E_ABORT);
}

TEST_F(SearchTest, WhoeverMayEndTheWorkIsAskedAfterEachLongCall) {
  struct : WorkWatch {
    // Agrees twice and refuses the third time.
    bool MayGoOn(int64_t) noexcept override { return ++asked < 3; }
    int asked = 0;
  } watch;
  const DeadlineScope limits({.watch = &watch});
  // The text of 100,000 characters makes the calls on each row long, and no length is below 0, so
  // without the refusal all five rows would be examined.
  const QueryFilter filter{.where = "CHAR_LENGTH(CONCAT(name, '" + String(100'000, 'x') + "')) < 0"};
  EXPECT_EQ(Guarded([&] { Found(wells, filter, true); }), E_ABORT);
  // Exactly 3 shows two things: the question was put after the long calls, and it was not repeated
  // once the answer was no.
  EXPECT_EQ(watch.asked, 3);
}

TEST_F(SearchTest, TwoCursorsOfOneStatementDoNotDisturbEachOther) {
  const ComPtr<ICursor> outer = wells->Search();
  const ComPtr<IRow> row = outer->NextRow();
  ASSERT_TRUE(row);
  // More statements than the store keeps.
  for (String where = "depth = 0"; where.size() < 7000; where += " OR depth = 0") {
    // Each pass adds 13 characters to the condition, from 9 up to 6990, which makes 538 different
    // statements while `outer` is still in use.
    Found(wells, Filter([&](auto& f) { f.where = where; }), true);
  }
  // The same search as `outer`, run to its end while that one stands on its first row. If both
  // shared one running statement, `outer` would lose its place.
  EXPECT_EQ(Found(wells, {}, true).size(), 5u);
  EXPECT_THAT(Rows(outer, "name"), ElementsAre("b", "c", "d", "e"));
}

TEST_F(SearchTest, RestrictTurnsGlobalIdsIntoIdsAndDropsWhatIsOutside) {
  // Well 2 exists but is 10 deep, 77 does not exist, and the first global id belongs to well 3.
  Selection selection{wells, {1, 2, 77}, {kKnownGuid, "{00000000-0000-4000-8000-000000000001}"}};
  Restrict(selection, {.where = "depth = 30"});
  EXPECT_EQ(selection.ids, IdSet({1, 3}));
  // Global ids that were found have become ids and the unknown one is dropped, so the list has
  // nothing left to hold.
  EXPECT_THAT(selection.globalIds, IsEmpty());
}

TEST_F(SearchTest, Analyses) {
  const auto measure = [](String kind, String expression, String partitionBy = {}, String orderBy = {}) {
    Measure made;
    // The name "x" is the same for all measures, which lets the table below read them by one
    // column name.
    made.kind = kind, made.expression = expression, made.name = "x", made.partitionBy = partitionBy,
    made.orderBy = orderBy;
    return made;
  };
  // The share lies between 0 and 1. With `discrete` the answer is a value that occurs; otherwise
  // it is interpolated.
  const auto percentile = [&](double share, bool discrete, String orderBy = {}) {
    Measure made = measure("percentile", "depth", "", orderBy);
    made.value = share, made.discrete = discrete;
    return made;
  };
  const auto of = [](
                      std::vector<Measure> measures, const std::function<void(Analysis&)>& change = [](auto&) {}) {
    Analysis what;
    what.measures = std::move(measures);
    change(what);
    return what;
  };
  // The missing depth is skipped: 31 + 11 + 31 + 21 = 94 and 90 / 4 = 22.5. The middle of 10, 20,
  // 30, 30 is 25 interpolated and 20 discrete, or 30 when descending. The variance of 1, 2, 3, 4,
  // 0 is 10 / 4 = 2.5 and must survive the added 1000000000, whose square exceeds what a double
  // holds exactly. A single value has no deviation, hence null.
  const struct {
    Analysis what;
    const char* columns;
    // Rank and row number give a value per well instead of one per group. Wells "a" and "c" share
    // rank 1, so "d" is 3rd and not 2nd.
    std::vector<String> rows;
  } cases[] = {
      {of({measure("count", "*")}), "x", {"5"}},
      {of({measure("count", "DISTINCT depth")}), "x", {"3"}},
      {of({measure("sum", "depth + 1")}), "x", {"94"}},
      {of({measure("avg", "depth")}), "x", {"22.5"}},
      {of({measure("max", "name")}), "x", {"e"}},
      {of({measure("var", "1000000000 + MOD(object_id, 5)")}), "x", {"2.5"}},
      {of({measure("stddev", "flow")}), "x", {"null"}},
      {of({percentile(0.5, false)}), "x", {"25"}},
      {of({percentile(0.5, true)}), "x", {"20"}},
      {of({percentile(0.5, true, "DESC")}), "x", {"30"}},
      {of({measure("count", "")}, [](auto& a) { a.groupBy = {"depth"}; }),
       "depth, x",
       {"null|1", "10|1", "20|1", "30|2"}},
      {of({}, [](auto& a) { a.groupBy = {"depth / 20 AS band"}, a.having = "COUNT(note) > 1 AND MIN(name) = 'a'"; }),
       "band",
       {"1"}},
      {of({measure("count", "")},
          [](auto& a) { a.groupBy = {"depth"}, a.resultWhere = "x = 1", a.orderBy = "depth DESC", a.count = 2; }),
       "depth",
       {"20", "10"}},
      {of({measure("rank", "", "", "depth DESC")}), "x", {"1", "4", "1", "3", "5"}},
      {of({measure("rowNumber", "", "depth", "name DESC")}), "x", {"2", "1", "1", "1", "1"}},
      {of({measure("var", "object_id", "depth")}), "x", {"2", "null", "2", "null", "null"}},
  };
  for (const auto& test : cases) {
    // The distance from the start of the array tells which case failed.
    EXPECT_THAT(Rows(wells->Analyse(test.what), test.columns), ElementsAreArray(test.rows)) << &test - cases;
  }

  // Leaves "b" at (10, 0) and "d" at (1, 9), whose common box runs from (1, 0) to (10, 9).
  const ComPtr<ICursor> cursor = wells->Analyse(of({measure("extent", "")}), {.where = "depth < 30"});
  const Shape box = cursor->NextRow()->GetShape().value();
  EXPECT_TRUE(SameCoordinates(box, PolygonShape({1, 0, 10, 9, nullptr})));

  // The kind of a measure is checked against known ones and is not passed on as the name of an SQL
  // function.
  EXPECT_EQ(Guarded([&] { wells->Analyse(of({measure("load_extension", "name")})); }), E_INVALIDARG);
  EXPECT_EQ(Guarded([&] { wells->Analyse(of({measure("sum", "name")})); }), E_INVALID_SQL);
  EXPECT_EQ(Guarded([&] { wells->Analyse(of({percentile(1.5, false)})); }), E_INVALIDARG);
}

// The four times stand for 07:00, 09:00, 09:00 and 12:00 in UTC. Compared as text, the last would
// come first.
TEST(TimestampOffsetTest, IsComparedByItsInstantInAnalysesAndDistinctValues) {
  TestGeodatabase file;
  const auto calls = file.Create(Class("calls").Add("at", FieldType::TimestampOffset));
  for (const char* at : {"2020-05-01T12:00:00+05:00", "2020-05-01T09:00:00+00:00", "2020-05-01T10:00:00+01:00",
                         "2020-05-01T08:00:00-04:00"}) {
    Insert(calls, {{"at", at}});
  }
  Analysis what;
  what.measures = {{.kind = "min", .expression = "at", .name = "first"},
                   {.kind = "max", .expression = "at", .name = "last"}};
  ComPtr<ICursor> cursor = calls->Analyse(what);
  const Cell* row = cursor->Next();
  ASSERT_TRUE(row);
  // The earliest moment is returned as it was written, with its local time of 12:00, not converted
  // to UTC.
  EXPECT_THAT(String(row[0].View()), HasSubstr("T12:00"));
  EXPECT_THAT(String(row[1].View()), HasSubstr("T08:00"));

  what = {.measures = {{.kind = "count", .name = "n"}}, .groupBy = {"at"}};
  cursor = calls->Analyse(what);
  // Two spellings of 09:00 fall into one group, which leaves three groups in the order of their
  // moments.
  EXPECT_THAT(Rows(cursor, "n"), ElementsAre("1", "2", "1"));
  EXPECT_EQ(calls->Count({.subFields = "at", .distinct = true}), 3);
}

TEST(ForeignSearchTest, ColumnsMayBeNamedTrueAndFalseWhereNoHistoryIsWanted) {
  const auto file = TestGeodatabase::Foreign(ForeignTable("answers", R"("true", "False" INTEGER)") +
                                             "INSERT INTO answers VALUES (1, 5, 2), (2, 7, 2), (3, 1, 1);");
  const auto answers = file.Open("answers");
  // Quotes make these words names and not truth values. The order refers to the measure, not to
  // the column of the same name: the sums 5 + 7 = 12 and 1 put the group of 2 first.
  const Analysis what = {.measures = {{.kind = "sum", .expression = "\"true\"", .name = "TRUE"}},
                         .groupBy = {"\"False\""},
                         .orderBy = "\"true\" DESC"};
  EXPECT_THAT(Rows(answers->Analyse(what), "False, TRUE"), ElementsAre("2|12", "1|1"));
  TableInfo wanted = *answers->Info();
  wanted.registration = Registration::ArchivingOnly;
  // Analysis works with such column names, but a history is refused for them.
  EXPECT_EQ(Guarded([&] { file->ChangeClass(answers, wanted); }), E_INVALIDARG);
}

TEST(ForeignSearchTest, DatesInSeveralFormsSortAndCountAsTheirMoments) {
  const auto file = TestGeodatabase::Foreign(ForeignTable("visits", "seen DATETIME") + R"(
      INSERT INTO visits(seen) VALUES('2020-05-01T10:00:00.500Z'), ('2020-05-01T10:00:00Z'), ('2020-05-01 10:00:00.000');)");
  const auto visits = file.Open("visits");
  // Rows 2 and 3 are the same moment and are ordered by id; row 1 is half a second later. As text,
  // the space in row 3 would put it first.
  EXPECT_THAT(Found(visits, Filter([](auto& f) { f.orderBy = "seen"; }), true, "fid"), ElementsAre("2", "3", "1"));
  EXPECT_EQ(Found(visits, Filter([](auto& f) { f.subFields = "seen", f.distinct = true; }), true, "seen").size(), 2u);
}

TEST(ForeignSearchTest, ValuesThatDoNotFitReadAsNullAndAreLoggedOnce) {
  const auto file =
      TestGeodatabase::Foreign(ForeignTable("odd", "n MEDIUMINT") + "INSERT INTO odd(n) VALUES('many'), (7), (x'00');");
  std::vector<String> lines;
  // The function refers to the local `lines`, so it has to be taken out again before the test
  // ends.
  SetLogSink([&](std::string_view line) { lines.emplace_back(line); });
  const std::vector<String> rows = Found(file.Open("odd"), {}, true, "n");
  SetLogSink({});
  EXPECT_THAT(rows, ElementsAre("null", "7", "null"));
  // Two values did not fit, but one line is written, and it names the table.
  EXPECT_THAT(lines, ElementsAre(HasSubstr("odd")));
}

TEST(ForeignSearchTest, WhatReadsAsNullIsNullInEveryCondition) {
  // Row 2 holds values that do not fit their columns and row 4 is mostly null. In row 1 the price
  // is 0.1 as a 32-bit number widened to 64 bits, in row 3 it is 0.1 itself. The index on `n` is
  // there because a search may go through it.
  const auto file = TestGeodatabase::Foreign(
      ForeignTable("rooms", "n INTEGER, price FLOAT, seen DATE, name TEXT, m INTEGER") +
      "INSERT INTO rooms VALUES(1, 3, 0.10000000149011612, '2024-05-01', 'a', 2), (2, '', 'n/a', '1,5', x'62', 'x'),"
      "(3, 5, 0.1, '2024-06-01', 'b', 5), (4, NULL, NULL, 20240501, NULL, NULL); CREATE INDEX by_n ON rooms(n);");
  const auto rooms = file.Open("rooms");
  // SQLite ranks text above numbers, so the empty text in row 2 would pass "n > 2" if compared as
  // stored. It has to act as null instead, also under NOT, where a null stays unknown and the row
  // stays out. Both forms of 0.1 must count as equal, whichever side they stand on.
  const std::pair<const char*, std::vector<String>> cases[] = {
      {"n > 2", {"1", "3"}},
      {"n <> 4", {"1", "3"}},
      {"NOT (n > 4)", {"1"}},
      {"NOT (n = 3)", {"3"}},
      {"n NOT IN (3, 4)", {"3"}},
      {"n NOT BETWEEN 1 AND 4", {"3"}},
      {"4 < n", {"3"}},
      {"n >= m", {"1", "3"}},
      {"n IS NULL", {"2", "4"}},
      {"n IS NOT NULL", {"1", "3"}},
      {"NOT (n IS NULL)", {"1", "3"}},
      {"price = 0.1", {"1", "3"}},
      {"price > 0.1 OR price < 0.1", {}},
      {"price <= 0.1 AND price >= 0.1", {"1", "3"}},
      {"0.1 < price OR 0.1 > price", {}},
      {"price BETWEEN 0.1 AND 0.1", {"1", "3"}},
      {"price IS NULL", {"2", "4"}},
      {"seen IS NULL", {"2", "4"}},
      {"seen IS NOT NULL", {"1", "3"}},
      {"name IS NULL", {"2", "4"}},
      {"name >= 'a'", {"1", "3"}},
  };
  for (const auto& [where, ids] : cases) {
    EXPECT_EQ(Found(rooms, Filter([&](auto& f) { f.where = where; }), true, "fid"), ids) << where;
  }
  for (const char* order : {"n DESC", "m DESC", "seen DESC"}) {
    // Values that read as null go to the end together with real nulls and are ordered by id there.
    EXPECT_THAT(Found(rooms, Filter([&](auto& f) { f.orderBy = order; }), true, "fid"), ElementsAre("3", "1", "2", "4"))
        << order;
  }
  const auto measure = [](const char* kind) { return Measure{.kind = kind, .expression = "n", .name = kind}; };
  // Works on 3 and 5 alone, so the average is 4 and the count is 2.
  EXPECT_THAT(Rows(rooms->Analyse({.measures = {measure("max"), measure("avg"), measure("count")}}), "max, avg, count"),
              ElementsAre("5|4|2"));
  const auto groups = [&](const char* field) {
    return Rows(rooms->Analyse({.measures = {{.kind = "count", .name = "k"}}, .groupBy = {field}}),
                Format("%s,k", field));
  };
  // The two stored forms of 0.1 make one group, and the unusable price joins the missing one.
  EXPECT_THAT(groups("price"), ElementsAre("null|2", "0.1|2"));
  EXPECT_THAT(groups("seen"), ElementsAre("null|2", "2024-05-01|1", "2024-06-01|1"));
}

TEST(ForeignSearchTest, AColumnThatIgnoresCaseDoesSoInEveryCondition) {
  const auto file = TestGeodatabase::Foreign(ForeignTable("streets", "name TEXT COLLATE NOCASE, former TEXT") +
                                             "INSERT INTO streets VALUES(1, 'Elm', 'elm'), (2, 'Oak', 'Ash')");
  const auto streets = file.Open("streets");
  // "Elm" equals "elm" by the rule of the column, so row 1 must drop out however the comparison is
  // written, including the one with a column that does respect case.
  for (const char* where : {"name <> 'elm'", "NOT name = 'elm'", "name NOT IN ('elm', 'ash')", "name <> former"}) {
    EXPECT_THAT(Found(streets, Filter([&](auto& f) { f.where = where; }), true, "fid"), ElementsAre("2")) << where;
  }
}

TEST(ForeignSearchTest, AColumnWithoutATypeHoldsWhatItHolds) {
  const auto file = TestGeodatabase::Foreign(
      ForeignTable("odd", "n, day") +
      "INSERT INTO odd VALUES(1, 12, '2024-05-01'), (2, '12', 'soon'), (3, 2.5, 7), (4, NULL, '2024-05-02 10:00:00');");
  const auto odd = file.Open("odd");
  // A column without a declared type is read as text, so the number 7 comes back as "7".
  EXPECT_THAT(Rows(odd, "day"), ElementsAre("2024-05-01", "soon", "7", "2024-05-02 10:00:00"));
  // The number 12 and the text '12' match either way of writing the value. Compared with a date,
  // 'soon' and 7 are not dates and drop out, which leaves row 4.
  const std::pair<const char*, std::vector<String>> cases[] = {
      {"n = 12", {"1", "2"}}, {"n = '12'", {"1", "2"}}, {"n IN (2.5, 7)", {"3"}},           {"n <> 12", {"3"}},
      {"n > 5", {"1", "2"}},  {"n IS NULL", {"4"}},     {"day > DATE '2024-05-01'", {"4"}}, {"day = 'soon'", {"2"}},
  };
  for (const auto& [where, ids] : cases) {
    EXPECT_EQ(Found(odd, Filter([&](auto& f) { f.where = where; }), true, "fid"), ids) << where;
  }
}

TEST(ForeignSearchTest, CountsOfAViewAreNumbersOnceThereIsSomethingToCount) {
  const auto file = TestGeodatabase::Foreign(
      ForeignTable("trees", "kind TEXT") +
      "CREATE VIEW totals AS SELECT kind, count(*) AS n, CAST(count(*) AS REAL) AS r FROM trees GROUP BY kind;"
      "INSERT INTO gpkg_contents(table_name, data_type) VALUES('totals', 'attributes');");
  const auto totals = file.Open("totals");
  // The view has no rows yet, so there is no value of `n` to judge by, while the CAST states the
  // type of `r`.
  EXPECT_EQ(totals->Info()->fields[2].type, FieldType::Double);
  file.Sql("INSERT INTO trees(kind) VALUES('oak'), ('oak'), ('elm')");
  // It looks again only now and then.
  for (int i = 0; i < 500 && totals->Info()->fields[1].type == FieldType::String; ++i) {
    // Waits 10 milliseconds at a time, up to about 5 seconds, and ends early once `n` is no longer
    // taken for text.
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    file->Refresh();
  }
  EXPECT_EQ(totals->Info()->fields[1].type, FieldType::BigInteger);
  EXPECT_THAT(Found(totals, Filter([](auto& f) { f.where = "n > 1"; }), true, "kind, n"), ElementsAre("oak|2"));
}

TEST(ForeignSearchTest, AMalformedShapeFailsTheSearchAndIsNamed) {
  const auto file = TestGeodatabase::Foreign(ForeignFeatures("sites", "POINT", "name TEXT") +
                                             "INSERT INTO sites(fid, name, geom) VALUES(1, hex(zeroblob(9999)), " +
                                             ShapeLiteral(Point(1, 1)) + "), (42, NULL, x'47500001E6100000010100');");
  // The window contains the point of row 1. Row 42 cannot be tested against it, since its bytes do
  // not form a shape.
  const ComPtr<ICursor> cursor = file.Open("sites")->Search({.geometry = Window(0, 0, 2, 2)});
  EXPECT_TRUE(cursor->Next());
  for (int i = 0; i < 2; ++i) {
    // The second call must fail like the first: neither an end of the rows nor a jump past the
    // broken one is acceptable.
    const HRESULT failure = Guarded([&] { cursor->Next(); });
    EXPECT_EQ(failure, E_INVALID_GEOMETRY);
    EXPECT_THAT(Explain(failure), HasSubstr("row 42 of sites"));
  }
  // SQLite has freed the bytes of the row before: whoever ends the search must not read them, as the sanitizer sees.
  EditGuard work(file.Get());
  work.Start();
}

TEST(ForeignSearchTest, AClassOfAnyShapesIsSearchedByType) {
  const auto file = TestGeodatabase::Foreign(ForeignFeatures("things", "GEOMETRY", "name TEXT"));
  const auto things = file.Open("things");
  Insert(things, {{"name", "point"}, {"geom", Point(1, 1)}});
  Insert(things, {{"name", "line"}, {"geom", Line({{0, 0}, {1, 1}})}});
  // The column admits several types, so the filter has to look at the shape of each row; the
  // declared type of the class cannot decide.
  EXPECT_THAT(Found(things, Filter([](auto& f) { f.geometryType = GeometryType::Polyline; }), true),
              ElementsAre("line"));
}

TEST(FilterTest, SurvivesAStreamAndIsClonedDeeply) {
  // The empty set of ids is there on purpose: it finds nothing, so it must not come back from the
  // stream as a set that is missing.
  const ComPtr<IQueryFilter> filter = MakeFilter({.where = "a = 1",
                                                  .count = 5,
                                                  .ids = IdSet(),
                                                  .geometry = Window(0, 1, 2, 3, Reference()),
                                                  .relation = SpatialRelation::Within,
                                                  .text = {Words("mill", {"note"})}});
  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  ASSERT_OK(SaveObject(filter, stream, false));
  // Writing leaves the position at the end, so reading needs it moved back to the start.
  ASSERT_OK(stream->Seek(0, SeekFrom::start));
  ComPtr<IQueryFilter> loaded;
  ASSERT_OK(LoadObject(stream, loaded.Out()));
  ComPtr<IClone> clone;
  ASSERT_OK(query<IClone>(loaded)->Clone(clone.Out()));
  // Changes the loaded filter after the copy was made. The coordinates are compared with the
  // original below, so a clone that shared the geometry would fail.
  loaded->Value().geometry->Move(5, 5);

  const QueryFilter& copy = query<IQueryFilter>(clone)->Value();
  EXPECT_EQ(copy.where, "a = 1");
  EXPECT_EQ(copy.ids, IdSet());
  EXPECT_EQ(copy.relation, SpatialRelation::Within);
  EXPECT_EQ(copy.text, filter->Value().text);
  EXPECT_TRUE(SameCoordinates(copy.geometry.value(), *filter->Value().geometry));
  EXPECT_TRUE(SameReference(copy.geometry->reference, Reference()));
}

TEST(FilterTest, ReadsFullTextSearches) {
  // The second entry has an expression alone, which leaves its text and its fields empty.
  EXPECT_THAT(
      ReadTextSearch(R"([{"onFields":["a","b"],"searchTerms":"mil","searchKind":"prefix"},{"sqlExpression":"n > 1"}])"),
      Optional(ElementsAre(Words("mil", {"a", "b"}, TextSearch::kPrefix), TextSearch{1, "", "n > 1", {}})));
  EXPECT_TRUE(ReadTextSearch(R"([{"searchTerms":"a b","searchOperator":"OR"}])").value().at(0).anyWord);
  // In turn: not an array, an entry that is no object, an unknown operator, an empty entry, an
  // unknown kind, and a field that is not a text. One bad entry makes the whole input unreadable.
  for (const char* json :
       {"{}", "[1]", R"([{"searchTerms":"a","searchOperator":"not"}])", "[{}]",
        R"([{"searchTerms":"a","searchKind":"fuzzy"}])", R"([{"searchTerms":"a","onFields":[1]}])"}) {
    EXPECT_EQ(ReadTextSearch(json), std::nullopt) << json;
  }
}

TEST(IdSetTest, HoldsEachIdOnceAscending) {
  // The repeated 5 is kept once and -3 is dropped, as ids below 1 are not expected in the result.
  // Adding 2 after 7 then requires an insertion in the middle.
  IdSet ids{5, 1, 5, -3};
  ids.Add(7);
  ids.Add(2);
  ids.Add(7);
  EXPECT_THAT(ids.Items(), ElementsAre(1, 2, 5, 7));
  EXPECT_TRUE(ids.Contains(2));
  EXPECT_FALSE(ids.Contains(9));
}

}  // namespace
}  // namespace kelvo::test
