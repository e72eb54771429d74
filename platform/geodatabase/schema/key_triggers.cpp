/*
 * Writes the triggers that keep foreign keys to global ids in the same form as the ids themselves.
 * The keys of a class are read from the catalogue's relationships, and each gets one trigger for
 * inserts and one for updates. Creating, checking and dropping find them by the name that
 * TriggerOf spells, so a change there would orphan the triggers in existing files.
 */
#include "geodatabase/schema/key_triggers.h"

#include <algorithm>

#include "base/text.h"
#include "geodatabase/schema/global_ids.h"
#include "geodatabase/schema/schema_batch.h"

namespace kelvo::schema {
namespace {

// A table of pairs has a key for each side.
struct GuidKey {
  int32_t relationship = 0;
  bool isOfDestination = false;
  String column;
};

// Relationship 7 gives kelvo_key_7_insert, and kelvo_key_7_destination_insert for the second key
// of a table of pairs.
String TriggerOf(int32_t relationship, bool isOfDestination, std::string_view event) {
  return Format("kelvo_key_%d%s_%s", relationship, isOfDestination ? "_destination" : "", event);
}

// Without a destination foreign key the destination holds the key; with one, the table of pairs
// does, whose id is that of the relationship. The second half adds the other side only if it
// refers to the destination's global id.
std::vector<GuidKey> ReadGuidKeys(SqliteConnection& connection, int32_t dataset) {
  std::vector<GuidKey> keys;
  for (SqliteStatement row(connection, R"(
      SELECT dataset, 0, origin_foreign_key FROM kelvo_relationship
        WHERE by_global_id AND iif(destination_foreign_key <> '', dataset, destination) = ?1
      UNION ALL SELECT r.dataset, 1, r.destination_foreign_key FROM kelvo_relationship r
        JOIN kelvo_dataset d ON d.id = r.destination AND d.global_id_field = r.destination_key COLLATE NOCASE
        WHERE r.dataset = ?1 AND r.destination_foreign_key <> '')",
                           dataset);
       row.Next();) {
    keys.push_back({row.Integer32(0), row.Integer(1) != 0, String(row.Text(2))});
  }
  return keys;
}

}  // namespace

// A row that has no proper id of its own yet enters the histories with the update that gives it one.
void CreateKeyTriggers(SqliteConnection& connection, int32_t dataset, const String& table, const String& objectId,
                       const String& globalId) {
  const String own = "NEW." + QuoteName(globalId);
  const String isWhole = globalId.empty() ? "" : Format(" AND %s = %s", own, InOurForm(own));
  for (const GuidKey& key : ReadGuidKeys(connection, dataset)) {
    const String column = QuoteName(key.column), value = "NEW." + column;
    for (const std::string_view event : {"insert", "update"}) {
      const String trigger = TriggerOf(key.relationship, key.isOfDestination, event);
      const String when = event == "insert" ? "INSERT" : "UPDATE OF " + column;
      DropTrigger(connection, trigger);
      // A key that is NULL or already in our form does not meet the condition, so the trigger's
      // own UPDATE does not set it off again. The INSERT must come first, because it settles the
      // id that the UPDATE looks up. The sign of the taker keeps the two sides of a table of pairs
      // apart: 7 and -7.
      CreateTriggers(connection, table,
                     Format(R"(
      CREATE TRIGGER %1 AFTER %2 ON %3 WHEN %4 <> %5%6 BEGIN
        INSERT INTO kelvo_copied_id(text, taker) SELECT %4, %7 WHERE %8;
        UPDATE %3 SET %9 = coalesce(%10, %5) WHERE %11 = NEW.%11; END;)",
                            trigger, event == "insert" || globalId.empty() ? when : when + ", " + QuoteName(globalId),
                            QuoteName(table), value, InOurForm(value), isWhole,
                            key.isOfDestination ? -key.relationship : key.relationship, IsCopiedId(value), column,
                            IdOfCopy(value), QuoteName(objectId)));
    }
  }
}

bool LacksKeyTriggers(SqliteConnection& connection, const DatasetEntry& entry) {
  return std::ranges::any_of(ReadGuidKeys(connection, entry.id), [&](const GuidKey& key) {
    return std::ranges::count(entry.ourTriggers, TriggerOf(key.relationship, key.isOfDestination, "insert")) == 0;
  });
}

// Goes through all four possible names without reading the relationship, so its row may be gone
// already.
void DropKeyTriggers(SqliteConnection& connection, int32_t relationship) {
  for (const bool isOfDestination : {false, true}) {
    for (const std::string_view event : {"insert", "update"}) {
      DropTrigger(connection, TriggerOf(relationship, isOfDestination, event));
    }
  }
}

}  // namespace kelvo::schema
