/*
 * Compares the service's createReplica exports with ogr2ogr, and watches how much memory the
 * exports take. Each speed figure lets the service and the tool export the same sites in turn and
 * gives the ratio of their median wall times, so that a target of 1 means no slower than the tool.
 * The memory figure runs the five formats one after another, each on a new service, and keeps the
 * largest growth. A failed answer or a failed tool throws, and so fails its figure.
 */
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <unistd.h>

#include "figure.h"
#include "hosted_service.h"
#include "memory_watch.h"
#include "site_file.h"
#include "support/gdal.h"

namespace kelvo::bench {
namespace {

// How ogr2ogr makes the like of an export: packed where ours is, with the points, and in the same reference.
struct Rival {
  const char* format;
  // "%s" is a folder.
  const char* target;
  const char* options;
};

constexpr Rival kCsv{"csv", "%s/sites.csv", "-lco GEOMETRY=AS_XY"};
constexpr Rival kExcel{"excel", "%s/sites.xlsx", ""};
constexpr Rival kGeoJson{"geojson", "%s/sites.geojson", ""};
// Its other driver, which writes ".kmz" itself, holds all rows in memory and is slower.
constexpr Rival kKml{"kml", "/vsizip/%s/sites.zip/doc.kml", "-f KML"};
// The ending ".shp.zip" makes GDAL pack the parts of the shapefile into one archive.
constexpr Rival kShapefile{"shapefile", "%s/sites.shp.zip", ""};

void Export(const HostedService& service, const char* format) {
  service.AskRoot("createReplica", Format(R"({"layers": "0", "syncModel": "none", "dataFormat": "%s",
                                              "layerQueries": {"0": {"queryOption": "all"}}})",
                                          format));
}

double TimeOfRival(const Rival& rival) {
  const TempFolder folder;
  std::vector<String> command = Split(Format("ogr2ogr %s", rival.options), " ");
  // ogr2ogr wants the target first, then the source, then the layer to copy.
  command.insert(command.end(), {Format(rival.target, folder.Path().native()), MillionSites().Path(), "sites"});
  test::ToolResult result;
  const double seconds = WallTime([&] { result = test::RunTool(command); });
  Require(result.exitCode == 0, result.errors);
  return seconds;
}

// The rival is a template argument because Figure::measure is a plain function pointer, so a
// lambda that captured it would not fit.
template <const Rival& kRival>
Reading AgainstOgr2ogr(benchmark::State& rounds) {
  const auto ours = [] {
    // One for each round: its files go with it.
    const HostedService service(MillionSites().Map());
    // Starting the service stays outside the clock.
    return WallTime([&] { Export(service, kRival.format); });
  };
  return RunInTurn(rounds, ours, [] { return TimeOfRival(kRival); }).Ratio();
}

// The greatest growth among the formats.
Reading Memory(benchmark::State& rounds) {
  Reading reading;
  for ([[maybe_unused]] auto round : rounds) {
    for (const Rival& rival : {kCsv, kExcel, kGeoJson, kKml, kShapefile}) {
      const HostedService service(MillionSites().Map());
      // Gives free heap pages back first. Otherwise an export could fill pages left by the format
      // before it, and its growth would look too small.
      malloc_trim(0);
      // Made after the service, so that what the service holds at rest belongs to the start and
      // not to the growth.
      const MemoryWatch watch(getpid());
      Export(service, rival.format);
      const double growth = static_cast<double>(watch.Growth()) / kMegabyte;
      reading.value = std::max(reading.value, growth);
      reading.detail += Format("%s %.0f MB  ", rival.format, growth);
    }
  }
  return reading;
}

const Figures kExportFigures{{"export/million-csv", Bound::atMost, 1, "times", AgainstOgr2ogr<kCsv>, 1},
                             {"export/million-excel", Bound::atMost, 1, "times", AgainstOgr2ogr<kExcel>, 1},
                             {"export/million-geojson", Bound::atMost, 1, "times", AgainstOgr2ogr<kGeoJson>, 1},
                             {"export/million-kml", Bound::atMost, 1, "times", AgainstOgr2ogr<kKml>, 1},
                             {"export/million-shapefile", Bound::atMost, 1, "times", AgainstOgr2ogr<kShapefile>, 1},
                             {"export/million-memory", Bound::atMost, 64, "MB", Memory, 1}};

}  // namespace
}  // namespace kelvo::bench
