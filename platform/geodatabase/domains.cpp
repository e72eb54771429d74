/*
 * Gathers a table's domains, finds the name shown for a value and compares two domains. A name
 * comes from the subtype when the field is the subtype field, else from the codes of the domain
 * that holds for the row. Limits and codes are compared as cells of the field's type.
 */
#include "geodatabase/domains.h"

#include <algorithm>

#include "sql/conversions.h"

namespace kelvo {
namespace {

// A value that cannot become a cell equals nothing, not even itself. Both strings outlive the
// comparison, since a cell may point into them.
bool SameAs(const Variant& a, const Variant& b, FieldType type) {
  String memoryA, memoryB;
  const std::optional<Cell> cellA = VariantToCell(a, type, &memoryA), cellB = VariantToCell(b, type, &memoryB);
  return cellA && cellB && CompareCells(*cellA, *cellB) == 0;
}

}  // namespace

std::vector<DomainPtr> DomainsOf(const TableInfo& info) {
  std::vector<DomainPtr> domains;
  for (const Field& field : info.fields) domains.push_back(field.domain);
  for (const Subtype& subtype : info.subtypes) {
    for (const auto& [field, domain] : subtype.domains) domains.push_back(domain);
  }
  // Fields and subtype entries without a domain have put null pointers into the list.
  std::erase(domains, nullptr);
  return domains;
}

String NameOfCode(const TableInfo& table, int field, const Variant& subtype, const Variant& value) {
  // A subtype that is no integer goes the same way as an unknown one.
  const Subtype* known = subtype.IsInteger() ? table.FindSubtype(static_cast<int32_t>(subtype.Integer())) : nullptr;
  if (known && field == table.subtypeField) return known->name;
  const DomainPtr domain = known ? table.DomainOf(field, known->code) : table.fields[field].domain;
  const CodedValue* coded = domain && !value.IsNothing() ? FindCode(*domain, value) : nullptr;
  return coded ? coded->name : "";
}

bool SameDomain(const Domain& a, const Domain& b) {
  // Codes are compared by position, so the same codes in another order make a different domain.
  const auto sameCode = [&](const CodedValue& x, const CodedValue& y) {
    return x.name == y.name && SameAs(x.code, y.code, a.fieldType);
  };
  return a.type == b.type && a.fieldType == b.fieldType && a.description == b.description && a.split == b.split &&
         a.merge == b.merge && SameAs(a.low, b.low, a.fieldType) && SameAs(a.high, b.high, a.fieldType) &&
         std::equal(a.codes.begin(), a.codes.end(), b.codes.begin(), b.codes.end(), sameCode);
}

}  // namespace kelvo
