#include <benchmark/benchmark.h>

#include "base/log.h"
#include "figure.h"

int main(int count, char** arguments) {
  benchmark::Initialize(&count, arguments);
  if (benchmark::ReportUnrecognizedArguments(count, arguments)) return 2;
  // The lines are made as in the program, so that their cost counts.
  kelvo::SetLogSink([](std::string_view) {});
  return kelvo::bench::MeasureFigures() ? 0 : 1;
}
