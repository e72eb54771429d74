/*
 * Converts between day numbers, milliseconds since 1970, calendar fields and text. The calendar
 * rests on FirstDayOf and on division that rounds down, so days before 1970 need no special case;
 * the backward days and forward fractions of a negative Date are dealt with in ToMoment and
 * ToDate. ParseDateParts leads a DateScanner once from left to right and reports local time and
 * offset separately, without applying the offset.
 */
#include "com/date.h"

#include <algorithm>
#include <chrono>
#include <cmath>

namespace kelvo {

namespace {

constexpr int64_t kOriginDay = kDateOrigin / kMillisecondsPerDay;
constexpr int32_t kFirstYear = 100, kLastYear = 9999;
// Far outside the calendar, yet with room to add and subtract.
constexpr double kFarthestDay = 1e10;

// Rounds down where C++ rounds toward zero: one millisecond before 1970 lies on day -1, not day 0,
// and FloorRemainder places it at 86,399,999 within that day. The divisor must be positive.
constexpr int64_t FloorDivide(int64_t value, int64_t by) { return value / by - (value % by < 0); }
constexpr int64_t FloorRemainder(int64_t value, int64_t by) { return value % by + (value % by < 0 ? by : 0); }

// Days from 1970 to the first of a month.
constexpr int64_t FirstDayOf(int64_t year, int64_t month) {
  using namespace std::chrono;
  constexpr int64_t kDaysIn400Years = 146'097;
  year += FloorDivide(month - 1, 12);
  // std::chrono::year ends at 32767, so the year is taken within its 400-year cycle, after which
  // the calendar repeats, and the whole cycles are added back. January 2020 is computed as year
  // 20, day -712,223, plus 5 times 146,097, which gives 18,262.
  const year_month_day first{std::chrono::year(static_cast<int>(FloorRemainder(year, 400))),
                             std::chrono::month(static_cast<unsigned>(FloorRemainder(month - 1, 12) + 1)), day(1)};
  return sys_days(first).time_since_epoch().count() + FloorDivide(year, 400) * kDaysIn400Years;
}

constexpr Moment kFirstMoment = FirstDayOf(kFirstYear, 1) * kMillisecondsPerDay;
constexpr Moment kEndMoment = FirstDayOf(kLastYear + 1, 1) * kMillisecondsPerDay;

void PutDigits(char* place, int count, int32_t value) {
  for (; count > 0; value /= 10) place[--count] = static_cast<char>('0' + value % 10);
}

class DateScanner {
 public:
  explicit DateScanner(std::string_view text) : m_next(text.data()), m_end(text.data() + text.size()) {}

  bool AtEnd() const { return m_next == m_end; }

  bool Skip(char expected) {
    if (AtEnd() || *m_next != expected) return false;
    ++m_next;
    return true;
  }

  bool ReadDay(DateParts* parts) {
    int32_t year, month, day;
    if (!ReadNumber(4, kLastYear, &year) || !Skip('-') || !ReadNumber(2, 12, &month) || !Skip('-')) return false;
    if (!ReadNumber(2, 31, &day) || year < kFirstYear || month < 1 || day < 1) return false;
    // Every month has 28 days, so the length is computed just for later ones; this refuses
    // 2021-02-29.
    if (day > 28 && day > DaysInMonth(year, month)) return false;
    parts->local = (FirstDayOf(year, month) + day - 1) * kMillisecondsPerDay;
    return parts->hasDay = true;
  }

  bool ReadTime(DateParts* parts) {
    int32_t hour, minute, second = 0, millisecond = 0;
    if (!ReadNumber(2, 23, &hour) || !Skip(':') || !ReadNumber(2, 59, &minute)) return false;
    if (Skip(':') && (!ReadNumber(2, 59, &second) || (Skip('.') && !ReadFraction(&millisecond)))) return false;
    // The fraction may have been rounded up to 1000, which carries into the seconds: 12:00:00.9996
    // becomes 12:00:01.
    const int64_t sinceMidnight = ((hour * 60 + minute) * 60 + second) * 1000 + millisecond;
    // 23:59:59.9999 means the end of its day, and must not be rounded into the next.
    parts->local += std::min(sinceMidnight, kMillisecondsPerDay - 1);
    return parts->hasTime = true;
  }

  bool ReadOffset(DateParts* parts) {
    Skip(' ');
    parts->hasOffset = true;
    if (Skip('Z') || Skip('z')) return true;
    const bool west = Skip('-');
    int32_t hours, minutes = 0;
    if ((!west && !Skip('+')) || !ReadNumber(2, 23, &hours)) return false;
    // Minutes may follow with or without a colon, or be left out: +02, +0200 and +02:00 agree. A
    // colon with nothing behind it fails.
    if ((Skip(':') || !AtEnd()) && !ReadNumber(2, 59, &minutes)) return false;
    parts->offsetMinutes = static_cast<int16_t>((hours * 60 + minutes) * (west ? -1 : 1));
    return true;
  }

 private:
  bool AtDigit() const { return !AtEnd() && *m_next >= '0' && *m_next <= '9'; }

  bool ReadNumber(int digits, int32_t largest, int32_t* value) {
    for (*value = 0; digits > 0; --digits) {
      if (!AtDigit()) return false;
      *value = *value * 10 + (*m_next++ - '0');
    }
    return *value <= largest;
  }

  bool ReadFraction(int32_t* milliseconds) {
    if (!AtDigit()) return false;
    int32_t tenths = 0;
    // Counts in tenths of a millisecond so that the fourth digit decides the rounding: .2505 adds
    // up to 2505 and yields 251. From the fifth digit on the weight is 0, so further digits are
    // consumed without effect.
    for (int32_t weight = 1000; AtDigit(); weight /= 10) tenths += (*m_next++ - '0') * weight;
    *milliseconds = (tenths + 5) / 10;
    return true;
  }

  const char* m_next;
  const char* m_end;
};

}  // namespace

Moment ToMoment(Date date) {
  // Written as a negation so that NaN, for which the comparison is false, is caught too; it goes
  // to the negative end.
  if (!(std::fabs(date) < kFarthestDay)) date = date > 0 ? kFarthestDay : -kFarthestDay;
  // The cast cuts toward zero, so the fraction counts forward on either side: -2.75 is day -2 and
  // 0.75, thus 18:00 on 1899-12-28.
  const auto days = static_cast<int64_t>(date);
  const double fraction = std::fabs(date - static_cast<double>(days));
  return kDateOrigin + days * kMillisecondsPerDay + static_cast<int64_t>(fraction * kMillisecondsPerDay + 0.5);
}

Date ToDate(Moment moment) {
  const auto days = static_cast<double>(FloorDivide(moment, kMillisecondsPerDay) - kOriginDay);
  const double fraction = static_cast<double>(FloorRemainder(moment, kMillisecondsPerDay)) / kMillisecondsPerDay;
  // The counterpart of ToMoment: 18:00 on day -2 must give -2.75, since adding the fraction would
  // give -1.25, which is 06:00 a day later.
  return days < 0 ? days - fraction : days + fraction;
}

Moment MomentFromNumber(double number) {
  if (!(std::fabs(number) >= 1e9)) return ToMoment(number);
  constexpr double kFarthestMoment = kFarthestDay * kMillisecondsPerDay;
  // Clamped first, because llround has no specified result for numbers beyond 64 bits, infinity
  // among them.
  return std::llround(std::clamp(number, -kFarthestMoment, kFarthestMoment));
}

bool ToCalendar(Date date, Calendar* fields) {
  using namespace std::chrono;
  const Moment moment = ToMoment(date);
  if (moment < kFirstMoment || moment >= kEndMoment) return false;
  const year_month_day civil{sys_days(days(FloorDivide(moment, kMillisecondsPerDay)))};
  const auto time = static_cast<int32_t>(FloorRemainder(moment, kMillisecondsPerDay));
  *fields = {.year = int{civil.year()},
             .month = static_cast<int32_t>(unsigned{civil.month()}),
             .day = static_cast<int32_t>(unsigned{civil.day()}),
             .hour = time / 3'600'000,
             .minute = time / 60'000 % 60,
             .second = time / 1000 % 60,
             .millisecond = time % 1000};
  return true;
}

Date FromCalendar(const Calendar& fields) {
  constexpr auto kLimit = static_cast<int64_t>(kFarthestDay);
  // The clamp keeps the products below within 64 bits. The time fields are simply added, so hour
  // -1 means 23:00 of the day before.
  const int64_t days = std::clamp(FirstDayOf(fields.year, fields.month) + fields.day - 1, -kLimit, kLimit);
  const int64_t seconds = ((days * 24 + fields.hour) * 60 + fields.minute) * 60 + fields.second;
  return ToDate(seconds * 1000 + fields.millisecond);
}

int32_t DaysInMonth(int32_t year, int32_t month) {
  return static_cast<int32_t>(FirstDayOf(year, int64_t{month} + 1) - FirstDayOf(year, month));
}

void AppendDay(const Calendar& fields, String* text) {
  char day[] = "0000-00-00";
  PutDigits(day, 4, fields.year);
  PutDigits(day + 5, 2, fields.month);
  PutDigits(day + 8, 2, fields.day);
  text->append(day, 10);
}

void AppendTimeOfDay(const Calendar& fields, String* text) {
  char time[] = "00:00:00.000";
  PutDigits(time, 2, fields.hour);
  PutDigits(time + 3, 2, fields.minute);
  PutDigits(time + 6, 2, fields.second);
  PutDigits(time + 9, 3, fields.millisecond);
  text->append(time, fields.millisecond ? 12 : 8);
}

String DateText(Date date) {
  String text;
  Calendar fields;
  if (!ToCalendar(date, &fields)) return text;
  AppendDay(fields, &text);
  if (fields.hour || fields.minute || fields.second || fields.millisecond) {
    text += ' ';
    AppendTimeOfDay(fields, &text);
  }
  return text;
}

std::optional<DateParts> ParseDateParts(std::string_view text) {
  DateScanner scanner(text);
  DateParts parts;
  // A colon in third place can only belong to a time, as a day opens with four digits.
  if (const bool timeAlone = text.size() > 2 && text[2] == ':'; !timeAlone) {
    if (!scanner.ReadDay(&parts)) return std::nullopt;
    if (scanner.AtEnd()) return parts;
    if (!scanner.Skip('T') && !scanner.Skip(' ') && !scanner.Skip('t')) return std::nullopt;
  }
  if (!scanner.ReadTime(&parts)) return std::nullopt;
  if (!scanner.AtEnd() && (!scanner.ReadOffset(&parts) || !scanner.AtEnd())) return std::nullopt;
  return parts;
}

}  // namespace kelvo
