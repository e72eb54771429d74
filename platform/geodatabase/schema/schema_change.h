#pragma once

#include <initializer_list>

#include "geodatabase/schema/table_layout.h"
#include "geodatabase/store/store.h"

namespace kelvo::schema {

// Whether a dataset may be called so.
bool IsValidName(std::string_view name);

// One change of the schema, with the steps that its kinds share. Undone on every way out but Commit.
class SchemaChange {
 public:
  explicit SchemaChange(IWorkspace& workspace) : m_workspace(workspace), m_change(workspace.GetStore()) {}

  // Ends running searches, which would keep tables from being altered.
  void Start();
  // Gives a foreign GeoPackage our tables, which leaves its own tables their ids.
  void EnsureCatalogue();
  // Makes the store's catalogue show the steps so far.
  void Publish();
  // Steps that have changed these classes and relationships alone, and added domains.
  void PublishOnly(std::initializer_list<int32_t> changed);
  void Commit();
  void CommitOnly(std::initializer_list<int32_t> changed);

  Store& GetStore() const { return m_workspace.GetStore(); }
  SqliteConnection& Connection() const { return GetStore().Connection(); }
  // Null when there is none.
  template <class Key>
  DatasetEntryPtr Find(const Key& key) const {
    return GetStore().GetCatalogue()->Find(key);
  }

  // Classes may bear the names that other programs have given them.
  void TakeForeignNames() { m_takesForeignNames = true; }
  // E_INVALIDARG for a name that is in use or may not be given.
  void CheckNewName(std::string_view name) const;
  // `parent` is 0 or a feature dataset, whose reference its members take when they name none, and else must share.
  ComPtr<ISpatialReference> ReferenceOfMember(int32_t parent, ISpatialReference* wanted) const;
  void ForgetDroppedClass(std::string_view name) const;
  // The row in kelvo_dataset from name, table name, type, parent, reference and definition. It gets a new id unless it
  // has one already.
  int32_t AddDataset(const DatasetEntry& entry, std::optional<int32_t> id = {});
  // A whole class. `type` is AnyDataset unless the table belongs to another kind of dataset.
  int32_t AddClass(const TableInfo& wanted, ISpatialReference* reference, DatasetType type = DatasetType::AnyDataset,
                   const TableOptions& options = {});
  // Its rows in the catalogue. With `redefine` its domains replace those of the same names, else they must be equal.
  void DescribeClass(std::string_view table, const TableInfo& plan, bool redefine);

  template <class Interface>
  ComPtr<Interface> Open(int32_t id) {
    return query<Interface>(m_workspace.Open(Find(id)));
  }

 private:
  void NoteChange();

  IWorkspace& m_workspace;
  AtomicChange m_change;
  bool m_takesForeignNames = false;
};

}  // namespace kelvo::schema
