// Other programs beside the service: for how long they find the file locked.

#include <benchmark/benchmark.h>

#include <atomic>
#include <thread>

#include "base/process.h"
#include "base/sqlite.h"
#include "figure.h"
#include "plan/plan.h"
#include "site_file.h"
#include "support/gdal.h"
#include "support/running_program.h"

namespace kelvo::bench {
namespace {

constexpr int kRows = 250'000;

// Looks every millisecond whether it could write.
class LockWatch {
 public:
  // The thread starts here and runs until Stop, which the destructor calls if Longest has not.
  explicit LockWatch(const String& file) : m_thread([this, file] { Watch(file); }) {}
  ~LockWatch() { Stop(); }

  // Stops the watch first: the thread writes the value without a lock, so it may be read only once
  // the thread has been joined.
  double Longest() {
    Stop();
    return m_longest;
  }

 private:
  void Watch(const String& file) {
    SqliteConnection connection;
    connection.Open(file, SqliteOpen::readWrite, 0);
    while (!m_isOver) {
      // Times one series of attempts up to the first that succeeds. On a free file that is a
      // single empty transaction; on a locked one it lasts about as long as the lock.
      m_longest =
          std::max(m_longest, WallTime([&] {
                     // BEGIN IMMEDIATE takes the write lock at once, though nothing is written,
                     // and COMMIT gives it back. The flag is tested here too, so that a file that
                     // stays locked cannot keep Stop waiting.
                     while (!m_isOver && Failed(Guarded([&] { connection.Execute("BEGIN IMMEDIATE; COMMIT"); })))
                       SleepFor(1);
                   }));
      SleepFor(1);
    }
  }
  void Stop() {
    m_isOver = true;
    if (m_thread.joinable()) m_thread.join();
  }

  // The thread is declared last, so that it starts only after the two values it uses have been
  // initialised.
  double m_longest = 0;
  std::atomic<bool> m_isOver = false;
  std::thread m_thread;
};

// Each month's data have one more row at the top.
Reading LockAfterSave(benchmark::State& rounds) {
  const SiteFile source(kRows);
  const TempFolder folder;
  const String file = folder.Path() / "saved.gpkg";
  // The first save leaves out rows 1 to 100. The first round lowers this to 99, so row 100 joins
  // and the service must count 249,901.
  int64_t left = 100;
  const auto save = [&] {
    test::Gdal({"ogr2ogr", "-overwrite", "-unsetFid", "-nln", "sites", "-where", Format("object_id > %d", left), file,
                source.Path(), "sites"});
  };
  save();
  // Done once, before the program starts. The saves in the rounds replace the table, and the
  // program has to take up the new rows itself.
  PrepareFile(file, R"({"kelvoPlan": 1, "history": "branches"})");

  const test::RunningProgram program({file});
  test::HttpClient client = program.Service("saved");
  std::vector<double> locked, saved;
  for (auto round : rounds) {
    --left;
    saved.push_back(WallTime(save));
    // Begins after the save, so that the lock held by ogr2ogr itself does not count.
    LockWatch watch(file);
    const auto count = [&] {
      return client.Get("/layers/0/query", {{"where", "1=1"}, {"returnCountOnly", "true"}, {"f", "json"}}).At("count");
    };
    // The new count shows that the service has taken up the saved rows. After 1000 pauses of a
    // tenth of a second the figure fails with the program's log.
    for (int pauses = 0; count() != std::to_string(kRows - left); ++pauses) {
      Require(pauses < 1000, program.Log());
      SleepFor(100);
    }
    locked.push_back(watch.Longest());
  }
  // The longest lock of a round is set against the time of the save before it, both as medians, so
  // the figure depends less on the speed of the machine.
  return Race{Median(locked), Median(saved)}.Ratio();
}

const Figures kSavingFigures{{"saving/lock", Bound::atMost, 0.25, "times", LockAfterSave, 3}};

}  // namespace
}  // namespace kelvo::bench
