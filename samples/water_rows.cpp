/*
 * Stores the features of a small water network and then joins some of them. Add turns each entry
 * of kFeatures into a row, with a shape that suits its table, and Connect links rows by the fixed
 * global ids that IdOf makes from their numbers. The features must therefore be stored first.
 */
#include "base/text.h"
#include "networks/network.h"
#include "networks/windows.h"
#include "water.h"

namespace kelvo::water {
namespace {

// Places are metres east and north of the town's well.
constexpr Vertex kWell = {566400, 5889300};

// The last digits of a global id, so that the guide can name it.
enum Number { kTowerValve = 1, kMarketValve, kSchoolMeter, kFlatsMeters, kMain, kMillRoad, kNorthRoad };

struct Feature {
  const char *table, *name;
  int number;  // 0: any global id
  std::vector<Vertex> places;
  int32_t units = 0;
};

const Feature kFeatures[] = {
    {"valves", "Tower valve", kTowerValve, {{-260, 40}}},
    {"valves", "Market valve", kMarketValve, {{0, 0}}},
    {"meters", "School", kSchoolMeter, {{-15, 130}}, 1},
    {"meters", "Weavers' flats", kFlatsMeters, {{105, -60}}, 10},
    {"pipes", "Main", kMain, {{-260, 40}, {-120, 10}, {0, 0}}},
    {"pipes", "Mill Road", kMillRoad, {{0, 0}, {50, -25}, {105, -60}}},
    {"pipes", "North Road", kNorthRoad, {{0, 0}, {0, 70}, {-15, 130}}},
    {"zones", "Upper town", 0, {{-300, -200}, {-60, 200}}},
    {"zones", "Lower town", 0, {{-60, -200}, {200, 200}}},
    {"territory", "Lindwell", 0, {{-400, -400}, {400, 400}}},
};

// Pads the number to the last twelve digits, so kSchoolMeter, 3, ends in 000000000003. Numbers
// start at 1, which leaves 0 free for features without a fixed id.
Guid IdOf(int number) { return *GuidOf(Format("00000000-0000-0000-0000-%012d", number)); }

// An area is given by two corners.
Shape ShapeOf(const Feature& feature, GeometryType type) {
  // Points keep their type, while lines and areas are both gathered as a polyline. For an area
  // only its bounds count, so Upper town becomes the rectangle from -300, -200 to -60, 200.
  Shape shape{.type = type == GeometryType::Point ? type : GeometryType::Polyline};
  for (const Vertex& place : feature.places) shape.AddVertex({kWell.x + place.x, kWell.y + place.y});
  return type == GeometryType::Polygon ? PolygonShape(shape.Bounds()) : shape;
}

void Add(IWorkspace* workspace, const Feature& feature) {
  const auto table = query<IFeatureClass>(workspace->OpenTable(feature.table));
  const ComPtr<IRow> row = table->CreateRow();
  row->PutShape(ShapeOf(feature, table->ShapeType()));
  PutInto(row, "name", feature.name);
  if (feature.number > 0) PutInto(row, "global_id", GuidText(IdOf(feature.number)));
  // Units count from 1, so the flats get 1 to 10. Features with 0 units leave both fields alone.
  if (feature.units > 0) {
    PutInto(row, "FIRSTUNIT", 1);
    PutInto(row, "LASTUNIT", feature.units);
  }
  row->Store();
}

// North Road is left for the reader of the guide to connect.
void Connect(INetwork* network) {
  constexpr int32_t kValves = 1, kMeters = 2, kPipes = 3, kIn = 1, kOut = 2;
  const auto joint = [](AssociationEnd from, int pipe) {
    return Association{.type = AssociationType::Connectivity, .from = from, .to = {IdOf(pipe), kPipes}};
  };
  // Main meets the market valve at kIn and Mill Road meets it at kOut, so the way from the tower
  // valve to the flats leads through that valve.
  const Association joints[] = {
      joint({IdOf(kTowerValve), kValves, kOut}, kMain),
      joint({IdOf(kMarketValve), kValves, kIn}, kMain),
      joint({IdOf(kMarketValve), kValves, kOut}, kMillRoad),
      joint({IdOf(kFlatsMeters), kMeters}, kMillRoad),
  };
  network->AddAssociations(joints, true);
}

}  // namespace

void AddRows(IWorkspace* workspace) {
  for (const Feature& feature : kFeatures) Add(workspace, feature);
  Connect(query<INetwork>(workspace->OpenDataset(DatasetType::UtilityNetwork, "water")));
}

}  // namespace kelvo::water
