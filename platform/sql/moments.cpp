/*
 * Converts between stored date texts and moments, counted in milliseconds from 1970.
 * ParseStoredDate tries a fast reader for the fixed forms first and leaves the rest to
 * ParseDateParts; StoredDateText goes the other way, through CalendarOf.
 */
#include "sql/moments.h"

#include <algorithm>
#include <chrono>
#include <cstring>

#include "sql/conversions.h"

namespace kelvo {

namespace {

namespace chrono = std::chrono;

// Negative when one of the two is no digit.
inline int TwoDigits(const char* text) {
  // A character below '0' wraps to a large unsigned number, so one comparison per digit is enough.
  // The failure value is large because the year multiplies and adds two results: 99 * 100 - 10'000
  // is still negative, whereas with -1 the year "20x4" would pass as 1999.
  const unsigned high = static_cast<unsigned>(text[0] - '0'), low = static_cast<unsigned>(text[1] - '0');
  return high > 9 || low > 9 ? -10'000 : static_cast<int>(high * 10 + low);
}

// The forms with seconds, with three decimals or none, in UTC: nearly all that columns hold.
bool ParseUsualDate(std::string_view text, Moment* moment) {
  // The length is tested before any character is read, which keeps the fixed positions below
  // inside the text.
  const bool hasFraction = text.size() == 24 && text[19] == '.';
  if (!hasFraction && text.size() != 20) return false;
  const char* at = text.data();
  if (at[4] != '-' || at[7] != '-' || at[10] != 'T' || at[13] != ':' || at[16] != ':' || text.back() != 'Z') {
    return false;
  }
  const int year = TwoDigits(at) * 100 + TwoDigits(at + 2), month = TwoDigits(at + 5), day = TwoDigits(at + 8);
  const int hour = TwoDigits(at + 11), minute = TwoDigits(at + 14), second = TwoDigits(at + 17);
  // The two overlapping pairs check all three decimals: ".123" gives 12 * 10 + 3 = 123.
  const int fraction = !hasFraction ? 0 : TwoDigits(at + 21) < 0 ? -1 : TwoDigits(at + 20) * 10 + (at[22] - '0');
  // The bitwise OR is negative as soon as one part is. Years below 100 lie before kFirstMoment.
  if (year < 100 || (month | day | hour | minute | second | fraction) < 0) return false;
  const chrono::year_month_day date{chrono::year(year), chrono::month(month), chrono::day(day)};
  // ok() knows the lengths of months, so February 30 fails here. The result is written only after
  // all checks.
  if (!date.ok() || hour > 23 || minute > 59 || second > 59) return false;
  *moment = chrono::sys_days(date).time_since_epoch().count() * kMillisecondsPerDay +
            ((hour * 60 + minute) * 60 + second) * 1000 + fraction;
  return true;
}

// Writes backwards from the last digit and leaves the places in front as they are, so zeros must
// already stand there: 7 over "00" gives "07", and 0 writes nothing.
void PutDigits(char* last, int number) {
  for (; number > 0; number /= 10) *last-- = static_cast<char>('0' + number % 10);
}

}  // namespace

Calendar CalendarOf(Moment moment) {
  moment = std::clamp(moment, kFirstMoment, kLastMoment);
  const auto time = static_cast<int32_t>(TimeOfDay(moment));
  // Taking the time of day off first makes the division exact before 1970 too: for -1 the time is
  // 86'399'999, which leaves day -1, 1969-12-31.
  const chrono::year_month_day date{chrono::sys_days(chrono::days((moment - time) / kMillisecondsPerDay))};
  return {static_cast<int>(date.year()),
          static_cast<int32_t>(static_cast<unsigned>(date.month())),
          static_cast<int32_t>(static_cast<unsigned>(date.day())),
          time / 3'600'000,
          time / 60'000 % 60,
          time / 1000 % 60,
          time % 1000};
}

bool ParseStoredDate(std::string_view text, Moment* moment, const DateZone* dates) {
  if (ParseUsualDate(text, moment)) return true;
  const std::optional<DateParts> parts = ParseDateParts(text);
  if (!parts || !parts->hasDay) return false;
  // "Z" says nothing: the format of the file asks for it behind every date, whatever its zone.
  const bool namesOffset = parts->hasOffset && text.back() != 'Z';
  *moment = parts->local;
  // An offset is taken off to reach UTC: 12:00 at +02:00 becomes 10:00. With a zone given, the
  // next line turns that into the zone's own time.
  if (namesOffset) *moment -= parts->offsetMinutes * kMillisecondsPerMinute;
  if (namesOffset && dates) *moment = dates->FromUtc(*moment);
  return true;
}

StoredDateText::StoredDateText(Moment moment) {
  const Calendar date = CalendarOf(moment);
  // CalendarOf keeps the year within 100 to 9999, so its digits never run past the front of the
  // text.
  std::memcpy(m_text, "0000-00-00T00:00:00.000Z", sizeof m_text);
  PutDigits(m_text + 3, date.year);
  PutDigits(m_text + 6, date.month);
  PutDigits(m_text + 9, date.day);
  PutDigits(m_text + 12, date.hour);
  PutDigits(m_text + 15, date.minute);
  PutDigits(m_text + 18, date.second);
  PutDigits(m_text + 22, date.millisecond);
}

}  // namespace kelvo
