/*
 * Writes values through an AMFWriter into a memory stream and compares the bytes, spelt in
 * hexadecimal, with expected ones. Written makes a new stream and writer for its callback and
 * finishes the writer before taking the bytes, so class references start empty on each call.
 * Digits strips the spaces that group the expected bytes.
 */
#include "json/amf_writer.h"

#include <gtest/gtest.h>

#include <functional>

#include "base/text.h"
#include "json/document.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

// In hexadecimal digits.
String Written(const std::function<void(AMFWriter&)>& write) {
  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  AMFWriter writer(stream);
  write(writer);
  writer.Finish();
  return EncodeHex(stream->Bytes());
}

String Digits(std::string_view spaced) { return Replace(spaced, " ", ""); }

TEST(AMFWriter, WritesValuesAtTheEdgesOfTheirForms) {
  const ComPtr<IJSONObject> object = ParseJSON(R"({"a":[true]})");
  // Integers carry seven bits per byte, except that a fourth byte carries eight: 0x7F fits in one,
  // 0x80 becomes 81 00. They are signed with 29 bits, so 0x0FFFFFFF is the largest and 0x10000000
  // goes out as the double 2^28. Lengths are shifted left by one with the low bit set: two bytes
  // give 05.
  const std::pair<Variant, const char*> cases[] = {
      {0x7F, "04 7f"},
      {0x80, "04 8100"},
      {0x4000, "04 818000"},
      {0x1FFFFF, "04 ffff7f"},
      {0x200000, "04 80c08000"},
      {0x0FFFFFFF, "04 bfffffff"},
      {-1, "04 ffffffff"},
      {0x10000000, "05 41b0000000000000"},
      {1.0, "05 3ff0000000000000"},
      {nullptr, "01"},
      {"hi", "06 05 6869"},
      {Variant::FromBytes("hi"), "0c 05 6869"},
      {object, "0a 0b 01 0361 09 03 01 03 01"},
  };
  for (const auto& [value, bytes] : cases) {
    EXPECT_EQ(Written([&](AMFWriter& writer) { writer.WriteVariant(value); }), Digits(bytes));
  }
}

TEST(AMFWriter, DefinesAClassOnceAndRefersToItLater) {
  const String bytes = Written([](AMFWriter& writer) {
    int32_t index = -1;
    writer.StartArray(2);
    writer.StartTypedObject("C", 1, true, &index);
    writer.WriteMemberName("s");
    writer.EndTraits();
    writer.WriteInteger(1);
    writer.WriteMemberName("d");
    writer.WriteBoolean(false);
    writer.EndObject();
    writer.ReferTypedObject(index);
    writer.WriteNull();
    writer.EndObject();
    writer.EndArray();
  });
  // 1b packs the flags: inline object, inline class, dynamic, one fixed member. The second
  // object's 01 refers to class 0 instead; then come its null and the end of its dynamic members.
  EXPECT_EQ(bytes, Digits("09 05 01"
                          "0a 1b 0343 0373 0401 0364 02 01  0a 01 01 01"));
}

TEST(AMFWriter, RefusesWhatNobodyCouldRead) {
  // In turn: fewer elements than announced, more than announced, a class index not yet defined,
  // and a class that announces one member name but gives none.
  const std::function<void(AMFWriter&)> misuses[] = {
      [](AMFWriter& w) { w.StartArray(1), w.EndArray(); },
      [](AMFWriter& w) { w.StartArray(0), w.WriteNull(), w.EndArray(); },
      [](AMFWriter& w) { w.ReferTypedObject(0); },
      [](AMFWriter& w) { w.StartTypedObject("C", 1, false, nullptr), w.EndTraits(), w.WriteNull(), w.EndObject(); },
  };
  for (const auto& misuse : misuses) EXPECT_EQ(Guarded([&] { Written(misuse); }), E_FAIL) << &misuse - misuses;
}

}  // namespace
}  // namespace kelvo
