#include "layer/templates.h"
#include "test_layers.h"

namespace orvane::test {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

String Text(const Variant& value) { return value.IsNothing() ? "null" : value.AsText(); }

String Listed(IPropertySet* values) {
  String text;
  for (const NamedValue& item : values->Items()) text += Format(" %s=%s", item.name, Text(item.value));
  return text;
}

std::vector<String> Texts(const TemplateInfos& templates) {
  std::vector<String> texts;
  for (const TemplateInfo& own : templates) texts.push_back(own.name + ":" + Listed(own.prototype->properties));
  return texts;
}

// "id name", then the domains; "^" marks one that is inherited.
std::vector<String> Texts(const DataObjectTypes& types) {
  std::vector<String> texts;
  for (const DataObjectType& type : types) {
    String& text = texts.emplace_back(Text(type.typeId) + " " + type.name);
    for (const auto& [field, info] : type.domains) {
      text += Format(" %s:%s", field, info.inherited ? "^" + info.domainName : info.domain->name);
    }
  }
  return texts;
}

String UniqueValues(std::string_view fields, std::initializer_list<const char*> values,
                    std::string_view delimiter = ",") {
  std::vector<String> classes;
  for (const char* value : values) classes.push_back(Format(R"({"value": "%s", "label": "Class %s"})", value, value));
  return Format(R"("renderer": {"type": "uniqueValues", "fields": [%s], "delimiter": "%s", "classes": [%s]})", fields,
                delimiter, Join(classes, ","));
}

class FeatureTypes : public LayerTest {
 protected:
  FeatureTypes() {
    db.Create(Class("roads")
                  .Lines()
                  .SubtypeField("kind")
                  .Text("surface", 9, Codes("surfaces", {{"tar", "Tar"}, {"sand", "Sand"}}))
                  .Integer("lanes", Range("lanes", 0, 8))
                  .NotNull()
                  .Subtype(1, "Street", {{"lanes", 2}})
                  .Subtype(2, "Highway", {{"lanes", 4}}, {{"lanes", Range("wide", 4, 8)}}));
  }
};

TEST_F(FeatureTypes, SubtypesGiveNamesDomainsAndDefaults) {
  const auto roads = LayerOn("roads", UniqueValues(R"("KIND")", {"1", "2"}));
  const DataObjectTypes& types = roads->types.types;
  EXPECT_EQ(roads->types.typeIdPropName, "kind");
  ASSERT_THAT(Texts(types),
              ElementsAre("1 Street surface:^surfaces lanes:^lanes", "2 Highway surface:^surfaces lanes:wide"));
  EXPECT_EQ(types[1].typeId, Variant(2));
  ASSERT_THAT(Texts(types[1].templates), ElementsAre("Highway: kind=2 surface=null lanes=4"));
  EXPECT_EQ(types[1].templates[0].defaultTool, DrawingTool::Line);
  EXPECT_THAT(roads->types.templates, IsEmpty());
}

TEST_F(FeatureTypes, AnyOtherFieldGivesLabelsAndKeepsHiddenFieldsOut) {
  const auto roads = LayerOn("roads", UniqueValues(R"("surface")", {"tar", "<null>"}) + R"(, "fields": [
      {"name": "surface", "visible": false}, {"name": "lanes", "visible": false}])");
  ASSERT_THAT(Texts(roads->types.types),
              ElementsAre("tar Class tar surface:^surfaces", "null Class <null> surface:^surfaces"));
  EXPECT_THAT(Texts(roads->types.types[0].templates), ElementsAre("tar: kind=1 surface=tar"));
}

TEST_F(FeatureTypes, ValuesOverSeveralFieldsShareTheirTypeAndGetATemplateEach) {
  const auto roads = LayerOn("roads", UniqueValues(R"("surface", "kind")", {"tar | 1", "sand | 1", "tar | 2"}, " | ") +
                                          R"(, "templates": [{"name": "Track", "values": {"surface": "sand"}}])");
  ASSERT_THAT(Texts(roads->types.types), ElementsAre("1 Street", "2 Highway"));
  EXPECT_THAT(Texts(roads->types.types[0].templates),
              ElementsAre("Track: kind=1 surface=sand lanes=2", "tar | 1: kind=1 surface=tar lanes=2"));

  ComPtr<GraphicFeatureLayer> refused;
  settings.allowMultiColumnRenderer = false;
  EXPECT_EQ(Start(0, &refused), E_FAIL);
}

TEST_F(FeatureTypes, ABadValueFailsTheLayerUnlessItIsPackaged) {
  for (const char* bad : {"tar", "tar,<Null>", "tar,x"}) {
    SCOPED_TRACE(bad);
    LoadMapOf("layers", "roads", UniqueValues(R"("surface", "kind")", {bad, "tar,2"}));
    ComPtr<GraphicFeatureLayer> roads;
    settings.isUsedForPackaging = false;
    EXPECT_EQ(Start(0, &roads), E_FAIL);
    settings.isUsedForPackaging = true;
    ASSERT_OK(Start(0, &roads));
    ASSERT_THAT(Texts(roads->types.types), ElementsAre("2 Highway"));
    EXPECT_EQ(roads->types.types[0].templates.size(), 1);
  }
}

TEST_F(FeatureTypes, TemplatesOfTheMapAreCompletedCleanedAndPlaced) {
  const auto roads = LayerOn("roads", UniqueValues(R"("kind")", {"1", "2"}) + R"(,
      "fields": [{"name": "surface", "visible": false}], "templates": [
        {"name": "Ring", "tool": "09c6f589-a3ce-48ab-81bc-46965c58f264",
         "values": {"roads.kind": 2, "roads.surface": "tar", "object_id": 7}},
        {"name": "Stray", "values": {"kind": 9}}])");
  const DataObjectTypes& types = roads->types.types;
  EXPECT_THAT(Texts(types[0].templates), ElementsAre("Street: kind=1 lanes=2"));
  ASSERT_THAT(Texts(types[1].templates), ElementsAre("Ring: kind=2 lanes=4"));
  EXPECT_EQ(types[1].templates[0].defaultTool, DrawingTool::Circle);

  EXPECT_EQ(Listed(GetFeatureLayer(*roads)->GetTemplates().at(0).values), " kind=2");
}

TEST_F(FeatureTypes, TypeIdsHaveTheTypeOfTheirField) {
  db.Create(Class("poles").Points().Add("height", FieldType::SmallInteger));
  const auto poles = LayerOn(
      "poles", UniqueValues(R"("height")", {"3"}) + R"(, "templates": [{"name": "Short", "values": {"height": 3}}])");
  EXPECT_EQ(poles->types.types.at(0).typeId, Variant(int16_t{3}));
  EXPECT_THAT(Texts(poles->types.types[0].templates), ElementsAre("Short: height=3"));
}

TEST_F(FeatureTypes, ARequiredFieldWithoutDefaultGetsZeroOrNull) {
  const char* zero = R"("templates": [{"name": "Zero", "values": {"lanes": 0}}])";
  EXPECT_THAT(Texts(LayerOn("roads")->types.templates), ElementsAre("roads: kind=1 surface=null lanes=0"));
  EXPECT_THAT(Texts(LayerOn("roads", zero)->types.templates), ElementsAre("Zero: kind=1 surface=null lanes=0"));
  settings.setDefaultsToNullForNotNullFieldsInTemplates = true;
  EXPECT_THAT(Texts(LayerOn("roads")->types.templates), ElementsAre("roads: kind=1 surface=null lanes=null"));
  EXPECT_THAT(Texts(LayerOn("roads", zero)->types.templates), ElementsAre("Zero: kind=1 surface=null lanes=null"));
}

TEST_F(FeatureTypes, ATableHasATypeForEachSubtypeEvenWhenItsFieldIsHidden) {
  db.Create(Class("visits").SubtypeField("kind").Integer("hours").Default(1).Subtype(7, "Long", {{"hours", 8}}));
  const auto visits = TableOn("visits", R"("fields": [{"name": "kind", "visible": false}])");
  ASSERT_THAT(Texts(visits->types.types), ElementsAre("7 Long"));
  EXPECT_THAT(Texts(visits->types.types[0].templates), ElementsAre("Long: kind=7 hours=1"));
}

TEST_F(FeatureTypes, DatesOfATemplateTakeTheFormOfTheirFields) {
  db.Create(Class("t")
                .Add("day", FieldType::DateOnly)
                .Add("hour", FieldType::TimeOnly)
                .Add("stamp", FieldType::TimestampOffset));
  const auto table = TableOn("t", R"("templates": [{"name": "T",
      "values": {"day": 0, "hour": 108000000, "stamp": "2020-05-01T13:45:00+02:00"}}])");
  IPropertySet* values = table->types.templates.at(0).prototype->properties;
  EXPECT_EQ(*values->Find("day"), Variant::FromDate(25569));
  EXPECT_EQ(*values->Find("hour"), Variant::FromDate(0.25));
  EXPECT_TRUE(query<ITimestampOffset>(values->Find("stamp")->Object()));
}

}  // namespace
}  // namespace orvane::test
