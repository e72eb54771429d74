#pragma once

#include <functional>
#include <map>

#include "sql/expression.h"

// Attribute rules belong to the file and are kept from request to request, but it is the map that says in which zone
// the dates are stored. So a rule asks for the zone when it runs.
namespace kelvo {

// Says the zone for this thread while it lives; the innermost counts. Without one the rules' dates are in UTC.
class RuleZoneScope {
 public:
  // It is asked when a rule first needs it, and gives null for UTC.
  using Source = std::function<ComPtr<ITimeReference>()>;

  explicit RuleZoneScope(Source source);
  RuleZoneScope(const RuleZoneScope&) = delete;
  RuleZoneScope& operator=(const RuleZoneScope&) = delete;
  ~RuleZoneScope();

  static DateZonePtr Dates(const std::vector<String>& utcFields);
  // The rule for such dates; `target` as with kelvo::InZone.
  static ExpressionPtr InZone(const ExpressionPtr& rule, const std::vector<String>& utcFields, const Field* target);

 private:
  Source m_source;  // empty once it has answered
  ComPtr<ITimeReference> m_zone;
  // An edit of many rows asks for each.
  std::map<ExpressionPtr, ExpressionPtr> m_rules;
  RuleZoneScope* m_outer;
};

}  // namespace kelvo
