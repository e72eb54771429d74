#include "json/in_place.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "com/error_info.h"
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
  test::Must(Member<ComPtr<IJSONArray>>(document, "layers").value()->Get(0, layer.Out()));
  return Member<ComPtr<IJSONArray>>(layer, "rows").value();
}

TEST(JSONInPlace, ReadsAndWritesLikeAnyDocument) {
  const String text = LongList("7");
  ComPtr<IJSONObject> document, row;
  ASSERT_EQ(ParseJSONInPlace(text, document.Out()), S_OK);
  String written;
  ASSERT_EQ(document->ToText(&written), S_OK);
  EXPECT_EQ(written, text);

  const ComPtr<IJSONArray> rows = RowsOf(document);
  for (int32_t id = 0; id < kCount; ++id) {
    ASSERT_EQ(rows->Kind(id), JSONKind::object);
    ASSERT_EQ(PeekObject(rows, id, row.Out()), S_OK);
    ASSERT_EQ(Member<int32_t>(row, "id"), id);
  }
  EXPECT_EQ(PeekObject(rows, kCount, row.Out()), S_FALSE);
  Variant value;
  ASSERT_EQ(rows->GetVariant(kCount - 1, &value), S_OK);
  EXPECT_EQ(Member<int32_t>(query<IJSONObject>(value.Object()), "id"), kCount - 1);
}

TEST(JSONInPlace, KeepsWhatWasGotButNotWhatWasPeekedAt) {
  const String text = LongList("{}");
  ComPtr<IJSONObject> document, row;
  ASSERT_EQ(ParseJSONInPlace(text, document.Out()), S_OK);
  const ComPtr<IJSONArray> rows = RowsOf(document);
  ASSERT_EQ(PeekObject(rows, kCount, row.Out()), S_OK);
  row->Put("peeked", true);
  ASSERT_EQ(rows->Get(kCount, row.Out()), S_OK);
  row->Put("got", true);
  String written;
  ASSERT_EQ(document->ToText(&written), S_OK);
  EXPECT_EQ(written, LongList(R"({"got":true})"));
}

TEST(JSONInPlace, ChecksTheWholeTextAtOnce) {
  ComPtr<IJSONObject> document;
  EXPECT_EQ(ParseJSONInPlace(LongList(R"({"id":1e999})"), document.Out()), E_INVALIDARG);
  EXPECT_EQ(ParseJSONInPlace("[]", document.Out()), E_INVALIDARG);
  ClearErrorInfo();
}

}  // namespace
}  // namespace kelvo
