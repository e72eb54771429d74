/*
 * Keeps a stack of scopes for each thread, through which rules and dates are read in the zone that
 * the innermost scope's source gives for a table. Scopes must end in the reverse order of their
 * start, since each puts back the one before it.
 */
#include "geodatabase/rule_zone.h"

#include <utility>

namespace kelvo {
namespace {

thread_local RuleZoneScope* t_innermost = nullptr;

}  // namespace

RuleZoneScope::RuleZoneScope(Source source) : m_source(std::move(source)), m_outer(std::exchange(t_innermost, this)) {}

RuleZoneScope::~RuleZoneScope() { t_innermost = m_outer; }

DateZonePtr RuleZoneScope::Dates(ITable* table) { return t_innermost ? t_innermost->m_source(table) : nullptr; }

ExpressionPtr RuleZoneScope::InZone(const ExpressionPtr& rule, ITable* table, const Field* target) {
  if (!t_innermost) return rule;
  // The rule alone is the key: the table and target of the first call decide its form for the
  // whole scope.
  ExpressionPtr& known = t_innermost->m_rules[rule];
  if (!known) known = kelvo::InZone(rule, Dates(table), target);
  return known;
}

}  // namespace kelvo
