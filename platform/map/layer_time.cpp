/*
 * Answers the time properties of a layer from its definition and works out its full time extent
 * from its rows. GetTimeExtent limits the rows to those the caller may query, FindTimeSpan asks
 * the table for the least and greatest value of each time field and brings them to UTC, and the
 * result is then told in the layer's zone.
 */
#include "map/map_layer.h"
#include "map/row_access.h"
#include "sql/date_ways.h"

namespace kelvo {
namespace {

template <class T>
HRESULT Give(const T& value, T* out) noexcept {
  return GuardedOut(out, [&] { return value; });
}

// The earliest and the latest moment of these fields; nothing when they hold none.
std::optional<std::pair<Moment, Moment>> FindTimeSpan(ITable* table, const Condition& where, const DateZonePtr& dates,
                                                      std::span<const String> fields) {
  Analysis analysis;
  for (const String& field : fields) {
    for (const char* kind : {"min", "max"}) {
      // Two measures for each field, so measure i belongs to fields[i / 2]. With a start and an
      // end field, end0 and end1 are the least and greatest start, end2 and end3 the least and
      // greatest end.
      analysis.measures.push_back({kind, QuoteName(field), Format("end%d", analysis.measures.size())});
    }
  }
  const ComPtr<ICursor> cursor = table->Analyse(analysis, {.where = where});
  std::optional<std::pair<Moment, Moment>> span;
  const Cell* row = cursor->Next();
  if (!row) return span;
  for (size_t i = 0; i < analysis.measures.size(); ++i) {
    const std::optional<DateParts> parts = ParseDateParts(row[i].View());
    // A cell with neither a date nor text that parses as one, such as a null, adds nothing.
    if (row[i].kind != Cell::Date && !parts) continue;
    // Subtracting the offset gives UTC: 12:00 at +120 minutes becomes 10:00. Such a value, like
    // one from a UTC field, must then skip ToUtc, which would shift it a second time.
    Moment moment = parts ? parts->local - parts->offsetMinutes * kMillisecondsPerMinute : row[i].i;
    const bool isInUtc = (parts && parts->hasOffset) || (dates && dates->IsUtcField(fields[i / 2]));
    if (dates && !isInUtc) moment = dates->ToUtc(moment);
    if (!span) span.emplace(moment, moment);
    *span = {std::min(span->first, moment), std::max(span->second, moment)};
  }
  return span;
}

}  // namespace

ComPtr<ITimeReference> TimeReferenceOf(const String& zone) {
  ComPtr<ITimeReference> reference;
  if (!zone.empty()) ThrowIfFailed(CreateTimeReference(zone, reference.Out()));
  return reference;
}

HRESULT IMapLayer::get_SupportsTime(bool* supports) noexcept {
  return Give(!m_definition.time.start.empty(), supports);
}

HRESULT IMapLayer::get_StartTimeFieldName(String* name) noexcept { return Give(m_definition.time.start, name); }

HRESULT IMapLayer::get_EndTimeFieldName(String* name) noexcept { return Give(m_definition.time.end, name); }

// Times stand in date fields, which need no format.
HRESULT IMapLayer::get_TimeValueFormat(String* format) noexcept { return Give(String(), format); }

HRESULT IMapLayer::get_TrackIDFieldName(String* name) noexcept { return Give(m_definition.time.track, name); }

HRESULT IMapLayer::get_TimeInterval(double* interval) noexcept { return Give(m_definition.time.interval, interval); }

HRESULT IMapLayer::get_TimeIntervalUnits(int32_t* units) noexcept { return Give(m_definition.time.units, units); }

HRESULT IMapLayer::get_TimeReference(ITimeReference** reference) noexcept {
  return GuardedOut(reference, [&] { return TimeReferenceOf(m_definition.time.timeZone); });
}

HRESULT IMapLayer::get_FullTimeExtent(ITimeValue** extent) noexcept {
  return GuardedOut(extent, [&] { return GetTimeExtent(); });
}

// Null when the layer has no start field, no table or no dates in its visible rows.
ComPtr<ITimeValue> IMapLayer::GetTimeExtent() {
  const LayerTime& time = m_definition.time;
  const ComPtr<ITable> table = time.start.empty() ? nullptr : GetTable();
  if (!table) return nullptr;
  const DateZonePtr dates = GetDates();
  Condition visible = GetRowAccess(this, CurrentCaller(), Access::Query).Where();
  visible.SetDates(dates);
  const String fields[] = {time.start, time.end};
  // The array has two places either way; the length of the span leaves out an end field that has
  // no name.
  const auto span = FindTimeSpan(table, visible, dates, std::span(fields, time.end.empty() ? 1 : 2));
  if (!span) return nullptr;
  ComPtr<ITimeValue> value;
  const DateWay way{.told = DateZone::Named(time.timeZone)};
  ThrowIfFailed(CreateTimeValue(ToDate(way.Tell(span->first)), ToDate(way.Tell(span->second)), value.Out()));
  ThrowIfFailed(value->PutTimeReference(TimeReferenceOf(time.timeZone)));
  return value;
}

}  // namespace kelvo
