/*
 * Reads the clock and converts dates from and to ISO texts. ParseIso has ParseDateParts take the
 * text apart, lets HasForm check that the parts are those asked for and then shifts to UTC unless
 * the offset is wanted. AppendIso goes the other way, and IsoText wraps it.
 */
#include "base/time.h"

#include <chrono>
#include <cstdlib>

namespace kelvo {

namespace {

bool HasForm(const DateParts& found, IsoParts parts) {
  if (parts == IsoParts::dateTime) return found.hasDay;
  if (parts == IsoParts::dateOnly) return !found.hasTime;
  if (parts == IsoParts::timeOnly) return !found.hasDay && !found.hasOffset;
  return found.hasDay && found.hasOffset;
}

void AppendOffset(int16_t offsetMinutes, String* text) {
  // Sign and size are split because -30 has zero hours: -90 gives 1 and 30, hence "-01:30".
  const int hours = std::abs(offsetMinutes) / 60, minutes = std::abs(offsetMinutes) % 60;
  const auto digit = [](int value) { return static_cast<char>('0' + value % 10); };
  *text += {offsetMinutes < 0 ? '-' : '+', digit(hours / 10), digit(hours), ':', digit(minutes / 10), digit(minutes)};
}

}  // namespace

Moment NowMoment() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

Date Now() { return ToDate(NowMoment()); }

bool ParseIso(std::string_view text, IsoParts parts, Date* date, int16_t* offsetMinutes) {
  const std::optional<DateParts> found = ParseDateParts(text);
  if (!found || !HasForm(*found, parts)) return false;
  // For 13:45+02:00 only withOffset keeps 13:45 and reports 120; dateTime subtracts the 120
  // minutes, yields 11:45 and reports 0.
  const bool keepLocal = parts == IsoParts::withOffset;
  *date = ToDate(found->local - (keepLocal ? 0 : found->offsetMinutes * kMillisecondsPerMinute));
  if (offsetMinutes) *offsetMinutes = keepLocal ? found->offsetMinutes : 0;
  return true;
}

bool AppendIso(String* text, Date date, IsoParts parts, int16_t offsetMinutes) {
  Calendar fields;
  if (!ToCalendar(date, &fields)) return false;
  const bool withDay = parts != IsoParts::timeOnly, withTime = parts != IsoParts::dateOnly;
  if (withDay) AppendDay(fields, text);
  if (withDay && withTime) *text += 'T';
  if (withTime) AppendTimeOfDay(fields, text);
  // The offset is printed, not applied: `date` must already be the local time.
  if (parts == IsoParts::withOffset) AppendOffset(offsetMinutes, text);
  return true;
}

String IsoText(Date date, IsoParts parts, int16_t offsetMinutes) {
  String text;
  AppendIso(&text, date, parts, offsetMinutes);
  return text;
}

}  // namespace kelvo
