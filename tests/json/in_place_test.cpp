/*
 * Parses long nested lists with ParseJSONInPlace and checks that they read and write like an
 * ordinary document, whatever order elements are read in. LongList builds a document whose rows
 * end with an element of the test's choice, and RowsOf digs out that list. PeekObject gives a look
 * at an element whose changes are lost, while Get gives the element that belongs to the document.
 */
#include "json/in_place.h"

#include <gtest/gtest.h>

#include <random>

#include "base/text.h"
#include "support/geodatabase.h"
#include "support/seed.h"

namespace kelvo {
namespace {

constexpr int32_t kCount = 500;

// Brackets inside of texts and inner containers must not be taken for an element's end.
String LongList(std::string_view last) {
  // The generated rows have the ids 0 to kCount - 1 and end with a comma, so last must not be
  // empty; it stands at index kCount.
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
  // The element at kCount is the number 7, which is no object, so there is nothing to peek at.
  EXPECT_FALSE(PeekObject(rows, kCount));
  EXPECT_EQ(Member<int32_t>(query<IJSONObject>(rows->GetVariant(kCount - 1).Object()), "id"), kCount - 1);
}

TEST(JSONInPlace, KeepsWhatWasGotButNotWhatWasPeekedAt) {
  const String text = LongList("{}");
  const ComPtr<IJSONObject> document = ParseJSONInPlace(text);
  const ComPtr<IJSONArray> rows = RowsOf(document);
  // This change is made to an object that the list does not keep; only the member put through Get
  // below shows up in the written text.
  PeekObject(rows, kCount)->Put("peeked", true);
  ComPtr<IJSONObject> row;
  ASSERT_TRUE(rows->Get(kCount, &row));
  row->Put("got", true);
  EXPECT_EQ(document->ToText(), LongList(R"({"got":true})"));
}

TEST(JSONInPlace, AListWithHalvesOfCharactersOutlivesItsMendedText) {
  const String text = LongList(R"({"cut":"\ud83d"})");
  // The document is a temporary that is gone after this line, so the list itself must keep alive
  // whatever its elements are read from.
  const ComPtr<IJSONArray> rows = RowsOf(ParseJSONInPlace(text));
  EXPECT_EQ(Member<String>(PeekObject(rows, kCount), "cut"), "\uFFFD");
  EXPECT_EQ(Member<int32_t>(PeekObject(rows, kCount - 1), "id"), kCount - 1);
}

// Lists and objects of all sizes, within each other.
String RandomJson(std::mt19937& random, int depth) {
  // At depth 0 only the four plain values can be drawn, which ends the recursion; above it two
  // draws in six open a list or an object.
  const unsigned kind = random() % (depth > 0 ? 6 : 4);
  if (kind < 4) return std::array{"null", "true", "17", R"("a \"text\"")"}[kind];
  const bool isObject = kind == 5;
  String text = isObject ? "{" : "[";
  // The size is drawn once, before the loop: mostly 0 to 7, but one time in eight up to 199, so
  // short and long containers get mixed. Keys are numbered, as a repeated one would be merged and
  // the text would not come back the same.
  for (unsigned i = 0, size = random() % (random() % 8 == 0 ? 200 : 8); i < size; ++i) {
    if (i > 0) text += ",";
    if (isObject) text += Format(R"("k%d":)", i);
    text += RandomJson(random, depth - 1);
  }
  return text + (isObject ? "}" : "]");
}

// Walks down into nested objects and lists; plain values match neither branch and end the walk.
void ReadAll(const Variant& value) {
  if (const auto object = query<IJSONObject>(value.Object())) {
    for (JSONMember& member : object->Members()) ReadAll(member.node.Value());
  } else if (const auto array = query<IJSONArray>(value.Object())) {
    for (int32_t i = 0; i < array->Count(); ++i) ReadAll(array->GetVariant(i));
  }
}

TEST(JSONInPlace, WhatIsReadLaterIsWhatStoodThere) {
  std::mt19937 random(test::Seed(1));
  for (int i = 0; i < 300; ++i) {
    const String text = R"({"root":)" + RandomJson(random, 4) + "}";
    const ComPtr<IJSONObject> document = ParseJSONInPlace(text);
    // Compared both before and after ReadAll, since reading the elements must not alter what is
    // written.
    ASSERT_EQ(document->ToText(), text);
    ReadAll(document.Get());
    ASSERT_EQ(document->ToText(), text);
  }
}

TEST(JSONInPlace, CountsWhatMayBeReadAndOfManyFeaturesTheLargest) {
  // The 1002 fits a thousand numbers plus the list and the root object. Of the 300 features, the
  // last 100 hold a ring of a thousand numbers, over 100,000 values together; a result between
  // 1000 and 2000 shows that only one large ring is counted, and the large ones stand late in the
  // list.
  String numbers = "[0";
  for (int i = 1; i < 1000; ++i) numbers += ",0";
  numbers += "]";
  String features = "[{}";
  for (int i = 1; i < 300; ++i) features += R"(,{"ring":)" + (i < 200 ? "0" : numbers) + "}";
  const auto count = [](const String& list) {
    size_t values = 0;
    ParseJSONInPlace(R"({"list":)" + list + "}", &values);
    return values;
  };
  EXPECT_EQ(count(numbers), 1002);
  features += "]";
  EXPECT_GT(count(features), 1000);
  EXPECT_LT(count(features), 2000);
}

TEST(JSONInPlace, ChecksTheWholeTextAtOnce) {
  // The faulty number stands in the last row and is refused by the parse itself, before a row is
  // read.
  EXPECT_EQ(Guarded([] { ParseJSONInPlace(LongList(R"({"id":1e999})")); }), E_INVALIDARG);
  EXPECT_EQ(Guarded([] { ParseJSONInPlace("[]"); }), E_INVALIDARG);
}

}  // namespace
}  // namespace kelvo
