// Random queries of the present, the past and a version. The judges are plain SQL on copies of the table, and GEOS on
// whole coordinates, where it makes no error.

#include <random>

#include "../geodatabase/version_helpers.h"
#include "base/text.h"
#include "geometry/detail/geos.h"
#include "geometry/encoding.h"
#include "support/seed.h"
#include "support/test_service.h"

namespace kelvo::test {
namespace {

constexpr int kRows = 80;

// As a client writes it, and as SQLite understands it.
struct Condition {
  String asked, judged;
};

constexpr std::pair<const char*, const char*> kConditions[] = {
    {"kind = %1", "kind = %1"},
    {"kind IN (%1, 3, NULL)", "kind IN (%1, 3, NULL)"},
    {"kind IS NULL", "kind IS NULL"},
    {"size > %1 / 2.0", "size > %1 / 2.0"},
    {"size BETWEEN kind AND %1", "size BETWEEN kind AND %1"},
    {"name LIKE 'b%%'", "name GLOB 'b*'"},
    {"UPPER(name) = 'AB'", "upper(name) = 'AB'"},
    {"seen < DATE '2024-05-0%1'", "seen < '2024-05-0%1'"},
    {"EXTRACT(DAY FROM seen) = %1", "CAST(strftime('%%d', seen) AS INTEGER) = %1"},
    {"COALESCE(kind, 0) + size > %1", "coalesce(kind, 0) + size > %1"},
    {"CASE WHEN kind > 2 THEN size ELSE kind END < %1", "CASE WHEN kind > 2 THEN size ELSE kind END < %1"}};

constexpr std::pair<const char*, char (*)(GEOSContextHandle_t, const GEOSGeometry*, const GEOSGeometry*)> kRelations[] =
    {{"intersects", GEOSIntersects_r},
     {"contains", GEOSContains_r},
     {"within", GEOSWithin_r},
     {"touches", GEOSTouches_r},
     {"overlaps", GEOSOverlaps_r}};

// The second is what SQLite makes of the rows of a group, which have their place by size and the count of sizes.
constexpr std::pair<const char*, const char*> kStatistics[] = {
    {R"("statisticType": "count")", "count(*)"},
    {R"("statisticType": "count", "field": "kind")", "count(kind)"},
    {R"("statisticType": "sum", "field": "size")", "sum(size)"},
    {R"("statisticType": "min", "field": "name")", "min(name)"},
    {R"("statisticType": "max", "field": "size * 2")", "max(size * 2)"},
    {R"("statisticType": "avg", "field": "kind")", "avg(kind)"},
    {R"("statisticType": "var", "field": "size")",
     "(sum(size * size) - sum(size) * sum(size) / count(size)) / nullif(count(size) - 1, 0)"},
    {R"("statisticType": "percentile", "value": 0.5, "field": "size")",
     "avg(size) FILTER (WHERE place IN ((sizes + 1) / 2, (sizes + 2) / 2))"},
    {R"("statisticType": "percentile", "value": 0.5, "discrete": true, "field": "size")",
     "max(size) FILTER (WHERE place = (sizes + 1) / 2)"}};

constexpr std::pair<const char*, const char*> kAnalytics[] = {
    {R"("analyticType": "rowNumber", "orderBy": "size DESC, object_id")",
     "row_number() OVER (%s ORDER BY size DESC, object_id)"},
    {R"("analyticType": "rank", "orderBy": "kind")", "rank() OVER (%s ORDER BY kind)"},
    {R"("analyticType": "denseRank", "orderBy": "name DESC")", "dense_rank() OVER (%s ORDER BY name DESC)"},
    {R"("analyticType": "sum", "field": "size")", "sum(size) OVER (%s)"},
    {R"("analyticType": "count", "field": "name")", "count(name) OVER (%s)"}};

class RandomQueries : public ::testing::Test {
 protected:
  RandomQueries() {
    const As owner(kAdministrator);
    const ComPtr<ITable> lots =
        town.Create(Class("lots").Polygons().Integer("kind").Indexed().Double("size").Text("name").Date("seen").History(
            Registration::BranchVersioned));
    const auto add = [&] {
      const Vertices corners = SomeCorners();
      Values values = SomeValues(corners);
      shapes[Insert(lots, values)] = ShapeOf(Polygon({corners}));
    };
    for (int i = 0; i < kRows; ++i) add();
    Keep(Format(R"("historicMoment": %d, )", town->GetMoment()));

    // What is edited in the version is edited in DEFAULT too, so that there is a plain table of it to copy.
    const Branch draft = Branch::Create(town.Get(), "draft");
    EditSome({draft.Open("lots"), lots});
    Keep(Format(R"("gdbVersion": "%s", )", draft.Info().name));
    EditSome({lots});
    for (int i = 0; i < 10; ++i) add();
    Keep("");
    service.emplace(town, ServiceOptions{.map = R"({"spatialReference": 3857, "layers": [{"id": 0, "source": "lots",
        "definition": "object_id <> 7"}]})",
                                         .caller = {.user = "root", .isOwner = true}});
  }

  Values SomeValues(const Vertices& corners) {
    const auto orNothing = [&](const Variant& value) { return Below(8) ? value : Variant::Null(); };
    const String name{"abB"[Below(3)], "ab"[Below(2)]};
    return {{"kind", orNothing(Below(6))},
            {"size", orNothing(Below(40) / 4.0)},
            {"name", orNothing(name)},
            {"seen", orNothing(Variant::FromDate(ToDate(kFirstOfMay + Below(20) * 43'200'000)))},
            {"shape", Polygon({corners})}};
  }

  void EditSome(const std::vector<ComPtr<ITable>>& tables) {
    for (int i = 0; i < 25; ++i) {
      const int64_t id = std::next(shapes.begin(), Below(static_cast<int>(shapes.size())))->first;
      const bool goes = Below(4) == 0;
      const Vertices corners = SomeCorners();
      const Values values = SomeValues(corners);
      for (const ComPtr<ITable>& table : tables) goes ? Delete(table, id) : Update(table, id, values);
      goes ? void(shapes.erase(id)) : void(shapes[id] = ShapeOf(Polygon({corners})));
    }
  }

  // A state of the data: the members that ask for it, and the judge's copy.
  struct State {
    String members, table;
    std::map<int64_t, Shape> shapes;
  };

  void Keep(const String& members) {
    const String table = Format("copy%d", states.size());
    town.Sql(Format("CREATE TABLE %s AS SELECT * FROM lots", table));
    states.push_back({members, table, shapes});
  }

  int Below(int end) { return static_cast<int>(random() % end); }
  template <class T, size_t size>
  const T& AnyOf(const T (&list)[size]) {
    return list[Below(size)];
  }

  // A box or a triangle.
  Vertices SomeCorners() {
    const double x = Below(24), y = Below(24), right = x + 1 + Below(9), top = y + 1 + Below(9);
    if (Below(2)) return {{x, y}, {right, y}, {right, top}, {x, top}};
    return {{x, y}, {right, y}, {x, top}};
  }

  Condition SomeCondition(int depth) {
    if (depth == 0 || Below(3) == 0) {
      const auto& [asked, judged] = AnyOf(kConditions);
      const int value = 1 + Below(8);
      return {Format(asked, value), Format(judged, value)};
    }
    const Condition one = SomeCondition(depth - 1), other = SomeCondition(depth - 1);
    const char* const form = AnyOf({"NOT (%1)", "(%1) AND (%2)", "(%1) OR (%2)"});
    return {Format(form, one.asked, other.asked), Format(form, one.judged, other.judged)};
  }

  // Sets the members of the request that choose its rows, and gives the judge's table with his condition.
  String ChooseRows(String* members) {
    const State& state = states[Below(static_cast<int>(states.size()))];
    const Condition condition = SomeCondition(3);
    *members = Format(R"(%s"where": "%s")", state.members, condition.asked);
    String judged = state.table + " WHERE object_id <> 7 AND (" + condition.judged + ")";
    if (Below(2)) {
      const auto& [relation, holds] = AnyOf(kRelations);
      const Shape place = ShapeOf(Polygon({SomeCorners()}));
      String json;
      AppendShape(place, false, &json);
      const geo::Geom area = geo::ToGeos(place);
      std::vector<String> ids;
      for (const auto& [id, shape] : state.shapes) {
        if (holds(geo::Geos(), area.get(), geo::ToGeos(shape).get()) == 1) ids.push_back(std::to_string(id));
      }
      *members += Format(R"(, "geometry": %s, "spatialRel": "%s")", json, relation);
      judged += " AND object_id IN (" + Join(ids, ",") + ")";
    }
    return judged;
  }

  // All of the names, each ascending or descending.
  String SomeOrder(std::vector<String> names) {
    std::vector<String> order;
    std::ranges::shuffle(names, random);
    for (const String& name : names) order.push_back(name + (Below(2) ? " DESC" : ""));
    return Join(order, ", ");
  }

  // One at least.
  std::vector<String> SomeOf(std::vector<String> names) {
    std::ranges::shuffle(names, random);
    names.resize(1 + Below(static_cast<int>(names.size())));
    return names;
  }

  // Dates as the answers have them.
  static String Shown(const std::vector<String>& columns) {
    return Replace(Join(columns, ", "), "seen", "CAST(strftime('%s', seen) AS INTEGER) * 1000");
  }

  // All rows of the judge in their order; of these the answer must hold the page.
  void ExpectPage(const char* operation, String members, const std::vector<String>& columns, const String& sql) {
    std::vector<String> rows = town.Sql(sql);
    const size_t offset = Below(3) ? 0 : Below(10), count = Below(3) ? 2 * kRows : 1 + Below(9);
    members += Format(R"(, "resultOffset": %d, "resultRecordCount": %d)", offset, count);
    SCOPED_TRACE(operation + members + "\n" + sql);
    const Answer answer = service->Ask("layers/0", operation, "{" + members + "}");
    ASSERT_EQ(answer.status, 200) << answer.body;
    EXPECT_EQ(answer.At("exceededTransferLimit") == "true", rows.size() > offset + count);
    rows.erase(rows.begin(), rows.begin() + std::min(offset, rows.size()));
    rows.resize(std::min(count, rows.size()));
    for (size_t i = 0; i < rows.size(); ++i) {
      const std::vector<String> cells = Split(rows[i], "|");
      for (size_t column = 0; column < columns.size(); ++column) {
        const String found = answer.At(Format("features/%d/attributes/%s", i, columns[column]));
        ASSERT_TRUE(found == cells[column] || IsNear(found, cells[column])) << i << ' ' << answer.body;
      }
    }
    EXPECT_EQ(answer.At(Format("features/%d", rows.size())), "absent");
  }

  static bool IsNear(const String& a, const String& b) {
    return std::abs(ParseNumber(a).value_or(NAN) - ParseNumber(b).value_or(NAN)) < 1e-9;
  }

  const std::vector<String> kColumns = {"object_id", "kind", "size", "name", "seen"};
  static constexpr Moment kFirstOfMay = 1'714'521'600'000;

  std::mt19937 random{Seed(1)};
  TestGeodatabase town;
  // Of DEFAULT as it is, by object id.
  std::map<int64_t, Shape> shapes;
  std::vector<State> states;
  std::optional<TestService> service;
};

TEST_F(RandomQueries, FindTheRowsOfPlainSql) {
  for (int round = 0; round < 100 && !HasFailure(); ++round) {
    String members;
    const String rows = ChooseRows(&members);
    const String order = SomeOrder({"object_id", "kind", "size", "name", "seen"});
    ExpectPage("query", members + Format(R"(, "outFields": "*", "orderByFields": "%s")", order), kColumns,
               Format("SELECT %s FROM %s ORDER BY %s", Shown(kColumns), rows, order));

    const Answer both =
        service->Ask("layers/0", "query", "{" + members + R"(, "returnExtentOnly": true, "returnCountOnly": true})");
    const std::vector<String> extent = Split(
        town.Sql("SELECT count(*), min(ST_MinX(shape)), min(ST_MinY(shape)), max(ST_MaxX(shape)), max(ST_MaxY(shape)) "
                 "FROM " +
                 rows)
            .at(0),
        "|");
    EXPECT_EQ(both.At("count"), extent[0]) << members;
    for (int i = 0; i < 4 && extent[0] != "0"; ++i)
      EXPECT_TRUE(IsNear(both.At(Format("extent/bbox/%d", i)), extent[i + 1])) << members << both.body;
  }
}

TEST_F(RandomQueries, FindEachValueOnce) {
  for (int round = 0; round < 50 && !HasFailure(); ++round) {
    String members;
    const String rows = ChooseRows(&members);
    const std::vector<String> columns = SomeOf({"kind", "name", "seen"});
    const String asked = Below(3) ? SomeOrder(columns) : "", order = asked.empty() ? Join(columns, ", ") : asked;
    ExpectPage("query",
               members + Format(R"(, "returnDistinctValues": true, "returnGeometry": false, "outFields": "%s",
                                   "orderByFields": "%s")",
                                Join(columns, ","), asked),
               columns,
               Format("SELECT %s FROM (SELECT DISTINCT %s FROM %s) ORDER BY %s", Shown(columns), Join(columns, ","),
                      rows, order));
  }
}

TEST_F(RandomQueries, SumUpTheRowsOfPlainSql) {
  for (int round = 0; round < 80 && !HasFailure(); ++round) {
    String members;
    const String rows = ChooseRows(&members);
    const std::vector<String> keys = Below(4) ? SomeOf({"kind", "name", "seen"}) : std::vector<String>();
    const String groups = keys.empty() ? "NULL" : Join(keys, ", "), order = SomeOrder(keys);
    std::vector<String> columns = keys, asked, judged;
    if (!keys.empty()) judged.push_back(Shown(keys));
    for (const char* name : {"first", "second", "third"}) {
      const auto& [statistic, sql] = AnyOf(kStatistics);
      asked.push_back(Format(R"({%s, "name": "%s"})", statistic, name));
      judged.emplace_back(sql);
      columns.emplace_back(name);
    }
    members += Format(R"(, "outStatistics": [%s])", Join(asked, ","));
    String sql = Format(
        "SELECT %1 FROM (SELECT *, row_number() OVER (PARTITION BY %2, size IS NULL ORDER BY size) AS "
        "place, count(size) OVER (PARTITION BY %2) AS sizes FROM %3)",
        Join(judged, ", "), groups, rows);
    if (!keys.empty()) {
      const String having = Format("COUNT(*) > %d OR SUM(size) < %d", Below(4), Below(9));
      members += Format(R"(, "groupByFieldsForStatistics": "%s", "having": "%s", "orderByFields": "%s")",
                        Join(keys, ","), having, order);
      sql += Format(" GROUP BY %s HAVING %s ORDER BY %s", groups, having, order);
    }
    ExpectPage("query", members, columns, sql);
  }
}

TEST_F(RandomQueries, RankTheRowsOfPlainSql) {
  for (int round = 0; round < 50 && !HasFailure(); ++round) {
    String members;
    const String rows = ChooseRows(&members), order = SomeOrder({"object_id", "name", "kind"});
    const String partition = AnyOf({"kind", "name", "kind, name"});
    const auto& [analytic, window] = AnyOf(kAnalytics);
    const int most = 1 + Below(9);
    members += Format(R"(, "outFields": "object_id,kind,name", "orderByFields": "%s", "analyticWhere": "place < %d",
                         "outAnalytics": [{%s, "partitionBy": "%s", "name": "place"}])",
                      order, most, analytic, partition);
    ExpectPage("queryAnalytic", members, {"object_id", "kind", "name", "place"},
               Format("SELECT * FROM (SELECT object_id, kind, name, %s AS place FROM %s) WHERE place < %d "
                      "ORDER BY %s",
                      Format(window, "PARTITION BY " + partition), rows, most, order));
  }
}

}  // namespace
}  // namespace kelvo::test
