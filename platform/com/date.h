#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "com/hresult.h"

// The two forms of a point in time, Date and Moment, and the calendar.
namespace kelvo {

// Days since 1899-12-30. Below zero the fraction still counts forward: -1.25 is 06:00 on 1899-12-29.
using Date = double;
// Milliseconds since 1970 UTC.
using Moment = int64_t;

inline constexpr int64_t kMillisecondsPerMinute = 60'000;
inline constexpr int64_t kMillisecondsPerDay = 86'400'000;
// The moment of Date 0, the day on which a time alone lies.
inline constexpr Moment kDateOrigin = -25'569 * kMillisecondsPerDay;

// Exact both ways from year 100 to 9999. Any other number, NaN too, gives a moment outside those years.
Moment ToMoment(Date date);
Date ToDate(Moment moment);
// For moments that clients send: from 10^9 on, to either side, milliseconds; smaller numbers are a Date.
Moment MomentFromNumber(double number);

struct Calendar {
  int32_t year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0, millisecond = 0;
};

// False outside the years 100 to 9999.
bool ToCalendar(Date date, Calendar* fields);
// Fields beyond their range carry over: month 13 is January of the next year.
Date FromCalendar(const Calendar& fields);
int32_t DaysInMonth(int32_t year, int32_t month);

// "2020-05-01", with " 13:45:00" and ".250" only where they say something. Empty outside the calendar.
String DateText(Date date);

// What a text of the form "2020-05-01T13:45:00.250+02:00" holds. A blank may stand for the T, "Z" for the offset;
// the day or the time may be missing, and so may seconds and offset.
struct DateParts {
  Moment local = kDateOrigin;
  int16_t offsetMinutes = 0;
  bool hasDay = false, hasTime = false, hasOffset = false;
};
// Nothing unless the whole text is such a text and a real date.
std::optional<DateParts> ParseDateParts(std::string_view text);

// The pieces of all date texts: "2020-05-01", and "13:45:00" with ".250" when there is a fraction.
void AppendDay(const Calendar& fields, String* text);
void AppendTimeOfDay(const Calendar& fields, String* text);

}  // namespace kelvo
