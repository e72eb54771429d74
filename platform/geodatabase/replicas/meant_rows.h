#pragma once

#include "geodatabase/replicas/exchange.h"
#include "geodatabase/replicas/sent_rows.h"

// Which row of the server an uploaded one means. Rows are known by their global ids, but programs leave a row the id
// that it had where it was copied, in the office's file or in a colleague's copy, or append to it. So an id under which
// the client has never had the row that bears it here stands for another row, which gets an id of its own.
namespace kelvo::replicas {

// For the rows that an upload has for one table.
class MeantRows {
 public:
  MeantRows(Scope& scope, const Participant& participant, const DeltaReader& delta);

  // Asks for all rows of that kind at once, where that is worth it.
  void Prepare(Change kind);

  // Finds the global id of a row that came under one that was appended to. The client gets the row under its true id,
  // in place of its own.
  void Identify(SentRow* sent) const;
  // `first` is when the id was seen first.
  bool MeansAnother(const SentRow& sent, Moment first) const;
  // For another row than `former` names here. A repeated upload gives it again, and one after the next answer another.
  String NewIdFor(std::string_view former) const;

  // Of the last row that had this global id. 0 when the server has never had one, -1 when it cannot tell or the row is
  // older than the history.
  Moment FirstSeen(const String& globalId) const;

 private:
  bool KnowsWhatClientHad() const;
  bool HasHad(const String& globalId, Moment first) const;
  std::set<String> HeldAmong(std::vector<String> globalIds) const;

  Scope& m_scope;
  const Participant& m_own;
  const DeltaReader& m_delta;
  const Share& m_share;
  const TableInfo& m_info;
  Store& m_store;
  String m_findFirstImage, m_findMended;  // empty without history
  std::set<String> m_held;                // of the rows that were asked for at once
};

}  // namespace kelvo::replicas
