/*
 * Exercises the parcel fabric service through its requests and judges the replies, the rows in the
 * version, the log and the topology. Most tests share a fixture with two neighbouring parcels:
 * they set options and extra land first, because the first request starts the service, then send
 * operations through Try, where a refusal is expected, or Do, which throws on one. Tests of
 * refusals and previews take a snapshot of the rows before and compare it after. The last test
 * leaves the in-process service aside and runs the whole program over HTTP on the committed data.
 */
#include "geodatabase/features.pb.h"
#include "geometry/encoding.h"
#include "registry.h"
#include "support/gdal.h"
#include "support/json_keys.h"
#include "support/paths.h"
#include "support/running_program.h"

namespace kelvo::test {
namespace {

using ::testing::Contains;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::IsSupersetOf;
using ::testing::Not;
using ::testing::SizeIs;
using ::testing::StartsWith;

// The answer when the session id is not one that the caller has open: an id never started, or
// Ann's session used by somebody else.
constexpr HRESULT E_SESSION_NOT_RESUMED = ResultOf(0x8004026F);

// Two neighbours.
class ParcelServer : public ::testing::Test {
 protected:
  // Members for merging both parcels into "tax". `more` comes last, so a case can replace even the
  // target or the parents by naming them again.
  String Merging(std::string_view more = "") const {
    return Format(R"("parentParcels": %s, "targetParcelType": "%s"%s%s)", land.List({west, east}), land.Layer("tax"),
                  more.empty() ? "" : ",", more);
  }

  // Has to stand before the parcels, whose initialisers survey them into it.
  Registry land;
  const ParcelReference west = land.Survey("tax", Corners(0, 0, 20, 20), Stated(400));
  // Measures 200 but states 201. A merge with west therefore gives 601 when stated areas are
  // added, and 600 if the shapes were measured instead.
  const ParcelReference east = land.Survey("tax", Corners(20, 0, 30, 20), Stated(201));
};

TEST_F(ParcelServer, DescribesItself) {
  const Answer root = land.Ask("");
  EXPECT_EQ(root.body, R"({"name":"Parcel Fabric Server","type":"Map Server Extension","ParcelFabricLayers":1})");
  EXPECT_EQ(JsonAt(root.properties, "Content-Type"), "text/plain");
  EXPECT_EQ(land.Ask("parcelFabricLayers/7").status, 200);
  // Each of these resources is refused with 403, but the words differ: the plural is not a
  // resource at all, an empty id is missing, and an unknown id has no status.
  for (const auto& [resource, words] :
       {std::pair{"jobs", "Resource: jobs is not supported. Resource: job is supported."},
        {"jobs/", "Missing job id."},
        {"jobs/17", "Error while obtaining job status."}}) {
    EXPECT_EQ(land.Ask(resource).status, 403);
    EXPECT_EQ(land.Ask(resource).Error(), words);
  }
}

TEST(ParcelServerWithoutFabric, DoesNotStart) {
  // A versioned geodatabase with a plain point table and no fabric, so the service finds no parcel
  // layer. It answers 503 and writes the reason to the log.
  const PlannedGeodatabase data(R"({"history": "branches", "tables": [{"name": "wells", "geometry": "Point"}]})");
  TestService service(data, {.siblings = {ParcelFabricSibling()}});
  EXPECT_EQ(service.AskSibling(ParcelFabricSibling().type, "").status, 503);
  EXPECT_THAT(service.log.Texts(1), Contains(StartsWith("Cannot get Parcel Layer. HRESULT = 0x80004005")));
}

TEST(SampleCadastre, FollowsItsPlanAndHasNoErrors) {
  const path file = testing_paths::SamplesFolder() / "cadastre.gpkg";
  // Prepare may write, so it works on a copy; the sample itself is only read, at the end by GDAL.
  const TestGeodatabase sample = TestGeodatabase::CopyOf(file);
  // replace_extension changes the path it is called on, hence the temporary copy: cadastre.gpkg
  // leads to cadastre.plan.json beside it.
  const String plan = ReadWholeFile(path(file).replace_extension(".plan.json"));
  EXPECT_THAT(Prepare(sample, plan), IsEmpty());
  EXPECT_THAT(ErrorsOf(TopologyOf(sample.Open("parcels"))), IsEmpty());
  EXPECT_EQ(GdalComplaints(file), "");
}

// Each row is one faulty request with the exact result it must give. Since the members follow
// those of Try, a row breaks the session, version or record by naming it again. Names are matched
// by case: "gdbversion" and "Record" are refused as bad parameters and not passed over, which
// would let the edit run with other values than the caller meant.
TEST_F(ParcelServer, RefusesAndChangesNothing) {
  const String both = Format(R"("parcels": %s)", land.List({west, east}));
  // Ends in a comma, so each use has to add at least one more member.
  const String clipping = Format(R"("parentParcels": %s, "clippingParcels": [], )", land.List({west}));
  // The second layer id gets a leading zero: the same number, but another text. The merge row
  // expects it to count as a second parcel type.
  const String mixed =
      Format(R"("parentParcels": [%s, {"id": "%s", "layerId": "0%s"}])", land.Named(west), east.id, land.Layer("tax"));
  const struct {
    const char* operation;
    String members;
    HRESULT result;
    // The details that most refusals give; rows with a message of their own override it.
    const char* details = "[]";
  } kCases[] = {
      {"deleteParcels", both + R"(, "sessionId": "")", E_PARAMETER_MISSING},
      {"deleteParcels", R"("parcels": [7])", E_PARAMETER_MISSING},
      {"deleteParcels", both + R"(, "updateFeatures": "no thanks")", E_PARAMETER_VALUE,
       R"(["It must be true or false."])"},
      {"deleteParcels", both + R"(, "gdbVersion": "ann.v2")", E_NO_SUCH_VERSION},
      {"deleteParcels", both + R"(, "gdbversion": "ann.v2")", E_PARAMETER_VALUE},
      {"deleteParcels", both + Format(R"(, "sessionId": "%s")", NewGuid()), E_SESSION_NOT_RESUMED},
      {"deleteParcels", Format(R"("parcels": %s)", land.List({west, {NewGuid(), "tax"}})), E_NOT_FOUND},
      {"divide", land.Dividing(west, "EqualWidth", 1, 5, R"("defaultAreaUnit": null)"), E_PARAMETER_MISSING},
      {"divide", land.Dividing(west, "EqualWidth", 1, 5, R"("divideLeftSide": "west")"), E_PARAMETER_MISSING},
      {"duplicateParcels", both + R"(, "targetParcelType": "1", "targetParcelSubtype": -1, "record": null)",
       E_PARAMETER_MISSING},
      {"merge", Merging(mixed), E_INVALIDARG, R"(["Only one parent parcel type allowed"])"},
      {"merge", Merging(R"("targetParcelType": "99", "async": true)"), E_INVALIDARG,
       R"(["The layer with layerId='99' does not exist."])"},
      {"merge", Merging(R"("targetParcelType": "tax")"), DISP_E_TYPEMISMATCH},
      {"merge", Merging(R"("defaultAreaUnit": 99)"), E_INVALIDARG},
      {"divide", land.Dividing(west, "EqualArea", 1, 5, R"("defaultAreaUnit": 99)"), E_INVALIDARG},
      // As a script sends it whose record was refused.
      {"merge", Merging(R"("record": null)"), E_INVALIDARG},
      {"merge", Merging(R"("Record": "")"), E_PARAMETER_VALUE},
      {"clip", clipping + R"("record": "")", E_INVALIDARG},
      {"transferParcel",
       Format(R"("transferParcelFeature": %s, "sourceParcelFeatures": [], "targetParcelFeatures": %s,
                                   "record": "null")",
              land.Named(east), land.List({west})),
       E_INVALIDARG},
      {"duplicateParcels",
       both +
           Format(R"(, "targetParcelType": "%1", "targetParcelSubtype": -1, "parcelFieldMap": [{"sourceLayerId": "%1",
           "sourceField": "owner", "targetLayerId": "%1", "targetField": "creator"}])",
                  land.Layer("tax")),
       E_FIELD_READ_ONLY},
      {"duplicateParcels",
       both +
           Format(R"(, "targetParcelType": "%1", "targetParcelSubtype": -1, "parcelFieldMap": [{"sourceLayerId": "%1",
           "sourceField": "owner", "targetLayerId": "99", "targetField": "owner"}])",
                  land.Layer("tax")),
       E_NOT_FOUND},
      {"duplicateParcels", both + Format(R"(, "targetParcelType": "%s", "targetParcelSubtype": 7)", land.Layer("tax")),
       E_INVALIDARG},
      {"changeParcelType", both + Format(R"(, "targetParcelType": "%s", "targetParcelSubtype": 7)", land.Layer("tax")),
       E_INVALIDARG},
      // None of these typing errors may count as "none".
      {"merge", Merging(R"("record": "{1234}")"), E_INVALIDARG},
      {"merge", Merging(R"("mergeInto": "west")"), E_PARAMETER_VALUE},
      {"build", R"("buildExtent": "0,0,1")", E_PARAMETER_VALUE},
      {"clip", clipping + R"("clippingGeometry": {"type": "Polygon"})", E_PARAMETER_VALUE},
      {"reassignFeaturesToRecord",
       Format(R"("sourceRecord": "%s", "targetRecord": "x", "deleteSourceRecord": true)", land.record), E_INVALIDARG},
      {"transferParcel", Format(R"("transferParcelFeature": %s, "targetParcelFeatures": [])", land.Named(east)),
       E_INVALIDARG},
  };
  // Taken after all the rows are built and before any is sent, so one comparison at the end covers
  // them together.
  const std::vector<String> before = land.EverythingNow();
  for (const auto& row : kCases) {
    const Answer answer = land.Try(row.operation, row.members);
    SCOPED_TRACE(row.members + answer.body);
    // A refusal carries these two members and nothing else, so no moment or edits can be mistaken
    // for a success.
    EXPECT_EQ(KeysOf(answer.json), "success,error");
    EXPECT_EQ(answer.result, row.result);
    EXPECT_EQ(answer.At("error/details"), row.details);
    // A bad request is the caller's error and must not be reported as a failure of the server.
    EXPECT_LT(answer.status, 500);
  }
  // Sent through Ask, without the version, session and record that Try adds. In HTML the refusal
  // has status 400; the format name is accepted in capitals too.
  EXPECT_EQ(land.Ask("", "deleteParcels", "{" + both + "}", "html").status, 400);
  EXPECT_EQ(land.Ask("", "deleteParcels", "", "JSON").result, E_PARAMETER_MISSING);
  EXPECT_EQ(land.EverythingNow(), before);
}

TEST_F(ParcelServer, MergesParcelsThatLieApartInAColumnOfSingleOnes) {
  // Eighty units east of west, so the merged parcel has two separate parts.
  const ParcelReference far = land.Survey("tax", Corners(100, 0, 110, 10));
  // The land is saved before SQL rewrites the declared column type, and a new unit is started
  // because Service() will commit one.
  land.unit.Commit();
  land.Sql("UPDATE gpkg_geometry_columns SET geometry_type_name = 'POLYGON' WHERE table_name = 'tax'");
  land.unit.Start();
  const Answer answer = land.Try(
      "merge", Format(R"("parentParcels": %s, "targetParcelType": "%s")", land.List({west, far}), land.Layer("tax")));
  EXPECT_EQ(answer.status, 200) << answer.body;
  // A column declared for single polygons cannot hold the two parts, so the merge has to widen the
  // declaration as well as write the row.
  EXPECT_THAT(land.Sql("SELECT geometry_type_name FROM gpkg_geometry_columns WHERE table_name = 'tax'"),
              ElementsAre("MULTIPOLYGON"));
}

TEST_F(ParcelServer, EditsAndPreviewsNeedTheRightToEditAndToWriteTheVersion) {
  // One snapshot of the default version and one of Ann's, since the requests below aim at both.
  const std::vector<String> published = land.Everything(), before = land.EverythingNow();
  // Swaps the caller on the running service; whoever was set last stays the caller for what
  // follows.
  const auto ask = [&](const TestCaller& caller, std::string_view more) {
    land.Service().caller = caller;
    return land.Try("merge", Merging(more)).result;
  };
  // The reader is Ann herself without privileges, which separates the right to edit from owning
  // the session. Bob has the usual privileges but not her session.
  const TestCaller reader{.user = "ann", .privileges = ""}, bob{.user = "bob"};
  EXPECT_EQ(StatusOfResult(ask(reader, R"("gdbVersion": "DEFAULT")")), 403);
  // A preview writes nothing and is refused all the same, as is a request that would only start a
  // job.
  EXPECT_EQ(StatusOfResult(ask(reader, R"("updateFeatures": false)")), 403);
  EXPECT_EQ(StatusOfResult(ask(reader, R"("async": true)")), 403);
  EXPECT_EQ(ask(bob, ""), E_SESSION_NOT_RESUMED);
  EXPECT_EQ(ask(bob, R"("updateFeatures": false)"), E_SESSION_NOT_RESUMED);

  land.Service().caller = {.user = "root", .isOwner = true};
  const auto versions = [&](const String& resource, const char* operation, const char* input) {
    return land.Service().AskSibling(kVersionManagementServer.type, resource, operation, input);
  };
  // The owner protects the default version. Bob could name it without a session, but from here on
  // he may not write to it.
  versions("versions/" + versions("", "", "").At("defaultVersionGuid"), "alter",
           R"({"accessPermission": "protected"})");
  EXPECT_EQ(ask(bob, R"("gdbVersion": "DEFAULT")"), E_ACCESSDENIED);
  EXPECT_EQ(land.Everything(), published);
  EXPECT_EQ(land.EverythingNow(), before);
}

TEST_F(ParcelServer, CopiesButDoesNotEditWhatAnotherUserShows) {
  land.options.properties = {{"enableOwnershipBasedAccessControl", "true"}};
  // The parcels were laid out by the fixture and not by Ann, so she may not retire them.
  EXPECT_EQ(land.Try("merge", Merging()).result, E_ACCESSDENIED);
  land.Do("duplicateParcels", Format(R"("parcels": %s, "targetParcelType": "%s", "targetParcelSubtype": -1)",
                                     land.List({west}), land.Layer("tax")));
  // The copy is the newest row and therefore last. It was made in her name, so she may delete it,
  // and the two surveyed parcels remain.
  land.Do("deleteParcels", Format(R"("parcels": %s)", land.List({land.ParcelsNow("tax").back()})));
  EXPECT_THAT(land.ParcelsNow("tax"), SizeIs(2));
}

// The map hides a field, locks another and filters rows, and each request tries to read or write
// past one of these limits. Refusals must name the field or say that the layer has no such
// feature, and the rows must stay as they were.
TEST_F(ParcelServer, IsNoWayRoundTheRulesOfTheLayers) {
  land.Set(west, {{"owner", "SECRET"}});
  const ParcelReference shop = land.Survey("lots", Corners(50, 0, 60, 10));
  // 100 by 90 gives 9000, beyond the layer's definition of less than 1000, so requests must treat
  // the parcel as if it did not exist.
  const ParcelReference large = land.Survey("tax", Corners(70, 0, 170, 90), Stated(9000));
  land.options.properties = {{"enforceDefinitionQueryDuringEdit", "true"}};
  // The ids come from Layer(), because the requests below name their layers by the same call. The
  // record layer shows only records without a name.
  land.options.map = Format(R"({"timeZone": "Europe/Berlin", "layers": [
      {"id": %s, "source": "tax", "definition": "StatedArea < 1000", "fields": [{"name": "owner", "visible": false}]},
      {"id": %s, "source": "lots", "fields": [{"name": "deed", "editable": false}]}, {"id": %s, "source": "tax_lines"},
      {"id": 90, "type": "Parcel Fabric Layer", "source": "land",
       "layers": [{"id": 91, "source": "land_records", "definition": "Name IS NULL"}]}]})",
                            land.Layer("tax"), land.Layer("lots"), land.Layer("tax_lines"));
  const Guid sealed = land.NewRecord();
  // Naming the record takes it out of its layer, which is why the reassignment finds no feature.
  land.Set({sealed, "land_records"}, {{"Name", "sealed"}});
  // The operations differ in what they call their list of parcels, so the key is passed in.
  const auto intoLots = [&](const char* key, const ParcelReference& parcel, std::string_view more) {
    return Format(R"("%s": %s, "targetParcelType": "%s", "targetParcelSubtype": -1, %s)", key, land.List({parcel}),
                  land.Layer("lots"), more);
  };
  const struct {
    const char* operation;
    String members;
    const char* words;
  } kCases[] = {
      {"duplicateParcels", intoLots("parcels", west, R"("repeatCount": 1)"), "'owner' is not published"},
      {"copyLinesToParcelType", intoLots("parentParcels", west, R"("useSourcePolygonAttributes": true)"),
       "'owner' is not published"},
      {"merge",
       Merging(Format(R"("targetParcelType": "%s", "attributeOverrides": {"owner": "me"})", land.Layer("tax_lines"))),
       "'owner' is not published"},
      {"merge", Merging(R"("attributeOverrides": {"Name": "<script>alert(1)</script>"})"), "Name"},
      {"merge", Merging(R"("attributeOverrides": {"shape": null})"), "'shape'"},
      {"copyLinesToParcelType", intoLots("parentParcels", shop, R"("attributeOverrides": {"deed": "mine"})"),
       "not editable"},
      {"copyLinesToParcelType", intoLots("parentParcels", shop, R"("attributeOverrides": {"use": 7})"), "7"},
      {"duplicateParcels", intoLots("parcels", shop, R"("updateField": "use", "repeatCount": 3)"), "3"},
      {"duplicateParcels", intoLots("parcels", shop, R"("updateField": "deed")"), "not editable"},
      {"duplicateParcels",
       intoLots("parcels", shop,
                Format(R"("parcelFieldMap": [{"sourceLayerId": "%1", "sourceField": "owner",
           "targetLayerId": "%1", "targetField": "deed"}])",
                       land.Layer("lots"))),
       "not editable"},
      {"deleteParcels", Format(R"("parcels": %s)", land.List({large})), "has no feature"},
      {"divide", land.Dividing(large, "ProportionalArea", 2, 0), "has no feature"},
      {"reassignFeaturesToRecord",
       Format(R"("sourceRecord": "%s", "targetRecord": "%s", "deleteSourceRecord": true)", sealed, land.record),
       "has no feature"},
  };
  const std::vector<String> before = land.EverythingNow();
  for (const auto& row : kCases) {
    const Answer answer = land.Try(row.operation, row.members);
    EXPECT_THAT(answer.Error(), HasSubstr(row.words)) << row.members;
    EXPECT_LT(answer.status, 500) << answer.body;
  }
  EXPECT_EQ(land.EverythingNow(), before);
  // The same operation passes once it no longer asks for the source's attributes. It shows that
  // the refusals above come from the fields and not from the parcel.
  land.Do("copyLinesToParcelType",
          intoLots("parentParcels", west, R"("attributeOverrides": {"use": 2, "surveyed": 1767225600000})"));
  // The owner stays null, so the hidden value did not travel along. The time 1767225600000 is
  // midnight UTC at the start of 2026, shown as 01:00 because the map's zone, Europe/Berlin, is an
  // hour ahead in winter.
  EXPECT_THAT(land.Now("lots", "owner, use, surveyed", "IsSeed = 1"), ElementsAre("null|2|2026-01-01 01:00:00"));
}

TEST_F(ParcelServer, ReadsPlacesInTheReferenceOfTheMap) {
  land.options.map = Format(R"({"spatialReference": 4326, "layers": [{"id": %s, "source": "tax"},
      {"id": 90, "type": "Parcel Fabric Layer", "source": "land", "layers": [{"id": 91, "source": "land_records"}]}]})",
                            land.Layer("tax"));
  // Covers west from its left edge to x = 10 with a margin of 1 on the outer sides, so the clip
  // halves the parcel.
  Shape half = ShapeOf(Box(-1, -1, 10, 21));
  half.reference = Reference(kTestReference);
  Envelope box = half.Bounds();
  // The request carries no reference of its own; its coordinates are given in degrees because the
  // map's reference is 4326, while the parcels are stored in kTestReference.
  box.Project(Reference(kWgs84));
  land.Do("clip", Format(R"("parentParcels": %1, "clippingParcels": [], "clippingGeometry": {"type": "Polygon",
      "coordinates": [[[%2,%3], [%4,%3], [%4,%5], [%2,%5], [%2,%3]]]})",
                         land.List({west}), NumberText(box.xMin), NumberText(box.yMin), NumberText(box.xMax),
                         NumberText(box.yMax)));
  // Two halves of west and the untouched east. Degrees read as the data's own units would not cut
  // west at its middle.
  EXPECT_THAT(land.ParcelsNow("tax"), SizeIs(3));
}

TEST_F(ParcelServer, SubscribersHearOfItsEdits) {
  land.options.webhookEvents = "rowsCreated,rowsChanged,rowsDeleted";
  // The preview comes first, so a message it queued by mistake would show before the real merge
  // adds its own.
  land.Do("merge", Merging(R"("updateFeatures": false)"));
  EXPECT_THAT(land.Service().QueuedWebhooks(), IsEmpty());
  const Answer merged = land.Do("merge", Merging());
  ASSERT_THAT(land.Service().QueuedWebhooks(), SizeIs(1));
  const ComPtr<IJSONObject> message = land.Service().QueuedWebhooks().front();
  EXPECT_EQ(JsonAt(message, "editMoment"), merged.At("moment"));
  // Deletions are subscribed to as well, but a merge retires its parents by changing their rows:
  // one row is created, two are changed and none is deleted.
  EXPECT_EQ(JsonAt(message, "events"), R"(["rowsCreated","rowsChanged"])");
}

TEST_F(ParcelServer, RefusesAFabricWhoseTopologyIsSwitchedOff) {
  // The service has to start while the fabric is still enabled. Prepare then switches the topology
  // off under it, and the next request must notice.
  land.Service();
  Prepare(land, R"({"fabrics": [{"name": "land", "parcelTypes": ["tax", "lots"], "enabled": false}]})");
  EXPECT_EQ(land.Try("merge", Merging()).result, E_TOPOLOGY_DISABLED);
  EXPECT_THAT(land.Service().log.Texts(1),
              Contains(StartsWith("Parcel fabric topology is currently disabled.. HRESULT = 0x80043512")));
}

TEST_F(ParcelServer, APreviewKeepsNothing) {
  const std::vector<String> before = land.EverythingNow();
  // The whole body is compared: a preview of a deletion has no moment, because nothing was saved.
  EXPECT_EQ(land.Do("deleteParcels", Format(R"("parcels": %s, "updateFeatures": false)", land.List({west}))).body,
            R"({"success":true})");
  land.Do("divide", land.Dividing(west, "ProportionalArea", 2, 0, R"("updateFeatures": false)"));
  EXPECT_EQ(land.EverythingNow(), before);
}

// "LAYER/OBJECT to XMAX" for each new shape.
std::vector<String> ChangesIn(const Answer& preview) {
  // The preview's edits arrive as a protobuf message in base64. From each layer edit only the
  // first added feature is read, with its first value taken as the object id.
  kelvoPBuffer::LayerEditCollection edits;
  EXPECT_TRUE(edits.ParseFromString(DecodeBase64(preview.At("pbfResponse")).value()));
  std::vector<String> changes;
  for (const kelvoPBuffer::LayerEdit& edit : edits.layer_edits()) {
    const Shape shape = DecodeCompact(edit.adds(0).compact_shape());
    changes.push_back(Format("%d/%d to %g", edit.layer_id(), edit.adds(0).values(0).integer(), shape.Bounds().xMax));
  }
  return changes;
}

TEST_F(ParcelServer, PreviewsAndMergesPoints) {
  const ParcelReference corner = land.At("land_points", 30, 20), better = land.Add("land_points", Point(31, 21));
  // Ends after "updateFeatures" with its value still open, so the preview and the real edit send
  // the same request apart from "false" or "true". The corner keeps its identity while the other
  // point supplies the place.
  const String members = Format(R"("points": ["%s", "%s"], "preservePointGuid": "%s", "locationPointGuid": "%s",
      "removeLines": false, "attributeOverrides": {"Name": "P7"}, "updateFeatures": )",
                                better.id, corner.id, corner.id, better.id);
  const std::vector<String> before = land.EverythingNow();
  const Answer preview = land.Do("mergeParcelPoints", members + "false");
  EXPECT_EQ(KeysOf(preview.json), "featuresCollapsed,geometriesCorrupted,pbfResponse,success");
  EXPECT_EQ(land.EverythingNow(), before);

  // East is the second row of "tax", and its right edge moves from 30 to 31 with the corner.
  EXPECT_THAT(ChangesIn(preview), ::testing::AllOf(SizeIs(4), Contains(land.Layer("tax") + "/2 to 31")));

  EXPECT_EQ(KeysOf(land.Do("mergeParcelPoints", members + "true").json),
            "moment,exceededTransferLimit,serviceEdits,success");
  // The kept point has the corner's id at the other point's place (31, 21), and the override has
  // named it.
  EXPECT_THAT(land.Now("land_points", "global_id, shape", "Name = 'P7'"),
              ElementsAre(::testing::AllOf(StartsWith(GuidText(corner.id)), HasSubstr("[31,21]"))));
}

TEST_F(ParcelServer, APreviewShowsOnlyWhatALayerShows) {
  const ParcelReference corner = land.At("land_points", 30, 20), better = land.Add("land_points", Point(31, 21));
  // "tax" appears twice, once filtered to retired parcels and once whole. The line layer asks for
  // a direction above 0, and the points have no layer at all, so only layer 2 may show a change.
  land.options.map = R"({"layers": [
      {"id": 1, "source": "tax", "definition": "RetiredByRecord IS NOT NULL"}, {"id": 2, "source": "tax"},
      {"id": 3, "source": "tax_lines", "definition": "Direction > 0"},
      {"id": 90, "type": "Parcel Fabric Layer", "source": "land", "layers": [{"id": 91, "source": "land_records"}]}]})";
  // Neither the point to keep nor the place is named here; the shape still reaches 31, the place
  // of the first point listed.
  const Answer preview = land.Do("mergeParcelPoints", Format(R"("points": ["%s", "%s"], "removeLines": false,
      "updateFeatures": false)",
                                                             better.id, corner.id));
  EXPECT_THAT(ChangesIn(preview), ElementsAre("2/2 to 31"));
}

TEST_F(ParcelServer, SavesAnEditOfMoreRowsThanItLists) {
  // West becomes 500 slanting strips. With so many rows the reply leaves out "serviceEdits" and
  // sets the limit flag, yet all of them are saved: 500 strips and east make 501.
  const Answer answer =
      land.Do("divide", land.Dividing(west, "ProportionalArea", 500, 0, R"("divideLineBearing": 71)"));
  EXPECT_EQ(KeysOf(answer.json), "moment,exceededTransferLimit,success");
  EXPECT_EQ(answer.At("exceededTransferLimit"), "true");
  EXPECT_THAT(land.ParcelsNow("tax"), SizeIs(501));
  EXPECT_THAT(land.ErrorsNow(), IsEmpty());
}

TEST_F(ParcelServer, ShowsNoRowsWhereTheyCannotBeQueried) {
  // Without the query capability the reply must not list the edited rows. The merge itself still
  // goes through, leaving one parcel of two.
  land.options.capabilities = "Create,Editing";
  EXPECT_EQ(KeysOf(land.Do("merge", Merging()).json), "moment,exceededTransferLimit,success");
  EXPECT_THAT(land.ParcelsNow("tax"), SizeIs(1));
}

TEST_F(ParcelServer, AnEditMayContinueTheOneBefore) {
  const String first = land.Do("merge", Merging()).At("moment");
  // Has to be read after the merge, as the parcel to divide is the one the merge has made.
  const String dividing = land.Dividing(land.ParcelsNow("tax").at(0), "ProportionalArea", 2, 0);
  EXPECT_EQ(land.Do("divide", dividing + R"(, "usePreviousEditMoment": true)").At("moment"), first);
  // Without the option an edit gets a moment of its own. The empty members also send a request
  // that has only the frame of Try.
  EXPECT_NE(land.Do("build", "").At("moment"), first);
}

TEST_F(ParcelServer, LogsItsStepsAndNoToken) {
  // The token is given twice, among the properties of the request and as a member of the
  // operation's input, because the log shows the input and either way could bring it there.
  land.Service().requestProperties = R"({"token": "hush"})";
  land.Do("merge", Merging(R"("token": "hush")"));
  const std::vector<String> lines = land.Service().log.Texts();
  EXPECT_THAT(lines, IsSupersetOf({"Entering ParcelFabricServer::HandleREST_MergeOperation",
                                   "Published version: DVN.DEFAULT, edit version: ann.v1", "isEditing is TRUE.",
                                   "Merge succeeded", "CommitTransaction succeeded"}));
  EXPECT_THAT(lines, Contains(HasSubstr(";operationName=merge;operationInput={")));
  // Checks every line at all levels of the log, not just the ones named above.
  EXPECT_THAT(lines, Each(Not(HasSubstr("hush"))));
}

// The fabric's own tests tell what the operations do; these, that each parameter arrives in its place.

TEST_F(ParcelServer, MergesClipsAndTransfers) {
  // Only east has an owner, so "Miller" in the result shows that "mergeInto" chose which parent's
  // attributes are kept. The name comes from the override and 601 is the sum of 400 and 201.
  land.Set(east, {{"owner", "Miller"}});
  land.Do("merge", Merging(Format(R"("mergeInto": "%s", "attributeOverrides": {"Name": "7"})", east.id)));
  EXPECT_THAT(land.Now("tax", "owner, Name, StatedArea"), ElementsAre("Miller|7|601"));

  // Clips all current parcels with a box from x = -5 to `x` that reaches beyond them above and
  // below, so the cut is a vertical line. Returns the widths of what is left, sorted as text.
  const auto clip = [&](double x, const char* option) {
    land.Do("clip", Format(R"("parentParcels": %s, "clippingParcels": [], "clipOption": "%s", "clippingGeometry":
        {"type": "Polygon", "coordinates": [[[-5,-5], [%g,-5], [%g,25], [-5,25], [-5,-5]]]})",
                           land.List(land.ParcelsNow("tax")), option, x, x));
    std::vector<String> widths;
    for (const Shape& parcel : ShapesIn(land.Edited("tax"), Registry::kCurrent))
      widths.push_back(NumberText(parcel.Bounds().Width()));
    std::ranges::sort(widths);
    return Join(widths, " ");
  };
  // Each clip works on the result of the last. The merged parcel spans 0 to 30; discarding up to 3
  // leaves 3 to 30, which is 27. Keeping what lies before 24 leaves 3 to 24, which is 21. Cutting
  // at 9 and keeping both gives 6 and 15, where "15" sorts before "6" as text.
  EXPECT_EQ(clip(3, "discardarea"), "27");
  EXPECT_EQ(clip(24, "PreserveArea"), "21");
  EXPECT_EQ(clip(9, "both"), "15 6");

  const Parcels pieces = land.ParcelsNow("tax");
  land.Do("transferParcel", Format(R"("transferParcelFeature": %s, "sourceParcelFeatures": [],
      "targetParcelFeatures": %s, "defaultAreaUnit": 9002)",
                                   land.Named(pieces[0]), land.List({pieces[1]})));
  // A single row is left, so the transferred piece has gone into the other, which took the unit
  // from the request.
  EXPECT_THAT(land.Now("tax", "StatedAreaUnit"), ElementsAre("9002"));
  EXPECT_THAT(land.ErrorsNow(), IsEmpty());
}

TEST_F(ParcelServer, CopiesMovesAndDeletesParcels) {
  land.Set(west, {{"owner", "Miller"}});
  // Marks one line of the first parcel, so that the copy of its lines can be recognised below.
  land.Set(land.Find("tax_lines").front(), {{"LabelPosition", 2}});
  const String toLots = Format(R"("targetParcelType": "%s", "targetParcelSubtype": 2)", land.Layer("lots"));
  // Three copies numbered from 10 in steps of 5 are named 10, 15 and 20. The 1 in the field map is
  // no mapping; the operation succeeds beside it, and the real entry carries the owner into
  // "deed".
  land.Do("duplicateParcels", Format(R"("parcels": %s, %s, "repeatCount": 3, "updateField": "Name", "startValue": 10,
      "incrementValue": 5, "parcelFieldMap": [1, {"sourceLayerId": "%s", "sourceField": "owner", "targetLayerId": "%s",
      "targetField": "deed"}])",
                                     land.List({west}), toLots, land.Layer("tax"), land.Layer("lots")));
  EXPECT_THAT(land.Now("lots", "Name, use, deed", Format("CreatedByRecord = '%s'", land.record)),
              ElementsAre("10|2|Miller", "15|2|Miller", "20|2|Miller"));
  // Three copies on the same ground form three pairs. West lies there too but in another type, and
  // adds no error.
  EXPECT_THAT(land.ErrorsNow(), SizeIs(3)) << "each pair of copies overlaps";
  // Clears the copies away, or the list of all lots below would hold more than the moved parcel.
  land.Do("deleteParcels", Format(R"("parcels": %s)", land.List(land.ParcelsNow("lots"))));
  land.Do("changeParcelType", Format(R"("parcels": %s, %s)", land.List({east}), toLots));
  // The empty condition includes retired rows, so the deleted copies are gone altogether. East has
  // kept its id in the new table.
  EXPECT_THAT(land.Now("lots", "global_id, use", ""), ElementsAre(GuidText(east.id) + "|2"));

  land.Do("copyLinesToParcelType", Format(R"("parentParcels": %s, %s, "markParentAsHistoric": true,
      "useSourcePolygonAttributes": true, "useSourceLineAttributes": true, "attributeOverrides": {"Name": "new"})",
                                          land.List({west}), toLots));
  EXPECT_THAT(land.Now("lots_lines", "LabelPosition", "LabelPosition = 2"), SizeIs(1));
  // Three sources meet in one row: the owner from the parent, the name from the override and the
  // use from the subtype.
  EXPECT_THAT(land.Now("lots", "owner, Name, use", "IsSeed = 1"), ElementsAre("Miller|new|2"));
  // East has moved to the other type, and west was marked historic when its lines were copied.
  EXPECT_THAT(land.ParcelsNow("tax"), IsEmpty());
}

TEST_F(ParcelServer, KeepsRecordsAndHistory) {
  const Guid other = land.NewRecord();
  const String features = Format(R"("parcelFeatures": %s)", land.List({west}));
  // Reads without the current-only condition, because west is retired for part of the test and
  // would otherwise drop out of the list.
  const auto records = [&] { return land.Now("tax", "CreatedByRecord, RetiredByRecord", "").at(0); };
  // An empty "writeAttribute" falls back to the record of creation, so the retirement stays null.
  land.Do("assignFeaturesToRecord", features + R"(, "writeAttribute": "")");
  EXPECT_EQ(records(), Format("%s|null", land.record));
  // The attribute's name is accepted in lower case, and "record" here replaces the one that Try
  // puts in.
  land.Do("assignFeaturesToRecord",
          features + Format(R"(, "writeAttribute": "retiredbyrecord", "record": "%s")", other));
  EXPECT_EQ(records(), Format("%s|%s", land.record, other));
  // Takes back the retirement; the last reading of the records shows null in that place again.
  land.Do("updateParcelHistory", features + R"(, "setAsHistoric": false)");
  land.Do("reassignFeaturesToRecord",
          Format(R"("sourceRecord": "%s", "targetRecord": "%s", "deleteSourceRecord": true)", land.record, other));
  EXPECT_EQ(records(), Format("%s|null", other));
  // Only the target is left, so the source record was deleted after its features had moved.
  EXPECT_THAT(land.Now("land_records", "global_id", ""), ElementsAre(GuidText(other)));
}

TEST_F(ParcelServer, BuildsFromSeedsWithinAnExtent) {
  const auto seeds = [&] { return Join(land.Now("tax", "IsSeed"), " "); };
  // Closes a triangle against east's right edge, reaching out to x = 40. No parcel covers it yet,
  // so it can yield a third seed.
  land.Add("tax_lines", Line({{30, 0}, {40, 10}, {30, 20}}));
  land.Do("setParcelLineLabelPosition", Format(R"("parcelFeatures": %s)", land.List({west})));
  EXPECT_THAT(land.Now("tax_lines", "LabelPosition", "LabelPosition = 1"), SizeIs(4));
  land.Do("shrinkToSeed", Format(R"("parcelFeatures": %s)", land.List({west, east})));
  // The extent ends at x = 31 and the triangle does not lie within it, so no seed is made there
  // until the call without an extent.
  land.Do("createSeeds", R"("extent": {"bbox": [-1, -1, 31, 21]})");
  EXPECT_EQ(seeds(), "1 1");
  land.Do("createSeeds", "");
  // Now the extent ends at x = 21, which takes in west alone, hence a count of 1.
  EXPECT_THAT(land.Do("reconstructFromSeeds", R"("extent": {"bbox": [-1, -1, 21, 21]})").body,
              StartsWith(R"({"reconstructedParcelCount":1,"moment":)"));
  land.Do("build", R"("buildExtent": "-1,-1,31,21")");
  // East is built by the wider extent, given here as plain text with commas. The triangle lies
  // partly outside and remains a seed.
  EXPECT_EQ(seeds(), "0 0 1");
}

TEST_F(ParcelServer, AdjustsByLeastSquares) {
  // Holds one end of the measured line in place, so the whole correction falls on the other end.
  land.Set(land.At("land_points", 0, 0), {{"IsFixed", 1}});
  // The line is drawn 20 long but measured as 20.5, which leaves half a unit to adjust.
  land.Set(land.Find("tax_lines").front(), {{"Direction", 90.0}, {"Distance", 20.5}});
  // Returns how many points the analysis wants to move. The consistency check leaves no vectors,
  // the weighted one leaves one.
  const auto analyze = [&](const char* type) {
    land.Do("analyzeByLeastSquaresAdjustment", Format(R"("analysisType": "%s", "convergenceTolerance": 0.0001)", type));
    return land.Now("land_adjustment_vectors", "PointId", "").size();
  };
  const auto apply = [&](double tolerance) {
    land.Do("applyLeastSquaresAdjustment", Format(R"("movementTolerance": %g, "updateAttributes": true)", tolerance));
    return ShapesIn(land.Edited("tax")).front().Bounds().xMax;
  };
  EXPECT_EQ(analyze("consistency_check"), 0u);
  EXPECT_EQ(analyze("WEIGHTED_LEAST_SQUARES"), 1u);
  // The shift of 0.5 lies below the tolerance of 0.6, so the parcel stays. With 0.01 the same
  // analysis is applied and the edge reaches 20.5.
  EXPECT_EQ(apply(0.6), 20);
  EXPECT_NEAR(apply(0.01), 20.5, 0.001);
  // Only the lower right corner has moved: the sides are 20.5 and 20 at a height of 20, so the
  // area is 20.25 * 20 = 405.
  EXPECT_NEAR(ParseNumber(land.Now("tax", "CalculatedArea").front()).value_or(0), 405, 0.001);
}

TEST_F(ParcelServer, RunsJobsInThePlainProgram) {
  // Another process opens the file, so the land has to be saved first. Service() is not called
  // here, hence no version "ann.v1" and the merge into DEFAULT.
  land.unit.Commit();
  const RunningProgram program({land.Path()});
  // Submits the merge as a job and waits for its end. In the patterns a dot stands for each outer
  // brace, which has a meaning of its own in a regular expression.
  const auto merge = [&] {
    const HttpResult submitted = program.Service("test", "ParcelFabricServer")
                                     .Post("/merge", {{"gdbVersion", "DEFAULT"},
                                                      {"sessionId", kSession},
                                                      {"record", GuidText(land.record)},
                                                      {"parentParcels", land.List({west, east})},
                                                      {"targetParcelType", land.Layer("tax")},
                                                      {"async", "true"}});
    EXPECT_THAT(submitted.body,
                ::testing::MatchesRegex(Format(R"(."statusUrl":"%s/rest/services/test/ParcelFabricServer/jobs/\w+",)"
                                               R"("success":true.)",
                                               program.Url())));
    return AwaitJob(submitted.At("statusUrl"));
  };
  EXPECT_THAT(merge().body, ::testing::MatchesRegex(R"(."status":"kelvoJobSucceeded","percentComplete":100,)"
                                                    R"("progressMessage":"Merge","moment":[0-9]{13},)"
                                                    R"("exceededTransferLimit":true,"success":true.)"));
  EXPECT_THAT(land.Current("tax", "StatedArea"), ElementsAre("601"));

  // The very same request again: the parents were retired by the first job, so this one is
  // accepted but fails, with no moment and the reason among its messages.
  const HttpResult again = merge();
  EXPECT_EQ(again.At("status"), "kelvoJobFailed");
  EXPECT_EQ(again.At("moment"), "null");
  EXPECT_EQ(again.At("messages/0/type"), "kelvoJobMessageTypeError");
  EXPECT_THAT(again.At("messages/0/description"), HasSubstr("retired"));
}

}  // namespace
}  // namespace kelvo::test
