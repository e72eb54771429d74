#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "com/date.h"
#include "com/unknown.h"

// The clock, dates as ISO texts, and time zones.
namespace kelvo {

// UTC.
Date Now();
Moment NowMoment();

enum class IsoParts { dateTime, dateOnly, timeOnly, withOffset };

// False for anything that is not wholly such a text or no real date. A blank may stand for the T, seconds may be
// missing, a time alone is a fraction of a day.
// dateTime: a day with or without a time; with "Z" or an offset behind it the result is UTC.
// withOffset: day, time and offset; the result is the local time, and the offset goes to `offsetMinutes`.
bool ParseIso(std::string_view text, IsoParts parts, Date* date, int16_t* offsetMinutes = nullptr);
// "2020-05-01T13:45:00+02:00"; fractions only when there are any. Empty outside the years 100 to 9999.
String IsoText(Date date, IsoParts parts, int16_t offsetMinutes = 0);
// The same into a buffer; false, with nothing appended, outside those years.
bool AppendIso(String* text, Date date, IsoParts parts, int16_t offsetMinutes = 0);

// A time zone with its summer-time rule. Like the two below it answers IClone and IPersistStream.
struct ITimeReference : IUnknown {
  static constexpr Guid kIids[] = {"F6CBA4A3-BC48-47BC-9F15-2A561B9E6C71"_guid};

  // An IANA or a Windows name; unknown: E_INVALIDARG. One made through the class table is UTC until then.
  virtual HRESULT PutZone(std::string_view zone) noexcept = 0;
  // The Windows-style id.
  virtual HRESULT GetZoneName(String* name) noexcept = 0;
  virtual HRESULT GetStandardName(String* name) noexcept = 0;
  virtual HRESULT GetIanaName(String* name) noexcept = 0;
  // True at first; false keeps the zone's standard time all year.
  virtual HRESULT GetRespectsDaylightSavingTime(bool* respects) noexcept = 0;
  virtual HRESULT PutRespectsDaylightSavingTime(bool respects) noexcept = 0;
  // Only kept and reported: conversion always takes the rules of the date's own year.
  virtual HRESULT GetRespectsDynamicAdjustmentRules(bool* respects) noexcept = 0;
  virtual HRESULT PutRespectsDynamicAdjustmentRules(bool respects) noexcept = 0;
  // An hour that occurs twice means its first occurrence, one that is skipped the moment the clock jumps to.
  virtual HRESULT ToUtc(Date local, Date* utc) noexcept = 0;
  virtual HRESULT FromUtc(Date utc, Date* local) noexcept = 0;
};

// A span, or a moment: a span with equal ends.
struct ITimeValue : IUnknown {
  static constexpr Guid kIids[] = {"BD724B95-018F-4367-9883-9560D92293A7"_guid,
                                   "81899EE9-2E12-4E6C-94F1-2BA31D3CDBC5"_guid};

  // Both open, or the end before the start: E_INVALIDARG.
  virtual HRESULT PutEnds(std::optional<Date> start, std::optional<Date> end) noexcept = 0;
  // S_FALSE for an open end.
  virtual HRESULT GetStart(Date* start) noexcept = 0;
  virtual HRESULT GetEnd(Date* end) noexcept = 0;
  virtual bool IsInstant() noexcept = 0;
  // Null and S_FALSE when the zone is unknown.
  virtual HRESULT GetTimeReference(ITimeReference** reference) noexcept = 0;
  virtual HRESULT PutTimeReference(ITimeReference* reference) noexcept = 0;
};

// A local time with its distance from UTC: the value of a TimestampOffset column.
struct ITimestampOffset : IUnknown {
  static constexpr Guid kIids[] = {"81DD4902-9973-4EEB-B9CB-F0F4D60D1698"_guid};

  virtual HRESULT GetDate(Date* local) noexcept = 0;
  virtual HRESULT PutDate(Date local) noexcept = 0;
  virtual HRESULT GetOffset(int16_t* minutesEast) noexcept = 0;
  // A day or more: E_INVALIDARG.
  virtual HRESULT PutOffset(int16_t minutesEast) noexcept = 0;
};

// Their XML types are "TimeReference", "TimeExtent" and "TimestampOffset".
inline constexpr Guid kTimeReferenceClass = "D5315411-9B40-4A0E-890C-FB3C86CC3FD3"_guid;
inline constexpr Guid kTimeValueClass = "3A480647-100A-4497-8CD1-78E1A49C3A5E"_guid;
inline constexpr Guid kTimestampOffsetClass = "6EE80AAC-AA85-4A29-BF7A-CB6702D648F7"_guid;

HRESULT CreateTimeReference(std::string_view zone, ITimeReference** reference) noexcept;
HRESULT CreateTimeValue(std::optional<Date> start, std::optional<Date> end, ITimeValue** value) noexcept;
HRESULT CreateTimestampOffset(Date local, int16_t minutesEast, ITimestampOffset** value) noexcept;

}  // namespace kelvo
