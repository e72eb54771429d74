#pragma once

#include "geodatabase/rules.h"
#include "sql/expression.h"

namespace kelvo {

// What the rule computes from a row with these fields; null without an expression. The words of a SqlError name the
// rule.
ExpressionPtr ParseRule(const AttributeRule& rule, const Fields& fields);

}  // namespace kelvo
