/*
 * Keeps a per-thread chain of zone scopes, from which rules get the zone of their dates while they
 * run. Scopes must end in the reverse order of their making, on the same thread, since each one
 * puts back the scope it found.
 */
#include "sql/rule_zone.h"

#include <utility>

namespace kelvo {
namespace {

thread_local RuleZoneScope* t_innermost = nullptr;

}  // namespace

RuleZoneScope::RuleZoneScope(Source source) : m_source(std::move(source)), m_outer(std::exchange(t_innermost, this)) {}

RuleZoneScope::~RuleZoneScope() { t_innermost = m_outer; }

DateZonePtr RuleZoneScope::Dates(const std::vector<String>& utcFields) {
  RuleZoneScope* const scope = t_innermost;
  if (!scope) return nullptr;
  if (scope->m_source) scope->m_zone = scope->m_source();
  // Cleared after a null answer too, so UTC is not asked for again; a source that throws stays and
  // is asked next time.
  scope->m_source = nullptr;
  return scope->m_zone ? DateZone::Of(scope->m_zone, utcFields) : nullptr;
}

ExpressionPtr RuleZoneScope::InZone(const ExpressionPtr& rule, const std::vector<String>& utcFields,
                                    const Field* target) {
  if (!t_innermost) return rule;
  // The key is the rule alone, so within one scope a rule must come with the same UTC fields and
  // target each time.
  ExpressionPtr& known = t_innermost->m_rules[rule];
  if (!known) known = kelvo::InZone(rule, Dates(utcFields), target);
  return known;
}

}  // namespace kelvo
