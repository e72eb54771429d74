/*
 * Reads the parameters of a query from JSON and checks the values derived from them, the filter
 * made of them and the errors for unreadable ones. Read starts from default parameters, so a
 * member that is absent keeps its default. FilterOf then turns the result into the criteria for a
 * search.
 */
#include "map/query_parameters.h"

#include <gmock/gmock.h>

#include "com/error_info.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

QueryParameters Read(std::string_view json) {
  QueryParameters parameters;
  kQueryParameters.Read(json, &parameters);
  return parameters;
}

TEST(QueryParameters, SomeFollowFromOthers) {
  // The number of decimals has three sources. Without any member it is -2, an allowable offset of
  // 0.01 makes it positive, and an explicit geometryPrecision wins over the offset even when it is
  // negative. Multipatch works alike: the option itself goes before the format, and the format
  // before the default.
  EXPECT_EQ(Read("{}").Decimals(), -2);
  EXPECT_GT(Read(R"({"maxAllowableOffset": 0.01})").Decimals(), 0);
  EXPECT_EQ(Read(R"({"geometryPrecision": -1, "maxAllowableOffset": 0.01})").Decimals(), -1);
  EXPECT_EQ(Read("{}").Multipatch(), MultipatchOption::XyFootprint);
  EXPECT_EQ(Read(R"({"formatOf3DObjects": "glb"})").Multipatch(), MultipatchOption::EmbedMaterials);
  EXPECT_EQ(Read(R"({"multipatchOption": "EXTENT", "formatOf3DObjects": "glb"})").Multipatch(),
            MultipatchOption::Extent);
}

TEST(QueryParameters, ATimeHasOneEndOrTwo) {
  EXPECT_TRUE(Read(R"({"time": 1000})").time->IsInstant());
  // A range with one open end is still a range, whereas a time with both ends open or without
  // content is no criterion.
  EXPECT_FALSE(Read(R"({"time": "1000,null"})").time->IsInstant());
  for (const char* open : {R"("")", R"("null,null")", "null"}) {
    EXPECT_FALSE(Read(Format(R"({"time": %s})", open)).time) << open;
  }
  // Dates written as text, an end before the start and an object are errors; none of them is
  // quietly read as no time.
  for (const char* wrong : {R"("2000-01-01,2010-01-01")", "[2000, 1000]", R"({"start": 1000})"}) {
    EXPECT_EQ(Guarded([&] { Read(Format(R"({"time": %s})", wrong)); }), E_PARAMETER_VALUE) << wrong;
  }
}

TEST(QueryParameters, MakeAFilter) {
  const QueryFilter filter = FilterOf(Read(R"({"where":"a = 1","objectIds":"3, 1","geometry":"0,0,2,3","inSR":4326,
      "geometryType":"kelvoGeometryEnvelope","spatialRel":"kelvoSpatialRelWithin"})"),
                                      nullptr);
  EXPECT_EQ(filter.where, "a = 1");
  // The ids come out in ascending order, although the request lists 3 before 1.
  EXPECT_THAT(filter.ids->Items(), testing::ElementsAre(1, 3));
  EXPECT_EQ(filter.geometry->Bounds().yMax, 3);
  EXPECT_EQ(filter.geometry->reference->Code(), 4326);
  EXPECT_EQ(filter.relation, SpatialRelation::Within);
  EXPECT_EQ(Read(R"({"outSR":{"code":3857}})").outSR->Code(), 3857);
}

TEST(QueryParameters, EmptyFormFieldsAreNoCriteriaButAnEmptyListIs) {
  // A form sends its empty fields along, so blank text and null count as not given. An empty list
  // is a selection of no rows and has to stay distinct from that, or it would not restrict the
  // search.
  const QueryFilter empty = FilterOf(Read(R"({"objectIds":"","geometry":"","outSR":null,"spatialRel":" "})"), nullptr);
  EXPECT_FALSE(empty.ids || empty.geometry);
  EXPECT_TRUE(FilterOf(Read(R"({"objectIds":[]})"), nullptr).ids);
}

TEST(QueryParameters, AnUnreadableOneIsNamed) {
  // The values are raw JSON, so the texts carry their own quotes. "1, 2 OR 1=1" must fail as a
  // whole and not be cut to the ids 1 and 2. 999999999 is a proper number, but it names no spatial
  // reference.
  const std::pair<const char*, const char*> cases[] = {{"objectIds", R"("1, 2 OR 1=1")"},
                                                       {"objectIds", "[1.5]"},
                                                       {"geometry", R"({"type":"Point"})"},
                                                       {"geometry", "5"},
                                                       {"spatialRel", R"("near")"},
                                                       {"outSR", "999999999"},
                                                       {"where", "[1]"}};
  for (const auto& [key, value] : cases) {
    ASSERT_EQ(Guarded([&] { Read(String("{\"") + key + "\":" + value + "}"); }), E_PARAMETER_VALUE) << value;
    EXPECT_EQ(TakeErrorInfo()->description, String("Invalid value for parameter: ") + key + ".");
  }
}

TEST(QueryParameters, AGeometryTakesInSrUnlessItHasAReference) {
  const QueryFilter plain =
      FilterOf(Read(R"({"inSR": 4326, "geometry": "1,2", "geometryType": "kelvoGeometryPoint"})"), nullptr);
  ASSERT_TRUE(plain.geometry);
  EXPECT_EQ(plain.geometry->type, GeometryType::Point);
  EXPECT_EQ(plain.geometry->reference->Code(), 4326);
  // inSR just fills a gap: the geometry's own 3857 stays, and 4326 is neither put over it nor
  // reported as a conflict.
  const QueryFilter own = FilterOf(
      Read(R"({"inSR": 4326, "geometry": {"type": "Point", "coordinates": [1, 2], "spatialReference": 3857}})"),
      nullptr);
  EXPECT_EQ(own.geometry->reference->Code(), 3857);
}

}  // namespace
}  // namespace kelvo::test
