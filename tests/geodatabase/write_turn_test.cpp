/*
 * Checks the line in which writers of one process wait for a file, and how it gets on with writers
 * of other programs, who know only the lock of SQLite. A WriteTurn joins the line with Await,
 * which returns false when its time runs out, and leaves it with End or when it is destroyed. A
 * writer takes its turn first and begins the SQLite transaction after it.
 */
#include "geodatabase/store/write_turn.h"

#include <cstdio>
#include <future>
#include <memory>
#include <thread>

#include "base/deadline.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/work.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using namespace std::chrono_literals;

TEST(WriteTurn, IsOneForEachFileAndSkipsThoseWhoGaveUp) {
  WriteTurn writer, elsewhere, impatient, patient;
  ASSERT_TRUE(writer.Await("town", 0ms));
  EXPECT_TRUE(elsewhere.Await("county", 0ms));
  EXPECT_FALSE(impatient.Await("town", 1ms));

  auto waited = std::async(std::launch::async, [&] { return patient.Await("town", 5min); });
  writer.End();
  EXPECT_TRUE(waited.get());
  // The turn has passed to patient, past impatient who gave up, so the former writer is now
  // refused.
  EXPECT_FALSE(writer.Await("town", 0ms));
}

TEST(WriteTurn, LetsAnotherProgramInWhileTheLineNeverEmpties) {
  const TestGeodatabase data;
  const String file = data.Path();
  std::promise<void> begun;
  std::once_flag first;
  const auto writeUntil = [&](const std::stop_token& stop) {
    SqliteConnection connection;
    connection.Open(file, SqliteOpen::readWrite, 30'000);
    while (!stop.stop_requested()) {
      WriteTurn turn;
      ASSERT_TRUE(turn.Await(file, 30s));
      // Declared after the turn and thus destroyed before it: the transaction is over when the
      // next in line is let in.
      const SqliteTransaction transaction(connection);
      std::call_once(first, [&] { begun.set_value(); });
      std::this_thread::sleep_for(330ms);
    }
  };
  // What leaves a thread ends the whole program.
  const auto write = [&](std::stop_token stop) { EXPECT_OK(Guarded([&] { writeUntil(stop); })); };
  const std::jthread one(write), other(write);
  ASSERT_EQ(begun.get_future().wait_for(30s), std::future_status::ready);

  SqliteConnection outsider;
  outsider.Open(file, SqliteOpen::readWrite, 15'000);
  // Takes the lock without a turn, as another program would, and fails the test if it gets none
  // within 15 seconds.
  outsider.Execute("BEGIN IMMEDIATE; COMMIT");
}

TEST(WriteTurn, WhoeverWaitsInVainLearnsWhichProgramWrites) {
  const TestGeodatabase data;
  // With exec the shell becomes sqlite3, so the process that holds the lock bears that name.
  // Closing the pipe at the end of the test ends its input and with it the program.
  const std::unique_ptr<FILE, int (*)(FILE*)> program(popen(Format("exec sqlite3 '%s'", data.Path()).c_str(), "w"),
                                                      pclose);
  fputs(".timeout 9000\nBEGIN IMMEDIATE;\n", program.get());
  fflush(program.get());
  SqliteConnection probe;
  probe.Open(data.Path(), SqliteOpen::readWrite, 0);
  // Tries the lock without waiting and gives it back. The loop below goes on until the program has
  // it, since starting earlier would let the edit succeed.
  const auto isFree = [&] { return Succeeded(Guarded([&] { probe.Execute("BEGIN IMMEDIATE; ROLLBACK"); })); };
  while (isFree()) std::this_thread::sleep_for(10ms);

  const DeadlineScope limits({.lockMilliseconds = 50});
  // In the second round the edit also stands behind a turn of its own process, and the message
  // must still name the program outside.
  for (const bool isBehindAnother : {false, true}) {
    WriteTurn other;
    ASSERT_TRUE(!isBehindAnother || other.Await(data.Path(), 0ms));
    EditGuard edit(data.Get());
    EXPECT_EQ(Guarded([&] { edit.Start(); }), E_DATA_LOCKED);
    EXPECT_EQ(TakeErrorInfo().value_or(ErrorInfo()).description,
              "'sqlite3' is writing to the geodatabase. Try again later.");
  }
}

}  // namespace
}  // namespace kelvo::test
