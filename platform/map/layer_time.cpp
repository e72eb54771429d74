#include "map/map_layer.h"
#include "map/row_access.h"
#include "sql/expression.h"

namespace kelvo {
namespace {

template <class T>
HRESULT Give(const T& value, T* out) noexcept {
  return GuardedOut(out, [&] { return value; });
}

// The earliest and the latest date of these fields; nothing when they hold none.
std::optional<std::pair<Moment, Moment>> FindTimeSpan(ITable* table, const Condition& where,
                                                      std::span<const String> fields) {
  Analysis analysis;
  for (const String& field : fields) {
    for (const char* kind : {"min", "max"}) {
      analysis.measures.push_back({kind, QuoteName(field), Format("end%d", analysis.measures.size())});
    }
  }
  const ComPtr<ICursor> cursor = table->Analyse(analysis, {.where = where});
  std::optional<std::pair<Moment, Moment>> span;
  const Cell* row = cursor->Next();
  if (!row) return span;
  for (const Cell& cell : std::span(row, analysis.measures.size())) {
    const std::optional<DateParts> parts = ParseDateParts(cell.View());
    if (cell.kind != Cell::Date && !parts) continue;
    const Moment moment = parts ? parts->local - parts->offsetMinutes * kMillisecondsPerMinute : cell.i;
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

ComPtr<ITimeValue> IMapLayer::GetTimeExtent() {
  const LayerTime& time = m_definition.time;
  const ComPtr<ITable> table = time.start.empty() ? nullptr : GetTable();
  if (!table) return nullptr;
  const ComPtr<ITimeReference> zone = TimeReferenceOf(time.timeZone);
  Condition visible = GetRowAccess(this, CurrentCaller(), Access::Query).Where();
  visible.SetDates(DateZone::Of(zone, UtcFields(table->Info()->tracking)));
  const String fields[] = {time.start, time.end};
  const auto span = FindTimeSpan(table, visible, std::span(fields, time.end.empty() ? 1 : 2));
  if (!span) return nullptr;
  ComPtr<ITimeValue> value;
  ThrowIfFailed(CreateTimeValue(ToDate(span->first), ToDate(span->second), value.Out()));
  ThrowIfFailed(value->PutTimeReference(zone));
  return value;
}

}  // namespace kelvo
