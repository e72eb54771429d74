#include "sql/date_zone.h"

#include <algorithm>

#include "base/text.h"

namespace kelvo {
namespace {

thread_local std::vector<const DateZoneScope*> t_scopes;

}  // namespace

DateZoneScope::~DateZoneScope() { std::erase(t_scopes, this); }

void DateZoneScope::Init(ITimeReference* zone, std::vector<String> utcFields) {
  String name;
  if (zone && (Failed(zone->GetIanaName(&name)) || (name != "UTC" && name != "Etc/UTC"))) m_zone = zone;
  m_utcFields = std::move(utcFields);
  t_scopes.push_back(this);
}

ITimeReference* DateZoneScope::Zone() { return t_scopes.empty() ? nullptr : t_scopes.back()->m_zone.Get(); }

bool DateZoneScope::IsUtcField(std::string_view name) {
  const auto isNamed = [&](const String& field) { return EqualNoCase(field, name); };
  return !Zone() || std::ranges::any_of(t_scopes.back()->m_utcFields, isNamed);
}

Moment DateZoneScope::FromUtc(Moment utc) {
  Date local = 0;
  return Zone() && Succeeded(Zone()->FromUtc(ToDate(utc), &local)) ? ToMoment(local) : utc;
}

}  // namespace kelvo
