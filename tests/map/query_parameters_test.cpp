#include "map/query_parameters.h"

#include <gmock/gmock.h>

#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

QueryParameters Read(std::string_view json) {
  QueryParameters parameters;
  Must(kQueryParameters.Read(json, &parameters));
  return parameters;
}

TEST(QueryParameters, SomeFollowFromOthers) {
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
  EXPECT_FALSE(Read(R"({"time": "1000,null"})").time->IsInstant());
  for (const char* open : {R"("")", R"("null,null")", "null"}) {
    EXPECT_FALSE(Read(Format(R"({"time": %s})", open)).time) << open;
  }
  for (const char* wrong : {R"("2000-01-01,2010-01-01")", "[2000, 1000]", R"({"start": 1000})"}) {
    QueryParameters parameters;
    EXPECT_EQ(kQueryParameters.Read(Format(R"({"time": %s})", wrong), &parameters), E_PARAMETER_VALUE) << wrong;
  }
}

TEST(QueryParameters, AGeometryTakesInSrUnlessItHasAReference) {
  const QueryFilter plain =
      FilterOf(Read(R"({"inSR": 4326, "geometry": "1,2", "geometryType": "kelvoGeometryPoint"})"));
  ASSERT_TRUE(plain.geometry);
  EXPECT_EQ(plain.geometry->type, GeometryType::Point);
  EXPECT_EQ(plain.geometry->reference->Code(), 4326);
  const QueryFilter own = FilterOf(
      Read(R"({"inSR": 4326, "geometry": {"type": "Point", "coordinates": [1, 2], "spatialReference": 3857}})"));
  EXPECT_EQ(own.geometry->reference->Code(), 3857);
}

}  // namespace
}  // namespace kelvo::test
