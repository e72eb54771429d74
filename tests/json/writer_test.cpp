/*
 * Writes values with a JSONWriter and compares the text, either taken from the writer or sent to a
 * stream. Written runs a callback on a new writer and calls Finish before it takes the text, so a
 * value left open fails there. Spelt writes a single value without a name. The last tests cover
 * marks, which let a caller undo an unfinished value, and output that leaves for the stream early.
 */
#include "json/writer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>

#include "base/text.h"
#include "json/document.h"
#include "support/seed.h"

namespace kelvo {
namespace {

String Written(const std::function<void(JSONWriter&)>& write) {
  JSONWriter writer;
  write(writer);
  writer.Finish();
  return writer.TakeText();
}

template <class T>
String Spelt(const T& value) {
  return Written([&](JSONWriter& writer) { writer.Write({}, value); });
}

TEST(JSONWriter, WritesEveryKindOfValueUnderEveryKindOfName) {
  // A JSONKey is a name prepared once for repeated use; its quotation mark still comes out
  // escaped. An empty pair of braces means no name, as in arrays, while "" is a real, empty name.
  const JSONKey key("a\"b");
  const String text = Written([&](JSONWriter& writer) {
    writer.StartObject();
    writer.Write(key, INT64_MIN);
    writer.Write(String("size"), UINT64_MAX);
    writer.Write("", "text");
    writer.StartArray("list");
    writer.Write({}, true);
    writer.Write({}, nullptr);
    writer.Write({}, std::string_view());
    // Half a day after 1 January 1970 gives 43200000 milliseconds. Bytes are written in Base64.
    writer.Write({}, Variant::FromDate(25569.5));
    writer.Write({}, Variant::FromBytes("abc"));
    writer.Write({}, MakeJSONArray());
    // Raw supplies the comma and returns the text to append to, so two calls make two elements.
    writer.Raw()->append("[1]");
    writer.Raw()->append("2");
    writer.EndArray();
    writer.WriteRaw("raw", "{ }");
    writer.EndObject();
  });
  EXPECT_EQ(text, R"({"a\"b":-9223372036854775808,"size":18446744073709551615,"":"text",)"
                  R"("list":[true,null,null,43200000,"YWJj",[],[1],2],"raw":{ }})");
}

TEST(JSONWriter, SpellsFewDecimalsAsTheStandardLibraryDoes) {
  std::mt19937_64 random(test::Seed(1));
  for (int i = 0; i < 20'000; ++i) {
    // A shift of at least 11 leaves 53 bits with the sign, which a double holds exactly; larger
    // shifts give shorter numbers. Dividing by up to 10^6 then yields at most six decimals.
    const auto digits = static_cast<int64_t>(random()) >> (11 + i % 50);
    const double number = static_cast<double>(digits) / std::pow(10, i % 7);
    char text[40];
    ASSERT_EQ(Spelt(number), String(text, std::to_chars(text, std::end(text), number, std::chars_format::fixed).ptr));
  }
}

TEST(JSONWriter, SpellsNumbersShortAndPlain) {
  // JSON has no spelling for NaN or infinity, so they become null, and the sign of a negative zero
  // is dropped.
  const std::pair<double, const char*> cases[] = {
      {100000, "100000"}, {0.0001, "0.0001"}, {-0.0, "0"},         {0.1 + 0.2, "0.30000000000000004"},
      {1e300, "1e+300"},  {NAN, "null"},      {-INFINITY, "null"}, {-1.5e-9, "-1.5e-09"}};
  for (const auto& [number, text] : cases) EXPECT_EQ(Spelt(number), text);
  EXPECT_EQ(Spelt(Variant(0.1f)), "0.1");

  // Zeros at the end are cut, so 1.999 with two decimals is 2, and -0.001 rounds to 0 without a
  // sign. Decimals of -1 mean no rounding.
  const std::tuple<double, int, const char*> rounded[] = {
      {1.23456, 2, "1.23"}, {1.999, 2, "2"},      {-0.001, 2, "0"},   {120.4, 0, "120"},
      {0.1, 18, "0.1"},     {1e300, 3, "1e+300"}, {1.25, -1, "1.25"}, {1.4e-7, 7, "0.0000001"}};
  for (const auto& [number, decimals, text] : rounded) {
    EXPECT_EQ(Written([&](JSONWriter& writer) { writer.WriteNumber({}, number, decimals); }), text);
  }
}

TEST(JSONWriter, EscapesTextsAndReplacesBrokenUtf8) {
  // The length 15 carries the text past its zero byte: nine single bytes, two for the umlaut and
  // four for the emoji. The slash is not escaped.
  EXPECT_EQ(Spelt(String("q\"\\/\n\t\x01\x1f\0ä😀", 15)), R"("q\"\\/\n\t\u0001\u001f\u0000ä😀")");
  // A stray continuation byte, a cut sequence, an overlong form, half a surrogate pair, a code
  // above U+10FFFF and another cut sequence. How many replacement characters each one yields is
  // left open, as they are removed before comparing.
  for (const char* broken : {"\x80", "\xC3", "\xC0\xAF", "\xED\xA0\x80", "\xF4\x90\x80\x80", "\xE2\x82"}) {
    EXPECT_EQ(Replace(Spelt(broken), "\uFFFD", ""), R"("")");
  }
}

TEST(JSONWriter, LongRandomTextsReadBack) {
  const std::string_view pieces[] = {"plain ascii", "a", "\"", "\\", "\x02", "\x7f", " ", "ä", "€", "😀", "\xFF"};
  std::mt19937 random(test::Seed(1));
  for (int round = 0; round < 200; ++round) {
    String text, appended, read;
    for (size_t count = random() % 1500; count > 0; --count) text += pieces[random() % std::size(pieces)];
    AppendJSONText(&appended, text);
    // The writer and AppendJSONText must escape alike. FF cannot occur in valid UTF-8, so each one
    // becomes exactly one replacement character, whatever stands beside it.
    ASSERT_EQ(Spelt(text), appended);
    ASSERT_TRUE(ParseJSON<IJSONArray>("[" + appended + "]")->Get(0, &read));
    ASSERT_EQ(read, Replace(text, "\xFF", "\uFFFD"));
  }
}

TEST(JSONWriter, RefusesWhatWouldBeNoJSON) {
  // In turn: an object left open, the wrong end, a member without a name, elements with a name of
  // either kind, a second root value, and a rewind to before the array that is still open.
  const std::function<void(JSONWriter&)> misuses[] = {
      [](JSONWriter& w) { w.StartObject(); },
      [](JSONWriter& w) { w.StartObject(), w.EndArray(), w.EndObject(); },
      [](JSONWriter& w) { w.StartObject(), w.Write({}, 1), w.EndObject(); },
      [](JSONWriter& w) { w.StartArray(), w.Write("name", 1), w.EndArray(); },
      [](JSONWriter& w) { w.StartArray(), w.Write(JSONKey("name"), 1), w.EndArray(); },
      [](JSONWriter& w) { w.Write({}, 1), w.Write({}, 2); },
      [](JSONWriter& w) { w.StartArray(), w.Rewind(0), w.EndArray(); },
  };
  for (const auto& misuse : misuses) EXPECT_EQ(Guarded([&] { Written(misuse); }), E_FAIL) << &misuse - misuses;
}

TEST(JSONWriter, RewindsUnfinishedValuesAndStreamsOnlyWhatIsReleased) {
  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  JSONWriter writer(stream);
  const String filler(50'000, '7');
  String expected;
  writer.StartArray();
  for (int i = 0; i < 10; ++i) {
    const size_t mark = writer.Mark();
    writer.StartObject();
    writer.Write("a", filler);
    writer.Raw("b")->append(filler);
    // What follows the mark may still be rewound, so none of it may have reached the stream yet.
    ASSERT_LE(stream->Bytes().size(), mark);
    if (i % 2 == 0) {
      writer.Rewind(mark);
    } else {
      writer.EndObject();
      // The first object is rewound together with its place in the list, so the one from round 1
      // follows the opening bracket without a comma.
      expected += Format(R"(%s{"a":"%s","b":%s})", i == 1 ? "[" : ",", filler, filler);
    }
    writer.Release(mark);
  }
  // Five objects of a little over 100,000 bytes are kept; more than 300,000 bytes must have left
  // before Finish.
  EXPECT_GT(stream->Bytes().size(), 300'000u);
  writer.EndArray();
  writer.Finish();
  EXPECT_TRUE(stream->Bytes() == expected + "]");
}

TEST(JSONWriter, TellsTheFailureOfItsStream) {
  // The running program's own file is opened for reading, so writing to it fails. The text is long
  // enough to reach the stream within Write, and the error must be the one that the stream itself
  // gives.
  const ComPtr<IStream> readOnly = OpenFile("/proc/self/exe");
  JSONWriter writer(readOnly);
  EXPECT_EQ(Guarded([&] { writer.Write({}, String(200'000, 'x')); }), readOnly->Write("x", 1));
}

}  // namespace
}  // namespace kelvo
