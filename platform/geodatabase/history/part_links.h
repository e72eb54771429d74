#pragma once

#include <functional>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "geodatabase/history/class_history.h"

// Which rows cannot be without which: attachments, composite parts, pairs of relationships, what a network has to say
// of its features, and what names a record of a fabric.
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
  // Only the rows that have this number in another column.
  LinkEnd(HistoryState& state, int32_t dataset, std::string_view field, std::string_view chooser, int32_t number);

  const ClassHistory& Class() const { return *m_class; }
  const String& Field() const { return m_field; }
  bool HasVersions() const;
  // SQL: whether that row of the plain table is one of the end's.
  String Holds(std::string_view row) const;
  // Whether a row with these values is one.
  bool Includes(const std::function<Variant(std::string_view field)>& valueOf) const;
  bool Has(int64_t version, const Variant& key) const;
  // Whether any version has ever changed a row with the key.
  bool Knew(const Variant& key) const;

  // The rows that a version, or DEFAULT for 0, has now with one of the keys.
  KeyedRows Present(int64_t version, const Keys& keys) const;
  KeyedRows Present(int64_t version, const IdSet& objectIds) const;
  // The rows with one of the keys that the version has at a moment, and had otherwise or not at all at another.
  // With `fields` only those count.
  IdSet Changed(int64_t version, const Keys& keys, Moment at, Moment other,
                std::span<const std::string_view> fields = {}) const;
  // Those of the keys that no such row has.
  Keys Missing(int64_t version, Keys keys) const;

  // The rows that the version has changed and not posted: those that it has, or those that it deleted.
  KeyedRows Own(int64_t version, bool deleted) const;
  // For each of the keys, the row that the version deleted last, posted or not; for 0, that DEFAULT did after `since`.
  KeyedRows Deleted(int64_t version, Moment since, const Keys& keys) const;
  // Those that the version had at a moment and has no more, since DEFAULT deleted them with their wholes, which have
  // the keys. What it had deleted earlier does not count.
  KeyedRows DeletedWith(const LinkEnd& whole, const Keys& keys, int64_t version, Moment before) const;

 private:
  String RowsOf(int64_t version, Moment at = kPresent) const;
  bool HasKey(std::string_view rows, std::string_view column, const Variant& key) const;

  SqliteConnection* m_connection;
  ClassHistoryPtr m_class;
  String m_field, m_inTable, m_inImages;
  String m_chooser;
  int32_t m_choice = 0;
  String m_choiceInTable = "1", m_choiceInImages = "1";
};

// A row of `part` belongs to the row of `whole` that has its key.
struct PartLink {
  LinkEnd whole, part;
  // The whole owns its parts, which are more than a tie to other rows.
  bool isOwner = false;
  bool isAttachment = false;
  // The asset maps of a 3D object: together they are one value of their feature, its model.
  bool isModel = false;
  // An association or subnetwork source of a feature. A feature that is gone takes it along without a conflict, and
  // one that comes back brings it.
  bool isMention = false;
  // Each row of the whole stands for several units, which may go to other rows. An association has columns for those
  // that it binds.
  bool hasUnits = false;
  std::string_view firstUnit = {}, lastUnit = {};
  // The whole is a record that the part names. It comes back, and never takes the part along.
  bool isRecord = false;
  // Where `part` is the table of a composite relationship: from its pairs to the rows that they own.
  std::optional<std::pair<LinkEnd, LinkEnd>> owned = {};
};

// Whether a row of the class may stand for several units.
bool HasUnits(const TableInfo& info);

// Of these parts, which the version has, those whose whole had other units at one moment than at another, or is gone.
IdSet PartsOfChanged(const PartLink& link, int64_t version, const KeyedRows& parts, Moment at, Moment other);

// The columns by which other rows name those of a class by their object ids: the dataset and the field.
std::vector<std::pair<int32_t, String>> ColumnsOfObjectIds(HistoryState& state, const ClassHistory& history);

// All links of the file.
std::vector<PartLink> ReadPartLinks(HistoryState& state);
// Those by which a row of an association or relationship table names the rows that it ties together.
std::vector<PartLink> ReadEnds(HistoryState& state, int32_t dataset);

}  // namespace kelvo::history
