#pragma once

#include <functional>
#include <initializer_list>
#include <string_view>
#include <vector>

#include "base/text.h"

namespace benchmark {
class State;
}

// A figure is one number with a target. Whatever goes wrong while it is measured throws, and so fails it.
namespace kelvo::bench {

struct Reading {
  double value = 0;
  String detail;
};

enum class Bound { atMost, atLeast };

struct Figure {
  const char* name;
  Bound bound;
  double target;
  const char* unit;
  // Loops over the state, once for each round.
  Reading (*measure)(benchmark::State& rounds);
  int rounds = 11;
};

// For a static object: enters the figures of a file.
struct Figures {
  Figures(std::initializer_list<Figure> figures);
};

// Measures those that the command line selects and prints the table. False when one missed or failed.
bool MeasureFigures();

using Work = std::function<void()>;

// In seconds. The processor's time is that of all threads, and hardly feels other programs on the machine.
double ProcessorTime(const Work& work);
double WallTime(const Work& work);
double Median(std::vector<double> values);

// The medians of the two sides.
struct Race {
  double service = 0;
  double bare = 0;

  Reading Ratio() const;
};

// Each side gives what it measured. They take turns, so that both meet the same machine.
Race RunInTurn(benchmark::State& rounds, const std::function<double()>& service, const std::function<double()>& bare);

// Calls `work` with each number below `threads`, on a thread of its own, and waits. Throws what one of them threw.
void RunSideBySide(int threads, const std::function<void(int thread)>& work);

// Calls in a second, when that many threads make them without pause. They are numbered from 0.
double Throughput(int threads, const std::function<void(int thread, int call)>& call);

size_t Occurrences(std::string_view text, std::string_view piece);
// "41.2 ms"
String TimeText(double seconds);

void Require(bool holds, std::string_view complaint);
// Tells where they part.
void RequireSameBytes(std::string_view service, std::string_view bare);

}  // namespace kelvo::bench
