/*
 * Runs the query, queryAnalytic and generateRenderer operations, along with popups, updates and
 * relationships, against a map server on a small temporary geodatabase. The MapService fixture
 * fills the tables and loads a map with one working layer, one layer whose source does not exist
 * and one table. Run reads JSON into the parameters of an operation and returns the answer as
 * text, and Features cuts that text down to the rows. The expected numbers follow from the four
 * wells of the fixture, one of which the layer's definition hides. The last two tests use
 * databases of their own, for coded values and for sharing workspaces.
 */
#include <gmock/gmock.h>

#include "base/caller.h"
#include "com/error_info.h"
#include "geodatabase/attachments.h"
#include "map/databases.h"
#include "map/operations.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using testing::HasSubstr;

class MapService : public testing::Test {
 protected:
  MapService() {
    const auto wells = m_town.Create(
        Class("wells").Points().Text("name").Integer("kind").Integer("depth").Text("secret").Date("dug").Tracked());
    const auto samples = m_town.Create(Class("samples").Integer("well"));
    m_town.Relate("well_samples", wells, samples, "well");
    // One number serves three times: a depth of 10 is also the day 2020-01-10 and the point (10,
    // 0). Expected times and extents can thus be read off the depths, but a depth has to stay a
    // valid day of January, 1 to 31.
    const auto add = [&](const char* name, int kind, int depth, const char* creator) {
      Insert(wells, {{"name", name},
                     {"kind", kind},
                     {"depth", depth},
                     {"secret", "s"},
                     {"creator", creator},
                     {"dug", Format("2020-01-%02dT01:00:00", depth)},
                     {"shape", Point(depth, 0)}});
    };
    // The rows get the object ids 1 to 4 in this order, which the popup test relies on. Dry has
    // kind 9 and the largest depth, so a result that contains 31 shows that the definition "kind <
    // 9" was not applied.
    add("<Old>", 1, 10, "ada");
    add("New", 1, 20, "bo");
    add("Far", 2, 30, "ada");
    add("Dry", 9, 31, "ada");

    // Dates are read as local time in Berlin, one hour ahead of UTC in January, so 01:00 there is
    // midnight UTC. The popup mentions the hidden field secret on purpose, and layer 1 names a
    // table that the database does not have.
    m_server->Load(MapDefinition::Parse(R"({"kelvoMap":1,"database":"test.gpkg","timeZone":"Europe/Berlin",
        "layers":[{"id":0,"source":"wells","definition":"kind < 9","time":{"start":"dug"},
                   "fields":[{"name":"secret","visible":false}],"popup":{"content":"<b>{name}</b>{secret}"}},
                  {"id":1,"source":"gone"}],
        "tables":[{"id":2,"source":"samples"}]})",
                                        m_town.Folder().native()));
  }
  // The caller is set outside the fixture and would otherwise carry over into the next test, where
  // ownership could then hide rows.
  ~MapService() override { SetCaller({}); }

  // A negative layer means that the layer is described in the JSON itself. An operation that is
  // neither query nor queryAnalytic is run as generateRenderer, so a misspelt name does not fail
  // here.
  String Run(std::string_view operation, std::string_view json, int32_t layer = 0) {
    AskedLayer asked{layer};
    // The three kinds of parameters have different types, so the reading is generic. It also
    // replaces asked, which is why it has to run before the Answer function gets it.
    const auto read = [&](const auto& table, auto* parameters) {
      table.Read(json, parameters);
      if (layer < 0) asked = ReadDynamicLayer(parameters->input);
    };
    if (operation == "query") {
      QueryParameters parameters;
      read(kQueryParameters, &parameters);
      return AnswerQuery(m_server, asked, parameters, ResultFormat::Json);
    }
    if (operation == "queryAnalytic") {
      AnalyticParameters parameters;
      read(kAnalyticParameters, &parameters);
      return AnswerAnalytics(m_server, asked, parameters, ResultFormat::Json);
    }
    RendererParameters parameters;
    read(kRendererParameters, &parameters);
    return AnswerRenderer(m_server, asked, parameters);
  }
  // What follows the fields, with the wrapping of each feature taken away.
  String Features(std::string_view operation, std::string_view json, int32_t layer = 0) {
    // For example, [{"attributes":{"kind":1,"d":15}}]} becomes [{"kind":1,"d":15}]}. The last
    // brace closes the whole answer, so the expected texts end in "]}" or in members that follow
    // the features.
    return Replace(Replace(SplitOnce(Run(operation, json, layer), R"("features":)").second, R"({"attributes":)", ""),
                   "}}", "}");
  }

  // Members are destroyed in reverse order, so the server lets go of the database before the
  // temporary geodatabase goes away. Keep this one first.
  TestGeodatabase m_town;
  ComPtr<IMapServer> m_server = Make<IMapServer>();
};

TEST_F(MapService, ALayerWithoutDataSpoilsNothingElse) {
  // An id that the map does not have gives a null layer. Layer 1 is there although its source is
  // not, and it fails just when its table is asked for.
  EXPECT_FALSE(m_server->GetLayer(77));
  EXPECT_EQ(Guarded([&] { m_server->GetLayer(1)->GetTable(); }), E_NOT_FOUND);
  const ComPtr<IJSONArray> layers = m_server->DescribeLayers().layers;
  EXPECT_EQ(layers->Count(), 2);
  const String text = layers->ToText();
  // These are the midnights UTC of 10 and 30 January 2020, the first and last dates among the
  // visible rows. Dry, dug on the 31st, does not stretch the range.
  EXPECT_THAT(text, HasSubstr(R"("timeExtent":[1578614400000,1580342400000])"));
}

TEST_F(MapService, BothSidesOfARelationshipNameEachOther) {
  std::vector<RelateInfo> sides;
  for (const int32_t id : {0, 2}) sides.push_back(m_server->GetLayer(id)->GetRelateInfos()->Value().at(0)->Value());
  EXPECT_EQ(sides[0].id, sides[1].id);
  // relatedId is the number of the other side in this map, not in the database: layer 0 points to
  // table 2 and the table points back. The origin is matched by its object_id, the destination by
  // its field well.
  EXPECT_EQ(std::tuple(sides[0].relatedId, sides[0].role, sides[0].keyField), std::tuple(2, Role::Origin, "object_id"));
  EXPECT_EQ(std::tuple(sides[1].relatedId, sides[1].role, sides[1].keyField), std::tuple(0, Role::Destination, "well"));
}

TEST_F(MapService, AnalysesOnlyTheRowsThatTheLayerShows) {
  // The visible depths are 10 and 20 for kind 1 and 30 for kind 2. The average for kind 1 is 15,
  // and kind 2 drops out because it has a single row. A distance of 9 around x = 12 reaches from 3
  // to 21 and finds two wells. Three rows do not exceed a limit of 3 but exceed 2, whatever row
  // count the request estimates. Among the distinct kinds, 2 comes first in descending order, and
  // the kind left over sets exceededTransferLimit.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"query", R"j({"outStatistics":[{"statisticType":"avg","field":"depth","name":"d"}],
                    "groupByFieldsForStatistics":"kind","having":"COUNT(*) > 1"})j",
       R"([{"kind":1,"d":15}]})"},
      {"query", R"({"outStatistics":[{"statisticType":"min","field":"dug","name":"d"}]})", R"([{"d":1578614400000}]})"},
      {"query", R"({"outStatistics":[{"statisticType":"count","name":"n"}],"geometry":"12,0","distance":9})",
       R"([{"n":2}]})"},
      {"query", R"({"outStatistics":[{"statisticType":"count","name":"n"}],"time":"1578614400000"})", R"([{"n":1}]})"},
      {"query", R"({"outStatistics":[{"statisticType":"count","name":"n"}],"time":"null,null"})", R"([{"n":3}]})"},
      {"query", R"({"outStatistics":[{"statisticType":"exceedslimit","name":"x","limit":3,"qv_estimatedRowCount":4}]})",
       R"([{"x":0}]})"},
      {"query", R"({"outStatistics":[{"statisticType":"exceedslimit","name":"x","limit":2}]})", R"([{"x":1}]})"},
      {"query", R"({"returnDistinctValues":true,"outFields":"kind","orderByFields":"kind DESC","resultRecordCount":1})",
       R"([{"kind":2}],"exceededTransferLimit":true})"},
      {"queryAnalytic", R"({"outFields":"name","analyticWhere":"place = 1","orderByFields":"name","outAnalytics":[
           {"analyticType":"rank","name":"place","partitionBy":"kind","orderBy":"depth DESC"}]})",
       R"([{"name":"Far","place":1},{"name":"New","place":1}]})"},
      {"query", R"({"outFields":"name","orderByFields":"kind DESC, dug DESC, depth DESC"})",
       R"([{"name":"Far"},{"name":"New"},{"name":"<Old>"}]})"},
      {"queryAnalytic", R"({"outFields":"depth","where":"kind = 1","orderByFields":"depth","outAnalytics":[
           {"analyticType":"sum","field":"depth","name":"s"}]})",
       R"([{"depth":10,"s":30},{"depth":20,"s":30}]})"},
  };
  // In the analytic cases the rank is worked out before analyticWhere is applied: New leads kind 1
  // and Far leads kind 2, so both have place 1. The sum covers the whole set of rows and is no
  // running total, so 10 + 20 = 30 stands beside both.
  for (const auto& [operation, input, features] : cases) EXPECT_EQ(Features(operation, input), features) << input;
  // Both Far (30) and Dry (31) are deeper than 20. That Far comes back alone shows that a
  // definition sent with the request narrows the layer's own one and does not replace it.
  EXPECT_EQ(Features("query", R"({"layer":{"id":0,"definition":"depth > 20"},"outFields":"name"})", -1),
            R"([{"name":"Far"}]})");
}

TEST_F(MapService, NoParameterReachesAHiddenField) {
  // Ends in a comma so that the parameter under test can follow. The statistic is valid by itself,
  // so a refusal is due to what comes after it.
  const String count = R"("outStatistics":[{"statisticType":"count"}],)";
  // Each case brings the hidden field in through a different parameter, except for the where
  // clause with unbalanced brackets. Put between brackets as it stands, that one would give (1=1)
  // OR (1=1) and cancel the definition joined to it, so it must be refused as an expression of its
  // own.
  const std::pair<const char*, String> cases[] = {
      {"query", R"("outStatistics":[{"statisticType":"max","field":"secret"}])"},
      {"query", count + R"("where":"secret = 's'")"},
      {"query", count + R"j("where":"1=1) OR (1=1")j"},
      {"query", count + R"("groupByFieldsForStatistics":"secret")"},
      {"query", count + R"j("having":"MAX(secret) = 's'")j"},
      {"query", count + R"("orderByFields":"secret")"},
      {"query", R"("returnDistinctValues":true,"outFields":"secret")"},
      {"queryAnalytic", R"("outAnalytics":[{"analyticType":"rank","orderBy":"secret"}])"},
      {"queryAnalytic", R"("outAnalytics":[{"analyticType":"count","partitionBy":"secret"}])"},
      {"generateRenderer", R"("classificationDef":{"type":"uniqueValues","fields":["secret"]})"},
  };
  for (const auto& [operation, members] : cases) {
    EXPECT_EQ(Guarded([&] { Run(operation, "{" + members + "}"); }), E_INVALID_SQL) << members;
  }
}

// A shape cannot be compared, so it cannot serve as a group, a distinct value, a maximum or a
// partition.
TEST_F(MapService, WhatHasNoValuesToCompareNeitherGroupsNorRanks) {
  const std::pair<const char*, const char*> cases[] = {
      {"query", R"({"outStatistics":[{"statisticType":"count"}],"groupByFieldsForStatistics":"kind,shape"})"},
      {"query", R"({"returnDistinctValues":true,"outFields":"kind,shape"})"},
      {"query", R"({"outStatistics":[{"statisticType":"max","field":"shape"}]})"},
      {"queryAnalytic", R"({"outAnalytics":[{"analyticType":"count","partitionBy":"shape"}]})"},
  };
  for (const auto& [operation, input] : cases) {
    EXPECT_EQ(Guarded([&] { Run(operation, input); }), E_INVALID_SQL) << input;
  }
  // Asking for the shape in a plain query is no error. It is left out of the attributes, and the
  // other field is still answered.
  EXPECT_EQ(Features("query", R"({"outFields":"name,shape","where":"depth > 20"})"), R"([{"name":"Far"}]})");
}

TEST_F(MapService, AMemberThatCannotBeReadIsNotPassedOver) {
  // The third entry is the parameter that the message must name. For statistics and
  // classifications this is the inner member, such as classCount, whereas a mistake inside a
  // dynamic layer is reported as "layer". A having without statistics is refused too, although its
  // text is valid.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"query", R"("outStatistics":[{"statisticType":"count","field":["depth"]}])", "field"},
      {"query", R"("outStatistics":[{"statisticType":"percentile","field":"depth","value":0.5,"discrete":"so"}])",
       "discrete"},
      {"query", R"("layer":{"id":0,"definition":["depth > 20"]})", "layer"},
      {"query", R"("where":"1=1","returnIdsOnly":true)", "returnIdsOnly"},
      {"query", R"j("where":"1=1","having":"COUNT(*) > 1")j", "having"},
      {"queryAnalytic", R"("outAnalytics":[{"analyticType":"count","partitionBy":["kind"]}])", "partitionBy"},
      {"generateRenderer", R"("classificationDef":{"type":"classBreaks","field":"depth","classCount":"few"})",
       "classCount"},
  };
  for (const auto& [operation, members, key] : cases) {
    // A case that describes its own layer needs -1, because Run otherwise asks layer 0 and does
    // not look at that member.
    const bool isDynamic = StartsWithNoCase(members, R"("layer")");
    EXPECT_TRUE(Failed(Guarded([&] { Run(operation, Format("{%s}", members), isDynamic ? -1 : 0); }))) << members;
    EXPECT_EQ(TakeErrorInfo()->description, Format("Invalid value for parameter: %s.", key));
  }
}

TEST_F(MapService, AttachmentsAreSeenThroughTheirParentsOnly) {
  m_town.EnableAttachments(m_town.Open("wells"));
  // The server is loaded a second time, now with a map that lists the attachment table as an
  // ordinary table. Loading succeeds, but a query on it is answered as if the map had no such
  // layer.
  m_server->Load(
      MapDefinition::Parse(R"({"kelvoMap":1,"database":"test.gpkg","tables":[{"id":3,"source":"wells_attachments"}]})",
                           m_town.Folder().native()));
  EXPECT_EQ(Guarded([&] { Run("query", R"({"where":"1=1"})", 3); }), E_NO_SUCH_LAYER);
}

TEST_F(MapService, GeneratesRenderers) {
  // The visible depths run from 10 to 30, so four classes are 5 wide and the last one goes from 25
  // to 30. Counting Dry would move the breaks.
  EXPECT_THAT(Run("generateRenderer", R"({"classificationDef":{"type":"classBreaks","field":"depth","classCount":4}})"),
              HasSubstr(R"({"from":25,"to":30,)"));
  // Fifty classes are 0.4 wide. The break keeps the full floating-point value, 15.600000000000001,
  // while the label is rounded to 15.6.
  EXPECT_THAT(
      Run("generateRenderer", R"({"classificationDef":{"type":"classBreaks","field":"depth","classCount":50}})"),
      HasSubstr(R"("to":15.600000000000001,"label":"15.2 - 15.6")"));
  // The values of several fields are joined by a comma into one: New has kind 1 and creator bo.
  EXPECT_THAT(Run("generateRenderer", R"({"classificationDef":{"type":"uniqueValues","fields":["kind","creator"]}})"),
              HasSubstr(R"("value":"1,bo")"));
}

TEST_F(MapService, TheExtentOfTheRowsThatALayerShowsFollowsEdits) {
  // Asked anew at each call, through the same server, so an extent kept from the first call would
  // show up in the second.
  const auto extent = [&] { return AnswerUpdates(m_server, {0}); };
  EXPECT_THAT(extent(), HasSubstr(R"("bbox":[10,0,30,0])"));
  // The well at x = 50 has kind 9 and must not count; the one at x = 40 is visible and moves the
  // right edge from 30 to 40.
  Insert(m_town.Open("wells"), {{"kind", 9}, {"shape", Point(50, 0)}});
  Insert(m_town.Open("wells"), {{"kind", 1}, {"shape", Point(40, 0)}});
  EXPECT_THAT(extent(), HasSubstr(R"("bbox":[10,0,40,0])"));
}

TEST_F(MapService, KeepsUsersToTheirOwnRowsAndEscapesPopups) {
  m_server->PutOwnership({.enabled = true, .othersMayQuery = false});
  // The case differs from the creator "ada", and the rows still count as hers. Ada made three
  // wells, but Dry stays hidden by the definition, which leaves two.
  SetCaller({.user = "ADA"});
  EXPECT_EQ(Features("query", R"({"outStatistics":[{"statisticType":"count","name":"n"}]})"), R"([{"n":2}]})");
  const int32_t ids[] = {2, 1, 4, 99};
  // The answer has one entry per requested id, in the order of the request, and an empty one where
  // nothing may be shown: 2 belongs to bo, 4 is hidden by the definition and 99 does not exist.
  // Markup in a value is escaped while the markup of the template stays. The hidden field is not
  // filled in, so its placeholder remains as text.
  EXPECT_EQ(Join(m_server->QueryPopups(0, "", ids), "|"), "|<b>&lt;Old&gt;</b>{secret}||");
}

TEST(Codes, HaveTheirNamesByTheSubtypeOfTheRow) {
  TestGeodatabase town;
  // The code x of species means Oak for subtype 1 and Yew for subtype 2, so a label can be found
  // only together with the row's kind. The codes of state belong to the field itself and hold for
  // both subtypes.
  const auto trees = town.Create(Class("trees")
                                     .SubtypeField("kind")
                                     .Text("species")
                                     .Text("state", 9, Codes("states", {{"ok", "Sound"}}))
                                     .Subtype(1, "Broadleaf", {}, {{"species", Codes("broad", {{"x", "Oak"}})}})
                                     .Subtype(2, "Conifer", {}, {{"species", Codes("thin", {{"x", "Yew"}})}}));
  for (const int kind : {1, 2}) Insert(trees, {{"kind", kind}, {"species", "x"}, {"state", "ok"}});
  const auto server = Make<IMapServer>();
  server->Load(MapDefinition::Parse(R"({"kelvoMap":1,"database":"test.gpkg","tables":[
      {"id":0,"source":"trees","popup":{"content":"{kind}: {species}, {state}"}}]})",
                                    town.Folder().native()));
  const int32_t ids[] = {1, 2};
  EXPECT_EQ(Join(server->QueryPopups(0, "", ids), "|"), "Broadleaf: Oak, Sound|Conifer: Yew, Sound");
  RendererParameters parameters;
  kRendererParameters.Read(R"({"classificationDef":{"type":"uniqueValues","fields":["kind","species"]}})", &parameters);
  // The value keeps the stored codes, which have to match the rows, and just the label gets the
  // names.
  EXPECT_THAT(AnswerRenderer(server, {0}, parameters), HasSubstr(R"("value":"2,x","label":"Conifer,Yew")"));
}

TEST(SharedDatabases, LendsMapsTheWorkspaceOnlyWhileItLives) {
  TestGeodatabase town;
  town.Create(Class("wells").Integer("kind"));
  // Each call uses a new Databases object, so getting the same workspace twice can come only from
  // what is shared between them.
  const auto open = [&] { return Databases().Open(town.Path()); };
  std::optional<SharedDatabases> shared(std::in_place);
  const ComPtr<IWorkspace> first = open();
  EXPECT_EQ(open().Get(), first.Get());
  town.Create(Class("visits").Integer("kind"));
  // While it is shared, the workspace keeps the list of datasets it already knows, so a table made
  // later stays unseen. Once sharing ends, the same pointer is still valid and finds the table,
  // and a new Open gives a different workspace.
  EXPECT_FALSE(first->FindDataset("visits"));
  shared.reset();
  EXPECT_TRUE(first->FindDataset("visits"));
  EXPECT_NE(open().Get(), first.Get());
}

}  // namespace
}  // namespace kelvo::test
