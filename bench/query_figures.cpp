/*
 * Races queries through the hosted service against bare readers that produce the same answers from
 * the same file, and reports how many times longer the service takes. Large answers are compared
 * by processor time, small windows by elapsed time on one core, and several workers by throughput.
 * The head of a bare answer is taken from the service's own, so a race always begins with one
 * request to the service. The figure for attachments has no bare side and sets two requests to the
 * service against each other.
 */
#include <benchmark/benchmark.h>
#include <sched.h>

#include "bare/answers.h"
#include "figure.h"
#include "geodatabase/attachments.h"
#include "geodatabase/features.pb.h"
#include "hosted_service.h"
#include "site_file.h"

namespace kelvo::bench {
namespace {

constexpr int kQueryRows = 100'000;
constexpr char kEverything[] = R"({"where": "1=1", "outFields": "*"})";

// Made on first use and shared by the figures for points. They read the whole table, so the
// spatial index is left unfilled.
const SiteFile& Points() {
  static const SiteFile file(kQueryRows, {.fillsSpatialIndex = false});
  return file;
}

// A missing entity tag is compared as an empty one, so it differs from any tag that the bare side
// computed.
void RequireSameAnswer(const RestResponse& service, const bare::Answer& bare) {
  RequireSameBytes(service.body.Bytes(), bare.body);
  RequireSameBytes(Member<String>(service.properties, kRestEntityTag).value_or(""), bare.tag);
}

Reading RaceAnswers(benchmark::State& rounds, const std::function<RestResponse()>& service,
                    const std::function<bare::Answer()>& bare) {
  // The answers are compared once, ahead of the race and outside its times. A faster side that
  // writes something else would make the ratio worthless.
  const bare::Answer expected = bare();
  RequireSameAnswer(service(), expected);
  const Race race = RunInTurn(rounds, [&] { return ProcessorTime(service); }, [&] { return ProcessorTime(bare); });
  Reading reading = race.Ratio();
  // Both sides spend this time, which draws their ratio towards one. It is only told in the detail
  // and not taken off.
  const double tagging = ProcessorTime([&] { bare::EntityTag(expected.body); });
  reading.detail += Format(" (in both %s for the entity tag)", TimeText(tagging));
  return reading;
}

Reading PointsAsJson(benchmark::State& rounds) {
  const HostedService service(Points().Map());
  bare::Reader reader(Points().Path());
  const auto ask = [&] { return service.Ask("query", kEverything); };
  const String head = JsonHead(ask().body.Bytes());
  return RaceAnswers(rounds, ask, [&] { return reader.PointsAsJson(head); });
}

Reading PointsAsPbf(benchmark::State& rounds) {
  const HostedService service(Points().Map());
  bare::Reader reader(Points().Path());
  const auto ask = [&] { return service.Ask("query", kEverything, "pbf"); };
  String head;
  double resolution = 0;
  // With its features cleared, the answer serialises to just the head that the bare reader has to
  // write. The resolution is the first scale of the transform, from which the reader can compute
  // the same whole coordinates. If parsing fails, both keep their empty values.
  if (kelvoPBuffer::Answer answer; answer.ParseFromString(String(ask().body.Bytes()))) {
    answer.mutable_features()->clear_features();
    head = answer.features().SerializeAsString();
    resolution = answer.features().transform().scale().at(0);
  }
  return RaceAnswers(rounds, ask, [&] { return reader.PointsAsPbf(head, resolution); });
}

Reading ProjectedPolygons(benchmark::State& rounds) {
  const SiteFile file(kQueryRows, {.shapes = bare::Shapes::polygons, .fillsSpatialIndex = false});
  const HostedService service(file.Map());
  bare::Reader reader(file.Path());
  // The output reference makes the service project every polygon, and the comparison in
  // RaceAnswers holds the bare reader to the same coordinates.
  const auto ask = [&] { return service.Ask("query", R"({"where": "1=1", "outFields": "*", "outSR": 4326})"); };
  const String head = JsonHead(ask().body.Bytes());
  return RaceAnswers(rounds, ask, [&] { return reader.PolygonsAsJson(head); });
}

RestResponse AskWindow(const HostedService& service, int number) { return service.Ask("query", WindowQuery(number)); }

// Keeps this thread, and those that it starts meanwhile, on the core that it is on.
class OneCore {
 public:
  // Must be constructed before the service, because on Linux a new thread inherits the affinity of
  // the one that starts it. The old mask is read before the new one is set, so that the destructor
  // can put it back.
  OneCore() {
    cpu_set_t one{};
    CPU_SET(sched_getcpu(), &one);
    Require(sched_getaffinity(0, sizeof m_all, &m_all) == 0 && sched_setaffinity(0, sizeof one, &one) == 0,
            "The thread cannot be kept on one core.");
  }
  ~OneCore() { sched_setaffinity(0, sizeof m_all, &m_all); }

 private:
  cpu_set_t m_all{};
};

// No window is asked for twice. The service has one core, as the bare loop has: how long an idle one takes to wake is
// the machine's matter, and shows in the figures of the door.
Reading TimeOfWindow(benchmark::State& rounds, const Settings& properties) {
  // The warming asks for windows 0 to 2999, and a round then times 300 more.
  constexpr int kOfRound = 300, kWarming = 10 * kOfRound;
  const OneCore core;
  const HostedService service(MillionSites().Map(), 1, properties);
  bare::Reader reader(MillionSites().Path());
  const String head = JsonHead(AskWindow(service, 0).body.Bytes());
  // They also let both connections map the file's pages.
  for (int number = 0; number < kWarming; ++number) {
    // The warming is also the proof: all its windows are compared with the bare answer, body and
    // tag, and must hold 100 features.
    const bare::Answer expected = reader.PointsAsJson(head, WindowAt(number));
    Require(Occurrences(expected.body, "\"attributes\"") == 100, "A window does not hold 100 features.");
    RequireSameAnswer(AskWindow(service, number), expected);
  }
  // Gives either side a counter of its own that starts behind the warming and keeps its value
  // between rounds. Both thus ask for the same windows in the same order: 3000 to 3299, then 3300
  // to 3599.
  const auto timed = [](auto ask) {
    return [ask, number = kWarming]() mutable {
      std::vector<double> times;
      while (times.size() < kOfRound) times.push_back(WallTime([&] { ask(number++); }));
      // The median keeps a single stalled request from deciding the round.
      return Median(times);
    };
  };
  const Race race = RunInTurn(rounds, timed([&](int number) { AskWindow(service, number); }),
                              timed([&](int number) { reader.PointsAsJson(head, WindowAt(number)); }));
  return race.Ratio();
}

Reading Window(benchmark::State& rounds) { return TimeOfWindow(rounds, {}); }

// The cache is on but no window comes back, so this shows what looking in it and filling it add to
// a query.
Reading WindowMissingCache(benchmark::State& rounds) {
  return TimeOfWindow(rounds, {{"layerCache", R"([{"id": 0, "expiration": 600}])"}});
}

Reading EightWorkers(benchmark::State& rounds) {
  // More clients than workers, so that no worker waits for its next request.
  constexpr int kWorkers = 8, kClients = 16;
  // Both services read the same file and differ only in the number of workers.
  const HostedService one(MillionSites().Map(), 1), eight(MillionSites().Map(), kWorkers);
  const String head = JsonHead(AskWindow(one, 0).body.Bytes());
  // One reader for each bare thread, since the threads run at the same time and pick theirs by
  // number.
  std::vector<bare::Reader> readers;
  while (readers.size() < kWorkers) readers.emplace_back(MillionSites().Path());

  const auto ofService = [](const HostedService& service) {
    // The service with one worker gets all 16 clients too, so that both are measured under the
    // same load.
    return Throughput(kClients, [&](int, int window) { AskWindow(service, window); });
  };
  const auto ofBare = [&](int threads) {
    return Throughput(threads, [&](int thread, int window) { readers[thread].PointsAsJson(head, WindowAt(window)); });
  };
  // Starts the workers, and lets every connection map the file's pages.
  for (int round = 0; round < 15; ++round) ofService(eight), ofService(one), ofBare(kWorkers);
  // Either side is already a ratio, the throughput of eight over that of one. The figure is the
  // service's own gain; the bare gain only tells what the machine allows.
  const Race race = RunInTurn(
      rounds, [&] { return ofService(eight) / ofService(one); }, [&] { return ofBare(kWorkers) / ofBare(1); });
  return {race.service, Format("8 bare threads reach %.2f times one", race.bare)};
}

// Three files each for 10,000 wells.
Reading FilesByCondition(benchmark::State& rounds) {
  // The second statement joins all wells with the numbers 1 to 3, which makes 30,000 files.
  // Attachments must be enabled first, because that creates the table whose name the statement
  // needs.
  test::TestGeodatabase data;
  const auto wells = data.Create(test::Class("wells").Text("name"));
  const String files = data.EnableAttachments(wells)->GetTable()->Info()->name;
  data.Sql(
      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000) "
      "INSERT INTO wells(name) SELECT 'Well ' || i FROM n");
  data.Sql(Format(
      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3) INSERT INTO %s(name, content_type, "
      "parent_global_id, size, data) SELECT 'Photo ' || i, 'image/png', w.global_id, 3, x'010203' FROM wells w, n",
      QuoteName(files)));
  const String map = data.Folder() / "wells.map.json";
  WriteWholeFile(map, Format(R"({"kelvoMap": 1, "database": "%s", "tables": [
      {"id": 0, "name": "Wells", "source": "wells"}]})",
                             data.Path()));
  const HostedService service(map);
  // Both inputs mean well 7, so either answer must hold exactly its three photos.
  const auto ask = [&](const char* input) {
    return ProcessorTime([&] {
      const RestResponse answer = service.Ask("queryAttachments", input);
      Require(Occurrences(answer.body.Bytes(), "Photo ") == 3, answer.body.Bytes().substr(0, 300));
    });
  };
  // The side called bare is here the same request by id, so the ratio shows what finding the well
  // by a condition costs.
  const Race race = RunInTurn(
      rounds, [&] { return ask(R"({"definitionExpression": "object_id = 7"})"); },
      [&] { return ask(R"({"objectIds": "7"})"); });
  return {race.service / race.bare, Format("%s, against %s by id", TimeText(race.service), TimeText(race.bare))};
}

const Figures kQueryFigures = {
    {"query/points-json", Bound::atMost, 2, "times", PointsAsJson, 25},
    {"query/points-pbf", Bound::atMost, 2, "times", PointsAsPbf, 41},
    {"query/polygons-projected", Bound::atMost, 2, "times", ProjectedPolygons, 10},
    {"query/window", Bound::atMost, 2, "times", Window},
    {"query/window-cache-miss", Bound::atMost, 2, "times", WindowMissingCache},
    {"query/files-by-condition", Bound::atMost, 3, "times", FilesByCondition},
    {"query/eight-workers", Bound::atLeast, 5, "times", EightWorkers},
};

}  // namespace
}  // namespace kelvo::bench
