// Ownership and hidden fields hold on every road to rows, as they do in a query.

#include "office.h"
#include "support/gdal.h"
#include "support/paths.h"

namespace kelvo::test {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

// Ann has the wells 1 and 2, Bob has well 3. All that Ann must not learn has SECRET in it.
class PrivateWells : public Office {
 protected:
  // Prepare comes before the UPDATE because that writes `creator` on rows of a table which is
  // tracked by then. Bob's file is attached only after Serve, since it goes through the service.
  // The order of the steps matters to each test that builds on them.
  PrivateWells() {
    MakeWells();
    Prepare(R"("history": "branches", "validation": true, "tables": [{
        "name": "wells", "tracking": true, "attachments": true, "fullText": ["name", "secret"],
        "rules": [{"name": "shallow", "kind": "Validation", "expression": "depth < 15"}]}])");
    // Only row 3 meets the condition: it gets the creator bob and the name SECRET, while rows 1
    // and 2 get ann and keep their names. GDAL writes to the file directly, so the owners do not
    // depend on who is the user at the time.
    EditWithGdal(data, "UPDATE wells SET creator = iif(fid = 3, 'bob', 'ann'), name = iif(fid = 3, 'SECRET', name)");
    Serve(R"("layers": [{"id": 0, "source": "wells", "fields": [{"name": "secret", "visible": false}]},
                        {"id": 1, "source": "GDB_ValidationPointErrors"}])",
          WithPrivateRows(kValidation));
    // `user` decides in whose name the requests that follow are sent. As Bob the query yields the
    // id of well 3 alone, so `bobs` is one id without commas and can be sought as a piece of text.
    // Ann is set last, and so each test starts as her.
    user = "bob";
    Attach(3, "SECRET.txt");
    bobs = Values(0, "global_id");
    user = "ann";
  }

  // `shown` is something of Ann's, which tells that the bytes can be searched.
  void ExpectOnlyAnns(const String& bytes, const char* shown, std::string_view road) const {
    // Without this check an empty or compressed answer would pass, as nothing hidden can be found
    // in it either.
    EXPECT_TRUE(bytes.find(shown) != String::npos) << road;
    // The search minds the case: "SECRET" finds Bob's values and the values of the hidden field,
    // "secret" finds the name of that field. The id would give away that Bob's row exists even
    // where its values are left out.
    for (const String& hidden : {String("SECRET"), String("secret"), bobs})
      EXPECT_TRUE(bytes.find(hidden) == String::npos) << road << " has " << hidden;
  }

  // The global id of well 3, as a query by Bob returns it.
  String bobs;
};

// The first five formats are searched as raw bytes. For SQLite this covers the whole file, with
// whatever is left in pages that no query reads. The other three are searched in the text that
// ogrinfo prints of them.
TEST_F(PrivateWells, StayOutOfExtractsAndExports) {
  for (const char* format : {"sqlite", "json", "featureCollection", "csv", "geojson"})
    ExpectOnlyAnns(ReadWholeFile(Export(format)), "two", format);
  ExpectOnlyAnns(Gdal({"ogrinfo", "-al", "-q", Export("excel")}), "two", "excel");
  ExpectOnlyAnns(Gdal({"ogrinfo", "-al", "-q", Export("kml")}), "two", "kml");
  // The shapefile comes as a zip archive, which /vsizip/ lets GDAL read without unpacking it.
  ExpectOnlyAnns(Gdal({"ogrinfo", "-al", "-q", "/vsizip/" + Export("shapefile").string()}), "two", "shapefile");
}

TEST_F(PrivateWells, StayPrivateWhenAnotherProgramDropsTheColumnOfTheirCreators) {
  // The column that tells whose a row is goes away behind the back of the service. Ann must still
  // get her "one", so hiding all rows would not pass, and she must not get Bob's name in exchange.
  EditWithGdal(data, "ALTER TABLE wells DROP COLUMN creator");
  EXPECT_THAT(Values(0, "name"), AllOf(HasSubstr("one"), Not(HasSubstr("SECRET"))));
}

TEST_F(PrivateWells, StayOutOfReplicasTheirDownloadsAndChanges) {
  // Taken before any edit, so that ChangesSince has to cover all that Ann and Bob do below.
  const Parameters generations = Generations();
  FieldCopy copy = TakeReplica();
  ExpectOnlyAnns(ReadWholeFile(copy.Path()), "two", "the replica");

  // The new name is what `shown` looks for in both answers: it proves that changes do arrive, and
  // that Bob's are left out of them.
  Edit(0, {{"updates", R"([{"attributes": {"fid": 1, "name": "renamed"}}])"}});
  user = "bob";
  // Bob makes each kind of change that could give him away: a new row, a deleted one, whose id
  // would stand in a list of deletes, and a file on the new row, which is number 4 after the three
  // wells.
  Edit(0, {{"adds", R"([{"attributes": {"name": "SECRET"}, "geometry": {"type": "Point", "coordinates": [4, 4]}}])"},
           {"deletes", "[3]"}});
  Attach(4, "SECRET.txt");
  user = "ann";
  ExpectOnlyAnns(ChangesSince(generations).body, "renamed", "extractChanges");
  Synchronise(copy);
  // The download itself is searched and not the copy that took it in, since a script could carry
  // values that never end up in a row.
  ExpectOnlyAnns(ReadWholeFile(folder.Path() / "down.gpkg"), "renamed", "the download");
}

TEST_F(PrivateWells, AreOutOfReachOfUploads) {
  const FieldCopy copy = TakeReplica();
  // An upload written by hand, as a client could send it. %1 is Bob's well, which Ann tries to
  // change, to delete and to hang a file on. %2 is her own well "one", where the depth is hers to
  // set but `secret` is hidden and `creator` is not for her to choose. %3 is the id of the new
  // file.
  const String edits = Format(R"([{"id": 0,
      "features": {"updates": [{"attributes": {"global_id": "%1", "depth": 0}},
                               {"attributes": {"global_id": "%2", "depth": 11, "secret": "known", "creator": "bob"}}],
                   "deleteIds": ["%1"]},
      "attachments": {"adds": [{"globalId": "%3", "parentGlobalId": "%1", "name": "ann.txt", "data": "eA==",
                                "contentType": "text/plain"}]}}])",
                              bobs, copy.Value("SELECT global_id FROM wells WHERE name = 'one'"), Id(1));
  Done(
      Ask(kFeatures, "/synchronizeReplica", {{"replicaID", copy.Id()}, {"syncDirection", "upload"}, {"edits", edits}}));
  // Read from the file, as a query by Ann would leave out both Bob's row and the hidden field. Of
  // all the edits only the depth 11 has arrived; `secret` and `creator` of the same row are as
  // they were.
  EXPECT_THAT(RowsOfFile(data, "SELECT depth, secret, creator FROM wells"),
              ElementsAre("11|SECRET|ann", "20|SECRET|ann", "30|SECRET|bob"));
  // The file from the constructor is still there, and ann.txt was not added to Bob's well.
  EXPECT_THAT(RowsOfFile(data, "SELECT name FROM wells_attachments"), ElementsAre("SECRET.txt"));
}

TEST_F(PrivateWells, AreValidatedByTheirOwners) {
  // With returnEdits the answer carries the edits to the errors too, which makes it one more road
  // on which Bob's row could get out.
  const Parameters rules = {{"evaluationType", R"(["validationRules"])"}, {"returnEdits", "true"}};
  ExpectOnlyAnns(Done(Ask(kValidation, "/evaluate", rules)).body, "shallow", "evaluate");
  // The rule wants a depth below 15. Wells 2 and 3 break it, but an evaluation by Ann reports her
  // own well 2 alone.
  EXPECT_EQ(Values(1, "FeatureObjectID"), "2");
  // To Bob the row of Ann's error is not there, and yet it is not gone.
  user = "bob";
  Done(Ask(kValidation, "/evaluate", rules));
  EXPECT_EQ(Values(1, "FeatureObjectID"), "3");
  user = "root";
  // Root sees the rows of both, which shows that Bob's evaluation has kept the error of Ann's well
  // 2.
  EXPECT_EQ(Values(1, "FeatureObjectID"), "2,3");
}

// Ann has parcel 101, Bob has 102 and 103. The map hides the field "owner".
class PrivateParcels : public Office {
 protected:
  // The id under which the map publishes `parcels`. Parcels() and the field maps below write the
  // same 2 in their texts, so they must change together.
  static constexpr int kLayer = 2;

  PrivateParcels() {
    std::filesystem::copy_file(testing_paths::SamplesFolder() / "cadastre.gpkg", data);
    Prepare(R"("tables": [{"name": "parcels", "tracking": true}])");
    // This follows Prepare, like the UPDATE of the wells, and gives every parcel the owner SECRET,
    // so that any answer that copies the field shows it.
    EditWithGdal(data, "UPDATE parcels SET creator = iif(Name = '101', 'ann', 'bob'), owner = 'SECRET'");
    Serve(R"("layers": [{"id": 2, "source": "parcels", "fields": [{"name": "owner", "visible": false}]},
                        {"id": 3, "source": "cadastre_points", "fields": [{"name": "IsFixed", "visible": false}]},
                        {"id": 7, "type": "Parcel Fabric Layer", "source": "cadastre",
                         "layers": [{"id": 8, "source": "cadastre_records"}]}])",
          WithPrivateRows(kParcels));
    // As root the query returns the ids of all three parcels; as Ann it would return one, and the
    // positions 1 and 2 would not exist.
    user = "root";
    m_ids = Split(Values(kLayer, "global_id"), ",");
    m_record = Values(8, "global_id");
    user = "ann";
  }

  // By their positions, from 0.
  String Parcels(std::initializer_list<size_t> positions) const {
    // Parcels({1, 2}) gives a list of two objects with the ids of 102 and 103. A position beyond
    // the last parcel throws, because of at().
    std::vector<String> parcels;
    for (const size_t at : positions) parcels.push_back(Format(R"({"layerId": 2, "id": "%s"})", m_ids.at(at)));
    return "[" + Join(parcels, ",") + "]";
  }

  HttpResult Operate(const String& operation, const Parameters& form) const {
    // Adds what the operations share to the form of the caller, with a new session for each call.
    Parameters all =
        form + Parameters{{"gdbVersion", "DVN.DEFAULT"}, {"sessionId", GuidText(NewGuid())}, {"record", m_record}};
    // The two operations that copy need a target type and a subtype, a merge needs the type alone,
    // and the others get neither.
    const bool copies = operation == "duplicateParcels" || operation == "copyLinesToParcelType";
    if (copies) all.emplace_back("targetParcelSubtype", "-1");
    if (copies || operation == "merge") all.emplace_back("targetParcelType", "2");
    return Ask(kParcels, "/" + operation, all);
  }

  // Read from the file, so the names do not depend on the user. Parents of a merge stay in the
  // table with RetiredByRecord set, and the condition leaves them out.
  std::vector<String> Current() const {
    return RowsOfFile(data, "SELECT Name FROM parcels WHERE RetiredByRecord IS NULL ORDER BY object_id");
  }

 private:
  std::vector<String> m_ids;
  String m_record;
};

TEST_F(PrivateParcels, AreCopiedRetiredAndDeletedByTheirOwnersAndAdministratorsAlone) {
  // Ann is the user here. One foreign parcel among her own is enough for a refusal, as in the
  // merge of 101 with 102. The answer is "not found", the same as for an id that does not exist.
  // All five requests have run before the first answer is checked.
  for (const HttpResult& refused :
       {Operate("merge", {{"parentParcels", Parcels({0, 1})}}), Operate("deleteParcels", {{"parcels", Parcels({2})}}),
        Operate("duplicateParcels", {{"parcels", Parcels({2})}}),
        Operate("copyLinesToParcelType", {{"parentParcels", Parcels({2})}}),
        Operate("clip", {{"parentParcels", Parcels({0})}, {"clippingParcels", Parcels({1})}})}) {
    EXPECT_EQ(refused.At("error/extendedCode"), std::to_string(E_NOT_FOUND)) << refused.body;
  }
  EXPECT_THAT(Current(), ElementsAre("101", "102", "103"));

  user = "bob";
  // Both parents are Bob's. The new parcel takes their place, and the answer describes it without
  // the hidden owner.
  const HttpResult merged =
      Done(Operate("merge", {{"parentParcels", Parcels({1, 2})}, {"attributeOverrides", R"({"Name": "104"})"}}));
  EXPECT_THAT(merged.body, AllOf(HasSubstr(R"("Name":"104")"), Not(HasSubstr("SECRET"))));
  // Root did not create 101 and may delete it all the same, which leaves only the merged 104.
  user = "root";
  Done(Operate("deleteParcels", {{"parcels", Parcels({0})}}));
  EXPECT_THAT(Current(), ElementsAre("104"));
}

TEST_F(PrivateParcels, HaveAHiddenFieldThatNoOperationCopiesOrWrites) {
  const auto fieldMap = [](const char* layer, const char* from, const char* to) -> Parameters {
    return {{"parcelFieldMap",
             Format(R"([{"sourceLayerId": "%1", "sourceField": "%2", "targetLayerId": "%1", "targetField": "%3"}])",
                    layer, from, to)}};
  };
  // The hidden field is tried as a source under the id of the layer and in capitals, under the
  // name of the table, as a target, as the field to update and as an override. The last request
  // does the same with IsFixed on the layer of points.
  const std::pair<const char*, Parameters> requests[] = {
      {"duplicateParcels", fieldMap("2", "OWNER", "Name")},
      {"duplicateParcels", fieldMap("parcels", "owner", "Name")},
      {"duplicateParcels", fieldMap("2", "Name", "owner")},
      {"duplicateParcels", {{"updateField", "owner"}}},
      {"merge", {{"attributeOverrides", R"({"owner": "Bob"})"}}},
      {"mergeParcelPoints",
       {{"attributeOverrides", R"({"IsFixed": 1})"},
        {"updateFeatures", "true"},
        {"removeLines", "false"},
        {"points", Format(R"(["%s"])", NewGuid())}}},
  };
  // Bob owns the parcels 1 and 2, so the refusals below can come only from the field and not from
  // the ownership.
  user = "bob";
  const std::map<String, Parameters> own = {{"duplicateParcels", {{"parcels", Parcels({1})}}},
                                            {"merge", {{"parentParcels", Parcels({1, 2})}}},
                                            {"mergeParcelPoints", {}}};
  for (const auto& [operation, form] : requests)
    EXPECT_THAT(Operate(operation, own.at(operation) + form).body, HasSubstr("is not published")) << form[0].second;
  // The same kind of map with a published field goes through, so the form of the map was not the
  // reason for the refusals. Three parcels and this copy make 4, which also shows that no refused
  // request left one behind.
  Done(Operate("duplicateParcels", own.at("duplicateParcels") + fieldMap("2", "StatedArea", "Name")));
  EXPECT_EQ(Current().size(), 4u);
}

}  // namespace
}  // namespace kelvo::test
