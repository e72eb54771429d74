#include "json/in_place.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

constexpr int32_t kCount = 500;

// Brackets inside of texts and inner containers must not be taken for an element's end.
String LongList(std::string_view last) {
  String text = R"({"layers":[{"rows":[)";
  for (int32_t id = 0; id < kCount; ++id) text += Format(R"({"id":%d,"inner":{"list":[{},"}]"]}},)", id);
  return text.append(last).append("]}]}");
}

ComPtr<IJSONArray> RowsOf(IJSONObject* document) {
  ComPtr<IJSONObject> layer;
  Member<ComPtr<IJSONArray>>(document, "layers").value()->Get(0, &layer);
  return Member<ComPtr<IJSONArray>>(layer, "rows").value();
}

TEST(JSONInPlace, ReadsAndWritesLikeAnyDocument) {
  const String text = LongList("7");
  const ComPtr<IJSONObject> document = ParseJSONInPlace(text);
  EXPECT_EQ(document->ToText(), text);

  const ComPtr<IJSONArray> rows = RowsOf(document);
  for (int32_t id = 0; id < kCount; ++id) {
    ASSERT_EQ(rows->Kind(id), JSONKind::object);
    ASSERT_EQ(Member<int32_t>(PeekObject(rows, id), "id"), id);
  }
  EXPECT_FALSE(PeekObject(rows, kCount));
  EXPECT_EQ(Member<int32_t>(query<IJSONObject>(rows->GetVariant(kCount - 1).Object()), "id"), kCount - 1);
}

TEST(JSONInPlace, KeepsWhatWasGotButNotWhatWasPeekedAt) {
  const String text = LongList("{}");
  const ComPtr<IJSONObject> document = ParseJSONInPlace(text);
  const ComPtr<IJSONArray> rows = RowsOf(document);
  PeekObject(rows, kCount)->Put("peeked", true);
  ComPtr<IJSONObject> row;
  ASSERT_TRUE(rows->Get(kCount, &row));
  row->Put("got", true);
  EXPECT_EQ(document->ToText(), LongList(R"({"got":true})"));
}

TEST(JSONInPlace, AListWithHalvesOfCharactersOutlivesItsMendedText) {
  const String text = LongList(R"({"cut":"\ud83d"})");
  const ComPtr<IJSONArray> rows = RowsOf(ParseJSONInPlace(text));
  EXPECT_EQ(Member<String>(PeekObject(rows, kCount), "cut"), "\uFFFD");
  EXPECT_EQ(Member<int32_t>(PeekObject(rows, kCount - 1), "id"), kCount - 1);
}

TEST(JSONInPlace, ChecksTheWholeTextAtOnce) {
  EXPECT_EQ(Guarded([] { ParseJSONInPlace(LongList(R"({"id":1e999})")); }), E_INVALIDARG);
  EXPECT_EQ(Guarded([] { ParseJSONInPlace("[]"); }), E_INVALIDARG);
}

}  // namespace
}  // namespace kelvo
