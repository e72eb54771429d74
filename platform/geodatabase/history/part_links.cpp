#include "geodatabase/history/part_links.h"

#include "base/text.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/objects3d/layout.h"

namespace kelvo::history {
namespace {

String JsonList(const Keys& keys) {
  String list;
  for (const String& key : keys) list.append(list.empty() ? "" : ",").append(key);
  return "[" + list + "]";
}

// The columns are the object id, the key and the image. A row without a key belongs to nothing.
template <class... Values>
KeyedRows ReadKeyedRows(SqliteConnection& connection, std::string_view sql, const Values&... values) {
  Query rows(connection, sql, values...);
  KeyedRows found;
  while (rows.Next()) {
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

LinkEnd::LinkEnd(HistoryState& state, int32_t dataset, std::string_view field)
    : m_connection(&state.store.Connection()),
      m_class(state.HistoryOf(dataset)),
      m_inTable(QuoteName(field)),
      m_inImages(EqualNoCase(field, m_class->keyName) ? "fid" : QuoteName("c_" + String(field))) {}

bool LinkEnd::HasVersions() const { return IsVersioned(m_class->registration); }

String LinkEnd::RowsOf(int64_t version) const {
  if (version == 0 || !HasVersions()) return m_class->Sql("$T");
  return "(" + m_class->Rows(std::to_string(version), std::to_string(kPresent)) + ")";
}

KeyedRows LinkEnd::Present(int64_t version, const Keys& keys) const {
  if (keys.empty()) return {};
  const String sql =
      m_class->Sql("SELECT $key, json_quote($column), 0 FROM $rows WHERE $column IN (SELECT value FROM json_each(?))",
                   {{"column", m_inTable}, {"rows", RowsOf(version)}});
  return ReadKeyedRows(*m_connection, sql, JsonList(keys));
}

KeyedRows LinkEnd::Present(int64_t version, const IdSet& objectIds) const {
  Keys ids;
  for (const int64_t id : objectIds) ids.insert(std::to_string(id));
  const String sql =
      m_class->Sql("SELECT $key, json_quote($column), 0 FROM $rows WHERE $key IN (SELECT value FROM json_each(?))",
                   {{"column", m_inTable}, {"rows", RowsOf(version)}});
  return ReadKeyedRows(*m_connection, sql, JsonList(ids));
}

Keys LinkEnd::Missing(int64_t version, Keys keys) const {
  for (const KeyedRow& row : Present(version, keys)) keys.erase(row.key);
  return keys;
}

KeyedRows LinkEnd::Own(int64_t version, bool deleted) const {
  if (!HasVersions()) return {};
  const String sql = m_class->Sql(
      "SELECT fid, json_quote($column), h_id FROM $H WHERE h_version = ? AND h_to = $LIVE AND h_own AND h_deleted = ?",
      {{"column", m_inImages}});
  return ReadKeyedRows(*m_connection, sql, version, deleted);
}

KeyedRows LinkEnd::Deleted(int64_t version, Moment since, const Keys& keys) const {
  if (keys.empty() || !HasVersions()) return {};
  const String sql = m_class->Sql(R"(
      SELECT fid, json_quote($column), max(h_id) FROM $H
      WHERE h_version = ? AND h_from > ? AND h_to = $LIVE AND h_deleted AND $column IN (SELECT value FROM json_each(?))
      GROUP BY +$column)",
                                  {{"column", m_inImages}});
  return ReadKeyedRows(*m_connection, sql, version, since, JsonList(keys));
}

std::vector<PartLink> ReadPartLinks(HistoryState& state) {
  std::vector<PartLink> links;
  const CataloguePtr catalogue = state.store.GetCatalogue();
  for (const DatasetEntryPtr& entry : catalogue->datasets) {
    if (!entry->relationship) continue;
    const RelationshipInfo& keys = *entry->relationship;
    const bool owns = keys.composite || keys.attachment;
    if (!entry->table && !owns) continue;
    const LinkEnd origin(state, keys.origin, keys.originKey);
    if (!entry->table) {
      const DatasetEntryPtr maps = objects3d::FindAssetTables(*catalogue, *catalogue->Find(keys.origin)).maps;
      links.push_back({origin, LinkEnd(state, keys.destination, keys.originForeignKey), keys.attachment,
                       maps && maps->id == keys.destination});
      continue;
    }
    const LinkEnd destination(state, keys.destination, keys.destinationKey);
    const LinkEnd toDestination(state, entry->id, keys.destinationForeignKey);
    links.push_back({origin, LinkEnd(state, entry->id, keys.originForeignKey)});
    if (owns && destination.HasVersions()) links.back().owned.emplace(toDestination, destination);
    links.push_back({destination, toDestination});
  }
  std::erase_if(links, [](const PartLink& link) { return !link.whole.HasVersions() && !link.part.HasVersions(); });
  return links;
}

}  // namespace kelvo::history
