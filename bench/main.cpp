#include <benchmark/benchmark.h>

#include "base/large_text.h"
#include "figure.h"

int main(int count, char** arguments) {
  // As in the program, for both sides of each figure.
  kelvo::GiveLargeBlocksBack();
  benchmark::Initialize(&count, arguments);
  if (benchmark::ReportUnrecognizedArguments(count, arguments)) return 2;
  return kelvo::bench::MeasureFigures() ? 0 : 1;
}
