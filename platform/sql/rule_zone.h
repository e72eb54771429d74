#pragma once

#include <functional>

#include "base/time.h"

// Attribute rules belong to the file and are kept from request to request, but it is the map that says in which zone
// the dates are stored. So a rule asks for the zone each time it reads the clock.
namespace kelvo {

// Says the zone for this thread while it lives; the innermost counts. Without one the rules' clock shows UTC.
class RuleZoneScope {
 public:
  // It is asked when a rule first needs it, and gives null for UTC.
  using Source = std::function<HRESULT(ITimeReference** zone)>;

  explicit RuleZoneScope(Source source);
  RuleZoneScope(const RuleZoneScope&) = delete;
  RuleZoneScope& operator=(const RuleZoneScope&) = delete;
  ~RuleZoneScope();

  static HRESULT FromUtc(Moment* moment);

 private:
  Source m_source;  // empty once it has answered
  ComPtr<ITimeReference> m_zone;
  RuleZoneScope* m_outer;
};

}  // namespace kelvo
