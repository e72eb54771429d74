/*
 * Checks the answers of queryRelatedRecords, from grouping and paging to versions, ownership and
 * bad requests. Most tests create wells and visits with Fill, start a TestService on them, send a
 * request through Ask and let Groups shrink the answer to one short string. Ask puts the fixture's
 * relationship id into its request, so Fill or the test itself has to set that id first.
 */
#include "../geodatabase/version_helpers.h"
#include "support/test_service.h"

namespace kelvo::test {
namespace {

// Requests without outFields are expected to bring note, the displayField of Visits, which Groups
// reads by default. The %s stands behind the last member, so text put there must begin with a
// comma.
constexpr char kMap[] = R"({
    "layers": [{"id": 0, "name": "Wells", "source": "wells", "definition": "name <> 'closed'"}],
    "tables": [{"id": 1, "name": "Visits", "source": "visits", "displayField": "note", "definition": "note <> 'draft'",
                "fields": [{"name": "secret", "visible": false}]}]%s})";

// Well 1 has the visits a and b, well 2 has c to f, well 3 none; the map hides well 4 with its visit, and the draft.
class RelatedRecords : public ::testing::Test {
 protected:
  // Object ids follow the order of the inserts: old, new, dry and closed are wells 1 to 4, a to g
  // and draft are visits 1 to 8. Tests use these numbers directly, so new rows belong at the end.
  void Fill(Registration ofWells = Registration::NotVersioned, Registration ofVisits = Registration::NotVersioned) {
    wells = db.Create(Class("wells").Points().Text("name").Tracked().History(ofWells));
    // The name group by has a space and consists of SQL keywords, so sorting by it works only when
    // it is quoted. No row fills it.
    visits = db.Create(
        Class("visits").Integer("well").Text("note").Text("secret").Integer("group by").Tracked().History(ofVisits));
    relationship = db.Relate("well_visits", wells, visits, "well")->Id();
    for (const char* name : {"old", "new", "dry", "closed"}) {
      // The x is one degree of longitude in Web Mercator metres, so an answer in 4326 shows 1.
      Insert(wells, {{"name", name}, {"shape", Point(111319.49, 0)}, {"creator", *name == 'n' ? "bob" : "ann"}});
    }
    const std::pair<int32_t, const char*> rows[] = {{1, "a"}, {1, "b"}, {2, "c"}, {2, "d"},
                                                    {2, "e"}, {2, "f"}, {4, "g"}, {1, "draft"}};
    for (const auto& [well, note] : rows) {
      Insert(visits, {{"well", well}, {"note", note}, {"creator", *note == 'b' ? "bob" : "ann"}});
    }
  }

  // The members are pasted in as text, so they must be complete JSON members without braces. After
  // Fill, layers/0 leads from wells to visits and layers/1 back.
  Answer Ask(TestService& service, std::string_view members, std::string_view layer = "layers/0") const {
    return service.Ask(layer, "queryRelatedRecords", Format(R"({"relationshipId": %d, %s})", relationship, members));
  }

  // "1:a,b 2:c", and "+" when more is left; the error's message for a failure.
  static String Groups(const Answer& answer, std::string_view field = "note") {
    if (answer.status != 200) return answer.Error();
    std::vector<String> groups;
    for (int i = 0; answer.At(Format("relatedRecordGroups/%d", i)) != "absent"; ++i) {
      const auto at = [&](std::string_view path) { return answer.At(Format("relatedRecordGroups/%d/%s", i, path)); };
      const String count = at("count");
      groups.push_back(at("objectId") + ":" +
                       (count != "absent" ? count : at(Format("relatedRecords/*/attributes/%s", field))));
    }
    if (answer.At("exceededTransferLimit") == "true") groups.push_back("+");
    return Join(groups, " ");
  }

  static ServiceOptions Options(std::string_view moreOfMap = "") {
    ServiceOptions options;
    options.map = Format(kMap, moreOfMap);
    return options;
  }

  // Members are destroyed in reverse order, so the tables below are released before the database
  // goes.
  TestGeodatabase db;
  ComPtr<ITable> wells, visits;
  int32_t relationship = -1;
};

// Others edit both tables at once, whenever the service writes to the log and so between its searches too.
TEST_F(RelatedRecords, AndThoseOfSeveralLayersAreOfOneMoment) {
  Fill();
  // An update of well 1 copies its name to all visits and moves their ids by 9. The 8 visits start
  // with ids 1 to 8, so none lands on an id that another still holds. Ids found in one search
  // would be gone in the next.
  db.Sql(
      "CREATE TRIGGER both AFTER UPDATE ON wells WHEN NEW.object_id = 1 BEGIN "
      "UPDATE visits SET note = NEW.name, object_id = object_id + 9; END");
  TestService service(db, Options());
  int edits = 0;
  SetLogSink([&](std::string_view line) {
    if (line.find("SQLite") == line.npos) db.Sql(Format("UPDATE wells SET name = %d", ++edits));
  });
  const Answer related = Ask(service, R"("objectIds": "1,2")");
  EXPECT_EQ(related.At("relatedRecordGroups/*/objectId"), "1,2") << related.body;
  const Answer both = service.Ask("", "query", R"({"layerDefs": {"0": "1=1", "1": "1=1"}})");
  // Each edit leaves the same number in all names and notes, so a difference would mean that the
  // layers were read at two moments.
  EXPECT_EQ(both.At("layers/0/features/0/attributes/name"), both.At("layers/1/features/0/attributes/note"));
  EXPECT_GT(edits, 20);
}

TEST_F(RelatedRecords, AreGroupedOrderedPagedAndCounted) {
  Fill();
  TestService service(db, Options());
  // Offset and count run through the records of all groups in sequence, here a to f. Offset 3 with
  // count 2 skips a to c, takes d and e and leaves f, hence the +; offset 2 with count 4 ends
  // exactly at f. Sorting crosses groups too, so f brings well 2 to the front. With OR, draft
  // would slip through if the map's definition were joined without brackets.
  const std::pair<const char*, const char*> cases[] = {
      {R"("outFields": "*")", "1:a,b 2:c,d,e,f"},
      {R"("orderByFields": "group by, note DESC")", "2:f,e,d,c 1:b,a"},
      {R"("definitionExpression": "note > 'd' OR note = 'draft'")", "2:e,f"},
      {R"("resultOffset": 3, "resultRecordCount": 2)", "2:d,e +"},
      {R"("resultOffset": 1, "resultRecordCount": 2)", "1:b 2:c +"},
      {R"("resultOffset": 4, "resultRecordCount": 9)", "2:e,f"},
      {R"("resultRecordCount": 2)", "1:a,b +"},
      {R"("resultOffset": 2, "resultRecordCount": 4)", "2:c,d,e,f"},
      {R"("resultOffset": 4)", "2:e,f"},
      {R"("returnCountOnly": true)", "1:2 2:4 3:0"},
  };
  for (const auto& [members, expected] : cases) {
    // Well 4 is hidden and 99 does not exist, so neither gets a group; well 3 has no visits and
    // shows up only when counted.
    EXPECT_EQ(Groups(Ask(service, Format(R"("objectIds": "1,2,3,4,99", %s)", members))), expected) << members;
  }
  // The limit of 2 cuts the records but not the counts.
  TestService limited(db, Options(R"(, "maxRecordCount": 2)"));
  EXPECT_EQ(Groups(Ask(limited, R"("objectIds": "1,2")")), "1:a,b +");
  EXPECT_EQ(Groups(Ask(limited, R"("objectIds": "1,2", "returnCountOnly": true)")), "1:2 2:4");
}

// So many are read by the index of their key, source row by source row.
constexpr char kMany[] = "WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 11999) ";

TEST_F(RelatedRecords, AreTheSameWhereTheyAreMany) {
  Fill();
  // The 12000 rows go to wells 1, 2 and 3 in turn, 4000 each, on top of the 2 and 4 visible visits
  // of wells 1 and 2. Leading zeros make text order the order of the numbers.
  db.Sql(kMany + String("INSERT INTO visits(well, note, creator) SELECT 1 + i % 3, printf('n%05d', i), 'ann' FROM n"));
  TestService service(db, Options());
  // Well 1 has 4002 visible records, so offset 4001 leaves its last one, n11997, and the page goes
  // on with c and d of well 2.
  const std::pair<const char*, const char*> cases[] = {
      {R"("returnCountOnly": true)", "1:4002 2:4004 3:4000"},
      {R"("resultRecordCount": 3)", "1:a,b,n00000 +"},
      {R"("resultOffset": 4001, "resultRecordCount": 3)", "1:n11997 2:c,d +"},
      {R"("orderByFields": "note DESC", "resultRecordCount": 2)", "3:n11999,n11996 +"},
      {R"("definitionExpression": "note >= 'n11998'")", "2:n11998 3:n11999"},
  };
  for (const auto& [members, expected] : cases) {
    EXPECT_EQ(Groups(Ask(service, Format(R"("objectIds": "1,2,3,4,99", "outFields": "*", %s)", members))), expected);
  }
}

// This goes backwards, from visits to wells. Visits 1 and 2 both belong to well 1, which must
// appear in both groups, not just the first.
TEST_F(RelatedRecords, TwoSourcesShareOneRecordWithItsShape) {
  Fill();
  TestService service(db, Options());
  const Answer answer =
      Ask(service, R"("objectIds": "1,2", "outFields": "name", "outSR": 4326, "geometryPrecision": 3)", "layers/1");
  EXPECT_EQ(Groups(answer, "name"), "1:old 2:old") << answer.body;
  EXPECT_EQ(answer.At("relatedRecordGroups/*/relatedRecords/0/geometry/coordinates/0"), "1,1");
  const Answer bare = Ask(service, R"("objectIds": "1", "outFields": "name", "returnGeometry": false)", "layers/1");
  EXPECT_EQ(bare.At("relatedRecordGroups/0/relatedRecords/0/geometry"), "absent");
}

TEST_F(RelatedRecords, HiddenFieldsAndRowsOfOthersStayHidden) {
  Fill();
  ServiceOptions options = Options();
  // Ann now sees only rows she created. Well 2 is bob's and takes its visits with it, though they
  // are hers, and visit b is bob's too, which leaves 1:a.
  options.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}};
  options.caller.user = "ann";
  TestService service(db, options);
  const Answer all = Ask(service, R"("objectIds": "1,2", "outFields": "*")");
  EXPECT_EQ(Groups(all), "1:a");
  EXPECT_EQ(all.body.find("secret"), String::npos);
  EXPECT_EQ(Groups(Ask(service, R"("objectIds": "1,2", "returnCountOnly": true)")), "1:1");
  for (const char* members :
       {R"("outFields": "secret")", R"("orderByFields": "secret")", R"("definitionExpression": "secret IS NULL")"}) {
    EXPECT_EQ(Groups(Ask(service, Format(R"("objectIds": "1", %s)", members))),
              "Unable to perform queryRelatedRecords operation.");
  }
}

TEST_F(RelatedRecords, AreThoseOfTheVersionAndMoment) {
  Fill(Registration::BranchVersioned, Registration::BranchVersioned);
  const Moment before = db->GetMoment();
  const As ann("ann");
  // Visit 3, c of well 2, moves to well 1 in ann's branch alone. Visit a is deleted afterwards and
  // outside the branch, so the branch still shows it, as does the moment taken before both edits.
  Update(Branch::Create(db.Get(), "plan").Open("visits"), 3, {{"well", 1}, {"note", "moved"}});
  Delete(visits, 1);
  TestService service(db, Options());
  EXPECT_EQ(Groups(Ask(service, R"("objectIds": "1")")), "1:b");
  EXPECT_EQ(Groups(Ask(service, R"("objectIds": "1", "gdbVersion": "ann.plan")")), "1:a,b,moved");
  EXPECT_EQ(Groups(Ask(service, Format(R"("objectIds": "1", "historicMoment": %d)", before))), "1:a,b");
  EXPECT_EQ(Groups(Ask(service, R"("objectIds": "1", "gdbVersion": "nope")")), "Failed to find Version 'nope'.");
}

TEST_F(RelatedRecords, ASideWithoutHistoryIsReadAsItIs) {
  Fill(Registration::NotVersioned, Registration::ArchivingOnly);
  const Moment before = db->GetMoment();
  // Visit 1 leaves well 1 after the moment was taken, so at that moment it still belongs there.
  // Wells has no history and is read as it stands now.
  Update(visits, 1, {{"well", 2}});
  TestService service(db, Options());
  const String members = Format(R"("objectIds": "1", "historicMoment": %d)", before);
  EXPECT_EQ(Groups(Ask(service, members)), "1:a,b");
  EXPECT_EQ(Groups(Ask(service, members + R"(, "outFields": "name")", "layers/1"), "name"), "1:old");
}

TEST_F(RelatedRecords, ManyToManyGoesThroughItsPublishedTable) {
  const auto people = db.Create(Class("people").Text("name")), clubs = db.Create(Class("clubs").Text("name"));
  const auto members = db.RelateManyToMany("members", people, clubs);
  // Fill is not called here, so the id that Ask sends is set by hand.
  relationship = members->Id();
  for (const char* name : {"ann", "bob"}) Insert(people, {{"name", name}});
  for (const char* name : {"chess", "choir"}) Insert(clubs, {{"name", name}});
  for (const auto& [person, club] : {std::pair{1, 1}, {1, 2}, {2, 2}}) {
    Insert(query<ITable>(members), {{"origin_id", person}, {"destination_id", club}});
  }
  ServiceOptions options;
  options.map = R"({"tables": [{"id": 0, "name": "People", "source": "people"},
      {"id": 1, "name": "Clubs", "source": "clubs"}, {"id": 2, "name": "Members", "source": "members"}]})";
  TestService service(db, options);
  EXPECT_EQ(Groups(Ask(service, R"("objectIds": "1,2", "outFields": "name")"), "name"), "1:chess,choir 2:choir");
  EXPECT_EQ(Groups(Ask(service, R"("objectIds": "2", "outFields": "name")", "layers/1"), "name"), "2:ann,bob");
  db.Sql(kMany + String("INSERT INTO clubs(name) SELECT 'c' || i FROM n"));
  // Bob gets the 12000 new clubs, ids 3 and up, besides choir, which makes 12001. Offset 1 below
  // skips ann's chess, and the page of 3 runs on from her choir into bob's clubs.
  db.Sql("INSERT INTO members(origin_id, destination_id) SELECT 2, object_id FROM clubs WHERE object_id > 2");
  EXPECT_EQ(Groups(Ask(service, R"("objectIds": "1,2", "returnCountOnly": true)")), "1:2 2:12001");
  EXPECT_EQ(
      Groups(Ask(service, R"("objectIds": "1,2", "outFields": "name", "resultOffset": 1, "resultRecordCount": 3)"),
             "name"),
      "1:choir 2:choir,c0 +");
}

TEST_F(RelatedRecords, BadRequestsAreNamed) {
  Fill();
  TestService service(db, Options());
  const auto errorOf = [&](std::string_view input, std::string_view format = "json") {
    const Answer answer = service.Ask("layers/0", "queryRelatedRecords", input, format);
    EXPECT_EQ(answer.status, 400) << input;
    return answer.Error();
  };
  EXPECT_EQ(errorOf(R"({"objectIds": "1"})"), "Invalid relationshipId.");
  EXPECT_EQ(errorOf(R"({"objectIds": "1", "relationshipId": 9})"), "Relationship id 9 does not exist.");
  // The relationshipId is missing as well, but the format is complained about first.
  EXPECT_EQ(errorOf("{}", "amf"), "Query response format AMF is deprecated and should no longer be used.");
  EXPECT_THAT(service.Ask("layers/0", "queryRelatedRecords", "{}", "html").At("error/details/0"),
              testing::StartsWith("The parameter f must be one of: json"));
  // One malformed id spoils the whole list; it is neither read as 12 nor skipped.
  const Answer badId = Ask(service, R"("objectIds": "1,12abc")");
  EXPECT_EQ(badId.status, 400);
  EXPECT_EQ(badId.Error(), "Invalid value for parameter: objectIds.");

  ServiceOptions options = Options();
  options.capabilities = "Create";
  TestService closed(db, options);
  EXPECT_EQ(Ask(closed, R"("objectIds": "1")").At("relatedRecordGroups"), "absent");
}

}  // namespace
}  // namespace kelvo::test
