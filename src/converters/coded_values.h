#pragma once

// Codes as the words that a reader expects: the description of a coded value, the name of a subtype.

#include <map>
#include <unordered_map>
#include <vector>

#include "geodatabase/table_info.h"
#include "module/platform.h"

namespace orvane {

// In a table with subtypes only the domains that the subtypes give count, not a field's own.
class CodedValueDomainFieldHelper {
 public:
  // `fields` are those of a cursor over the table, and positions count among them.
  CodedValueDomainFieldHelper(const TableInfo& table, const Fields& fields);

  bool Translates(int position) const { return m_columns[position].IsCoded(); }
  // The cell as it is where the field is not translated. Else a text, good until the next call for that position: the
  // code itself where it has no name, and empty for null.
  Cell TranslateValue(const Cell* row, int position);

 private:
  // By the text of the code.
  using Names = std::unordered_map<String, String>;

  struct Column {
    bool IsCoded() const { return !names.empty() || !bySubtype.empty(); }

    FieldType type{};
    Names names;
    std::map<int64_t, Names> bySubtype;
    String code;
  };

  static Names NamesOf(const DomainPtr& domain, FieldType type);
  const Names& NamesFor(const Column& column, const Cell* row) const;

  std::vector<Column> m_columns;
  int m_subtypePosition = -1;
};

}  // namespace orvane
