// Windows of a map over HTTP, against a server that knows nothing else.

#include <benchmark/benchmark.h>

#include "bare/http.h"
#include "figure.h"
#include "site_file.h"
#include "support/running_program.h"

namespace kelvo::bench {
namespace {

String WindowAddress(int number) {
  const auto [west, south, east, north] = WindowAt(number);
  return Format("/rest/services/sites/Orvane/0/query?f=json&outFields=*&geometry=%.0f,%.0f,%.0f,%.0f", west, south,
                east, north);
}

std::vector<bare::Client> Connect(int port, int count, bool takesGzip) {
  std::vector<bare::Client> clients;
  while (std::ssize(clients) < count) clients.emplace_back(port, takesGzip);
  return clients;
}

// The program as it is started without a word, so with its line in the log for each request.
Reading WindowsOverHttp(benchmark::State& rounds, int clients, bool takesGzip) {
  constexpr int kWarmingRounds = 10;
  const test::RunningProgram program({MillionSites().Map()});
  const String head = JsonHead(bare::Client(program.Port(), false).Get(WindowAddress(0)));
  const bare::WindowServer server(MillionSites().Path(), head, clients);
  auto ofProgram = Connect(program.Port(), clients, takesGzip), ofBare = Connect(server.Port(), clients, takesGzip);
  RequireSameBytes(ofProgram[0].Get(WindowAddress(1)), ofBare[0].Get(WindowAddress(1)));

  const auto timeOfWindow = [&](std::vector<bare::Client>& asking) {
    return 1 / Throughput(clients, [&](int thread, int window) { asking[thread].Get(WindowAddress(window)); });
  };
  // Starts the workers, and lets every connection map the file's pages.
  for (int round = 0; round < kWarmingRounds; ++round) timeOfWindow(ofProgram), timeOfWindow(ofBare);
  const Race race = RunInTurn(rounds, [&] { return timeOfWindow(ofProgram); }, [&] { return timeOfWindow(ofBare); });
  return {race.service / race.bare, Format("%.0f windows in a second, bare %.0f", 1 / race.service, 1 / race.bare)};
}

const Figures kDoorFigures = {
    {"door/window", Bound::atMost, 2, "times", [](auto& rounds) { return WindowsOverHttp(rounds, 1, false); }},
    {"door/16-clients", Bound::atMost, 2, "times", [](auto& rounds) { return WindowsOverHttp(rounds, 16, false); }},
    {"door/16-clients-gzip", Bound::atMost, 2, "times", [](auto& rounds) { return WindowsOverHttp(rounds, 16, true); }},
};

}  // namespace
}  // namespace kelvo::bench
