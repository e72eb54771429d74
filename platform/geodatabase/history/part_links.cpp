/*
 * Finds which rows belong to which others, and looks up both sides in any version. A LinkEnd is
 * one side, a class with its key column, and builds its SQL on the table itself or on the images;
 * a PartLink joins a whole to its part. Keys travel as JSON texts: json_quote writes them, Keys
 * collects them, and json_each turns them back into typed values for the next query. ReadPartLinks
 * derives the links from the relationships and controllers in the catalogue, and ReadEnds narrows
 * them to one class.
 */
#include "geodatabase/history/part_links.h"

#include "base/text.h"
#include "geodatabase/feature_mentions.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/schema/asset_tables.h"

namespace kelvo::history {
namespace {

// The keys must be JSON already, as json_quote gives them, since they are joined as they are: 7
// and "a" become [7,"a"]. No keys give [], which matches no row.
String JsonList(const Keys& keys) {
  String list;
  for (const String& key : keys) list.append(list.empty() ? "" : ",").append(key);
  return "[" + list + "]";
}

// The columns are the object id, the key and the image. A row without a key belongs to nothing.
template <class... Values>
KeyedRows ReadKeyedRows(SqliteConnection& connection, std::string_view sql, const Values&... values) {
  SqliteStatement rows(connection, sql, values...);
  KeyedRows found;
  while (rows.Next()) {
    // json_quote turns NULL into null without quotes. A text that reads null comes with quotes, so
    // it is not taken for a missing key.
    if (rows.Text(1) != "null") found.push_back({rows.Integer(0), String(rows.Text(1)), rows.Integer(2)});
  }
  return found;
}

}  // namespace

Keys KeysOf(const KeyedRows& rows) {
  Keys keys;
  for (const KeyedRow& row : rows) keys.insert(row.key);
  return keys;
}

// Images keep the object id as fid and any other column under the prefix c_, so GlobalID is sought
// as c_GlobalID there. Both forms are made once, and each query must take the one that fits its
// source.
LinkEnd::LinkEnd(HistoryState& state, int32_t dataset, std::string_view field)
    : m_connection(&state.store.Connection()),
      m_class(state.HistoryOf(dataset)),
      m_field(field),
      m_inTable(QuoteName(field)),
      m_inImages(EqualNoCase(field, m_class->keyName) ? "fid" : QuoteName("c_" + String(field))) {}

// For a column that may point into several classes: the chooser column says by number which one is
// meant, and only rows with this number belong to this end.
LinkEnd::LinkEnd(HistoryState& state, int32_t dataset, std::string_view field, std::string_view chooser, int32_t number)
    : LinkEnd(state, dataset, field) {
  m_chooser = chooser;
  m_choice = number;
  m_choiceInTable = Format("%s = %d", QuoteName(chooser), number);
  m_choiceInImages = Format("%s = %d", QuoteName("c_" + String(chooser)), number);
}

// Without a chooser it is the condition 1, so that a caller can add it to any WHERE with AND.
String LinkEnd::Holds(std::string_view row) const {
  return m_chooser.empty() ? "1" : Format("%s.%s = %d", row, QuoteName(m_chooser), m_choice);
}

bool LinkEnd::Includes(const std::function<Variant(std::string_view field)>& valueOf) const {
  return m_chooser.empty() || valueOf(m_chooser) == Variant(m_choice);
}

bool LinkEnd::Has(int64_t version, const Variant& key) const { return HasKey(RowsOf(version), m_inTable, key); }

// Looks through the images of all versions and times, deleted ones included, so it also finds a
// key that no row has any more.
bool LinkEnd::Knew(const Variant& key) const {
  return m_class->registration != Registration::NotVersioned && HasKey(m_class->images, m_inImages, key);
}

bool LinkEnd::HasKey(std::string_view rows, std::string_view column, const Variant& key) const {
  const String sql = Format("SELECT 1 FROM %s WHERE %s = ?", rows, column);
  // The key is bound by its own type, since SQLite does not take the text '7' for the number 7
  // where no column affinity converts it.
  return key.IsText() ? QueryNumber(*m_connection, sql, key.Text()) : QueryNumber(*m_connection, sql, key.Integer());
}

bool LinkEnd::HasVersions() const { return IsVersioned(m_class->registration); }

// Gives something to put after FROM: the table itself for DEFAULT at present, else a query in
// parentheses. A class without versions gives its table for any moment, so comparing two moments
// of it finds no change.
String LinkEnd::RowsOf(int64_t version, Moment at) const {
  if (!HasVersions() || (version == 0 && at == kPresent)) return m_class->Sql("$T");
  return "(" + m_class->Rows(version == 0 ? "" : std::to_string(version), std::to_string(at)) + ")";
}

KeyedRows LinkEnd::Present(int64_t version, const Keys& keys) const {
  if (keys.empty()) return {};
  // These rows are read as they stand and not as images, hence the 0 in place of an image id.
  const String sql = m_class->Sql(
      "SELECT $key, json_quote($column), 0 FROM $rows WHERE $column IN (SELECT value FROM json_each(?)) "
      "AND $choice",
      {{"column", m_inTable}, {"rows", RowsOf(version)}, {"choice", m_choiceInTable}});
  return ReadKeyedRows(*m_connection, sql, JsonList(keys));
}

KeyedRows LinkEnd::Present(int64_t version, const IdSet& objectIds) const {
  Keys ids;
  for (const int64_t id : objectIds) ids.insert(std::to_string(id));
  const String sql = m_class->Sql(
      "SELECT $key, json_quote($column), 0 FROM $rows WHERE $key IN (SELECT value FROM json_each(?)) "
      "AND $choice",
      {{"column", m_inTable}, {"rows", RowsOf(version)}, {"choice", m_choiceInTable}});
  return ReadKeyedRows(*m_connection, sql, JsonList(ids));
}

// Gives the rows at the moment `at` that are new or different compared with `other`. A row that
// exists only at `other` is not found; callers that need it have to ask Missing as well. Without
// fields all columns count, and fields that are given must be columns of the class.
IdSet LinkEnd::Changed(int64_t version, const Keys& keys, Moment at, Moment other,
                       std::span<const std::string_view> fields) const {
  IdSet ids;
  if (keys.empty()) return ids;
  String columns = fields.empty() ? m_class->Each(", $column") : String();
  for (const std::string_view field : fields) columns += ", " + m_class->FindColumn(field)->inTable;
  const auto rowsAt = [&](Moment moment) {
    return m_class->Sql("SELECT $key $columns FROM $rows WHERE $column IN (SELECT value FROM json_each(?1))",
                        {{"columns", columns}, {"rows", RowsOf(version, moment)}, {"column", m_inTable}});
  };
  // EXCEPT compares whole rows and takes two NULLs as equal. If row 5 had the unit 1 at `other`
  // and has 2 at `at`, then (5, 2) has no match and 5 is found. Both halves share the one list
  // bound to ?1.
  const String sql =
      m_class->Sql("SELECT $key FROM ($at EXCEPT $other)", {{"at", rowsAt(at)}, {"other", rowsAt(other)}});
  for (SqliteStatement rows(*m_connection, sql, JsonList(keys)); rows.Next();) ids.Add(rows.Integer(0));
  return ids;
}

// Works on its own copy of the keys and strikes out those that a row has now; what is left has no
// row.
Keys LinkEnd::Missing(int64_t version, Keys keys) const {
  for (const KeyedRow& row : Present(version, keys)) keys.erase(row.key);
  return keys;
}

KeyedRows LinkEnd::Own(int64_t version, bool deleted) const {
  if (!HasVersions()) return {};
  const String sql = m_class->Sql(
      "SELECT fid, json_quote($column), h_id FROM $H WHERE h_version = ? AND h_to = $LIVE AND h_own AND h_deleted = ? "
      "AND $choice",
      {{"column", m_inImages}, {"choice", m_choiceInImages}});
  return ReadKeyedRows(*m_connection, sql, version, deleted);
}

KeyedRows LinkEnd::Deleted(int64_t version, Moment since, const Keys& keys) const {
  if (keys.empty() || !HasVersions()) return {};
  // Several rows may have been deleted under one key. Beside a single max(), SQLite takes the
  // other columns from the row that has the maximum, so of the images 12 and 20 the fid is that of
  // 20. The + keeps an index on the column from being chosen for the grouping.
  const String sql = m_class->Sql(R"(
      SELECT fid, json_quote($column), max(h_id) FROM $H
      WHERE h_version = ? AND h_from > ? AND h_to = $LIVE AND h_deleted AND $column IN (SELECT value FROM json_each(?))
        AND $choice GROUP BY +$column)",
                                  {{"column", m_inImages}, {"choice", m_choiceInImages}});
  return ReadKeyedRows(*m_connection, sql, version, since, JsonList(keys));
}

// The parts that DEFAULT lost together with their whole or later, that the version had at `before`
// and does not have now. If the whole went at 100, a part deleted at 100 counts, and one deleted
// at 90 had gone by itself. Where no whole was deleted, max() is NULL and the comparison lets no
// row through.
KeyedRows LinkEnd::DeletedWith(const LinkEnd& whole, const Keys& keys, int64_t version, Moment before) const {
  if (keys.empty() || !HasVersions()) return {};
  // Another row may have come under the global id meanwhile.
  const HistoryColumn* globalId = m_class->FindColumn(m_class->globalIdName);
  // Without a global id column this adds nothing, and the object id alone tells whether the row is
  // there.
  const String isTaken =
      globalId ? m_class->Sql("OR EXISTS (SELECT 1 FROM $rows n WHERE n.$column = d.$image)",
                              {{"rows", RowsOf(version)}, {"column", globalId->inTable}, {"image", globalId->inImages}})
               : "";
  const String sql = m_class->Sql(
      R"(
      SELECT d.fid, json_quote(d.$column), d.h_id FROM $H d
      WHERE d.h_version = 0 AND d.h_to = $LIVE AND d.h_deleted AND d.$column IN (SELECT value FROM json_each(?))
        AND d.h_from >= (SELECT max(w.h_from) FROM $wholes w
          WHERE w.h_version = 0 AND w.h_to = $LIVE AND w.h_deleted AND w.$wholeKey = d.$column)
        AND EXISTS (SELECT 1 FROM $then o WHERE o.$key = d.fid)
        AND NOT (EXISTS (SELECT 1 FROM $now n WHERE n.$key = d.fid) $isTaken))",
      {{"column", m_inImages},
       {"wholes", whole.m_class->images},
       {"wholeKey", whole.m_inImages},
       {"then", RowsOf(version, before)},
       {"now", RowsOf(version)},
       {"isTaken", isTaken}});
  return ReadKeyedRows(*m_connection, sql, JsonList(keys));
}

namespace {

// One column can mention features of several classes, so it gives one link for each source class,
// told apart by the chooser: the sources 2 and 5 make two links with the same part column, one for
// the rows with 2 and one for those with 5.
void AddMentions(HistoryState& state, const Control& control, std::vector<PartLink>* links) {
  const CataloguePtr catalogue = state.store.GetCatalogue();
  for (const FeatureMention& mention : kFeatureMentions) {
    const ControllerClass* part = control.Find(mention.role);
    if (!part) continue;
    for (const ControllerClass& source : control.classes) {
      const DatasetEntryPtr entry = catalogue->Find(source.classId);
      // Mentions go by global id and source number, so a class that lacks either cannot be the
      // whole.
      if (source.sourceId <= 0 || !entry || entry->table->globalId < 0) continue;
      const TableInfo& whole = *entry->table;
      links->push_back({.whole = LinkEnd(state, source.classId, whole.fields[whole.globalId].name),
                        .part = LinkEnd(state, part->classId, mention.feature, mention.source, source.sourceId),
                        .isMention = true,
                        .hasUnits = HasUnits(whole),
                        .firstUnit = mention.firstUnit,
                        .lastUnit = mention.lastUnit});
    }
  }
}

// Here the class of records is the whole, and each member of the controller with one of the
// mentioning columns is a part, once for each such column. The class of records is a member like
// the others.
void AddRecords(HistoryState& state, const Control& control, std::vector<PartLink>* links) {
  const CataloguePtr catalogue = state.store.GetCatalogue();
  const ControllerClass* records = control.Find(ClassRole::Records);
  const DatasetEntryPtr whole = records ? catalogue->Find(records->classId) : nullptr;
  if (!whole || whole->table->globalId < 0) return;
  for (const ControllerClass& member : control.classes) {
    const DatasetEntryPtr part = catalogue->Find(member.classId);
    for (const std::string_view column : kRecordMentions) {
      if (!part || part->table->fields.Find(column) < 0) continue;
      links->push_back({.whole = LinkEnd(state, whole->id, whole->table->fields[whole->table->globalId].name),
                        .part = LinkEnd(state, part->id, column),
                        .isRecord = true});
    }
  }
}

}  // namespace

// Both fields are needed, because PartsOfChanged has both of them compared.
bool HasUnits(const TableInfo& info) {
  return info.fields.Find(kFirstUnitField) >= 0 && info.fields.Find(kLastUnitField) >= 0;
}

// Gives those of the parts whose whole is gone from the version now, or is new or has other units
// at `at` than at `other`. The whole's class must have both unit fields, or Changed does not find
// its columns.
IdSet PartsOfChanged(const PartLink& link, int64_t version, const KeyedRows& parts, Moment at, Moment other) {
  const Keys keys = KeysOf(parts);
  Keys changed = link.whole.Missing(version, keys);
  constexpr std::string_view kUnits[] = {kFirstUnitField, kLastUnitField};
  // Changed gives object ids, while parts know their whole by its key, so Present translates them
  // back.
  changed.merge(KeysOf(link.whole.Present(version, link.whole.Changed(version, keys, at, other, kUnits))));
  IdSet found;
  for (const KeyedRow& part : parts) {
    if (changed.contains(part.key)) found.Add(part.objectId);
  }
  return found;
}

// The columns, each with its dataset, that hold object ids of this class. Whoever gives a row
// another id has to change these too, as FreeTakenIds does.
std::vector<std::pair<int32_t, String>> ColumnsOfObjectIds(HistoryState& state, const ClassHistory& history) {
  std::vector<std::pair<int32_t, String>> columns;
  for (const CataloguePtr catalogue = state.store.GetCatalogue(); const DatasetEntryPtr& entry : catalogue->datasets) {
    if (!entry->relationship) continue;
    const RelationshipInfo& link = *entry->relationship;
    // The origin's key stands in the relationship's own table if it has one, else in the
    // destination class.
    if (link.origin == history.id && EqualNoCase(link.originKey, history.keyName))
      columns.emplace_back(entry->table ? entry->id : link.destination, link.originForeignKey);
    if (entry->table && link.destination == history.id && EqualNoCase(link.destinationKey, history.keyName))
      columns.emplace_back(entry->id, link.destinationForeignKey);
  }
  return columns;
}

// A relationship without a table of its own gives a link from origin to destination, and only if
// it is composite or holds attachments. One with a table gives two, since each row there is a part
// of both the origin and the destination.
std::vector<PartLink> ReadPartLinks(HistoryState& state) {
  std::vector<PartLink> links;
  const CataloguePtr catalogue = state.store.GetCatalogue();
  for (const DatasetEntryPtr& entry : catalogue->datasets) {
    if (entry->control) {
      AddMentions(state, *entry->control, &links);
      AddRecords(state, *entry->control, &links);
    }
    if (!entry->relationship) continue;
    const RelationshipInfo& keys = *entry->relationship;
    const bool owns = keys.composite || keys.attachment;
    if (!entry->table && !owns) continue;
    const LinkEnd origin(state, keys.origin, keys.originKey);
    if (!entry->table) {
      // The flag at the end marks the destination that is the table of maps among the origin's
      // asset tables.
      const DatasetEntryPtr maps = objects3d::FindAssetTables(*catalogue, *catalogue->Find(keys.origin)).maps;
      links.push_back({origin, LinkEnd(state, keys.destination, keys.originForeignKey), true, keys.attachment,
                       maps && maps->id == keys.destination});
      continue;
    }
    const LinkEnd destination(state, keys.destination, keys.destinationKey);
    const LinkEnd toDestination(state, entry->id, keys.destinationForeignKey);
    links.push_back({origin, LinkEnd(state, entry->id, keys.originForeignKey), owns});
    // From a row of the relationship's table this leads on to the destination row that the origin
    // owns. It has to come before the next push_back, after which back() is the destination's
    // link.
    if (owns && destination.HasVersions()) links.back().owned.emplace(toDestination, destination);
    links.push_back({destination, toDestination});
  }
  return links;
}

// Keeps the links whose part is this class, if they are mentions or the class is itself a
// relationship's table. Attachments, records and the destinations of plain composite relationships
// drop out.
std::vector<PartLink> ReadEnds(HistoryState& state, int32_t dataset) {
  std::vector<PartLink> links = ReadPartLinks(state);
  std::erase_if(links, [&](const PartLink& link) {
    const bool isPair = state.store.GetCatalogue()->Find(link.part.Class().id)->relationship.has_value();
    return link.part.Class().id != dataset || (!link.isMention && !isPair);
  });
  return links;
}

}  // namespace kelvo::history
