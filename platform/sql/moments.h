#pragma once

#include "com/date.h"

// Calendar arithmetic for SQL.
namespace kelvo {

// The years 100 to 9999, which every date text and every Date can hold.
inline constexpr Moment kFirstMoment = -59'011'459'200'000;
inline constexpr Moment kLastMoment = 253'402'300'799'999;

constexpr bool IsInCalendar(Moment moment) { return moment >= kFirstMoment && moment <= kLastMoment; }
// For a moment in UTC that the clocks of some zone show as a date of the calendar: 9999-12-31 ends later in New York.
constexpr bool IsNearCalendar(Moment moment) {
  return moment >= kFirstMoment - kMillisecondsPerDay && moment <= kLastMoment + kMillisecondsPerDay;
}

// Milliseconds since midnight, also before 1970.
constexpr int64_t TimeOfDay(Moment moment) {
  const int64_t rest = moment % kMillisecondsPerDay;
  return rest < 0 ? rest + kMillisecondsPerDay : rest;
}

// A moment outside the calendar counts as its nearer end.
Calendar CalendarOf(Moment moment);

}  // namespace kelvo
