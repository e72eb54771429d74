#include "geodatabase/schema/stored_reference.h"

#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/schema/catalogue.h"
#include "geometry/encoding.h"
#include "geometry/unreadable_reference.h"
#include "json/document.h"

namespace kelvo::schema {
namespace {

constexpr int32_t kUndefinedSrs = -1;
constexpr int32_t kFirstOwnSrs = 100000;

// GeoPackage's extension for references that the old form of WKT cannot hold, such as those with heights.
HRESULT HasWkt2Column(SqliteConnection& connection, bool* has) {
  int32_t count = 0;
  RETURN_IF_FAILED(connection.QueryValue(
      "SELECT count(*) FROM pragma_table_info('gpkg_spatial_ref_sys') WHERE name = 'definition_12_063'", &count));
  *has = count > 0;
  return S_OK;
}

HRESULT ReadWkt2(SqliteConnection& connection, int32_t srsId, String* definition) {
  bool hasWkt2 = false;
  RETURN_IF_FAILED(HasWkt2Column(connection, &hasWkt2));
  if (!hasWkt2) return S_OK;
  return connection.QueryValue("SELECT definition_12_063 FROM gpkg_spatial_ref_sys WHERE srs_id = ?", definition,
                               srsId);
}

HRESULT ReadSrs(SqliteConnection& connection, int32_t srsId, ComPtr<ISpatialReference>* reference) {
  SqliteStatement row;
  RETURN_IF_FAILED(connection.Prepare(
      "SELECT organization, organization_coordsys_id, definition, srs_name FROM gpkg_spatial_ref_sys WHERE srs_id = ?",
      &row, srsId));
  const HRESULT stepped = row.Step();
  RETURN_IF_FAILED(stepped);
  if (stepped == S_OK && srsId != 0 && srsId != kUndefinedSrs) {
    const auto code = static_cast<int32_t>(row.Integer(1));
    if (EqualNoCase(row.Text(0), "EPSG") && FindReference(code, 0, reference->Out()) == S_OK) return S_OK;
    String wkt2;
    RETURN_IF_FAILED(ReadWkt2(connection, srsId, &wkt2));
    const String definition(row.Text(2));
    const bool isDefined =
        ParseReference(wkt2, reference->Out()) == S_OK || ParseReference(definition, reference->Out()) == S_OK;
    const std::optional<ErrorInfo> reason = TakeErrorInfo();
    if (isDefined) return S_OK;
    if (!definition.empty() && !EqualNoCase(definition, "undefined")) {
      *reference = UnreadableReference(String(row.Text(3)), reason ? reason->description : String());
      return S_OK;
    }
  }
  *reference = UnknownReference();
  return S_OK;
}

// Whether all of its numbers could be longitudes and latitudes.
HRESULT LiesOnGlobe(SqliteConnection& connection, const String& table, bool* lies) {
  int32_t found = 0;
  RETURN_IF_FAILED(
      connection.QueryValue("SELECT 1 FROM gpkg_contents WHERE table_name = ? COLLATE NOCASE AND "
                            "min_x >= -360 AND max_x <= 360 AND min_y >= -90 AND max_y <= 90",
                            &found, table));
  *lies = found != 0;
  return S_OK;
}

}  // namespace

HRESULT CompleteReference(SqliteConnection& connection, DatasetEntry* entry) {
  ComPtr<ISpatialReference> stored;
  RETURN_IF_FAILED(ReadSrs(connection, entry->srsId, &stored));
  const bool isUnknown = !IsUsable(stored) && ReasonUnreadable(stored).empty();
  if (!entry->reference || !isUnknown) entry->reference = stored;
  if (!isUnknown || entry->reference->Tolerance() != UnknownReference()->Tolerance()) return S_OK;
  // The usual tolerance of a thousandth would be a hundred metres wide.
  bool liesOnGlobe = false;
  RETURN_IF_FAILED(LiesOnGlobe(connection, entry->tableName, &liesOnGlobe));
  if (!liesOnGlobe) return S_OK;
  ComPtr<ISpatialReference> globe, fine;
  RETURN_IF_FAILED(FindReference(kWgs84, 0, globe.Out()));
  RETURN_IF_FAILED(WithTolerances(entry->reference, globe->Tolerance(), fine.Out()));
  entry->reference = fine;
  return S_OK;
}

HRESULT WriteSrs(SqliteConnection& connection, ISpatialReference* reference, int32_t* srsId) {
  *srsId = kUndefinedSrs;
  if (!IsUsable(reference)) return S_OK;

  const int32_t code = reference->VerticalCode() == 0 ? reference->CurrentCode() : 0;
  const String definition = Wkt1Definition(reference);
  const HRESULT found = connection.QueryValue(
      "SELECT srs_id FROM gpkg_spatial_ref_sys WHERE CASE WHEN ?1 > 0 "
      "THEN upper(organization) = 'EPSG' AND organization_coordsys_id = ?1 ELSE definition = ?2 AND srs_id > 0 END",
      srsId, code, definition);
  if (found != S_FALSE) return found;

  RETURN_IF_FAILED(
      connection.QueryValue("SELECT CASE WHEN ?1 > 0 AND ?1 NOT IN (SELECT srs_id FROM gpkg_spatial_ref_sys) THEN ?1 "
                            "ELSE (SELECT max(?2, coalesce(max(srs_id), 0) + 1) FROM gpkg_spatial_ref_sys) END",
                            srsId, code, kFirstOwnSrs));
  bool hasWkt2 = false;
  RETURN_IF_FAILED(HasWkt2Column(connection, &hasWkt2));
  return connection.Execute(
      Format("INSERT INTO gpkg_spatial_ref_sys(srs_name, srs_id, organization, organization_coordsys_id, definition%s) "
             "VALUES(?, ?, ?, ?, ?%s)",
             hasWkt2 ? ", definition_12_063" : "", hasWkt2 ? ", 'undefined'" : ""),
      reference->Name(), *srsId, code > 0 ? "EPSG" : "NONE", code > 0 ? code : *srsId, definition);
}

String ReferenceText(ISpatialReference* reference) {
  String text;
  if (reference) AppendReference(reference, true, &text);
  return text;
}

ComPtr<ISpatialReference> ReferenceOfText(std::string_view text) {
  ComPtr<IJSONObject> json;
  ComPtr<ISpatialReference> reference;
  if (text.empty()) return nullptr;
  if (Failed(ParseJSON(text, json.Out())) || Failed(ReadReference(json, reference.Out()))) ClearErrorInfo();
  return reference;
}

}  // namespace kelvo::schema
