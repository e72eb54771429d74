#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string_view>
#include <thread>
#include <vector>

#include "base/served_file.h"
#include "base/sqlite.h"
#include "geodatabase/history/history_store.h"
#include "geodatabase/schema/catalogue.h"
#include "geodatabase/store/statement_cache.h"
#include "geodatabase/store/write_turn.h"
#include "geodatabase/workspace.h"

// The connection to a geodatabase file, with its units of work.
namespace kelvo {

class ClassEdits;
class ITable;
class IWorkspace;
class RunningSearch;
struct ITableEvents;
struct WorkWatch;

struct StoreOptions {
  Guid factory;
  String path;  // as callers name the geodatabase
  String file;
  String link;  // what led to the file, if that is another name
  bool create = false;
  // Whether a commit waits for the disk.
  bool durable = true;
  // A client sent the file: see OpenUntrustedWorkspace.
  bool untrusted = false;
  // See OpenWorkspaceAlone.
  bool alone = false;
};

// One connection of one thread to one file, shared by the workspaces of all its states. Its SQL knows the functions of
// sql/ and those of store/sql_functions.h.
class Store : public std::enable_shared_from_this<Store> {
 public:
  static std::shared_ptr<Store> Open(const StoreOptions& options);

  explicit Store(StoreOptions options);
  ~Store();

  const StoreOptions& Options() const { return m_options; }
  SqliteConnection& Connection() {
    assert(IsOnOwnThread());
    return m_connection;
  }
  HistoryStore& History() { return m_history; }
  ClassEdits& Edits() { return *m_edits; }
  bool IsReadOnly() const { return m_readOnly; }

  // As those of the connection, for one statement that is kept for the next time.
  template <class... Values>
  CachedStatement Prepare(std::string_view sql, const Values&... values) {
    assert(IsOnOwnThread());
    CachedStatement statement = m_statements.Lend(m_connection, sql);
    statement->Bind(values...);
    return statement;
  }
  template <class... Values>
  void Execute(std::string_view sql, const Values&... values) {
    assert(IsOnOwnThread());
    m_statements.Lend(m_connection, sql)->Run(values...);
  }
  // Nothing without a row, or for NULL.
  template <class... Values>
  std::optional<int64_t> QueryInteger(std::string_view sql, const Values&... values) {
    CachedStatement statement = Prepare(sql, values...);
    return statement->Next() && !statement->IsNull(0) ? std::optional(statement->Integer(0)) : std::nullopt;
  }

  // Never null. Copy it to keep it over a change.
  const CataloguePtr& GetCatalogue() const { return m_catalogue; }
  // Reads the catalogue again when the file's has changed.
  void Refresh();
  // After a change of our own to these datasets alone, in its unit of work: see RereadCatalogue.
  void RefreshOnly(std::span<const int32_t> changed);
  // For the end of the unit of work.
  void NoteSchemaChange() { m_schemaChanged = true; }
  // Whether other programs have written what no unit of work has followed yet; as of the last Refresh.
  bool HasNews() const { return m_hasNews; }
  // Has what follows from other programs' edits done at once, unless somebody else writes. Tables that they have made
  // anew are left to FollowOthers.
  void CatchUp() noexcept;
  // See following.h.
  void FollowOthers(WorkWatch* watch) noexcept;
  // Whether the open unit of work may make such a table the former one again, which takes long.
  bool TakesTablesIn() const { return m_takesTablesIn || m_options.alone; }
  // For those who read: until all is followed the catalogue claims only what the tables still have.
  void ClaimOnlyWhatIs() noexcept;
  // Whether another program is making the table anew, or has taken it away to do so: nobody can say which rows it has.
  // Also inside a unit of work, which leaves such a table alone.
  bool IsInMaking(int32_t dataset) const { return m_inMaking.contains(dataset); }
  // E_DATA_LOCKED for such a table.
  void CheckIsWhole(int32_t dataset, std::string_view name) const;
  bool HasTablesInMaking() const { return !m_inMaking.empty(); }
  void NoteInMaking(int32_t dataset) { m_inMaking.insert(dataset); }

  // The one workspace object of that state.
  ComPtr<IWorkspace> At(RowState state);

  // As IUnitOfWork, without asking whether the caller may write.
  void StartUnit();
  void StopUnit(bool save);
  void StartOperation();
  void StopOperation(bool keep);
  bool InUnit() const { return m_inUnit; }

  // A connection that reads an older state cannot take the write lock. The next row of such a search is E_ABORT.
  void EndSearches() noexcept;

  struct Listener {
    ITable* table;
    ComPtr<ITableEvents> sink;
  };
  std::vector<Listener>& Listeners() { return m_listeners; }

  // Whether it is still open and answers a small read.
  bool IsAvailable();
  // Fails when the file was removed or replaced: nobody else would ever see what this connection reads and writes.
  void CheckInPlace();
  void Seal();

 private:
  friend class AtomicChange;
  friend class RunningSearch;
  friend class IWorkspace;

  bool IsOnOwnThread() const { return m_thread == std::this_thread::get_id(); }
  void Connect();
  void PrepareForWriting();
  // Also false after a schema change was undone.
  bool IsCatalogueCurrent();
  std::vector<const DatasetEntry*> FindRemadeTables() const;
  // Waits for writers of this process, but for no others.
  void FollowNews(std::chrono::milliseconds inLine, WorkWatch* watch = nullptr) noexcept;
  void KeepNumbers();
  void FindTablesInMaking();
  void HideLostClaims();
  void ShowLostClaims();  // for units of work, which bring it back
  void SeeToRoom();
  void TakeWriteLock();
  void CheckUnitAlive();
  void SaveUnit();
  void UndoUnit() noexcept;
  void UndoSavepoint(size_t depth) noexcept;
  void OpenSavepoint(bool isOperation);
  // Ends the savepoint at that depth and all within it.
  void CloseSavepoint(size_t depth, bool keep);

  const std::thread::id m_thread = std::this_thread::get_id();
  StoreOptions m_options;
  int64_t m_stepsLeft = 0;  // of an untrusted file
  SqliteConnection m_connection;
  std::optional<ServedFile> m_served;  // of a file that it may write
  StatementCache m_statements;
  CataloguePtr m_catalogue;
  std::optional<int64_t> m_dataVersion;  // changes when another connection writes
  CataloguePtr m_whole, m_shown;         // the last one that was looked through, and what it may claim
  HistoryStore m_history;
  std::unique_ptr<ClassEdits> m_edits;
  std::map<RowState, IWorkspace*> m_workspaces;
  std::vector<RunningSearch*> m_searches;
  std::vector<bool> m_savepoints;  // true for an edit operation
  std::vector<Listener> m_listeners;
  uint64_t m_units = 0;  // how many were started
  bool m_readOnly = false;
  bool m_inUnit = false;
  bool m_schemaChanged = false;  // by the open unit of work
  bool m_hasNews = false;
  bool m_hasOtherTables = false;  // since a unit of work has last looked at them
  std::set<int32_t> m_inMaking;
  bool m_takesTablesIn = false;
  std::map<String, int32_t, NoCaseLess> m_numbers;  // of the tables of a file without our catalogue
  std::pair<int64_t, int64_t> m_vainNews;           // those that could not be followed, by moment and schema
  WriteTurn m_turn;                                 // held while in a unit
};

// A statement that stays open between calls, for as long as it is listed with its store.
class RunningSearch {
 public:
  virtual void Interrupt() noexcept = 0;

 protected:
  ~RunningSearch() = default;
  void Enlist(Store& store) { store.m_searches.push_back(this); }
  void Delist(Store& store) noexcept { std::erase(store.m_searches, this); }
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
  void Start();
  void Commit();

 private:
  enum class Kind { None, Unit, Savepoint };

  void End(bool keep);

  Store& m_store;
  Kind m_kind = Kind::None;
  uint64_t m_unit = 0;
  size_t m_depth = 0;
};

}  // namespace kelvo
