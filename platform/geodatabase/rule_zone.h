#pragma once

#include <functional>
#include <map>

#include "sql/expression.h"

// Attribute rules belong to the file and are kept from request to request, but it is the map that says in which zone
// the dates are stored. So a rule asks for the zone when it runs.
namespace kelvo {

class ITable;

// Says the zones for this thread while it lives; the innermost counts. Without one the rules' dates are in UTC.
class RuleZoneScope {
 public:
  // How a table stores its dates.
  using Source = std::function<DateZonePtr(ITable* table)>;

  explicit RuleZoneScope(Source source);
  RuleZoneScope(const RuleZoneScope&) = delete;
  RuleZoneScope& operator=(const RuleZoneScope&) = delete;
  ~RuleZoneScope();

  static DateZonePtr Dates(ITable* table);
  // The rule for such dates; `target` as with kelvo::InZone.
  static ExpressionPtr InZone(const ExpressionPtr& rule, ITable* table, const Field* target);

 private:
  const Source m_source;
  // An edit of many rows asks for each.
  std::map<ExpressionPtr, ExpressionPtr> m_rules;
  RuleZoneScope* m_outer;
};

}  // namespace kelvo
