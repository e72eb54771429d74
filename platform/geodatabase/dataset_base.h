#pragma once

#include <memory>
#include <utility>

#include "geodatabase/dataset.h"
#include "geodatabase/workspace.h"

// For those who write a kind of dataset, inside the store or outside of it: IDataset, done.
namespace kelvo {

struct Catalogue;
struct DatasetEntry;
class Workspace;

// What every dataset object knows of itself. While it lives, the workspace hands out `object` for that dataset.
class DatasetPlace {
 public:
  DatasetPlace(Workspace& workspace, std::shared_ptr<const DatasetEntry> entry, IDataset* object);
  // Throws when it is no geodatabase, or has no dataset of that id.
  DatasetPlace(IWorkspace* workspace, int32_t id, IDataset* object);
  DatasetPlace(const DatasetPlace&) = delete;
  DatasetPlace& operator=(const DatasetPlace&) = delete;
  ~DatasetPlace();

  Workspace& Owner() const { return *m_workspace; }
  IWorkspace* OwnerInterface() const;
  IDataset* Dataset() const { return m_object; }
  const String& Name() const { return m_name; }
  // As of the store's present catalogue; of a deleted dataset the last one known.
  const std::shared_ptr<const DatasetEntry>& Entry();
  bool IsDeleted();

  DatasetType Type();
  int32_t Id();
  const Guid& CatalogId();
  bool IsSame(IDataset* other);
  HRESULT GetParent(IFeatureDataset** parent) noexcept;
  HRESULT GetSpatialReference(ISpatialReference** reference) noexcept;
  // Of a feature class its own, of any other dataset that of the classes in it or under its control.
  HRESULT GetExtent(Envelope* extent) noexcept;
  HRESULT Describe(const DescribeOptions& options, IJSONObject* out) noexcept;

 private:
  ComPtr<Workspace> m_workspace;
  std::shared_ptr<const DatasetEntry> m_entry;
  std::shared_ptr<const Catalogue> m_catalogue;
  IDataset* m_object;
  String m_name;
  bool m_deleted = false;
};

// `Interface` derives from IDataset.
template <class Interface>
class DatasetBase : public Object<Interface> {
 public:
  DatasetBase(Workspace& workspace, std::shared_ptr<const DatasetEntry> entry)
      : m_place(workspace, std::move(entry), this) {}
  DatasetBase(IWorkspace* workspace, int32_t id) : m_place(workspace, id, this) {}

  const String& Name() noexcept override { return m_place.Name(); }
  DatasetType Type() noexcept override { return m_place.Type(); }
  int32_t Id() noexcept override { return m_place.Id(); }
  const Guid& CatalogId() noexcept override { return m_place.CatalogId(); }
  bool IsSame(IDataset* other) noexcept override { return m_place.IsSame(other); }
  HRESULT GetWorkspace(IWorkspace** workspace) noexcept override {
    return ComPtr(m_place.OwnerInterface()).CopyTo(workspace);
  }
  HRESULT GetParent(IFeatureDataset** parent) noexcept override { return m_place.GetParent(parent); }
  HRESULT GetSpatialReference(ISpatialReference** reference) noexcept override {
    return m_place.GetSpatialReference(reference);
  }
  HRESULT GetExtent(Envelope* extent) noexcept override { return m_place.GetExtent(extent); }
  HRESULT Describe(const DescribeOptions& options, IJSONObject* out) noexcept override {
    return m_place.Describe(options, out);
  }

 protected:
  // It follows the catalogue when it is asked.
  mutable DatasetPlace m_place;
};

}  // namespace kelvo
