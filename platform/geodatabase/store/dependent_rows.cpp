#include "geodatabase/store/dependent_rows.h"

#include "geodatabase/each_row.h"
#include "geodatabase/store/search.h"

namespace kelvo {
namespace {

class DependentSearch {
 public:
  DependentSearch(Table& table, const Cell* row, std::vector<RowAddress>* found)
      : m_table(table), m_entry(table.Entry()), m_row(row), m_found(found) {}

  HRESULT Follow(const DatasetEntry& relationship) {
    const RelationshipInfo& keys = *relationship.relationship;
    const bool owns = keys.origin == m_entry->id && (keys.composite || keys.attachment);
    if (!relationship.table) return owns ? Add(keys.destination, keys.originForeignKey, OwnKey(keys.originKey)) : S_OK;
    if (owns) RETURN_IF_FAILED(AddPaired(relationship));
    if (keys.origin == m_entry->id)
      RETURN_IF_FAILED(Add(relationship.id, keys.originForeignKey, OwnKey(keys.originKey)));
    if (keys.destination != m_entry->id) return S_OK;
    return Add(relationship.id, keys.destinationForeignKey, OwnKey(keys.destinationKey));
  }

 private:
  Cell OwnKey(std::string_view name) const {
    const int field = m_entry->table->fields.Find(name);
    return field < 0 ? Cell() : m_row[field];
  }

  // A class without versions is the same in all of them: what one branch deletes must stay there for the others.
  bool SharesState(Table& other) const {
    return m_table.Owner().State().branch == 0 || !IsVersioned(m_entry->table->registration) ||
           IsVersioned(other.Info()->registration);
  }

  HRESULT Add(int32_t dataset, std::string_view field, const Cell& key) {
    if (key.IsNull()) return S_OK;
    ComPtr<Table> other;
    RETURN_IF_FAILED(m_table.Owner().OpenTable(dataset, &other));
    if (!SharesState(*other)) return S_OK;
    SearchedClass searched;
    RETURN_IF_FAILED(searched.Init(*other));
    std::vector<int64_t> ids;
    RETURN_IF_FAILED(FindIds(searched, WithKey(field, key), &ids));
    for (int64_t id : ids) m_found->push_back({other, id});
    return S_OK;
  }

  HRESULT AddPaired(const DatasetEntry& relationship) {
    const RelationshipInfo& keys = *relationship.relationship;
    ComPtr<Table> pairs;
    RETURN_IF_FAILED(m_table.Owner().OpenTable(relationship.id, &pairs));
    QueryFilter filter = WithKey(keys.originForeignKey, OwnKey(keys.originKey));
    filter.subFields = QuoteName(keys.destinationForeignKey);
    ComPtr<ICursor> cursor;
    RETURN_IF_FAILED(pairs->Search(MakeFilter(std::move(filter)), false, cursor.Out()));
    return ForEachRow(cursor, [&](const Cell* pair) { return Add(keys.destination, keys.destinationKey, pair[0]); });
  }

  Table& m_table;
  DatasetEntryPtr m_entry;
  const Cell* m_row;
  std::vector<RowAddress>* m_found;
};

}  // namespace

HRESULT AddDependentRows(Table& table, const Cell* row, std::vector<RowAddress>* dependents) {
  const CataloguePtr catalogue = table.GetStore().GetCatalogue();
  const TableInfoPtr info = table.Info();
  DependentSearch search(table, row, dependents);
  for (int32_t id : info->relationships) {
    const DatasetEntryPtr relationship = catalogue->Find(id);
    if (relationship && relationship->relationship) RETURN_IF_FAILED(search.Follow(*relationship));
  }
  return S_OK;
}

}  // namespace kelvo
