#include "sql/conversions.h"
#include "sql/fields.h"

namespace kelvo {

namespace {

// Null for a value that such a field cannot hold. Timestamps compare as moments, whatever their offsets.
Cell Comparable(const Variant& value, FieldType type, String* memory) {
  if (type == FieldType::TimestampOffset) type = FieldType::Date;
  // The domain of a small integer may serve a wider field.
  if (CellKindOf(type) == Cell::Int) type = FieldType::BigInteger;
  return VariantToCell(value, type, memory).value_or(Cell());
}

bool IsInRange(const Domain& domain, const Variant& value) {
  String memory, lowMemory, highMemory;
  const Cell cell = Comparable(value, domain.fieldType, &memory);
  const Cell low = Comparable(domain.low, domain.fieldType, &lowMemory);
  const Cell high = Comparable(domain.high, domain.fieldType, &highMemory);
  return !cell.IsNull() && CompareCells(cell, low) >= 0 && (high.IsNull() || CompareCells(cell, high) <= 0);
}

}  // namespace

const CodedValue* FindCode(const Domain& domain, const Variant& value) {
  String memory, codeMemory;
  const Cell cell = Comparable(value, domain.fieldType, &memory);
  if (cell.IsNull()) return nullptr;
  for (const CodedValue& coded : domain.codes) {
    if (CompareCells(cell, Comparable(coded.code, domain.fieldType, &codeMemory)) == 0) return &coded;
  }
  return nullptr;
}

bool Allows(const Domain& domain, const Variant& value) {
  if (value.IsNothing()) return true;
  return domain.type == DomainType::Range ? IsInRange(domain, value) : FindCode(domain, value) != nullptr;
}

}  // namespace kelvo
