/*
 * Turns the JSON parameters of a query request into a query filter and checks both the filter and
 * the rows it finds. SetUpFilter reads the JSON and calls SetupQueryFilter for a published layer
 * of four wells; FilterOf and NamesFound build on it and insist on success, while the test of
 * refusals looks at its result code. The filter is kept in the fixture and made anew by each call.
 * The record limit of 3 lies below the number of rows, so that a cut is visible.
 */
#include <gmock/gmock.h>

#include "layer/full_text.h"
#include "layer/query_preparation.h"
#include "rest/request_filter.h"
#include "support/published_wells.h"

namespace orvane {
namespace {

using namespace test;
using ::testing::ElementsAre;

class QueryFilterSetUp : public ::testing::Test {
 protected:
  static constexpr int32_t kMaxRecordCount = 3;

  // The names are not in alphabetical order, so sorted and unsorted results differ, and the points
  // lie 10 apart on the x axis. The first row holds "gold" only in its secret field, the second
  // has it as its name.
  QueryFilterSetUp() {
    const auto wells =
        data.Create(Class("wells").Points().Text("name").FullText().Text("note").Text("secret").FullText());
    Insert(wells, {{"name", "d"}, {"secret", "gold"}, {"shape", Point(0, 0)}});
    Insert(wells, {{"name", "gold"}, {"shape", Point(10, 0)}});
    Insert(wells, {{"name", "a"}, {"shape", Point(20, 0)}});
    Insert(wells, {{"name", "b"}, {"shape", Point(30, 0)}});
    layer = PublishWells(data);
  }

  HRESULT SetUpFilter(std::string_view json, bool geoJson = false) {
    QueryParameters parameters;
    filter = MakeFilter();
    // GuardedOut turns an exception from reading or setting up into a result code, so bad JSON and
    // refused parameters reach the tests in the same way.
    return GuardedOut(&filter->Value(), [&] {
      kQueryParameters.Read(json, &parameters);
      return SetupQueryFilter(parameters, geoJson, *layer, kMaxRecordCount);
    });
  }

  // The reference points into the fixture's filter and must not be used after the next
  // SetUpFilter, which replaces it.
  const QueryFilter& FilterOf(std::string_view json, bool geoJson = false) {
    Must(SetUpFilter(json, geoJson));
    return filter->Value();
  }

  String NamesFound(std::string_view json) {
    Must(SetUpFilter(json));
    // This overrides the fields chosen by the request, so that names can be read even when it
    // asked for ids only.
    filter->Value().subFields = "name";
    const ComPtr<ICursor> cursor = layer->source.table->Search(filter->Value());
    return Join(Rows(cursor, "name"), ",");
  }

  TestGeodatabase data;
  ComPtr<GraphicFeatureLayer> layer;
  ComPtr<IQueryFilter> filter;
};

TEST_F(QueryFilterSetUp, FindsTheRowsAskedFor) {
  // The limit of 3 applies once a count or an offset is given: 5000 is cut to 3, 0 means the limit
  // and a negative offset means the start. Ids only lifts it, and sorting alone does not bring it
  // in. In degrees, 0.00005 to 0.0001 is about 5.6 to 11.1 metres, which holds only the point at
  // 10; a distance of 5 around 24 reaches from 19 to 29 and finds the one at 20.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"where": "NAME < 'c'"})", "a,b"},
      {R"({"resultRecordCount": 5000})", "d,gold,a"},
      {R"({"resultRecordCount": 0})", "d,gold,a"},
      {R"({"resultOffset": 0})", "d,gold,a"},
      {R"({"resultOffset": -5, "resultRecordCount": 2})", "d,gold"},
      {R"({"resultOffset": 0, "returnIdsOnly": true})", "d,gold,a,b"},
      {R"({"resultOffset": 1, "resultRecordCount": 2, "orderByFields": "NAME desc"})", "d,b"},
      {R"({"orderByFields": "name"})", "a,b,d,gold"},
      {R"({"geometry": "5,-1,25,1"})", "gold,a"},
      {R"({"geometry": "0.00005,-0.1,0.0001,0.1", "inSR": 4326})", "gold"},
      {R"({"geometry": {"type": "Point", "coordinates": [24, 0]}, "distance": 5, "units": "kelvoMeters"})", "a"},
      {R"({"fullText": [{"onFields": ["*"], "searchTerms": "gold"}]})", "gold"},
      {R"({"fullText": [{"searchTerms": "gold"}]})", "gold"},
      {R"({"fullText": [{"onFields": ["NAME"], "searchTerms": "go", "searchKind": "prefix"}]})", "gold"},
  };
  for (const auto& [json, names] : cases) EXPECT_EQ(NamesFound(json), names) << json;
}

TEST_F(QueryFilterSetUp, ChoosesTheOutputReference) {
  // GeoJSON defaults to 4326 in place of the layer's own reference, but a reference named in the
  // request wins over both.
  EXPECT_EQ(FilterOf("{}").outputReference->Code(), kTestReference);
  EXPECT_EQ(FilterOf("{}", true).outputReference->Code(), 4326);
  EXPECT_EQ(FilterOf(R"({"outSR": 25832})", true).outputReference->Code(), 25832);
}

TEST_F(QueryFilterSetUp, FetchesOnlyWhatTheAnswerNeeds) {
  // The shape is fetched unless it is declined, and a centroid brings it back since it is computed
  // from it. Ids with an extent fetch just the id, ids with a count leave the usual fields, and
  // all three flags together fetch just the shape.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"outFields": "NOTE"})", "note,shape"},
      {R"({"outFields": "note", "returnGeometry": false})", "note"},
      {R"({"outFields": "note", "returnGeometry": false, "returnCentroid": true})", "note,shape"},
      {R"({"outFields": "note", "returnIdsOnly": true, "returnExtentOnly": true})", R"("object_id")"},
      {R"({"outFields": "note", "returnIdsOnly": true, "returnCountOnly": true})", "note,shape"},
      {R"({"returnIdsOnly": true, "returnCountOnly": true, "returnExtentOnly": true})", R"("shape")"},
  };
  for (const auto& [json, fields] : cases) EXPECT_EQ(FilterOf(json).subFields, fields) << json;
  EXPECT_FALSE(IsInSubFields(FilterOf(R"({"outFields": "*"})").subFields, "secret"));
}

TEST_F(QueryFilterSetUp, RefusesHiddenFieldsAndForeignSql) {
  // A null text means that only the code is compared.
  const struct {
    const char* json;
    HRESULT code;
    const char* text;
  } cases[] = {
      {R"({"where": "secret = 'gold'"})", E_INVALID_SQL, nullptr},
      {R"({"where": "1=1; DROP TABLE wells"})", E_INVALID_SQL, nullptr},
      {R"({"outFields": "secret"})", E_FAIL, nullptr},
      {R"({"orderByFields": "secret"})", E_INVALIDARG, "Invalid value for parameter: orderByFields."},
      {R"j({"orderByFields": "(SELECT 1)"})j", E_INVALIDARG, "Invalid value for parameter: orderByFields."},
      {R"({"geometry": "1,x"})", E_PARAMETER_VALUE, "Invalid value for parameter: geometry."},
      {R"({"fullText": "gold"})", E_PARAMETER_VALUE, "Invalid value for parameter: fullText."},
      {R"({"fullText": [{"sqlExpression": "secret = 'gold'"}]})", E_INVALIDARG,
       "Invalid value for parameter: fullText."},
      {R"({"fullText": [{"onFields": ["note"], "searchTerms": "x"}]})", E_INVALIDARG,
       "Field 'note' is not full text indexed."},
      {R"({"fullText": [{"onFields": ["SECRET"], "searchTerms": "x"}]})", E_INVALIDARG,
       "Index field name 'SECRET' is invalid. Field is either missing or is marked hidden."},
  };
  for (const auto& refused : cases) {
    EXPECT_EQ(SetUpFilter(refused.json), refused.code) << refused.json;
    // The text is taken in each round, even where it is not compared, so that none is left for the
    // next case.
    const String text = TakeErrorText();
    EXPECT_TRUE(!refused.text || text == refused.text) << text;
  }
}

TEST_F(QueryFilterSetUp, TheDescriptionListsOnlyVisibleIndexedFields) {
  const auto json = MakeJSONObject();
  AddFullTextSearchableFields(json, *layer);
  const String text = json->ToText();
  // The note is missing for want of an index and the secret because it is hidden, although it has
  // one.
  EXPECT_EQ(text, R"({"fullTextSearchableFields":["name"]})");
}

}  // namespace
}  // namespace orvane
