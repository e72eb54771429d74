#include "com/error_info.h"
#include "edit_fixture.h"
#include "geodatabase/versions.h"
#include "layer/fields.h"
#include "module/results.h"

namespace orvane::test {
namespace {

using ::testing::HasSubstr;
using ::testing::IsEmpty;

class RowEdits : public EditTest {
 protected:
  // 1 and 3 are Ann's, 2 is Bob's.
  void Fill() {
    Insert(wells, {{"name", "one"}, {"depth", 1}, {"creator", "ann"}, {"global_id", kGuidA}, {"shape", Point(1, 1)}});
    Insert(wells, {{"name", "two"}, {"depth", 2}, {"creator", "bob"}, {"global_id", kGuidB}, {"shape", Point(2, 2)}});
    Insert(wells, {{"name", "three"}, {"depth", 3}, {"creator", "ann"}, {"global_id", kGuidC}, {"shape", Point(3, 3)}});
  }
  HRESULT DeleteIds(const GraphicFeatureLayer& layer, const std::vector<int64_t>& ids, const QueryFilter* filter = {}) {
    return InUnit(layer, [&] { DeleteByID(layer, ids, filter, options, outcome); });
  }
  HRESULT DeleteGlobalIds(const GraphicFeatureLayer& layer, const Texts& ids) {
    return InUnit(layer, [&] { DeleteByGlobalID(layer, ids, options, outcome); });
  }
  HRESULT DeleteWhere(const GraphicFeatureLayer& layer, const String& where) {
    return InUnit(layer, [&] { orvane::Delete(layer, "", {.where = where}, options, outcome); });
  }
  Vertex PlaceOf(int64_t id) { return ShapeOf(ValueOf(wells, id, "shape")).VertexAt(0); }
  Texts Names() { return Rows(wells, "name"); }

  ComPtr<ITable> wells = db.Create(Class("wells")
                                       .Points()
                                       .Text("name", 40)
                                       .Integer("depth", Range("depths", 0, 99))
                                       .Date("dug")
                                       .Tracked()
                                       .Constraint("depth IS NULL OR depth <> 13", "Unlucky.")
                                       .Constraint("name <> 'kept'", "This well stays.", kOnDelete));
};

TEST_F(RowEdits, AFailedAddUndoesAllOrStandsAlone) {
  const auto layer = LayerOn("wells");
  // The first is refused by the check, the second by the store.
  for (const int bad : {500, 13}) {
    const DataObjects rows = Objects({{{"name", "a"}, {"depth", 1}},
                                      {{"name", "b"}},
                                      {{"name", "c"}, {"depth", bad}},
                                      {{"name", "d"}},
                                      {{"depth", 5}}});
    options.rollbackOnFailure = true;
    EXPECT_EQ(AddRows(*layer, rows), E_FIELD_VALUE);
    EXPECT_EQ(Results(), (Texts{"1 4", "2 4", "-1 16"}));
    EXPECT_THAT(Names(), IsEmpty());
    if (bad != 13) continue;

    options.rollbackOnFailure = false;
    EXPECT_OK(AddRows(*layer, rows));
    EXPECT_EQ(Results(), (Texts{"1 ok", "2 ok", "-1 16", "3 ok", "4 ok"}));
    EXPECT_EQ(Rows(wells, "name, depth"), (Texts{"a|1", "b|null", "d|null", "null|5"}));
  }
}

TEST_F(RowEdits, AddsKeepAClientsIdsOnlyWhenAsked) {
  const auto layer = LayerOn("wells");
  ASSERT_OK(AddRows(*layer, Objects({{{"object_id", 50}, {"global_id", kGuidA}, {"creator", "bob"}}, {}})));
  EXPECT_EQ(Results(), (Texts{"1 ok", "2 ok"}));
  EXPECT_EQ(Rows(wells, "global_id"), (Texts{outcome.results[0].globalId, outcome.results[1].globalId}));
  EXPECT_THAT(Rows(wells, "name", Format("global_id = '%s' OR creator = 'bob'", kGuidA)), IsEmpty());

  options.useGlobalIds = true;
  ASSERT_OK(AddRows(
      *layer,
      Objects({{{"global_id", ToLower(kGuidA).substr(1, 36)}}, {}, {{"global_id", "x"}}, {{"global_id", kGuidA}}})));
  EXPECT_EQ(Results(), (Texts{"3 ok", "-1 19", "-1 80070057", "-1 16"}));
  EXPECT_EQ(outcome.results[0].globalId, kGuidA);
  EXPECT_EQ(outcome.results[2].description, "Invalid GUID format : x.");

  options.useObjectIdsForAdds = true;
  ASSERT_OK(AddRows(*layer, Objects({{{"global_id", kGuidB}, {"object_id", 50}}, {{"global_id", kGuidC}}})));
  EXPECT_EQ(Results(), (Texts{"50 ok", "-1 26"}));
  options.editingOptions = EditOptions::kNewIdWhereMissing;
  ASSERT_OK(AddRows(*layer, Objects({{{"global_id", kGuidD}, {"object_id", 50}}, {{"global_id", kGuidC}}})));
  EXPECT_EQ(Results(), (Texts{"-1 16", "51 ok"}));
}

TEST_F(RowEdits, ShapesAndDatesArriveInTheDatasTerms) {
  LoadMap(R"("spatialReference": 4326, "layers": [{"id": 0, "name": "wells", "source": "wells"}])");
  ComPtr<ITimeReference> tokyo;
  Must(CreateTimeReference("Asia/Tokyo", tokyo.Out()));
  map->PutZoneOfService(tokyo);
  const auto layer = Started(0);
  DataObjects rows = Objects({{{"shape", Point(1, 0)}, {"dug", int64_t{0}}}});
  ASSERT_OK(AddRows(*layer, rows));
  rows.spatialReference = Reference();
  rows.timeReference = tokyo;
  ASSERT_OK(AddRows(*layer, rows));

  EXPECT_NEAR(PlaceOf(1).x, 111319.49, 0.01);
  EXPECT_EQ(PlaceOf(2).x, 1);
  EXPECT_EQ(db.Sql("SELECT dug FROM wells"), (Texts{"1970-01-01T09:00:00.000Z", "1970-01-01T00:00:00.000Z"}));
}

TEST_F(RowEdits, TheClientsDatumTransformationCountsWhenItFits) {
  const auto layer = LayerOn("wells");
  DataObjects rows = Objects({{{"shape", Point(5, 52)}}});
  rows.spatialReference = Reference(4289);
  for (const int32_t code : {1112, 1672}) {
    options.datumTransformation = ReadTransformation(code);
    ASSERT_OK(AddRows(*layer, rows));
  }
  EXPECT_NE(PlaceOf(1).x, PlaceOf(2).x);
  rows.spatialReference = Reference(4267);
  EXPECT_EQ(AddRows(*layer, rows), E_FAIL);
}

TEST_F(RowEdits, MarkupIsRefusedOrMadeHarmlessUnlessTheFieldIsTrusted) {
  const auto layer = LayerOn("wells");
  const DataObjects rows = Objects({{{"NAME", "<script>"}, {"object_id", 1}}});
  layer->protection.xssRejectInvalidInput = false;
  ASSERT_OK(AddRows(*layer, rows));
  layer->protection.xssRejectInvalidInput = true;
  ASSERT_OK(AddRows(*layer, rows));
  EXPECT_EQ(Results(), Texts{"-1 16"});
  ASSERT_OK(UpdateRows(*layer, rows));
  EXPECT_EQ(outcome.results.at(0).description, "Invalid untrusted html content detected in field: 'name'.");
  PutTrustedFields(*layer, Texts{"name"});
  ASSERT_OK(AddRows(*layer, rows));
  EXPECT_EQ(Names(), (Texts{"&lt;script&gt;", "<script>"}));
}

TEST_F(RowEdits, ASourceThatFailsFailsTheWholeCall) {
  // Fills one property set again and again, and breaks at its third row.
  struct Breaking : EditSource {
    bool NextKeys(DataObject* row) override {
      if (!row->properties) Must(CreatePropertySet(row->properties.Out()));
      Must(row->properties->SetProperty("object_id", ++count));
      Must(row->properties->SetProperty("name", "new"));
      return count <= 3;
    }
    bool Next(DataObject* row) override {
      if (count == 2) Fail(STG_E_READFAULT);
      return NextKeys(row);
    }
    void Rewind() override { count = 0; }
    int count = 0;
  } adds, updates;
  Fill();
  const auto layer = LayerOn("wells");
  EXPECT_EQ(InUnit(*layer, [&] { Add(*layer, adds, options, outcome); }), STG_E_READFAULT);
  EXPECT_EQ(Results(), (Texts{"4 4", "5 4"}));
  EXPECT_EQ(InUnit(*layer, [&] { orvane::Update(*layer, updates, options, outcome); }), STG_E_READFAULT);
  EXPECT_EQ(Results(), (Texts{"1 4", "2 4", "3 4"}));
}

TEST_F(RowEdits, UpdatesOfOneRowFollowEachOtherAndEveryInputHasAResult) {
  Fill();
  const auto layer = LayerOn("wells");
  ASSERT_OK(UpdateRows(*layer, Objects({{{"object_id", 3}, {"name", "early"}, {"depth", 30}},
                                        {{"object_id", 999}},
                                        {{"object_id", 3}, {"name", "late"}},
                                        {{"name", "nobody"}},
                                        {{"object_id", 2}, {"depth", 13}},
                                        {{"object_id", 1}, {"shape", Point(7, 7)}, {"global_id", kGuidD}}})));
  EXPECT_EQ(Results(), (Texts{"3 ok", "999 12", "3 ok", "-1 26", "2 18", "1 ok"}));
  EXPECT_EQ(outcome.results[5].globalId, kGuidA);
  EXPECT_EQ(Rows(wells, "name, depth"), (Texts{"one|1", "two|2", "late|30"}));
  EXPECT_EQ(PlaceOf(1).x, 7);
  EXPECT_EQ(PlaceOf(3).x, 3);

  options.rollbackOnFailure = true;
  EXPECT_EQ(UpdateRows(*layer, Objects({{{"object_id", 1}, {"name", "x"}}, {{"object_id", 999}}})), E_FAIL);
  EXPECT_EQ(Results(), (Texts{"1 4", "999 12"}));
  EXPECT_EQ(UpdateRows(*layer, Objects({{{"object_id", 1}, {"name", "x"}}, {{"object_id", 2}, {"depth", 500}}})),
            E_FIELD_VALUE);
  EXPECT_EQ(Results(), (Texts{"1 4", "2 18"}));
}

TEST_F(RowEdits, UpdatesByGlobalIdIgnoreTheObjectId) {
  Fill();
  options.useGlobalIds = true;
  ASSERT_OK(UpdateRows(*LayerOn("wells"),
                       Objects({{{"global_id", ToLower(kGuidC).substr(1, 36)}, {"object_id", 1}, {"name", "x"}},
                                {{"global_id", kGuidD}, {"object_id", 1}, {"name", "y"}},
                                {{"global_id", "x"}},
                                {{"object_id", 2}, {"name", "z"}}})));
  EXPECT_EQ(Results(), (Texts{"3 ok", "-1 12", "-1 80070057", "-1 19"}));
  EXPECT_EQ(Names(), (Texts{"one", "two", "x"}));
}

TEST_F(RowEdits, WhatTheMapOrTheServiceLocksStaysAsItIs) {
  Fill();
  settings.allowGeometryUpdates = false;
  const auto layer = LayerOn("wells", R"("fields": [{"name": "depth", "visible": false}])");
  ASSERT_OK(UpdateRows(*layer, Objects({{{"object_id", 1}, {"name", "x"}, {"depth", 9}, {"shape", Point(7, 7)}}})));
  EXPECT_EQ(Rows(wells, "name, depth", "object_id = 1"), Texts{"x|1"});
  EXPECT_EQ(PlaceOf(1).x, 1);

  layer->source.isEditable = false;
  EXPECT_OK(AddRows(*layer, {}));
  EXPECT_EQ(AddRows(*layer, Objects({{}})), E_OPERATION_NOT_SUPPORTED);
  EXPECT_EQ(UpdateRows(*layer, Objects({{{"object_id", 1}}})), E_OPERATION_NOT_SUPPORTED);
  EXPECT_EQ(DeleteIds(*layer, {1}), E_OPERATION_NOT_SUPPORTED);
  EXPECT_EQ(TakeErrorInfo().value().description, "Layer wells does not support delete operation.");
}

TEST_F(RowEdits, CurvesAreReplacedOnlyByClientsThatKnowThem) {
  const auto roads = db.Create(Class("roads").Lines());
  Shape curve = ShapeOf(Line({{0, 0}, {1, 0}}));
  curve.AddArc({2, 1}, {3, 0});
  const ComPtr<IGeometry> geometry = MakeGeometry(curve);
  const auto layer = LayerOn("roads");
  ASSERT_OK(AddRows(*layer, Objects({{{"shape", geometry}}})));
  const DataObjects straight = Objects({{{"object_id", 1}, {"shape", Line({{0, 0}, {3, 0}})}}});
  const struct {
    bool allowed, trueCurveClient;
    const char* result;
  } kCases[] = {{false, true, "1 18"}, {true, false, "1 18"}, {true, true, "1 ok"}};
  for (const auto& c : kCases) {
    layer->settings.allowTrueCurveUpdates = c.allowed;
    options.trueCurveClient = c.trueCurveClient;
    ASSERT_OK(UpdateRows(*layer, straight));
    EXPECT_EQ(Results(), Texts{c.result});
  }
}

TEST_F(RowEdits, RowsOfOtherOwnersAreOutOfReach) {
  Fill();
  LetOnlyOwnersEdit();
  const auto layer = LayerOn("wells");
  ASSERT_OK(UpdateRows(*layer, Objects({{{"object_id", 2}, {"name", "mine"}}, {{"object_id", 1}, {"name", "1"}}})));
  EXPECT_EQ(Results(), (Texts{"2 13", "1 ok"}));
  ASSERT_OK(DeleteGlobalIds(*layer, {kGuidB}));
  EXPECT_EQ(Results(), Texts{"2 64"});
  EXPECT_EQ(outcome.results[0].globalId, kGuidB);

  options.rollbackOnFailure = true;
  EXPECT_EQ(DeleteIds(*layer, {1, 2}), E_FAIL);
  EXPECT_EQ(Results(), (Texts{"1 4", "2 64"}));
  options.rollbackOnFailure = false;
  ASSERT_OK(DeleteIds(*layer, {2, 999, 1}));
  EXPECT_EQ(Results(), (Texts{"2 64", "1 ok"}));
  ASSERT_OK(DeleteWhere(*layer, "1=1 OR creator = 'bob'"));
  EXPECT_EQ(Names(), Texts{"two"});
}

TEST_F(RowEdits, ARefusedDeleteDoesNotTellWhatAHiddenRowHolds) {
  Fill();
  LetOnlyOwnersEdit();
  const QueryFilter guess{.where = "name = 'two'"};
  ASSERT_OK(DeleteIds(*LayerOn("wells"), {1, 2}, &guess));
  EXPECT_EQ(Results(), Texts{"2 64"});
  ownership.othersMayQuery = false;
  ASSERT_OK(DeleteIds(*LayerOn("wells"), {1, 2}, &guess));
  EXPECT_THAT(Results(), IsEmpty());
}

TEST_F(RowEdits, TheDefinitionHoldsForIdsOnlyWhereItIsEnforced) {
  Fill();
  const auto layer = LayerOn("wells", R"("definition": "depth < 2")");
  const DataObjects rows = Objects({{{"object_id", 2}, {"name", "x"}}});
  layer->settings.enforceDefinitionQueryDuringEdit = true;
  ASSERT_OK(UpdateRows(*layer, rows));
  EXPECT_EQ(Results(), Texts{"2 64"});
  ASSERT_OK(DeleteIds(*layer, {3}));
  EXPECT_EQ(Results(), Texts{"3 64"});

  layer->settings.enforceDefinitionQueryDuringEdit = false;
  ASSERT_OK(UpdateRows(*layer, rows));
  ASSERT_OK(DeleteIds(*layer, {3}));
  ASSERT_OK(DeleteWhere(*layer, "1=1"));
  EXPECT_EQ(Names(), Texts{"x"});
}

TEST_F(RowEdits, DeletesAnswerInTheOrderAsked) {
  Fill();
  Insert(wells, {{"name", "kept"}});
  const auto layer = LayerOn("wells");
  EXPECT_EQ(DeleteWhere(*layer, ""), E_FAIL);
  EXPECT_EQ(DeleteWhere(*layer, "1=1"), E_FIELD_VALUE);
  options.rollbackOnFailure = true;
  EXPECT_EQ(DeleteIds(*layer, {4, 1}), E_FIELD_VALUE);
  EXPECT_EQ(Results(), (Texts{"4 17", "1 4"}));
  EXPECT_EQ(DeleteGlobalIds(*layer, {kGuidA, "x"}), E_INVALIDARG);
  EXPECT_EQ(Results(), (Texts{"1 4", "-1 80070057"}));

  options.rollbackOnFailure = false;
  ASSERT_OK(DeleteIds(*layer, {4, 3, -1, 999, 3}));
  EXPECT_EQ(Results(), (Texts{"4 17", "3 ok", "3 ok"}));
  EXPECT_THAT(outcome.results[0].description, HasSubstr("This well stays."));
  EXPECT_EQ(outcome.results[1].globalId, kGuidC);

  ASSERT_OK(DeleteGlobalIds(*layer, {ToLower(kGuidB), kGuidD, "x", ""}));
  EXPECT_EQ(Results(), (Texts{"2 ok", "-1 ok", "-1 80070057", "-1 20"}));
  EXPECT_EQ(outcome.results[1].description, "The feature did not exist or got deleted due to data model behavior.");
  EXPECT_EQ(Names(), (Texts{"one", "kept"}));
}

TEST_F(RowEdits, EditsGoToTheirVersionAndOnlyTheDefaultHasAMoment) {
  const auto pipes = db.Create(Class("pipes").Text("name").History(Registration::BranchVersioned));
  const ComPtr<IVersion> draft = query<IVersion>(db.Get())->CreateVersion({"draft", -1});
  const auto layer = TableOn("pipes");
  ASSERT_OK(AddRows(*layer, Objects({{{"name", "main"}}})));
  EXPECT_GT(outcome.editMoment, 0);

  options.gdbVersion = "draft";
  ASSERT_OK(AddRows(*layer, Objects({{{"name", "a"}}, {{"name", "b"}}})));
  EXPECT_EQ(outcome.editMoment, -1);
  const String first = outcome.results[0].globalId, second = outcome.results[1].globalId;
  options.useGlobalIds = true;
  ASSERT_OK(UpdateRows(*layer, Objects({{{"global_id", first}, {"name", "changed"}}})));
  ASSERT_OK(DeleteGlobalIds(*layer, {second}));

  const ComPtr<ITable> inDraft = query<IWorkspace>(draft)->OpenTable("pipes");
  EXPECT_EQ(Rows(inDraft, "name"), Texts{"changed"});
  EXPECT_EQ(Rows(pipes, "name"), Texts{"main"});
}

TEST_F(RowEdits, AFileOfAnotherProgramIsEdited) {
  const TestGeodatabase foreign = TestGeodatabase::Foreign(ForeignTable("notes", "text TEXT"));
  database = foreign.Path();
  const auto layer = TableOn("notes");
  ASSERT_OK(AddRows(*layer, Objects({{{"text", "a"}}, {{"text", "b"}}})));
  ASSERT_OK(UpdateRows(*layer, Objects({{{"fid", 2}, {"text", "c"}}})));
  ASSERT_OK(DeleteIds(*layer, {1}));
  EXPECT_EQ(foreign.Sql("SELECT fid, text FROM notes"), Texts{"2|c"});
  options.useGlobalIds = true;
  EXPECT_EQ(AddRows(*layer, Objects({{{"text", "d"}}})), E_FAIL);
}

}  // namespace
}  // namespace orvane::test
