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
  HRESULT Open(const DatasetEntryPtr& entry, ComPtr<IDataset>* dataset);
  // By dataset id; E_NOT_FOUND, or E_DATASET_TYPE for a dataset without rows.
  HRESULT OpenTable(int32_t id, ComPtr<Table>* table);

  bool Answers(const Guid& iid) override;

  HRESULT GetPath(String* path) noexcept override;
  const Guid& Factory() noexcept override;
  HRESULT GetDatasets(DatasetType type, std::vector<ComPtr<IDataset>>* datasets) noexcept override;
  HRESULT OpenTable(std::string_view name, ITable** table) noexcept override;
  HRESULT OpenFeatureClass(std::string_view name, IFeatureClass** features) noexcept override;
  HRESULT OpenRelationshipClass(std::string_view name, IRelationshipClass** relationship) noexcept override;
  HRESULT OpenDataset(DatasetType type, std::string_view name, IDataset** dataset) noexcept override;
  HRESULT FindDataset(const Guid& catalogId, IDataset** dataset) noexcept override;
  HRESULT At(const RowState& state, IWorkspace** workspace) noexcept override;
  HRESULT CreateDataset(DatasetType type, std::string_view name, int32_t parent, IJSONObject* definition,
                        IDataset** dataset) noexcept override;
  HRESULT CreateClass(const TableInfo& wanted, ISpatialReference* reference, ITable** table) noexcept override;
  HRESULT ChangeClass(ITable* table, const TableInfo& wanted) noexcept override;
  HRESULT CreateRelationshipClass(std::string_view name, const RelationshipInfo& wanted,
                                  IRelationshipClass** made) noexcept override;
  HRESULT DeleteDatasets(std::span<const String> names, bool ownDomains) noexcept override;
  HRESULT FindDomain(std::string_view name, DomainPtr* domain) noexcept override;
  bool HasCatalogue() noexcept override;
  HRESULT Refresh() noexcept override;
  HRESULT GetMoment(Moment* moment) noexcept override;
  HRESULT Now(Date* utc, Date* local) noexcept override;
  HRESULT QueryContingentValues(std::span<const LayerClass> classes, std::string_view format,
                                Variant* answer) noexcept override;
  HRESULT Seal() noexcept override;

  HRESULT Start() noexcept override;
  HRESULT Stop(bool save) noexcept override;
  HRESULT StartOperation() noexcept override;
  HRESULT StopOperation() noexcept override;
  HRESULT AbortOperation() noexcept override;
  bool IsOpen() noexcept override;

 private:
  friend class DatasetPlace;

  template <class Interface>
  HRESULT OpenAs(std::string_view name, Interface** dataset) noexcept;

  std::shared_ptr<Store> m_store;
  RowState m_state;
  // The open datasets hold the workspace, not the workspace them.
  std::vector<DatasetPlace*> m_open;
};

}  // namespace kelvo
