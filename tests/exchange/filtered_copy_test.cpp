// Rows come into the filter of a copy and leave it, with all that hangs on them. Plain SQL on the served file says what
// the copy must hold after each synchronisation.

#include <random>
#include <thread>

#include "exchange/synced_service.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

// The first %s of kWells takes further columns and the last one of each query a WHERE clause.
// Empty text asks for the whole table, as for the copy. ORDER BY 1 lets the rows of two databases
// be compared as lists.
constexpr char kWells[] = "SELECT global_id%s FROM wells%s ORDER BY 1",
               kVisits[] = "SELECT global_id, well, note FROM visits%s ORDER BY 1",
               kPhotos[] = "SELECT global_id, parent_global_id, name FROM wells_attachments%s ORDER BY 1";

// Edits go straight to the served data, never to the copy, so a synchronisation has only changes
// to bring down.
class FilteredCopy : public ::testing::TestWithParam<Registration> {
 protected:
  int Below(int end) { return static_cast<int>(random() % end); }
  // The table must have a row, since Below takes a remainder by the number found.
  String AnyOf(std::string_view table, std::string_view column) {
    const std::vector<String> found = data.Sql(Format("SELECT %s FROM %s ORDER BY 1", column, table));
    return found[Below(static_cast<int>(found.size()))];
  }

  void Edit() {
    const String name = Format("n%d", ++names);
    // Both rows are drawn before the switch, even for edits that use neither.
    const int64_t well = LeadingInteger(AnyOf("wells", "object_id")),
                  visit = LeadingInteger(AnyOf("visits", "object_id"));
    switch (Below(9)) {
      case 0:
        return void(data.AddWell(name, Below(2) ? 5 : 50, Below(2), 1 + Below(2), "ada"));
      case 1:
        // The last well stays, or the next draw from wells would have nothing to choose from.
        return data.Sql("SELECT count(*) FROM wells").at(0) == "1" ? void() : Delete(data.wells, well);
      case 2:
        return Update(data.wells, well, {{"a", Below(2)}});
      case 3:
        return Update(data.wells, well, {{"b", 1 + Below(2)}});
      case 4:
        return Update(data.wells, well, {{"name", name}});
      case 5:
        return void(Insert(data.visits, {{"well", AnyOf("wells", "global_id")}, {"note", name}}));
      case 6:
        // One time in four the visit loses its well. A null matches no well, so the visit must
        // then leave the copy.
        return Update(data.visits, visit,
                      {{"well", Below(4) ? Variant(AnyOf("wells", "global_id")) : Variant::Null()}});
      // 7 and 8 both land here, so moves come twice as often as any other edit. x = 5 is within
      // the limit of 10 and x = 50 beyond it.
      default:
        return Update(data.wells, well, {{"shape", Point(Below(2) ? 5 : 50, 5)}});
    }
  }

  void ExpectCopyHasWhatItsFilterFinds() {
    const String chosen = " WHERE a = 1 AND b = 2 AND ST_MaxX(shape) <= 10", ids = Format(kWells, "", chosen);
    // Visits and photos have no condition of their own: they belong in the copy just when their
    // well does, even if they were not edited themselves.
    const String ofWells = Replace(ids, " ORDER BY 1", "");
    EXPECT_EQ(copy.Rows(Format(kWells, ", name, a", "")), data.Sql(Format(kWells, ", name, a", chosen)));
    EXPECT_EQ(copy.Rows(Format(kVisits, "")), data.Sql(Format(kVisits, " WHERE well IN (" + ofWells + ")")));
    EXPECT_EQ(copy.Rows(Format(kPhotos, "")),
              data.Sql(Format(kPhotos, " WHERE parent_global_id IN (" + ofWells + ")")));
  }

  std::mt19937 random{Seed(3)};
  int names = 0;
  // Members are built in this order: the service needs the data, and the copy needs the service.
  WellField data{GetParam()};
  SyncedService service{data, {{"syncRowsMovedOutsideFilter", "true"}}};
  FieldCopy copy = service.TakeOffline(R"("layerQueries": {"0": {"queryOption": "useFilter", "where": "a = 1"}})");
};
INSTANTIATE_TEST_SUITE_P(, FilteredCopy, ::testing::Values(Registration::BranchVersioned, kPerLayer));

TEST_P(FilteredCopy, HasJustTheRowsOfItsFilterAfterEachDownload) {
  ExpectCopyHasWhatItsFilterFinds();
  for (int round = 0; round < 40 && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    // One to four edits share a synchronisation, so a well may leave the filter and return to it
    // unnoticed in between.
    for (int edits = 1 + Below(4); edits > 0; --edits) Edit();
    EXPECT_THAT(service.Synchronize(copy), ::testing::IsEmpty());
    ExpectCopyHasWhatItsFilterFinds();
  }
}

TEST(CopyThatUploadsAlone, HearsLaterThatWhatItAddedHasGoneWithARowThatItDeleted) {
  TestGeodatabase data;
  const auto sites = data.Create(Class("sites").Points().History(kPerLayer));
  const auto visits = data.Create(Class("visits").Add("site", FieldType::GUID).Integer("open").History(kPerLayer));
  data.Relate("site_visits", sites, visits, "site", true);
  Insert(sites, {{"shape", Point(1, 1)}});
  SyncedService service(data, {}, kOfflineCapabilities, R"({"layers": [{"id": 0, "source": "sites"}],
      "tables": [{"id": 3, "source": "visits"}]})");
  FieldCopy copy = service.TakeOffline(R"("layerQueries": {"3": {"queryOption": "useFilter", "where": "open = 1"}})");
  // The visit must be inserted first, as it takes its site from the row deleted next. With open =
  // 0 it is outside the copy's filter from the start.
  copy.Run("INSERT INTO visits(site, open) SELECT global_id, 0 FROM sites; DELETE FROM sites");
  service.Synchronize(copy, R"("syncDirection": "upload")");
  // An upload alone brings nothing down, so the copy still has its visit. The next synchronisation
  // goes both ways and removes it.
  EXPECT_THAT(copy.Rows("SELECT open FROM visits"), ::testing::ElementsAre("0"));
  service.Synchronize(copy);
  EXPECT_THAT(copy.Rows("SELECT open FROM visits"), ::testing::IsEmpty());
}

// Road works that begin and end by the clock, whoever edits them.
TEST(TimelyCopy, HasTheRowsWhoseTimeItIsWithTheirAttachments) {
  std::mt19937 random{Seed(4)};
  const auto below = [&](int end) { return static_cast<int>(random() % end); };
  TestGeodatabase data;
  const auto works = data.Create(Class("works").Points().Text("name").Date("begins").Date("ends"));
  const auto photos = data.EnableAttachments(works);
  MakeHistory(data.Get(), "works", Registration::BranchVersioned);
  SyncedService service(data, {{"syncRowsMovedOutsideFilter", "true"}}, kOfflineCapabilities, R"({"layers": [
      {"id": 0, "source": "works", "definition": "begins <= CURRENT_TIMESTAMP AND ends > CURRENT_TIMESTAMP"}]})");
  const auto timesFromNow = [&] {
    // A work begins between 20 before now and 99 after it, and lasts 0 to 149. One that lasts 0 is
    // never timely, because its end must be later than the moment asked about.
    const Moment begins = NowMoment() + below(120) - 20;
    return Values{{"begins", Variant::FromDate(ToDate(begins))},
                  {"ends", Variant::FromDate(ToDate(begins + below(150)))}};
  };
  const auto add = [&] {
    // Each work gets exactly one photo, so the parents of the photos must be the same list as the
    // works.
    const int64_t id = Insert(works, timesFromNow());
    photos->Add(id, {.name = "plan", .contentType = "text/plain", .data = "x"});
  };
  for (int i = 0; i < 5; ++i) add();
  FieldCopy copy = service.TakeOffline(R"("layers": "0", "layerQueries": {"0": {"queryOption": "all"}})");
  int seen = 0;
  for (int round = 0; round < 40 && !::testing::Test::HasFailure(); ++round) {
    SCOPED_TRACE(round);
    // The pause lets works begin or end with no edit at all.
    std::this_thread::sleep_for(std::chrono::milliseconds(below(40)));
    if (below(3) == 0) add();
    // This counts on the five works added before the loop having the ids 1 to 5.
    if (below(4) == 0) Update(works, 1 + below(5), timesFromNow());
    const Answer answer = service.SendUpload(copy);
    // Without a URL there is no file to apply, and the copy must already be right as it stands.
    if (!answer.At("URL").empty()) copy.Apply(service.FileOf(answer));
    // Rows are judged at the moment the answer names, not at the present one, as a work could
    // begin or end between the two. A work that begins at that very moment counts, one that ends
    // at it does not.
    const std::vector<String> timely =
        data.Sql(Format("SELECT global_id FROM works WHERE julianday(begins) <= %1 AND julianday(ends) > %1 ORDER BY 1",
                        Format("julianday(%s / 1000.0, 'unixepoch')", answer.At("replicaServerGen"))));
    EXPECT_EQ(copy.Rows("SELECT global_id FROM works ORDER BY 1"), timely);
    EXPECT_EQ(copy.Rows("SELECT parent_global_id FROM works_attachments ORDER BY 1"), timely);
    seen += static_cast<int>(timely.size());
  }
  // Empty lists would agree in every round, so at least one timely work must have been seen.
  EXPECT_GT(seen, 0);
}

}  // namespace
}  // namespace kelvo::test
