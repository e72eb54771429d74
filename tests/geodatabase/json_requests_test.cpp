/*
 * Parses time arrays with ReadTime and compares what WriteSubtype puts into an object as text. The
 * two refuse bad input differently: ReadTime gives back an empty result, while WriteSubtype fails
 * and Guarded turns that into an HRESULT.
 */
#include "geodatabase/json_requests.h"

#include <gmock/gmock.h>

#include "json/document.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

TEST(JsonRequests, ATimeIsAMomentOrASpan) {
  const auto read = [](const char* text) { return ReadTime(ParseJSON<IJSONArray>(text)); };
  Date date = 0;
  EXPECT_TRUE(read("[86400000]")->IsInstant());
  const ComPtr<ITimeValue> time = read("[null, 1000]");
  // A null start leaves the span open at that side, which S_FALSE reports; the end is still
  // readable.
  EXPECT_EQ(time->GetStart(&date), S_FALSE);
  ASSERT_OK(time->GetEnd(&date));
  EXPECT_EQ(ToMoment(date), 1000);
  for (const char* text : {"[]", "[null]", "[2, 1]", "[1, 2, 3]", "[\"1\"]", "[1e300]"})
    EXPECT_FALSE(read(text)) << text;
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
  // "secret" is left out here, so the exact text below would differ if it were written.
  for (const char* name : {"kind", "width", "stuff", "laid"}) fields.push_back(pipes.info.fields.Find(name));
  const auto written = [&](bool namesOnly) {
    const auto object = MakeJSONObject();
    WriteSubtype(pipes.info, 2, fields, namesOnly, object);
    return object->ToText();
  };
  // "kind" takes the subtype's own code 2, "width" the subtype's 8, and "stuff" has no default and
  // is written as null. Day 25569 becomes 1970-01-01.
  EXPECT_EQ(written(true),
            R"({"code":2,"name":"Main","defaultValues":{"kind":2,"width":8,"stuff":null,"laid":"1970-01-01"},)"
            R"("domains":{"width":{"name":"widths"},"stuff":{"name":"stuffs"}}})");
  // The subtype sets no domain for "width", so that one is "inherited"; "stuff" is written out in
  // full.
  EXPECT_THAT(written(false),
              testing::HasSubstr(R"({"width":{"type":"inherited"},"stuff":{"type":"codedValue","name":"stuffs",)"
                                 R"("description":"","fieldType":"kelvoFieldTypeString",)"
                                 R"("codedValues":[{"name":"Iron","code":"fe"}])"));
  EXPECT_EQ(Guarded([&] { WriteSubtype(pipes.info, 3, fields, false, MakeJSONObject()); }), E_INVALIDARG);
}

}  // namespace
}  // namespace kelvo::test
