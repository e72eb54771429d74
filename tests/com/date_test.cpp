/*
 * Tests the conversions between a Date, which counts days from 1899-12-30, a Moment, which counts
 * milliseconds from 1970-01-01, calendar fields and text. Fixed examples pin the values, and
 * random moments then go through each form and must return to the same millisecond.
 */
#include "com/date.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "support/seed.h"

namespace kelvo {
namespace {

TEST(Date, KnownDatesHaveTheirMomentAndText) {
  // In a negative date the fraction still runs forward from midnight: -1.25 is day -1, 1899-12-29,
  // plus a quarter of a day, so 06:00. Midnight is written without a time.
  const struct {
    Date date;
    Moment moment;
    const char* text;
  } cases[] = {
      {25569, 0, "1970-01-01"},
      {43952.5, 1588334400000, "2020-05-01 12:00:00"},
      {0.25, -2209140000000, "1899-12-30 06:00:00"},
      {-1.25, -2209226400000, "1899-12-29 06:00:00"},
      {-657434, -59011459200000, "0100-01-01"},
      {2958465, 253402214400000, "9999-12-31"},
  };
  for (const auto& row : cases) {
    EXPECT_EQ(ToMoment(row.date), row.moment) << row.text;
    EXPECT_EQ(ToDate(row.moment), row.date) << row.text;
    EXPECT_EQ(DateText(row.date), row.text);
  }
}

TEST(Date, EveryMillisecondSurvivesDateCalendarAndText) {
  std::mt19937_64 random(test::Seed(1));
  // The bounds are the first millisecond of year 100 and the last of year 9999.
  std::uniform_int_distribution<Moment> moments(-59011459200000, 253402300799999);
  for (int i = 0; i < 20'000; ++i) {
    const Moment moment = moments(random);
    const Date date = ToDate(moment);
    Calendar fields;
    ASSERT_TRUE(ToCalendar(date, &fields));
    ASSERT_EQ(ToMoment(FromCalendar(fields)), moment);
    ASSERT_EQ(ParseDateParts(DateText(date)).value().local, moment);
  }
}

TEST(Date, NumbersOutsideTheCalendarHaveNoFields) {
  Calendar fields;
  for (const Date date : {-657435.0, 2958466.0, 1e300, -HUGE_VAL, std::nan("")}) {
    EXPECT_FALSE(ToCalendar(date, &fields)) << date;
    // The detour through a Moment must not bring infinity, NaN or a huge number back into the
    // calendar.
    EXPECT_FALSE(ToCalendar(ToDate(MomentFromNumber(date)), &fields)) << date;
  }
}

TEST(Date, FieldsCarryOver) {
  // Month 14 of 2023 is February 2024, whose day 30 is March 1, and hour 24 moves on to March 2.
  // Month 0 and day 0 likewise step back from 2000 to November 30.
  EXPECT_EQ(DateText(FromCalendar({2023, 14, 30, 24})), "2024-03-02");
  EXPECT_EQ(DateText(FromCalendar({2000, 0, 0})), "1999-11-30");
}

TEST(Date, LargeNumbersOfClientsAreMilliseconds) {
  EXPECT_EQ(MomentFromNumber(1e9), 1'000'000'000);
  EXPECT_EQ(MomentFromNumber(-5e11), -500'000'000'000);
  // A small number is still a day count: 25570 is one day after 25569, the date of moment 0.
  EXPECT_EQ(MomentFromNumber(25570), kMillisecondsPerDay);
}

}  // namespace
}  // namespace kelvo
