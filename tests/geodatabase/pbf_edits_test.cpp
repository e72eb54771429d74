/*
 * Feeds length-prefixed messages to ReadDelimited, sends values through EncodeValue and
 * DecodeValue, and turns an attachment into JSON. Fields and values are separate lists matched by
 * position, so a name can stand without a value, and the tests fix what that means in each place.
 */
#include "geodatabase/pbf_edits.h"

#include <gmock/gmock.h>

#include "com/stream.h"
#include "geodatabase/features.pb.h"
#include "json/document.h"
#include "support/geodatabase.h"
#include "support/pbf_values.h"

namespace kelvo::test {
namespace {

// Stops at the first result other than S_OK, so the last entry tells how the stream ended: S_FALSE
// for a proper end, E_FAIL for a broken one.
std::vector<HRESULT> ReadAll(String bytes) {
  const ComPtr<IMemoryStream> stream = CreateMemoryStream(std::move(bytes));
  std::vector<HRESULT> results;
  kelvoPBuffer::LayerEditCollection edits;
  do {
    results.push_back(Guarded([&] { return ReadDelimited(stream, &edits) ? S_OK : S_FALSE; }));
  } while (results.back() == S_OK);
  return results;
}

TEST(PbfEdits, OnlyAnEndBetweenMessagesIsAnEnd) {
  kelvoPBuffer::LayerEditCollection edits;
  edits.add_layer_edits()->add_fields(String(200, 'f'));
  const String body = edits.SerializeAsString();
  // A two-byte varint length: the low seven bits with the continuation bit set, then 1 for 128. A
  // body of 206 bytes gives 78 + 128. This holds only from 128 to 255 bytes, hence the 200
  // letters.
  const String message = String{static_cast<char>(body.size() | 0x80), 1} + body;
  // A zero byte is the length of an empty message, which reads as a message and not as an end.
  // Ending inside a length or a body fails, as do invalid content, a length near 4 GB and a varint
  // that does not stop.
  const std::pair<String, std::vector<HRESULT>> cases[] = {
      {"", {S_FALSE}},
      {message + '\0' + message, {S_OK, S_OK, S_OK, S_FALSE}},
      {message + message.substr(0, 1), {S_OK, E_FAIL}},
      {message.substr(0, 100), {E_FAIL}},
      {"\x02\xFF\xFF", {E_FAIL}},
      {"\xFF\xFF\xFF\xFF\x0F", {E_FAIL}},
      {String(20, '\x80'), {E_FAIL}},
  };
  for (const auto& [bytes, expected] : cases) EXPECT_EQ(ReadAll(bytes), expected) << bytes.size();
}

TEST(PbfEdits, AValueThatIsNotSentIsNotNull) {
  kelvoPBuffer::LayerEdit edit;
  kelvoPBuffer::KelvoTypes_Feature feature;
  const Values sent = {{"depth", 70'000}, {"name", nullptr}, {"kept", Variant()}, {"seen", Variant::FromDate(-1.25)}};
  for (const auto& [name, value] : sent) {
    edit.add_fields(name);
    EncodeValue(value, feature.add_values());
  }
  edit.add_fields("beyond");
  const auto decode = [&](const char* field, FieldType type) {
    return DecodeValue(edit, feature, field, type).value();
  };
  EXPECT_EQ(decode("DEPTH", FieldType::Integer), Variant(70'000));
  EXPECT_EQ(decode("seen", FieldType::Date), Variant::FromDate(-1.25));
  EXPECT_EQ(decode("name", FieldType::String).Type(), VT_NULL);
  // An empty value, a name without a value and an unlisted name all come back empty, unlike the
  // null above.
  for (const char* field : {"kept", "beyond", "unknown"}) EXPECT_EQ(decode(field, FieldType::String).Type(), VT_EMPTY);

  // 70000 does not fit into 16 bits, and it is refused rather than cut off.
  EXPECT_FALSE(DecodeValue(edit, feature, "depth", FieldType::SmallInteger));
  feature.mutable_values(3)->set_date(INT64_MIN);
  EXPECT_FALSE(DecodeValue(edit, feature, "seen", FieldType::Date));
}

TEST(PbfEdits, AnAttachmentBecomesItsJSONForm) {
  kelvoPBuffer::Attachment attachment;
  attachment.add_names("name");
  attachment.add_values()->set_text("a.txt");
  attachment.add_names("data");
  // "data" has a name but no value yet, which is an error here; once the blob is added, its bytes
  // appear as Base64.
  EXPECT_EQ(Guarded([&] { ToJSON(attachment); }), E_INVALIDARG);
  attachment.add_values()->set_blob("hi");
  const ComPtr<IJSONObject> object = ToJSON(attachment);
  EXPECT_EQ(Member<String>(object, "name"), "a.txt");
  EXPECT_EQ(Member<String>(object, "data"), "aGk=");
}

}  // namespace
}  // namespace kelvo::test
