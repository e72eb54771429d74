#pragma once

#include <memory>
#include <utility>

#include "geodatabase/dataset.h"
#include "geodatabase/workspace.h"
#include "geometry/reference.h"
#include "geometry/shape.h"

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
  ComPtr<IFeatureDataset> GetParent();
  ComPtr<ISpatialReference> GetSpatialReference();
  // Of a feature class its own, of any other dataset that of the classes in it or under its control.
  Envelope GetExtent();
  void Describe(const DescribeOptions& options, IJSONObject* out);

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
  ComPtr<IWorkspace> GetWorkspace() override { return m_place.OwnerInterface(); }
  ComPtr<IFeatureDataset> GetParent() override { return m_place.GetParent(); }
  ComPtr<ISpatialReference> GetSpatialReference() override { return m_place.GetSpatialReference(); }
  Envelope GetExtent() override { return m_place.GetExtent(); }
  void Describe(const DescribeOptions& options, IJSONObject* out) override { m_place.Describe(options, out); }

 protected:
  // It follows the catalogue when it is asked.
  mutable DatasetPlace m_place;
};

}  // namespace kelvo
