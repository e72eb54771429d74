/*
 * Fills the sample cadastre with a record, corner points, boundary lines and parcel seeds, then
 * has the parcel fabric build the parcels and validates its topology. The constant tables hold the
 * survey in local metres, and OnMap and Corner shift them to map coordinates. AddRows runs
 * everything in one edit; the record goes in first, because its global id is written into all
 * later rows, and the building waits until lines and seeds are stored.
 */
#include <cmath>
#include <numbers>

#include "cadastre.h"
#include "geodatabase/work.h"
#include "geometry/linework.h"
#include "geometry/measure.h"
#include "networks/parcel_operations.h"
#include "networks/topology.h"
#include "networks/windows.h"

namespace kelvo::cadastre {
namespace {

using namespace parcelColumns;

constexpr Vertex kOrigin = {566'000, 5'890'000};
constexpr int32_t kSquareMetres = 109404;

// In metres from the origin. The fixed ones are boundary stones of the state survey.
constexpr struct {
  // Corner finds a row by its letter's distance from 'A', so the rows must run alphabetically
  // without gaps: 'C' is row 2, at {70, 0}.
  const char* name;
  Vertex place;
  bool isFixed;
} kCorners[] = {{"A", {0, 0}, true},   {"B", {40, 0}, false},  {"C", {70, 0}, false},  {"D", {120, 0}, true},
                {"E", {0, 50}, false}, {"F", {40, 54}, false}, {"G", {74, 57}, false}, {"H", {120, 60}, true}};
// From corner to corner.
constexpr std::string_view kLines[] = {"AB", "BC", "CD", "EF", "FG", "GH", "AE", "BF", "CG", "DH"};
constexpr struct {
  const char *name, *owner;
  Vertex inside;
  // The area on record, which need not equal the one that the corners enclose: 101 encloses
  // exactly 2080, but 102 encloses 1773 against a stated 1780.
  double statedArea;
} kParcels[] = {
    {"101", "Anna Weide", {20, 25}, 2080}, {"102", "Anna Weide", {55, 25}, 1780}, {"103", "Parish", {95, 25}, 2800}};

Vertex OnMap(const Vertex& place) { return {kOrigin.x + place.x, kOrigin.y + place.y}; }
Vertex Corner(char name) { return OnMap(kCorners[name - 'A'].place); }

using Values = std::vector<std::pair<std::string_view, Variant>>;

ComPtr<IRow> Add(ITable* table, const Shape& shape, const Values& values) {
  ComPtr<IRow> row = table->CreateRow();
  // The record has no geometry and passes an empty shape, so nothing is put for it.
  if (!shape.IsEmpty()) row->PutShape(shape);
  for (const auto& [field, value] : values) PutInto(row, field, value);
  row->Store();
  return row;
}

// Measured to the centimetre and to a thousandth of a degree.
void AddLine(ITable* lines, const Vertex& from, const Vertex& to, const Variant& record) {
  Shape line{.type = GeometryType::Polyline};
  line.AddVertex(from);
  line.AddVertex(to);
  // Turns an angle counted from east into a bearing counted clockwise from north. EF rises 4 m
  // over 40 m, an angle of 5.711 degrees, and is stored as 84.289 with a distance of 40.2.
  const double bearing = 90 - Angle(line) * 180 / std::numbers::pi;
  Add(lines, line,
      {{kDirection, std::round(bearing * 1000) / 1000},
       {kDistance, std::round(Distance(from, to) * 100) / 100},
       {kCreatedByRecord, record}});
}

void AddSeeds(ITable* parcels, const Variant& record) {
  for (const auto& parcel : kParcels) {
    const Vertex place = OnMap(parcel.inside);
    // A square of one metre marks the parcel's place: for 101 it runs from 566020, 5890025 to
    // 566021, 5890026. The inner point must lie within the parcel's lines.
    Add(parcels, PolygonShape({place.x, place.y, place.x + 1, place.y + 1}),
        {{kName, parcel.name},
         {"owner", parcel.owner},
         {kIsSeed, 1},
         {kStatedArea, parcel.statedArea},
         {kStatedAreaUnit, kSquareMetres},
         {kCreatedByRecord, record}});
  }
}

}  // namespace

void AddRows(IWorkspace* workspace) {
  const auto open = [&](std::string_view name) { return workspace->OpenTable(name); };
  EditGuard edit(workspace);
  edit.Start();
  const Variant record = ValueIn(Add(open("cadastre_records"), {}, {{kName, "Field map of 1954"}}), "global_id");
  for (const auto& corner : kCorners) {
    Add(open("cadastre_points"), PointShape(OnMap(corner.place)),
        {{kName, corner.name}, {kIsFixed, corner.isFixed ? 1 : 0}, {kCreatedByRecord, record}});
  }
  for (const std::string_view line : kLines) AddLine(open("parcels_lines"), Corner(line[0]), Corner(line[1]), record);
  AddSeeds(open("parcels"), record);

  const ComPtr<IControllerDataset> fabric = FindController(open("parcels"), DatasetType::ParcelFabric);
  parcels::Edit(query<IParcelFabric>(fabric),
                [](const parcels::Ledger& ledger) { parcels::Build(ledger, nullptr, kNullGuid); });
  const ComPtr<ITopology> topology = fabric->GetTopology();
  topology->Validate({});
  // Rows, built parcels and validation are committed together, as the last step.
  edit.Commit();
}

}  // namespace kelvo::cadastre
