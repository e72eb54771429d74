#include "sql/rule_zone.h"

#include <utility>

namespace kelvo {
namespace {

thread_local RuleZoneScope* t_innermost = nullptr;

}  // namespace

RuleZoneScope::RuleZoneScope(Source source) : m_source(std::move(source)), m_outer(std::exchange(t_innermost, this)) {}

RuleZoneScope::~RuleZoneScope() { t_innermost = m_outer; }

HRESULT RuleZoneScope::GetDates(const std::vector<String>& utcFields, DateZonePtr* dates) {
  RuleZoneScope* const scope = t_innermost;
  dates->reset();
  if (!scope) return S_OK;
  if (scope->m_source) RETURN_IF_FAILED(scope->m_source(scope->m_zone.Out()));
  scope->m_source = nullptr;
  if (scope->m_zone) *dates = DateZone::Of(scope->m_zone, utcFields);
  return S_OK;
}

HRESULT RuleZoneScope::InZone(const ExpressionPtr& rule, const std::vector<String>& utcFields, const Field* target,
                              ExpressionPtr* inZone) {
  *inZone = rule;
  if (!t_innermost) return S_OK;
  ExpressionPtr& known = t_innermost->m_rules[rule];
  if (!known) {
    DateZonePtr dates;
    RETURN_IF_FAILED(GetDates(utcFields, &dates));
    known = kelvo::InZone(rule, dates, target);
  }
  *inZone = known;
  return S_OK;
}

}  // namespace kelvo
