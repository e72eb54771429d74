#pragma once

#include <map>
#include <memory>
#include <string_view>
#include <vector>

#include "com/unknown.h"
#include "geodatabase/filter.h"
#include "geodatabase/types.h"
#include "sql/date_zone.h"

// What has a name in a geodatabase, and how a new kind of it is added.
namespace kelvo {

class IFeatureDataset;
class IJSONObject;
class ITable;
class IWorkspace;
class Store;
struct Catalogue;
struct Cell;
struct DatasetEntry;
struct Envelope;
struct ISpatialReference;

using DatasetEntryPtr = std::shared_ptr<const DatasetEntry>;

// What is not listed is left out of a description; no fields at all means every field.
struct DescribeOptions {
  std::map<String, int32_t> layerOfClass;
  std::map<int32_t, int32_t> layerOfDataset;
  std::vector<String> fields;
  // Of the dates that are told.
  DateZonePtr dates{};
};

// Anything with a name in a workspace, which hands out one object for it.
class IDataset : public ClassObject<IDataset> {
 public:
  static constexpr Guid kIids[] = {"2D04C042-7766-11D0-B77D-00805F7CED21"_guid,
                                   "34C20004-4D3C-11D0-92D8-00805F7C28B0"_guid};

  IDataset(IWorkspace& workspace, DatasetEntryPtr entry);
  ~IDataset() override;

  const String& Name() const noexcept { return m_name; }
  DatasetType Type() noexcept;
  int32_t Id() noexcept;
  // The null GUID for an unregistered dataset.
  const Guid& CatalogId() noexcept;
  // The same dataset of the same store, in whatever state.
  bool IsSame(IDataset* other) noexcept;
  // The one it was opened in, never null.
  ComPtr<IWorkspace> GetWorkspace();
  // Null at top level.
  ComPtr<IFeatureDataset> GetParent();
  // Null or empty for what has no place on earth.
  ComPtr<ISpatialReference> GetSpatialReference();
  // Of a feature class its own, of any other dataset that of the classes in it or under its control.
  Envelope GetExtent();
  // The data element: fields, subtypes, domains, keys.
  void Describe(const DescribeOptions& options, IJSONObject* out);

  // What stands behind it.
  IWorkspace& Owner() const { return *m_workspace; }
  Store& GetStore() const;
  // As of the store's present catalogue; of a deleted dataset the last one known. Copy it to keep it over a change.
  const DatasetEntryPtr& Entry();
  bool IsDeleted();

 private:
  ComPtr<IWorkspace> m_workspace;
  DatasetEntryPtr m_entry;
  std::shared_ptr<const Catalogue> m_catalogue;
  String m_name;
  bool m_deleted = false;
};

class IFeatureDataset final : public Object<IDataset, ClassFace<IFeatureDataset>> {
 public:
  static constexpr Guid kIids[] = {"3B439634-CFC3-11D1-AEAD-0000F80372B4"_guid,
                                   "23869B3A-1AD9-468B-9E52-6FDC3C261FDA"_guid,
                                   "C826E861-DBFA-4B86-95FE-8352E287E284"_guid};

  using Object::Object;

  std::vector<ComPtr<IDataset>> GetMembers();
};

// Without a table of its own, `originForeignKey` of the destination holds the origin's `originKey`. With one (many to
// many, or when a `destinationForeignKey` is named) both foreign keys are columns of that table.
struct RelationshipInfo {
  int32_t origin = 0, destination = 0;  // dataset ids
  String originKey, originForeignKey, destinationKey, destinationForeignKey;
  Cardinality cardinality = Cardinality::OneToMany;
  bool composite = false, attachment = false, byGlobalId = false;
  String forwardLabel, backwardLabel;

  friend bool operator==(const RelationshipInfo&, const RelationshipInfo&) = default;
};

// `before` is null for an insert, `after` for a delete.
struct RowChange {
  ITable* table = nullptr;
  int64_t id = -1;
  const Cell* before = nullptr;
  const Cell* after = nullptr;
  // Another program has stored it, so nobody can refuse it.
  bool isForeign = false;
};

// How a folder above adds a kind of dataset.
struct DatasetKind {
  DatasetType type{};
  ComPtr<IDataset> (*open)(IWorkspace& workspace, const DatasetEntryPtr& entry) = nullptr;
  // For each changed row of the classes it controls, inside the operation; a failure refuses the row.
  void (*observe)(IWorkspace* workspace, int32_t id, const RowChange& change) = nullptr;
  // For rows of such a class that a version or a copy has brought among others, which it did not know; some of them are
  // new there. Gives the global ids of those that it takes away.
  std::vector<Guid> (*receive)(IWorkspace* workspace, int32_t id, ITable* table, const IdSet& rows,
                               const IdSet& added) = nullptr;
  // Writes its catalogue rows into a replica whose classes exist.
  void (*copy)(IDataset* from, IWorkspace* to, const std::map<String, String>& classNames) = nullptr;
};

// Once, at start.
void RegisterDatasetKind(const DatasetKind& kind);
// Null for a type that nobody has registered.
const DatasetKind* FindDatasetKind(DatasetType type);

}  // namespace kelvo
