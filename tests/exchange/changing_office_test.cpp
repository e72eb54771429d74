// Copies that are out while the map, the data or the address of the office changes.

#include "exchange/synced_service.h"
#include "support/gdal.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

// The maps below keep the ids 0 and 3 for the same tables, so a copy taken under one map can be
// synchronized under another.
constexpr char kWhole[] = R"({"spatialReference": 3857, "layers": [{"id": 0, "source": "wells"}],
    "tables": [{"id": 3, "source": "visits"}]})";
constexpr char kWithoutTable[] = R"({"spatialReference": 3857, "layers": [{"id": 0, "source": "wells"}]})";
constexpr char kWithoutField[] = R"({"spatialReference": 3857,
    "layers": [{"id": 0, "source": "wells", "fields": [{"name": "secret", "visible": false}]}],
    "tables": [{"id": 3, "source": "visits"}]})";
// Hides the wells whose a is not 1, but has no definition for the visits.
constexpr char kTighter[] = R"({"spatialReference": 3857,
    "layers": [{"id": 0, "source": "wells", "definition": "a = 1"}], "tables": [{"id": 3, "source": "visits"}]})";

// The one office, each time with another map.
class ChangingOffice {
 public:
  // Opens the whole map at once, so a copy can be taken straight after construction.
  explicit ChangingOffice(const TestGeodatabase& data, Settings properties = {})
      : m_data(data), m_properties(std::move(properties)) {
    Open(kWhole);
  }

  // The old service is gone before the next one is built, so two never work on the database
  // together. The reference returned holds until the next Open or Close.
  SyncedService& Open(const char* map) {
    Close();
    return m_service.emplace(m_data, m_properties, kOfflineCapabilities, map);
  }
  // Called before a test renames or drops something by SQL, so that no service is open meanwhile.
  // Until the next Open the office must not be used through the arrow, which would reach into an
  // empty optional.
  void Close() { m_service.reset(); }
  SyncedService* operator->() { return &*m_service; }

 private:
  // Not owned: the database must be declared before the office and outlive it. The properties stay
  // the same from map to map.
  const TestGeodatabase& m_data;
  const Settings m_properties;
  std::optional<SyncedService> m_service;
};

TEST(ChangingOffice, BringsTheChangesOfATableThatTheMapLeftOutForAWhile) {
  for (const Registration history : {Registration::BranchVersioned, kPerLayer}) {
    SCOPED_TRACE(static_cast<int>(history));
    WellField data(history);
    ChangingOffice office(data);
    FieldCopy copy = office->TakeOffline();
    // Two edits wait in the copy, an update and an insert, before the table disappears from the
    // map.
    copy.Run("UPDATE visits SET note = 'mine' WHERE note = 'at Other'");
    copy.Run(Format("INSERT INTO visits(global_id, well, note) SELECT %s, well, 'new' FROM visits LIMIT 1", Quoted(7)));
    // The copy never hears that the new row has arrived.
    office->SendUpload(copy);
    const String newRow = "global_id = " + Quoted(7);
    // The office changes the row after it arrived. As the copy will send its insert again, the
    // repeat must neither add a second row nor turn "seen" back into "new".
    data.Sql("UPDATE visits SET note = 'seen' WHERE " + newRow);
    office.Open(kWithoutTable);
    // Changed while the map lacks the table. The well changed next to it shows that the layer
    // still in the map goes on synchronizing, which must not count the change of the visit as
    // delivered.
    data.Sql("UPDATE visits SET note = 'theirs' WHERE note = 'at Near'");
    Update(data.wells, 1, {{"a", 7}});
    office->Synchronize(copy);
    EXPECT_THAT(copy.Rows("SELECT a FROM wells WHERE name = 'Near'"), ElementsAre("7"));

    office.Open(kWhole);
    // An answer that is lost changes nothing.
    office->SendUpload(copy);
    office->Synchronize(copy);
    EXPECT_THAT(copy.Rows("SELECT note FROM visits WHERE note IN ('mine', 'theirs')"),
                UnorderedElementsAre("mine", "theirs"));
    EXPECT_THAT(Rows(data.visits, "note", "note IN ('mine', 'theirs')"), UnorderedElementsAre("mine", "theirs"));
    // One row with the office's later note: the repeated insert was recognised by its global id.
    EXPECT_THAT(Rows(data.visits, "note", newRow), ElementsAre("seen"));
    EXPECT_THAT(copy.Rows("SELECT note FROM visits WHERE " + newRow), ElementsAre("seen"));
    Update(data.wells, 1, {{"a", 8}});
    office->Synchronize(copy);
    // Nothing is left to send either way, so what was held back has been settled and does not come
    // round again.
    EXPECT_EQ(office->SendUpload(copy).At("responseType"), "kelvoReplicaResponseTypeNoEdits");
  }
}

TEST(ChangingOffice, KeepsBothSidesEditsOfAFieldThatWasHiddenForAWhile) {
  for (const Registration history : {Registration::BranchVersioned, kPerLayer}) {
    SCOPED_TRACE(static_cast<int>(history));
    WellField data(history);
    ChangingOffice office(data);
    FieldCopy copy = office->TakeOffline();
    // Three edits that need the hidden field: on a row that stays, on a new row, and on Unshown,
    // which the office deletes meanwhile, so that its edit has nowhere to go.
    copy.Run("UPDATE wells SET secret = 'mine', a = 5 WHERE name = 'Near';" +
             Format("INSERT INTO wells(global_id, name, secret, shape) VALUES(%s, 'New', 'mine too', %s);", Quoted(1),
                    ShapeLiteral(Point(5, 5), kTestReference)) +
             "UPDATE wells SET secret = 'in vain' WHERE name = 'Unshown'");
    office.Open(kWithoutField);
    // The other side's edit of the hidden field, on a row that the copy has not touched.
    Update(data.wells, 2, {{"secret", "theirs"}});
    Delete(data.wells, 3);
    office->Synchronize(copy);
    // The change of a has gone up and left kelvo_change. The edits of secret must wait there, or
    // they would be lost before the field returns.
    EXPECT_THAT(copy.Rows("SELECT DISTINCT field FROM kelvo_change"), ElementsAre("secret"));
    EXPECT_THAT(copy.Rows("SELECT name FROM wells"), UnorderedElementsAre("Near", "Other", "New"));

    office.Open(kWhole);
    office->Synchronize(copy);
    // Near has both of the copy's edits and Other has the office's. New has null for a, since its
    // insert never gave one. The same rows are expected on both sides, except for Far, which the
    // copy does not hold.
    const auto expected = UnorderedElementsAre("Near|5|mine", "Other|0|theirs", "New|null|mine too");
    EXPECT_THAT(copy.Rows("SELECT name, a, secret FROM wells"), expected);
    EXPECT_THAT(Rows(data.wells, "name, a, secret", "name <> 'Far'"), expected);
    EXPECT_THAT(copy.Rows("SELECT * FROM kelvo_change"), IsEmpty());

    // A new row arrives without the field, and the copy does not hear of it.
    copy.Run(Format("INSERT INTO wells(global_id, name, secret, shape) VALUES(%s, 'Late', 'kept', %s)", Quoted(2),
                    ShapeLiteral(Point(6, 6), kTestReference)));
    office.Open(kWithoutField);
    // The office stores Late without its secret, while the copy, without an answer, still takes
    // the whole insert for unsent.
    office->SendUpload(copy);
    office.Open(kWhole);
    // A download on its own brings the office's row, which lacks the secret. It must not wipe the
    // value that the copy has yet to send; the full round after it delivers that value.
    office->Synchronize(copy, R"("syncDirection": "download")");
    office->Synchronize(copy);
    EXPECT_THAT(Rows(data.wells, "secret", "name = 'Late'"), ElementsAre("kept"));
    EXPECT_THAT(copy.Rows("SELECT secret FROM wells WHERE name = 'Late'"), ElementsAre("kept"));
  }
}

TEST(ChangingOffice, BringsWhatHappenedToRowsThatItShowedNobodyForAWhile) {
  for (const bool sendsMovedOut : {false, true}) {
    SCOPED_TRACE(sendsMovedOut);
    WellField data;
    // Both have a = 0, so the tighter map hides them. They have different creators because the
    // office lets nobody update another's rows.
    data.AddWell("Doomed", 3, 0, 2, "ada");
    data.AddWell("Quiet", 4, 0, 2, "ben");
    ChangingOffice office(data, {{"syncRowsMovedOutsideFilter", sendsMovedOut ? "true" : "false"},
                                 {"enableOwnershipBasedAccessControl", "true"},
                                 {"allowOthersToUpdate", "false"}});
    FieldCopy copy = office->TakeOffline();
    office.Open(kTighter);
    // These changes concern rows outside "a = 1" or their visits, and happen while the copy is
    // out.
    Update(data.wells, 2, {{"name", "Renamed"}});
    Update(data.visits, 3, {{"note", "changed"}});
    Delete(data.wells, 5);
    data.AddWell("New", 5, 0, 2, "ada");
    // This edit of another's row comes to nothing.
    copy.Run("UPDATE wells SET b = 7 WHERE name = 'Quiet'");
    office->Synchronize(copy);
    // A second round under the same map must not make the office regard the hidden changes as
    // told.
    office->Synchronize(copy);
    EXPECT_THAT(copy.Rows("SELECT name FROM wells WHERE name IN ('Renamed', 'New')"), IsEmpty());

    office.Open(kWhole);
    // The answer is dropped, so the round after it must still bring everything that was held back.
    office->SendUpload(copy);
    office->Synchronize(copy);
    // The slot is empty for the copy and takes a WHERE for the office, which has more rows than
    // the copy. The fixed order lets the two lists be compared as they are.
    const char* const rows[] = {"SELECT name, a, b FROM wells%s ORDER BY 1",
                                "SELECT well, note FROM visits%s ORDER BY 2",
                                "SELECT name FROM wells_attachments%s ORDER BY 1"};
    // Covers the rename, the new well, the deleted one and the refused edit at once: b of Quiet
    // must be the office's again, not 7.
    EXPECT_EQ(copy.Rows(Format(rows[0], "")), data.Sql(Format(rows[0], " WHERE name <> 'Far'")));
    // With the setting on, the visit at Doomed joins those that the copy must not hold; with it
    // off, it is compared like the rest.
    const char* const elsewhere = sendsMovedOut ? "'at Far', 'at Doomed', 'nowhere'" : "'at Far', 'nowhere'";
    EXPECT_EQ(copy.Rows(Format(rows[1], "")), data.Sql(Format(rows[1], Format(" WHERE note NOT IN (%s)", elsewhere))));
    EXPECT_EQ(copy.Rows(Format(rows[2], "")), data.Sql(Format(rows[2], " WHERE name <> 'Far.png'")));
    EXPECT_EQ(office->SendUpload(copy).At("responseType"), "kelvoReplicaResponseTypeNoEdits");
  }
}

TEST(ChangingOffice, GivesBackRowsWhoseDeletionCameToNothingWhileItHidThem) {
  WellField data;
  ChangingOffice office(data, {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToDelete", "false"}});
  FieldCopy copy = office->TakeOffline();
  // The caller may not delete this row, so the office keeps it while the copy has already dropped
  // it.
  copy.Run("DELETE FROM wells WHERE name = 'Other'");
  office.Open(kTighter);
  // The refusal comes while the map hides Other, so the row cannot be handed back yet. The office
  // has to make up for it once the whole map is open.
  office->Synchronize(copy, R"("syncDirection": "upload")");
  office.Open(kWhole);
  office->Synchronize(copy);
  EXPECT_THAT(copy.Rows("SELECT name FROM wells"), UnorderedElementsAre("Near", "Other", "Unshown"));
}

TEST(ChangingOffice, TakesNothingAwayThatItOnlyHides) {
  WellField data;
  ChangingOffice office(data, {{"syncRowsMovedOutsideFilter", "true"}});
  FieldCopy copy = office->TakeOffline();
  office.Open(kTighter);
  // Near now fails "a = 1" although the office sends rows that moved out. Leaving the definition
  // of the map is not leaving the copy, so the well and its visits must stay.
  Update(data.wells, 1, {{"a", 0}});
  office->Synchronize(copy);
  EXPECT_THAT(copy.Rows("SELECT name FROM wells"), UnorderedElementsAre("Near", "Other", "Unshown"));
  EXPECT_EQ(copy.Value("SELECT count(*) FROM visits"), "3");
}

TEST(ChangingOffice, TakesAwayWhatOneMapHadShownAndTheNextHides) {
  // The number is filled in below: with 1 the map shows Guest, with 0 it hides Guest and shows
  // Other.
  constexpr char kOnly[] = R"({"spatialReference": 3857,
      "layers": [{"id": 0, "source": "wells", "definition": "a = %d"}], "tables": [{"id": 3, "source": "visits"}]})";
  for (const bool sendsMovedOut : {false, true}) {
    SCOPED_TRACE(sendsMovedOut);
    WellField data;
    ChangingOffice office(data, {{"syncRowsMovedOutsideFilter", sendsMovedOut ? "true" : "false"}});
    FieldCopy copy = office->TakeOffline();
    office.Open(Format(kOnly, 1).c_str());
    const int64_t guest = data.AddWell("Guest", 5, 1, 2, "ada");
    office->Synchronize(copy);
    // Adds the wells named Guest to the visits noted at it, so 2 means that both are in the copy
    // and 0 that neither is.
    const String guests =
        "SELECT (SELECT count(*) FROM wells WHERE name = 'Guest') + count(*) FROM visits "
        "WHERE note = 'at Guest'";
    EXPECT_EQ(copy.Value(guests), "2");
    office.Open(Format(kOnly, 0).c_str());
    // The move takes Guest out of the area of the copy while the map hides it.
    Update(data.wells, guest, {{"shape", Point(50, 50)}});
    // Other has a = 0 and is shown, so this round has something to deliver and carries the copy on
    // past the move of Guest.
    Update(data.wells, 2, {{"b", 7}});
    office->Synchronize(copy);
    office.Open(kWhole);
    office->Synchronize(copy);
    // Back under the whole map, the missed move is made good if moved rows are sent; otherwise the
    // copy keeps both rows.
    EXPECT_EQ(copy.Value(guests), sendsMovedOut ? "0" : "2");
    // A deletion reaches the copy under either setting, so Guest must be gone in both rounds.
    Delete(data.wells, guest);
    office->Synchronize(copy);
    EXPECT_THAT(copy.Rows("SELECT name FROM wells"), UnorderedElementsAre("Near", "Other", "Unshown"));
  }
}

TEST(ChangingOffice, RefusesEditsOfColumnsAndTablesThatItHasRenamed) {
  WellField data(kPerLayer);
  ChangingOffice office(data);
  // Two copies, so that the edit of the lost column and that of the lost table are refused
  // separately.
  FieldCopy copy = office->TakeOffline(), ofVisits = office->TakeOffline();
  copy.Run("UPDATE wells SET b = 5 WHERE name = 'Near'");
  ofVisits.Run("UPDATE visits SET note = 'x'");
  // The same edit as JSON, to show that this way in gives the same refusal as an upload of the
  // copy.
  const String json = Format(R"([{"id": 0, "features": {"updates": [{"attributes": {"global_id": "%s", "b": 5}}]}}])",
                             GlobalIdOf(data.wells, 1));
  office.Close();
  data.Sql("ALTER TABLE wells RENAME COLUMN b TO c");
  data.Sql("DROP TABLE visits");
  office.Open(R"({"spatialReference": 3857, "layers": [{"id": 0, "source": "wells"}]})");
  // The message uses the name the copy knows, b, not the new name c.
  EXPECT_THAT(office->SendUpload(copy).body, HasSubstr("the field b of wells"));
  EXPECT_THAT(office->Exchange(copy, json).body, HasSubstr("the field b of wells"));
  EXPECT_THAT(office->SendUpload(ofVisits).body, HasSubstr("the table visits"));
  // Everything else goes on.
  copy.Run("DELETE FROM kelvo_change; UPDATE wells SET a = 5 WHERE name = 'Near'");
  // The refused edit of b was dropped from kelvo_change just before, so a = 5 is what goes up.
  EXPECT_THAT(office->Synchronize(copy), IsEmpty());
  EXPECT_THAT(data.Sql("SELECT a FROM wells WHERE name = 'Near'"), ElementsAre("5"));
}

TEST(ChangingOffice, BringsTheChangesOfWhatHadAnotherNameForAWhile) {
  const std::pair<const char*, const char*> names[] = {{"visits RENAME TO ", "calls"},
                                                       {"visits RENAME COLUMN note TO ", "remark"}};
  for (const Registration history : {Registration::BranchVersioned, kPerLayer}) {
    for (const auto& [what, after] : names) {
      SCOPED_TRACE(Format("%s%s %d", what, after, history));
      // Compares addresses, not text. It works because the loop binds the pairs by reference, so
      // that "what" is the very member of the array; bound by value it would never match.
      const bool isTable = &what == &names[0].first;
      WellField data(history);
      ChangingOffice office(data);
      FieldCopy copy = office->TakeOffline();
      // Made before the renaming, so the change belongs to the old name and must be found again
      // when that name returns.
      data.Sql("UPDATE visits SET note = 'theirs' WHERE note = 'at Near'");
      office.Close();
      data.Sql(Format("ALTER TABLE %s%s", what, after));
      // A renamed table is no longer there for the map to name, so it is left out; a renamed
      // column leaves the whole map usable.
      office.Open(isTable ? kWithoutTable : kWhole);
      // This round cannot bring the note under its old name, and must not mark it as delivered.
      office->Synchronize(copy);
      office.Close();
      data.Sql(isTable ? "ALTER TABLE calls RENAME TO visits" : "ALTER TABLE visits RENAME COLUMN remark TO note");
      office.Open(kWhole);
      office->Synchronize(copy);
      EXPECT_EQ(copy.Value("SELECT count(*) FROM visits WHERE note = 'theirs'"), "1");
    }
  }
}

TEST(ChangingOffice, GivesTheFilesOfALayerThatItHasRenamed) {
  WellField data;
  // Renames the layer through GDAL before an office is open. The table of files keeps its old name
  // in the database, as the last check shows, while the copy names it after springs.
  GdalScript(data.Path(), R"(data.ExecuteSQL("ALTER TABLE wells RENAME TO springs"))");
  ChangingOffice office(data);
  office.Open(R"({"spatialReference": 3857, "layers": [{"id": 0, "source": "springs"}],
                  "tables": [{"id": 3, "source": "visits"}]})");
  FieldCopy copy = office->TakeOffline();
  // The files of Near, Other and Unshown; Far is not in the copy.
  EXPECT_EQ(copy.Value("SELECT count(*) FROM springs_attachments"), "3");
  // One file is deleted in the copy and one by its id in JSON, since both ways have to find the
  // table with the old name.
  copy.Run("DELETE FROM springs_attachments WHERE name = 'Near.png'");
  office->Synchronize(copy);
  office->Exchange(copy, Format(R"([{"id": 0, "attachments": {"deleteIds": ["%s"]}}])",
                                copy.Value("SELECT global_id FROM springs_attachments WHERE name = 'Other.png'")));
  EXPECT_THAT(data.Sql("SELECT name FROM wells_attachments"), ElementsAre("Unshown.png", "Far.png"));
}

TEST(ChangingOffice, TellsCopiesThatKnowMoreThanTheBackupThatWasPutBack) {
  WellField data;
  ChangingOffice office(data);
  // After the backup, copy receives a change, sender sends one, and idle does neither. So idle
  // alone still agrees with the backup.
  FieldCopy copy = office->TakeOffline(), idle = office->TakeOffline(), sender = office->TakeOffline();
  const path backup = data.Folder() / "backup.gpkg";
  // VACUUM INTO writes the database as it stands to a new file, with the three copies already
  // registered in it.
  data.Sql("VACUUM INTO " + QuoteText(backup.native()));
  Update(data.wells, 1, {{"name", "Lost"}});
  office->Synchronize(copy);
  sender.Run("UPDATE wells SET a = 4 WHERE name = 'Other'");
  office->Synchronize(sender, R"("syncDirection": "upload")");

  const TestGeodatabase restored = TestGeodatabase::CopyOf(backup);
  SyncedService after(restored, {}, kOfflineCapabilities, kWhole);
  // Gives idle something to fetch at the end, and makes the restored data differ from what the
  // others last saw.
  restored.Sql("UPDATE wells SET a = 9 WHERE name = 'Near'");
  copy.Run("UPDATE wells SET a = 3 WHERE name = 'Lost'");
  // This copy has seen a later state than the restored office knows, so it is refused whichever
  // way it wants to synchronize.
  for (const char* direction : {"upload", "download", "bidirectional"}) {
    const Answer answer = after.SendUpload(copy, Format(R"("syncDirection": "%s")", direction));
    EXPECT_GE(answer.status, 400) << direction;
    EXPECT_THAT(answer.body, HasSubstr("replaced by a backup")) << direction;
  }
  // A download alone does not say what the copy has sent, so the copy itself must refuse it.
  EXPECT_THROW(after.Synchronize(sender, R"("syncDirection": "download")"), HResultError);
  EXPECT_THAT(after.SendUpload(sender).body, HasSubstr("replaced by a backup"));
  // A copy that has exchanged nothing since the backup carries on as usual.
  after.Synchronize(idle);
  EXPECT_THAT(idle.Rows("SELECT a FROM wells WHERE name = 'Near'"), ElementsAre("9"));
}

TEST(ChangingOffice, KnowsItsCopiesUnderEveryPublicAddress) {
  WellField data;
  ChangingOffice office(data);
  const FieldCopy copy = office->TakeOffline();
  // The stored address may differ from the one asked in what comes before "rest/services", here
  // with or without "gis". Another folder after it means another service, hence 401.
  const struct {
    const char* url;
    int status;
  } cases[] = {{"https://maps.example/gis/rest/services/test/Orvane", 200},
               {"https://maps.example/rest/services/test/Orvane", 200},
               {"https://maps.example/gis/rest/services/other/Orvane", 401}};
  for (const auto& [url, status] : cases) {
    // Sets the address on the one replica there is, as if the copy had been taken under it.
    data.Sql(Format("UPDATE kelvo_replica SET service_url = '%s'", url));
    const Answer answer = office->Request(copy, "");
    EXPECT_EQ(answer.status, status) << url;
    EXPECT_EQ(answer.At("error/details/0"),
              status == 200 ? "absent" : Format("The replica belongs to the service %s.", url));
  }
}

}  // namespace
}  // namespace kelvo::test
