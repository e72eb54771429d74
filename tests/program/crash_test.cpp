#include <gmock/gmock.h>

#include <future>
#include <random>
#include <semaphore>
#include <thread>

#include "base/sqlite.h"
#include "program/kills.h"
#include "program/outside.h"
#include "support/seed.h"
#include "support/sound_file.h"

namespace kelvo::test {
namespace {

constexpr int kKillsOfEditor = 100, kClients = 4, kMarksOfRequest = 6;

// The numbers of a client's requests rise by one from start to start, and each request touches two classes: it adds
// marks that carry its number, deletes one of the marks before them, and writes its number into the client's tally.
struct Editor {
  int id = 0;
  int64_t answered = 0;
  String markToDelete;

  // Until the program is gone.
  void Edit(HttpClient client, std::counting_semaphore<>& successes) {
    for (;;) {
      HttpResult answer;
      try {
        answer = client.Post("/applyEdits", {{"edits", NextEdits()}, {"rollbackOnFailure", "true"}});
      } catch (const std::exception&) {
        return;
      }
      successes.release();
      ASSERT_EQ(answer.status, 200) << answer.body;
      ASSERT_THAT(answer.body, ::testing::Not(::testing::HasSubstr("false")));
      ++answered;
      markToDelete = Split(SplitOnce(answer.body, R"("addResults":[{"objectId":)").second, ",").at(0);
    }
  }

  String NextEdits() const {
    const String mark = Format(R"({"attributes": {"client": %1, "request": %2, "note": "%3"},
                                   "geometry": {"type": "Point", "coordinates": [%1, %2]}})",
                               id, answered + 1, String(300, 'n'));
    return Format(R"([{"id": 0, "adds": [%s], "deletes": [%s]},
                      {"id": 1, "updates": [{"attributes": {"object_id": %d, "request": %d}}]}])",
                  Join(std::vector<String>(kMarksOfRequest, mark), ","), markToDelete, id, answered + 1);
  }

  // The request that was under way may be there too, but only whole.
  void CheckAndResume(HttpClient& client) {
    const HttpResult tally = client.Get("/layers/1/query", {{"objectIds", std::to_string(id)}, {"outFields", "*"}});
    const int64_t stored = LeadingInteger(tally.At("features/0/attributes/request"));
    ASSERT_THAT(stored, ::testing::AnyOf(answered, answered + 1)) << tally.body;

    const auto marks = [&](const char* relation, const char* form) {
      const String where = Format("client = %d AND request %s %d", id, relation, stored);
      return client.Get("/layers/0/query", {{"where", where}, {form, "true"}});
    };
    const auto count = [&](const char* relation) { return marks(relation, "returnCountOnly").At("count"); };
    ASSERT_EQ(count("<"), std::to_string(std::max<int64_t>(stored - 1, 0) * (kMarksOfRequest - 1)));
    ASSERT_EQ(count("="), std::to_string(stored > 0 ? kMarksOfRequest : 0));
    ASSERT_EQ(count(">"), "0");
    answered = stored;
    if (stored > 0) markToDelete = marks("=", "returnIdsOnly").At("objectIds/0");
  }
};

// The spatial index and the history have a row for each mark.
void CheckMarks(const String& file) {
  SqliteConnection connection;
  connection.Open(file, SqliteOpen::readOnly);
  for (const char* rows : {"rtree_marks_shape", "kelvo_h1 WHERE h_to = 9223372036854775807 AND NOT h_deleted"}) {
    const String missing = Format("SELECT (SELECT count(*) FROM marks) - count(*) FROM %s", rows);
    ASSERT_EQ(connection.QueryValue<int64_t>(missing), 0) << rows;
  }
}

TEST(Crash, LosesNoAnsweredEditAndLeavesNoHalfOne) {
  TestGeodatabase data;
  data.Create(
      Class("marks").Points().Integer("client").Integer("request").Text("note").History(Registration::BranchVersioned));
  const auto tallies = data.Create(Class("tallies").Integer("request").History(Registration::BranchVersioned));
  std::vector<Editor> editors(kClients);
  for (Editor& editor : editors) editor.id = static_cast<int>(Insert(tallies, {{"request", 0}}));
  const String file = UnopenedCopy(data, "survey.gpkg");

  std::mt19937 random(Seed(1));
  for (int kills = 0;; ++kills) {
    SCOPED_TRACE(Format("after %d kills", kills));
    RunningProgram program({file});
    HttpClient reader = program.Service("survey");
    for (Editor& editor : editors) ASSERT_NO_FATAL_FAILURE(editor.CheckAndResume(reader));
    ASSERT_NO_FATAL_FAILURE(CheckFile(file));
    ASSERT_NO_FATAL_FAILURE(CheckMarks(file));
    if (kills == kKillsOfEditor) break;

    std::counting_semaphore<> successes(0);
    std::vector<std::future<void>> running;
    for (Editor& editor : editors) {
      running.push_back(std::async(std::launch::async, [&] { editor.Edit(program.Service("survey"), successes); }));
    }
    // Some edits first, then any part of the time that one takes: the kill falls into all steps of the next.
    const auto awaitAnswer = [&] { EXPECT_TRUE(successes.try_acquire_for(std::chrono::minutes(2))) << program.Log(); };
    awaitAnswer();
    const auto start = std::chrono::steady_clock::now();
    awaitAnswer();
    std::this_thread::sleep_for((std::chrono::steady_clock::now() - start) * (random() % 100) / 50);
    EXPECT_EQ(program.Stop(SIGKILL), 128 + SIGKILL) << program.Log();
    running.clear();
    if (HasFailure()) return;
  }
}

}  // namespace
}  // namespace kelvo::test
