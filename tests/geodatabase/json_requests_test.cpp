#include "geodatabase/json_requests.h"

#include <gmock/gmock.h>

#include "com/error_info.h"
#include "json/document.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using testing::ElementsAre;

template <class Document = IJSONObject>
ComPtr<Document> Parsed(std::string_view text) {
  ComPtr<Document> document;
  Must(ParseJSON(text, document.Out()));
  return document;
}

TEST(JsonRequests, AFilterTakesItsMembers) {
  ComPtr<IQueryFilter> filter;
  ASSERT_OK(
      ReadFilter(Parsed(R"({"where":"a = 1","objectIds":"3, 1","geometry":"0,0,2,3","inSR":4326,"outSR":{"code":3857},
                                  "geometryType":"kelvoGeometryEnvelope","spatialRel":"kelvoSpatialRelWithin"})"),
                 filter.Out()));
  const QueryFilter& read = filter->Value();
  EXPECT_EQ(read.where, "a = 1");
  EXPECT_THAT(read.ids->Items(), ElementsAre(1, 3));
  EXPECT_EQ(read.geometry->Bounds().yMax, 3);
  EXPECT_EQ(read.geometry->reference->Code(), 4326);
  EXPECT_EQ(read.relation, SpatialRelation::Within);
  EXPECT_EQ(read.outputReference->Code(), 3857);
}

TEST(JsonRequests, EmptyFormFieldsAreNoCriteriaButAnEmptyListIs) {
  ComPtr<IQueryFilter> filter;
  ASSERT_OK(ReadFilter(Parsed(R"({"objectIds":"","geometry":"","outSR":null,"spatialRel":" "})"), filter.Out()));
  EXPECT_FALSE(filter->Value().ids || filter->Value().geometry);
  ASSERT_OK(ReadFilter(Parsed(R"({"objectIds":[]})"), filter.Out()));
  EXPECT_TRUE(filter->Value().ids);
}

TEST(JsonRequests, AnUnreadableMemberIsNamed) {
  const std::pair<const char*, const char*> cases[] = {{"objectIds", R"("1, 2 OR 1=1")"},
                                                       {"objectIds", "[1.5]"},
                                                       {"geometry", R"({"type":"Point"})"},
                                                       {"geometry", "5"},
                                                       {"spatialRel", R"("near")"},
                                                       {"outSR", "999999999"},
                                                       {"where", "[1]"}};
  for (const auto& [key, value] : cases) {
    ComPtr<IQueryFilter> filter;
    ASSERT_EQ(ReadFilter(Parsed(String("{\"") + key + "\":" + value + "}"), filter.Out()), E_PARAMETER_VALUE) << value;
    EXPECT_EQ(TakeErrorInfo()->description, String("Invalid value for parameter: ") + key + ".");
  }
}

TEST(JsonRequests, ATimeIsAMomentOrASpan) {
  ComPtr<ITimeValue> time;
  Date date = 0;
  ASSERT_OK(ReadTime(Parsed<IJSONArray>("[86400000]"), time.Out()));
  EXPECT_TRUE(time->IsInstant());
  ASSERT_OK(ReadTime(Parsed<IJSONArray>("[null, 1000]"), time.Out()));
  EXPECT_EQ(time->GetStart(&date), S_FALSE);
  ASSERT_OK(time->GetEnd(&date));
  EXPECT_EQ(ToMoment(date), 1000);
  for (const char* text : {"[]", "[null]", "[2, 1]", "[1, 2, 3]", "[\"1\"]", "[1e300]"}) {
    EXPECT_EQ(ReadTime(Parsed<IJSONArray>(text), time.Out()), S_FALSE) << text;
  }
}

TEST(JsonRequests, ASubtypeShowsOnlyTheFieldsAskedFor) {
  const Class pipes = Class("pipes")
                          .SubtypeField("kind")
                          .Integer("width", Range("widths", 1, 9))
                          .Text("stuff")
                          .Add("laid", FieldType::DateOnly)
                          .Default(Variant::FromDate(25'569))
                          .Text("secret")
                          .Subtype(2, "Main", {{"width", 8}}, {{"stuff", Codes("stuffs", {{"fe", "Iron"}})}});
  std::vector<int> fields;
  for (const char* name : {"kind", "width", "stuff", "laid"}) fields.push_back(pipes.info.fields.Find(name));
  const auto written = [&](bool namesOnly) {
    const auto object = MakeJSONObject();
    String text;
    Must(WriteSubtype(pipes.info, 2, fields, namesOnly, object));
    Must(object->ToText(&text));
    return text;
  };
  EXPECT_EQ(written(true),
            R"({"code":2,"name":"Main","defaultValues":{"kind":2,"width":8,"stuff":null,"laid":"1970-01-01"},)"
            R"("domains":{"width":{"name":"widths"},"stuff":{"name":"stuffs"}}})");
  EXPECT_THAT(written(false),
              testing::HasSubstr(R"({"width":{"type":"inherited"},"stuff":{"type":"codedValue","name":"stuffs",)"
                                 R"("description":"","fieldType":"kelvoFieldTypeString",)"
                                 R"("codedValues":[{"name":"Iron","code":"fe"}])"));
  EXPECT_EQ(WriteSubtype(pipes.info, 3, fields, false, MakeJSONObject()), E_INVALIDARG);
}

}  // namespace
}  // namespace kelvo::test
