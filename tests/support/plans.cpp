/*
 * Fills defaults into a plan's JSON and applies it to a test geodatabase, or strips a file of some
 * of its triggers. The constructor and RefusalOf both go through Prepare, so new and existing
 * files take the same path.
 */
#include "support/plans.h"

#include "base/sqlite.h"
#include "base/text.h"
#include "json/document.h"
#include "plan/plan.h"

namespace kelvo::test {
namespace {

String WithDefault(std::string_view plan, std::string_view key, const Variant& value) {
  const ComPtr<IJSONObject> json = ParseJSON(plan);
  if (json->Kind(key) == JSONKind::absent) json->Put(key, value);
  return json->ToText();
}

}  // namespace

PlannedGeodatabase::PlannedGeodatabase(std::string_view plan) {
  Prepare(*this, WithDefault(plan, "spatialReference", kTestReference));
}

std::vector<String> Prepare(const TestGeodatabase& data, std::string_view plan) {
  return ApplyPlan(data.Get(), WithDefault(plan, "kelvoPlan", 1)).made;
}

// Only HResultError counts as a refusal; other exceptions pass on. A plan that is taken has been
// applied to the data.
String RefusalOf(const TestGeodatabase& data, std::string_view plan) {
  try {
    Prepare(data, plan);
    return {};
  } catch (const HResultError& error) {
    return error.text;
  }
}

void MakeFormer(const TestGeodatabase& data) {
  SqliteConnection connection;
  connection.Open(data.Path(), SqliteOpen::readWrite);
  // Gathered first and run once the SELECT is finished, as SQLite does not drop things while a
  // statement is still reading.
  String drops;
  for (SqliteStatement trigger(connection, R"(
      SELECT name FROM sqlite_master WHERE type = 'trigger'
        AND (name GLOB 'kelvo_ids_*_copied' OR name GLOB 'kelvo_key_*' OR name GLOB 'kelvo_names_*'))");
       trigger.Next();) {
    drops += Format("DROP TRIGGER %s; ", trigger.Text(0));
  }
  // The schema version is read after the drops, which raise it, and one transaction holds all of
  // it together.
  connection.Execute("BEGIN; " + drops + R"(DROP TABLE kelvo_copied_id;
      DELETE FROM gpkg_extensions WHERE table_name = 'kelvo_copied_id';
      UPDATE kelvo_geodatabase SET tables_seen = (SELECT schema_version FROM pragma_schema_version); COMMIT)");
}

}  // namespace kelvo::test
