#pragma once

#include "geodatabase/dataset.h"
#include "geodatabase/store/workspace_object.h"

namespace kelvo {

// What every dataset object knows of itself. While it lives, the workspace hands out `object` for that dataset.
class DatasetPlace {
 public:
  DatasetPlace(Workspace& workspace, DatasetEntryPtr entry, IDataset* object);
  DatasetPlace(const DatasetPlace&) = delete;
  DatasetPlace& operator=(const DatasetPlace&) = delete;
  ~DatasetPlace();

  Workspace& Owner() const { return *m_workspace; }
  IDataset* Dataset() const { return m_object; }
  const String& Name() const { return m_name; }
  // As of the store's present catalogue; of a deleted dataset the last one known.
  const DatasetEntryPtr& Entry();
  bool IsDeleted();

  bool IsSame(IDataset* other);
  HRESULT GetParent(IFeatureDataset** parent) noexcept;
  HRESULT GetSpatialReference(ISpatialReference** reference) noexcept;
  // Of a feature class its own, of any other dataset that of the classes in it or under its control.
  HRESULT GetExtent(Envelope* extent) noexcept;
  HRESULT Describe(const DescribeOptions& options, IJSONObject* out) noexcept;

 private:
  ComPtr<Workspace> m_workspace;
  DatasetEntryPtr m_entry;
  CataloguePtr m_catalogue;
  IDataset* m_object;
  String m_name;
  bool m_deleted = false;
};

// Base of every dataset class: IDataset, done. `Interface` derives from IDataset.
template <class Interface>
class DatasetObject : public Object<Interface> {
 public:
  DatasetObject(Workspace& workspace, DatasetEntryPtr entry) : m_place(workspace, std::move(entry), this) {}

  Workspace& Owner() const { return m_place.Owner(); }
  Store& GetStore() const { return Owner().GetStore(); }
  // Copy it to keep it over a change of the catalogue.
  const DatasetEntryPtr& Entry() { return m_place.Entry(); }

  const String& Name() noexcept override { return m_place.Name(); }
  DatasetType Type() noexcept override { return Entry()->type; }
  int32_t Id() noexcept override { return Entry()->id; }
  const Guid& CatalogId() noexcept override { return Entry()->guid; }
  bool IsSame(IDataset* other) noexcept override { return m_place.IsSame(other); }
  HRESULT GetWorkspace(IWorkspace** workspace) noexcept override { return ComPtr(&Owner()).CopyTo(workspace); }
  HRESULT GetParent(IFeatureDataset** parent) noexcept override { return m_place.GetParent(parent); }
  HRESULT GetSpatialReference(ISpatialReference** reference) noexcept override {
    return m_place.GetSpatialReference(reference);
  }
  HRESULT GetExtent(Envelope* extent) noexcept override { return m_place.GetExtent(extent); }
  HRESULT Describe(const DescribeOptions& options, IJSONObject* out) noexcept override {
    return m_place.Describe(options, out);
  }

 protected:
  DatasetPlace m_place;
};

}  // namespace kelvo
