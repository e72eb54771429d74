#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "base/time.h"

namespace kelvo {

class DateZone;
// Null where all dates are stored in UTC.
using DateZonePtr = std::shared_ptr<const DateZone>;

// A map may say that its dates are stored as the clocks of some zone show them. What is a true moment (the time of now,
// a text with an offset, a time stamp of editor tracking) must be brought together with them before the two meet.
class DateZone {
 public:
  // Null for UTC, for no name and for an unknown one.
  static DateZonePtr Named(std::string_view name);
  static DateZonePtr Of(ITimeReference* zone);
  // The same zone for columns of which `utcFields` are stored in UTC all the same.
  static DateZonePtr But(const DateZonePtr& zone, std::vector<String> utcFields);

  DateZone(ComPtr<ITimeReference> zone, String name, std::vector<String> utcFields = {});

  const String& Name() const { return m_name; }
  bool IsUtcField(std::string_view name) const;
  // What lies outside the calendar stays as it is.
  Moment FromUtc(Moment utc) const;
  Moment ToUtc(Moment local) const;

 private:
  ComPtr<ITimeReference> m_zone;
  String m_name;
  std::vector<String> m_utcFields;
};

}  // namespace kelvo
