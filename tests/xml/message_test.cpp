/*
 * Exercises the SOAP layer from both ends: hand-written envelopes are read and picked apart, and
 * values are written, read back and compared. Parameter and object tests build their input through
 * Request, while value and object round trips go through SentAndReceived. The remaining tests
 * check rejected envelopes, fault text and the mapping between version numbers, namespaces and
 * JSON text. Tests share no state.
 */
#include "xml/message.h"

#include <gmock/gmock.h>

#include <cmath>

#include "base/collections.h"
#include "base/property_set.h"
#include "base/time.h"
#include "com/persist.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

using testing::HasSubstr;

// Wraps the parameters in a Query call. The envelope declares the prefixes i and k, so callers can
// write i:nil, i:type or k: names without declaring them.
SoapMessage Request(const String& parameters) {
  SoapMessage request;
  EXPECT_EQ(ReadSoap(R"(<s:Envelope xmlns:s="s" xmlns:i="i" xmlns:k="urn:kelvo:schema:10.1"><s:Header/><s:Body>)"
                     "<k:Query>" +
                         parameters + "</k:Query></s:Body></s:Envelope>",
                     &request),
            S_OK);
  return request;
}

Variant SentAndReceived(const Variant& value) {
  SoapMessage response("QueryResponse"), received;
  String bytes;
  // Starts as a value that no test sends, so a read that reports S_OK without setting its output
  // still fails the comparison.
  Variant read = "untouched";
  EXPECT_EQ(response.parameters->Add("Result", value), S_OK);
  EXPECT_EQ(WriteSoap(response, &bytes), S_OK);
  EXPECT_EQ(ReadSoap(bytes, &received), S_OK);
  EXPECT_EQ(GetXMLMember(received.parameters, "Result", &read), S_OK) << bytes;
  return read;
}

// S_FALSE means absent or nil, E_INVALIDARG means present but not convertible. Names match by
// case, so "id" does not find Id.
TEST(Soap, ReadsParametersAndKeepsAbsentAndWrongApart) {
  const SoapMessage request = Request(R"(<k:Id> 7 </k:Id><Big>3000000000</Big><Half>1.5</Half><Flag>1</Flag>)"
                                      R"(<Text>a &amp;<![CDATA[ <b>]]></Text><Nil i:nil="true"/>)");
  EXPECT_EQ(request.name, "Query");
  EXPECT_EQ(VersionOf(request.xmlNamespace), 5);
  IXMLSerializeData* data = request.parameters;
  int32_t number = 0;
  bool flag = false;
  String text;
  EXPECT_EQ(GetXMLMember(data, "Id", &number), S_OK);
  // 3000000000 is above the int32_t maximum of 2147483647, and 1.5 must not be rounded.
  for (const char* name : {"Big", "Half", "Text"}) EXPECT_EQ(GetXMLMember(data, name, &number), E_INVALIDARG) << name;
  for (const char* name : {"id", "Nil"}) EXPECT_EQ(GetXMLMember(data, name, &number), S_FALSE) << name;
  // Still 7 from the first read: neither failed nor absent reads may touch the output.
  EXPECT_EQ(number, 7);
  EXPECT_EQ(GetXMLMember(data, "Id", &flag), E_INVALIDARG);
  EXPECT_EQ(GetXMLMember(data, "Flag", &flag), S_OK);
  EXPECT_TRUE(flag);
  EXPECT_EQ(GetXMLMember(data, "Text", &text), S_OK);
  // The entity gives "a &" and the CDATA section " <b>"; both join into one text with the inner
  // space kept.
  EXPECT_EQ(text, "a & <b>");
}

TEST(Soap, RefusesWhatIsNoEnvelopeWithOneMessage) {
  for (const char* bytes : {"", "{}", "<Envelope><Body><A></Body></Envelope>", "<Envelope><Body/></Envelope>",
                            "<Envelope><Body><A/><B/></Body></Envelope>", "<Other><Body><A/></Body></Other>"}) {
    SoapMessage request;
    EXPECT_EQ(ReadSoap(bytes, &request), E_INVALIDARG) << bytes;
    // Even after a failed read, parameters must not be null.
    EXPECT_TRUE(request.parameters);
  }
}

// The string with \r\n is a hard case because XML parsers turn a literal \r\n into \n, so the
// carriage return must be written in escaped form to survive.
TEST(Soap, ValuesKeepTheirTypeOnTheWay) {
  SafeArray mixed(VT_VARIANT);
  test::Must(mixed.Add(1));
  test::Must(mixed.Add("two"));
  const Variant values[] = {Variant(),
                            nullptr,
                            true,
                            int16_t{-3},
                            4,
                            INT64_MIN,
                            0.1f,
                            0.1 + 0.2,
                            -HUGE_VAL,
                            "",
                            "  ",
                            "<a>&\"\r\n\tä",
                            Variant::FromDate(ToDate(1'600'000'000'123)),
                            Variant::FromBytes(String("\0\xFF", 2)),
                            mixed};
  // The pointer difference prints the index of the failing value.
  for (const Variant& value : values) EXPECT_TRUE(SentAndReceived(value) == value) << &value - values;
  // The length of 7 keeps the embedded NUL and counts ä as two bytes. NUL, \x01 and the stray \xFF
  // cannot stand in XML text, so each comes back as U+FFFD.
  EXPECT_EQ(SentAndReceived(String("a\0b\x01\xFFä", 7)).Text(), "a\uFFFDb\uFFFD\uFFFDä");
}

TEST(Soap, ThePlatformsObjectsComeBackEqual) {
  ComPtr<ITimeReference> zone;
  ComPtr<ITimeValue> time;
  ComPtr<ITimestampOffset> timestamp;
  ComPtr<ILongArray> none;
  ComPtr<ILongLongArray> ids;
  ComPtr<IStringArray> names;
  ComPtr<IObjectArray> objects;
  ComPtr<IPropertySet> properties;
  test::Must(CreateTimeReference("Europe/Zurich", zone.Out()));
  test::Must(zone->PutRespectsDaylightSavingTime(false));
  test::Must(CreateTimeValue(std::nullopt, 44000.5, time.Out()));
  test::Must(time->PutTimeReference(zone));
  test::Must(CreateTimestampOffset(44000.25, -210, timestamp.Out()));
  test::Must(CreateList(none.Out()));
  test::Must(CreateList(ids.Out()));
  // Too large for 32 bits, so a narrowing round trip would show.
  test::Must(ids->Add(5'000'000'000));
  test::Must(CreateList(names.Out()));
  test::Must(names->Add(""));
  test::Must(CreateList(objects.Out()));
  // The empty braces add a null item, which must keep its place in the list.
  for (const ComPtr<IUnknown>& item : {ComPtr<IUnknown>(time), {}, {timestamp}, {none}, {ids}, {names}})
    test::Must(objects->Add(item));
  test::Must(CreatePropertySet(properties.Out()));
  test::Must(properties->SetProperty("objects", objects));
  test::Must(properties->SetProperty("cleared", nullptr));
  test::Must(properties->SetProperty("kept", Variant()));
  // The object read back is rebuilt from bytes, so it is compared by content, not by pointer.
  EXPECT_TRUE(EqualObjects(SentAndReceived(properties).Object(), properties));
}

TEST(Soap, ObjectsAreMadeOnlyOfKnownTypesAndNotTooDeep) {
  String opening, closing;
  // Builds 100,000 nested arrays. Request still expects S_OK for them, so the depth limit must
  // take effect when the object is made, not when the envelope is read.
  for (int i = 0; i < 100'000; ++i) opening += R"(<A i:type="ArrayOfObject">)", closing += "</A>";
  const std::tuple<String, HRESULT, bool> cases[] = {
      {"<A><Int>1</Int></A>", S_OK, true},
      {"<A> </A>", S_OK, false},
      {R"(<A i:type="k:ArrayOfString"><S>x</S></A>)", S_OK, true},
      {"<A><Int>x</Int></A>", E_INVALIDARG, false},
      {"<A>1,2</A>", E_INVALIDARG, false},
      {R"(<A i:type="k:Workspace"/>)", REGDB_E_CLASSNOTREG, false},
      {opening + closing, E_FAIL, false},
  };
  for (const auto& [xml, result, isMade] : cases) {
    ComPtr<IUnknown> object;
    // ArrayOfInt is the type used when the element has no i:type; the ArrayOfString case overrides
    // it. The cut to 40 characters keeps the three-million-character nested case out of failure
    // output.
    EXPECT_EQ(GetXMLObject(Request(xml).parameters, "A", "ArrayOfInt", object.Out()), result) << xml.substr(0, 40);
    EXPECT_EQ(object != nullptr, isMade) << xml.substr(0, 40);
  }
}

TEST(Soap, AFaultCarriesCodeAndText) {
  const String fault = SoapFault(E_FAIL, ErrorInfo{"No <layer> 7."});
  EXPECT_THAT(fault, HasSubstr("<faultstring>No &lt;layer&gt; 7.</faultstring>"));
  // E_FAIL is 0x80004005, printed as a signed 32-bit decimal.
  EXPECT_THAT(fault, HasSubstr("<code>-2147467259</code>"));
  EXPECT_THAT(SoapFault(E_FAIL, std::nullopt), testing::ContainsRegex("<faultstring>[A-Z]"));
}

TEST(DocumentVersions, MapToNamespacesAndTexts) {
  // Not every version survives: 0 reads back as 4, and both 6 and 400 read back as 370.
  for (const auto& [version, readBack] : {std::pair{0, 4}, {4, 4}, {5, 5}, {6, 370}, {400, 370}}) {
    EXPECT_EQ(VersionOf(NamespaceOf(version)), readBack);
  }
  EXPECT_EQ(VersionOf("urn:other"), -1);
  // Each part becomes one decimal digit: 2, 9 and 1 give 291.
  EXPECT_EQ(VersionFromJSON("2.9.1"), 291);
  EXPECT_EQ(VersionToJSON(291), "2.9.1");
  // Malformed or overflowing text falls back to 370, unlike an unknown namespace, which gives -1.
  for (const char* text : {"", "x.1", "1..2", "99999999999.0.0"}) EXPECT_EQ(VersionFromJSON(text), 370) << text;
}

}  // namespace
}  // namespace kelvo
