/*
 * Starts layers and tables from small maps and checks what they know about themselves: fields,
 * trust, ownership, time zones, history, attachments and relationships. The members of the
 * fixture, such as settings, ownership, init and database, take effect when a layer starts. A test
 * therefore sets them before it calls LayerOn, TableOn, Start or Started, and starts a new layer
 * to see a change.
 */
#include "base/caller.h"
#include "layer/editor_tracking.h"
#include "layer/fields.h"
#include "layer/relations.h"
#include "layer/time_fields.h"
#include "layer/versioning.h"
#include "sql/expression.h"
#include "support/geodatabase.h"
#include "support/test_service.h"
#include "test_layers.h"

namespace orvane::test {
namespace {

using ::testing::ElementsAre;
using LayerModel = LayerTest;

ComPtr<ITimeReference> Zone(std::string_view name) {
  ComPtr<ITimeReference> zone;
  Must(CreateTimeReference(name, zone.Out()));
  return zone;
}

TEST_F(LayerModel, HiddenFieldsAreGoneButForTheIds) {
  db.Create(Class("wells").Points().Text("name").Text("note").Integer("depth"));
  const auto wells = LayerOn("wells", R"("displayField": "name", "fields": [{"name": "object_id", "visible": false},
      {"name": "NOTE", "visible": false}, {"name": "depth", "alias": "Depth in m", "editable": false}])");

  // The map hides both object_id and note, but only note disappears, since the id column stays
  // published.
  EXPECT_EQ(NamesOf(wells->fields.published), "object_id,name,depth,global_id,shape");
  // Both are remembered as hidden, under the table's spelling and not the map's "NOTE".
  EXPECT_THAT(wells->fields.invisibleFields, ElementsAre("note", "object_id"));
  EXPECT_EQ(FindPropertyInfo(*wells, "main.wells.DEPTH")->alias, "Depth in m");
  EXPECT_FALSE(wells->fields.published[2].editable);
  // The parser is given only the published fields, so a condition cannot ask about a hidden one.
  EXPECT_THROW(ParseSql("note = 'x'", SqlKind::Where, wells->fields.published), SqlError);

  // An empty list means the display field, and a star means all published fields. The shape is put
  // at the end only if the list lacks it: "DEPTH, Name" gains it, while "Shape, name" keeps it in
  // front.
  const std::pair<const char*, const char*> lists[] = {{"", "name,shape"},
                                                       {"*", "object_id,name,depth,global_id,shape"},
                                                       {"DEPTH, Name", "depth,name,shape"},
                                                       {"Shape, name", "shape,name"}};
  for (const auto& [asked, expected] : lists) EXPECT_EQ(GetSubFieldsList(*wells, asked, true), expected);
  // A hidden field asked for by name is an error and is not silently left out.
  EXPECT_EQ(Guarded([&] { GetSubFieldsList(*wells, "name,note", false); }), E_FAIL);
}

TEST_F(LayerModel, AHiddenDisplayFieldOpensNoColumn) {
  db.Create(Class("notes").Text("secret"));
  const auto notes = TableOn("notes", R"("displayField": "secret", "fields": [{"name": "secret", "visible": false}])");
  // With the display field hidden, the empty list falls back to the id and does not bring the
  // hidden column in.
  EXPECT_EQ(GetSubFieldsList(*notes, "", true), "object_id");
}

TEST_F(LayerModel, FieldsFollowTheMapOnlyWhenAsked) {
  db.Create(Class("t").Text("a").Text("b").Text("c"));
  const char* order =
      R"("fields": [{"name": "c"}, {"name": "a"}, {"name": "b"}, {"name": "object_id", "visible": false}])";
  // The order of the table wins by default, although the map names c first.
  EXPECT_EQ(NamesOf(TableOn("t", order)->fields.published), "object_id,a,b,c,global_id");
  settings.followMapFieldOrder = true;
  // Now the map leads with c, a and b. Behind them come global_id, which the map does not mention,
  // and object_id, which it hides.
  EXPECT_EQ(NamesOf(TableOn("t", order)->fields.published), "c,a,b,global_id,object_id");
}

TEST_F(LayerModel, ALaterListOfTrustedFieldsTakesBackTheStar) {
  db.Create(Class("t").Text("a").Text("b").Integer("n"));
  const auto table = TableOn("t");
  // Applies a list and returns the names of the marked fields in a row, so "ab" means that exactly
  // a and b are trusted.
  const auto trusted = [&](std::vector<String> names) {
    PutTrustedFields(*table, names);
    String marked;
    for (const PropertyInfo& field : table->fields.propertyInfos) marked += field.trusted ? field.name : "";
    return marked;
  };
  EXPECT_EQ(trusted({"*"}), "ab");
  EXPECT_TRUE(table->protection.allFieldsTrusted);
  // The second list replaces the first. A star beside other names is no wildcard, so a loses its
  // mark, and the integer n is listed but not marked.
  EXPECT_EQ(trusted({"*", "B", "n"}), "b");
  EXPECT_FALSE(table->protection.allFieldsTrusted);
  EXPECT_THAT(table->protection.trustedFields, ElementsAre("*", "B", "N"));
}

TEST_F(LayerModel, WhatCannotBeServedFailsItsStart) {
  const auto wells = db.Create(Class("wells").Points());
  db.EnableAttachments(wells);
  db.Create(Class("plain"));
  // Each entry but 4 has one fault: 0 is a group, 1 has no shapes but stands among the layers, 2
  // names a missing source, 3 a missing time field, and 5 publishes an attachment table.
  LoadMap(R"("layers": [{"id": 0, "name": "group", "type": "Group Layer", "layers": [
        {"id": 1, "name": "no shapes", "source": "plain"}, {"id": 2, "name": "gone", "source": "missing"},
        {"id": 3, "name": "no such time", "source": "wells", "time": {"start": "never"}},
        {"id": 4, "name": "sound", "source": "wells"}]}],
      "tables": [{"id": 5, "name": "files", "source": "wells_attachments"}])");
  for (const int32_t id : {0, 1, 2, 3, 5}) {
    ComPtr<GraphicFeatureLayer> layer;
    EXPECT_TRUE(Failed(Start(id, &layer))) << id;
  }
  // The sound layer has to start from the same map. It has no rows, so its spatial reference
  // cannot come from a stored shape.
  const auto empty = Started(4);
  EXPECT_TRUE(empty->attachments.hasAttachments);
  EXPECT_EQ(empty->geometry.spatialReference->Code(), kTestReference);
}

TEST_F(LayerModel, AForeignFileIsServedWithoutTheCataloguesPromises) {
  const auto foreign = TestGeodatabase::Foreign(ForeignFeatures("spots", "POINT", "name TEXT"));
  // Points the fixture at the other file, so it has to come before LayerOn.
  database = foreign.Path();
  const auto spots = LayerOn("spots");
  // The file keeps its own names for the id and the shape and has no global_id, which is why edits
  // by global id are not supported below although the rows can be edited.
  EXPECT_EQ(NamesOf(spots->fields.published), "fid,name,geom");
  EXPECT_EQ(spots->geometry.geometryType, GeometryType::Point);
  EXPECT_TRUE(spots->source.isEditable);
  EXPECT_FALSE(spots->source.isRegisteredTable);
  EXPECT_FALSE(spots->versioning.supportsApplyEditsWithGlobalIds);
}

TEST_F(LayerModel, OwnershipHoldsOnlyWhereACreatorIsRecorded) {
  db.Create(Class("tracked").Tracked());
  db.Create(Class("plain"));
  ownership = {.enabled = true, .othersMayDelete = false, .othersMayUpdate = true, .othersMayQuery = false};
  // The order is query, update, delete, and the expectations below follow it.
  const auto rights = [](const GraphicFeatureLayer* layer) {
    return std::vector{AllowOthersToQuery(*layer), AllowOthersToUpdate(*layer), AllowOthersToDelete(*layer)};
  };
  // No creator is recorded here, so nobody can be told to be another's and all three rights stay
  // open.
  EXPECT_THAT(rights(TableOn("plain")), ElementsAre(true, true, true));
  // Hiding the creator from clients does not lift the ownership rules, although the tracking
  // fields no longer count as complete.
  const auto hiding = TableOn("tracked", R"("fields": [{"name": "creator", "visible": false}])");
  EXPECT_THAT(rights(hiding), ElementsAre(false, true, false));
  EXPECT_FALSE(HasAllEditorTrackingFields(*hiding));

  ownership.enabled = false;
  const auto open = TableOn("tracked");
  EXPECT_THAT(rights(open), ElementsAre(true, true, true));
  // A reference into the layer's own list, so the change made two lines below is seen through it.
  const Field& editor = open->fields.published[open->fields.published.Find("editor")];
  EXPECT_FALSE(editor.editable);
  PutEditorTrackingFieldsEditable(*open, true);
  EXPECT_TRUE(editor.editable);
}

TEST_F(LayerModel, ATrackingDateAsTimeFieldNeedsOneZone) {
  db.Create(Class("t").Tracked());
  LoadMapOf("tables", "t", R"("time": {"start": "created", "timeZone": "Europe/Berlin"})");
  const auto berlin = Zone("Europe/Berlin"), tokyo = Zone("Asia/Tokyo");
  ComPtr<GraphicFeatureLayer> table;
  init.editorTrackingTimeReference = tokyo;
  // The map reads "created" in Berlin time, but the tracking dates are said to be in Tokyo time.
  // One column cannot be in both zones, so the start fails until the two agree.
  EXPECT_EQ(Start(0, &table), E_FAIL);
  init.editorTrackingTimeReference = berlin;
  ASSERT_OK(Start(0, &table));
  EXPECT_TRUE(table->tracking.createdIsTimeField);
  EXPECT_FALSE(table->tracking.editedIsTimeField);
}

TEST_F(LayerModel, DatesMoveBetweenTheStoredZoneAndTheClients) {
  db.Create(Class("t").Date("built").Date("seen").Tracked());
  const auto table =
      TableOn("t", R"("time": {"start": "built", "timeZone": "Asia/Tokyo"}, "preferredTimeZone": "America/Lima")");
  // "built" is the time field and "created" belongs to the tracking, so only "seen" is left as an
  // ordinary date.
  EXPECT_THAT(table->time.dateFields, ElementsAre("seen"));

  const Fields columns = {{.name = "seen", .type = FieldType::Date},
                          {.name = "built", .type = FieldType::Date},
                          {.name = "created", .type = FieldType::Date}};
  constexpr Moment kHour = 3'600'000, kNoon = 1'600'000'000'000;
  Cell cells[] = {Cell::OfDate(kNoon), Cell::OfDate(kNoon), Cell::OfDate(kNoon)};
  // The ways match the cells by position, so the cells must stand in the order of the columns. The
  // cells are changed in place.
  TellDates(FindDateWays(*table, columns), cells);
  // Tokyo is 9 hours ahead of UTC, so both ordinary dates go back by 9 hours. Lima, 5 hours
  // behind, would have moved them forward. The tracking date stays as it is.
  EXPECT_THAT((std::vector{cells[0].i, cells[1].i, cells[2].i}),
              ElementsAre(kNoon - 9 * kHour, kNoon - 9 * kHour, kNoon));
}

TEST_F(LayerModel, TheTimeExtentOfOneUserIsNotKeptForTheNext) {
  const auto rows = db.Create(Class("t").Text("who").Date("at"));
  Insert(rows, {{"who", "ann"}, {"at", Variant::FromDate(40000)}});
  Insert(rows, {{"who", "bob"}, {"at", Variant::FromDate(41000)}});
  // The definition depends on who asks, so the same table has a different extent for each user. If
  // ann's 40000 were kept, bob would get it instead of his 41000.
  const auto table = TableOn("t", R"("definition": "who = current_user", "time": {"start": "at"})");
  for (const auto& [user, expected] : {std::pair{"ann", 40000}, {"bob", 41000}}) {
    SetCaller({.user = user});
    ComPtr<ITimeValue> extent;
    Date start = 0;
    ASSERT_OK(query<IMapTableTimeInfo>(table)->get_FullTimeExtent(extent.Out()));
    Must(extent->GetStart(&start));
    EXPECT_EQ(start, expected);
  }
  // Puts back an empty caller, so that bob does not remain the one who asks.
  SetCaller({});
}

TEST_F(LayerModel, SupportFollowsFromTheKindOfHistory) {
  struct Case {
    Registration registration;
    bool rollback, syncChanges, globalIds, oidReservation, archived;
  };
  // Rollback can be chosen only without versions of either kind. Changes for a sync need some
  // registration, and plain versioning is the one kind here that excludes edits by global id. Only
  // branches allow ids to be reserved.
  for (const Case& wanted : {Case{Registration::NotVersioned, true, false, true, false, false},
                             Case{Registration::ArchivingOnly, true, true, true, false, true},
                             Case{Registration::Versioned, false, true, false, false, false},
                             Case{Registration::BranchVersioned, false, true, true, true, true}}) {
    SCOPED_TRACE(static_cast<int>(wanted.registration));
    // Each case creates a table "t", so each needs a geodatabase of its own.
    TestGeodatabase own;
    database = own.Path();
    // Attachments are enabled because the last checks also ask whether the attachment table is
    // archived, which has to agree with the main table.
    own.EnableAttachments(own.Create(Class("t").History(wanted.registration)));
    const auto table = TableOn("t");
    const LayerVersioning& facts = table->versioning;
    EXPECT_EQ(facts.supportsRollbackOnFailureParameter, wanted.rollback);
    EXPECT_EQ(facts.syncCanReturnChanges, wanted.syncChanges);
    EXPECT_EQ(facts.supportsApplyEditsWithGlobalIds, wanted.globalIds);
    EXPECT_EQ(facts.supportsOidReservation, wanted.oidReservation);
    EXPECT_EQ(IsArchived(*table), wanted.archived);
    EXPECT_EQ(IsAttachmentTableArchived(*table), wanted.archived);
    EXPECT_EQ(facts.startArchivingMoment > 0, wanted.archived);
  }
}

TEST_F(LayerModel, AttachmentsThatCannotBeReadAreMissedInTheLog) {
  db.EnableAttachments(db.Create(Class("wells")));
  // Damages the attachment table behind the layer's back. The layer must still start, only without
  // attachments.
  db.Sql("ALTER TABLE wells_attachments RENAME COLUMN keywords TO words");
  // Has to exist before the table starts, since the message is written during the start.
  const CapturedLog log(2);
  EXPECT_FALSE(TableOn("wells")->attachments.hasAttachments);
  EXPECT_THAT(log.Texts(),
              testing::Contains("Table: wells is served without its attachments. The table 'wells_attachments' "
                                "lacks the field 'keywords'."));
}

TEST_F(LayerModel, RelationshipsNameTheLayerOnTheOtherSide) {
  const auto wells = db.Create(Class("wells").Points());
  const auto link = db.Relate("probed", wells, db.Create(Class("probes").Integer("well")), "well");
  LoadMap(
      R"("layers": [{"id": 3, "name": "w", "source": "wells"}], "tables": [{"id": 8, "name": "p", "source": "probes"}])");
  const auto layer = Started(3), table = Started(8);
  // The ids are those of the map: from layer 3 the other side is 8, and from table 8 it is 3. An
  // id that belongs to no relationship gives null.
  EXPECT_EQ(FindRelateInfo(*layer, link->Id())->relatedId, 8);
  EXPECT_EQ(FindRelateInfo(*table, link->Id())->relatedId, 3);
  EXPECT_EQ(FindRelateInfo(*table, link->Id() + 1), nullptr);
}

}  // namespace
}  // namespace orvane::test
