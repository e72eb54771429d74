/*
 * Fills the tables of the sample town with rows whose random choices repeat from run to run.
 * AddRows hands one Builder through three shifts, each under its own user and in its own edit:
 * Survey stores land, streets, owners, buildings and places, PlantTrees the trees, and Inspect
 * goes back over those trees. Builder keeps the owner and tree rows between steps, so the shifts
 * cannot change places. At and From turn distances and bearings into coordinates, which Trace,
 * Blob and Sector string together for Line and Polygon.
 */
#include <cmath>
#include <numbers>
#include <random>

#include "base/caller.h"
#include "base/text.h"
#include "geodatabase/attachments.h"
#include "geodatabase/work.h"
#include "town.h"

// Lindwell grew in rings round its market, so places are given by distance and compass bearing from the well there.
namespace kelvo::town {
namespace {

using Values = std::initializer_list<std::pair<std::string_view, Variant>>;
using Vertices = std::vector<Vertex>;

constexpr Vertex kWell = {566400, 5889300};
constexpr double kDegree = std::numbers::pi / 180;

struct RingStreet {
  const char* name;
  double radius;
  int housesPerBlock;
};
constexpr RingStreet kRings[] = {{"Market Round", 48, 2}, {"Weavers' Ring", 120, 4}, {"Old Wall", 195, 6}};

// One every 60 degrees, from north on.
constexpr const char* kSpokes[] = {"North Road", "Orchard Lane", "Mill Road", "Heron Lane", "West Road", "Pine Lane"};

struct Place {
  const char *name, *category, *description;
  int32_t rating, year;
  double distance, bearing;
};
// The distances 62, 134 and 209 are a ring's radius plus 14. House fronts lie 7 m outside the ring
// and houses are at least 14 m deep, so these places fall behind a front and not on the street.
// AddPlaces also addresses two entries by row id, so new ones belong at the end.
constexpr Place kPlaces[] = {
    {"The Lime Well", "sight", "The well under the lime trees that gave the town its name.", 5, 1288, 0, 0},
    {"Town Hall", "civic", "Built round a courtyard; the council meets on Thursdays.", 4, 1612, 64, 30},
    {"Crust & Crumb", "food", "Bakery known for its rye bread and apple cake.", 5, 1954, 62, 105},
    {"Café Mühlrad", "food", "Coffee and cake on the way to the mill.", 4, 1998, 134, 128},
    {"The Grey Heron", "food", "Inn with a garden and six rooms.", 4, 1871, 209, 174},
    {"Pages", "shop", "New and second-hand books, and maps.", 5, 2009, 62, 225},
    {"Nail & Twine", "shop", "Tools, seeds and everything else.", 3, 1932, 134, 248},
    {"Library", "civic", "Reading room and town archive.", 4, 1905, 62, 315},
    {"School", "civic", "Four classes and a bell.", 4, 1899, 134, 352},
    {"Old Mill", "sight", "A water mill that still grinds on Saturdays.", 5, 1740, 395, 122},
    {"Bandstand", "sight", "Concerts on summer evenings.", 3, 1923, 290, 272},
    {"Heron Island", "sight", "Reached by rowing boat; closed while the herons nest.", 4, 1967, 372, 205},
};

constexpr const char* kOwners[] = {"Town of Lindwell", "Weavers' Housing Society", "Ada Fernhollow", "Bram Oakwhistle",
                                   "Cora Thistledew",  "Jörn Quellmoor",           "Ines d'Orvel",   "Milo Wrenfield"};

constexpr std::string_view kWellDrawing =
    R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 120 120"><rect width="120" height="120" fill="#e8f1f5"/>)"
    R"(<circle cx="92" cy="44" r="26" fill="#7fb069"/><path d="M92 60v44" stroke="#6b4f35" stroke-width="5"/>)"
    R"(<path d="M26 78V46M62 78V46" stroke="#6b4f35" stroke-width="4"/><path d="M16 48 44 26l28 22z" fill="#c8553d"/>)"
    R"(<rect x="20" y="76" width="48" height="28" rx="3" fill="#a9a39a"/><path d="M0 104h120v16H0z" fill="#cdbf9f"/></svg>)";

// Bearings run clockwise from north, hence sine for x and cosine for y: distance 10 at bearing 90
// adds 10 to x and, once rounded, nothing to y.
Vertex From(const Vertex& centre, double distance, double bearing) {
  const auto toCentimetres = [](double metres) { return std::round(metres * 100) / 100; };
  return {toCentimetres(centre.x + distance * std::sin(bearing * kDegree)),
          toCentimetres(centre.y + distance * std::cos(bearing * kDegree))};
}

// The rings are a little out of round and the spokes a little bent, as in any grown town.
Vertex At(double distance, double bearing) {
  // The two waves change the distance by at most 7.5 percent, and the bend is at most 5 degrees.
  // Both depend on the arguments alone, so streets, houses and trees placed through At warp alike.
  // Distance 0 gives the well itself.
  const double bulge = 1 + 0.05 * std::sin(2 * bearing * kDegree + 1) + 0.025 * std::sin(3 * bearing * kDegree);
  return From(kWell, distance * bulge, bearing + 5 * std::sin(distance / 110));
}

template <class Position>
Vertices Trace(int steps, Position position) {
  Vertices vertices;
  // Both ends count, so 24 steps give 25 vertices. The last value is exactly 1, which callers that
  // close a ring test for.
  for (int i = 0; i <= steps; ++i) vertices.push_back(position(1.0 * i / steps));
  return vertices;
}

// Counter-clockwise, like all rings here.
Vertices Blob(const Vertex& centre, double radius) {
  return Trace(36, [&](double t) {
    // At the end the bearing goes back to 0, since the computed sine of -360 degrees is not
    // exactly 0. The last vertex thus equals the first and the ring closes. Falling bearings make
    // it counter-clockwise.
    const double bearing = t == 1 ? 0 : -360 * t, angle = bearing * kDegree;
    return From(centre, radius * (1 + 0.13 * std::sin(2 * angle + radius) + 0.07 * std::sin(3 * angle)), bearing);
  });
}

// Goes out along the inner arc and back along the outer one, which is counter-clockwise as long as
// `from` is less than `to` and `inner` less than `outer`. One step gives a house with four
// corners: 5 vertices, the last repeating the first.
Vertices Sector(double inner, double outer, double from, double to, int steps) {
  Vertices ring = Trace(steps, [&](double t) { return At(inner, std::lerp(from, to, t)); });
  for (const Vertex& vertex : Trace(steps, [&](double t) { return At(outer, std::lerp(to, from, t)); }))
    ring.push_back(vertex);
  ring.push_back(ring.front());
  return ring;
}

Shape Line(const Vertices& vertices) {
  Shape line;
  line.type = GeometryType::Polyline;
  for (const Vertex& vertex : vertices) line.AddVertex(vertex);
  return line;
}

Shape Polygon(const Vertices& outline, const Vertices& hole = {}) {
  Shape polygon;
  polygon.type = GeometryType::Polygon;
  polygon.StartPart(PartKind::outerRing);
  for (const Vertex& vertex : outline) polygon.AddVertex(vertex);
  if (!hole.empty()) polygon.StartPart(PartKind::hole);
  // The hole comes in counter-clockwise like the outline, so it is walked backwards to run against
  // the outer ring.
  for (auto vertex = hole.rbegin(); vertex != hole.rend(); ++vertex) polygon.AddVertex(*vertex);
  return polygon;
}

Variant Day(int32_t year, int32_t month, int32_t day) {
  return Variant::FromDate(FromCalendar({year, month, day, 0, 0, 0, 0}));
}

void Store(IRow* row, Values values) {
  for (const auto& [name, value] : values) row->PutValue(row->GetFields().Find(name), value);
  row->Store();
}

ComPtr<IRow> Insert(ITable* table, const Shape& shape, Values values, int32_t subtype = 0) {
  ComPtr<IRow> row = table->CreateRow();
  // With subtype 0 the row stays as CreateRow made it. Reset comes first so that it cannot touch a
  // shape or value already put.
  if (subtype != 0) row->Reset(subtype);
  if (!shape.IsEmpty()) row->PutShape(shape);
  Store(row, values);
  return row;
}

Variant GlobalIdOf(IRow* row) { return row->GetValue(row->GetFields().Find("global_id")); }

// Keeps what the shifts share. One generator feeds houses, tree sizes and inspection days in turn,
// so an added draw or a changed order of calls shifts the numbers that follow.
class Builder {
 public:
  explicit Builder(const Classes& classes) : m_classes(classes) {}

  void Survey() {
    AddLand();
    AddStreets();
    // Owners come before the blocks because AddBlock finds them in m_owners by their place in
    // kOwners.
    for (const char* name : kOwners) {
      const String email = Format("owner%d@lindwell.example", m_owners.size() + 1);
      m_owners.push_back(Insert(m_classes.owners, {}, {{"name", name}, {"email", email}}));
    }
    for (const RingStreet& ring : kRings) {
      for (int block = 0; block < 6; ++block) AddBlock(ring, block);
    }
    AddPlaces();
  }

  void PlantTrees() {
    for (int bearing = 30; bearing < 360; bearing += 60) AddTree(At(24, bearing), kBroadleaf, "lime", 24);
    for (int distance = 240; distance <= 420; distance += 30) {
      // North Road runs at bearing 0. Dividing by the distance keeps both rows parallel to it: 2.2
      // degrees at 240 m and 1.2 degrees at 420 m are both about 9 m.
      for (int side : {-1, 1}) AddTree(At(distance, side * 520.0 / distance), kBroadleaf, "oak", 18);
    }
    const char* fruits[] = {"apple", "pear", "cherry"};
    for (int row = 0; row < 3; ++row) {
      for (int bearing = 20; bearing <= 50; bearing += 6)
        AddTree(At(265 + 30 * row, bearing), kFruitTree, fruits[row], 6);
    }
    for (int i = 0; i < 21; ++i) {
      // Turning by 137.5 degrees while the distance grows with the root spreads the trees evenly.
      // The outermost stands 13 * sqrt(20) = 58 m from the centre, inside the copse, whose outline
      // stays at least 64 m out.
      AddTree(From(At(335, 328), 13 * std::sqrt(i), 137.5 * i), kConifer, i % 5 == 4 ? "yew" : "pine", 20);
    }
    for (int bearing = 0; bearing < 360; bearing += 60)
      AddTree(From(At(335, 268), 36, bearing), kBroadleaf, "willow", 12);
  }

  // Edits of a later moment, so that the history has something to tell.
  void Inspect() {
    // Takes the six limes one by one and from place 6 on every seventh tree: 6, 13, 20 and so on
    // to 62. Of these, 2, 6, 34 and 62 leave a remainder of 2 and get a second inspection.
    for (size_t i = 0; i < m_trees.size(); i += i < 6 ? 1 : 7) {
      const bool needsCare = i % 4 == 2;
      const Variant tree = GlobalIdOf(m_trees[i]);
      Insert(m_classes.inspections, {},
             {{"tree", tree},
              {"inspected", Day(2024, 4, Between(2, 28))},
              {"condition", needsCare ? 2 : 1},
              {"note", needsCare ? Variant("Dead branches in the crown.") : Variant::Null()}});
      if (!needsCare) continue;
      Insert(m_classes.inspections, {}, {{"tree", tree}, {"inspected", Day(2024, 10, 14)}, {"note", "Crown pruned."}});
    }
    // Place 2 is one of the limes pruned above. The last willow, at place 64, was not inspected,
    // so no inspection names the deleted tree.
    Store(m_trees[2], {{"height", 19.5}});
    m_trees.back()->Delete();
  }

 private:
  // The standard fixes this generator's numbers, but not those of its distributions.
  int32_t Between(int32_t low, int32_t high) { return low + static_cast<int32_t>(m_random() % (high - low + 1)); }

  void AddLand() {
    const auto add = [&](const char* name, const char* cover, const Shape& shape) {
      Insert(m_classes.land, shape, {{"name", name}, {"cover", cover}});
    };
    // Pond and island are built once and used both as a hole and as an area, so that the two
    // outlines match vertex for vertex.
    const Vertices pond = Blob(At(335, 268), 24), island = Blob(At(372, 205), 21);
    add("Market", "square", Polygon(Trace(36, [](double t) { return At(42, t == 1 ? 0 : -360 * t); })));
    add("West Park", "park", Polygon(Sector(235, 395, 246, 294, 12), pond));
    add("Duck Pond", "water", Polygon(pond));
    add("Heron Lake", "water", Polygon(Blob(At(360, 208), 92), island));
    add("Heron Island", "wood", Polygon(island));
    add("Pine Copse", "wood", Polygon(Blob(At(335, 328), 80)));
    add("Old Orchard", "orchard", Polygon(Sector(245, 345, 14, 55, 10)));
    add("Mill Pond", "water", Polygon(Blob(At(385, 131), 40)));
  }

  void AddStreets() {
    const auto add = [&](const char* name, StreetKind kind, const Vertices& vertices) {
      Insert(m_classes.streets, Line(vertices), {{"name", name}}, kind);
    };
    for (const RingStreet& ring : kRings) {
      add(ring.name, kLane, Trace(72, [&](double t) { return At(ring.radius, t == 1 ? 0 : 360 * t); }));
    }
    for (int i = 0; i < 6; ++i) {
      const bool isMain = i % 2 == 0;
      add(kSpokes[i], isMain ? kMainRoad : kLane,
          Trace(24, [&](double t) { return At(std::lerp(kRings[0].radius, isMain ? 480 : 380, t), 60 * i); }));
    }
    add("Park Walk", kFootpath, Trace(24, [](double t) { return At(270 + 10 * std::sin(9 * t), 240 + 60 * t); }));
    add("Miller's Path", kFootpath, Trace(24, [](double t) { return At(290 + 14 * std::sin(7 * t), 120 + 60 * t); }));
  }

  // The houses on the outer side of a ring, between two spokes.
  void AddBlock(const RingStreet& ring, int block) {
    // Keeps 6 m along the ring free at each spoke, turned into degrees. On Market Round that is 6
    // / 48 = 0.125 radians or 7.16 degrees, so block 1 runs from 67.16 to 112.84.
    const double gap = 6 / ring.radius / kDegree, first = 60 * block + gap, last = 60 * block + 60 - gap;
    const double front = ring.radius + 7;
    // Compares addresses, so the ring must come by reference from kRings, with the market ring
    // first. The hall fills its block and returns before a number is drawn.
    if (&ring == kRings && block == 0) {
      const Shape hall = Polygon(Sector(front, 104, first, last, 4), Sector(front + 16, 92, first + 12, last - 12, 4));
      Own(Insert(m_classes.buildings, hall,
                 {{"address", "1 Market Round"}, {"use", 3}, {"floors", 3}, {"residents", 0}, {"year_built", 1612}}),
          0);
      return;
    }
    const double width = (last - first) / ring.housesPerBlock;
    for (int i = 0; i < ring.housesPerBlock; ++i) {
      const int32_t depth = Between(14, 22), floors = Between(1, 3), year = Between(0, 120), owner = Between(1, 7);
      // Three of 3 * housesPerBlock + 1 outcomes make a business: 3 in 7 on Market Round, but 3 in
      // 19 on the Old Wall.
      const bool isBusiness = Between(0, 3 * ring.housesPerBlock) < 3;
      const double from = first + width * i;
      const auto house =
          Insert(m_classes.buildings, Polygon(Sector(front, front + depth, from + gap / 4, from + width - gap / 4, 1)),
                 {{"address", Format("%d %s", block * ring.housesPerBlock + i + 1, ring.name)},
                  {"use", isBusiness ? 2 : 1},
                  {"floors", floors},
                  {"residents", isBusiness ? 0 : 2 * floors + i % 3},
                  {"year_built", 1600 + static_cast<int32_t>(ring.radius) + year}});
      Own(house, owner);
      // A house of three floors has a second owner. The formula moves on by one within 1 to 7, so
      // 3 gives 4 and 7 gives 1, never the same owner and never the town at 0.
      if (floors == 3) Own(house, owner % 7 + 1);
    }
  }

  void Own(IRow* building, int owner) {
    Insert(m_classes.ownership, {}, {{"building", GlobalIdOf(building)}, {"owner", GlobalIdOf(m_owners[owner])}});
  }

  void AddPlaces() {
    for (const Place& place : kPlaces) {
      Insert(m_classes.places, PointShape(At(place.distance, place.bearing)),
             {{"name", place.name},
              {"category", place.category},
              {"description", place.description},
              {"rating", place.rating},
              {"opened", Day(place.year, 5, 1)}});
    }
    // Attach takes row ids, which here count on the places being numbered from 1 in the order of
    // kPlaces: 1 is The Lime Well, 3 is Crust & Crumb.
    Attach(1, "well.svg", "image/svg+xml", "drawing", kWellDrawing);
    Attach(1, "legend.txt", "text/plain", "history", "Whoever drinks here under the flowering limes will come back.\n");
    Attach(3, "prices.csv", "text/csv", "menu,prices", "item,price\nRye bread,4.20\nApple cake,3.10\n");
  }

  void Attach(int64_t place, const char* name, const char* type, const char* keywords, std::string_view data) {
    Attachment file;
    file.name = name;
    file.contentType = type;
    file.keywords = keywords;
    file.data = data;
    m_classes.places->GetAttachments()->Add(place, file);
  }

  void AddTree(const Vertex& position, TreeKind kind, const char* species, double usualHeight) {
    // One draw sets both height and age, so taller trees are older: a lime at 70 percent is 16.8 m
    // high and planted in 1990, at 120 percent 28.8 m and 1940.
    const int32_t percent = Between(70, 120);
    m_trees.push_back(Insert(m_classes.trees, PointShape(position),
                             {{"species", species},
                              {"height", std::round(usualHeight * percent / 10) / 10},
                              {"planted", Day(2060 - percent, 11, 15)}},
                             kind));
  }

  const Classes& m_classes;
  // Starts from its default seed. The first number, 48271, goes to the depth of a house: 14 +
  // 48271 % 9 = 18.
  std::minstd_rand m_random;
  std::vector<ComPtr<IRow>> m_owners, m_trees;
};

}  // namespace

void AddRows(IWorkspace* workspace, const Classes& classes) {
  const std::pair<const char*, void (Builder::*)()> shifts[] = {
      {"surveyor", &Builder::Survey}, {"gardener", &Builder::PlantTrees}, {"forester", &Builder::Inspect}};
  // Lives outside the loop, since Inspect needs the trees that PlantTrees stored.
  Builder builder(classes);
  for (const auto& [user, work] : shifts) {
    Caller caller;
    caller.user = user;
    SetCaller(caller);
    EditGuard edit(workspace);
    edit.Start();
    (builder.*work)();
    edit.Commit();
  }
}

}  // namespace kelvo::town
