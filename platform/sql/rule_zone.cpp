#include "sql/rule_zone.h"

#include <utility>

namespace kelvo {
namespace {

thread_local RuleZoneScope* t_innermost = nullptr;

}  // namespace

RuleZoneScope::RuleZoneScope(Source source) : m_source(std::move(source)), m_outer(std::exchange(t_innermost, this)) {}

RuleZoneScope::~RuleZoneScope() { t_innermost = m_outer; }

HRESULT RuleZoneScope::FromUtc(Moment* moment) {
  RuleZoneScope* const scope = t_innermost;
  if (!scope) return S_OK;
  if (scope->m_source) RETURN_IF_FAILED(scope->m_source(scope->m_zone.Out()));
  scope->m_source = nullptr;
  if (!scope->m_zone) return S_OK;
  Date local = 0;
  RETURN_IF_FAILED(scope->m_zone->FromUtc(ToDate(*moment), &local));
  *moment = ToMoment(local);
  return S_OK;
}

}  // namespace kelvo
