/*
 * Checks the reading and writing of ISO dates, the naming of time zones, conversion between local
 * time and UTC, and the rules of the time value objects. Expected times are written as text and
 * turned into dates by a small helper, so that the tables stay readable. The zone tests run one
 * object through many rows, with and without summer time.
 */
#include "base/time.h"

#include <gtest/gtest.h>

#include "com/persist.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

using enum IsoParts;

// Takes the time as written, without applying an offset. A text that is no date makes value()
// throw, so a typing error in a table fails its test.
Date At(const char* text) { return ToDate(ParseDateParts(text).value().local); }

TEST(Iso, ReadsAndWritesEachForm) {
  // With dateTime an offset is applied: 00:30 at +01:00 becomes 23:30 of the day before. With
  // withOffset the local time is kept and the offset returned beside it. Fractions are rounded to
  // milliseconds, .1236 to .124, except where that would carry the last second of 9999 into the
  // year 10000.
  const std::tuple<IsoParts, const char*, const char*> cases[] = {
      {dateTime, "2020-05-01 13:45", "2020-05-01T13:45:00"},
      {dateTime, "2020-05-01", "2020-05-01T00:00:00"},
      {dateTime, "2020-05-01T00:30:00.1236+01:00", "2020-04-30T23:30:00.124"},
      {dateTime, "1850-01-01T06:00:00Z", "1850-01-01T06:00:00"},
      {dateTime, "9999-12-31T23:59:59.9999999", "9999-12-31T23:59:59.999"},
      {dateOnly, "2024-02-29", "2024-02-29"},
      {timeOnly, "06:00:00.5", "06:00:00.500"},
      {withOffset, "2020-05-01T13:45:00-0330", "2020-05-01T13:45:00-03:30"},
      {withOffset, "2020-05-01 13:45:00 +02:00", "2020-05-01T13:45:00+02:00"},
      {withOffset, "2020-05-01T13:45:00Z", "2020-05-01T13:45:00+00:00"},
  };
  // Both variables are fresh for each row, so no row can pass with the offset of the one before.
  for (const auto& [parts, text, written] : cases) {
    Date date = 0;
    int16_t offset = 0;
    EXPECT_TRUE(ParseIso(text, parts, &date, &offset)) << text;
    EXPECT_EQ(IsoText(date, parts, offset), written);
  }
}

TEST(Iso, RefusesWhatIsNoSuchText) {
  // Each text is refused for the form asked for, though some would suit another: a time for
  // dateOnly, a bare date and time for withOffset. The year 1900 was no leap year, 99 is too
  // early, and hour 24 is not taken for midnight.
  const std::pair<IsoParts, const char*> cases[] = {{dateOnly, ""},
                                                    {dateOnly, "2024-13-45"},
                                                    {dateOnly, "1900-02-29"},
                                                    {dateOnly, "0099-01-01"},
                                                    {dateOnly, "2020-05-01T10:00"},
                                                    {dateTime, "10:00:00"},
                                                    {dateTime, "2020-05-01T"},
                                                    {dateTime, "2020-05-01T24:00:00"},
                                                    {dateTime, "2020-05-01T10:00:00."},
                                                    {dateTime, "2020-05-01T10:00:00Zx"},
                                                    {timeOnly, "10:60"},
                                                    {timeOnly, "2020-05-01T10:00"},
                                                    {withOffset, "2020-05-01T10:00:00"},
                                                    {withOffset, "2020-05-01T10:00:00+02:"}};
  Date date;
  for (const auto& [parts, text] : cases) EXPECT_FALSE(ParseIso(text, parts, &date)) << text;
}

TEST(TimeReference, FillsInTheOtherName) {
  // Either kind of name may be given. Several IANA zones share one Windows name, so Europe/Vienna
  // must be kept as given and not derived back from W. Europe Standard Time.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"UTC", "UTC", "Etc/UTC"},
      {"Pacific Standard Time", "Pacific Standard Time", "America/Los_Angeles"},
      {"Europe/Vienna", "W. Europe Standard Time", "Europe/Vienna"},
      {"Asia/Kolkata", "India Standard Time", "Asia/Kolkata"}};
  ComPtr<ITimeReference> zone;
  for (const auto& [given, windows, iana] : cases) {
    ASSERT_EQ(CreateTimeReference(given, zone.Out()), S_OK) << given;
    String name;
    test::Must(zone->GetZoneName(&name));
    EXPECT_EQ(name, windows);
    test::Must(zone->GetIanaName(&name));
    EXPECT_EQ(name, iana);
  }
  // Neither a bare offset nor something shaped like a path passes for a zone.
  for (const char* unknown : {"", "Mars/Olympus", "Etc/Unknown", "GMT+3", "../zoneinfo"}) {
    EXPECT_EQ(CreateTimeReference(unknown, zone.Out()), E_INVALIDARG) << unknown;
  }
}

TEST(TimeReference, ConvertsAroundTheChangesOfTheClock) {
  // On 14 March 2021 clocks jumped from 02:00 to 03:00, so 02:30 did not exist and becomes the
  // moment of the jump, 07:00 UTC, which reads back as 03:00. On 7 November 01:30 came twice, and
  // the first, in summer time, is taken. In March 2006 summer time began later than under today's
  // rule, so the offset is still 5 hours. Without summer time it is 5 hours throughout.
  const struct {
    bool summerTime;
    const char *local, *utc, *back;
  } cases[] = {
      {true, "2021-07-01 12:00", "2021-07-01 16:00", "2021-07-01 12:00"},
      {false, "2021-07-01 12:00", "2021-07-01 17:00", "2021-07-01 12:00"},
      {true, "2021-03-14 02:30", "2021-03-14 07:00", "2021-03-14 03:00"},
      {false, "2021-03-14 02:30", "2021-03-14 07:30", "2021-03-14 02:30"},
      {true, "2021-11-07 01:30", "2021-11-07 05:30", "2021-11-07 01:30"},
      {true, "2006-03-20 12:00", "2006-03-20 17:00", "2006-03-20 12:00"},
      {true, "1890-01-01 21:00", "1890-01-02 02:00", "1890-01-01 21:00"},
  };
  ComPtr<ITimeReference> zone;
  ASSERT_EQ(CreateTimeReference("Eastern Standard Time", zone.Out()), S_OK);
  for (const auto& row : cases) {
    // Set anew for each row, as the zone object is shared and would keep the setting of the row
    // before.
    test::Must(zone->PutRespectsDaylightSavingTime(row.summerTime));
    Date utc = 0, local = 0;
    test::Must(zone->ToUtc(At(row.local), &utc));
    test::Must(zone->FromUtc(utc, &local));
    EXPECT_EQ(DateText(utc), DateText(At(row.utc)));
    EXPECT_EQ(DateText(local), DateText(At(row.back)));
  }
}

TEST(TimeValue, HasAtLeastOneEndAndRunsForward) {
  ComPtr<ITimeValue> value;
  EXPECT_EQ(CreateTimeValue(std::nullopt, std::nullopt, value.Out()), E_INVALIDARG);
  // A start after the end is refused.
  EXPECT_EQ(CreateTimeValue(2, 1, value.Out()), E_INVALIDARG);
  EXPECT_EQ(CreateTimeValue(At("1850-01-01 06:00"), At("1850-01-01 18:00"), value.Out()), S_OK);
  ASSERT_EQ(CreateTimeValue(5, std::nullopt, value.Out()), S_OK);
  // The 9 shows that GetEnd leaves the variable untouched when there is no end. Callers must look
  // for S_FALSE before using it.
  Date end = 9;
  EXPECT_EQ(value->GetEnd(&end), S_FALSE);
  EXPECT_EQ(end, 9);
  EXPECT_FALSE(value->IsInstant());
  // Two equal ends make an instant, while a start with an open end does not.
  test::Must(value->PutEnds(5, 5));
  EXPECT_TRUE(value->IsInstant());
}

TEST(TimestampOffset, TheSameInstantInAnotherZoneIsAnotherValue) {
  ComPtr<ITimestampOffset> noon, east;
  // Offsets are in minutes: 13:00 at 60 is the same instant as 12:00 at 0. Equality compares the
  // parts, not the instant.
  test::Must(CreateTimestampOffset(At("2020-05-01 12:00"), 0, noon.Out()));
  test::Must(CreateTimestampOffset(At("2020-05-01 13:00"), 60, east.Out()));
  EXPECT_FALSE(EqualObjects(noon, east));
  // A whole day, 1440 minutes, is out of range for an offset.
  EXPECT_EQ(east->PutOffset(24 * 60), E_INVALIDARG);
}

}  // namespace
}  // namespace kelvo
