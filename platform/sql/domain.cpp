#include <optional>

#include "com/persist.h"
#include "sql/conversions.h"
#include "sql/fields.h"

namespace kelvo {

namespace {

// Two type tags or counts at least.
constexpr uint32_t kCodedValueBytes = 6;

// Null for a value that such a field cannot hold. Timestamps compare as moments, whatever their offsets.
Cell Comparable(const Variant& value, FieldType type, String* memory) {
  Cell cell;
  if (type == FieldType::TimestampOffset) type = FieldType::Date;
  // The domain of a small integer may serve a wider field.
  if (CellKindOf(type) == Cell::Int) type = FieldType::BigInteger;
  return Succeeded(VariantToCell(value, type, memory, &cell)) ? cell : Cell();
}

bool IsInRange(const Domain& domain, const Variant& value) {
  String memory, lowMemory, highMemory;
  const Cell cell = Comparable(value, domain.fieldType, &memory);
  const Cell low = Comparable(domain.low, domain.fieldType, &lowMemory);
  const Cell high = Comparable(domain.high, domain.fieldType, &highMemory);
  return !cell.IsNull() && CompareCells(cell, low) >= 0 && (high.IsNull() || CompareCells(cell, high) <= 0);
}

// The members before the codes, in the order of the stream.
template <class D, class Transfer>
HRESULT ForEachMember(D& domain, Transfer transfer) {
  HRESULT result = S_OK;
  const auto each = [&](auto&... members) { ((result = Failed(result) ? result : transfer(members)), ...); };
  each(domain.name, domain.description, domain.type, domain.fieldType, domain.split, domain.merge, domain.low,
       domain.high);
  return result;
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

HRESULT SaveDomain(IStream* stream, const DomainPtr& domain) {
  RETURN_IF_FAILED(WriteValue(stream, domain != nullptr));
  if (!domain) return S_OK;
  RETURN_IF_FAILED(ForEachMember(*domain, [&](const auto& member) { return WriteValue(stream, member); }));
  RETURN_IF_FAILED(WriteValue(stream, static_cast<int32_t>(domain->codes.size())));
  for (const CodedValue& coded : domain->codes) {
    RETURN_IF_FAILED(WriteValue(stream, coded.code));
    RETURN_IF_FAILED(WriteValue(stream, coded.name));
  }
  return S_OK;
}

HRESULT LoadDomain(IStream* stream, DomainPtr* domain) {
  if (!domain) return E_POINTER;
  domain->reset();
  bool isThere = false;
  RETURN_IF_FAILED(ReadValue(stream, &isThere));
  if (!isThere) return S_OK;
  auto loaded = std::make_shared<Domain>();
  RETURN_IF_FAILED(ForEachMember(*loaded, [&](auto& member) { return ReadValue(stream, &member); }));
  int32_t count = 0;
  RETURN_IF_FAILED(ReadCount(stream, kCodedValueBytes, &count));
  loaded->codes.resize(count);
  for (CodedValue& coded : loaded->codes) {
    RETURN_IF_FAILED(ReadValue(stream, &coded.code));
    RETURN_IF_FAILED(ReadValue(stream, &coded.name));
  }
  *domain = std::move(loaded);
  return S_OK;
}

}  // namespace kelvo
