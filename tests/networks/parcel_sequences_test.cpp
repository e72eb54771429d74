#include <cmath>
#include <map>
#include <numbers>

#include "../geodatabase/version_helpers.h"
#include "base/text.h"
#include "geometry/areas.h"
#include "geometry/linework.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "networks/parcels/new_parcels.h"
#include "networks/windows.h"
#include "support/cadastre.h"
#include "support/seed.h"

// No land is lost and none is made, whatever is done with it.
namespace kelvo::test {
namespace {

using ::testing::IsEmpty;

constexpr int kSteps = 25, kDaysOfClerks = 8;

Shape Outline() { return ShapeOf(Polygon({{{0, 0}, {170, 23}, {201, 160}, {97, 118}, {-14, 183}}})); }

// A concave estate, in parcels cut on slanting sides.
class CutUpLand : public Cadastre {
 public:
  CutUpLand(const Ground& ground, std::mt19937& random) : Cadastre(ground) {
    for (const Shape& piece : CutUp(Outline(), 9, random)) {
      for (const Shape& side : SegmentsOf(piece)) Add("tax_lines", AsValue(side));
    }
    Edit(parcels::Build, nullptr, record);
    std::uniform_real_distribution areas(1000.0, 3000.0);
    for (const ParcelReference& parcel : Find("tax")) Set(parcel, Stated(areas(random)));
  }
};

// The things that happen to it, in one version.
class Estate {
 public:
  Estate(CadastreView& land, std::mt19937& random)
      : m_land(land), m_random(random), m_outline(land.ground.Place(Outline())), m_stated(StatedSum()) {}

  // Gives what it did.
  String Step() {
    constexpr std::pair<const char*, void (Estate::*)()> kEvents[] = {{"merge", &Estate::Merge},
                                                                      {"merge", &Estate::Merge},
                                                                      {"clip", &Estate::Clip},
                                                                      {"clip", &Estate::Clip},
                                                                      {"graze", &Estate::Graze},
                                                                      {"graze", &Estate::Graze},
                                                                      {"transfer", &Estate::Transfer},
                                                                      {"change type", &Estate::ChangeType},
                                                                      {"copy lines", &Estate::CopyLines},
                                                                      {"split lines", &Estate::Split},
                                                                      {"retire and revive", &Estate::Revive}};
    const auto& [name, event] = kEvents[m_random() % std::size(kEvents)];
    StartOperation();
    m_land.record = m_land.NewRecord();
    SCOPED_TRACE(name);
    (this->*event)();
    m_work->StopOperation();
    return name;
  }

  void Judge() {
    std::vector<Shape> shapes;
    double sum = 0;
    for (const ParcelReference& parcel : All()) sum += Area(shapes.emplace_back(m_land.ShapeOf(parcel)));
    for (const Shape& shape : shapes) JudgeHeights(shape);
    for (Shape& shape : shapes) shape = AsChords(std::move(shape));
    const Shape lost = Difference(m_outline, Union(shapes));
    // A strip of the tolerance along the outline: under a square metre of 24,000.
    const double slack = m_outline.reference->Tolerance().xy * Length(m_outline);
    EXPECT_NEAR(sum, Area(m_outline), slack);
    EXPECT_LT(Area(lost), slack);
    EXPECT_NEAR(StatedSum(), m_stated, 1e-6);
    EXPECT_THAT(m_land.Errors(), IsEmpty());
    JudgeRebuild();
  }

  // Of two clerks who have deleted a parcel neither sees what the other has made of its land.
  bool keepsRecords = false;

 private:
  // Its edits get a moment of their own.
  void StartOperation() { m_work->StartOperation(); }

  // A plain overlay would keep slivers between arcs, and they need not stay valid.
  static Shape AsChords(Shape shape) {
    Densify(&shape, 0, shape.reference->Tolerance().xy / 2);
    return shape;
  }

  // All parcels come back from their seeds as they were, and no other land does.
  void JudgeRebuild() {
    const Parcels parcels = All();
    std::map<Guid, Shape> shapes;
    for (const ParcelReference& parcel : parcels) shapes[parcel.id] = m_land.ShapeOf(parcel);
    StartOperation();
    m_land.Edit(parcels::ShrinkToSeed, parcels);
    EXPECT_EQ(m_land.Edit(parcels::ReconstructFromSeeds, m_outline.Bounds().Widened(m_land.ground.unitsOfMetre)),
              parcels.size());
    for (const ParcelReference& parcel : All()) {
      const Shape rebuilt = AsChords(m_land.ShapeOf(parcel)), former = AsChords(shapes[parcel.id]);
      const double slack = former.reference->Tolerance().xy * Length(former);
      for (const auto& [whole, part] : {std::pair(&former, &rebuilt), std::pair(&rebuilt, &former)}) {
        EXPECT_LT(Area(Difference(*whole, *part)), slack) << GuidText(parcel.id);
      }
    }
    m_land.Edit(parcels::Build, nullptr, m_land.record);
    EXPECT_EQ(All().size(), parcels.size());
    m_work->AbortOperation();
  }

  // New corners take the height of the nearest side, so none leaves the range of the hillside.
  void JudgeHeights(const Shape& parcel) const {
    const Ground& ground = m_land.ground;
    for (size_t i = 0; ground.slope != 0 && i < parcel.VertexCount(); ++i) {
      ASSERT_THAT(parcel.VertexAt(i).z,
                  ::testing::AllOf(::testing::Ge(ground.At(-15, 0).z), ::testing::Le(ground.At(202, 0).z)));
    }
  }

  double Between(double low, double high) { return std::uniform_real_distribution(low, high)(m_random); }
  const ParcelReference& AnyOf(const Parcels& parcels) { return parcels[m_random() % parcels.size()]; }
  static const char* OtherType(const ParcelReference& parcel) { return parcel.layer == "tax" ? "lots" : "tax"; }

  Parcels All() const {
    Parcels all = m_land.Find("tax");
    std::ranges::copy(m_land.Find("lots"), std::back_inserter(all));
    return all;
  }

  Parcels NeighboursOf(const ParcelReference& parcel) const {
    const Shape shape = m_land.ShapeOf(parcel);
    Parcels neighbours = All();
    std::erase_if(neighbours, [&](const ParcelReference& other) {
      return other.id == parcel.id || StretchesAlong(shape, m_land.ShapeOf(other)).empty();
    });
    return neighbours;
  }

  double StatedSum() const {
    double sum = 0;
    for (const char* type : {"tax", "lots"}) {
      for (const String& area : m_land.Current(type, "StatedArea")) sum += std::stod(area);
    }
    return sum;
  }

  // A star, small enough at times to leave a hole, and at times with arcs.
  Shape Star(const Vertex& middle) {
    const double size = Between(2, 50) * m_land.ground.unitsOfMetre;
    const bool isRound = m_random() % 4 == 0;
    Vertices corners;
    for (int i = 0; i < 8; ++i) {
      const double reach = size * Between(isRound ? 0.9 : 0.3, 1);
      corners.push_back(Offset(middle, (i + Between(0, 0.5)) * std::numbers::pi / 4, reach));
    }
    Shape star = ShapeOf(Polygon({corners}));
    star.reference = m_outline.reference;
    if (isRound) star.arcs = {1, 5};
    return star;
  }

  void Merge() {
    const ParcelReference parcel = AnyOf(All());
    Parcels others = m_random() % 5 ? NeighboursOf(parcel) : All();
    std::erase_if(others, [&](const ParcelReference& other) { return other.id == parcel.id; });
    if (others.empty()) return;
    const Parcels parents{parcel, AnyOf(others), AnyOf(others)};
    const bool isRecorded = m_random() % 4 || keepsRecords;
    m_land.Edit(parcels::Merge,
                {.parents = parents, .record = isRecorded ? m_land.record : kNullGuid, .targetClass = parcel.layer});
  }

  void Clip() {
    const Shape star = Star(InteriorPoint(m_land.ShapeOf(AnyOf(All()))));
    m_land.Edit(parcels::Clip, {.parents = All(), .record = m_land.record, .polygon = star, .areaUnit = kSquareMetres});
  }

  // As drawn by hand: along a side and from a corner, but a few tolerances off. What it leaves must be fit
  // to be built again.
  void Graze() {
    const Shape parcel = m_land.ShapeOf(AnyOf(All()));
    const std::vector<Shape> sides = SegmentsOf(parcel);
    const Shape& side = sides[m_random() % sides.size()];
    const auto near = [&](double ratio) {
      const double distance = Between(0, m_random() % 2 ? 2 : 6) * parcel.reference->Tolerance().xy;
      return Offset(PointAlong(side, ratio, true), Between(0, 2 * std::numbers::pi), distance);
    };
    const Shape triangle = ShapeOf(Polygon({{near(0), near(m_random() % 2 ? 1 : 0.6), InteriorPoint(parcel)}}));
    const HRESULT clipped =
        m_land.Attempt(parcels::Clip, {.parents = All(), .record = m_land.record, .polygon = triangle});
    if (clipped != S_OK) {
      EXPECT_THAT(Explain(clipped), ::testing::HasSubstr("enters none"));
    }
  }

  // Either the parcel itself, or a copy in the other type that takes the land out of it.
  void Transfer() {
    ParcelReference parcel = AnyOf(All());
    Parcels targets = NeighboursOf(parcel), sources;
    if (targets.empty()) return;
    if (m_random() % 2) {
      m_land.Edit(parcels::DuplicateParcels,
                  {.parcels = {parcel}, .record = m_land.record, .targetClass = OtherType(parcel)});
      sources = {std::exchange(parcel, m_land.Find(OtherType(parcel)).back())};
    }
    m_land.Edit(parcels::TransferParcel,
                {.parcel = parcel, .sources = sources, .targets = targets, .record = m_land.record});
  }

  void ChangeType() {
    const ParcelReference parcel = AnyOf(All());
    m_land.Edit(parcels::ChangeParcelType, {parcel}, OtherType(parcel), -1);
  }

  // Its land, built anew in one of the types.
  void CopyLines() {
    const ParcelReference parcel = AnyOf(All());
    const String type = m_random() % 2 ? OtherType(parcel) : parcel.layer;
    const String stated = Rows(m_land.Open(parcel.layer), "StatedArea", Format("global_id = '%s'", parcel.id)).at(0);
    m_land.Edit(parcels::CopyLinesToParcelType, {.parents = {parcel},
                                                 .record = m_land.record,
                                                 .targetClass = type,
                                                 .retireParents = true,
                                                 .lineAttributes = true,
                                                 .polygonAttributes = true});
    const ParcelReference seed = m_land.Find(type).back();
    EXPECT_EQ(m_land.Edit(parcels::ReconstructFromSeeds, m_outline.Bounds().Widened(m_land.ground.unitsOfMetre)), 1);
    m_land.Set(seed, Stated(std::stod(stated)));
  }

  void Split() {
    const ParcelReference parcel = AnyOf(All());
    const Shape cutters = Boundary(Star(InteriorPoint(m_land.ShapeOf(parcel))));
    m_land.Edit(parcels::SplitLines, {parcel}, cutters, m_land.record);
  }

  void Revive() {
    const ParcelReference parcel = AnyOf(All());
    m_land.Edit(parcels::UpdateParcelHistory, {parcel}, true, m_land.record);
    EXPECT_THAT(m_land.Errors(), IsEmpty());
    m_land.Edit(parcels::UpdateParcelHistory, {parcel}, false, kNullGuid);
  }

  CadastreView& m_land;
  const ComPtr<IUnitOfWork> m_work = query<IUnitOfWork>(m_land.version);
  std::mt19937& m_random;
  const Shape m_outline;
  const double m_stated;
};

class ParcelSequences : public ::testing::TestWithParam<Ground> {};
INSTANTIATE_TEST_SUITE_P(, ParcelSequences, ::testing::Values(kMetres, kFeet, kDegrees, kHillside),
                         [](const auto& info) { return info.param.name; });

TEST_P(ParcelSequences, KeepTheLandTheStatedAreasAndTheTopology) {
  std::mt19937 random(Seed(GetParam().code));
  CutUpLand land(GetParam(), random);
  Estate estate(land, random);
  estate.Judge();
  for (int step = 0; step < kSteps && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    SCOPED_TRACE(estate.Step());
    estate.Judge();
  }
}

struct Colleague : Branch, CadastreView {
  Colleague(const Cadastre& land, const String& name)
      : Branch(Create(land.Get(), name)), CadastreView(land.ground, workspace) {}
};

// No line of a type and floor runs along another, and no two points lie at one corner.
void ExpectEachOnce(const CadastreView& land) {
  const double tolerance = Reference(land.ground.code)->Tolerance().xy;
  for (const char* type : {"tax_lines", "lots_lines"}) {
    Linework drawn(tolerance);
    for (const Shape& line : ShapesIn(land.Open(type), "RetiredByRecord IS NULL")) {
      // The sides of a needle run within the tolerance of each other near its tip.
      EXPECT_LE(Length(Gather(drawn.Covered(line))), std::max(Length(line) / 3, 3 * tolerance)) << type;
      drawn.Add(line);
    }
  }
  PlaceIndex corners(tolerance);
  for (const Shape& point : ShapesIn(land.Open("land_points"), "RetiredByRecord IS NULL")) {
    const Vertex place = point.VertexAt(0);
    // Points above each other are two.
    for (const size_t i : corners.Near(place)) EXPECT_GT(std::abs(corners.Places()[i].z - place.z), 0.001);
    corners.Add(place);
  }
}

// What two clerks can post without a conflict is as sound as if one had done it all.
TEST_P(ParcelSequences, TwoClerksLeaveEachSideAndEachCornerOnce) {
  std::mt19937 random(Seed(GetParam().code));
  CutUpLand land(GetParam(), random);
  // Each side has a line from either parcel.
  land.Open("tax_lines")->DeleteRows({.where = "1 = 1"});
  land.Edit(parcels::CompleteParcels);
  Estate estate(land, random);
  for (int day = 0; day < kDaysOfClerks && !HasFailure(); ++day) {
    SCOPED_TRACE(day);
    Colleague clerks[] = {{land, Format("ann%d", day)}, {land, Format("bob%d", day)}};
    String done;
    for (Colleague& clerk : clerks) {
      Estate own(clerk, random);
      own.keepsRecords = true;
      done += own.Step() + " ";
    }
    SCOPED_TRACE(done);
    for (Colleague& clerk : clerks) {
      if (!clerk.Reconcile()) clerk->Post("");
      clerk->Delete();
    }
    ExpectEachOnce(land);
    estate.Judge();
  }
}

}  // namespace
}  // namespace kelvo::test
