#pragma once

#include <memory>
#include <vector>

#include "geodatabase/store/store.h"
#include "geodatabase/work.h"
#include "geodatabase/workspace.h"

namespace kelvo {

class DatasetPlace;
class Table;

// A store in one state. Made by MakeWorkspaceObject alone, so that every workspace is a Version too.
class Workspace : public Object<IWorkspace, IUnitOfWork> {
 public:
  // Null for null and for a workspace of another kind.
  static Workspace* From(IUnknown* workspace);

  Workspace(std::shared_ptr<Store> store, const RowState& state);
  ~Workspace() override;

  Store& GetStore() const { return *m_store; }
  const RowState& State() const { return m_state; }
  // The one object of that dataset in this state.
  ComPtr<IDataset> Open(const DatasetEntryPtr& entry);
  // By dataset id; E_NOT_FOUND, or E_DATASET_TYPE for a dataset without rows.
  ComPtr<Table> OpenTable(int32_t id);

  bool Answers(const Guid& iid) override;

  const String& GetPath() noexcept override { return m_store->Options().path; }
  const Guid& Factory() noexcept override;
  std::vector<ComPtr<IDataset>> GetDatasets(DatasetType type) override;
  ComPtr<ITable> OpenTable(std::string_view name) override;
  ComPtr<IRelationshipClass> OpenRelationshipClass(std::string_view name) override;
  ComPtr<IDataset> OpenDataset(DatasetType type, std::string_view name) override;
  ComPtr<IDataset> FindDataset(std::string_view name) override;
  ComPtr<IDataset> FindDataset(const Guid& catalogId) override;
  ComPtr<IWorkspace> At(const RowState& state) override;
  ComPtr<IDataset> CreateDataset(DatasetType type, std::string_view name, int32_t parent,
                                 IJSONObject* definition) override;
  ComPtr<ITable> CreateClass(const TableInfo& wanted, ISpatialReference* reference) override;
  void ChangeClass(ITable* table, const TableInfo& wanted) override;
  ComPtr<IRelationshipClass> CreateRelationshipClass(std::string_view name, const RelationshipInfo& wanted) override;
  void DeleteDatasets(std::span<const String> names, bool ownDomains) override;
  DomainPtr FindDomain(std::string_view name) override;
  bool HasCatalogue() noexcept override;
  void Refresh() override;
  Moment GetMoment() override;
  Variant QueryContingentValues(std::span<const LayerClass> classes, std::string_view format) override;
  void Seal() override;

  void Start() override;
  void Stop(bool save) override;
  void StartOperation() override;
  void StopOperation() override;
  void AbortOperation() override;
  bool IsOpen() noexcept override;

 private:
  friend class DatasetPlace;

  std::shared_ptr<Store> m_store;
  RowState m_state;
  // The open datasets hold the workspace, not the workspace them.
  std::vector<DatasetPlace*> m_open;
};

}  // namespace kelvo
