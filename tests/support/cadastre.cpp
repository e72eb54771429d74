/*
 * Sets up a small parcel fabric and gives tests short ways to survey, change and read it.
 * Coordinates come in metres and are placed on a Ground before they are stored or compared. Most
 * lookups go by a condition on the rows and give back references of global id and table, which the
 * other methods take. Edits of the fabric need the unit of work that Cadastre starts.
 */
#include "support/cadastre.h"

#include "base/text.h"
#include "geometry/linework.h"
#include "geometry/measure.h"
#include "networks/windows.h"

namespace kelvo::test {
namespace {

// %1 is the code of the spatial reference, and %2 tells whether the polygons have heights.
constexpr std::string_view kPlan = R"({"history": "branches", "spatialReference": %1, "tables": [
    {"name": "tax", "geometry": "Polygon", "z": %2, "attachments": true, "tracking": true, "fields": [{"name": "owner", "type": "String"}]},
    {"name": "lots", "geometry": "Polygon", "z": %2,
     "fields": [{"name": "owner", "type": "String"}, {"name": "deed", "type": "String"}, {"name": "use", "type": "Integer"},
                {"name": "surveyed", "type": "Date"}],
     "subtypes": {"field": "use", "default": 1, "codes": [{"code": 1, "name": "Home"}, {"code": 2, "name": "Shop"}]}}],
    "fabrics": [{"name": "land", "parcelTypes": ["tax", "lots"]}]})";

String Naming(const ParcelReference& feature) { return Format("global_id = '%s'", feature.id); }

}  // namespace

// The fabric is the controller of its tables, so any version that can open "tax" leads to it.
CadastreView::CadastreView(const Ground& ground, const ComPtr<IWorkspace>& version) : ground(ground), version(version) {
  const ComPtr<IControllerDataset> controller = FindController(Open("tax"), DatasetType::ParcelFabric);
  fabric = query<IParcelFabric>(controller);
}

Guid CadastreView::NewRecord() const {
  const auto records = Open("land_records");
  return GuidOf(ValueOf(records, Insert(records, {}), "global_id").Text()).value();
}

// Looks the new row up by its object id, which replaces the usual condition of Find, so the row is
// found even if `values` retire it.
ParcelReference CadastreView::Add(std::string_view table, const Variant& shape, Values values) const {
  values.emplace_back("shape", AsValue(ground.Place(test::ShapeOf(shape))));
  return Find(table, Format("object_id = %d", Insert(Open(table), values))).front();
}

// A neighbour shares its side: after Corners(0, 0, 10, 10), a survey of Corners(10, 0, 20, 10)
// adds three lines, as the one at x = 10 is there.
ParcelReference CadastreView::Survey(std::string_view type, const Vertices& corners, const Values& values) const {
  const String lines = Format("%s_lines", type);
  Linework present(Reference(ground.code)->Tolerance().xy);
  for (const Shape& line : ShapesIn(Open(lines), "RetiredByRecord IS NULL")) present.Add(line);
  for (size_t i = 0; i < corners.size(); ++i) {
    // The remainder closes the ring: with four corners the last side runs from corner 3 to corner
    // 0.
    const Variant side = Line({corners[i], corners[(i + 1) % corners.size()]});
    if (!present.Uncovered(ground.Place(test::ShapeOf(side))).empty()) Add(lines, side);
  }
  Edit(parcels::Build, nullptr, kNullGuid);
  // Takes the last row for the new parcel, so Build should have only this one to make.
  const ParcelReference parcel = Find(type).back();
  Set(parcel, values);
  return parcel;
}

Parcels CadastreView::Find(std::string_view table, std::string_view where) const {
  Parcels found;
  for (const String& id : Rows(Open(table), "global_id", where)) found.push_back({GuidOf(id).value(), String(table)});
  return found;
}

// Allows a centimetre, in the units of the ground. The first match wins, so a place on a shared
// side gives whichever parcel comes first.
ParcelReference CadastreView::At(std::string_view table, double x, double y) const {
  const Shape place = ground.Place(test::ShapeOf(Point(x, y)));
  for (const ParcelReference& feature : Find(table)) {
    if (Distance(ShapeOf(feature), place) < 0.01 * ground.unitsOfMetre) return feature;
  }
  throw std::runtime_error(Format("%s has nothing at %g %g", table, x, y));
}

Shape CadastreView::ShapeOf(const ParcelReference& feature) const {
  return ShapesIn(Open(feature.layer), Naming(feature)).at(0);
}

// Update wants an object id, so the global id is translated first; at(0) throws if the row is
// gone.
void CadastreView::Set(const ParcelReference& feature, const Values& values) const {
  const auto table = Open(feature.layer);
  Update(table, std::stoll(Rows(table, "object_id", Naming(feature)).at(0)), values);
}

std::vector<String> CadastreView::Current(std::string_view table, std::string_view fields) const {
  return Rows(Open(table), fields, "RetiredByRecord IS NULL");
}

// Has no condition, so retired rows count too. Two results can be compared to see whether an
// operation changed anything.
std::vector<String> CadastreView::Everything() const {
  std::vector<String> rows;
  for (const char* table : {"tax", "tax_lines", "lots", "lots_lines", "land_points"}) {
    std::ranges::copy(Rows(Open(table), "global_id, shape, CreatedByRecord, RetiredByRecord"),
                      std::back_inserter(rows));
  }
  return rows;
}

// The geodatabase is the first base because the view opens its tables from Get(). The unit starts
// before NewRecord, which already inserts a row.
Cadastre::Cadastre(const Ground& ground)
    : PlannedGeodatabase(Format(kPlan, ground.code, ground.slope != 0 ? "true" : "false")),
      CadastreView(ground, Get()),
      unit(Get()) {
  unit.Start();
  record = NewRecord();
}

}  // namespace kelvo::test
