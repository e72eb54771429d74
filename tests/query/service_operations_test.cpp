/*
 * Checks the operations that span a whole service, such as queries over several layers, estimates,
 * domains and data elements, together with their counterparts on single layers. Tests on the
 * fixture use the wells and notes that Start serves; the others build a small database of their
 * own, because they need special domains, versions or owners. Answers are compared as whole bodies
 * where the order of members matters, otherwise by path.
 */
#include "query/wells.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;
using ServiceOperationsTest = WellsTest;

TEST_F(ServiceOperationsTest, QueriesLayersInTheOrderOfTheirIds) {
  TestService service = Start();
  const auto ask = [&](const char* members) {
    return service.Ask("", "query", Format(R"({"layerDefs": {"1": "text = 'first'", "0": "depth = 20"}%s})", members));
  };
  // Layer 1 is named first in the request, yet layer 0 leads the answer. When both counts and ids
  // are asked for, the counts win.
  EXPECT_EQ(ask(R"(, "returnCountOnly": true, "returnIdsOnly": true)").body,
            R"({"layers":[{"id":0,"count":2},{"id":1,"count":1}]})");
  EXPECT_EQ(ask(R"(, "returnIdsOnly": true)").At("layers/*/objectIds"), "[2,3],[1]");
  // The box keeps well 2 and drops well 3. Layer 1 has no shapes, so its row stays.
  EXPECT_EQ(ask(R"(, "returnIdsOnly": true, "geometry": "90,40,110,60")").At("layers/*/objectIds"), "[2],[1]");

  const Answer features = ask(R"(, "outSR": 4326)");
  EXPECT_EQ(features.At("layers/0/features/*/attributes/name"), "New,Dry");
  EXPECT_EQ(features.At("layers/0/spatialReference/code"), "4326");
  EXPECT_EQ(features.At("layers/1/features/*/attributes/text"), "first");
  EXPECT_EQ(features.At("exceededTransferLimit"), "absent");
  EXPECT_THAT(features.body, Not(HasSubstr("secret")));
  // Without layerDefs no layer is queried, rather than all of them.
  EXPECT_EQ(service.Ask("", "query", "{}").body, R"({"layers":[]})");
  // Its other name.
  EXPECT_EQ(service.Ask("", "query", R"({"layerDefinitions": "1:text = 'first'", "returnCountOnly": true})").body,
            R"({"layers":[{"id":1,"count":1}]})");
}

TEST_F(ServiceOperationsTest, LayersShareOneLimitAndACutAnswerSaysSo) {
  TestService service = Start();
  // The 3 wells and 2 notes draw on one limit, which is 4 rows unless the request sets its own. A
  // count of 3 is used up by the wells alone, so the notes are missing and the answer must say
  // that it was cut. A count of 5 fits exactly and leaves the mark out.
  const struct {
    const char *members, *ids, *exceeded;
  } cases[] = {{"", "1,2,3,1", "true"},
               {R"(, "resultRecordCount": 2)", "1,2", "true"},
               {R"(, "resultRecordCount": 3)", "1,2,3", "true"},
               {R"(, "resultRecordCount": 5)", "1,2,3,1,2", "absent"}};
  for (const auto& [members, ids, exceeded] : cases) {
    const Answer answer = service.Ask("", "query", Format(R"({"layerDefs": "0:1=1;1:1=1"%s})", members));
    EXPECT_EQ(answer.At("layers/*/features/*/attributes/object_id"), ids) << members;
    EXPECT_EQ(answer.At("exceededTransferLimit"), exceeded) << members;
  }
  // Nobody gets more at once than the largest page of the map, which is that of tiles.
  for (int i = 0; i < 20; ++i) Insert(notes, {{"text", "more"}});
  // The request for 2000000 rows is brought down to 16: all 3 wells, then 13 of the 22 notes.
  const Answer most = service.Ask("", "query", R"({"layerDefs": "0:1=1;1:1=1", "resultRecordCount": 2000000})");
  EXPECT_EQ(most.At("layers/*/features/*/attributes/object_id"), "1,2,3,1,2,3,4,5,6,7,8,9,10,11,12,13");
  EXPECT_EQ(most.At("exceededTransferLimit"), "true");
}

TEST_F(ServiceOperationsTest, EstimatesComeByAscendingId) {
  TestService service = Start();
  // The list 1,0,1 gives each layer once and in ascending order, and naming no layers gives the
  // same answer as naming them all. The notes have no extent, since they have no shapes.
  const Answer both = service.Ask("", "getEstimates", R"({"layers": "1,0,1"})");
  EXPECT_EQ(both.body, R"({"layerEstimates":[{"extent":{"bbox":[0,0,100,80],"spatialReference":{"code":3857}},)"
                       R"("layerId":0,"count":3},{"layerId":1,"count":2}]})");
  EXPECT_EQ(service.Ask("", "getEstimates").body, both.body);
  EXPECT_EQ(KeysOf(service.Ask("layers/0", "getEstimates").json), "count,extent");
  EXPECT_EQ(service.Ask("layers/1", "getEstimates").body, R"({"count":2})");
  EXPECT_EQ(JsonAt(service.Ask("layers/1", "getEstimates", "", "pbf").properties, "Content-Type"),
            "application/x-protobuf");
}

TEST(ServiceOperations, AForeignFileThatKeepsNoFiguresHasEstimatesToo) {
  const auto foreign = TestGeodatabase::Foreign(
      ForeignFeatures("wells", "POINT", "name TEXT") +
      Format("INSERT INTO wells(geom) VALUES (%s), (%s)", ShapeLiteral(Point(1, 2)), ShapeLiteral(Point(3, 4))));
  const Answer answer = TestService(foreign).Ask("layers/0", "getEstimates");
  // Nothing in this file holds a count or an extent ready, so both have to come from the two
  // points themselves.
  EXPECT_EQ(answer.At("count"), "2");
  EXPECT_EQ(answer.At("extent/bbox"), "[1,2,3,4]");
}

TEST(ServiceOperations, EstimatesAndDescriptionsSpeakOfTheRowsThatTheCallerSees) {
  TestGeodatabase town;
  const auto wells = town.Create(Class("wells").Points().Text("name").Tracked());
  for (const auto& [name, creator, at] : {std::tuple("a", "ann", 1), {"b", "ann", 2}, {"c", "bob", 3}})
    Insert(wells, {{"name", name}, {"creator", creator}, {"shape", Point(at, at)}});
  constexpr char kDefined[] = R"({"layers": [{"id": 0, "source": "wells", "definition": "name <> 'a'"}]})";
  const Settings closed = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}};
  // The points lie at 1, 2 and 3, so the extent shows which rows were counted. The definition
  // drops a and the ownership rule drops c, which is bob's; with both only b is left, hence a
  // count of 1 and an extent of [2,2,2,2].
  const struct {
    const char* map;
    Settings properties;
    const char *user, *count, *extent;
  } cases[] = {{"", {}, "ann", "3", "[1,1,3,3]"},
               {kDefined, {}, "ann", "2", "[2,2,3,3]"},
               {"", closed, "ann", "2", "[1,1,2,2]"},
               {kDefined, closed, "ann", "1", "[2,2,2,2]"}};
  for (const auto& [map, properties, user, count, extent] : cases) {
    TestService service(town, {.map = map, .properties = properties, .caller = {user}});
    const Answer estimates = service.Ask("", "getEstimates");
    EXPECT_EQ(estimates.At("layerEstimates/0/count"), count) << map;
    EXPECT_EQ(estimates.At("layerEstimates/0/extent/bbox"), extent) << map;
    // The layer's own description has to give the same extent as the estimates, or it would tell
    // of rows that the caller may not see.
    EXPECT_EQ(service.Ask("layers/0").At("extent/bbox"), extent) << map;
    EXPECT_EQ(service.Ask("layers/0", "", R"({"returnUpdates": true})").At("extent/bbox"), extent) << map;
  }
}

TEST(ServiceOperations, TraditionalVersionsHaveNoEstimates) {
  TestGeodatabase town;
  town.Create(Class("roads").Lines().History(Registration::Versioned));
  TestService service(town);
  // Asked directly, such a layer fails; asked as part of the service, it is left out and the
  // request succeeds.
  EXPECT_EQ(service.Ask("layers/0", "getEstimates").result, E_FAIL);
  EXPECT_EQ(service.Ask("", "getEstimates").body, R"({"layerEstimates":[]})");
}

TEST(ServiceOperations, TellsEachDomainOnceAndTheAllowedCombinations) {
  TestGeodatabase town;
  const DomainPtr depths = Range("depths", 0, 99);
  town.Create(Class("wells").Integer("depth", depths));
  Class ponds = Class("ponds").Text("use", 9, Codes("uses", {{"fish", "Fish"}})).Integer("depth", depths);
  // The group ties use and depth together, with the code fish for the first and an empty entry for
  // the second.
  ponds.info.fieldGroups = {{.id = 1,
                             .name = "stocking",
                             .fields = {1, 2},
                             .values = {{.entries = {{ContingentValue::Entry::Kind::Code, "fish"}, {}}}}}};
  town.Create(ponds);
  TestService service(town);
  EXPECT_EQ(service.Ask("", "queryDomains").At("domains/*/name"), "depths,uses");
  // Domains come in the order in which the requested layers first use them: ponds, layer 1, brings
  // uses and then depths, which wells shares and which is not repeated.
  EXPECT_EQ(service.Ask("", "queryDomains", R"({"layers": [1, 0, 1]})").At("domains/*/name"), "uses,depths");

  EXPECT_THAT(service.Ask("", "queryContingentValues").body, HasSubstr("stocking"));
  EXPECT_EQ(service.Ask("", "queryContingentValues", R"({"layers": [0]})").body, R"({"layers":[]})");
  // Hiding one field of the group is enough to withhold the whole group, although use stays
  // visible.
  TestService hiding(town, {.map = R"({"tables": [{"id": 0, "source": "ponds",
                                                   "fields": [{"name": "depth", "visible": false}]}]})"});
  EXPECT_EQ(hiding.Ask("", "queryContingentValues").body, R"({"layers":[]})");
  // The format is accepted in capitals too.
  const Answer packed = service.Ask("", "queryContingentValues", "", "PBF");
  EXPECT_EQ(JsonAt(packed.properties, "Content-Type"), "application/x-protobuf");
  EXPECT_THAT(packed.body, HasSubstr("stocking"));
}

TEST_F(ServiceOperationsTest, HiddenFieldsAreInNoDataElementAndNoValidSql) {
  TestService service = Start();
  const Answer elements = service.Ask("", "queryDataElements", R"({"layers": "1,0,1"})");
  // Repeated layers are dropped here as well, but the order of the request is kept, unlike that of
  // the estimates.
  EXPECT_EQ(elements.At("layerDataElements/*/dataElement/name"), "notes,wells");
  EXPECT_THAT(elements.body, HasSubstr("depth"));
  EXPECT_THAT(elements.body, Not(HasSubstr("secret")));

  const auto validate = [&](const char* input) { return service.Ask("layers/0", "validateSQL", input); };
  // A hidden field is reported as one that does not exist, so the answer does not give away that
  // it is there.
  EXPECT_EQ(validate(R"({"sql": "secret = 1"})").body, R"({"isValidSQL":false,"validationErrors":[{"errorCode":3008,)"
                                                       R"("description":"Field 'secret' does not exist."}]})");
  EXPECT_EQ(validate(R"({"sql": "depth = 1"})").body, R"({"isValidSQL":true})");
  // A bare sum is no condition, and a condition is what is expected unless sqlType says
  // expression.
  EXPECT_EQ(validate(R"({"sql": "depth + 1"})").At("isValidSQL"), "false");
  EXPECT_EQ(validate(R"({"sql": "depth + 1", "sqlType": "expression"})").At("isValidSQL"), "true");
}

TEST_F(ServiceOperationsTest, RefusalsSayWhy) {
  TestService service = Start();
  // Each operation words its refusal in its own way, and the words are only looked for within the
  // message. An unknown layer gives status 500 for queryDomains but 400 for the others, so the
  // status is listed case by case. The refusal for secret does not name the field.
  const struct {
    const char *operation, *input;
    int32_t status;
    const char* words;
  } cases[] = {
      {"query", R"({"layerDefs": "0:1=1;9:1=1"})", 400, "Query request failed."},
      {"query", R"({"layerDefs": "0:secret=1"})", 400, "Unable to perform query."},
      {"query", R"({"layerDefs": {"0": {}}})", 400, "Invalid value for parameter: layerDefs."},
      {"getEstimates", R"({"layers": "0,99"})", 400, "Layer Id: '99' does not exist for the service."},
      {"getEstimates", R"({"layers": "0,x"})", 400, "Invalid value for parameter: layers."},
      {"getEstimates", R"({"layers": [1, -1]})", 400, "Invalid value for parameter: layers."},
      {"queryDomains", R"({"layers": [1, "x"]})", 400, "Invalid value for parameter: layers."},
      {"queryDomains", R"({"layers": [9]})", 500, "Parser error: The layer doesn't exist."},
      {"queryDataElements", R"({"layers": [9]})", 400, "Layer for layerId 9 doesn't exist."},
      {"queryDataElements", R"({"layers": "1,a"})", 400, "layers"},
  };
  for (const auto& [operation, input, status, words] : cases) {
    const Answer answer = service.Ask("", operation, input);
    EXPECT_EQ(answer.status, status) << input;
    EXPECT_THAT(answer.Error(), HasSubstr(words)) << input;
  }
}

}  // namespace
}  // namespace kelvo::test
