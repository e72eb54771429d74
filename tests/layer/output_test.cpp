/*
 * Checks what leaves a layer for a client: encoded texts, dates moved to UTC, data objects, field
 * descriptions and collected edit errors. The Output fixture publishes three wells, and its tests
 * send cells or whole cursors through the layer's functions. Trust is set on the layer between two
 * passes to show the same input with and without encoding.
 */
#include <gmock/gmock.h>

#include "edit/edit_errors.h"
#include "geodatabase/work.h"
#include "layer/data_objects.h"
#include "layer/description_members.h"
#include "layer/fields.h"
#include "layer/output_encoding.h"
#include "support/published_wells.h"

namespace orvane {
namespace {

using namespace test;
using ::testing::ElementsAre;

constexpr Moment kNoon = 1'593'604'800'000;  // 2020-07-01 12:00
// In July Berlin has summer time and is two hours ahead of UTC; in winter the difference would be
// one hour.
constexpr Moment kTwoHours = 7'200'000;

// A layer whose dates are stored two hours ahead of UTC.
class Output : public ::testing::Test {
 protected:
  Output() {
    const auto wells = data.Create(Class("wells").Points().Text("name").Text("secret").Date("dug").Tracked());
    for (const char* name : {"a", "b", "c"}) {
      Insert(wells,
             {{"name", name}, {"secret", "x"}, {"dug", Variant::FromDate(ToDate(kNoon))}, {"shape", Point(1, 2)}});
    }
    layer = PublishWells(data, "Europe/Berlin");
  }

  // A new cursor for each call, since reading uses a cursor up.
  ComPtr<ICursor> AllRows() { return layer->source.table->Search(); }

  TestGeodatabase data;
  ComPtr<GraphicFeatureLayer> layer;
};

TEST_F(Output, TheHookEncodesScriptBlanksAnonymousUsersAndMovesDates) {
  const Fields fields = {{.name = "name", .type = FieldType::String},
                         {.name = "creator", .type = FieldType::String},
                         {.name = "editor", .type = FieldType::String},
                         {.name = "dug", .type = FieldType::Date}};
  // Builds fresh cells and a fresh hook each time, because the hook changes the cells in place.
  // The last part is how far the date moved back, in milliseconds.
  const auto passed = [&] {
    Cell cells[] = {Cell::OfText("<script>"), Cell::OfText("anonymous"), Cell::OfText("ann"), Cell::OfDate(kNoon)};
    // It keeps the new texts.
    const RowHook hook = MakeOutputHook(*layer, fields);
    Must(hook(cells));
    return Format("%s|%s|%s|%d", cells[0].View(), cells[1].View(), cells[2].View(), kNoon - cells[3].i);
  };
  EXPECT_EQ(passed(), "&lt;script&gt;||ann|7200000");
  // Trusting "name" lifts the encoding of that column only; the anonymous creator stays blank and
  // the date still moves.
  PutTrustedFields(*layer, std::vector<String>{"name"});
  EXPECT_EQ(passed(), "<script>||ann|7200000");
}

TEST_F(Output, PopupsAreEncodedUnlessAllFieldsAreTrusted) {
  // Plain markup such as bold passes, while a script tag is encoded even in a popup.
  std::vector<String> texts = {"<b>a</b>", "<script>"};
  EncodePopupTexts(*layer, &texts);
  EXPECT_THAT(texts, ElementsAre("<b>a</b>", "&lt;script&gt;"));
  PutTrustedFields(*layer, std::vector<String>{"*"});
  texts = {"<script>"};
  EncodePopupTexts(*layer, &texts);
  EXPECT_THAT(texts, ElementsAre("<script>"));
}

TEST_F(Output, DataObjectsStopAtTheMaximumAndHoldOnlyPublishedFields) {
  DataObjectArray objects;
  // The table has three rows. A maximum of 0 gives no objects but still reports more, 2 leaves one
  // row over, and 3 takes all without being exceeded. The objects of the last round are examined
  // below.
  for (const int32_t maximum : {0, 2, 3}) {
    const DataObjects found = ObtainDataObjectArray(*layer, AllRows(), {.maxRecordCount = maximum});
    objects = found.objects;
    EXPECT_EQ(std::ssize(objects), maximum);
    EXPECT_EQ(found.exceeded, maximum < 3);
  }
  EXPECT_EQ(Property<String>(objects[1].properties, "name"), "b");
  EXPECT_FALSE(objects[1].properties->Find("secret"));
  EXPECT_EQ(objects[1].geometry->Get().VertexAt(0).y, 2);
}

TEST_F(Output, DataObjectsHaveTheFieldsAskedForAndDatesInTheClientsZone) {
  // The list names no shape, so the objects carry no geometry, although the layer has points.
  const DataObjectOptions options{.subFields = "name,dug", .maxRecordCount = 2};
  const DataObjects found = ObtainDataObjectArray(*layer, AllRows(), options);
  const DataObjectArray& objects = found.objects;
  ASSERT_EQ(objects.size(), 2u);
  EXPECT_TRUE(found.exceeded);
  EXPECT_EQ(Property<String>(objects[1].properties, "name"), "b");
  EXPECT_EQ(ToMoment(objects[1].properties->Find("dug")->DateValue()), kNoon - kTwoHours);
  EXPECT_FALSE(objects[1].geometry);
}

TEST_F(Output, AFailedFetchIsNotTheEndOfTheRows) {
  // The first row is read to show that the cursor works and that two rows are still to come.
  const auto cursor = AllRows();
  const ComPtr<IRow> first = cursor->NextRow();
  ASSERT_TRUE(first);
  // A unit of work ends every recycling cursor.
  EditGuard edit(layer->source.workspace);
  edit.Start();
  // The lost cursor has to surface as an error. Taken for the end of the rows, it would give an
  // empty answer that looks complete.
  EXPECT_EQ(Guarded([&] { ObtainDataObjectArray(*layer, cursor, {.maxRecordCount = 10}); }), E_ABORT);
}

TEST(FieldDescription, HasTheMembersOfItsType) {
  // The length is written for the text and the date, but not for the id field, although that has
  // one. Precision and model name appear only in the cases that set them, and a domain is given by
  // its name without the range 1 to 9.
  const std::pair<Field, const char*> cases[] = {
      {{.name = "n", .alias = "N", .type = FieldType::String, .length = 255},
       R"({"name":"n","type":"kelvoFieldTypeString","alias":"N","domain":null,"editable":true,"nullable":true,)"
       R"("length":255,"defaultValue":null})"},
      {{.name = "i", .modelName = "M", .type = FieldType::OID, .length = 4, .domain = Range("r", 1, 9)},
       R"({"name":"i","type":"kelvoFieldTypeOID","alias":"","domain":{"name":"r"},"editable":true,"nullable":true,)"
       R"("defaultValue":null,"modelName":"M"})"},
      {{.name = "d", .type = FieldType::Date, .length = 8, .precision = 1, .editable = false},
       R"({"name":"d","type":"kelvoFieldTypeDate","alias":"","domain":null,"editable":false,"nullable":true,)"
       R"("length":8,"defaultValue":null,"precision":1})"},
  };
  for (const auto& [field, expected] : cases) {
    const auto json = MakeJSONObject();
    WriteFieldJSON(json, field, true);
    const String text = json->ToText();
    EXPECT_EQ(text, expected);
  }
}

TEST(EditErrors, TheDefaultMessageOnlyStandsInForMissingDescriptions) {
  // A result as it is created counts as failed and has no description, so "silent" is a failure
  // without a reason.
  const EditResult silent, told{.description = "Too long."};
  EditErrors errors;
  CollectTableEditErrors({{.addResults = {{silent, EditResult::Success(1)}}}, {.deleteResults = {{told}}}}, "Failed.",
                         &errors);
  // Both failures are counted, but one has its own text, so "Failed." is not added. That text
  // comes first in its own list, hence number 1.
  EXPECT_EQ(errors.failedCount, 2);
  EXPECT_THAT(errors.descriptions, ElementsAre("Number 1 of the list: Too long."));
  // Cleared so that the earlier description does not keep the default message away.
  errors = {};
  CollectEditErrors({silent}, "Failed.", &errors);
  EXPECT_THAT(errors.descriptions, ElementsAre("Failed."));
}

}  // namespace
}  // namespace orvane
