#include <benchmark/benchmark.h>

#include "figure.h"

int main(int count, char** arguments) {
  benchmark::Initialize(&count, arguments);
  if (benchmark::ReportUnrecognizedArguments(count, arguments)) return 2;
  return kelvo::bench::MeasureFigures() ? 0 : 1;
}
