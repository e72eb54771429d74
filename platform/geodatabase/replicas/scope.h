#pragma once

#include <deque>

#include "com/work.h"
#include "geodatabase/replicas/registry.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

// Which rows of which classes belong to a replica.
namespace kelvo::replicas {

// A table of a replica, and what decides which of its rows belong to the replica.
struct Share {
  enum class Kind { Class, Attachments, Pairs };
  // Rows are related where the field `own` holds what `others` holds in the other share.
  struct Link {
    bool IsOneToMany(const Share& share) const { return own == share.Info().globalId; }

    const Share* other;
    int own, others;
  };

  const TableInfo& Info() const { return *entry->table; }
  const String& GlobalIdName() const { return Info().fields[Info().globalId].name; }
  // Takes all others out of `fields`; none named leaves them all.
  void KeepFields(const std::vector<String>& names, bool withShape = true);

  size_t dataset = 0;  // its place in the description
  Kind kind = Kind::Class;
  DatasetEntryPtr entry;
  String name;         // of its table in the replica and in deltas
  Fields fields;       // those that travel
  QueryFilter filter;  // what a row must meet by itself
  DateZonePtr dates;   // how its dates are stored
  // With `follows` a row also needs a related row in a link's share, a pair in all of them. The one link of
  // attachments leads to their class.
  bool follows = false;
  std::vector<Link> links;
};

// The rows that a description takes of one version, at any moment. Moment 0 is now. A condition that speaks of the
// present time means that moment.
class Scope {
 public:
  Scope(IWorkspace& version, const ReplicaDescription& description);

  // Each behind those that it follows.
  std::deque<Share>& Shares() { return m_shares; }
  IWorkspace& Version() const { return m_version; }
  // A class without history is the same at all moments.
  ComPtr<ITable> Open(const Share& share, Moment moment) const;

  // Finds the share's rows.
  QueryFilter Filter(const Share& share, Moment moment) const;
  // Those of the candidates that belong to the replica.
  IdSet Members(const Share& share, Moment moment, const IdSet& candidates) const;
  // The rows of `share` that are related to these of the link's share.
  IdSet Related(const Share& share, const Share::Link& link, Moment moment, const IdSet& others) const;
  IdSet Ids(const Share& share, Moment moment, QueryFilter filter) const;

  // Steps through the fields of the filter.
  using Visit = Work<void(const Cell* cells, int64_t id, const Projector* projector)>;
  void ForEach(const Share& share, Moment moment, QueryFilter filter, const Visit& visit) const;

 private:
  // The object id and the key of rows that have one.
  using Keys = std::vector<std::pair<int64_t, String>>;

  Keys ReadKeys(const Share& share, int field, Moment moment, QueryFilter filter) const;
  IdSet WithMemberIn(const Share& share, const Share::Link& link, Moment moment, const IdSet& ids) const;

  IWorkspace& m_version;
  std::deque<Share> m_shares;
};

// With a fresh catalogue; the empty name is the version of the workspace.
ComPtr<IWorkspace> OpenVersion(IWorkspace& workspace, std::string_view name);
// E_LOCK_CONFLICT: a session may still undo what a client would be given.
void CheckNoSessionEdits(IWorkspace& version);
// E_HISTORY_MISSING unless the changes of the share since that generation can be told.
void CheckGeneration(const Share& share, Moment generation, Moment now);

// The relationship class that makes it an attachment table, or null.
DatasetEntryPtr AttachmentLinkOf(const Catalogue& catalogue, const DatasetEntry& table);
// E_NOT_FOUND.
DatasetEntryPtr FindEntry(const Catalogue& catalogue, std::string_view name);

}  // namespace kelvo::replicas
