/*
 * Edits rows through tables and cursors and checks what the geodatabase fills in, refuses, takes
 * along or reports. Small helpers put named values on a row and turn a thrown failure into its
 * HRESULT, so that a test can compare the code and then look for a name in the text from Explain.
 * Most tests use a new geodatabase with its own tables; the later ones open files laid out by
 * plain SQL, as another program might leave them. Many expectations count on ids being given from
 * 1 in the order of insertion, and SQL is used to look at the file itself or to change it behind
 * the geodatabase's back.
 */
#include <gmock/gmock.h>

#include "base/caller.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "geodatabase/attachments.h"
#include "geodatabase/controllers.h"
#include "geodatabase/work.h"
#include "geometry/geometry.h"
#include "geometry/projection.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// Finds the place of each field by its name and changes the row object; the caller still has to
// store it or hand it to a cursor.
void Put(IRow* row, const Values& values) {
  for (const auto& [name, value] : values) row->PutValue(row->GetFields().Find(name), value);
}

ComPtr<IRow> NewRow(ITable* table, const Values& values = {}) {
  const ComPtr<IRow> row = table->CreateRow();
  Put(row, values);
  return row;
}

// Putting the values and storing the row both happen inside Guarded, so it makes no difference to
// a test which of the two steps refuses.
HRESULT TryInsertRow(ITable* table, const Values& values) {
  return Guarded([&] { NewRow(table, values)->Store(); });
}

HRESULT TryUpdate(ITable* table, int64_t id, const Values& values) {
  return Guarded([&] {
    const ComPtr<IRow> row = table->GetRow(id);
    Put(row, values);
    row->Store();
  });
}

QueryFilter Where(std::string_view condition) { return {.where = String(condition)}; }

// Half a circle of radius 1, from (0, 0) through (1, 1) to (2, 0). Its x therefore runs from 0 to
// 2, which a later test needs for an extent.
Variant Arc() {
  Shape line;
  line.type = GeometryType::Polyline;
  line.AddVertex({0, 0});
  line.AddArc({1, 1}, {2, 0});
  return MakeGeometry(line);
}

class RowEditingTest : public ::testing::Test {
 protected:
  // The caller is set outside the fixture, so it is cleared here lest the next test edit under the
  // name of this one.
  void TearDown() override { SetCaller({}); }

  static void SignIn(std::string_view user) {
    Caller caller{};
    caller.user = user;
    SetCaller(caller);
  }

  TestGeodatabase town;
};

TEST_F(RowEditingTest, TheGeodatabaseFillsIdsMeasuresAndTracking) {
  const auto lots = town.Create(Class("lots").Polygons().Measures().Text("name").Default("new").Tracked());
  SignIn("ann");
  // A box of 2 by 3 has a length of 10 and an area of 6. Neither these, the name nor the ids are
  // given, and after Store the same row object already knows its id and global id.
  const auto row = NewRow(lots, {{"shape", Box(0, 0, 2, 3)}});
  row->Store();
  EXPECT_EQ(row->Id(), 1);
  const Variant globalId = row->GetValue(lots->Info()->globalId);
  EXPECT_TRUE(GuidOf(globalId.Text()));
  EXPECT_THAT(Rows(lots, "name, shape_length, shape_area, creator, editor"), ElementsAre("new|10|6|ann|ann"));
  const Variant created = ValueOf(lots, 1, "created");
  // Dates count in days, so 0.01 allows a little over 14 minutes.
  EXPECT_NEAR(created.DateValue(), Now(), 0.01);

  SignIn("bob");
  // The creator and the object id sent along here leave no trace, while the editor follows the
  // caller. A value put straight on a row meets E_FIELD_READ_ONLY instead, as a later test shows.
  Update(lots, 1, {{"shape", Box(0, 0, 1, 1)}, {"creator", "bob"}, {"object_id", 9}});
  EXPECT_THAT(Rows(lots, "object_id, shape_area, creator, editor"), ElementsAre("1|1|ann|bob"));
  EXPECT_EQ(ValueOf(lots, 1, "global_id"), globalId);
  EXPECT_EQ(ValueOf(lots, 1, "created"), created);
  EXPECT_GT(ValueOf(lots, 1, "edited").DateValue(), created.DateValue());
}

// Web clients hold them in web Mercator and on its grid, and send the whole feature back.
TEST_F(RowEditingTest, ShapesThatWereOnlyProjectedToAndFroStayAsTheyAre) {
  constexpr int32_t kUtm = 25832;
  const auto lots = town.Create(Class("lots").Polygons(kUtm));
  Insert(lots,
         {{"shape", Polygon({{{500000.1234567, 5300000.7654321}, {500040.3, 5300000.1}, {500020.7, 5300030.9}}})}});
  // Comparing the stored bytes shows even a change in the last digit, which a comparison with a
  // tolerance would miss.
  const String stored = town.Sql("SELECT hex(shape) FROM lots").front();
  for (const int32_t reference : {3857, 4326}) {
    Shape sent = ShapeOf(ValueOf(lots, 1, "shape"));
    Project(&sent, Reference(reference));
    const double grid = Reference(reference)->Tolerance().xyResolution;
    // Rounds to the grid of the other reference, as a client does: on a grid of 0.25, 1.3 would
    // become 1.25. The shape that is sent back thus differs slightly from the stored one even
    // after it is projected home, and the update must still keep the old bytes.
    for (double& ordinate : sent.ordinates) ordinate = std::round(ordinate / grid) * grid;
    Update(lots, 1, {{"shape", MakeGeometry(sent)}});
    EXPECT_EQ(town.Sql("SELECT hex(shape) FROM lots").front(), stored) << reference;
  }
  Shape moved = ShapeOf(ValueOf(lots, 1, "shape"));
  // One millimetre is a real edit and has to be written, so the tolerance for the way there and
  // back must stay below it.
  moved.Move(0.001, 0);
  Update(lots, 1, {{"shape", MakeGeometry(moved)}});
  EXPECT_NE(town.Sql("SELECT hex(shape) FROM lots").front(), stored);

  Class unplaced = Class("unplaced").Points();
  // Without a known reference there is no projection that could explain a difference, so even
  // 0.00005 counts as an edit.
  unplaced.reference = UnknownReference();
  const auto marks = town.Create(unplaced);
  Insert(marks, {{"shape", Point(7, 50)}});
  Update(marks, 1, {{"shape", Point(7.00005, 50)}});
  EXPECT_EQ(ShapeOf(ValueOf(marks, 1, "shape")).Bounds().xMin, 7.00005);
}

TEST_F(RowEditingTest, AShapeCannotBeEditedFromAGridThatDoesNotShowIt) {
  // EPSG 3035 has its centre at 10 degrees east and 52 north. The point opposite, 170 west and 52
  // south, lies inside the first triangle, so that shape cannot be drawn in this projection.
  const auto lands = town.Create(Class("lands").Polygons(kWgs84));
  // Round the place opposite Europe, whose grid turns it inside out, and the Alps.
  Insert(lands, {{"shape", Polygon({{{-175, -57}, {-165, -57}, {-170, -45}}})}});
  Insert(lands, {{"shape", Polygon({{{7, 46}, {9, 46}, {8, 47}}})}});
  const auto edit = [&](int64_t row, int32_t reference) {
    Shape sent = ShapeOf(ValueOf(lands, row, "shape"));
    Project(&sent, Reference(reference));
    // Adds a millionth to one ordinate, 4,000,000 becoming 4,000,004, so that the shape is really
    // edited and is not taken for one that was merely projected.
    sent.ordinates[2] += sent.ordinates[2] / 1e6;
    return TryUpdate(lands, row, {{"shape", MakeGeometry(sent)}});
  };
  // It takes both the place and the grid to be refused: the same row passes from web Mercator, and
  // the Alps pass from the European grid.
  EXPECT_EQ(edit(1, 3035), E_INVALID_GEOMETRY);
  EXPECT_EQ(edit(1, 3857), S_OK);
  EXPECT_EQ(edit(2, 3035), S_OK);
}

TEST_F(RowEditingTest, TrackingThatIsNotInUtcIsInTheZoneOfTheFile) {
  // The version goes up together with the zone, to tell the open geodatabase of a setting that was
  // changed by SQL.
  town.Sql("UPDATE kelvo_geodatabase SET time_zone = 'Asia/Kolkata', version = version + 1");
  Class local = Class("wells").Tracked();
  local.info.tracking.utc = false;
  const auto wells = town.Create(local);
  // India is 5.5 hours ahead of UTC all year. The difference in days times 24 gives hours, and 0.1
  // of an hour leaves six minutes for the test to run.
  EXPECT_NEAR((ValueOf(wells, Insert(wells, {}), "created").DateValue() - Now()) * 24, 5.5, 0.1);
}

TEST_F(RowEditingTest, RefusesWhatDoesNotFitAndNamesTheField) {
  const auto wells = town.Create(Class("wells")
                                     .Points()
                                     .Text("name", 3)
                                     .NotNull()
                                     .Default("x")
                                     .Integer("code")
                                     .Indexed(true)
                                     .Integer("depth", Range("depths", 0, 99))
                                     .SubtypeField("kind")
                                     .Subtype(1, "deep")
                                     .Subtype(2, "shallow", {}, {{"depth", Range("shallows", 0, 5)}})
                                     .Tracked());
  // Three characters fill the field although they take six bytes in UTF-8: the length counts
  // characters.
  ASSERT_OK(TryInsertRow(wells, {{"name", "äöü"}, {"code", 7}, {"depth", 50}}));
  // Every case is tried on the stored row and on a new one. The text must name the field, the
  // domain or the table at fault. A depth of 50 fits 'depths' (0 to 99), but with kind 2 the
  // subtype's own domain 'shallows' (0 to 5) takes its place.
  const struct {
    Values values;
    HRESULT result;
    const char* named;
  } cases[] = {
      {{{"name", "four"}}, E_TEXT_TOO_LONG, "name"},
      {{{"name", nullptr}}, E_FIELD_VALUE, "name"},
      {{{"depth", "deep"}}, E_FIELD_VALUE, "depth"},
      {{{"depth", 100}}, E_FIELD_VALUE, "depths"},
      {{{"depth", 50}, {"kind", 2}}, E_FIELD_VALUE, "shallows"},
      {{{"kind", 3}}, E_FIELD_VALUE, "kind"},
      {{{"object_id", 5}}, E_FIELD_READ_ONLY, "object_id"},
      {{{"editor", "me"}}, E_FIELD_READ_ONLY, "editor"},
      {{{"shape", Box(0, 0, 1, 1)}}, E_INVALID_GEOMETRY, "wells"},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(TryUpdate(wells, 1, test.values), test.result) << test.named;
    EXPECT_EQ(TryInsertRow(wells, test.values), test.result) << test.named;
    EXPECT_THAT(Explain(test.result), HasSubstr(test.named));
  }
  // Code 7 already belongs to the first row, and the index on it is unique.
  EXPECT_EQ(TryInsertRow(wells, {{"code", 7}}), E_FIELD_VALUE);
  EXPECT_THAT(Explain(E_FIELD_VALUE), HasSubstr("code"));
  // There is no row 2, since none of the refused inserts left anything behind.
  EXPECT_EQ(TryUpdate(wells, 2, {}), E_NO_SUCH_ROW);
  // The kind was never given: the row took subtype 1 by itself.
  EXPECT_THAT(Rows(wells, "name, depth, kind"), ElementsAre("äöü|50|1"));

  // SQL gets round the domain. The update below sends the same misfit back and passes, because a
  // value that does not change is not held against the row; otherwise old data would block edits
  // to its other fields.
  town.Sql("UPDATE wells SET depth = 500");
  EXPECT_OK(TryUpdate(wells, 1, {{"name", "old"}, {"depth", 500}}));
}

TEST_F(RowEditingTest, RulesCalculateAndRefuse) {
  const auto prices = town.Create(Class("prices").Text("kind").Integer("price"));
  Insert(prices, {{"kind", "oak"}, {"price", 7}});
  // The worth is worked out anew at inserts and updates, the label at the insert alone. The second
  // constraint looks into another table, and does so when a row is deleted.
  const auto trees =
      town.Create(Class("trees")
                      .Text("kind")
                      .Integer("n")
                      .Integer("worth")
                      .Text("label")
                      .Calculation("worth", "n * CLASS_VALUE('prices', 'price', 'kind', kind)")
                      .Calculation("label", "kind || CAST(object_id AS VARCHAR(9))", kOnInsert)
                      .Constraint("worth < 100", "Too dear.")
                      .Constraint("CLASS_COUNT('prices', 'kind', kind) = 0", "Still priced.", kOnDelete));
  ASSERT_OK(TryInsertRow(trees, {{"kind", "oak"}, {"n", 2}}));
  // There is no price for elm, so its worth is null. The comparison with 100 is then null too, and
  // that does not count as broken.
  ASSERT_OK(TryInsertRow(trees, {{"kind", "elm"}, {"n", 2}}));
  // Raises the worth from 2 * 7 = 14 to 21. The next update would make it 30 * 7 = 210, over the
  // limit, and leaves 21 standing.
  ASSERT_OK(TryUpdate(trees, 1, {{"n", 3}}));
  EXPECT_EQ(TryUpdate(trees, 1, {{"n", 30}}), E_FIELD_VALUE);
  EXPECT_THAT(Explain(E_FIELD_VALUE), HasSubstr("Too dear."));
  // Oak still has a price, so its row may not go. Elm has none and could go by itself, but one
  // refusal undoes the whole call, and the rows below show both.
  EXPECT_EQ(Guarded([&] { trees->DeleteRows(Where("n > 0")); }), E_FIELD_VALUE);
  EXPECT_THAT(Explain(E_FIELD_VALUE), HasSubstr("Object 1: Still priced."));
  EXPECT_THAT(Rows(trees, "label, worth"), ElementsAre("oak1|21", "elm2|null"));
  // The rule outlives the table that it reads. From here on an insert fails with the name of the
  // rule and of the table, rather than storing a worth of null.
  prices->Delete();
  const HRESULT without = TryInsertRow(trees, {{"kind", "oak"}, {"n", 2}});
  EXPECT_THAT(Explain(without), HasSubstr("The rule 'rule 1' cannot read 'prices'"));
}

TEST_F(RowEditingTest, DeletesTakePartsAttachmentsAndPairsAlongOrNothing) {
  const auto houses = town.Create(Class("houses").Text("name"));
  const auto rooms =
      town.Create(Class("rooms").Integer("house").Text("name").Constraint("name <> 'safe'", "Locked.", kOnDelete));
  const auto notes = town.Create(Class("notes").Integer("house"));
  // The last argument makes rooms parts of their house, which go when it goes. Notes are merely
  // related and stay.
  town.Relate("house_rooms", houses, rooms, "house", true);
  town.Relate("house_notes", houses, notes, "house");
  const auto pairs = query<ITable>(town.RelateManyToMany("house_tags", notes, houses));
  const auto files = town.EnableAttachments(rooms);
  Attachment plan;
  plan.name = "plan.txt", plan.contentType = "text/plain", plan.data = "x";
  // House, room, attachment, note and pair get id 1 in the first round and 2 in the second, so
  // what is left at the end can be told by its number.
  for (const char* room : {"hall", "safe"}) {
    const int64_t house = Insert(houses, {{"name", room}});
    files->Add(Insert(rooms, {{"house", house}, {"name", room}}), plan);
    Insert(pairs, {{"origin_id", Insert(notes, {{"house", house}})}, {"destination_id", house}});
  }

  // The room 'safe' may not be deleted, which stops its house and with it the house 'hall' and
  // what belongs to that.
  EXPECT_EQ(Guarded([&] { houses->DeleteRows(Where("1 = 1")); }), E_FIELD_VALUE);
  // A blank condition is refused and not read as a wish to delete every row.
  EXPECT_EQ(Guarded([&] { houses->DeleteRows(Where(" ")); }), E_INVALIDARG);
  EXPECT_THAT(Rows(rooms, "name"), ElementsAre("hall", "safe"));
  // Takes room 1, its attachment and the pair in which the house is the destination. Both notes
  // are still counted below.
  Delete(houses, 1);
  EXPECT_THAT(Rows(rooms, "name"), ElementsAre("safe"));
  EXPECT_THAT(Rows(town.Open("rooms_attachments"), "attachment_id"), ElementsAre("2"));
  EXPECT_THAT(Rows(pairs, "destination_id"), ElementsAre("2"));
  EXPECT_EQ(Rows(notes, "house").size(), 2u);
}

TEST_F(RowEditingTest, PartsInACircleAreDeletedOnce) {
  const auto parts = town.Create(Class("parts").Integer("whole"));
  town.Relate("made_of", parts, parts, "whole", true);
  // Row 1 belongs to 3, row 3 to 2 and row 2 to 1, which closes the circle; row 4 stands outside.
  for (int whole : {3, 1, 2, 0}) Insert(parts, {{"whole", whole}});
  // Picks rows 1 and 3. Row 2 does not match but goes as a part of 1, and its own part, row 3,
  // must not be deleted a second time or followed without end.
  parts->DeleteRows(Where("whole > 1"));
  EXPECT_THAT(Rows(parts, "object_id"), ElementsAre("4"));
}

TEST_F(RowEditingTest, AnUpdateCursorMeetsEachRowOnceAndPassesOverThoseGone) {
  const auto wells = town.Create(Class("wells").Integer("depth").Indexed().Text("name"));
  for (int depth : {1, 2, 3, 4}) Insert(wells, {{"depth", depth}, {"name", "kept"}});
  // Sorts by the very field that the loop raises, so a cursor that read the index as it went could
  // meet a moved row again.
  ComPtr<ICursor> cursor = wells->OpenForUpdate({.where = "depth > 0", .subFields = "depth", .orderBy = "depth"});
  // Row 2 goes after the cursor was opened and has to be skipped without an error.
  Delete(wells, 2);
  while (const ComPtr<IRow> row = cursor->NextRow()) {
    // Depth 1 becomes 11 and 4 becomes 14. The cursor did not read the name, and updating must not
    // blank it.
    Put(row, {{"depth", row->Id() + 10}});
    row->Id() == 3 ? cursor->Delete() : cursor->Update(row);
  }
  EXPECT_THAT(Rows(wells, "depth, name"), ElementsAre("11|kept", "14|kept"));

  // A cursor from Search is for reading and does not delete.
  cursor = wells->Search({}, false);
  EXPECT_EQ(Guarded([&] { cursor->Delete(); }), E_NOTIMPL);
}

TEST_F(RowEditingTest, OneRowServesManyBufferedInsertsThatFlushCommits) {
  const auto wells = town.Create(Class("wells").Integer("depth", Range("depths", 0, 9)));
  const auto fill = [&](IInsertCursor* cursor) {
    const auto row = NewRow(wells);
    // The same row object serves all three inserts. The 99 is refused at once, not at the flush,
    // and spoils neither the row before it nor the one after.
    for (int depth : {1, 99, 2}) {
      Put(row, {{"depth", depth}});
      EXPECT_EQ(Guarded([&] { cursor->Insert(row); }), depth == 99 ? E_FIELD_VALUE : S_OK);
    }
  };
  ComPtr<IInsertCursor> cursor = wells->OpenInsert(true);
  fill(cursor);
  // Lets go of the first cursor without a flush, and its buffered rows are dropped: at the end 1
  // and 2 are there once, not twice.
  cursor = wells->OpenInsert(true);
  fill(cursor);
  // Rows in the buffer cannot be seen in the table before Flush.
  EXPECT_THAT(town.Sql("SELECT depth FROM wells"), IsEmpty());
  cursor->Flush();
  EXPECT_THAT(town.Sql("SELECT depth FROM wells"), ElementsAre("1", "2"));
}

TEST_F(RowEditingTest, ACopyKeepsItsIdsAndTracking) {
  const auto wells = town.Create(Class("wells").Points().Tracked());
  SignIn("ann");
  // This row is not copied. It makes the copied one number 2, where the empty replica would have
  // given it 1.
  Insert(wells, {});
  Insert(wells, {{"shape", Point(1, 2)}});
  SignIn("bob");
  TestGeodatabase replica;
  const auto copies = replica.Create(Class("wells").Points().Tracked());
  ComPtr<IRow> row = wells->GetRow(2);
  const ComPtr<IInsertCursor> cursor = copies->OpenInsert(false);
  // Bob is signed in, yet the copy keeps ann as creator and editor, along with the ids and the
  // date of creation.
  cursor->InsertWithId(row);
  constexpr std::string_view kAll = "object_id, global_id, shape, creator, created, editor";
  EXPECT_EQ(Rows(copies, kAll), Rows(wells, kAll, "object_id = 2"));

  // Zero is no id, 2 is taken by the copy, and the last one lies just beyond 2 to the power of 52.
  for (int64_t id : {int64_t{0}, int64_t{2}, (int64_t{1} << 52) + 1}) {
    row = NewRow(copies);
    // PutRaw is needed because the object id is read-only for PutValue.
    row->PutRaw(copies->Info()->objectId, id);
    EXPECT_EQ(Guarded([&] { cursor->InsertWithId(row); }), E_FIELD_VALUE) << id;
  }
}

TEST_F(RowEditingTest, ReservedIdsAreNeverGivenToOthers) {
  const auto wells = town.Create(Class("wells"));
  EXPECT_EQ(Guarded([&] { wells->ReserveIds("", 5); }), E_INVALIDARG);
  // Sets ids 1 to 5 aside under a name. They can be returned under that name alone, and once.
  const int64_t first = wells->ReserveIds("mine", 5).first;
  EXPECT_EQ(first, 1);
  EXPECT_EQ(Guarded([&] { wells->ReturnIds("yours", first); }), E_INVALIDARG);
  wells->ReturnIds("mine", first);
  EXPECT_EQ(Guarded([&] { wells->ReturnIds("mine", first); }), E_INVALIDARG);
  // The returned ids are not given out again: the insert goes on with 6, and the next reservation
  // starts at 7.
  EXPECT_EQ(Insert(wells, {}), 6);
  EXPECT_EQ(wells->ReserveIds("mine", 2).first, 7);
}

TEST_F(RowEditingTest, CountExtentAndLastEditFollowWhatIsSaved) {
  const auto wells = town.Create(Class("wells").Points());
  // Without rows the extent is empty but still carries its reference.
  const Envelope extent = wells->GetExtent();
  EXPECT_TRUE(extent.IsEmpty() && extent.reference);
  EXPECT_EQ(wells->GetLastEdit(), 0);

  const auto work = query<IUnitOfWork>(town.Get());
  work->Start();
  Insert(wells, {{"shape", Point(1, 2)}});
  // The aborted operation lies inside the unit of work that is saved, so the point at 900 must
  // show neither in the count nor in the extent.
  work->StartOperation();
  Insert(wells, {{"shape", Point(900, 900)}});
  work->AbortOperation();
  Insert(wells, {{"shape", Point(3, 4)}});
  work->Stop(true);
  const Date inserted = wells->GetLastEdit();
  // As GDAL rounds it.
  town.Sql("UPDATE gpkg_contents SET min_x = 0.9999999999999999, min_y = 1.9999999999999998");
  // Row 1 at (1, 2) makes the lower corner, but the recorded corner now lies a hair outside it.
  // The deletion must still see that the row was on the edge and measure anew, which leaves the
  // point (3, 4).
  Delete(wells, 1);
  EXPECT_GT(wells->GetLastEdit(), inserted);
  EXPECT_EQ(wells->EstimateCount(), 1);
  EXPECT_THAT(
      town.Sql("SELECT min_x = 3, min_y = 4, max_x = 3, max_y = 4 FROM gpkg_contents WHERE table_name = 'wells'"),
      ElementsAre("1|1|1|1"));

  // What is loaded anew lies where it lies, whatever was there before.
  work->Start();
  // Emptying and refilling happen in one unit, so the old extent must not be joined with the new
  // point: xMin is 7, not 3.
  wells->DeleteRows(Where("1 = 1"));
  const int64_t again = Insert(wells, {{"shape", Point(7, 8)}});
  work->Stop(true);
  EXPECT_EQ(wells->GetExtent().xMin, 7);
  Delete(wells, again);
  EXPECT_TRUE(wells->GetExtent().IsEmpty());
}

// These numbers lie between floats, which are all that the spatial index knows.
TEST_F(RowEditingTest, AnExtentThatIsNotRecordedIsMeasuredExactly) {
  const auto wells = town.Create(Class("wells").Points());
  EditGuard unit(town.Get());
  unit.Start();
  // As 37 and 200 share no factor, i * 37 % 200 takes each number from 0 to 199 once. The highest
  // y thus falls on i = 27 (999 % 200 = 199), not on the last row, which has the highest x. Around
  // 5,800,000 floats lie 0.5 apart, so a bound read from the index would miss the .01.
  for (int i = 0; i < 200; ++i) Insert(wells, {{"shape", Point(-500'000.01 + i, 5'800'000.01 + i * 37 % 200)}});
  unit.Commit();
  // One missing bound is enough for the extent to count as not recorded.
  town.Sql("UPDATE gpkg_contents SET min_x = NULL");
  const Envelope extent = wells->GetExtent();
  EXPECT_THAT((std::array{extent.xMin, extent.yMin, extent.xMax, extent.yMax}),
              ElementsAre(-500'000.01, 5'800'000.01, -500'000.01 + 199, 5'800'000.01 + 199));
}

TEST_F(RowEditingTest, TheFirstArcRegistersItsExtension) {
  const auto roads = town.Create(Class("roads").Lines());
  Insert(roads, {{"shape", Arc()}});
  // The second arc must not register the extension again.
  Insert(roads, {{"shape", Arc()}});
  EXPECT_TRUE(ShapeOf(ValueOf(roads, 1, "shape")).HasArcs());
  EXPECT_THAT(town.Sql("SELECT extension_name FROM gpkg_extensions WHERE extension_name LIKE 'gpkg_geom%'"),
              ElementsAre("gpkg_geom_MULTICURVE"));
}

TEST_F(RowEditingTest, ListenersHearOfRowsThatWereWritten) {
  struct Listener : Object<ITableEvents> {
    HRESULT OnCreate(IRow* row) noexcept override { return Hear("create", row); }
    HRESULT OnDelete(IRow* row) noexcept override { return Hear("delete", row); }
    HRESULT OnChange(IRow* row) noexcept override { return Hear("change", row); }
    HRESULT Hear(String event, IRow* row) {
      const Variant depth = row->GetValue(row->GetFields().Find("depth"));
      heard.push_back(event + " " + std::to_string(row->Id()) + " " + depth.AsText());
      // A listener that fails stops neither the edit nor the news that follows.
      return E_FAIL;
    }
    std::vector<String> heard;
  };
  const auto wells = town.Create(Class("wells").Integer("depth", Range("depths", 0, 9)));
  const auto listener = Make<Listener>();
  wells->Advise(listener);
  Insert(wells, {{"depth", 1}});
  // Rows of another table are not heard of, nor is the refused update below. The deletion reports
  // the last stored depth, 2.
  Insert(town.Create(Class("others").Integer("depth")), {});
  EXPECT_EQ(TryUpdate(wells, 1, {{"depth", 99}}), E_FIELD_VALUE);
  Update(wells, 1, {{"depth", 2}});
  Delete(wells, 1);
  wells->Unadvise(listener);
  Insert(wells, {});
  EXPECT_THAT(listener->heard, ElementsAre("create 1 1", "change 1 2", "delete 1 2"));
}

TEST_F(RowEditingTest, AControllerSeesEachChangeAndMayRefuseIt) {
  // Static, so that the observer can use it without a capture and it outlives the test together
  // with the registered kind. It is cleared in case the test runs more than once.
  static std::vector<String> seen;
  seen.clear();
  DatasetKind kind;
  kind.type = DatasetType::TraceNetwork;
  kind.observe = [](IWorkspace*, int32_t, const RowChange& change) {
    const int depth = change.table->Info()->fields.Find("depth");
    // There is no row before an insert and none after a deletion; either shows as a dash.
    const auto text = [&](const Cell* row) { return row ? std::to_string(row[depth].i) : "-"; };
    seen.push_back(text(change.before) + ">" + text(change.after));
    // The change is noted before it is refused, so 1>13 appears in the list. That the deletion
    // then starts from 1 shows that it was undone.
    if (change.after && change.after[depth].i == 13) Fail(E_IN_TOPOLOGY);
  };
  RegisterDatasetKind(kind);
  const auto wells = town.Create(Class("wells").Integer("depth"));
  town.Sql("INSERT INTO kelvo_dataset(id, guid, name, type) VALUES(50, '" + GuidText(NewGuid()) + "', 'net', 43)");
  // The dataset was added by SQL, so the version is raised before PutControl puts the table under
  // dataset 50.
  town.Sql("UPDATE kelvo_geodatabase SET version = version + 1");
  PutControl(town.Get(), 50, {.classes = {{.classId = wells->Id()}}});

  Insert(wells, {{"depth", 1}});
  EXPECT_EQ(TryUpdate(wells, 1, {{"depth", 13}}), E_IN_TOPOLOGY);
  Delete(wells, 1);
  EXPECT_THAT(seen, ElementsAre("->1", "1>13", "1>-"));
}

TEST(ForeignEditingTest, AKeyThatIsNotTheRowIdGetsValuesToo) {
  // In SQLite only INTEGER PRIMARY KEY stands for the row id: INT does not, and a table WITHOUT
  // ROWID has none. SQLite thus gives no key by itself, and the next one has to be found from the
  // highest, 40.
  for (const String layout : {"(id INT PRIMARY KEY, n INT)", "(id INTEGER PRIMARY KEY, n INT) WITHOUT ROWID"}) {
    const auto file = TestGeodatabase::Foreign("CREATE TABLE t" + layout + R"(; INSERT INTO t VALUES(40, 0);
        INSERT INTO gpkg_contents(table_name, data_type) VALUES('t', 'attributes');)");
    EXPECT_EQ(Insert(file.Open("t"), {{"n", 1}}), 41) << layout;
    EXPECT_THAT(file.Sql("SELECT id FROM t WHERE n = 1"), ElementsAre("41")) << layout;
  }
}

TEST(ForeignEditingTest, AnEditThatTheFileIgnoresIsNoSuccess) {
  // Both the conflict clause and the trigger make SQLite skip the row and still report success, so
  // the editor has to notice that nothing was written.
  const auto file = TestGeodatabase::Foreign(ForeignTable("t", "code TEXT UNIQUE ON CONFLICT IGNORE") + R"(
      CREATE TRIGGER keep BEFORE DELETE ON t BEGIN SELECT RAISE(IGNORE); END;)");
  const auto table = file.Open("t");
  for (const char* code : {"a", "b"}) Insert(table, {{"code", code}});
  EXPECT_EQ(TryInsertRow(table, {{"code", "a"}}), E_FIELD_VALUE);
  EXPECT_EQ(TryUpdate(table, 2, {{"code", "a"}}), E_FIELD_VALUE);
  EXPECT_EQ(Guarded([&] { table->DeleteRows(Where("code = 'a'")); }), E_FIELD_VALUE);
}

TEST(ForeignEditingTest, TheFileKeepsItsOwnFormsAndDefaults) {
  // The space, the quotes and the dot in these names hold only if each statement quotes them, and
  // the text in a number column is a value that SQLite lets in.
  const auto file = TestGeodatabase::Foreign(
      ForeignFeatures("Straßen \"alt\"", "LINESTRING",
                      R"("a.b c" TEXT, n MEDIUMINT, seen TEXT NOT NULL DEFAULT (date('2020-05-01')))") +
      R"(INSERT INTO "Straßen ""alt"""(geom, n) VALUES()" + ShapeLiteral(Line({{-5, -5}, {0, 0}})) + ", 'misfit');");
  const auto roads = file.Open("Straßen \"alt\"");
  // Changes one field and must leave the misfit in the other as it is.
  Update(roads, 1, {{"a.b c", "first"}});
  // The column is for plain line strings, so the arc is stored as one, as the type read below
  // shows. The required date is left to the file's own default.
  EXPECT_EQ(Insert(roads, {{"geom", Arc()}}), 2);
  EXPECT_THAT(
      file.Sql(
          R"(SELECT "a.b c", n, seen, ST_GeometryType(geom) FROM "Straßen ""alt""" WHERE fid = 2 OR n = 'misfit')"),
      ElementsAre(::testing::StartsWith("first|misfit|2020-05-01|"), "null|null|2020-05-01|LINESTRING"));

  // The file recorded no extent: the one that it gets covers the old rows too.
  EXPECT_THAT(file.Sql("SELECT min_x = -5, max_x = 2 FROM gpkg_contents"), ElementsAre("1|1"));
  // Editing a foreign file adds no tables of the geodatabase's own to it.
  EXPECT_THAT(file.Sql("SELECT name FROM sqlite_master WHERE name LIKE 'kelvo%'"), IsEmpty());
}

// Another program has the file open meanwhile, and adds a column.
TEST(ForeignEditingTest, TheFirstShapeOfSeveralPartsWidensItsColumn) {
  Shape lines = ShapeOf(Line({{0, 0}, {1, 1}}));
  lines.AddPart(ShapeOf(Line({{2, 2}, {3, 3}})));
  Shape areas = ShapeOf(Box(0, 0, 1, 1));
  areas.AddPart(ShapeOf(Box(5, 5, 6, 6)));
  // These shapes have straight edges alone, yet a column for curves widens to the type of several
  // curves and not to that of plain lines, so it can still hold what it could before.
  const std::tuple<const char*, const Shape&, const char*> cases[] = {{"LINESTRING", lines, "MULTILINESTRING"},
                                                                      {"COMPOUNDCURVE", lines, "MULTICURVE"},
                                                                      {"POLYGON", areas, "MULTIPOLYGON"},
                                                                      {"CURVEPOLYGON", areas, "MULTISURFACE"}};
  for (const auto& [single, shape, several] : cases) {
    const auto file = TestGeodatabase::Foreign(ForeignFeatures("the lots", single, "name TEXT"));
    const auto lots = file.Open("the lots");
    SqliteConnection other;
    other.Open(file.Path(), SqliteOpen::readWrite);
    // Makes the other connection load the layout of the table before it is widened. Its ALTER
    // TABLE further down must then build on the new layout, and the final list shows the wider
    // type and the added column together.
    other.Execute("SELECT * FROM \"the lots\"");
    // The second insert finds the column already widened and must leave it so.
    for (int twice = 0; twice < 2; ++twice) Insert(lots, {{"geom", MakeGeometry(shape)}});
    other.Execute("ALTER TABLE \"the lots\" ADD COLUMN owner TEXT");
    EXPECT_THAT(file.Sql("SELECT geometry_type_name FROM gpkg_geometry_columns"), ElementsAre(several));
    EXPECT_THAT(file.Sql("SELECT name, type FROM pragma_table_info('the lots')"),
                ElementsAre("fid|INTEGER", Format("geom|%s", several), "name|TEXT", "owner|TEXT"));
  }
}

}  // namespace
}  // namespace kelvo::test
