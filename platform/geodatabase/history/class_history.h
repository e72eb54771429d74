#pragma once

#include <map>
#include <memory>
#include <vector>

#include "geodatabase/history/statements.h"
#include "geodatabase/types.h"

namespace kelvo {
struct TableInfo;
}

// The history table of a class holds one row, an image, for each change of a row (see also first_rows.h):
//   h_id           its running number
//   h_version      the version in which the change was made, 0 for DEFAULT
//   h_from, h_to   it is the row's state in that version from the one moment until just before the other
//   h_deleted      the change was a delete; the values are the row's last
//   h_base         branches: the moment of DEFAULT that the image has taken into account
//   h_own          branches: 0 once DEFAULT has it
//   fid            the object id
//   c_<column>     every other column; the prefix keeps the user's names apart from these
namespace kelvo::history {

struct HistoryColumn {
  String name;
  String inTable, inImages;  // quoted
  String affinity;
  String defaultValue;  // SQL, or empty
  bool isGenerated = false;
  // False for a column that was added or renamed since the class was last registered.
  bool isKept = false;
  String formerImage = {};  // quoted: where the images have the values of a renamed column
};

// The tables of one class with history, and the SQL that reads them.
struct ClassHistory {
  // `ourTriggers` are the names of those on its table, where they are known: to find them, all that the file has must
  // be searched.
  static ClassHistory Read(SqliteConnection& connection, int32_t dataset,
                           const std::vector<String>* ourTriggers = nullptr);

  // As `Fill`, with $T for the plain table, $key for its object id and $H for the images.
  String Sql(std::string_view sql, Placeholders values = {}) const;
  // `pattern` once for each column but the object id, with $column and $image for its two names.
  String Each(std::string_view pattern) const;
  // For triggers: INSERTs the row `r` of the plain table with that object id as an image of DEFAULT, with `moment` as
  // its beginning.
  String CopyRow(std::string_view objectId, std::string_view moment) const;

  // SELECTs; `version` and `moment` are SQL too, and an empty version is DEFAULT.
  // The rows in a state, with the columns of the plain table.
  String Rows(std::string_view version, std::string_view moment) const;
  // The ids of those that may differ from the plain table.
  String ChangedIds(std::string_view version, std::string_view moment) const;
  // At least those rows of the state that come from images, but for those that `ImageBoxes` has.
  String ImageRows(std::string_view version, std::string_view moment) const;
  // The other images as a spatial index by object id; empty where they have none.
  String ImageBoxes(std::string_view version, std::string_view moment) const;
  // The number of the image that a row has in a version (here "0" is DEFAULT) at a moment, or NULL. One seek.
  String ImageAt(std::string_view objectId, std::string_view version, std::string_view moment) const;
  // What makes a row of the image `r`.
  String ImageColumns(std::string_view objectId = "r.fid") const;

  const HistoryColumn* FindColumn(std::string_view name) const;
  bool IsComplete() const;

  int32_t id = 0;
  String name;
  Registration registration = Registration::NotVersioned;
  String tableName, keyName, globalIdName, shapeName;  // not quoted
  String images;
  bool hasRisingKey = false;  // AUTOINCREMENT
  bool hasFirstRows = false;
  bool hasImageIndex = false;
  bool hasPastIndex = false;
  // Quoted: the images' columns that hold the key of a relationship and have no index yet.
  std::vector<String> unindexedKeys;
  // Through it a branch is written. The name changes with the columns.
  String branchView;
  std::vector<HistoryColumn> columns;
  // They go when another program drops the table and makes it again, as it must to change a column.
  bool hasTriggers = false;
};

using ClassHistoryPtr = std::shared_ptr<const ClassHistory>;

String ImagesOf(int32_t dataset);
// SQL for the moment of DEFAULT on which a version stands at a moment. Before a version began it is DEFAULT.
String AncestorAt(std::string_view version, std::string_view moment);

// The triggers that write an image of each new row. To look for one of them takes as long as to read all.
class InsertTriggers {
 public:
  explicit InsertTriggers(SqliteConnection& connection);

  // Whether its trigger copies the columns that the table has, each to its own: SQLite carries new names into it. Once
  // such a column is dropped as well, the table cannot be edited.
  bool CopyRowsOf(const ClassHistory& history) const;

 private:
  std::map<String, String> m_sql;
};

// Makes the view of the class on this connection unless it is there. kelvo_branch() tells it which branch is written,
// kelvo_held() the moment of a continued operation.
void CreateBranchView(SqliteConnection& connection, const ClassHistory& history);

// E_HISTORY_MISSING for a moment from before the history began.
void CheckReachesBack(const TableInfo& info, Moment moment);

}  // namespace kelvo::history
