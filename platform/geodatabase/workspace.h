#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "geodatabase/types.h"
#include "geodatabase/work.h"
#include "sql/date_zone.h"
#include "sql/fields.h"

// A geodatabase, and how one is opened or made.
namespace kelvo {

class IDataset;
class IJSONObject;
class IRelationshipClass;
class ITable;
class Store;
struct DatasetEntry;
struct ISpatialReference;
struct RelationshipInfo;
struct TableInfo;

// One GeoPackage file, and a folder named *.gdb with one such file in it.
inline constexpr Guid kGeoPackageFactory = "DEB394DD-6F72-4C2C-AB4D-4C4E04CBBF9F"_guid;
inline constexpr Guid kFolderGeodatabaseFactory = "71FE75F0-EA0C-4406-873E-B7D53748AE7E"_guid;

struct LayerClass {
  int32_t layerId = 0;
  String name;
  // Which may be told of; null for all.
  const Fields* published = nullptr;
  // Of its dates.
  DateZonePtr dates{};
};

// One geodatabase in one state. Units of work, versions and sessions are asked of the same object.
class IWorkspace : public ClassObject<IWorkspace, IUnitOfWork> {
 public:
  static constexpr Guid kIids[] = {
      "D4803EE1-79F4-11D0-97FC-0080C7F79481"_guid, "D9CAB491-3F69-11D1-B095-0000F8780820"_guid,
      "EED692F3-04E5-42D8-A232-4AAD0085E471"_guid, "8952BA51-E087-11D1-888E-0000F877762D"_guid,
      "5AEE067F-FFD2-11D1-AA8A-00C04FA37585"_guid, "7461E679-FD70-4655-B5F5-BCF5FF97064A"_guid,
      "2F489AA7-6566-4051-9554-8F831211C2D9"_guid, "BB7BD22E-A5CB-44D8-9130-7C729D6E6FD1"_guid,
      "1BEA7FF6-CA17-4296-A2BF-6B13E855D1B8"_guid, "F173FC17-D63A-11D1-AA81-00C04FA33A15"_guid};

  // Store::At makes them, each as a version too.
  IWorkspace(std::shared_ptr<Store> store, const RowState& state);
  ~IWorkspace() override;

  bool Answers(const Guid& iid) override;

  const String& GetPath() noexcept;
  const Guid& Factory() noexcept;

  // Those at top level; AnyDataset for all kinds.
  std::vector<ComPtr<IDataset>> GetDatasets(DatasetType type);
  // With or without qualifiers, case ignored. E_NOT_FOUND when there is none, E_DATASET_TYPE when it is another kind.
  ComPtr<ITable> OpenTable(std::string_view name);
  // By dataset id.
  ComPtr<ITable> OpenTable(int32_t id);
  ComPtr<IRelationshipClass> OpenRelationshipClass(std::string_view name);
  ComPtr<IDataset> OpenDataset(DatasetType type, std::string_view name);
  // Both null when there is none.
  ComPtr<IDataset> FindDataset(std::string_view name);
  ComPtr<IDataset> FindDataset(const Guid& catalogId);
  // The one workspace object of that state.
  ComPtr<IWorkspace> At(const RowState& state);

  // A feature dataset, or a dataset of a registered kind; `parent` 0 for none.
  ComPtr<IDataset> CreateDataset(DatasetType type, std::string_view name, int32_t parent, IJSONObject* definition);
  // Object id, global id and their indexes are added when missing. A name in use is E_INVALIDARG.
  ComPtr<ITable> CreateClass(const TableInfo& wanted, ISpatialReference* reference);
  // Adds fields, changes descriptions, registers an unregistered class; never drops a column.
  void ChangeClass(ITable* table, const TableInfo& wanted);
  ComPtr<IRelationshipClass> CreateRelationshipClass(std::string_view name, const RelationshipInfo& wanted);
  // One transaction. Names met twice or already gone count as deleted.
  // Domains stay; with `ownDomains` those go too that a deleted class used and nothing else uses.
  void DeleteDatasets(std::span<const String> names, bool ownDomains = false);

  // Null when there is none.
  DomainPtr FindDomain(std::string_view name);
  // False for foreign files.
  bool HasCatalogue() noexcept;
  // Reads a changed catalogue; rows are always the newest committed. E_DATABASE once the file is gone or replaced.
  void Refresh();
  // Another one for each structure of the file. Empty when this workspace knows an older one, and while edits of other
  // programs wait to be followed: until then the last edit of their tables says nothing of them.
  String GetStructureMark();
  // E_DATA_LOCKED while another program makes the table anew; as of the last Refresh.
  void CheckIsWhole(std::string_view table);

  // Inside a unit of work the moment that its rows carry. Outside of it every edit up to it is committed and every
  // later one gets a greater moment.
  Moment GetMoment();

  // "json" gives a text, "pbf" bytes.
  Variant QueryContingentValues(std::span<const LayerClass> classes, std::string_view format);
  // Makes the file complete in itself, for handing out; the workspace is closed after it.
  void Seal();

  void Start() override;
  void Stop(bool save) override;
  void StartOperation() override;
  void StopOperation() override;
  void AbortOperation() override;
  bool IsOpen() noexcept override;

  // What stands behind it.
  Store& GetStore() const { return *m_store; }
  const RowState& State() const { return m_state; }
  // The one object of that dataset in this state.
  ComPtr<IDataset> Open(const std::shared_ptr<const DatasetEntry>& entry);

 private:
  friend class IDataset;

  std::shared_ptr<Store> m_store;
  RowState m_state;
  // The open datasets hold the workspace, not the workspace them.
  std::vector<IDataset*> m_open;
};

// Each call makes a connection of its own, which belongs to the calling thread. A missing or damaged file fails.
// With the null GUID as factory the kind is told by what is there.
ComPtr<IWorkspace> OpenWorkspace(const Guid& factory, std::string_view path);
// Never overwrites.
ComPtr<IWorkspace> CreateWorkspace(const Guid& factory, std::string_view path);

// For files that nobody depends on before they are sealed: replicas, exports, deltas. Commits do not wait for the disk.
ComPtr<IWorkspace> CreateScratchWorkspace(const Guid& factory, std::string_view path);

// Of the open connections of the thread.
std::vector<String> OpenFiles();
// A small read on each of them.
void CountConnections(int32_t* down, int32_t* available);

}  // namespace kelvo
