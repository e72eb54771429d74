#pragma once

#include <functional>

#include "support/running_program.h"

// Killing the program inside its writers. The test's own process must not have the data file open meanwhile (see
// UnopenedCopy), or looking at the file's locks would drop its own.
namespace kelvo::test {

// Whether another process is inside a write transaction on the file.
bool IsBeingWritten(const String& file);

// One piece of work, done again and again.
struct KilledWork {
  String file;
  // Of the program; the file alone when empty.
  std::vector<String> arguments = {};
  // Gives the work something new to do. Called before the first try and after each that was stored.
  std::function<void(const RunningProgram&)> ready;
  // Runs in a thread of its own until it is answered (a job: until it has ended). The client's exception ends it.
  std::function<void(const RunningProgram&)> work;
  // After the restart: whether the work is stored. It fails the test when it finds a part of it.
  std::function<bool(const RunningProgram&)> judge;
  // For work that holds no write lock: whether it is going on.
  std::function<bool()> isInside = {};
};

// Starts the program, lets the work write for a random part of the time that it takes, kills, starts again and judges,
// until that many kills have fallen inside the work and one at least has undone the work. The worker that
// runs a job is killed too. Work that was answered must be stored.
void KillInside(const KilledWork& victim, int kills);

}  // namespace kelvo::test
