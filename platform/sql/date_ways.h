#pragma once

#include <span>
#include <vector>

#include "sql/date_zone.h"
#include "sql/fields.h"

namespace kelvo {

// Between the zone in which a column stores its dates and the one in which a client is told them and tells his own.
struct DateWay {
  int column = -1;
  // Null for UTC.
  DateZonePtr stored{}, told{};

  Moment Tell(Moment date) const;
  Moment Store(Moment date) const;
  // What a client sends for the column; no date stays as it is.
  Variant Store(const Variant& sent) const;
};

// Of the columns `fields` those whose dates are told in another zone than they are stored in.
std::vector<DateWay> FindDateWays(std::span<const Field> fields, const DateZonePtr& stored, const DateZonePtr& told);

// For a whole row.
void TellDates(std::span<const DateWay> ways, std::span<Cell> cells);
void StoreDates(std::span<const DateWay> ways, std::span<Cell> cells);

}  // namespace kelvo
