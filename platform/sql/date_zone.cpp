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
constexpr std::string_view kUtc = "UTC";

String NameOf(ITimeReference* zone) {
  String name;
  bool hasSummerTime = true;
  ThrowIfFailed(zone->GetIanaName(&name));
  ThrowIfFailed(zone->GetRespectsDaylightSavingTime(&hasSummerTime));
  if (name == "Etc/UTC") return String(kUtc);
  return hasSummerTime ? name : kWithoutSummerTime + name;
}

// What lies beyond the calendar moves as its end does, so that there too the two ways lead back to each other.
Moment Moved(Moment date, const auto& move) {
  const Moment known = std::clamp(date, kFirstMoment, kLastMoment);
  Date moved = 0;
  return Succeeded(move(ToDate(known), &moved)) ? ToMoment(moved) + (date - known) : date;
}

}  // namespace

// SQLite asks anew in each run of a statement, and to look a zone up takes longer than a small search.
DateZonePtr DateZone::Named(std::string_view name) {
  if (name.empty() || name == kUtc) return nullptr;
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
  // Zones are compared by their names, and some have several.
  String own = NameOf(zone);
  return known[String(name)] =
             own == kUtc ? nullptr : std::make_shared<const DateZone>(std::move(zone), std::move(own));
}

DateZonePtr DateZone::Of(ITimeReference* zone) { return zone ? Named(NameOf(zone)) : nullptr; }

DateZonePtr DateZone::But(const DateZonePtr& zone, std::vector<String> utcFields) {
  if (!zone || utcFields.empty()) return zone;
  utcFields.insert(utcFields.end(), zone->m_utcFields.begin(), zone->m_utcFields.end());
  return std::make_shared<const DateZone>(zone->m_zone, zone->m_name, std::move(utcFields));
}

DateZone::DateZone(ComPtr<ITimeReference> zone, String name, std::vector<String> utcFields)
    : m_zone(std::move(zone)), m_name(std::move(name)), m_utcFields(std::move(utcFields)) {}

bool DateZone::IsUtcField(std::string_view name) const {
  return std::ranges::any_of(m_utcFields, [&](const String& field) { return EqualNoCase(field, name); });
}

Moment DateZone::FromUtc(Moment utc) const {
  return Moved(utc, [&](Date date, Date* local) { return m_zone->FromUtc(date, local); });
}

Moment DateZone::ToUtc(Moment local) const {
  return Moved(local, [&](Date date, Date* utc) { return m_zone->ToUtc(date, utc); });
}

}  // namespace kelvo
