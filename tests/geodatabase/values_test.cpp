/*
 * Two table-driven checks on values. The first puts objects into a SOAP message, reads the text
 * back and compares what arrives with what went in. The second gives pairs of variants to a
 * comparison and expects a set answer. Each loops over a local array, so a new case is one more
 * entry there.
 */
#include <gmock/gmock.h>

#include "com/stream.h"
#include "geodatabase/attachments.h"
#include "geodatabase/tracking.h"
#include "support/geodatabase.h"
#include "xml/message.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;

TEST(ValueObjects, ComeBackEqualFromXmlUnderTheirTypeNames) {
  // The text has a letter outside ASCII and characters that XML must escape, and 2^40 does not fit
  // 32 bits, so a loss of encoding, escaping or width shows up as inequality.
  QueryFilter filter{.where = "a < 'ö&'", .orderBy = "a DESC", .count = 5, .ids = IdSet{3, int64_t{1} << 40}};
  filter.geometry = ShapeOf(Box(0, 1, 2, 3));
  filter.relation = SpatialRelation::Within;
  filter.outputReference = Reference(4326);
  filter.text = {{.kind = TextSearch::kPrefix, .text = "mil", .fields = {"note"}}};
  // The length 3 is given because the data begins with a zero byte, at which a plain C string
  // would end.
  const auto file =
      MakeObject(Attachment{.id = 4, .parentId = 2, .size = 3, .name = "a.bin", .data = String("\0\xFF<", 3)});
  const std::pair<const char*, ComPtr<IUnknown>> cases[] = {
      {"QueryFilter", MakeFilter(filter)},
      {"ArrayOfAttachmentData", MakeObject(std::vector{file})},
      {"EditorTrackingInfo", MakeObject(Tracking{.enabled = true, .creator = "by", .utc = false})},
      {"OwnershipBasedAccessControl", MakeObject(OwnershipAccess{.enabled = true, .othersMayUpdate = false})},
  };
  for (const auto& [type, object] : cases) {
    SCOPED_TRACE(type);
    SoapMessage sent("M", NamespaceOf(kCurrentDocumentVersion)), received;
    String xml;
    ASSERT_OK(sent.parameters->Add("Result", object));
    Must(WriteSoap(sent, &xml));
    EXPECT_THAT(xml, HasSubstr(type));
    ComPtr<IUnknown> read;
    ASSERT_OK(ReadSoap(xml, &received));
    ASSERT_OK(GetXMLObject(received.parameters, "Result", {}, read.Out()));
    EXPECT_TRUE(EqualObjects(read, object)) << xml;
  }
}

TEST(SameValue, GoesByContent) {
  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  Must(WriteBytes(stream, "abc"));
  // 2^60 and 2^60 + 1 round to the same double, so that pair differs only if integers are compared
  // as integers.
  const std::tuple<Variant, Variant, bool> cases[] = {
      {Variant(), Variant::Null(), true},
      {Variant::Null(), "", false},
      {int16_t{2}, 2.0, true},
      {int64_t{1} << 60, (int64_t{1} << 60) + 1, false},
      {"a", "A", false},
      {Variant::FromBytes("abc"), Variant(stream), true},
      {Variant::FromBytes("abd"), Variant(stream), false},
      {Point(1, 2), Point(1, 2), true},
      {Point(1, 2), Point(1, 3), false},
  };
  for (const auto& each : cases) {
    const auto& [a, b, expected] = each;
    // Starting from the wrong answer makes a call that leaves the output untouched fail.
    bool same = !expected;
    ASSERT_OK(SameValue(a, b, &same));
    EXPECT_EQ(same, expected) << &each - cases;
  }
}

}  // namespace
}  // namespace kelvo::test
