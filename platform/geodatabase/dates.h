#pragma once

#include <span>
#include <string_view>

#include "base/time.h"
#include "geodatabase/table_info.h"
#include "sql/date_zone.h"
#include "sql/fields.h"

// Moves the dates of rows and conditions between time zones.
namespace kelvo {

class ITable;
class IWorkspace;

// The description with all its dates (domains, defaults, field groups) in UTC, as the rows go out. A null `dates` has
// nothing to move.
TableInfoPtr InUtc(const TableInfoPtr& info, const DateZonePtr& dates);

// The zone of a file's dates, where no map names another. Only copies have one, that of their service; else it is UTC.
String ZoneOfFile(IWorkspace* workspace);

// Which ends of the span asked for count as inside it.
namespace TimeRelation {
inline constexpr int32_t kOverlaps = 0;
inline constexpr int32_t kOverlapsStartWithinEnd = 1;  // not the end
inline constexpr int32_t kAfterStartOverlapsEnd = 2;   // not the start
inline constexpr int32_t kAfterStartWithinEnd = 3;     // neither
}  // namespace TimeRelation

// Whether such a field can be the start or end of a time.
bool HoldsMoments(FieldType type);

// The condition for rows whose time meets `time` (UTC unless it has a reference). `dates` says how they are stored.
// Without an end field a row is a moment; with one it is a span, open where it is null. No time or no start
// field leaves an empty clause. E_NO_SUCH_FIELD for a name that is no date field of the table.
HRESULT TimeClause(ITimeValue* time, ITable* table, const DateZonePtr& dates, std::string_view startField,
                   std::string_view endField, int32_t relation, String* where);

}  // namespace kelvo
