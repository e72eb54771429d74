/*
 * Converts dates between UTC and a zone's local time by ICU's rules, in an object that can be
 * stored, copied and compared. FindZone turns a Windows or IANA name into a Zone with both names
 * and the rules; UTC has no rules, and conversions then hand the date back as it came. Otherwise
 * both directions count in milliseconds: FromUtc adds what OffsetAt reports, while ToUtc gets the
 * offset from the local time and corrects times that the clock skips. The summer-time switch acts
 * on both directions.
 */
#include <unicode/basictz.h>
#include <unicode/tztrans.h>

#include <memory>

#include "base/text.h"
#include "base/time.h"
#include "com/class_table.h"
#include "com/error_info.h"
#include "com/storable_value.h"

namespace kelvo {

namespace {

// The defaults describe UTC. Copies of a Zone share the rules, which nobody can change through
// this pointer.
struct Zone {
  String windowsName = "UTC";
  String ianaName = "Etc/UTC";
  // Null for UTC, which needs no ICU.
  std::shared_ptr<const icu::BasicTimeZone> rules;
};

String Utf8(const icu::UnicodeString& text) {
  String bytes;
  text.toUTF8String(bytes);
  return bytes;
}

std::optional<Zone> FindZone(std::string_view name) {
  constexpr size_t kLongestName = 100;
  if (EqualAsciiNoCase(name, "UTC") || name == "Etc/UTC") return Zone{};
  if (name.empty() || name.size() > kLongestName || name.find('\0') != name.npos) return std::nullopt;

  const auto given = icu::UnicodeString::fromUTF8(name);
  icu::UnicodeString iana, windows = given;
  UErrorCode status = U_ZERO_ERROR;
  // The name is tried as a Windows one first; if `iana` stays empty, it is tried as an IANA id.
  icu::TimeZone::getIDForWindowsID(given, nullptr, iana, status);
  if (iana.isEmpty()) {
    icu::UnicodeString canonical;
    UBool isKnown = false;
    // ICU functions do nothing when the status they are given holds a failure, so it must be reset
    // before the next call.
    status = U_ZERO_ERROR;
    icu::TimeZone::getCanonicalID(given, canonical, isKnown, status);
    // "GMT+01:00" is none of the system's, but canonical all the same; so is the zone that stands for none.
    const bool isOffset = canonical == given && canonical != icu::UnicodeString(UCAL_UNKNOWN_ZONE_ID);
    if (U_FAILURE(status) || !(isKnown || isOffset)) return std::nullopt;
    // The given id is kept, not the canonical one, so an alias is reported and saved under the
    // name it was put with.
    iana = given;
    // A few zones have no Windows name; they go by their own.
    if (icu::TimeZone::getWindowsID(given, windows, status).isEmpty()) windows = given;
  }
  // Every zone that ICU makes is a BasicTimeZone.
  std::shared_ptr<const icu::BasicTimeZone> rules(
      static_cast<icu::BasicTimeZone*>(icu::TimeZone::createTimeZone(iana)));
  if (!rules) throw std::bad_alloc();
  return Zone{Utf8(windows), Utf8(iana), std::move(rules)};
}

class TimeReference : public StorableValue<TimeReference, ITimeReference> {
 public:
  static constexpr Guid kClassId = kTimeReferenceClass;

  HRESULT PutZone(std::string_view name) noexcept override {
    return Guarded([&] {
      std::optional<Zone> zone = FindZone(name);
      if (!zone) return Refuse(E_INVALIDARG, Format("Unknown time zone '%s'.", name));
      // Reached only with a zone that was found; an unknown name leaves the former zone in place.
      m_zone = std::move(*zone);
      return S_OK;
    });
  }

  // A zone without a Windows name reports its IANA id here.
  HRESULT GetZoneName(String* name) noexcept override { return HandOut(m_zone.windowsName, name); }
  HRESULT GetStandardName(String* name) noexcept override { return HandOut(m_zone.windowsName, name); }
  HRESULT GetIanaName(String* name) noexcept override { return HandOut(m_zone.ianaName, name); }

  HRESULT GetRespectsDaylightSavingTime(bool* respects) noexcept override { return HandOut(m_summerTime, respects); }
  HRESULT PutRespectsDaylightSavingTime(bool respects) noexcept override {
    m_summerTime = respects;
    return S_OK;
  }

  HRESULT GetRespectsDynamicAdjustmentRules(bool* respects) noexcept override {
    return HandOut(m_dynamicRules, respects);
  }
  HRESULT PutRespectsDynamicAdjustmentRules(bool respects) noexcept override {
    m_dynamicRules = respects;
    return S_OK;
  }

  HRESULT ToUtc(Date local, Date* utc) noexcept override {
    if (!m_zone.rules) return HandOut(local, utc);
    RETURN_IF_FAILED(CheckInCalendar(local));
    const Moment clock = ToMoment(local);
    int32_t standard = 0, summer = 0;
    UErrorCode status = U_ZERO_ERROR;
    // The former rule takes the offset from before a change. On 2021-10-31 in Berlin 02:30 occurs
    // twice; +02:00 applied before, so the result is 00:30 UTC, the first occurrence.
    m_zone.rules->getOffsetFromLocal(static_cast<UDate>(clock), UCAL_TZ_LOCAL_FORMER, UCAL_TZ_LOCAL_FORMER, standard,
                                     summer, status);
    Moment moment = clock - standard - (m_summerTime ? summer : 0);
    // Read by the former offset, a skipped time lands behind the jump and does not lead back to itself.
    if (moment + OffsetAt(moment) > clock) {
      // On 2021-03-28 Berlin jumps from 02:00 to 03:00 at 01:00 UTC. A local 02:30 read with
      // +01:00 gives 01:30 UTC, which leads back to 03:30, so the jump itself, 01:00 UTC, is
      // taken. The search must include `moment`: a local 02:00 lands exactly on the jump and would
      // otherwise find the change of the previous autumn.
      icu::TimeZoneTransition jump;
      if (m_zone.rules->getPreviousTransition(static_cast<UDate>(moment), true, jump)) {
        moment = static_cast<Moment>(jump.getTime());
      }
    }
    return HandOut(ToDate(moment), utc);
  }

  HRESULT FromUtc(Date utc, Date* local) noexcept override {
    if (!m_zone.rules) return HandOut(utc, local);
    RETURN_IF_FAILED(CheckInCalendar(utc));
    const Moment moment = ToMoment(utc);
    return HandOut(ToDate(moment + OffsetAt(moment)), local);
  }

  // Reads in the order in which Save writes. The rules are not stored: PutZone looks them up
  // again, so a name that is unknown here fails the load.
  HRESULT Load(IStream* stream) noexcept override {
    String name;
    RETURN_IF_FAILED(ReadValue(stream, &name));
    RETURN_IF_FAILED(PutZone(name));
    RETURN_IF_FAILED(ReadValue(stream, &m_summerTime));
    return ReadValue(stream, &m_dynamicRules);
  }

  HRESULT Save(IStream* stream, bool) noexcept override {
    RETURN_IF_FAILED(WriteValue(stream, m_zone.ianaName));
    RETURN_IF_FAILED(WriteValue(stream, m_summerTime));
    return WriteValue(stream, m_dynamicRules);
  }

  HRESULT CopyFrom(const TimeReference& other) {
    // The copy of the names is made first, so a failed allocation strikes before any member has
    // changed.
    m_zone = Zone(other.m_zone);
    m_summerTime = other.m_summerTime;
    m_dynamicRules = other.m_dynamicRules;
    return S_OK;
  }

  // The IANA id stands for the zone, as several of them can share one Windows name. An alias and
  // its canonical id count as different.
  bool Equals(const TimeReference& other) const {
    return m_zone.ianaName == other.m_zone.ianaName && m_summerTime == other.m_summerTime &&
           m_dynamicRules == other.m_dynamicRules;
  }

 private:
  static HRESULT CheckInCalendar(Date date) {
    Calendar fields;
    return ToCalendar(date, &fields) ? S_OK : Refuse(E_INVALIDARG, "The date is outside the years 100 to 9999.");
  }

  // Needs rules, so both conversions return early for UTC. The `false` tells ICU that the time is
  // UTC, where no hour is skipped or repeated.
  int32_t OffsetAt(Moment utc) const {
    int32_t standard = 0, summer = 0;
    UErrorCode status = U_ZERO_ERROR;
    m_zone.rules->getOffset(static_cast<UDate>(utc), false, standard, summer, status);
    return standard + (m_summerTime ? summer : 0);
  }

  Zone m_zone;
  bool m_summerTime = true;
  bool m_dynamicRules = false;
};

constexpr ClassInfo kTimeReferenceClasses[] = {
    {kTimeReferenceClass, "TimeReference", nullptr, "TimeReference", true, CreateInstanceOf<TimeReference>}};
const ClassRegistration kTimeReferenceRegistration(kTimeReferenceClasses);

}  // namespace

HRESULT CreateTimeReference(std::string_view zone, ITimeReference** reference) noexcept {
  // Cleared up front, so a refused zone leaves the caller with null.
  if (reference) *reference = nullptr;
  return Guarded([&] {
    const auto made = Make<TimeReference>();
    RETURN_IF_FAILED(made->PutZone(zone));
    return made.CopyTo(reference);
  });
}

}  // namespace kelvo
