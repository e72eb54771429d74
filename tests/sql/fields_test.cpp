/*
 * Checks how fields are found by name, how loose values become typed cells and return, how stored
 * dates are read, and how domains judge and keep their values. The conversion tests go from a
 * variant through a cell to a variant of the field's type, then back to a cell that must show the
 * same text. Values that don't fit a field must be refused, not cut or rounded. Domains are
 * compared in their field's type, and are written to and read from both a binary stream and a SOAP
 * message.
 */
#include <gmock/gmock.h>

#include "com/stream.h"
#include "sql/conversions.h"
#include "sql/sql_table.h"
#include "support/geodatabase.h"
#include "xml/message.h"
#include "xml/serialize.h"

namespace kelvo::test {
namespace {

TEST(Fields, TheWholeNameComesBeforeTheColumnOfAQualifiedOne) {
  // "b" stands before "a.b" on purpose: a search that dropped the qualifier first would find 0 for
  // "A.B" instead of 1. "db.t.b" matches no whole name, so its last part decides and gives 0. Case
  // is ignored beyond ASCII as well.
  const Fields fields = {{.name = "b"}, {.name = "a.b"}, {.name = "Höhe"}};
  EXPECT_EQ(fields.Find("A.B"), 1);
  EXPECT_EQ(fields.Find("db.t.b"), 0);
  EXPECT_EQ(fields.Find("HÖHE"), 2);
  EXPECT_EQ(fields.Find("a"), -1);
}

TEST(Conversions, ValuesBecomeCellsAndComeBackInTheFieldsType) {
  // Numbers given for a `Date` count milliseconds from 1970, so -1 is the last millisecond of
  // 1969. An offset is converted to UTC for `Date` (13:45+02:00 becomes 11:45) but kept for
  // `TimestampOffset`. In an automation date the fraction is a time of day whatever the sign, so
  // -1.25 lies on day -1, one before 1899-12-30. A single 1.1 must show as "1.1", without the
  // digits that widening to double would add.
  const std::tuple<FieldType, Variant, const char*> cases[] = {
      {FieldType::SmallInteger, true, "1"},
      {FieldType::Integer, "12", "12"},
      {FieldType::Integer, 3.0, "3"},
      {FieldType::BigInteger, "9007199254740993", "9007199254740993"},
      {FieldType::Single, 1.1f, "1.1"},
      {FieldType::Double, 2, "2"},
      {FieldType::String, 2.5, "2.5"},
      {FieldType::String, "", ""},
      {FieldType::GUID, "0a1b2c3d-0000-4000-8000-00000000000a", "{0A1B2C3D-0000-4000-8000-00000000000A}"},
      {FieldType::Date, -1, "1969-12-31 23:59:59.999"},
      {FieldType::Date, "2020-05-01T13:45:00+02:00", "2020-05-01 11:45:00"},
      {FieldType::DateOnly, Variant::FromDate(-1.25), "1899-12-29"},
      {FieldType::TimeOnly, "06:30", "06:30:00"},
      {FieldType::TimestampOffset, "2020-05-01 13:45:00-03:30", "2020-05-01T13:45:00-03:30"},
      {FieldType::Blob, "aGk=", "hi"},
  };
  for (const auto& [type, value, expected] : cases) {
    SCOPED_TRACE(expected);
    String memory;
    const Cell cell = VariantToCell(value, type, &memory).value();
    EXPECT_EQ(Show(cell), expected);
    EXPECT_EQ(cell.kind, CellKindOf(type));
    const Variant back = CellToVariant(cell, type);
    // The variant that comes back has the type belonging to the field, whatever type went in: the
    // text "12" returns as an integer.
    EXPECT_EQ(back.Type(), VariantTypeOf(type));
    EXPECT_EQ(Show(VariantToCell(back, type, &memory).value()), expected);
    EXPECT_EQ(BasicDefault(type).Type(), VariantTypeOf(type));
  }
}

TEST(Conversions, NothingIsLostInSilence) {
  // Several values lie just past a limit: 32768 is one above the largest 16-bit integer, 1e19
  // exceeds the 64-bit range, 1e39 that of a float, and 2023 has no February 29. Others would fit
  // only if something were dropped, such as the half of 1.5 or the "abc" of "12abc".
  const std::pair<FieldType, Variant> cases[] = {
      {FieldType::SmallInteger, 32768}, {FieldType::Integer, 1.5},       {FieldType::Integer, "12abc"},
      {FieldType::BigInteger, 1e19},    {FieldType::Single, 1e39},       {FieldType::Double, "NaN"},
      {FieldType::GUID, "abc"},         {FieldType::Date, "2023-02-29"}, {FieldType::Date, 1e300},
      {FieldType::DateOnly, "13:45"},   {FieldType::Blob, "%%%"},        {FieldType::Geometry, "POINT (1 2)"},
  };
  for (const auto& [type, value] : cases) EXPECT_FALSE(FitValue(value, type)) << value.AsText();
}

TEST(Conversions, StoredDatesAreReadInEveryFormAndWrittenInOne) {
  // Whatever form is read, the text written has UTC, three decimals and a Z: 13:45:00.5+02:00
  // becomes 11:45:00.500Z. An empty expected text means that reading must fail, as for a day that
  // doesn't exist, stray characters or a time without a date.
  const std::pair<const char*, const char*> cases[] = {
      {"1969-12-31T23:59:59.009Z", "1969-12-31T23:59:59.009Z"},
      {"0100-01-01T00:00:00Z", "0100-01-01T00:00:00.000Z"},
      {"9999-12-31T23:59:59.999Z", "9999-12-31T23:59:59.999Z"},
      {"2020-02-29 13:45", "2020-02-29T13:45:00.000Z"},
      {"2020-02-29T13:45:00.5+02:00", "2020-02-29T11:45:00.500Z"},
      {"2021-02-29T13:45:00Z", ""},
      {"2020-02-28T13:45:00.00xZ", ""},
      {"13:45:00", ""},
  };
  for (const auto& [text, expected] : cases) {
    Moment moment = 0;
    EXPECT_EQ(ParseStoredDate(text, &moment) ? String(StoredDateText(moment).View()) : "", expected) << text;
  }
}

TEST(Domains, ValuesAreComparedAsTheFieldHoldsThem) {
  // The codes are 16-bit integers, yet a double 2.0 must find code 2, since it is converted to the
  // field's type first. 1.5 has no such form and is refused, not rounded to a code. Null is
  // allowed.
  const Domain kinds{.fieldType = FieldType::SmallInteger, .codes = {{int16_t{1}, "Oak"}, {int16_t{2}, "Ash"}}};
  EXPECT_EQ(FindCode(kinds, 2.0)->name, "Ash");
  EXPECT_TRUE(Allows(kinds, Variant::Null()));
  EXPECT_FALSE(Allows(kinds, 1.5));

  // 1.1f is slightly more than the double 1.1, so comparing both as doubles would refuse the upper
  // limit itself. Taken as singles they are equal.
  const Domain shares{.type = DomainType::Range, .fieldType = FieldType::Single, .low = 0, .high = 1.1};
  EXPECT_TRUE(Allows(shares, 1.1f));
  EXPECT_FALSE(Allows(shares, -0.1));
  EXPECT_FALSE(Allows(shares, "many"));
}

TEST(Domains, SurviveStreamAndXml) {
  const auto saved = std::make_shared<const Domain>(Domain{.name = "kinds",
                                                           .fieldType = FieldType::String,
                                                           .codes = {{"o", "Oak"}, {"a", "Ash"}},
                                                           .high = 9.5,
                                                           .split = SplitPolicy::Duplicate});
  // `none` starts out holding a domain, so the load has to overwrite it with null for the check
  // below to pass.
  DomainPtr streamed, none = saved, fromXml;
  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  // A null domain leaves a record of its own in the stream. The loads must follow the order of the
  // saves, null first.
  ASSERT_EQ(SaveDomain(stream, nullptr), S_OK);
  ASSERT_EQ(SaveDomain(stream, saved), S_OK);
  // Saving leaves the position behind the last domain, so it goes back to the start before
  // loading.
  Must(stream->Seek(0, SeekFrom::start));
  ASSERT_EQ(LoadDomain(stream, &none), S_OK);
  ASSERT_EQ(LoadDomain(stream, &streamed), S_OK);
  EXPECT_EQ(none, nullptr);

  SoapMessage sent, received;
  sent.name = "Domains";
  String xml;
  ASSERT_EQ(SaveDomain(sent.parameters, "Result", saved), S_OK);
  ASSERT_EQ(WriteSoap(sent, &xml), S_OK);
  ASSERT_EQ(ReadSoap(xml, &received), S_OK);
  // 0 is the position of the only parameter, the one saved as "Result".
  ASSERT_EQ(LoadDomain(received.parameters, 0, &fromXml), S_OK);

  for (const DomainPtr& loaded : {streamed, fromXml}) {
    EXPECT_EQ(std::tie(loaded->name, loaded->fieldType, loaded->high, loaded->split),
              std::tie(saved->name, saved->fieldType, saved->high, saved->split));
    ASSERT_EQ(loaded->codes.size(), 2u);
    EXPECT_EQ(FindCode(*loaded, "a")->name, "Ash");
  }
}

}  // namespace
}  // namespace kelvo::test
