// What a clerk does to a parcel costs the same in any registry.

#include <benchmark/benchmark.h>

#include "figure.h"
#include "geodatabase/work.h"
#include "parcel_block.h"
#include "parcelfabric/interfaces.h"
#include "support/plans.h"
#include "support/test_service.h"

namespace kelvo::bench {
namespace {

constexpr char kFabricServer[] = "ParcelFabricServer";
constexpr int kParts = 4, kDrawnLines = 10;

// A block of parcels with their lines and points, and a version of it that one session edits.
class Registry {
 public:
  // The order matters: the rows must be stored before the service starts, and the version must
  // exist before its session can read and then edit.
  explicit Registry(int parcels) : m_block(parcels) {
    AddRows();
    WriteAreas();
    // A fabric at rest, not one with half a gigabyte in its journal.
    m_data.Sql("PRAGMA wal_checkpoint(TRUNCATE)");
    const test::Sibling server = {kFabricServer, orvane::parcelfabric::kParcelFabricServerClassId,
                                  "divide,merge,deleteParcels,build"};
    m_service.emplace(m_data, test::ServiceOptions{.siblings = {test::kVersionManagementServer, server}});
    const test::Answer made =
        m_service->AskSibling(test::kVersionManagementServer.type, "", "create", R"({"versionName": "plan"})");
    // The path under which AskVersion reaches the version from here on.
    m_version = "versions/" + made.At("versionInfo/versionGuid");
    AskVersion("startReading");
    AskVersion("startEditing");
  }

  // Each step at places where none has been yet.
  void GoOn() { ++m_round; }

  // The steps keep to rows of their own: reconcile edits a parcel in row 0, divide takes row 4,
  // merge row 8 and delete row 12, and reconcile draws from row 16 on. So none meets a parcel that
  // another has changed.
  double Divide() {
    return TimeOf("divide",
                  Format(R"("divideParcelType": "%d", "divideParcelGuid": "%s",
        "divideOption": "ProportionalArea", "divideNumberOfParts": %d, "dividePartAreaOrWidth": 0,
        "divideLineBearing": 45, "divideLeftSide": true, "divideDistributeRemainder": false, "defaultAreaUnit": -1,
        "divideAssociatedLines": true)",
                         LayerOf("lots"), GlobalIdOf(ParcelAt(4, 0)), kParts),
                  kParts);
  }

  // Takes two neighbours in a row. That is why ColumnOfRound moves on by two columns: the next
  // round finds a pair that is still whole.
  double Merge() {
    return TimeOf("merge",
                  Format(R"("targetParcelType": "%d", "parentParcels": [%s, %s])", LayerOf("lots"),
                         Reference(ParcelAt(8, 0)), Reference(ParcelAt(8, 1))),
                  1);
  }

  // Nothing new has to come of it, so with 0 parcels TimeOf checks only for success.
  double Delete() { return TimeOf("deleteParcels", Format(R"("parcels": [%s])", Reference(ParcelAt(12, 0))), 0); }

  // On a meadow beside the block.
  double Build() {
    // The last corner of row 2 * m_round + 1, and below it the last one of the next row. With a
    // width of 10, round 0 takes corners 21 and 32, and round 1 takes 43 and 54, so no two rounds
    // share a corner.
    const int corner = (2 * m_round + 1) * (m_block.Width() + 1) + m_block.Width();
    const Vertex south = m_block.Corner(corner), north = m_block.Corner(corner + m_block.Width() + 1);
    const Vertex southEast = {south.x + 40, south.y}, northEast = {north.x + 40, north.y};
    // Three sides are drawn; the fourth runs between two corners of the block. The drawing is not
    // part of the time.
    Draw({{south, southEast}, {southEast, northEast}, {northEast, north}});
    return TimeOf(
        "build",
        Format(R"("buildExtent": {"bbox": [%f, %f, %f, %f]})", south.x - 10, south.y - 10, north.x + 50, north.y + 10),
        1);
  }

  // After a colleague's edit, and with lines of which nobody has built anything yet.
  double Reconcile() {
    // Goes straight to the table and not through the version's session. The round's number as
    // value makes the edit differ from the one before, and the version never edits this parcel, so
    // AskVersion can insist that there is no conflict.
    test::Update(m_data.Open("lots"), ParcelAt(0, 0), {{"StatedArea", m_round}});
    std::vector<std::pair<Vertex, Vertex>> lines;
    for (int i = 0; i < kDrawnLines; ++i) {
      const Vertex corner = m_block.Corner((16 + i) * (m_block.Width() + 1) + ColumnOfRound());
      lines.push_back({{corner.x + 10, corner.y + 10}, {corner.x + 20, corner.y + 15}});
    }
    Draw(lines);
    // Only the reconcile is timed, not the edits before it or the post that ends the round.
    const double time = ProcessorTime([&] { AskVersion("reconcile"); });
    AskVersion("post");
    return time;
  }

 private:
  // Stores all rows in one edit. Parcels go in by their index into an empty table, and the rest of
  // the class counts on the object ids 1, 2, 3 and so on that follow from it.
  void AddRows() {
    EditGuard guard(m_data.Get());
    guard.Start();
    const auto add = [&](ITable* table, const Shape& shape) {
      const ComPtr<IRow> row = table->CreateRow();
      row->PutShape(shape);
      row->Store();
    };
    const ComPtr<ITable> lots = m_data.Open("lots"), lines = m_data.Open("lots_lines"),
                         points = m_data.Open("land_points"), records = m_data.Open("land_records");
    for (int parcel = 0; parcel < m_block.ParcelCount(); ++parcel) add(lots, m_block.Parcel(parcel));
    for (const ParcelBlock::Side& side : m_block.Sides()) add(lines, m_block.LineOf(side));
    for (int corner = 0; corner < m_block.CornerCount(); ++corner) add(points, PointShape(m_block.Corner(corner)));
    // The operations of the fabric name this record by its global id, so it is kept for TimeOf.
    m_record = test::ValueOf(records, test::Insert(records, {}), "global_id").Text();
    guard.Commit();
  }

  // Then each parcel has a past, as in any file that was prepared.
  void WriteAreas() const {
    EditGuard guard(m_data.Get());
    guard.Start();
    const ComPtr<ITable> lots = m_data.Open("lots");
    // Runs over object ids, which start at 1, and not over the block's indexes, which start at 0.
    for (int parcel = 1; parcel <= m_block.ParcelCount(); ++parcel) test::Update(lots, parcel, {{"StatedArea", 900}});
    guard.Commit();
  }

  // Begins 12 columns west of the middle, so the block must be at least 24 wide, and each round
  // needs two more columns. With a width of 40, the rounds use columns 8, 10, 12 and so on.
  int ColumnOfRound() const { return m_block.Width() / 2 - 12 + 2 * m_round; }
  // The last 1 turns an index into an object id. With a width of 40, ParcelAt(8, 1) in round 0 is
  // 320 + 8 + 1 + 1 = 330.
  int64_t ParcelAt(int row, int column) const { return row * m_block.Width() + ColumnOfRound() + column + 1; }
  // A layer's number in the service is the table's id less one.
  int LayerOf(std::string_view table) const { return m_data.Open(table)->Id() - 1; }
  String GlobalIdOf(int64_t parcel) const {
    return String(test::ValueOf(m_data.Open("lots"), parcel, "global_id").Text());
  }
  String Reference(int64_t parcel) const {
    return Format(R"({"layerId": %d, "id": "%s"})", LayerOf("lots"), GlobalIdOf(parcel));
  }

  // Adds the lines through the service in the version's session, as a client would. Each one must
  // succeed, or a later step would be timed on less work than it should have.
  void Draw(const std::vector<std::pair<Vertex, Vertex>>& lines) {
    std::vector<String> adds;
    for (const auto& [from, to] : lines) {
      adds.push_back(Format(R"({"attributes": {}, "geometry": {"type": "LineString", "coordinates":
          [[%f, %f], [%f, %f]]}})",
                            from.x, from.y, to.x, to.y));
    }
    const test::Answer answer = m_service->Ask(Format("layers/%d", LayerOf("lots_lines")), "applyEdits",
                                               Format(R"({%s, "adds": [%s]})", m_members, Join(adds, ",")));
    Require(Occurrences(answer.body, R"("success":true)") == lines.size(), answer.body.substr(0, 300));
  }

  // Requires that it makes so many parcels.
  double TimeOf(std::string_view operation, const String& input, size_t parcels) {
    const test::CapturedLog quiet(kLogFailure);
    // The text is ready before the clock starts, and so are the global ids that the callers looked
    // up for it.
    const String all = Format(R"({%s, "record": "%s", %s})", m_members, m_record, input);
    test::Answer answer;
    const double time = ProcessorTime([&] { answer = m_service->AskSibling(kFabricServer, "", operation, all); });
    // Counts the parcels in the answer that are not seeds, so an operation that did too little
    // can't pass as a fast one.
    Require(answer.At("success") == "true" && Occurrences(answer.body, R"("IsSeed":0)") >= parcels,
            answer.body.substr(0, 300));
    return time;
  }

  void AskVersion(std::string_view operation) {
    const test::CapturedLog quiet(kLogFailure);
    const test::Answer answer =
        m_service->AskSibling(test::kVersionManagementServer.type, m_version, operation, "{" + m_members + "}");
    Require(answer.result == S_OK && answer.At("hasConflicts") != "true", answer.body.substr(0, 300));
  }

  // The order of the members is needed: the plan in m_data is ready before the constructor fills
  // it, and m_service, which works on m_data, is destroyed before it. m_service is optional
  // because it can start only once the rows are there.
  ParcelBlock m_block;
  test::PlannedGeodatabase m_data{Format(R"({"history": "branches", "spatialReference": %d,
      "fabrics": [{"name": "land", "parcelTypes": ["lots"]}]})",
                                         ParcelBlock::kReference)};
  std::optional<test::TestService> m_service;
  // Each registry has a session id of its own, which goes along with every edit in the version.
  String m_members = Format(R"("gdbVersion": "plan", "sessionId": "%s")", GuidText(NewGuid()));
  String m_version, m_record;
  int m_round = 0;
};

// The step that grows most counts.
Reading StepsInALargeRegistry(benchmark::State& rounds) {
  static constexpr struct {
    const char* name;
    double (Registry::*run)();
  } kSteps[] = {{"divide", &Registry::Divide},
                {"merge", &Registry::Merge},
                {"delete", &Registry::Delete},
                {"build", &Registry::Build},
                {"reconcile", &Registry::Reconcile}};
  // Both are built once, before the first round, so no figure contains the building.
  Registry large(100'000), small(1'000);
  std::vector<double> inLarge[std::size(kSteps)], inSmall[std::size(kSteps)];
  for (auto round : rounds) {
    for (size_t step = 0; step < std::size(kSteps); ++step) {
      // The same step runs in both registries one right after the other, so a slower spell of the
      // machine tends to touch both.
      inLarge[step].push_back((large.*kSteps[step].run)());
      inSmall[step].push_back((small.*kSteps[step].run)());
    }
    large.GoOn();
    small.GoOn();
  }
  Reading worst;
  for (size_t step = 0; step < std::size(kSteps); ++step) {
    const double ofLarge = Median(inLarge[step]), ofSmall = Median(inSmall[step]);
    // Keeps the step with the largest ratio. If divide takes 6 ms against 5 ms, that is 1.2, and a
    // merge at 1.1 is then passed over.
    if (ofLarge / ofSmall <= worst.value) continue;
    worst = {ofLarge / ofSmall, Format("%s: %s among 100,000 parcels, %s among 1,000", kSteps[step].name,
                                       TimeText(ofLarge), TimeText(ofSmall))};
  }
  return worst;
}

const Figures kClerkFigures = {
    {"fabric/clerk", Bound::atMost, 1.5, "times", StepsInALargeRegistry},
};

}  // namespace
}  // namespace kelvo::bench
