#include "geodatabase/schema/global_ids.h"

#include <sqlite3.h>

#include <algorithm>
#include <bit>

#include "base/sqlite.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/schema_batch.h"

namespace kelvo::schema {
namespace {

// Plain SQL, since other programs run it, and short, since whoever opens the file reads it for each table.
constexpr std::string_view kNewGuid =
    "printf('{%08X-%04X-4%03X-%04X-%012X}', random() & 0xFFFFFFFF, random() & 0xFFFF, random() & 0xFFF, "
    "0x8000 + (random() & 0x3FFF), random() & 0xFFFFFFFFFFFF)";

// Older files have this very text as the column's default.
constexpr std::string_view kFormerDefault =
    "('{' || hex(randomblob(4)) || '-' || hex(randomblob(2)) || '-4' || substr(hex(randomblob(2)), 2) || '-' || "
    "substr('89AB', 1 + (random() & 3), 1) || substr(hex(randomblob(2)), 2) || '-' || hex(randomblob(6)) || '}')";

// Which id the copy of a row gets, and with it the keys of the children that are copied along. Whoever brings its text
// takes the newest id that the text has, and draws one if it had that already: then this is another copy. Parents come
// one at a time, and the children of a relationship close together. So each may come first, with its tables saved one
// by one, and the same row may be copied again under the same text.
constexpr std::string_view kCopiedIds = R"sql(
CREATE TABLE kelvo_copied_id(text TEXT NOT NULL, taker INTEGER NOT NULL, global_id TEXT, moment REAL);
CREATE INDEX kelvo_copied_id_text ON kelvo_copied_id(text);
CREATE TRIGGER kelvo_copied_id_take AFTER INSERT ON kelvo_copied_id BEGIN
  UPDATE kelvo_copied_id SET moment = julianday('now'), global_id = coalesce((SELECT c.global_id FROM kelvo_copied_id c
    WHERE c.rowid = (SELECT max(rowid) FROM kelvo_copied_id WHERE text = NEW.text AND rowid < NEW.rowid)
      AND c.moment > julianday('now', '-1 hour') AND NOT EXISTS (SELECT 1 FROM kelvo_copied_id t
        WHERE t.text = NEW.text AND t.taker = NEW.taker AND t.rowid < NEW.rowid AND t.global_id = c.global_id
          AND (t.taker = 0 OR t.moment < julianday('now', '-3 seconds')))), $newGuid) WHERE rowid = NEW.rowid;
  DELETE FROM kelvo_copied_id WHERE text = NEW.text AND taker = NEW.taker AND rowid < NEW.rowid;
END;)sql";

// For GLOB: a GUID in braces and capitals.
String GuidPattern() {
  String pattern = "'{";
  for (const int digits : {8, 4, 4, 4, 12}) {
    for (int i = 0; i < digits; ++i) pattern += "[0-9A-F]";
    pattern += digits == 12 ? "}'" : "-";
  }
  return pattern;
}

String TriggerPrefix(int32_t dataset) { return Format("kelvo_ids_%d", dataset); }

// `otherwise` for what is no GUID at all.
String InOurFormOr(std::string_view value, std::string_view otherwise) {
  return Format("CASE WHEN %1 GLOB %2 THEN %1 ELSE %3 END", InOurForm(value), GuidPattern(), otherwise);
}

// Random GUIDs, each from a stretch of its own above that of the last: indexes on them then need no sorting.
class RisingGuids {
 public:
  RisingGuids(const GuidSecret& secret, int64_t count)
      : m_random(secret), m_stretch(kLeadingValues / static_cast<uint64_t>(std::max<int64_t>(count, 1))) {}

  String Next() {
    const KeyStream::Block& bytes = m_random.Next();
    uint64_t leading = 0;
    for (size_t i = 0; i < 6; ++i) leading = leading << 8 | bytes[i];
    leading = m_start + leading % m_stretch;
    m_start += m_stretch;
    Guid id;
    id.data1 = static_cast<uint32_t>(leading >> 16);
    id.data2 = static_cast<uint16_t>(leading);
    std::copy(bytes.begin() + 8, bytes.end(), std::begin(id.data4));
    // Version 4, variant 1.
    id.data3 = static_cast<uint16_t>(0x4000 | (bytes[6] & 0x0F) << 8 | bytes[7]);
    id.data4[0] = (id.data4[0] & 0x3F) | 0x80;
    return GuidText(id);
  }

 private:
  static constexpr uint64_t kLeadingValues = uint64_t{1} << 48;

  KeyStream m_random;
  uint64_t m_stretch, m_start = 0;
};

// SQLite's own way to drop a constraint that leaves the rows as they are. Other connections read the schema again
// because triggers are made afterwards.
void DropComputedDefault(SqliteConnection& connection, std::string_view table) {
  WriteSchema(connection, [&] {
    connection.Execute(
        "UPDATE sqlite_master SET sql = replace(sql, ?1, '') WHERE name = ?2 COLLATE NOCASE AND instr(sql, ?1)",
        " NOT NULL DEFAULT " + String(kFormerDefault), table);
  });
}

}  // namespace

String LacksGlobalId(std::string_view value) { return Format("((%s GLOB %s) IS NOT 1)", value, GuidPattern()); }

String InOurForm(std::string_view value) { return Format("'{' || upper(nullif(trim(%s, '{}'), '')) || '}'", value); }

String GuidInOurForm(std::string_view value) { return InOurFormOr(value, "NULL"); }

String FormGlobalIdsSql(std::string_view table, std::string_view column) {
  return Format("UPDATE OR IGNORE %1 SET %2 = %3 WHERE %4", QuoteName(table), QuoteName(column),
                InOurFormOr(QuoteName(column), kNewGuid), LacksGlobalId(QuoteName(column)));
}

bool LacksGlobalIdTriggers(const TableInfo& info, const DatasetEntry& entry) {
  return !entry.isView && info.globalId >= 0 && info.objectId >= 0 &&
         std::ranges::count(entry.ourTriggers, TriggerPrefix(info.id) + "_copied") == 0;
}

bool GivesGlobalIds(const DatasetEntry& entry) {
  return std::ranges::count(entry.ourTriggers, TriggerPrefix(entry.id) + "_keep") > 0;
}

bool CreateCopiedIds(SqliteConnection& connection) {
  if (IsTable(connection, "kelvo_copied_id")) return false;
  connection.Execute(Replace(kCopiedIds, "$newGuid", kNewGuid));
  return true;
}

String IsCopiedId(std::string_view value) { return Format("%s GLOB '{*}_[0-9]*'", value); }

String IdOfCopy(std::string_view value) {
  return Format("(SELECT global_id FROM kelvo_copied_id WHERE text = %s ORDER BY rowid DESC LIMIT 1)", value);
}

void CreateGlobalIdTriggers(SqliteConnection& connection, const TableInfo& info, std::string_view table) {
  const String column = QuoteName(info.fields[info.globalId].name), key = QuoteName(info.fields[info.objectId].name);
  const String value = "NEW." + column;
  // Older files have "_update", which refused what the last one mends.
  for (const char* suffix : {"_insert", "_update", "_copied", "_keep"}) {
    DropTrigger(connection, TriggerPrefix(info.id) + suffix);
  }
  return CreateTriggers(
      connection, table,
      Format(R"(
      CREATE TRIGGER %1_insert AFTER INSERT ON %2 WHEN %5 AND (%8) IS NOT 1
        BEGIN UPDATE %2 SET %3 = %6 WHERE %4 = NEW.%4; END;
      CREATE TRIGGER %1_copied AFTER INSERT ON %2 WHEN %8
        BEGIN INSERT INTO kelvo_copied_id(text, taker) VALUES (NEW.%3, 0);
          UPDATE %2 SET %3 = %9 WHERE %4 = NEW.%4; END;
      CREATE TRIGGER %1_keep AFTER UPDATE OF %3 ON %2 WHEN NEW.%3 IS NOT OLD.%3 AND %5
        BEGIN UPDATE %2 SET %3 = %7 WHERE %4 = NEW.%4; END;)",
             TriggerPrefix(info.id), QuoteName(table), column, key, LacksGlobalId(value), InOurFormOr(value, kNewGuid),
             InOurFormOr(value, "OLD." + column), IsCopiedId(value), IdOfCopy(value)));
}

GuidSecret NewGuidSecret() { return std::bit_cast<GuidSecret>(NewGuid()); }

void OfferRisingGuids(SqliteConnection& connection, std::string_view table, const GuidSecret& secret) {
  const int64_t rows = QueryNumber(connection, "SELECT count(*) FROM " + QuoteName(table));
  const auto next = [](sqlite3_context* call, int, sqlite3_value**) {
    try {
      const String id = static_cast<RisingGuids*>(sqlite3_user_data(call))->Next();
      sqlite3_result_text(call, id.c_str(), -1, SQLITE_TRANSIENT);
    } catch (...) {
      sqlite3_result_error(call, "No global id could be made.", -1);
    }
  };
  const auto release = [](void* guids) { delete static_cast<RisingGuids*>(guids); };
  CheckSqlite(sqlite3_create_function_v2(connection.Handle(), kNextGuidFunction, 0, SQLITE_UTF8,
                                         new RisingGuids(secret, rows), next, nullptr, nullptr, release),
              connection.Handle());
}

void FormGuids(SqliteConnection& connection, std::string_view table, const Field& field, bool asEdit) {
  const String column = QuoteName(field.name);
  String value = InOurForm(column);
  if (field.type == FieldType::GlobalID) {
    OfferRisingGuids(connection, table, NewGuidSecret());
    value = InOurFormOr(column, Format("%s()", kNextGuidFunction));
  }
  const String form = Format("UPDATE %s SET %s = %s", QuoteName(table), column, value);
  asEdit ? connection.Execute(form) : ExecuteWithoutTriggers(connection, form);
}

void MendGlobalIds(SqliteConnection& connection, const DatasetEntry& entry) {
  const TableInfo& info = *entry.table;
  if (entry.computedDefaults.contains(info.globalId)) DropComputedDefault(connection, entry.tableName);
  if (!GivesGlobalIds(entry)) connection.Execute(FormGlobalIdsSql(entry.tableName, info.fields[info.globalId].name));
  CreateGlobalIdTriggers(connection, info, entry.tableName);
}

}  // namespace kelvo::schema
