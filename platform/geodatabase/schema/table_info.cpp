/*
 * Answers questions about a table's description that need more than one of its parts: which domain
 * or default a field has under a subtype, and which fields are filled by something other than the
 * caller. What a subtype says goes before what the field says, and an unknown subtype code falls
 * back to the field. Rules are also parsed here, so that an error names the rule it came from.
 */
#include "geodatabase/table_info.h"

#include <algorithm>

#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/rule_expressions.h"

namespace kelvo {

const Subtype* TableInfo::FindSubtype(int32_t code) const {
  for (const Subtype& subtype : subtypes) {
    if (subtype.code == code) return &subtype;
  }
  return nullptr;
}

DomainPtr TableInfo::DomainOf(int field, int32_t subtype) const {
  if (field < 0 || field >= fields.Count()) return nullptr;
  if (const Subtype* own = FindSubtype(subtype)) {
    if (auto found = own->domains.find(field); found != own->domains.end()) return found->second;
  }
  return fields[field].domain;
}

// The position must be valid: unlike DomainOf, this does not check it before the field is read.
bool TableInfo::IsMaintained(int field) const {
  if (field == objectId || field == globalId || field == length || field == area) return true;
  // Another program's generated column.
  if (!registered && !fields[field].editable) return true;
  const String& column = fields[field].name;
  return tracking.enabled && (EqualNoCase(column, tracking.creator) || EqualNoCase(column, tracking.created) ||
                              EqualNoCase(column, tracking.editor) || EqualNoCase(column, tracking.edited));
}

bool TableInfo::IsFilled(int field) const {
  return IsMaintained(field) || std::ranges::any_of(rules, [&](const AttributeRule& rule) {
           return rule.enabled && rule.kind == RuleKind::Calculation && rule.field == field;
         });
}

Variant TableInfo::DefaultOf(int field, int32_t subtype) const {
  if (field < 0 || field >= fields.Count()) return {};
  if (const Subtype* own = FindSubtype(subtype)) {
    // The code itself is the default here, even where the subtype lists another for this field.
    if (field == subtypeField) return own->code;
    if (auto found = own->defaults.find(field); found != own->defaults.end()) return found->second;
  }
  return fields[field].defaultValue;
}

ExpressionPtr ParseRule(const AttributeRule& rule, const Fields& fields) {
  try {
    return ParseRule(rule.expression, rule.kind == RuleKind::Calculation ? SqlKind::Expression : SqlKind::Where,
                     fields);
  } catch (SqlError& error) {
    // The caught error is changed in place and thrown on, so it keeps its own type and whatever
    // else it holds.
    error.text = Format("The rule '%s' cannot be read: %s", rule.name, error.text);
    error.info = std::make_shared<ErrorInfo>(ErrorInfo{.description = error.text, .iid = kEditErrorId});
    throw;
  }
}

bool TravelsWith(const AttributeRule& rule, SyncDataOptions options) {
  const bool isReview = rule.kind == RuleKind::RowReview || rule.kind == RuleKind::PlaceReview;
  return rule.enabled && !isReview && options.Has(SyncDataOptions::AttributeRules);
}

}  // namespace kelvo
