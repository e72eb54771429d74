/*
 * Moves dates between time zones, in rows, in table descriptions and in the bounds of a time
 * filter. CreateTimeTransformer() makes an object that converts chosen cells of a row in place, or
 * none where nothing would change. InUtc() copies a table description and moves the defaults,
 * domains and contingent values of its date fields. TimeClause() turns a span of time into a WHERE
 * clause, with the bounds moved into the zone of the stored column so that the column itself is
 * compared as it is. Conversions between two references go by way of UTC in MoveDate().
 */
#include "geodatabase/time_transformer.h"

#include <algorithm>
#include <map>

#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/table.h"
#include "geodatabase/table_info.h"
#include "sql/expression.h"
#include "sql/moments.h"

namespace kelvo {

namespace {

// All of a time reference that decides how it converts.
struct Zone {
  String name;
  bool daylightSaving = true;

  bool operator==(const Zone&) const = default;
};

HRESULT ZoneOf(ITimeReference* reference, Zone* zone) {
  RETURN_IF_FAILED(reference->GetIanaName(&zone->name));
  return reference->GetRespectsDaylightSavingTime(&zone->daylightSaving);
}

HRESULT MakeReference(const Zone& zone, ITimeReference** reference) {
  RETURN_IF_FAILED(CreateTimeReference(zone.name, reference));
  return (*reference)->PutRespectsDaylightSavingTime(zone.daylightSaving);
}

// A null reference is UTC.
HRESULT MoveDate(ITimeReference* from, ITimeReference* to, Date* date) {
  // 13:00 in a zone two hours ahead becomes 11:00 UTC and then 06:00 in one five hours behind.
  // `date` is both the input and the result.
  if (from) RETURN_IF_FAILED(from->ToUtc(*date, date));
  return to ? to->FromUtc(*date, date) : S_OK;
}

class TimeValueTransformer : public Object<ITimeValueTransformer> {
 public:
  // Makes references of its own: those of its maker may be changed later.
  HRESULT Init(std::span<const int> fields, const Zone& from, const Zone& to) {
    RETURN_IF_FAILED(MakeReference(from, m_from.Out()));
    RETURN_IF_FAILED(MakeReference(to, m_to.Out()));
    for (const int field : fields) {
      // A field listed twice would be converted twice by Transform(), and a negative one would
      // turn into a huge index there.
      if (field >= 0 && std::find(m_fields.begin(), m_fields.end(), field) == m_fields.end()) m_fields.push_back(field);
    }
    return S_OK;
  }

  HRESULT Transform(std::span<Cell> cells) noexcept override {
    for (const size_t field : m_fields) {
      if (field >= cells.size()) return E_INVALIDARG;
      // Cells of another kind, nulls among them, pass unchanged.
      if (cells[field].kind != Cell::Date) continue;
      Date date = ToDate(cells[field].i);
      RETURN_IF_FAILED(Transform(&date));
      cells[field].i = ToMoment(date);
    }
    return S_OK;
  }

  HRESULT Transform(Date* date) noexcept override { return date ? MoveDate(m_from, m_to, date) : E_POINTER; }

  std::span<const int> Columns() noexcept override { return m_fields; }

 private:
  std::vector<int> m_fields;
  ComPtr<ITimeReference> m_from, m_to;
};

// One end of the span asked for, and how a row's time must stand to it.
struct Bound {
  std::optional<Date> date;
  std::string_view comparison;
};

// Collects conditions that must all hold. It keeps plain pointers to both references, so the
// caller must hold them for as long as it adds bounds.
class TimeConditions {
 public:
  TimeConditions(ITimeReference* asked, ITimeReference* stored) : m_asked(asked), m_stored(stored) {}

  HRESULT Add(const Field& field, const Bound& bound, bool nullIsOpen) {
    // An open end of the span adds no condition.
    if (!bound.date) return S_OK;
    // Dates of an unknown zone are compared as they are; a timestamp with its offset compares in UTC.
    Date date = *bound.date;
    const bool isStamp = field.type == FieldType::TimestampOffset;
    // For a timestamp the target is null, which MoveDate() takes as UTC, whatever zone the table
    // stores its dates in.
    if (m_stored || isStamp) RETURN_IF_FAILED(MoveDate(m_asked, isStamp ? nullptr : m_stored, &date));
    // The move can push a bound near the end of the calendar past it; clamping keeps it a date
    // that can be written as a literal.
    date = ToDate(std::clamp(ToMoment(date), kFirstMoment, kLastMoment));
    const String literal = Literal(Variant::FromDate(date), field.type).value();
    // With an open null this gives, for example, (end >= L OR end IS NULL). The parentheses are
    // needed because Text() joins with AND, which binds tighter than OR.
    m_conditions.push_back(
        Format(nullIsOpen ? "(%1 %2 %3 OR %1 IS NULL)" : "%1 %2 %3", QuoteName(field.name), bound.comparison, literal));
    return S_OK;
  }

  // Add() lets a null end pass as open on either side, so without this a row with neither time
  // would match every span.
  void AddKnown(const Field& start, const Field& end) {
    m_conditions.push_back(Format("(%s IS NOT NULL OR %s IS NOT NULL)", QuoteName(start.name), QuoteName(end.name)));
  }

  String Text() const { return Join(m_conditions, " AND "); }

 private:
  ITimeReference *m_asked, *m_stored;
  std::vector<String> m_conditions;
};

// Moves the dates of a description, each domain once.
class DatesOfInfo {
 public:
  explicit DatesOfInfo(const DateZone& dates) : m_dates(dates) {}

  void Move(Variant* value) const {
    // Other types, such as an empty default, stay as they are.
    if (value->Type() == VT_DATE) *value = Variant::FromDate(ToDate(m_dates.ToUtc(ToMoment(value->DateValue()))));
  }

  void Move(DomainPtr* domain) {
    if (!*domain) return;
    // Keyed by the original, so fields and subtypes that share a domain also share its moved copy.
    // The key keeps the original alive, so its address cannot be reused by another domain
    // meanwhile.
    DomainPtr& moved = m_moved[*domain];
    if (!moved) {
      // The original still belongs to the description that was passed in, so the dates are changed
      // in a copy.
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

// TimeClause() accepts all three types, while InUtc() moves FieldType::Date alone.
bool HoldsMoments(FieldType type) {
  return type == FieldType::Date || type == FieldType::DateOnly || type == FieldType::TimestampOffset;
}

HRESULT CreateTimeTransformer(std::span<const int> fields, ITimeReference* from, ITimeReference* to,
                              ITimeValueTransformer** transformer) {
  if (!transformer) return E_POINTER;
  *transformer = nullptr;
  // S_FALSE with a null transformer means that no conversion is needed. A missing reference ends
  // here and is not taken as UTC, unlike in MoveDate().
  if (!from || !to) return S_FALSE;
  Zone source, target;
  RETURN_IF_FAILED(ZoneOf(from, &source));
  RETURN_IF_FAILED(ZoneOf(to, &target));
  if (source == target) return S_FALSE;
  const auto made = Make<TimeValueTransformer>();
  RETURN_IF_FAILED(made->Init(fields, source, target));
  return made.CopyTo(transformer);
}

TableInfoPtr InUtc(const TableInfoPtr& info, const DateZonePtr& dates) {
  // Without a zone the caller gets the same object back, not a copy.
  if (!dates) return info;
  const auto isMoved = [&](int position) {
    const Field& field = info->fields[position];
    return field.type == FieldType::Date && !dates->IsUtcField(field.name);
  };
  // Copies the description but not the domains behind its pointers; DatesOfInfo replaces those one
  // by one.
  const auto told = std::make_shared<TableInfo>(*info);
  DatesOfInfo move(*dates);
  for (int i = 0; i < info->fields.Count(); ++i) {
    if (!isMoved(i)) continue;
    move.Move(&told->fields[i].defaultValue);
    move.Move(&told->fields[i].domain);
    for (Subtype& subtype : told->subtypes) {
      // A subtype may have its own domain and default for a field, keyed by the field's position.
      if (const auto own = subtype.domains.find(i); own != subtype.domains.end()) move.Move(&own->second);
      if (const auto own = subtype.defaults.find(i); own != subtype.defaults.end()) move.Move(&own->second);
    }
  }
  for (FieldGroup& group : told->fieldGroups) {
    for (size_t i = 0; i < group.fields.size(); ++i) {
      if (!isMoved(group.fields[i])) continue;
      for (ContingentValue& value : group.values) {
        // The entries of a contingent value run parallel to the group's fields, so one index
        // serves both.
        move.Move(&value.entries[i].value);
        move.Move(&value.entries[i].high);
      }
    }
  }
  return told;
}

HRESULT TimeClause(ITimeValue* time, ITable* table, ITimeReference* reference, std::string_view startField,
                   std::string_view endField, int32_t relation, String* where) {
  if (!table || !where) return E_POINTER;
  where->clear();
  if (!time || startField.empty()) return S_OK;
  // Held until the end of the function, since `start` and `end` point into its fields.
  const TableInfoPtr info = table->Info();
  const Field *start = nullptr, *end = nullptr;
  RETURN_IF_FAILED(FindDateField(info->fields, startField, &start));
  // Without an end field both pointers name the same field, which `isSpan` below relies on.
  RETURN_IF_FAILED(FindDateField(info->fields, endField.empty() ? startField : endField, &end));

  // A moment without its ends would be nothing.
  if (time->IsInstant()) relation = TimeRelation::kOverlaps;
  // The relation decides whether touching counts: a row that ends exactly at the start asked for
  // matches with ">=" but not with ">".
  Bound from{.comparison = relation & TimeRelation::kAfterStartOverlapsEnd ? ">" : ">="};
  Bound to{.comparison = relation & TimeRelation::kOverlapsStartWithinEnd ? "<" : "<="};
  Date date = 0;
  // Any result but S_OK leaves that side of the span open.
  if (time->GetStart(&date) == S_OK) from.date = date;
  if (time->GetEnd(&date) == S_OK) to.date = date;
  ComPtr<ITimeReference> asked;
  RETURN_IF_FAILED(time->GetTimeReference(asked.Out()));

  const bool isSpan = start != end;
  TimeConditions conditions(asked, reference);
  // Two spans overlap when each begins before the other ends, hence the crossed pairing: the row's
  // end against the lower bound, its start against the upper one. A row from 5 to 10 meets a span
  // from 8 to 12, as 10 >= 8 and 5 <= 12. With a single field this becomes an ordinary range.
  RETURN_IF_FAILED(conditions.Add(*end, from, isSpan));
  RETURN_IF_FAILED(conditions.Add(*start, to, isSpan));
  if (isSpan) conditions.AddKnown(*start, *end);
  *where = conditions.Text();
  return S_OK;
}

}  // namespace kelvo
