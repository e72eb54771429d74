#pragma once

#include <string_view>
#include <vector>

#include "base/time.h"

// A map may say that its dates are stored as the clocks of some zone show them. What is a true moment (the time of now,
// a stored text with an offset) must be brought to that zone before it is compared with them or stands among them.
namespace kelvo {

// Says the zone for this thread while it lives; the innermost counts. It bears on expressions when they are parsed, and
// on dates when they are read.
class DateZoneScope {
 public:
  DateZoneScope() = default;
  DateZoneScope(const DateZoneScope&) = delete;
  DateZoneScope& operator=(const DateZoneScope&) = delete;
  ~DateZoneScope();

  // Null is UTC. `utcFields` are stored in UTC all the same.
  void Init(ITimeReference* zone, std::vector<String> utcFields = {});

  // Of the innermost scope; null for UTC.
  static ITimeReference* Zone();
  static bool IsUtcField(std::string_view name);
  static Moment FromUtc(Moment utc);

 private:
  ComPtr<ITimeReference> m_zone;
  std::vector<String> m_utcFields;
};

}  // namespace kelvo
