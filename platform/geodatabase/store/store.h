#pragma once

#include <map>
#include <memory>
#include <string_view>
#include <vector>

#include "base/sqlite.h"
#include "geodatabase/history/history_store.h"
#include "geodatabase/schema/catalogue.h"

namespace kelvo {

class ClassEdits;
class RunningSearch;
class Workspace;

struct StoreOptions {
  Guid factory;
  String path;  // as callers name the geodatabase
  String file;
  bool create = false;
  // Whether a commit waits for the disk.
  bool durable = true;
};

// One connection of one thread to one file, shared by the workspaces of all its states. Its SQL knows the functions of
// sql/ and those of store/sql_functions.h. Methods may throw.
class Store : public std::enable_shared_from_this<Store> {
 public:
  static HRESULT Open(const StoreOptions& options, std::shared_ptr<Store>* store);

  explicit Store(StoreOptions options);
  ~Store();

  const StoreOptions& Options() const { return m_options; }
  sqlite::Connection& Connection() { return m_connection; }
  HistoryStore& History() { return m_history; }
  ClassEdits& Edits() { return *m_edits; }
  bool IsReadOnly() const { return m_readOnly; }

  // Never null. Copy it to keep it over a change.
  const CataloguePtr& GetCatalogue() const { return m_catalogue; }
  // Reads the catalogue again when the file's has changed.
  HRESULT Refresh();

  // The one workspace object of that state.
  ComPtr<Workspace> At(RowState state);

  // As IUnitOfWork, without asking whether the caller may write.
  HRESULT StartUnit();
  HRESULT StopUnit(bool save);
  HRESULT StartOperation();
  HRESULT StopOperation(bool keep);
  bool InUnit() const { return m_inUnit; }

  // A connection that reads an older state cannot take the write lock. The next row of such a search is E_ABORT.
  void EndSearches() noexcept;
  bool HasRunningSearch() const { return !m_searches.empty(); }

  HRESULT Seal();

 private:
  friend class AtomicChange;
  friend class RunningSearch;
  friend class Workspace;

  HRESULT Connect();
  HRESULT OpenSavepoint(bool isOperation);
  // Ends the savepoint at that depth and all within it.
  HRESULT CloseSavepoint(size_t depth, bool keep);

  StoreOptions m_options;
  sqlite::Connection m_connection;
  CataloguePtr m_catalogue;
  HistoryStore m_history;
  std::unique_ptr<ClassEdits> m_edits;
  std::map<RowState, Workspace*> m_workspaces;
  std::vector<RunningSearch*> m_searches;
  std::vector<bool> m_savepoints;  // true for an edit operation
  bool m_readOnly = false;
  bool m_inUnit = false;
};

// A change that is whole or absent: a savepoint inside the open unit of work, else a unit of its own. Undone on every
// way out but Commit; the error information and the catalogue are then as they should be.
class AtomicChange {
 public:
  explicit AtomicChange(Store& store) : m_store(store) {}
  AtomicChange(const AtomicChange&) = delete;
  AtomicChange& operator=(const AtomicChange&) = delete;
  ~AtomicChange();

  // E_NO_PERMISSION for a file that may not be written.
  HRESULT Start();
  HRESULT Commit();

 private:
  enum class Kind { None, Unit, Savepoint };

  HRESULT End(bool keep);

  Store& m_store;
  Kind m_kind = Kind::None;
  size_t m_depth = 0;
};

}  // namespace kelvo
