/*
 * Drives the shared template operations of a service (add, update, delete, query and list) and
 * checks the answers, the stored rows and the wording of refusals. The fixture gives each test a
 * fresh geodatabase and a service on it whose caller is "ann". Requests are JSON in which "@A" to
 * "@F" stand for global ids, and Ask() puts the ids in before it passes them on. List() does not,
 * so it takes the numeric ids that the templates get in the order of their storing. Tests that
 * change service.caller change it for the requests that follow, so the order of steps matters
 * there.
 */
#include "geodatabase/templates.h"

#include <gmock/gmock.h>

#include "geodatabase/features.pb.h"
#include "support/plans.h"
#include "support/test_service.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;

// The tests lean on these numbers: an age may be 0 to 99, but 100 to 999 for a well of kind 2, and
// a name has at most 20 characters. Wells are the origin of both relationships; visits have no
// geometry and pipes do, which decides which of the two a template may use.
constexpr char kPlan[] = R"({"history": "branches", "sharedTemplates": true,
  "domains": [{"name": "ages", "type": "Integer", "range": [0, 99]},
              {"name": "great_ages", "type": "Integer", "range": [100, 999]}],
  "tables": [{"name": "wells", "geometry": "Point", "fields": [{"name": "name", "type": "String", "length": 20},
                                                               {"name": "age", "type": "Integer", "domain": "ages"},
                                                               {"name": "kind", "type": "Integer"}],
              "subtypes": {"field": "kind", "default": 1, "codes": [
                  {"code": 1, "name": "New"}, {"code": 2, "name": "Old", "domains": {"age": "great_ages"}}]}},
             {"name": "pipes", "geometry": "Polyline", "fields": [{"name": "well", "type": "GUID"}]},
             {"name": "visits", "fields": [{"name": "well", "type": "GUID"}]}],
  "relationships": [{"name": "well_visits", "origin": "wells", "destination": "visits", "foreignKey": "well"},
                    {"name": "well_pipes", "origin": "wells", "destination": "pipes", "foreignKey": "well"}]})";

// The wells are layers 2 and 7.
constexpr char kMap[] =
    R"({"layers": [{"id": 7, "source": "wells"}, {"id": 2, "source": "wells"}, {"id": 3, "source": "pipes"}],
  "tables": [{"id": 4, "source": "visits"}, {"id": 9, "source": "GDB_EditingTemplates"}]})";

// The global id of the template with that letter, A to F.
String Id(char letter) { return Format("{00000000-0000-0000-0000-00000000000%s}", letter); }

// "@A" stands for Id('A').
String WithIds(String text) {
  // The text is replaced wherever it occurs, also inside names and messages, so an "@" before a
  // letter from A to F cannot be used for anything else.
  for (char letter = 'A'; letter <= 'F'; ++letter) text = Replace(text, Format("@%s", letter), Id(letter));
  return text;
}

// Later members replace earlier ones.
String Template(char letter, std::string_view members = "") {
  // The extra members go last, since a repeated name in the JSON takes its last value:
  // Template('B', R"("layerId": 3)") has layerId twice and belongs to layer 3. The template's name
  // is its letter, which is what the lists of names show.
  return Format(R"({"globalId": "@%s", "name": "%s", "type": "feature", "visible": true, "status": "protected",
                    "layerId": 2, "definition": {}%s%s})",
                letter, letter, members.empty() ? "" : ", ", members);
}

class Templates : public ::testing::Test {
 protected:
  Answer Ask(std::string_view operation, const String& input) {
    return service.Ask("sharedTemplates", operation, WithIds(input));
  }
  // With useGlobalIds the service keeps the given ids, so templates can refer to each other within
  // one request and be found by letter afterwards.
  Answer Add(const std::vector<String>& templates) {
    return Ask("add", Format(R"({"useGlobalIds": true, "sharedTemplates": [%s]})", Join(templates, ",")));
  }
  // The text goes between the brackets of a list, so it may also hold several templates parted by
  // commas.
  Answer Update(std::string_view one) { return Ask("update", Format(R"({"sharedTemplates": [%s]})", one)); }
  Answer Delete(std::string_view ids) { return Ask("delete", Format(R"({"globalIds": "%s"})", ids)); }
  // The input goes to the service as it is, without letters turned into ids.
  Answer List(std::string_view input, std::string_view format = "json") {
    return service.Ask("sharedTemplates/templates", "", input, format);
  }
  // The default names layers 2, 3 and 4, which cover the three tables, so an empty result means
  // that no template is stored that the caller may see.
  String Names(const String& input = R"({"layers": "2,3,4"})") { return Ask("query", input).At("templates/*/name"); }
  String CatalogId(std::string_view name) {
    const ComPtr<IDataset> dataset = data->OpenDataset(DatasetType::AnyDataset, name);
    return GuidText(dataset->CatalogId());
  }
  // Group C of the feature template A and the preset B, which uses A too.
  Answer AddFamily() {
    // The templates are given with their users first, C before B before A, so that the service has
    // to sort them before it can store them.
    return Add({Template('C', R"("type": "group", "definition": {"basePart": "@A", "parts": [{"template": "@B"}]})"),
                Template('B', R"("type": "Preset", "description": "Two", "thumbnail": "AQID", "definition": {"parts": [
                    {"template": "@A", "geometry": {"type": "Point", "coordinates": [111319.4908, 0]}}]})"),
                Template('A', R"("definition": {"attributes": {"name": "Deep"}})")});
  }

  // Must stay before the service, which is built from it: members are constructed in the order of
  // declaration and destroyed in reverse.
  PlannedGeodatabase data{kPlan};
  TestService service{data, {.map = kMap, .capabilities = "Query,SharedTemplateEditing", .caller = {"ann"}}};
};

TEST_F(Templates, AreAnnouncedWhereTheFileHasTheirTables) {
  EXPECT_EQ(service.Ask("").At("hasSharedTemplates"), "true");
  const Answer fields = service.Ask("sharedTemplates");
  EXPECT_THAT(fields.At("templateFields/*/name"), HasSubstr("templateId,globalId,Type,Name,defaultTool,layerIds,"));
  EXPECT_EQ(fields.At("templateFields/5/length"), "2047");
  EXPECT_THAT(fields.At("templateFields/*/editable"), Not(HasSubstr("true")));
  // The plan is already carried out, and preparing the same data again must bring back nothing.
  EXPECT_THAT(Prepare(data, kPlan), ::testing::IsEmpty());
  // The plan asks for branches, but the tables of the templates stay out of the versioning.
  EXPECT_EQ(data.Open("GDB_EditingTemplates")->Info()->registration, Registration::NotVersioned);

  // A plan without sharedTemplates leaves the tables out. The service then omits the member
  // altogether, instead of saying false, and refuses the operation.
  const PlannedGeodatabase notes(R"({"tables": [{"name": "notes"}]})");
  TestService bare(notes);
  EXPECT_EQ(bare.Ask("").At("hasSharedTemplates"), "absent");
  EXPECT_EQ(bare.Ask("sharedTemplates").Error(), "Shared templates are not supported on the service.");
}

TEST_F(Templates, AreStoredInTheOrderOfTheirNeedsAndListedInAnyReference) {
  const Answer added = AddFamily();
  // A needs nothing, B needs A, and C needs both, so they are stored as A, B, C and get the
  // template ids 1, 2 and 3, which the requests below use.
  EXPECT_EQ(added.At("items/*/globalId"), WithIds("@A,@B,@C")) << added.body;
  // Each row leads from the user to the used. C has two, one for its base part A and one for its
  // part B.
  EXPECT_THAT(Rows(data.Open("GDB_EditingTemplateRelationships"), "OriginID,DestID,Type"),
              ::testing::UnorderedElementsAre(WithIds("@B|@A|1"), WithIds("@C|@A|1"), WithIds("@C|@B|1")));

  const Answer listed = List(R"({"ids": "1,2", "outSR": 4326})");
  // Layers 2 and 7 show the same table, so both templates name both layers, although each was
  // added with layerId 2 alone.
  EXPECT_EQ(listed.At("templates/*/layerIds"), "2,7,2,7") << listed.body;
  EXPECT_EQ(listed.At("templates/0/definition"), R"({"attributes":{"name":"Deep"}})");
  EXPECT_EQ(listed.At("templates/1/thumbnail"), "AQID");
  // A degree of the equator.
  EXPECT_NEAR(std::stod(listed.At("templates/1/definition/parts/0/geometry/coordinates/0")), 1, 1e-8);
  // A list without ids is empty; it does not fall back to all templates.
  EXPECT_EQ(List("").At("templates"), "[]");

  kelvoPBuffer::SharedTemplates message;
  ASSERT_TRUE(message.ParseFromString(List(R"({"ids": [2]})", "pbf").body));
  ASSERT_EQ(message.templates_size(), 1);
  EXPECT_EQ(message.templates(0).status(), 2);
  EXPECT_EQ(message.templates(0).layer_id(), -1);
  // Without outSR the shape stays in the metres in which it was given.
  EXPECT_THAT(message.templates(0).definition(), HasSubstr("111319.49"));
}

TEST_F(Templates, ARefusedRequestStoresNothing) {
  // The relationship goes in by its catalog id. Any dataset has one, so related("wells", 'C')
  // makes an id that exists but belongs to no relationship class.
  const auto related = [&](std::string_view relationship, char used, int layer = 2) {
    return Template('F', Format(R"("layerId": %d, "definition": {"relationships": [{"relationshipClass": "%s",
        "template": "@%s"}]})",
                                layer, CatalogId(relationship), used));
  };
  // Each entry is one faulty template and a part of the message expected for it. Age 100 is one
  // above the range of the default subtype, and "longer than its field" has 21 characters where 20
  // fit. Template('A') fails because its id is already among the sound ones. The last two use B, a
  // template of pipes: pipes are no destination of well_visits, and in well_pipes they are, but
  // have a geometry.
  const std::pair<String, const char*> cases[] = {
      {R"({"globalId": "@F", "type": "feature"})", "Parameter 'name' is required."},
      {R"({"name": "x"})", "Missing globalId field."},
      {"7", "Failed to parse template edits."},
      {Template('A'), "Failed to create templates."},
      {Template('F', R"("type": "line")"), "Parameter value type = line is invalid."},
      {Template('F', R"("visible": "perhaps")"), "Parameter value visible = perhaps is invalid."},
      {Template('F', R"("thumbnail": "no picture!")"), "Parameter value thumbnail"},
      {Template('F', R"("defaultTool": "pencil")"), "Parameter value defaultTool = pencil is invalid."},
      {Template('F', R"("layerId": 99)"), "does not belong to any layer"},
      {Template('F', R"("tags": "<script>")"), "untrusted html content detected in field: 'tags'"},
      {Template('F', R"("definition": {"attributes": {"name": "<script>"}})"), "detected in field: 'name'"},
      {Template('F', R"("definition": {"attributes": {"depth": 1}})"), "Invalid value for parameter: depth."},
      {Template('F', R"("definition": {"attributes": {"age": 100}})"), "Invalid value for parameter: age."},
      {Template('F', R"("definition": {"attributes": {"AGE": "old"}})"), "Invalid value for parameter: AGE."},
      {Template('F', R"("definition": {"attributes": {"name": "longer than its field"}})"), "parameter: name."},
      {Template('F', R"("definition": {"parts": []})"), "Invalid value for parameter: parts."},
      {Template('F', R"("subtype": 7)"), "Invalid value for parameter: subtype."},
      {Template('F', R"("type": "group")"), "Definition cannot be empty"},
      {Template('F', R"("type": "group", "definition": {"basePart": "@E"})"), "does not exist."},
      {Template('F', R"("type": "group", "definition": {"parts": [{"template": "@A"}]})"), "missing base part"},
      {Template('F', R"("type": "group", "definition": {"basePart": "@B"})"), "must reference the same layer"},
      {related("wells", 'C'), "Failed to find relationship class"},
      {related("well_visits", 'C', 3), "is not the origin"},
      {related("well_visits", 'B'), "is not the destination"},
      {related("well_pipes", 'B'), "spatial aware"},
  };
  // A is a well, B a pipe and C a visit, so the faulty entries can point at a template of the
  // right or the wrong table.
  const std::vector<String> sound = {Template('A'), Template('B', R"("layerId": 3)"), Template('C', R"("layerId": 4)")};
  for (const auto& [bad, message] : cases) {
    // The sound templates come first in the request, so finding no names afterwards shows that
    // they were not stored ahead of the failure.
    const Answer answer = Add({Join(sound, ","), bad});
    EXPECT_EQ(answer.status, 400) << bad;
    EXPECT_THAT(answer.Error(), HasSubstr(message));
    EXPECT_EQ(Names(), "") << bad;
  }
  // The counterpart to the refusals: C is a visit, the destination of well_visits and without
  // geometry.
  ASSERT_EQ(Add({Join(sound, ","), related("well_visits", 'C')}).status, 200);
  // Layer 2 has A and F, so index 1 is the one with the relationship. Its list must name an id
  // that the service also announces for its relationships.
  const String id = Ask("query", R"({"layers": 2})").At("templates/1/templateId");
  EXPECT_THAT(
      service.Ask("").At("relationships/*/id"),
      HasSubstr(List(Format(R"({"ids": %s})", id)).At("templates/0/definition/relationships/0/relationshipId")));
}

TEST_F(Templates, ValuesFitTheSubtypeOfTheFeatureThatTheyMake) {
  // The subtype can be given in two ways, by the member "subtype" as in A or by the value of the
  // subtype field as in B. Age 300 fits only kind 2.
  ASSERT_EQ(Add({Template('A', R"("subtype": 2, "definition": {"attributes": {"age": 300}})"),
                 Template('B', R"("definition": {"attributes": {"kind": 2}})")})
                .status,
            200);
  // The update names no subtype, so 400 must be measured against the stored one; the default would
  // allow 99 at most.
  EXPECT_EQ(Update(R"({"globalId": "@A", "definition": {"attributes": {"age": 400}}})").status, 200);
  // An age of 30 suits the default subtype, so it is refused only if the subtype is found. In the
  // presets it comes from the template that the part uses, A or B.
  const char* tooYoung[] = {
      R"("subtype": 2, "definition": {"attributes": {"age": 30}})",
      R"("type": "preset", "definition": {"parts": [{"template": "@A", "attributes": {"age": 30}}]})",
      R"("type": "preset", "definition": {"parts": [{"template": "@B", "attributes": {"age": 30}}]})"};
  for (const char* members : tooYoung) {
    EXPECT_EQ(Add({Template('C', members)}).Error(), "Invalid value for parameter: age.") << members;
    // The same request with 300 passes, so the refusal was due to the value alone. C is deleted
    // again because the next round adds it under the same id.
    const String old = Replace(members, "30", "300");
    EXPECT_EQ(Add({Template('C', old)}).status, 200) << old;
    Delete("@C");
  }
}

TEST_F(Templates, AnUpdateChangesWhatItGivesAndWhatIsNeededStays) {
  // The answer lists the templates as stored, so item 2 is C although it was sent first.
  const String hash = AddFamily().At("items/2/hash");
  const String before = List(R"({"ids": "2,3"})").body;
  // Only the name changes. Type and layer are passed over without an error, as the comparison with
  // the earlier list shows, and a new name leaves the hash as it was.
  EXPECT_EQ(Update(R"({"globalId": "@C", "name": "New", "type": "feature", "layerId": 3})").At("items/0/hash"), hash);
  EXPECT_EQ(Update(R"({"globalId": "@B", "visible": true})").status, 200);
  EXPECT_EQ(List(R"({"ids": "2,3"})").body, Replace(before, R"("name":"C")", R"("name":"New")"));
  // The second template does not exist, so the first is not renamed either: "Lost" does not appear
  // among the names below.
  EXPECT_THAT(Update(R"({"globalId": "@B", "name": "Lost"}, {"globalId": "@F"})").Error(),
              HasSubstr("does not exists"));

  // Templates as they are told.
  for (const char* place : {"templates/0", "templates/1"}) {
    // The shape of B is told in degrees and sent back just so. That its x is still 111319.49 in
    // the later list shows that it was turned back into metres on the way in.
    const String told = List(R"({"ids": "1,2", "outSR": 4326})").At(place);
    EXPECT_EQ(Update(Replace(told, R"("name":")", R"("name":"Our )")).status, 200) << told;
  }
  // So a client is told a shape whose place its reference does not have.
  const String empty = R"({"parts": [{"template": "@A", "geometry": {"type": "Point", "coordinates": []}}]})";
  EXPECT_THAT(Update(Format(R"({"globalId": "@B", "definition": %s})", empty)).Error(), HasSubstr("geometry"));
  EXPECT_EQ(Names(), "Our A,Our B,New");
  EXPECT_NEAR(std::stod(List(R"({"ids": 2})").At("templates/0/definition/parts/0/geometry/coordinates/0")), 111319.4908,
              1e-3);

  EXPECT_THAT(Delete("@B").Error(), HasSubstr("Template is being used."));
  // B inside itself is the short circle. With C it is the longer one, because C already has B as a
  // part.
  for (const char* inside : {"@B", "@C"}) {
    const Answer circle = Update(
        Format(R"({"globalId": "@B", "definition": {"parts": [{"template": "@A"}, {"template": "%s"}]}})", inside));
    EXPECT_THAT(circle.body, HasSubstr("The template would contain itself."));
  }
  // A new definition changes the hash, unlike a new name. It also drops part B from C, which frees
  // B for deletion but leaves A in use as the base part.
  EXPECT_NE(Update(R"({"globalId": "@C", "definition": {"basePart": "@A"}})").At("items/0/hash"), hash);
  EXPECT_THAT(Delete("@B,@A").Error(), HasSubstr(WithIds("'@A'. Template is being used.")));
  // B alone could go now, but the unknown F stops the whole request, and the names below are still
  // complete.
  EXPECT_THAT(Delete("@B,@F").Error(), HasSubstr("does not belong to any layer"));
  EXPECT_EQ(Names(), "Our A,Our B,New");
  // Templates in use can go if their users go in the same request, whatever the order. The member
  // name is accepted in another case, and the ids as a list.
  EXPECT_EQ(Ask("delete", R"({"globalids": ["@B", "@A", "@C"]})").body, R"({"success":true})");
  EXPECT_EQ(Names(), "");
  EXPECT_THAT(Rows(data.Open("GDB_EditingTemplateRelationships"), "Type"), ::testing::IsEmpty());
}

TEST_F(Templates, AQueryFiltersByLayerTagAndVisibility) {
  ASSERT_EQ(Add({Template('A', R"("tags": "O'Brien, 100%")"),
                 Template('B', R"("layerId": 3, "tags": "1000", "visible": false)"),
                 Template('C', R"("type": "preset", "definition": {"parts": [{"template": "@B"}]})")})
                .status,
            200);
  // An unknown layer is passed over beside a known one, but alone it is an error. Tags match in
  // any case, and one hit suffices. The signs % and _ are plain characters: "100%" does not find
  // "1000", and "1_0" finds nothing. C drops out under restrictTemplatesToReferencedLayers because
  // its part B belongs to layer 3, which is not asked for.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"layers": "7,99"})", "A,C"},
      {R"({"layers": [2, 3], "tags": "o'brien,nothing"})", "A"},
      {R"({"layers": "2,3", "tags": ["100%"]})", "A"},
      {R"({"layers": "2,3", "tags": "1_0"})", ""},
      {R"({"layers": "2,3", "returnVisibleTemplatesOnly": true})", "A,C"},
      {R"({"layers": "2", "restrictTemplatesToReferencedLayers": true})", "A"},
      {R"({"templateIds": "2,3"})", "B,C"},
  };
  for (const auto& [input, names] : cases) EXPECT_EQ(Names(input), names) << input;
  for (const char* input : {R"({"layers": "99"})", R"({"layers": "2,x"})", R"({"templateIds": [-1]})"}) {
    EXPECT_EQ(Ask("query", input).status, 400) << input;
  }
  EXPECT_EQ(Ask("query", R"({"layers": 2})").At("templates/0/definition"), "absent");
  kelvoPBuffer::SharedTemplates message;
  ASSERT_TRUE(message.ParseFromString(service.Ask("sharedTemplates", "query", R"({"layers": 3})", "PBF").body));
  ASSERT_EQ(message.templates_size(), 1);
  // Joining the two checks both at once: the layers are "3" and the definition, which a query
  // leaves out, is empty.
  EXPECT_EQ(message.templates(0).layer_ids() + message.templates(0).definition(), "3");
}

TEST_F(Templates, APrivateOneReachesOnlyItsOwnerAndTheServices) {
  ASSERT_EQ(Add({Template('A', R"("status": "private")"), Template('B')}).status, 200);
  // From here the caller has no name, so C is private but belongs to nobody.
  service.caller = {};
  ASSERT_EQ(Add({Template('C', R"("status": "private")")}).status, 200);
  // The owner is recognised in any case, and the owner of the service sees everything. C reaches
  // everyone, since a private template without an owner has nobody to be kept for.
  const std::pair<TestCaller, const char*> callers[] = {
      {{"ANN"}, "A,B,C"}, {{"root", true}, "A,B,C"}, {{}, "B,C"}, {{"bob"}, "B,C"}};
  // The loop ends with bob as the caller, and the refusals further down rely on that.
  for (const auto& [caller, names] : callers) {
    service.caller = caller;
    EXPECT_EQ(Names(), names);
    EXPECT_EQ(Names(R"({"templateIds": "1,2,3"})"), names);
    EXPECT_EQ(List(R"({"ids": "1,2,3"})").At("templates/*/name"), names);
    EXPECT_EQ(List(R"({"ids": "1"})", "pbf").body.find(Id('A')) != String::npos, names[0] == 'A');
  }
  // Layer 9 is the table of the templates itself. Reading its rows directly would go round the
  // rules on private ones, so the query must fail even though the map lists the table.
  EXPECT_GE(service.Ask("layers/9", "query", R"({"where": "1=1"})").status, 400);
  EXPECT_EQ(TestService(data).Ask("").At("tables/*/name"), "visits");
  // Bob is told that A does not exist, not that it is private, so the answer does not give away
  // its existence.
  EXPECT_THAT(Add({Template('D', R"("type": "group", "definition": {"basePart": "@A"})")}).Error(),
              HasSubstr("does not exist"));
  EXPECT_EQ(Update(R"({"globalId": "@B", "name": "Mine"})").Error(),
            WithIds("Edit denied as template: '@B' is not owned by the user."));
  EXPECT_THAT(Delete("@A").Error(), HasSubstr("not owned"));
  // C was added without a user name, so bob may delete it, while B and A are ann's.
  EXPECT_EQ(Delete("@C").status, 200);
  // As other programs write it.
  data.Sql("UPDATE GDB_EditingTemplates SET UserIdentity = 'Anonymous' WHERE Name = 'B'");
  EXPECT_EQ(Delete("@B").status, 200);
}

TEST_F(Templates, AHiddenFieldIsNeitherToldNorTaken) {
  const String definition = R"("definition": {"attributes": {"name": "Deep"}})";
  ASSERT_EQ(Add({Template('A', definition)}).status, 200);
  // The text breaks off after "id" on purpose: the formats below put the number and the closing
  // brace behind it.
  const String hidden = R"({"source": "wells", "fields": [{"name": "name", "visible": false}], "id": )";
  TestService hiding(data, {.map = Format(R"({"layers": [%s2}]})", hidden), .capabilities = "SharedTemplateEditing"});
  const auto list = [](TestService& from) {
    return from.Ask("sharedTemplates/templates", "", R"({"ids": 1})").At("templates/0/definition");
  };
  EXPECT_EQ(list(hiding), R"({"attributes":{}})");
  // These requests go to another service than the fixture's, so the letters have to be turned into
  // ids here.
  const String again = WithIds(Format(R"({"useGlobalIds": true, "sharedTemplates": [%s]})", Template('B', definition)));
  EXPECT_THAT(hiding.Ask("sharedTemplates", "add", again).Error(), HasSubstr("Invalid value for parameter: name."));
  // Who sends back what he was shown has not deleted the rest.
  hiding.caller = service.caller;
  // The update sends age alone because the name was never shown. The stored definition must gain
  // the age and keep the name, which the two lists check from either side.
  const Answer updated = hiding.Ask("sharedTemplates", "update", WithIds(R"({"sharedTemplates": [
      {"globalId": "@A", "definition": {"attributes": {"age": 7}}}]})"));
  EXPECT_EQ(updated.status, 200) << updated.body;
  EXPECT_EQ(list(service), R"({"attributes":{"age":7,"name":"Deep"}})");
  EXPECT_EQ(list(hiding), R"({"attributes":{"age":7}})");
  // Through the service that shows every field, a definition replaces the old one entirely, so the
  // age is gone again afterwards.
  Update(R"({"globalId": "@A", "definition": {"attributes": {"name": "Deep"}}})");
  // Whom one layer shows a field, another need not hide it from.
  TestService half(data, {.map = Format(R"({"layers": [%s2}, {"id": 7, "source": "wells"}]})", hidden)});
  EXPECT_EQ(list(half), R"({"attributes":{"name":"Deep"}})");
}

}  // namespace
}  // namespace kelvo::test
