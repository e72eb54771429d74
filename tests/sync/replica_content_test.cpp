// What a replica holds, and what it must not.

#include "support/field_copy.h"
#include "support/gdal.h"
#include "support/plans.h"
#include "support/well_field.h"

namespace kelvo::test {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;

// Layer 0 is filtered three ways and layer 3 only through its relation to it. The box that the
// request takes when it names none leaves out "Far", a=1 leaves out "Other" and the layer's
// definition leaves out "Unshown", so "Near" is the one well to arrive, and it draws "at Near"
// with it.
TEST(ReplicaContent, IsWhatMeetsAreaQueryAndDefinitionWithItsRelatedRows) {
  const WellField data;
  OfflineService service(data);
  const Answer answer = service.CreateReplica(R"("replicaName": "north", "layers": "0,3", "returnAttachments": true,
      "layerQueries": {"0": {"queryOption": "useFilter", "where": "a=1"}})");
  const path file = service.FileOf(answer);
  EXPECT_EQ(KeysOf(answer.json), "transportType,responseType,replicaServerGen,replicaID,replicaName,URL");
  // The answer carries only a URL, so the metered size has to be that of the file behind it.
  EXPECT_EQ(answer.meter.responseSize, static_cast<int64_t>(file_size(file)));
  EXPECT_EQ(GdalComplaints(AsGeoPackage(file)), "");

  const auto copy = TestGeodatabase::CopyOf(file);
  // Creator, creation date and global id are compared with the source, since rows written anew
  // could easily get fresh ones.
  EXPECT_EQ(Rows(copy.Open("wells"), "object_id, name, creator, created, global_id"),
            Rows(data.wells, "object_id, name, creator, created, global_id", "name = 'Near'"));
  EXPECT_THAT(Rows(copy.Open("visits"), "note"), ElementsAre("at Near"));
  const String bytes = service.BytesAt(file);
  EXPECT_THAT(bytes, HasSubstr(WellField::PhotoOf("Near")));
  // The search goes over the raw bytes, not over rows: a value left in an unused page or a field
  // name in a table's schema counts as kept too, and no SELECT on the rows would show it.
  for (const char* kept : {"hush", "secret", "Other", "Unshown", "Far", "nowhere"}) {
    EXPECT_EQ(bytes.find(kept), String::npos) << kept;
  }
}

TEST(ReplicaContent, FollowsTheQueryOptionOfEachLayer) {
  const struct {
    // The last two are the names and notes in the order of the answer, joined by commas; an empty
    // text means that the layer brings no rows.
    const char *queries, *wells, *visits;
  } cases[] = {
      {R"({})", "Near,Other", "at Near,at Other"},
      {R"({"0": {"queryOption": "all"}})", "Near,Other,Far", "at Near,at Other,at Far"},
      {R"({"0": {"queryOption": "none"}})", "", ""},
      {R"({"0": {"where": "a = 1", "useGeometry": false}})", "Near,Far", "at Near,at Far"},
      {R"({"0": {"where": "creator = CURRENT_USER"}})", "Near", "at Near"},
      {R"({"3": {"queryOption": "none", "includeRelated": false}})", "Near,Other", ""},
      {R"({"3": {"where": "note LIKE '%where'"}})", "Near,Other", "nowhere"},
      // A related row brings its well, but not one that the layer does not show.
      {R"j({"0": {"queryOption": "none"}, "3": {"where": "note IN ('at Far', 'at Unshown')"}})j", "Far",
       "at Unshown,at Far"},
  };
  const WellField data;
  OfflineService service(data);
  // With {} the box gives Near and Other, and "all" drops the box, so Far joins them. With
  // useGeometry false the clause a = 1 stands alone and gives Near and Far. A clause on layer 3
  // itself decides over related rows too: '%where' brings "nowhere" but not "at Near".
  for (const auto& [queries, wells, visits] : cases) {
    const Answer answer = service.CreateReplica(Format(
        R"("layers": [0, 3], "layerQueries": %s, "dataFormat": "json", "transportType": "kelvoTransportTypeEmbedded")",
        queries));
    // A '*' in the path gathers the value of each element, joined by commas. The body is printed
    // too, because a refused request would otherwise show only as a missing value.
    EXPECT_EQ(answer.At("layers/0/features/*/attributes/name"), wells) << queries << answer.body;
    EXPECT_EQ(answer.At("layers/1/features/*/attributes/note"), visits) << queries;
  }
}

TEST(ReplicaContent, HasNothingOfOtherOwnersWhereOthersMayNotQuery) {
  const WellField data;
  OfflineService service(data, OnlyOwnRows());
  // Each form writes attachments in its own way. Sending the data inside the JSON, not by URL,
  // lets one search of a single file cover them.
  for (const char* form : {R"("dataFormat": "sqlite")", R"("syncModel": "none")",
                           R"("dataFormat": "json", "returnAttachmentsDataByUrl": false)"}) {
    const String request = Format(R"("layers": [0, 3], "returnAttachments": true, %s)", form);
    service.caller = {.user = "ben"};
    const String bytes = service.BytesAt(service.FileOf(service.CreateReplica(request)));
    // Finding ben's own attachment first keeps the next check honest: an empty file would hold
    // nothing of "Near" either.
    EXPECT_NE(bytes.find("Other.png"), String::npos) << form;
    EXPECT_EQ(bytes.find("Near"), String::npos) << form;

    // The same request from the owner of the service brings the other rows, so their absence
    // before came from the caller and not from the form.
    service.caller = {.user = "root", .isOwner = true};
    EXPECT_NE(service.BytesAt(service.FileOf(service.CreateReplica(request))).find("Near.png"), String::npos) << form;
  }
}

// The field list is "NAME,secret", yet the row has object_id, name and global_id: names match in
// any case, the two ids come unasked, and a field that the layer hides is left out without an
// error.
TEST(ReplicaContent, AsJSONHasItsMembersInOrderAndTheAttachedBytes) {
  const WellField data;
  OfflineService service(data);
  const String request = R"("layers": [0, 1], "dataFormat": "json", "returnAttachments": true,
                            "layerQueries": {"0": {"where": "a = 1", "fields": "NAME,secret"}})";
  const Answer embedded = service.CreateReplica(
      request + R"(, "transportType": "kelvoTransportTypeEmbedded", "returnAttachmentsDataByUrl": false)");
  ASSERT_EQ(embedded.status, 200) << embedded.body;
  EXPECT_EQ(KeysOf(embedded.json),
            "replicaName,replicaID,targetType,transportType,responseType,syncModel,replicaServerGen,layers");
  EXPECT_EQ(embedded.At("layers/0/features/*/attributes"),
            Format(R"({"object_id":1,"name":"Near","global_id":"%s"})", Rows(data.wells, "global_id")[0]));
  EXPECT_EQ(embedded.At("layers/0/attachments/*/data"), EncodeBase64(WellField::PhotoOf("Near")));
  // At() says "absent" for a member that is not there, so this differs from an empty list of
  // attachments.
  EXPECT_EQ(embedded.At("layers/1/attachments"), "absent");
  // With the document embedded and the attachments inside it, nothing may be left in the output
  // directory. The count of files further down relies on this.
  EXPECT_THAT(service.OutputFiles(), IsEmpty());

  const Answer document = service.DocumentAt(service.FileOf(service.CreateReplica(request)));
  EXPECT_EQ(service.BytesAt(service.FileAt(document.At("layers/0/attachments/0/url"))), WellField::PhotoOf("Near"));
  // One file is the document and the other the single photo that it links to.
  EXPECT_EQ(service.OutputFiles().size(), 2u);
}

// The box spans 0.0004 to 0.0005 degrees, about 44.5 to 55.7 metres, and only "Far" at 50 metres
// lies in it. Read as metres, the same numbers would describe a speck at the origin. The expected
// 0.000449158 is 50 times the degrees of one metre, and 1e-9 degrees is about a tenth of a
// millimetre.
TEST(ReplicaContent, IsCutAndProjectedInTheReferencesOfTheRequest) {
  const WellField data;
  OfflineService service(data);
  // A metre at the equator is 8.98e-6 degrees.
  const Answer answer = service.CreateReplica(R"("geometry": "0.0004,0.0004,0.0005,0.0005", "inSR": 4326,
      "replicaSR": 4326, "dataFormat": "json", "transportType": "kelvoTransportTypeEmbedded",
      "layerQueries": {"0": {"fields": "*"}})");
  ASSERT_EQ(answer.At("layers/0/features/*/attributes/name"), "Far") << answer.body;
  EXPECT_NEAR(std::stod(answer.At("layers/0/features/0/geometry/coordinates/0")), 0.000449158, 1e-9);
}

// Without summer time a zone's name would be wrong for half the year, so the replica names the
// fixed standard offset instead: St John's becomes GMT-03:30, and London, whose offset is zero,
// becomes UTC.
TEST(ReplicaContent, NamesTheZoneOfItsDatesAlsoWithoutSummerTime) {
  const WellField data;
  const std::tuple<const char*, const char*, const char*> cases[] = {{"America/St_Johns", "true", "America/St_Johns"},
                                                                     {"America/St_Johns", "false", "GMT-03:30"},
                                                                     {"Europe/London", "false", "UTC"}};
  for (const auto& [zone, summerTime, named] : cases) {
    OfflineService service(data,
                           {{"dateFieldsTimezoneID", zone}, {"dateFieldsRespectsDayLightSavingTime", summerTime}});
    const path copy = service.FileOf(service.CreateReplica());
    EXPECT_THAT(RowsOfFile(copy, "SELECT time_zone FROM kelvo_geodatabase"), ElementsAre(named));
    // The replica is served in its turn, so the zone written into it must be one that a service
    // can read back.
    TestService own(copy);
    EXPECT_EQ(own.Failure(), "");
    EXPECT_THAT(own.Ask("layers/0").At("dateFieldsTimeReference/timeZoneIANA"), EndsWith(named));
    // Comparing a date field with the current time makes the service use the zone in a query and
    // not merely repeat its name.
    const Answer found = own.Ask("layers/0", "query", R"({"where": "CURRENT_TIMESTAMP > created", "orderByFields":
      "created", "returnIdsOnly": true})");
    EXPECT_EQ(found.status, 200) << found.body;
  }
}

TEST(ReplicaContent, DescribesTheServiceAndItsLayers) {
  const WellField data;
  OfflineService service(data, OnlyOwnRows());
  const auto copy = TestGeodatabase::CopyOf(
      service.FileOf(service.CreateReplica(R"("layers": [0, 3], "returnAttachments": true, "targetType": "server")")));
  // The row of type 0 with id -1 is the service, and those of type 1 are its layers under their
  // ids in the service. Only the wells have a renderer to keep.
  EXPECT_THAT(copy.Sql("SELECT type, id, name, json ->> 'name', drawing LIKE '{\"drawingInfo\":{\"renderer%' "
                       "FROM kelvo_service_items ORDER BY type, id"),
              ElementsAre("0|-1|test|null|0", "1|0|wells|wells|1", "1|3|visits|visits|0"));
  // In SQLite ->> turns a JSON false into 0 and a missing member into NULL, so the 0 proves that
  // the restriction to own rows is written down in the replica.
  EXPECT_THAT(copy.Sql("SELECT json ->> '$.layers[0].id', json ->> '$.editorTrackingInfo.allowOthersToQuery' "
                       "FROM kelvo_service_items WHERE type = 0"),
              ElementsAre("1|0"));
}

TEST(ReplicaContent, TakesTheTablesThatRulesReadOrIsRefused) {
  TestGeodatabase data;
  // A count is never below zero, so the rule always holds and matters only for the table that it
  // names. Without a second name the table gets no rule.
  const auto counting = [](const char* name, const char* other) {
    Class table = Class(name).Integer("n").History(Registration::BranchVersioned);
    return other ? table.Constraint(Format("CLASS_COUNT('%s', 'n', n) >= 0", other), "Never.") : table;
  };
  for (const auto& [name, other] : {std::pair<const char*, const char*>{"d", nullptr},
                                    {"c", "d"},
                                    {"a", "C"},
                                    {"hidden", nullptr},
                                    {"e", "hidden"}}) {
    data.Create(counting(name, other));
  }
  // The table "hidden" is in the data but not among the layers, which makes the rule of "e" one
  // that the service cannot satisfy.
  OfflineService service(data, {}, kOfflineCapabilities, R"({"tables": [{"id": 0, "source": "a"},
      {"id": 1, "source": "c"}, {"id": 2, "source": "d"}, {"id": 3, "source": "e"}]})");
  const auto take = [&](int layer, int options) {
    return service.CreateReplica(Format(R"("layers": [%d], "geometry": null, "dataFormat": "json",
        "transportType": "kelvoTransportTypeEmbedded", "replicaOptions": {"syncDataOptions": %d})",
                                        layer, options));
  };
  // The needs are followed from rule to rule: "a" reads "C", which is found as "c" whatever the
  // case, and "c" reads "d". With option 0 layer 3 comes alone, although its rule reads a table
  // that is not served.
  EXPECT_EQ(take(0, 8).At("layers/*/id"), "0,1,2");
  EXPECT_EQ(take(3, 0).At("layers/*/id"), "3");
  EXPECT_EQ(take(3, 8).Error(),
            "Failed to create table descriptions from input. One or more layers required by attribute rules are not "
            "available in the service. Check logs for more details.");
}

TEST(ReplicaContent, BringsThePairsOfARelationshipUnaskedButNotTheirHiddenFields) {
  const PlannedGeodatabase data(R"({"history": "branches",
    "tables": [{"name": "plots", "fields": [{"name": "name", "type": "String"}]},
               {"name": "owners", "fields": [{"name": "name", "type": "String"}]}],
    "relationships": [{"name": "titles", "origin": "plots", "destination": "owners", "cardinality": "ManyToMany"}]})");
  const auto plots = data.Open("plots"), owners = data.Open("owners");
  // The table of pairs starts with its keys only, so a field of its own is added here to have
  // something that can be hidden.
  TableInfo titles = *data.Open("titles")->Info();
  titles.fields.Add({.name = "price", .type = FieldType::String});
  data->ChangeClass(data.Open("titles"), titles);
  const RelationshipInfo keys = query<IRelationshipClass>(data.Open("titles"))->Relationship();
  // Each plot is paired with the owner of the same name, which makes two pairs, one for each value
  // that the filter can pick.
  for (const char* name : {"first", "second"}) {
    Insert(data.Open("titles"),
           {{keys.originForeignKey, ValueOf(plots, Insert(plots, {{"name", name}}), "global_id")},
            {keys.destinationForeignKey, ValueOf(owners, Insert(owners, {{"name", name}}), "global_id")},
            {"price", "a fortune"}});
  }
  OfflineService service(data, {}, kOfflineCapabilities,
                         R"({"tables": [{"id": 0, "source": "plots"}, {"id": 1, "source": "owners"},
                             {"id": 2, "source": "titles", "fields": [{"name": "price", "visible": false}]}]})");
  // Layer 2, the table of pairs, is not asked for. It has to come because both of its sides do,
  // and only with the pair of the plot that passes the filter.
  const path file = service.FileOf(service.CreateReplica(
      R"("layers": [0, 1], "geometry": null, "layerQueries": {"0": {"where": "name = 'first'"}})"));
  const auto copy = TestGeodatabase::CopyOf(file);
  EXPECT_THAT(Rows(copy.Open("owners"), "name"), ElementsAre("first"));
  EXPECT_THAT(copy.Sql("SELECT count(*) FROM titles"), ElementsAre("1"));
  EXPECT_EQ(service.BytesAt(file).find("a fortune"), String::npos);

  // Asked for with one of its sides, the table is one like any other.
  OfflineService without(data, {}, kOfflineCapabilities, R"({"tables": [{"id": 0, "source": "plots"},
      {"id": 2, "source": "titles", "fields": [{"name": "destination_id", "visible": false}]}]})");
  // By default the pairs follow the chosen plot, which leaves one; "all" takes both, whatever the
  // plots are filtered by.
  for (const auto& [query, pairs] : {std::pair{"{}", "1"}, {R"({"queryOption": "all"})", "2"}}) {
    const auto alone = TestGeodatabase::CopyOf(without.FileOf(without.CreateReplica(Format(
        R"("layers": [0, 2], "geometry": null, "layerQueries": {"0": {"where": "name = 'first'"}, "2": %s})", query))));
    EXPECT_THAT(alone.Sql("SELECT count(*) FROM titles"), ElementsAre(pairs));
    // The hidden key is missing from the columns themselves and not just emptied, while price,
    // which this service shows, is there.
    EXPECT_THAT(alone.Sql("SELECT name FROM pragma_table_info('titles')"),
                testing::UnorderedElementsAre("object_id", "global_id", "origin_id", "price"));
  }
}

}  // namespace
}  // namespace kelvo::test
