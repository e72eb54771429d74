#include "map/map_layer.h"
#include "map/row_access.h"
#include "sql/expression.h"

namespace kelvo {
namespace {

template <class T>
HRESULT Give(const T& value, T* out) noexcept {
  if (!out) return E_POINTER;
  return Guarded([&] {
    *out = value;
    return S_OK;
  });
}

// The earliest and the latest date of these fields; both stay empty when they hold none.
HRESULT FindTimeSpan(ITable* table, const Condition& where, std::span<const String> fields,
                     std::optional<Moment>* first, std::optional<Moment>* last) {
  Analysis analysis;
  for (const String& field : fields) {
    for (const char* kind : {"min", "max"}) {
      analysis.measures.push_back({kind, QuoteName(field), Format("end%d", analysis.measures.size())});
    }
  }
  ComPtr<ICursor> cursor;
  const Cell* row = nullptr;
  RETURN_IF_FAILED(table->Analyse(MakeFilter({.where = where}), analysis, cursor.Out()));
  if (const HRESULT stepped = cursor->Step(&row, nullptr); stepped != S_OK) return stepped;
  for (const Cell& cell : std::span(row, analysis.measures.size())) {
    const std::optional<DateParts> parts = ParseDateParts(cell.View());
    if (cell.kind != Cell::Date && !parts) continue;
    const Moment moment = parts ? parts->local - parts->offsetMinutes * kMillisecondsPerMinute : cell.i;
    *first = std::min(first->value_or(moment), moment);
    *last = std::max(last->value_or(moment), moment);
  }
  return S_OK;
}

}  // namespace

HRESULT TimeReferenceOf(const String& zone, ITimeReference** reference) {
  if (!reference) return E_POINTER;
  *reference = nullptr;
  return zone.empty() ? S_FALSE : CreateTimeReference(zone, reference);
}

HRESULT MapLayer::get_SupportsTime(bool* supports) noexcept { return Give(!m_definition.time.start.empty(), supports); }

HRESULT MapLayer::get_StartTimeFieldName(String* name) noexcept { return Give(m_definition.time.start, name); }

HRESULT MapLayer::get_EndTimeFieldName(String* name) noexcept { return Give(m_definition.time.end, name); }

// Times stand in date fields, which need no format.
HRESULT MapLayer::get_TimeValueFormat(String* format) noexcept { return Give(String(), format); }

HRESULT MapLayer::get_TrackIDFieldName(String* name) noexcept { return Give(m_definition.time.track, name); }

HRESULT MapLayer::get_TimeInterval(double* interval) noexcept { return Give(m_definition.time.interval, interval); }

HRESULT MapLayer::get_TimeIntervalUnits(int32_t* units) noexcept { return Give(m_definition.time.units, units); }

HRESULT MapLayer::get_TimeReference(ITimeReference** reference) noexcept {
  return TimeReferenceOf(m_definition.time.timeZone, reference);
}

HRESULT MapLayer::get_FullTimeExtent(ITimeValue** extent) noexcept {
  if (!extent) return E_POINTER;
  *extent = nullptr;
  const LayerTime& time = m_definition.time;
  if (time.start.empty()) return S_FALSE;
  if (const HRESULT opened = OpenSource(); opened != S_OK) return opened;
  return Guarded([&] {
    RowAccess access;
    RETURN_IF_FAILED(GetRowAccess(this, CurrentCaller(), Access::Query, &access));
    const String fields[] = {time.start, time.end};
    std::optional<Moment> first, last;
    RETURN_IF_FAILED(FindTimeSpan(m_table, access.Where(), std::span(fields, time.end.empty() ? 1 : 2), &first, &last));
    if (!first) return S_FALSE;

    ComPtr<ITimeValue> span;
    ComPtr<ITimeReference> reference;
    RETURN_IF_FAILED(CreateTimeValue(ToDate(*first), ToDate(*last), span.Out()));
    RETURN_IF_FAILED(get_TimeReference(reference.Out()));
    RETURN_IF_FAILED(span->PutTimeReference(reference));
    return span.CopyTo(extent);
  });
}

}  // namespace kelvo
