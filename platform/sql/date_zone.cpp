#include "sql/date_zone.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "base/text.h"
#include "sql/moments.h"

namespace kelvo {
namespace {

// Before the name of a zone whose clocks keep standard time all year.
constexpr char kWithoutSummerTime = '-';

}  // namespace

DateZonePtr DateZone::Of(ITimeReference* zone, std::vector<String> utcFields) {
  String name;
  bool hasSummerTime = true;
  if (!zone || Failed(zone->GetIanaName(&name)) || Failed(zone->GetRespectsDaylightSavingTime(&hasSummerTime)) ||
      name == "UTC" || name == "Etc/UTC") {
    return nullptr;
  }
  if (!hasSummerTime) name.insert(name.begin(), kWithoutSummerTime);
  return std::make_shared<const DateZone>(zone, std::move(name), std::move(utcFields));
}

// SQLite asks anew in each run of a statement, and to look a zone up takes longer than a small search.
DateZonePtr DateZone::Named(std::string_view name) {
  static std::mutex mutex;
  static std::map<String, DateZonePtr, std::less<>> known;
  const std::scoped_lock lock(mutex);
  const auto found = known.find(name);
  if (found != known.end()) return found->second;
  const bool hasSummerTime = !name.starts_with(kWithoutSummerTime);
  ComPtr<ITimeReference> zone;
  if (Failed(CreateTimeReference(name.substr(!hasSummerTime), zone.Out())) ||
      Failed(zone->PutRespectsDaylightSavingTime(hasSummerTime))) {
    return nullptr;
  }
  return known.emplace(name, Of(zone)).first->second;
}

DateZone::DateZone(ITimeReference* zone, String name, std::vector<String> utcFields)
    : m_zone(zone), m_name(std::move(name)), m_utcFields(std::move(utcFields)) {}

bool DateZone::IsUtcField(std::string_view name) const {
  return std::ranges::any_of(m_utcFields, [&](const String& field) { return EqualNoCase(field, name); });
}

Moment DateZone::FromUtc(Moment utc) const {
  Date local = 0;
  return IsInCalendar(utc) && Succeeded(m_zone->FromUtc(ToDate(utc), &local)) ? ToMoment(local) : utc;
}

Moment DateZone::ToUtc(Moment local) const {
  Date utc = 0;
  return IsInCalendar(local) && Succeeded(m_zone->ToUtc(ToDate(local), &utc)) ? ToMoment(utc) : local;
}

}  // namespace kelvo
