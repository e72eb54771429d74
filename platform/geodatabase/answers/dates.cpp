/*
 * Translates dates between time zones in two directions. TimeClause turns a time value into an SQL
 * condition, carrying its ends from the zone of the time value into that of the stored data, while
 * InUtc copies a table description and moves the dates in it from the stored zone to UTC. Fields
 * that the zone names as UTC are left unshifted in both.
 */
#include "geodatabase/dates.h"

#include <algorithm>
#include <map>

#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/table.h"
#include "geodatabase/table_info.h"
#include "sql/date_ways.h"
#include "sql/expression.h"
#include "sql/moments.h"

namespace kelvo {

namespace {

// One end of the span asked for, and how a row's time must stand to it.
struct Bound {
  // Empty where the span is open at this end; Add then writes no condition.
  std::optional<Date> date;
  std::string_view comparison;
};

class TimeConditions {
 public:
  // Either zone may be null; stored is tested before it is asked about UTC fields.
  TimeConditions(DateZonePtr asked, DateZonePtr stored) : m_asked(std::move(asked)), m_stored(std::move(stored)) {}

  void Add(const Field& field, const Bound& bound, bool nullIsOpen) {
    if (!bound.date) return;
    // A timestamp with its offset compares in UTC.
    const bool isInUtc = field.type == FieldType::TimestampOffset || (m_stored && m_stored->IsUtcField(field.name));
    // Without a stored zone the date is only carried out of the zone asked in, which suits a field
    // that is compared in UTC.
    const DateWay way{.stored = isInUtc ? nullptr : m_stored, .told = m_asked};
    // The shift between zones can push a date past the first or last moment, so it is clamped
    // before it is spelled as a literal.
    const Moment date = std::clamp(way.Store(ToMoment(*bound.date)), kFirstMoment, kLastMoment);
    const String literal = Literal(Variant::FromDate(ToDate(date)), field.type).value();
    m_conditions.push_back(
        Format(nullIsOpen ? "(%1 %2 %3 OR %1 IS NULL)" : "%1 %2 %3", QuoteName(field.name), bound.comparison, literal));
  }

  // With nullIsOpen, a row whose start and end are both null would satisfy each of the other
  // conditions. This one keeps it out.
  void AddKnown(const Field& start, const Field& end) {
    m_conditions.push_back(Format("(%s IS NOT NULL OR %s IS NOT NULL)", QuoteName(start.name), QuoteName(end.name)));
  }

  String Text() const { return Join(m_conditions, " AND "); }

 private:
  const DateZonePtr m_asked, m_stored;
  std::vector<String> m_conditions;
};

// Moves the dates of a description, each domain once.
class DatesOfInfo {
 public:
  explicit DatesOfInfo(const DateZone& dates) : m_dates(dates) {}

  void Move(Variant* value) const {
    if (value->Type() == VT_DATE) *value = Variant::FromDate(ToDate(m_dates.ToUtc(ToMoment(value->DateValue()))));
  }

  // Fields and subtypes may share one domain. The map from the original to its moved copy keeps
  // them sharing afterwards, and the original, which other holders still use, stays unchanged.
  void Move(DomainPtr* domain) {
    if (!*domain) return;
    DomainPtr& moved = m_moved[*domain];
    if (!moved) {
      auto copy = std::make_shared<Domain>(**domain);
      for (CodedValue& coded : copy->codes) Move(&coded.code);
      Move(&copy->low);
      Move(&copy->high);
      moved = std::move(copy);
    }
    *domain = moved;
  }

 private:
  const DateZone& m_dates;
  std::map<DomainPtr, DomainPtr> m_moved;
};

HRESULT FindDateField(const Fields& fields, std::string_view name, const Field** field) {
  const int position = fields.Find(name);
  if (position < 0 || !HoldsMoments(fields[position].type)) {
    return Refuse(E_NO_SUCH_FIELD, Format("There is no date field '%s'.", name));
  }
  *field = &fields[position];
  return S_OK;
}

}  // namespace

bool HoldsMoments(FieldType type) {
  return type == FieldType::Date || type == FieldType::DateOnly || type == FieldType::TimestampOffset;
}

TableInfoPtr InUtc(const TableInfoPtr& info, const DateZonePtr& dates) {
  if (!dates) return info;
  // Asks the original description, so the answer does not depend on what has been moved in the
  // copy so far.
  const auto isMoved = [&](int position) {
    const Field& field = info->fields[position];
    return field.type == FieldType::Date && !dates->IsUtcField(field.name);
  };
  const auto told = std::make_shared<TableInfo>(*info);
  DatesOfInfo move(*dates);
  for (int i = 0; i < info->fields.Count(); ++i) {
    if (!isMoved(i)) continue;
    move.Move(&told->fields[i].defaultValue);
    move.Move(&told->fields[i].domain);
    for (Subtype& subtype : told->subtypes) {
      if (const auto own = subtype.domains.find(i); own != subtype.domains.end()) move.Move(&own->second);
      if (const auto own = subtype.defaults.find(i); own != subtype.defaults.end()) move.Move(&own->second);
    }
  }
  for (FieldGroup& group : told->fieldGroups) {
    for (size_t i = 0; i < group.fields.size(); ++i) {
      if (!isMoved(group.fields[i])) continue;
      for (ContingentValue& value : group.values) {
        // Entries run parallel to the group's fields: entry i belongs to the field at
        // group.fields[i].
        move.Move(&value.entries[i].value);
        move.Move(&value.entries[i].high);
      }
    }
  }
  return told;
}

HRESULT TimeClause(ITimeValue* time, ITable* table, const DateZonePtr& dates, std::string_view startField,
                   std::string_view endField, int32_t relation, String* where) {
  if (!table || !where) return E_POINTER;
  where->clear();
  // No time or no start field means no restriction: the clause stays empty and the call succeeds.
  if (!time || startField.empty()) return S_OK;
  const TableInfoPtr info = table->Info();
  const Field *start = nullptr, *end = nullptr;
  RETURN_IF_FAILED(FindDateField(info->fields, startField, &start));
  RETURN_IF_FAILED(FindDateField(info->fields, endField.empty() ? startField : endField, &end));

  // A moment without its ends would be nothing.
  if (time->IsInstant()) relation = TimeRelation::kOverlaps;
  Bound from{.comparison = relation & TimeRelation::kAfterStartOverlapsEnd ? ">" : ">="};
  Bound to{.comparison = relation & TimeRelation::kOverlapsStartWithinEnd ? "<" : "<="};
  Date date = 0;
  // An end that is not answered with S_OK stays open.
  if (time->GetStart(&date) == S_OK) from.date = date;
  if (time->GetEnd(&date) == S_OK) to.date = date;
  ComPtr<ITimeReference> asked;
  RETURN_IF_FAILED(time->GetTimeReference(asked.Out()));

  // The pointers point into the same field list, so naming one field twice, or leaving the end
  // field empty, makes them equal.
  const bool isSpan = start != end;
  TimeConditions conditions(DateZone::Of(asked), dates);
  // Overlap compares crosswise: the row's end with the start asked for, the row's start with the
  // end asked for. A span of 10 to 20 thus finds a row of 5 to 12, as 12 >= 10 and 5 <= 20.
  conditions.Add(*end, from, isSpan);
  conditions.Add(*start, to, isSpan);
  if (isSpan) conditions.AddKnown(*start, *end);
  *where = conditions.Text();
  return S_OK;
}

}  // namespace kelvo
