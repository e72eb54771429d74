/*
 * Checks how the edits of one session are told as JSON features, dataset by dataset. The
 * constructor creates two tables, edits both under a tracker, and keeps the edited datasets along
 * with those that the service publishes. The tests then pass a dataset and a budget of rows to
 * Tell, which returns the result code, what is left of the budget and the features.
 */
#include "query/service_edits.h"

#include "geodatabase/edits.h"
#include "geodatabase/versions.h"
#include "geodatabase/work.h"
#include "query/wells.h"
#include "service/graphic_orvane.h"

namespace kelvo::test {
namespace {

class ServiceEditsTest : public ::testing::Test {
 protected:
  struct Told {
    HRESULT result = S_OK;
    int32_t budget = 0;
    bool exceeded = false;
    ComPtr<IJSONObject> features;
  };

  ServiceEditsTest() {
    Class ofPosts = Class("Posts").Points().Text("name").Double("height");
    ofPosts.info.fields[ofPosts.info.fields.Find("height")].scale = 1;
    const auto posts = town.Create(ofPosts.Tracked().History(Registration::BranchVersioned));
    town.Create(Class("spares").Text("name").Tracked().History(Registration::BranchVersioned));
    // These two rows exist before the tracker starts, so their later change and removal count as
    // an update and a delete, not as adds.
    Insert(posts, {{"name", "gone"}, {"shape", Point(1, 1)}});
    Insert(posts, {{"name", "before"}, {"shape", Point(2, 2)}});
    service.emplace(town, ServiceOptions{.map = R"({"layers": [{"id": 4, "source": "Posts"}]})"});

    tracker.emplace(town.Get());
    EditGuard edit(town.Get());
    edit.Start();
    tracker->Start();
    Insert(posts, {{"name", "a"}, {"shape", Point(111319.49079327357, 0)}});
    Insert(posts, {{"name", "b"}, {"height", 2.34}});
    Update(posts, 2, {{"name", "after"}});
    Delete(posts, 1);
    // The map does not publish spares, so this edit makes a second edited dataset that the filter
    // has to drop.
    Insert(town.Open("spares"), {{"name", "unpublished"}});
    edit.Commit();
    edited = query<IVersion>(town.Get())->GetEditedDatasets();
    published = orvane::FilterEditedDatasets(service->Service(), edited).value();
  }

  Told Tell(IDataset* dataset, int32_t budget, ISpatialReference* reference = nullptr) {
    Told told{.budget = budget};
    told.result = GuardedOut(told.features.Out(), [&] {
      return orvane::GetEditedFeatures(service->Service(), dataset, reference, told.budget, told.exceeded, 0);
    });
    return told;
  }

  TestGeodatabase town;
  std::optional<TestService> service;
  std::optional<EditTracker> tracker;
  std::vector<ComPtr<IDataset>> edited, published;
};

TEST_F(ServiceEditsTest, TellsTheRowsOfPublishedDatasets) {
  ASSERT_EQ(edited.size(), 2u);
  ASSERT_EQ(published.size(), 1u);
  const std::vector<ComPtr<IDataset>> withNull = {nullptr, edited[0]};
  EXPECT_EQ(orvane::FilterEditedDatasets(service->Service(), withNull)->size(), 1u);
  EXPECT_EQ(Tell(edited[1], 9).result, E_INVALIDARG);

  const Told told = Tell(published[0], 4, Reference(4326));
  ASSERT_OK(told.result);
  // Two adds, one update and one delete use up the budget of 4 exactly. The update costs one,
  // although it is told as a pair of rows, before and after.
  EXPECT_EQ(told.budget, 0);
  EXPECT_FALSE(told.exceeded);
  EXPECT_EQ(KeysOf(told.features), "spatialReference,adds,updates,deletes");
  EXPECT_EQ(JsonAt(told.features, "adds/*/attributes/name"), "a,b");
  EXPECT_EQ(JsonAt(told.features, "updates/0/*/attributes/name"), "before,after");
  EXPECT_EQ(JsonAt(told.features, "deletes/*/attributes/name"), "gone");
  EXPECT_NEAR(ParseNumber(JsonAt(told.features, "adds/0/geometry/coordinates/0")).value_or(0), 1, 1e-9);
  // Without a reference the features come in 3857, that of the data, and the log says so.
  EXPECT_EQ(JsonAt(Tell(published[0], 4).features, "spatialReference/code"), "3857");
  EXPECT_THAT(service->log.Texts(), testing::Contains(testing::StartsWith("Null or invalid spatial reference")));
}

TEST_F(ServiceEditsTest, RoundsToTheScaleOfAFieldWhereTheSettingsSaySo) {
  EXPECT_EQ(JsonAt(Tell(published.at(0), 4).features, "adds/1/attributes/height"), "2.34");
  // The field has a scale of 1, so 2.34 becomes 2.3, but only under this setting.
  service.emplace(town, ServiceOptions{.map = R"({"layers": [{"id": 4, "source": "Posts"}]})",
                                       .properties = {{"applyScaleToFloatingPointFieldsInJSONServiceEdits", "true"}}});
  EXPECT_EQ(JsonAt(Tell(published.at(0), 4).features, "adds/1/attributes/height"), "2.3");
}

TEST_F(ServiceEditsTest, ABudgetThatIsTooSmallGivesNoPartOfThem) {
  // The session has 4 changed rows, so budgets of 0 to 3 all fall short. The result is then
  // S_FALSE with no features at all, not a shortened list.
  for (int32_t budget = 0; budget < 4; ++budget) {
    const Told told = Tell(published.at(0), budget);
    EXPECT_EQ(told.result, S_FALSE) << budget;
    EXPECT_TRUE(told.exceeded) << budget;
    EXPECT_FALSE(told.features) << budget;
  }
}

}  // namespace
}  // namespace kelvo::test
