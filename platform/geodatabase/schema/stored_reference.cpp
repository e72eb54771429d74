/*
 * Turns rows of gpkg_spatial_ref_sys into spatial references and back, and references into text
 * for the catalogue. Reading tries the EPSG code, then the newer WKT, then the older one, and a
 * failed attempt only leaves its reason. CompleteReference sets the result against the catalogue's
 * reference and, where the file names none, chooses between degrees and an unreadable reference by
 * the extents of the layers. WriteSrs looks for a row that fits before it adds one.
 */
#include "geodatabase/schema/stored_reference.h"

#include <sqlite3.h>

#include "base/files.h"
#include "base/shell_word.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "geodatabase/schema/catalogue.h"
#include "geometry/encoding.h"
#include "geometry/unreadable_reference.h"

namespace kelvo::schema {
namespace {

constexpr int32_t kUndefinedSrs = -1;
// The least id for a row that cannot have its EPSG code as its id.
constexpr int32_t kFirstOwnSrs = 100000;

// GeoPackage's extension for references that the old form of WKT cannot hold, such as those with heights.
bool HasWkt2Column(SqliteConnection& connection) {
  return QueryNumber(
             connection,
             "SELECT count(*) FROM pragma_table_info('gpkg_spatial_ref_sys') WHERE name = 'definition_12_063'") > 0;
}

String ReadWkt2(SqliteConnection& connection, int32_t srsId) {
  if (!HasWkt2Column(connection)) return {};
  return connection.QueryValue<String>("SELECT definition_12_063 FROM gpkg_spatial_ref_sys WHERE srs_id = ?", srsId)
      .value_or("");
}

// `known` is the catalogue's, or null. It is what that record was written for, if the old form of WKT says the same of
// it.
ComPtr<ISpatialReference> ReadSrs(SqliteConnection& connection, int32_t srsId, ISpatialReference* known) {
  SqliteStatement row(
      connection,
      "SELECT organization, organization_coordsys_id, definition, srs_name FROM gpkg_spatial_ref_sys WHERE srs_id = ?",
      srsId);
  // 0 and -1 are GeoPackage's own rows for undefined references, so their text is not parsed.
  if (!row.Next() || srsId == 0 || srsId == kUndefinedSrs) return UnknownReference();
  ComPtr<ISpatialReference> reference;
  String reason;
  // Each failure overwrites `reason`, so an unreadable reference tells of the last attempt, the
  // one with the old WKT.
  const auto finds = [&](const auto& find) {
    try {
      reference = find();
      return true;
    } catch (const HResultError& failure) {
      reason = failure.text;
      return false;
    }
  };
  const auto code = row.Integer32(1);
  if (EqualNoCase(row.Text(0), "EPSG") && finds([&] { return FindReference(code); })) return reference;
  const String wkt2 = ReadWkt2(connection, srsId), definition(row.Text(2));
  const bool isRead = finds([&] { return ParseReference(wkt2); }) || finds([&] { return ParseReference(definition); });
  // The file's record can say less than the catalogue's reference. `known` wins where the two
  // differ but its old WKT is, letter for letter, the stored definition. A definition that another
  // program has changed fails that test and is read for itself.
  if (IsUsable(known) && !SameReference(known, reference) && definition == Wkt1Definition(known)) return known;
  if (isRead) return reference;
  if (definition.empty() || EqualNoCase(definition, "undefined")) return UnknownReference();
  return UnreadableReference(String(row.Text(3)), reason);
}

// Whether the numbers of a layer that names no reference may be longitudes and latitudes. An empty layer goes by the
// others that name none, and if there is no other its first numbers will be: clients that know of no reference draw in
// degrees. A local reference, as a building site has it, is in metres.
bool MayBeDegrees(SqliteConnection& connection, const DatasetEntry& entry) {
  // A row with a positive id and a real definition gives 0. Otherwise the layer's own extent
  // decides, or, if it has none, those of the others. Ordering by the first column puts a 0 before
  // a 1, so one layer in metres outweighs the rest. A min_x of 500000 gives 0, and no extent at
  // all gives 1 through coalesce.
  return QueryNumber(connection, R"(
      SELECT NOT EXISTS (SELECT 1 FROM gpkg_spatial_ref_sys
          WHERE srs_id = ?2 AND srs_id > 0 AND definition COLLATE NOCASE NOT IN ('', 'undefined'))
        AND coalesce((SELECT min_x >= -360 AND max_x <= 360 AND min_y >= -90 AND max_y <= 90 FROM gpkg_contents
          WHERE min_x NOT NULL AND (table_name = ?1 COLLATE NOCASE OR srs_id IN
            (SELECT srs_id FROM gpkg_spatial_ref_sys WHERE definition COLLATE NOCASE IN ('', 'undefined')))
          ORDER BY table_name = ?1 COLLATE NOCASE DESC, 1 LIMIT 1), 1))",
                     entry.tableName, entry.srsId) != 0;
}

// Numbers in metres, which nobody may take for longitudes.
ComPtr<ISpatialReference> MissingReference(SqliteConnection& connection, const String& table) {
  const path file = sqlite3_db_filename(connection.Handle(), "main");
  return UnreadableReference(
      UnknownReference()->Name(),
      Format("The file does not name that of '%s'. If you know it, in its folder this makes one that does: "
             "ogr2ogr -overwrite -a_srs EPSG:… new.gpkg %s %s",
             table, ShellWord(file.filename().native()), ShellWord(table)));
}

}  // namespace

void CompleteReference(SqliteConnection& connection, DatasetEntry* entry) {
  const ComPtr<ISpatialReference> known = std::move(entry->reference);
  entry->reference = ReadSrs(connection, entry->srsId, known);
  // Of two equal references the catalogue's is kept, with its tolerances. If they differ, the
  // tolerances pass only between references of the same kind and linear unit, since 0.001 in
  // metres is another length in feet.
  if (known && SameReference(known, entry->reference)) {
    entry->reference = known;
  } else if (known && known->Kind() == entry->reference->Kind() &&
             known->LinearUnit().factor == entry->reference->LinearUnit().factor) {
    entry->reference = WithTolerances(entry->reference, known->Tolerance());
  }
  // An unreadable reference has a reason and is kept. Only where the file names none do the
  // numbers decide.
  const bool isUnknown = !IsUsable(entry->reference) && ReasonUnreadable(entry->reference).empty();
  if (!isUnknown) return;
  if (MayBeDegrees(connection, *entry)) {
    entry->reference = FindReference(kWgs84);
  } else {
    entry->reference = WithTolerances(MissingReference(connection, entry->tableName), entry->reference->Tolerance());
  }
}

bool NamesReference(SqliteConnection& connection, int32_t srsId) {
  // A definition that cannot be read still counts as named.
  const ComPtr<ISpatialReference> reference = ReadSrs(connection, srsId, nullptr);
  return IsUsable(reference) || !ReasonUnreadable(reference).empty();
}

int32_t WriteSrs(SqliteConnection& connection, ISpatialReference* reference) {
  if (!IsUsable(reference)) return kUndefinedSrs;

  // With a vertical code the reference is sought and stored by its definition instead of its EPSG
  // code.
  const int32_t code = reference->VerticalCode() == 0 ? reference->CurrentCode() : 0;
  const String definition = Wkt1Definition(reference);
  // With a code, organization and code decide, whatever the srs_id. Without one the definition
  // must be the same to the letter, and ids of 0 and below are left out.
  const auto known = connection.QueryValue<int32_t>(
      "SELECT srs_id FROM gpkg_spatial_ref_sys WHERE CASE WHEN ?1 > 0 "
      "THEN upper(organization) = 'EPSG' AND organization_coordsys_id = ?1 ELSE definition = ?2 AND srs_id > 0 END",
      code, definition);
  if (known) return *known;

  // A free EPSG code becomes the id, so 25832 gets 25832. Without a code, a highest id of 4326
  // gives max(100000, 4327) = 100000, and the next such row gets 100001.
  const auto srsId = static_cast<int32_t>(
      QueryNumber(connection,
                  "SELECT CASE WHEN ?1 > 0 AND ?1 NOT IN (SELECT srs_id FROM gpkg_spatial_ref_sys) THEN ?1 "
                  "ELSE (SELECT max(?2, coalesce(max(srs_id), 0) + 1) FROM gpkg_spatial_ref_sys) END",
                  code, kFirstOwnSrs));
  const bool hasWkt2 = HasWkt2Column(connection);
  // Where the table has the newer column, it gets 'undefined' and the WKT stands in `definition`
  // alone. Without a code the row names NONE and its own id.
  connection.Execute(
      Format("INSERT INTO gpkg_spatial_ref_sys(srs_name, srs_id, organization, organization_coordsys_id, definition%s) "
             "VALUES(?, ?, ?, ?, ?%s)",
             hasWkt2 ? ", definition_12_063" : "", hasWkt2 ? ", 'undefined'" : ""),
      reference->Name(), srsId, code > 0 ? "EPSG" : "NONE", code > 0 ? code : srsId, definition);
  return srsId;
}

String ReferenceText(ISpatialReference* reference) {
  String text;
  if (reference) AppendReference(reference, true, &text);
  return text;
}

ComPtr<ISpatialReference> ReferenceOfText(std::string_view text) {
  if (text.empty()) return nullptr;
  // A text that cannot be read costs only what the catalogue adds, since CompleteReference takes
  // null and goes by the file.
  try {
    return ReadReference(Variant(text));
  } catch (const HResultError&) {
    return nullptr;
  }
}

}  // namespace kelvo::schema
