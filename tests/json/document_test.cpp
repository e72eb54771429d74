/*
 * Parses, changes and writes JSON documents and checks which inputs are accepted, which type a
 * value gets and what text comes back. Most tests go from text through ParseJSON to Member or
 * ToText; others fill an empty object with platform objects or form values. Failures surface as an
 * HRESULT through Guarded and as error info, which is kept between calls and is therefore cleared
 * or taken around the checks.
 */
#include <gtest/gtest.h>

#include "base/collections.h"
#include "base/property_set.h"
#include "base/time.h"
#include "com/error_info.h"
#include "com/stream.h"
#include "json/in_place.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

// The outer object counts as one level, so depth must be at least 1: Nested(3) is an object
// holding [[]].
String Nested(size_t depth) { return R"({"a":)" + String(depth - 1, '[') + String(depth - 1, ']') + "}"; }

TEST(JSONDocument, TellsKindsApartAndKeepsIntegersExact) {
  // Chosen for the borders: 5.0 has no fraction and counts as an integer, big is 2^53 + 1, which a
  // double cannot hold, and huge is 2^63, one more than int64_t can hold, so it becomes a plain
  // number.
  const auto object = ParseJSON(R"({"n":null,"b":true,"i":5.0,"big":9007199254740993,"huge":9223372036854775808,
                                 "d":0.1,"tiny":1e-999,"t":"12","o":{},"a":[7,"7"]})");
  // Keys are compared with their case: N is absent although n exists with a null value.
  const std::pair<const char*, JSONKind> kinds[] = {
      {"N", JSONKind::absent},    {"n", JSONKind::null}, {"b", JSONKind::boolean}, {"i", JSONKind::integer},
      {"huge", JSONKind::number}, {"t", JSONKind::text}, {"o", JSONKind::object},  {"a", JSONKind::array}};
  for (const auto& [key, kind] : kinds) EXPECT_EQ(object->Kind(key), kind) << key;

  EXPECT_EQ(Member<int64_t>(object, "big"), 9007199254740993);
  EXPECT_EQ(Member<double>(object, "tiny"), 0);
  // None of these fits an int32_t: too large, a fraction, a text even though it holds digits,
  // null, a boolean, and a missing key.
  for (const char* key : {"big", "d", "t", "n", "b", "none"}) EXPECT_FALSE(Member<int32_t>(object, key)) << key;
  EXPECT_EQ(Member<String>(object, "d"), "0.1");
  EXPECT_EQ(Member<String>(object, "b"), "true");
  for (const char* key : {"n", "o", "a"}) EXPECT_FALSE(Member<String>(object, key)) << key;

  EXPECT_EQ(object->GetVariant("none").Type(), VT_EMPTY);
  EXPECT_EQ(object->GetVariant("n").Type(), VT_NULL);
  EXPECT_EQ(ToMoment(object->GetDate("t").value()), 12);

  // Member turns the number 0.1 into text above, but Get on an array converts in neither
  // direction: 7 is not got as a text, nor "7" as a number.
  const auto array = *Member<ComPtr<IJSONArray>>(object, "a");
  String text;
  int32_t number = 0;
  EXPECT_FALSE(array->Get(0, &text));
  EXPECT_FALSE(array->Get(1, &number));
  EXPECT_EQ(array->Kind(-1), JSONKind::absent);
}

TEST(JSONDocument, ReadsEverySpellingOfANumberExactly) {
  // The bits must equal what strtod yields. The list includes the largest finite double, the
  // smallest one above zero, and a number just below the smallest normal double with more digits
  // than a double can hold.
  for (const String text : {"-0.5", "1.5E+3", "-2e-7", "0.30000000000000004", "1.7976931348623157e308", "5e-324",
                            "-123456789012345678901234567890.5", "2.2250738585072011123456789012345678e-308"}) {
    EXPECT_EQ(Member<double>(ParseJSON(R"({"a":)" + text + "}"), "a"), std::strtod(text.c_str(), nullptr)) << text;
  }
}

TEST(JSONDocument, HalvesOfCharactersBecomeReplacementCharacters) {
  // Two escapes make one character only as a high half followed directly by a low one. In the
  // fifth case the first high half is replaced alone and the second still finds its partner; in
  // the last the backslash itself is escaped, so no character code is read.
  const std::pair<const char*, const char*> cases[] = {{R"(\ud83d\ude00)", "\U0001F600"},
                                                       {R"(cut\uD83D)", "cut\uFFFD"},
                                                       {R"(\ude00\ud83d)", "\uFFFD\uFFFD"},
                                                       {R"(\ud83d\u0041)",
                                                        "\uFFFD"
                                                        "A"},
                                                       {R"(\ud83d\ud83d\ude00)", "\uFFFD\U0001F600"},
                                                       {R"(\\ud83d)", R"(\ud83d)"}};
  for (const auto& [written, read] : cases) {
    const String text = String(R"({"a":")") + written + "\"}";
    EXPECT_EQ(Member<String>(ParseJSON(text), "a"), read) << written;
  }
}

TEST(JSONDocument, RefusesWhatIsNotWhollyOneObject) {
  // The explicit length 4 keeps the zero byte and the x behind it; as a plain C string the text
  // would end after the braces and be valid. Numbers too large for a double are refused, whereas
  // 1e-999 above is read as 0.
  const String texts[] = {" ",
                          "[]",
                          "5",
                          "{",
                          "{} {}",
                          R"({"a":1,})",
                          R"({"a" 1})",
                          R"({"a":NaN})",
                          R"({"a":01})",
                          R"({"a":1e999})",
                          "{\"a\":\"\xFF\"}",
                          String("{}\0x", 4),
                          Nested(257),
                          Nested(500'000),
                          R"({"a":)" + String(100'000, '9') + "}"};
  for (const String& text : texts) {
    // Emptied first, so that error info left by earlier code is not taken for that of
    // TryParseJSON, which must fail without leaving one. ParseJSON must leave one.
    ClearErrorInfo();
    EXPECT_FALSE(TryParseJSON(text)) << text.substr(0, 30);
    EXPECT_FALSE(TakeErrorInfo());
    EXPECT_EQ(Guarded([&] { ParseJSON(text); }), E_INVALIDARG) << text.substr(0, 30);
    EXPECT_TRUE(TakeErrorInfo());
  }
  EXPECT_EQ(ParseJSON(Nested(256))->ToText(), Nested(256));
  // No text at all stands for an empty object, while a single space is refused above.
  EXPECT_EQ(ParseJSON("")->ToText(), "{}");
}

TEST(JSONDocument, KeepsOrderAndSharesChildren) {
  // A repeated key keeps its first place and takes the last value, so a is 3 and still comes
  // first. AddArray replaces the 4 in place, but b, removed and put again, moves to the end.
  const auto object = ParseJSON(R"({"a":1,"b":2,"a":3,"c":4})");
  const ComPtr<IJSONArray> child = object->AddArray("c");
  object->Remove("b");
  object->Put("b", "again");
  object->AddRaw("raw", R"({"x": 1})");
  child->Put(1.5);
  EXPECT_EQ(object->ToText(), R"({"a":3,"c":[1.5],"b":"again","raw":{"x": 1}})");
  EXPECT_EQ(Member<int32_t>(*Member<ComPtr<IJSONObject>>(object, "raw"), "x"), 1);

  // The object now contains itself through its child. Writing must fail instead of recursing
  // without end, and RemoveAll breaks the circle so that the counted references can let both go.
  child->Put(object);
  EXPECT_EQ(Guarded([&] { object->ToText(); }), E_FAIL);
  child->RemoveAll();
}

// A search through all keys for each key would take minutes here.
TEST(JSONDocument, ObjectsWithVeryManyKeysStayQuickAndInOrder) {
  constexpr int32_t kCount = 100'000;
  String text = "{";
  for (int32_t i = 0; i < kCount; ++i) text += '"' + std::to_string(i) + "\":" + std::to_string(i) + ',';
  const auto object = ParseJSON(text + R"("3":-3})");
  for (int32_t i = 0; i < kCount; ++i) {
    if (i % 3 != 0) object->Remove(std::to_string(i));
  }
  object->Put("1", 1);
  // The keys left are the multiples of 3 from 0 to 99999, which are 33334, plus the 1 that was put
  // again at the end: 33335 in all.
  ASSERT_EQ(object->Count(), kCount / 3 + 2);
  const std::span<JSONMember> members = object->Members();
  for (int32_t i = 0; i <= kCount / 3; ++i) {
    ASSERT_EQ(members[i].key, std::to_string(3 * i));
    ASSERT_EQ(Member<int32_t>(object, members[i].key), i == 1 ? -3 : 3 * i);
  }
  EXPECT_EQ(members.back().key, "1");
}

TEST(JSONDocument, AddsThePlatformsObjectsAsValues) {
  ComPtr<IPropertySet> properties;
  ComPtr<ILongArray> ids;
  ComPtr<ITimestampOffset> timestamp;
  ComPtr<ITimeReference> zone;
  test::Must(CreatePropertySet(properties.Out()));
  test::Must(CreateList(ids.Out()));
  const ComPtr<IMemoryStream> blob = CreateMemoryStream("abc");
  // Day 25569 is 1 January 1970, counted from 30 December 1899. The offset of 90 minutes is only
  // appended as +01:30; it does not shift the time of day.
  test::Must(CreateTimestampOffset(25569, 90, timestamp.Out()));
  test::Must(CreateTimeReference("UTC", zone.Out()));
  test::Must(ids->Add(4));
  test::Must(properties->SetProperty("ids", ids));
  test::Must(properties->SetProperty("blob", blob));
  test::Must(properties->SetProperty("at", timestamp));
  // A float is spelt with its own precision; widened to a double first, it would come out as
  // 0.10000000149011612.
  test::Must(properties->SetProperty("ratio", 0.1f));

  const auto object = MakeJSONObject();
  object->Put("set", properties);
  // A time reference has no JSON form here, and the refused Put leaves no member zone behind.
  EXPECT_EQ(Guarded([&] { object->Put("zone", zone); }), E_INVALIDARG);
  EXPECT_EQ(object->ToText(), R"({"set":{"ids":[4],"blob":"YWJj","at":"1970-01-01T00:00:00+01:30","ratio":0.1}})");
}

TEST(JSONDocument, FormValuesGetATypeOnlyWhenNothingIsLost) {
  // A value gets a type only if writing it again gives the same characters: 007, 1.50 and 1e3
  // would come back changed and so stay texts. {a:1} looks like an object but does not parse, and
  // it stays a text without leaving error info.
  const std::pair<const char*, JSONKind> cases[] = {
      {"true", JSONKind::boolean}, {"-12", JSONKind::integer}, {"1.5", JSONKind::number}, {"007", JSONKind::text},
      {"1.50", JSONKind::text},    {"1e3", JSONKind::text},    {" true", JSONKind::text}, {"null", JSONKind::text},
      {"\"a\"", JSONKind::text},   {"", JSONKind::text},       {"1,2", JSONKind::text},   {"{a:1}", JSONKind::text}};
  const auto object = MakeJSONObject();
  ClearErrorInfo();
  for (const auto& [text, kind] : cases) {
    AddFormValue(object, "key", text);
    EXPECT_EQ(object->Kind("key"), kind) << text;
    EXPECT_EQ(Member<String>(object, "key"), text);
  }
  EXPECT_FALSE(TakeErrorInfo());
  AddFormValue(object, "key", " [1, {}] ");
  EXPECT_EQ(object->ToText(), R"({"key":[1,{}]})");
}

TEST(JSONDocument, ReadsFilesByTheirMarkAndRefusesEmptyOnes) {
  // The mark FF FE announces UTF-16 with the low byte first. The literal is split because \0
  // followed by 1 would be read as one octal escape.
  const ComPtr<IMemoryStream> stream =
      CreateMemoryStream(String("\xFF\xFE[\0"
                                "1\0]\0",
                                8));
  EXPECT_EQ(ReadJSON<IJSONArray>(stream)->Count(), 1);
  // The first read left the stream at its end, so this one finds nothing and is refused, unlike
  // the empty text given to ParseJSON.
  EXPECT_EQ(Guarded([&] { ReadJSON<IJSONArray>(stream); }), E_INVALIDARG);
}

}  // namespace
}  // namespace kelvo
