/*
 * Collects the rows that depend on one row through the relationships of its class. For each
 * relationship, Follow decides from the side the class is on whether to look for owned destination
 * rows, for rows of the relationship's own table, or both. The searches compare key values and
 * append addresses to the caller's list; nothing is deleted here, and the dependents of the rows
 * found are not followed.
 */
#include "geodatabase/store/dependent_rows.h"

#include "geodatabase/each_row.h"
#include "geodatabase/store/search.h"

namespace kelvo {
namespace {

class DependentSearch {
 public:
  DependentSearch(ITable& table, const Cell* row, std::vector<RowAddress>* found, const KeyTest& isTakenOver)
      : m_table(table), m_entry(table.Entry()), m_row(row), m_found(found), m_isTakenOver(isTakenOver) {}

  void Follow(const DatasetEntry& relationship) {
    const RelationshipInfo& keys = *relationship.relationship;
    // Only the origin owns, and only in a composite or attachment relationship; in a plain one the
    // destination rows are left out.
    const bool owns = keys.origin == m_entry->id && (keys.composite || keys.attachment);
    if (!relationship.table) {
      if (owns) Add(keys.destination, keys.originForeignKey, OwnKey(keys.originKey));
      return;
    }
    // The destination rows enter the list ahead of the pairs that lead to them.
    if (owns) AddPaired(relationship);
    if (keys.origin == m_entry->id) Add(relationship.id, keys.originForeignKey, OwnKey(keys.originKey));
    // Not an alternative to the test above: a class related to itself is on both sides.
    if (keys.destination == m_entry->id) {
      Add(relationship.id, keys.destinationForeignKey, OwnKey(keys.destinationKey));
    }
  }

 private:
  // Gives null, which ends the search in Add, if the field is missing, holds null or its value is
  // taken over according to the caller's test. That test may be empty.
  Cell OwnKey(std::string_view name) const {
    const int field = m_entry->table->fields.Find(name);
    if (field < 0 || m_row[field].IsNull()) return {};
    return m_isTakenOver && m_isTakenOver(field, m_row[field]) ? Cell() : m_row[field];
  }

  // A class without versions is the same in all of them: what one branch deletes must stay there for the others.
  bool SharesState(ITable& other) const {
    // From a branch, a versioned row thus reaches only rows of versioned classes. On DEFAULT, or
    // if the row's own class has no versions, there is no such limit.
    return m_table.Owner().State().branch == 0 || !IsVersioned(m_entry->table->registration) ||
           IsVersioned(other.Info()->registration);
  }

  void Add(int32_t dataset, std::string_view field, const Cell& key) {
    // Checked before the table is opened, so a missing key costs nothing.
    if (key.IsNull()) return;
    const ComPtr<ITable> other = m_table.Owner().OpenTable(dataset);
    if (!SharesState(*other)) return;
    for (const int64_t id : FindIds(SearchedClass(*other), WithKey(field, key))) m_found->push_back({other, id});
  }

  void AddPaired(const DatasetEntry& relationship) {
    const RelationshipInfo& keys = *relationship.relationship;
    const Cell key = OwnKey(keys.originKey);
    if (key.IsNull()) return;
    QueryFilter filter = WithKey(keys.originForeignKey, key);
    // The pair has this one column, which makes it pair[0] below. If key 7 is paired with 20 and
    // 21, the destination is searched for 20 and then for 21; a null there is passed over by Add.
    filter.subFields = QuoteName(keys.destinationForeignKey);
    const ComPtr<ICursor> pairs = m_table.Owner().OpenTable(relationship.id)->Search(filter, false);
    ForEachRow(*pairs, [&](const Cell* pair) { Add(keys.destination, keys.destinationKey, pair[0]); });
  }

  ITable& m_table;
  DatasetEntryPtr m_entry;
  // Indexed by the field numbers of the class, so it needs a cell for each field in the order of
  // the table.
  const Cell* m_row;
  std::vector<RowAddress>* m_found;
  const KeyTest& m_isTakenOver;
};

}  // namespace

// Appends to the list without clearing it. The row's cells must stay valid throughout, as they are
// read anew for each relationship.
void AddDependentRows(ITable& table, const Cell* row, std::vector<RowAddress>* dependents, const KeyTest& isTakenOver) {
  const CataloguePtr catalogue = table.GetStore().GetCatalogue();
  const TableInfoPtr info = table.Info();
  DependentSearch search(table, row, dependents, isTakenOver);
  for (int32_t id : info->relationships) {
    const DatasetEntryPtr relationship = catalogue->Find(id);
    // An id that the catalogue does not know, or that is no relationship, is skipped.
    if (relationship && relationship->relationship) search.Follow(*relationship);
  }
}

}  // namespace kelvo
