/*
 * Measures how fast the program takes in rows through its append job, compared with a plain insert
 * loop over the same rows. The short races repeat with 20,000 rows and a fresh target each time,
 * while the million-row runs happen once in RunMillions and serve four figures through
 * TheMillions. In both cases the stored contents are compared as well, so a speed counts only if
 * both sides hold the same rows.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <future>

#include "base/process.h"
#include "figure.h"
#include "memory_watch.h"
#include "site_file.h"
#include "support/running_program.h"

namespace kelvo::bench {
namespace {

// An upload and the append parameters that describe it. The upload's id is missing here, since it
// is known only after the file has been posted.
struct Source {
  test::FilePart file;
  test::Parameters parameters;
};

Source CsvOf(std::span<const bare::Site> sites) {
  String text = "x,y,name,category,note,rating,visitors,height,price,opened\n";
  for (const bare::Site& site : sites) {
    // The note is the one quoted column, with its own quotes doubled: say "hi" becomes "say
    // ""hi""". The other texts go in bare and so must hold no comma, quote or line break.
    text += Format("%.2f,%.2f,%s,%s,\"%s\",%d,%d,%.1f,%.2f,%s\n", site.x, site.y, site.name, site.category,
                   Replace(site.note, "\"", "\"\""), site.rating, site.visitors, site.height, site.price,
                   bare::DateText(site.opened));
  }
  const String places = Format(
      R"({"sourceSR": {"code": %d}, "coordinateFieldType": "XY", "longitudeFieldName": "x", "latitudeFieldName": "y"})",
      bare::kReference);
  return {{"file", "sites.csv", "", std::move(text)}, {{"appendUploadFormat", "csv"}, {"appendSourceInfo", places}}};
}

Source GeoPackageOf(int rows) {
  const SiteFile file(rows, {.fillsSpatialIndex = false});
  return {{"file", "sites.gpkg", "", file.Bytes()}, {{"appendUploadFormat", "filegdb"}, {"sourceTableName", "sites"}}};
}

struct Appended {
  double seconds = 0;
  int64_t peakMemory = 0;
};

// The program on an empty class.
class AppendTarget {
 public:
  // From the request to the job's end; the upload is left out.
  Appended Append(Source source, int rows) {
    // The source is taken by value because this id belongs to one upload on one program; a race
    // passes the same source again in every round.
    source.parameters.emplace_back("appendUploadId",
                                   m_client.PostFile("/uploads/upload", source.file).At("item/itemID"));
    Appended appended;
    test::HttpResult job;
    appended.seconds = WallTime([&] {
      const String url = m_client.Post("/layers/0/append", source.parameters).At("statusUrl");
      test::HttpClient web;
      // The wait comes before the first look, so even a job that is done at once is charged about
      // 10 ms. Memory is the largest of the readings taken after each poll.
      do {
        SleepFor(10);
        job = web.Get(url);
        appended.peakMemory = std::max(appended.peakMemory, MemoryOf(m_program.ProcessId()));
      } while (job.At("status") == "Pending" || job.At("status") == "InProgress");
    });
    Require(job.At("status") == "Completed" && job.At("recordCount") == std::to_string(rows), job.body);
    return appended;
  }

  String Content() const { return m_file.Content(); }

 private:
  // The order matters: the program is started with the file's map, and the client comes from the
  // program. They are destroyed in reverse.
  SiteFile m_file{0};
  test::RunningProgram m_program{{m_file.Map()}};
  test::HttpClient m_client = m_program.Service("sites");
};

// Opening the database is left out of the time, as starting the program is on the other side.
double BareSeconds(const SiteFile& file, std::span<const bare::Site> sites) {
  bare::Database database(file.Path());
  return WallTime([&] { bare::InsertSites(database, sites); });
}

// The speed is relative to the bare loop: 2 s there and 4 s in the program give 0.5.
Reading Speed(double seconds, double bareSeconds) {
  return {bareSeconds / seconds, Race{seconds, bareSeconds}.Ratio().detail};
}

constexpr int kOfRound = 20'000;

Reading RaceAppends(benchmark::State& rounds, const Source& source) {
  const std::vector<bare::Site> sites = bare::MakeSites(0, kOfRound);
  String appended, inserted;
  const auto append = [&] {
    AppendTarget target;
    const double seconds = target.Append(source, kOfRound).seconds;
    // One copy of the content is enough for the comparison. It is read after the time has been
    // taken, so it does not slow the figure.
    if (appended.empty()) appended = target.Content();
    return seconds;
  };
  const auto insert = [&] {
    const SiteFile file(0);
    const double seconds = BareSeconds(file, sites);
    if (inserted.empty()) inserted = file.Content();
    return seconds;
  };
  const Race race = RunInTurn(rounds, append, insert);
  Require(appended == inserted, "The two sides have stored different rows.");
  return Speed(race.service, race.bare);
}

Reading FromCsv(benchmark::State& rounds) { return RaceAppends(rounds, CsvOf(bare::MakeSites(0, kOfRound))); }

Reading FromGeoPackage(benchmark::State& rounds) { return RaceAppends(rounds, GeoPackageOf(kOfRound)); }

struct MillionRun {
  // With a tenth of the rows, and with all.
  Appended tenth, whole;
  String content;
};

MillionRun AppendMillion(Source tenth, Source whole) {
  // The tenth runs at the same time but on a program of its own, so the two memory readings come
  // from separate processes. If the larger run throws, the future's destructor still waits, and
  // `tenth` outlives it.
  auto first =
      std::async(std::launch::async, [&] { return AppendTarget().Append(std::move(tenth), bare::kSites / 10); });
  AppendTarget target;
  const Appended appended = target.Append(std::move(whole), bare::kSites);
  return {first.get(), appended, target.Content()};
}

struct Millions {
  MillionRun csv, geoPackage;
  double bareSeconds = 0;
};

// Ten rounds of these would take half an hour. They run once, and side by side so that all meet the same machine.
Millions RunMillions() {
  const std::vector<bare::Site> sites = bare::MakeSites(0, bare::kSites);
  Source csv = CsvOf(sites), csvTenth = CsvOf(std::span(sites).first(sites.size() / 10));
  Source geoPackage = GeoPackageOf(bare::kSites), geoPackageTenth = GeoPackageOf(bare::kSites / 10);
  auto ofCsv = std::async(std::launch::async, AppendMillion, std::move(csvTenth), std::move(csv));
  auto ofGeoPackage = std::async(std::launch::async, AppendMillion, std::move(geoPackageTenth), std::move(geoPackage));
  // For the figures that follow: it takes half a minute, which passes here anyway.
  const auto fixture = std::async(std::launch::async, MillionSites);
  const SiteFile file(0);
  // Timed on this thread before the futures are collected, so that the bare loop runs while the
  // appends are under way.
  const double bareSeconds = BareSeconds(file, sites);
  const String inserted = file.Content();
  const Millions millions = {ofCsv.get(), ofGeoPackage.get(), bareSeconds};
  Require(millions.csv.content == inserted && millions.geoPackage.content == inserted,
          "The sides have stored different rows.");
  return millions;
}

// The first figure to get here pays for the run; later ones find it in the static. The loop over
// the rounds must be entered at least once before the result is read.
const Millions& TheMillions(benchmark::State& rounds) {
  static std::optional<Millions> millions;
  for (auto round : rounds) {
    if (!millions) millions = RunMillions();
  }
  return *millions;
}

template <MillionRun Millions::* kRun>
Reading SpeedOfMillion(benchmark::State& rounds) {
  const Millions& millions = TheMillions(rounds);
  return Speed((millions.*kRun).whole.seconds, millions.bareSeconds);
}

template <MillionRun Millions::* kRun>
Reading MemoryOfMillion(benchmark::State& rounds) {
  const MillionRun& run = TheMillions(rounds).*kRun;
  // Ten times the rows should take hardly more memory: 120 MB against 100 MB gives 1.2, where the
  // table allows 1.5.
  const double whole = run.whole.peakMemory / kMegabyte, tenth = run.tenth.peakMemory / kMegabyte;
  return {whole / tenth, Format("%.0f MB for a million rows, %.0f MB for 100,000", whole, tenth)};
}

// Slightly above a third, so the program may take just under three times as long as the bare loop.
constexpr double kThird = 0.334;

const Figures kAppendFigures = {
    {"append/csv", Bound::atLeast, kThird, "speed", FromCsv, 10},
    {"append/gpkg", Bound::atLeast, kThird, "speed", FromGeoPackage, 10},
    {"append/million-csv", Bound::atLeast, kThird, "speed", SpeedOfMillion<&Millions::csv>, 1},
    {"append/million-gpkg", Bound::atLeast, kThird, "speed", SpeedOfMillion<&Millions::geoPackage>, 1},
    {"append/million-csv-memory", Bound::atMost, 1.5, "times", MemoryOfMillion<&Millions::csv>, 1},
    {"append/million-gpkg-memory", Bound::atMost, 1.5, "times", MemoryOfMillion<&Millions::geoPackage>, 1},
};

}  // namespace
}  // namespace kelvo::bench
