/*
 * Measures the program from outside, as a process of its own that HTTP clients talk to. The
 * figures cover the time from its start to the first right answer, requests lost under many
 * clients at once, growth of memory over a long mix of requests, and memory taken by one very
 * large answer. They check the answers as they go, so that a failing service cannot pass for a
 * fast or a thrifty one.
 */
#include <benchmark/benchmark.h>

#include <atomic>

#include "figure.h"
#include "memory_watch.h"
#include "site_file.h"
#include "support/running_program.h"

namespace kelvo::bench {
namespace {

using test::HttpClient;
using test::HttpResult;
using test::RunningProgram;

// Passes the result through, so that it can wrap a request in place; with another status the
// answer's body becomes the message.
HttpResult Succeeding(HttpResult result) {
  Require(result.status == 200, result.body);
  return result;
}

HttpResult AskForRow(HttpClient& client, int id) {
  return client.Get("/layers/0/query", {{"where", Format("object_id = %d", id)}, {"outFields", "*"}, {"f", "json"}});
}

Reading TimeToFirstAnswer(benchmark::State& rounds, const String& map, std::string_view name) {
  std::vector<double> times;
  for (auto round : rounds) {
    // Lives outside the timed function, so that stopping the program is not part of the time,
    // while starting it is.
    std::optional<RunningProgram> program;
    times.push_back(WallTime([&] {
      HttpClient client = program.emplace(std::vector{map}).Service(name);
      Require(AskForRow(client, 1).At("features/0/attributes/object_id") == "1", program->Log());
    }));
  }
  // The times are in seconds, the figure in milliseconds. The first time stands beside the median
  // because later starts may find the file already in the system's cache.
  return {Median(times) * 1e3, Format("the first time %s", TimeText(times.front()))};
}

Reading StartOnSample(benchmark::State& rounds) {
  const TempFolder folder;
  return TimeToFirstAnswer(rounds, CopySample(folder), "town");
}

Reading StartOnMillion(benchmark::State& rounds) { return TimeToFirstAnswer(rounds, MillionSites().Map(), "sites"); }

// Each request asks for a row of its own, so that an answer that went to the wrong client counts as lost.
Reading LostRequests(benchmark::State& rounds) {
  constexpr int kClients = 64, kOfClient = 30;
  const RunningProgram program({MillionSites().Map()});
  std::atomic<int> sent = 0, answered = 0;
  const auto ask = [&](int) {
    HttpClient client = program.Service("sites");
    for (int request = 0; request < kOfClient; ++request) {
      // The counter is shared by all clients and runs on through the rounds, so no id is asked for
      // twice. Row 5 holds the name 'Site 4', hence the id less one below.
      const int id = ++sent;
      answered += AskForRow(client, id).At("features/0/attributes/name") == Format("Site %d", id - 1);
    }
  };
  double seconds = 0;
  for (auto round : rounds) seconds += WallTime([&] { RunSideBySide(kClients, ask); });
  // What was sent but not answered with its own row is lost. One round sends 64 times 30, that is
  // 1920 requests.
  return {static_cast<double>(sent - answered), Format("of %d, %.0f in a second", sent.load(), sent / seconds)};
}

// No two queries are the same, so that whatever is kept for each text shows.
void SendMixedRequest(HttpClient& client, int number) {
  // From number 4 on the second condition excludes nothing and only makes the text a new one.
  const String where = Format("object_id < 4 AND object_id <> %d", number);
  // Of 1000 numbers in sequence, 2 edit a row, 50 ask for a description, 100 name a field that
  // does not exist and must get status 400, and the other 848 are queries.
  if (number % 500 == 0) {
    const String update = Format(R"([{"attributes": {"object_id": 1, "name": "Place %d"}}])", number);
    const HttpResult result = client.Post("/layers/0/applyEdits", {{"updates", update}, {"f", "json"}});
    Require(result.At("updateResults/0/success") == "true", result.body);
  } else if (number % 20 == 1) {
    Succeeding(client.Get(number % 40 == 1 ? "/" : "/layers/1", {{"f", "json"}}));
  } else if (number % 10 == 2) {
    const HttpResult result = client.Get("/layers/0/query", {{"where", Format("field%d = 1", number)}, {"f", "json"}});
    Require(result.status == 400, result.body);
  } else {
    const char* const formats[] = {"json", "pbf", "geojson"};
    // The remainders by 5 and by 3 are independent, so the queries come to pair all five layers
    // with all three formats.
    Succeeding(client.Get(Format("/layers/%d/query", number % 5),
                          {{"where", where}, {"outFields", "*"}, {"outSR", "4326"}, {"f", formats[number % 3]}}));
  }
}

Reading MemoryOverRequests(benchmark::State& rounds) {
  constexpr int kClients = 4, kOfRound = 10'000;
  const TempFolder folder;
  const RunningProgram program({CopySample(folder)});
  std::atomic<int> sent = 0;
  // A call sends 10,000 requests however many clients share them: 16 clients send 625 each, 4 send
  // 2500.
  const auto send = [&](int clients) {
    RunSideBySide(clients, [&](int) {
      HttpClient client = program.Service("town");
      for (int request = 0; request < kOfRound / clients; ++request) SendMixedRequest(client, sent++);
    });
  };
  // Starts all workers and fills their caches.
  send(4 * kClients);
  send(kClients);
  // Read only after a second warming with as many clients as the rounds have, so that what the
  // first requests leave behind does not count as growth.
  const int64_t before = MemoryOf(program.ProcessId());
  for (auto round : rounds) send(kClients);
  const int64_t growth = MemoryOf(program.ProcessId()) - before;
  // The count in the text is fixed and holds for ten rounds of kOfRound requests.
  return {growth / kMegabyte, Format("over 100,000 requests, from %.0f MB", before / kMegabyte)};
}

Reading MemoryOfAnswer(benchmark::State& rounds, const char* format) {
  const RunningProgram program({MillionSites().Map()});
  HttpClient client = program.Service("sites");
  // Asks for an uncompressed body, so that its size can be set against the memory.
  client.headers = {"Accept-Encoding: identity"};
  // A small request first, so that the service has answered once before the watch begins and the
  // growth belongs to the large answer.
  Succeeding(AskForRow(client, 1));
  const MemoryWatch watch(program.ProcessId());
  HttpResult answer;
  for (auto round : rounds) {
    answer = Succeeding(client.Get("/layers/0/query", {{"where", "1=1"}, {"outFields", "*"}, {"f", format}}));
  }
  // This also works for pbf, which stores text as plain bytes.
  Require(Occurrences(answer.body, "Site ") == bare::kSites, "The answer does not hold all features.");
  const auto size = static_cast<double>(answer.body.size());
  return {watch.Growth() / size, Format("of the answer's %.0f MB", size / kMegabyte)};
}

const Figures kProgramFigures = {
    {"program/start-sample", Bound::atMost, 300, "ms", StartOnSample},
    {"program/start-million", Bound::atMost, 300, "ms", StartOnMillion},
    {"program/64-clients", Bound::atMost, 0, "lost", LostRequests},
    {"program/memory-growth", Bound::atMost, 1, "MB", MemoryOverRequests, 10},
    {"program/million-json", Bound::atMost, 1.25, "times", [](auto& rounds) { return MemoryOfAnswer(rounds, "json"); },
     1},
    {"program/million-pbf", Bound::atMost, 1.25, "times", [](auto& rounds) { return MemoryOfAnswer(rounds, "pbf"); },
     1},
};

}  // namespace
}  // namespace kelvo::bench
