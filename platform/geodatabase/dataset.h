#pragma once

#include <map>
#include <string_view>
#include <utility>
#include <vector>

#include "com/unknown.h"
#include "geodatabase/filter.h"
#include "geodatabase/types.h"

// What has a name in a geodatabase, and how a new kind of it is added.
namespace kelvo {

struct Cell;
struct Envelope;
struct ICursor;
struct IFeatureDataset;
class IJSONObject;
struct ISpatialReference;
struct ITable;
struct IWorkspace;

// What is not listed is left out of a description; no fields at all means every field.
struct DescribeOptions {
  std::map<String, int32_t> layerOfClass;
  std::map<int32_t, int32_t> layerOfDataset;
  std::vector<String> fields;
};

// Anything with a name in a workspace.
struct IDataset : IUnknown {
  static constexpr Guid kIids[] = {"2D04C042-7766-11D0-B77D-00805F7CED21"_guid,
                                   "34C20004-4D3C-11D0-92D8-00805F7C28B0"_guid};

  virtual const String& Name() noexcept = 0;
  virtual DatasetType Type() noexcept = 0;
  virtual int32_t Id() noexcept = 0;
  // The null GUID for an unregistered dataset.
  virtual const Guid& CatalogId() noexcept = 0;
  // The same dataset of the same store, in whatever state.
  virtual bool IsSame(IDataset* other) noexcept = 0;
  // The one it was opened in, never null.
  virtual ComPtr<IWorkspace> GetWorkspace() = 0;
  // Null at top level.
  virtual ComPtr<IFeatureDataset> GetParent() = 0;
  // Null or empty for what has no place on earth.
  virtual ComPtr<ISpatialReference> GetSpatialReference() = 0;
  virtual Envelope GetExtent() = 0;
  // The data element: fields, subtypes, domains, keys.
  virtual void Describe(const DescribeOptions& options, IJSONObject* out) = 0;
};

struct IFeatureDataset : Extends<IDataset> {
  static constexpr Guid kIids[] = {"3B439634-CFC3-11D1-AEAD-0000F80372B4"_guid,
                                   "23869B3A-1AD9-468B-9E52-6FDC3C261FDA"_guid,
                                   "C826E861-DBFA-4B86-95FE-8352E287E284"_guid};

  virtual std::vector<ComPtr<IDataset>> GetMembers() = 0;
};

// Without a table of its own, `originForeignKey` of the destination holds the origin's `originKey`. With one (many to
// many, or when a `destinationForeignKey` is named) both foreign keys are columns of that table.
struct RelationshipInfo {
  int32_t origin = 0, destination = 0;  // dataset ids
  String originKey, originForeignKey, destinationKey, destinationForeignKey;
  Cardinality cardinality = Cardinality::OneToMany;
  bool composite = false, attachment = false, byGlobalId = false;
  String forwardLabel, backwardLabel;
};

// Answers ITable exactly when it has a table of its own. Rows are those of the state of its workspace.
struct IRelationshipClass : Extends<IDataset> {
  static constexpr Guid kIids[] = {"79CE2129-71DB-422A-87D8-B6A3807B2062"_guid,
                                   "A01CCFF4-ADAD-42BE-9014-64DF5774FAA4"_guid};

  virtual const RelationshipInfo& Relationship() noexcept = 0;
  virtual ComPtr<ITable> GetOriginClass() = 0;
  virtual ComPtr<ITable> GetDestinationClass() = 0;
  // Rows of the other side, each once; `role` is the side of `ids`.
  virtual ComPtr<ICursor> Related(const IdSet& ids, Role role, QueryFilter filter = {}) = 0;
  // (source id, related id), ascending.
  virtual std::vector<std::pair<int64_t, int64_t>> Pairs(const IdSet& ids, Role role) = 0;
};

// `before` is null for an insert, `after` for a delete.
struct RowChange {
  ITable* table = nullptr;
  int64_t id = -1;
  const Cell* before = nullptr;
  const Cell* after = nullptr;
};

// How a folder above adds a kind of dataset.
struct DatasetKind {
  DatasetType type{};
  // The workspace keeps the one object that it makes.
  ComPtr<IDataset> (*open)(IWorkspace* workspace, int32_t id) = nullptr;
  // For each changed row of the classes it controls, inside the operation; a failure refuses the row.
  void (*observe)(IWorkspace* workspace, int32_t id, const RowChange& change) = nullptr;
  // Writes its catalogue rows into a replica whose classes exist.
  void (*copy)(IDataset* from, IWorkspace* to, const std::map<String, String>& classNames) = nullptr;
};

// Once, at start.
void RegisterDatasetKind(const DatasetKind& kind);
// Null for a type that nobody has registered.
const DatasetKind* FindDatasetKind(DatasetType type);

}  // namespace kelvo
