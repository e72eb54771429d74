/*
 * Moves dates between the zone in which a column stores them and the one in which a client is told
 * them. FindDateWays picks the date columns where the two differ; TellDates and StoreDates then
 * run its result over a row in place, in opposite directions. Each move goes by way of UTC, for
 * which a null zone stands.
 */
#include "sql/date_ways.h"

#include "sql/conversions.h"
#include "sql/moments.h"

namespace kelvo {
namespace {

Moment Move(Moment date, const DateZonePtr& from, const DateZonePtr& to) {
  if (from) date = from->ToUtc(date);
  return to ? to->FromUtc(date) : date;
}

std::optional<Moment> MomentOf(const Variant& sent) {
  if (sent.Type() == VT_DATE) return ToMoment(sent.DateValue());
  // An integer near the calendar is taken directly as milliseconds; any other goes through
  // FitValue, as texts do.
  if (sent.IsInteger() && IsNearCalendar(sent.Integer())) return sent.Integer();
  const std::optional<Variant> date = FitValue(sent, FieldType::Date);
  return date && date->Type() == VT_DATE ? std::optional(ToMoment(date->DateValue())) : std::nullopt;
}

void MoveDates(std::span<const DateWay> ways, std::span<Cell> cells, Moment (DateWay::*move)(Moment) const) {
  for (const DateWay& way : ways) {
    Cell& cell = cells[way.column];
    // Nulls and texts in such a column hold no moment in `i` and are left alone.
    if (cell.kind == Cell::Date) cell.i = (way.*move)(cell.i);
  }
}

}  // namespace

Moment DateWay::Tell(Moment date) const { return Move(date, stored, told); }

Moment DateWay::Store(Moment date) const { return Move(date, told, stored); }

Variant DateWay::Store(const Variant& sent) const {
  const std::optional<Moment> date = MomentOf(sent);
  return date ? Variant::FromDate(ToDate(Store(*date))) : sent;
}

std::vector<DateWay> FindDateWays(std::span<const Field> fields, const DateZonePtr& stored, const DateZonePtr& told) {
  const auto nameOf = [](const DateZonePtr& zone) { return zone ? std::string_view(zone->Name()) : "UTC"; };
  std::vector<DateWay> ways;
  if (!stored && !told) return ways;
  for (size_t column = 0; column < fields.size(); ++column) {
    const Field& field = fields[column];
    if (field.type != FieldType::Date) continue;
    const DateZonePtr& own = stored && stored->IsUtcField(field.name) ? nullptr : stored;
    // Compared by name, since the same zone may be two objects: DateZone::But makes a new one.
    if (nameOf(own) != nameOf(told)) ways.push_back({static_cast<int>(column), own, told});
  }
  return ways;
}

void TellDates(std::span<const DateWay> ways, std::span<Cell> cells) { MoveDates(ways, cells, &DateWay::Tell); }

void StoreDates(std::span<const DateWay> ways, std::span<Cell> cells) { MoveDates(ways, cells, &DateWay::Store); }

}  // namespace kelvo
