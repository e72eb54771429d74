#pragma once

#include <optional>
#include <set>
#include <vector>

#include "geodatabase/history/class_history.h"

// Which rows cannot be without which: attachments, composite parts, pairs of relationships.
namespace kelvo {
struct HistoryState;
}

// Which rows are parts of which, and the searches that lead from the one to the other. Each search costs what the
// version has edited or what it finds, never what the class holds. Methods throw.
namespace kelvo::history {

// Values of a key column, each as JSON, so that numbers and texts travel in one list.
using Keys = std::set<String>;

struct KeyedRow {
  int64_t objectId = 0;
  String key;
  int64_t image = 0;  // where the row was found among the images
};

using KeyedRows = std::vector<KeyedRow>;

Keys KeysOf(const KeyedRows& rows);

// One end of a link: a class, and the column that holds the key.
class LinkEnd {
 public:
  LinkEnd(HistoryState& state, int32_t dataset, std::string_view field);

  const ClassHistory& Class() const { return *m_class; }
  bool HasVersions() const;

  // The rows that a version, or DEFAULT for 0, has now with one of the keys.
  KeyedRows Present(int64_t version, const Keys& keys) const;
  KeyedRows Present(int64_t version, const IdSet& objectIds) const;
  // Those of the keys that no such row has.
  Keys Missing(int64_t version, Keys keys) const;

  // The rows that the version has changed and not posted: those that it has, or those that it deleted.
  KeyedRows Own(int64_t version, bool deleted) const;
  // For each of the keys, the row that the version deleted last, posted or not; for 0, that DEFAULT did after `since`.
  KeyedRows Deleted(int64_t version, Moment since, const Keys& keys) const;

 private:
  String RowsOf(int64_t version) const;

  SqliteConnection* m_connection;
  ClassHistoryPtr m_class;
  String m_inTable, m_inImages;
};

// A row of `part` belongs to the row of `whole` that has its key.
struct PartLink {
  LinkEnd whole, part;
  bool isAttachment = false;
  // The asset maps of a 3D object: together they are one value of their feature, its model.
  bool isModel = false;
  // Where `part` is the table of a composite relationship: from its pairs to the rows that they own.
  std::optional<std::pair<LinkEnd, LinkEnd>> owned = {};
};

// All links of the file of which at least one end has versions.
std::vector<PartLink> ReadPartLinks(HistoryState& state);

}  // namespace kelvo::history
