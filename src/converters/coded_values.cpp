#include "converters/coded_values.h"

#include "sql/cell_text.h"
#include "sql/conversions.h"

namespace orvane {

CodedValueDomainFieldHelper::CodedValueDomainFieldHelper(const TableInfo& table, const Fields& fields) {
  const bool hasSubtypes = table.subtypeField >= 0 && !table.subtypes.empty();
  for (int position = 0; position < fields.Count(); ++position) {
    Column& column = m_columns.emplace_back();
    column.type = fields[position].type;
    const int field = table.fields.Find(fields[position].name);
    if (!hasSubtypes) {
      column.names = NamesOf(table.fields[field].domain, column.type);
    } else if (field == table.subtypeField) {
      m_subtypePosition = position;
      for (const Subtype& subtype : table.subtypes) column.names.emplace(std::to_string(subtype.code), subtype.name);
    } else {
      for (const Subtype& subtype : table.subtypes) {
        const auto given = subtype.domains.find(field);
        if (given == subtype.domains.end()) continue;
        if (Names names = NamesOf(given->second, column.type); !names.empty()) {
          column.bySubtype.emplace(subtype.code, std::move(names));
        }
      }
    }
  }
}

auto CodedValueDomainFieldHelper::NamesOf(const DomainPtr& domain, FieldType type) -> Names {
  Names names;
  if (!domain || domain->type != DomainType::CodedValues) return names;
  for (const CodedValue& coded : domain->codes) {
    String memory, code;
    const std::optional<Cell> cell = VariantToCell(coded.code, type, &memory);
    // A code that the field cannot hold is in no row.
    if (!cell || cell->IsNull()) continue;
    AppendCellText(*cell, &code);
    names.emplace(std::move(code), coded.name);
  }
  return names;
}

auto CodedValueDomainFieldHelper::NamesFor(const Column& column, const Cell* row) const -> const Names& {
  if (m_subtypePosition < 0 || row[m_subtypePosition].kind != Cell::Int) return column.names;
  const auto found = column.bySubtype.find(row[m_subtypePosition].i);
  return found == column.bySubtype.end() ? column.names : found->second;
}

Cell CodedValueDomainFieldHelper::TranslateValue(const Cell* row, int position) {
  Column& column = m_columns[position];
  if (!column.IsCoded()) return row[position];
  if (row[position].IsNull()) return Cell::OfText("");
  column.code.clear();
  AppendCellText(row[position], &column.code);
  const Names& names = NamesFor(column, row);
  const auto found = names.find(column.code);
  return Cell::OfText(found == names.end() ? column.code : found->second);
}

}  // namespace orvane
