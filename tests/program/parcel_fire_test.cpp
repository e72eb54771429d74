// The parcel operations under fire: killed while they write, and fed garbage.

#include <gmock/gmock.h>

#include "geometry/encoding.h"
#include "geometry/measure.h"
#include "program/garbage.h"
#include "program/kills.h"
#include "program/outside.h"
#include "support/cadastre.h"

namespace kelvo::test {
namespace {

constexpr char kServer[] = "ParcelFabricServer";

// Brings an immediate answer and a job to the same end: an answer that names a status address is
// followed until the job is over. Both the HTTP status and the job's own status must be good.
// Anything else is thrown, so a failed step of preparation cannot pass for a result.
HttpResult Done(HttpResult answer) {
  if (answer.At("statusUrl") != "absent") answer = AwaitJob(answer.At("statusUrl"));
  if (answer.status != 200 || answer.At("status") == "kelvoJobFailed") throw std::runtime_error(answer.body);
  return answer;
}

// A surveyor's desk: lay out `land`, then Save it and Begin to edit a version of it.
class Desk {
 protected:
  // The commit must come first. SQLite refuses VACUUM INTO inside an open transaction, and another
  // connection would not see uncommitted rows. `file` is empty until this has run, so a fixture
  // calls it at the end of its constructor.
  void Save() {
    land.unit.Commit();
    file = UnopenedCopy(land, "land.gpkg");
  }

  // Gives the moment before the first edit.
  String Begin(const RunningProgram& program) {
    // m_version is still empty here, so the request goes to "/create". Afterwards the same method
    // builds "/versions/<id>/startReading" and the like.
    const String id = Versions(program, "create", {{"versionName", "survey"}}).At("versionInfo/versionGuid");
    // Takes the 36 characters of the id out of its braces.
    m_version = "/versions/" + id.substr(1, 36);
    Versions(program, "startReading");
    return Versions(program, "startEditing").At("moment");
  }

  // Each request that goes through here names the same version and session, so edits, queries and
  // parcel operations all see the unposted state of that version.
  Parameters InSession(Parameters form) const {
    form.insert(form.end(), {{"gdbVersion", "survey"}, {"sessionId", m_session}});
    return form;
  }

  HttpResult Versions(const RunningProgram& program, const String& operation, const Parameters& form = {}) const {
    return Done(program.Service("land", "VersionManagementServer").Post(m_version + "/" + operation, InSession(form)));
  }

  // Layers count from 0 and table ids from 1: the table with id 1 is layer 0.
  String Layer(std::string_view table) const { return std::to_string(land.Open(table)->Id() - 1); }

  // Each parcel is named by its id and the layer of its own table, so one list may mix types. No
  // parcels give "[]".
  String List(const Parcels& features) const {
    std::vector<String> names;
    for (const auto& [id, table] : features) names.push_back(Format(R"({"id":"%s","layerId":%s})", id, Layer(table)));
    return "[" + Join(names, ",") + "]";
  }

  // A complete request to divide by number of parts. ParcelGarbage takes it as its base and sets
  // another option and width.
  Parameters Dividing(const Guid& parcel, int parts) const {
    return {{"divideParcelGuid", GuidText(parcel)},
            {"divideParcelType", Layer("tax")},
            {"divideOption", "ProportionalArea"},
            {"divideNumberOfParts", std::to_string(parts)},
            {"dividePartAreaOrWidth", "0"},
            {"divideLineBearing", "90"},
            {"divideLeftSide", "true"},
            {"divideDistributeRemainder", "false"},
            {"defaultAreaUnit", "-1"}};
  }

  Cadastre land{kMetres};
  String file;

 private:
  // Made once for each test, so a program that is started later on the same file can carry on with
  // the session that an earlier one began.
  const String m_session = GuidText(NewGuid());
  String m_version;
};

// One field of a hectare, stated a little larger. Each round has a record of its own. The parameter is "async".
class KilledInAFabric : public Desk, public ::testing::TestWithParam<const char*> {
 protected:
  static constexpr int kKills = 4, kParts = 25;
  // The stated area differs from the 10'000 that the shape measures. A total of 10'100 after an
  // operation therefore shows that the stated area was passed on and not measured anew.
  static constexpr double kSide = 100, kStated = 10'100;

  KilledInAFabric() {
    land.Survey("tax", Corners(0, 0, kSide, kSide), Stated(kStated));
    Save();
  }

  // Plain queries and edits of one table, beside Operate(), which calls the parcel operations. The
  // session goes along, or else the answer would not show the version under test.
  HttpResult Ask(const RunningProgram& program, const char* table, const char* operation,
                 const Parameters& form) const {
    return Done(program.Service("land").Post(Format("/layers/%s/%s", Layer(table), operation), InSession(form)));
  }

  void Operate(const RunningProgram& program, const String& operation, Parameters form, const char* async) const {
    form.insert(form.end(), {{"record", m_record}, {"async", async}});
    Done(program.Service("land", kServer).Post("/" + operation, InSession(form)));
  }

  // An empty m_record marks the first round, the only one that begins the version; later rounds go
  // on in it. With a fresh record, IsStored() can count what this round did apart from all rounds
  // before.
  void NewRecord(const RunningProgram& program) {
    if (m_record.empty()) Begin(program);
    m_record = Ask(program, "land_records", "applyEdits", {{"adds", R"([{"attributes": {"Name": "deed"}}])"}})
                   .At("addResults/0/globalId");
  }

  struct Holding {
    Parcels parcels;
    double measured = 0, stated = 0;
  };

  // Sums up the parcels that no record has retired, with the area of their shapes and the area
  // they state. A parcel without a stated area adds 0, so a lost value shows as a total that is
  // too small.
  Holding Current(const RunningProgram& program, const char* table) const {
    const HttpResult found = Ask(program, table, "query", {{"where", "RetiredByRecord IS NULL"}, {"outFields", "*"}});
    const auto features = Member<ComPtr<IJSONArray>>(found.Json(), "features").value();
    Holding holding;
    ComPtr<IJSONObject> feature;
    // Get() ends the loop when it finds no element at `i`.
    for (int32_t i = 0; features->Get(i, &feature); ++i) {
      const auto attributes = Member<ComPtr<IJSONObject>>(feature, "attributes").value();
      const Shape shape = ReadShape(Member<ComPtr<IJSONObject>>(feature, "geometry").value(), GeometryType::Polygon);
      holding.parcels.push_back({GuidOf(Member<String>(attributes, "global_id").value()).value(), table});
      holding.measured += Area(shape);
      holding.stated += Member<double>(attributes, "StatedArea").value_or(0);
    }
    return holding;
  }

  // Takes the first current parcel, and at(0) throws if there is none. The callers see to it that
  // the field is in one piece.
  void Divide(const RunningProgram& program, const char* async) const {
    Operate(program, "divide", Dividing(Current(program, "tax").parcels.at(0).id, kParts), async);
  }

  // Merges whatever is current, so it needs no list of the parts that a division made.
  void Merge(const RunningProgram& program, const char* async) const {
    Operate(program, "merge",
            {{"parentParcels", List(Current(program, "tax").parcels)}, {"targetParcelType", Layer("tax")}}, async);
  }

  // Of a type's parcels, its lines and the points: how many the round's record has created and retired.
  bool IsStored(const RunningProgram& program, const String& type, const String& whole) const {
    std::vector<String> counts;
    // For "tax" these are tax, tax_lines and land_points, which gives a text such as "+25 -1, +24
    // -0, +48 -0".
    for (const String& table : {type, type + "_lines", String("land_points")}) {
      const auto count = [&](const char* column) {
        const Parameters form = {{"where", Format("%s = '%s'", column, m_record)}, {"returnCountOnly", "true"}};
        return Ask(program, table.c_str(), "query", form).At("count");
      };
      counts.push_back(Format("+%s -%s", count("CreatedByRecord"), count("RetiredByRecord")));
    }
    // Just two states are allowed, all or nothing. A count in between means that a part of the
    // operation outlived the kill.
    EXPECT_THAT(Join(counts, ", "), ::testing::AnyOf(whole, "+0 -0, +0 -0, +0 -0"));
    // The field is checked for the other type too: whatever happens to the lots, its area must
    // neither grow nor shrink.
    const Holding field = Current(program, "tax");
    EXPECT_NEAR(field.measured, kSide * kSide, 0.01);
    EXPECT_NEAR(field.stated, kStated, 1e-6);
    // Tells the caller which of the two allowed states it found.
    return Join(counts, ", ") == whole;
  }

  int round = 0;

 private:
  String m_record;
};

TEST_P(KilledInAFabric, DivideMakesAllPartsOrNone) {
  // 25 parts need 24 lines between them, and each line has two new end points on the border: "+25
  // -1, +24 -0, +48 -0". The one retired parcel is the field itself.
  const String whole = Format("+%d -1, +%d -0, +%d -0", kParts, kParts - 1, 2 * (kParts - 1));
  KillInside({.file = file,
              .ready =
                  [&](const RunningProgram& program) {
                    // From the second round on, the parts first become one field again. This still
                    // runs under the last round's record, so the new one counts nothing but the
                    // division.
                    if (++round > 1) Merge(program, "false");
                    NewRecord(program);
                  },
              .work = [&](const RunningProgram& program) { Divide(program, GetParam()); },
              .judge = [&](const RunningProgram& program) { return IsStored(program, "tax", whole); }},
             kKills);
}

TEST_P(KilledInAFabric, MergeRetiresAllParentsOrNone) {
  // The division in reverse: one parcel comes, and 25 parcels, 24 lines and 48 points go.
  const String whole = Format("+1 -%d, +0 -%d, +0 -%d", kParts, kParts - 1, 2 * (kParts - 1));
  KillInside({.file = file,
              .ready =
                  [&](const RunningProgram& program) {
                    // The division has a record of its own. Under a shared one, its new parts
                    // would be counted together with those that the merge retires.
                    NewRecord(program);
                    Divide(program, "false");
                    NewRecord(program);
                  },
              .work = [&](const RunningProgram& program) { Merge(program, GetParam()); },
              .judge = [&](const RunningProgram& program) { return IsStored(program, "tax", whole); }},
             kKills);
}

// Each round draws a row of lots of an are, each inside one closed line.
TEST_P(KilledInAFabric, BuildClosesAllLoopsOrNone) {
  const auto draw = [&](const RunningProgram& program) {
    NewRecord(program);
    ++round;
    std::vector<String> lines;
    for (int i = 0; i < kParts; ++i) {
      // Round 1 starts with the lot from (200, 20) to (210, 30), and the next begins at x = 220.
      // Lots are 10 wide at steps of 20 both ways, so they touch neither each other nor those of
      // other rounds, and they keep clear of the field, which ends at 100.
      const Vertex low = kMetres.At(200 + 20 * i, 20 * round);
      lines.push_back(Format(R"({"geometry": {"type": "LineString", "coordinates":
                                 [[%1, %2], [%3, %2], [%3, %4], [%1, %4], [%1, %2]]}})",
                             NumberText(low.x), NumberText(low.y), NumberText(low.x + 10), NumberText(low.y + 10)));
    }
    Ask(program, "lots_lines", "applyEdits", {{"adds", "[" + Join(lines, ",") + "]"}});
  };
  const auto judge = [&](const RunningProgram& program) {
    // Each loop is one line that starts and ends in the same point, so 25 lots bring 25 points.
    // The lines were drawn before the build and do not count for the record.
    const bool isStored = IsStored(program, "lots", Format("+%1 -0, +0 -0, +%1 -0", kParts));
    // A round adds 25 lots of 100 square metres. In round 3 that makes 7500 if the build is stored
    // and 5000 if not, which also shows that the lots of earlier rounds are still there.
    EXPECT_NEAR(Current(program, "lots").measured, 100.0 * kParts * (isStored ? round : round - 1), 0.01);
    return isStored;
  };
  KillInside({.file = file,
              .ready = draw,
              .work = [&](const RunningProgram& program) { Operate(program, "build", {}, GetParam()); },
              .judge = judge},
             kKills);
}

INSTANTIATE_TEST_SUITE_P(AtOnceAndAsAJob, KilledInAFabric, ::testing::Values("false", "true"));

// Land on which each operation has something to do: two neighbours, a strip of the other type, a seed in its loop, an
// empty loop, and an analysis that waits to be applied.
class ParcelGarbage : public Desk, public ::testing::TestWithParam<int> {
 public:
  // The operations are shared out among so many tests.
  static constexpr int kShares = 4;

 protected:
  // The parcels and records below are member initialisers, so they are in place before this body
  // runs. Save() comes last because the served file is a copy: what is added to `land` later would
  // not be in it.
  ParcelGarbage() {
    land.Add("lots_lines", Line({{50, 0}, {60, 0}, {60, 10}, {50, 0}}));
    land.Add("lots_lines", Line({{70, 0}, {80, 0}, {80, 10}, {70, 0}}));
    // The seed lies inside the first loop only. The second stays empty, so there is still a seed
    // to create.
    land.Add("lots", Box(58, 1, 59, 2), {{"IsSeed", 1}});
    // None of the surveyed sides is 20.05 long, so the analysis has a measurement that disagrees
    // with the shapes.
    land.Set(land.Find("tax_lines").front(), {{"Direction", 90.0}, {"Distance", 20.05}});
    land.Edit(parcels::AnalyzeByLeastSquares, {}, parcels::kWeightedAdjustment, 0.001);
    Save();
  }

  // One request for each operation, filled with values that fit the land above. The feeder spoils
  // them, so each should be sound by itself; the test also checks that no operation it was not fed
  // is missing here or listed twice.
  std::vector<Request> SoundRequests() const {
    const String record = GuidText(land.record), tax = Layer("tax"), lots = Layer("lots");
    const Vertex low = kMetres.At(5, -5), high = kMetres.At(90, 15);
    // From (5, -5) to (90, 15), which takes in both loops.
    const String box = Format(R"({"bbox":[%f,%f,%f,%f]})", low.x, low.y, high.x, high.y);
    // The corners are (5, -5), (90, -5) and (5, 15), so its edge cuts through the west parcel and
    // leaves a part on either side.
    const String triangle = Format(R"({"type":"Polygon","coordinates":[[[%1,%2],[%3,%2],[%1,%4],[%1,%2]]]})",
                                   NumberText(low.x), NumberText(low.y), NumberText(high.x), NumberText(high.y));
    const String one = List({west}), overrides = R"({"Name":"7"})";
    const String fieldMap =
        Format(R"([{"sourceLayerId":%s,"sourceField":"owner","targetLayerId":%s,"targetField":"deed"}])", tax, lots);
    // Drops the brackets of the list, since this parameter takes a single object.
    const String stripAlone = List({strip}).substr(1, List({strip}).size() - 2);
    return {
        {"/build", {{"buildExtent", box}}},
        {"/merge",
         {{"parentParcels", List({west, east})}, {"targetParcelType", tax}, {"attributeOverrides", overrides}}},
        {"/clip", {{"parentParcels", one}, {"clippingParcels", "[]"}, {"clippingGeometry", triangle}}},
        Request{"/divide", Dividing(west.id, 2)}
            .With("divideOption", "EqualArea")
            .With("dividePartAreaOrWidth", "100")
            .With("record", record),
        {"/copyLinesToParcelType", {{"parentParcels", one}, {"targetParcelType", lots}}},
        {"/changeParcelType", {{"parcels", one}, {"targetParcelType", lots}, {"targetParcelSubtype", "2"}}},
        {"/duplicateParcels",
         {{"parcels", one},
          {"targetParcelType", lots},
          {"targetParcelSubtype", "2"},
          {"record", record},
          {"updateField", "FloorOrder"},
          {"parcelFieldMap", fieldMap}}},
        {"/deleteParcels", {{"parcels", one}}},
        {"/assignFeaturesToRecord",
         {{"parcelFeatures", one}, {"record", record}, {"writeAttribute", "CreatedByRecord"}}},
        {"/reassignFeaturesToRecord",
         {{"sourceRecord", record}, {"targetRecord", GuidText(otherRecord)}, {"deleteSourceRecord", "true"}}},
        {"/updateParcelHistory", {{"parcelFeatures", one}, {"setAsHistoric", "true"}, {"record", record}}},
        {"/createSeeds", {{"extent", box}}},
        {"/analyzeByLeastSquaresAdjustment",
         {{"analysisType", "CONSISTENCY_CHECK"}, {"convergenceTolerance", "0.001"}, {"parcelFeatures", one}}},
        {"/applyLeastSquaresAdjustment", {{"movementTolerance", "0"}}},
        {"/reconstructFromSeeds", {{"extent", box}}},
        {"/transferParcel",
         {{"transferParcelFeature", stripAlone},
          {"sourceParcelFeatures", List({east})},
          {"targetParcelFeatures", one}}},
        {"/setParcelLineLabelPosition", {{"parcelFeatures", one}}},
        {"/shrinkToSeed", {{"parcelFeatures", one}}},
        {"/mergeParcelPoints",
         {{"points", Format(R"(["%s","%s"])", better.id, land.At("land_points", 30, 20).id)},
          {"updateFeatures", "true"},
          {"removeLines", "false"},
          {"attributeOverrides", overrides}}},
    };
  }

  const ParcelReference west = land.Survey("tax", Corners(0, 0, 20, 20), Stated(400));
  const ParcelReference east = land.Survey("tax", Corners(20, 0, 30, 20), Stated(200));
  // Lies within the east parcel along its border with the west one, so it can pass from one to the
  // other.
  const ParcelReference strip = land.Survey("lots", Corners(20, 0, 22, 20), Stated(40));
  // Lies one metre each way from the corner at (30, 20), the point it is to be merged with.
  const ParcelReference better = land.Add("land_points", Point(31, 21));
  const Guid otherRecord = land.NewRecord();
};

TEST_P(ParcelGarbage, IsRefusedAsTheClientsFaultAndChangesNothing) {
  const RunningProgram program({file});
  // The moment to which the version is taken back before each sound request.
  const String start = Begin(program);
  GarbageFeeder feeder(program, "land", kServer, file);
  // Joining the session takes a moment from the file's clock.
  feeder.unwatched.push_back("kelvo_geodatabase");
  feeder.moreValues = {"0", "1e308"};
  // A spoilt value may still be acceptable, so success passes as well. Only an answer that blames
  // the server fails.
  feeder.judge = [](const HttpResult& answer) { EXPECT_LT(answer.status, 500); };
  const std::vector<Request> requests = SoundRequests();
  // Share 1 of 4 takes the requests 1, 5, 9 and so on, so the shares together cover the list
  // without overlap.
  for (size_t i = GetParam(); i < requests.size(); i += kShares) {
    // Takes back what an earlier request may have changed. Otherwise a parcel that was deleted or
    // merged would be missing for the next one, which would then be refused for the wrong reason.
    feeder.Feed([&] {
      Versions(program, "deleteForwardEdits", {{"moment", start}});
      return Request{requests[i].address, InSession(requests[i].form)};
    });
    // Set after the first operation: the keys that the operations have in common are spoilt once
    // in each share and then left alone, which saves repeating them.
    feeder.sparedKeys = {
        "f", "gdbVersion", "sessionId", "async", "usePreviousEditMoment", "returnServiceEditsInSourceSR"};
  }
  // What this share did not feed must stand in the list exactly once, so that one of the shares
  // feeds it. An operation that the list lacks fails here.
  for (const String& operation : feeder.OperationsNotFed())
    EXPECT_EQ(std::ranges::count(requests, "/" + operation, &Request::address), 1) << operation;
}

INSTANTIATE_TEST_SUITE_P(, ParcelGarbage, ::testing::Range(0, ParcelGarbage::kShares));

}  // namespace
}  // namespace kelvo::test
