// A layer's query through the whole service, beside bare loops over SQLite that write the same features.

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <charconv>
#include <cmath>
#include <cstring>

#include "base/sqlite.h"
#include "geodatabase/work.h"
#include "host/container.h"
#include "module/class_identity.h"
#include "sql/conversions.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

// The points fill 250 rows of 400, an area of about 4000 by 2500 metres.
constexpr int kPoints = 100'000, kPointsInRow = 400;
constexpr char kType[] = "Orvane";
constexpr char kEverything[] = R"({"where": "1=1", "outFields": "*"})";

// Points 10 m apart with ten fields. The service "cached" keeps its answers, "plain" does not.
class Town {
 public:
  // Built on first use and shared by all benchmarks and their threads; the language lets one
  // thread build it while the others wait.
  static Town& Get() {
    static Town town;
    return town;
  }

  // Any status but 200 is thrown with the answer's body as its message, so that a benchmark cannot
  // time refusals.
  Variant Ask(std::string_view service, std::string_view input, std::string_view format) {
    RestResponse response;
    Must(m_container->Handle(service, kType, {{}, "layers/0", "query", input, format}, nullptr, &response));
    if (response.Status() != 200) throw std::runtime_error(String(response.body.Bytes()));
    return response.body;
  }

  // Calls `write` for each row.
  void Scan(const auto& write) {
    // The columns must stand in the order of kColumns, with the shape behind them, because the
    // writers find values by position alone.
    SqliteStatement rows;
    Must(
        m_bare.Prepare("SELECT object_id, name, street, kind, number, floors, height, worth, built, global_id, shape "
                       "FROM places",
                       &rows));
    while (sqlite3_step(rows.Handle()) == SQLITE_ROW) write(rows.Handle());
  }

 private:
  // The order matters: the table must be filled and committed before the bare connection opens the
  // file for reading, and the map file must exist before the container starts a service on it.
  Town() {
    SetLogLevel(kLogDegraded);
    Fill();
    Must(m_bare.Open(m_data.Path(), SqliteOpen::readOnly));
    // Lets SQLite read the file through a memory map of up to almost 2 GiB, instead of copying its
    // pages into a cache of its own.
    Must(m_bare.Execute("PRAGMA mmap_size = 2147418112"));

    const String map = m_data.Folder() / "town.map.json";
    // The record limit equals the number of points, so that one answer can hold them all, as the
    // bare loops do.
    Must(WriteWholeFile(map, Format(R"({"kelvoMap": 1, "database": "%s", "maxRecordCount": %d,
        "layers": [{"id": 0, "source": "places"}]})",
                                    m_data.Path(), kPoints)));
    HostConfiguration host;
    host.state = m_data.Folder() / "state";
    host.extensionTypes = {{.name = kType, .classId = orvane::kGraphicOrvaneClass.id}};
    ServiceDefinition service = {.name = "plain", .map = map, .extensions = {{kType, "Query"}}};
    service.workers = 8;
    host.services.push_back(service);
    // The definition was copied into the list, so it can be changed and added again. The two
    // services differ only in name and in this cache.
    service.name = "cached";
    service.properties = {{"layerCache", R"([{"id": 0, "expiration": 600}])"}};
    host.services.push_back(service);
    Must(Container::Start(host, &m_container));
  }

  void Fill() {
    const auto places = m_data.Create(Class("places")
                                          .Points()
                                          .Text("name")
                                          .Text("street")
                                          .Text("kind")
                                          .Integer("number")
                                          .Integer("floors")
                                          .Double("height")
                                          .Double("worth")
                                          .Date("built"));
    // All points go into one edit session, which is committed once at the end.
    EditGuard edit(m_data.Get());
    Must(edit.Start());
    for (int i = 0; i < kPoints; ++i) {
      // Point 805 is the sixth of the third row and lies at 50.125, 20.375. Eighths have an exact
      // binary form, so these coordinates are stored without rounding.
      Insert(places, {{"name", Format("Place number %d", i)},
                      {"street", Format("Street %d", i / 50)},
                      {"kind", "house"},
                      {"number", i},
                      {"floors", i % 7},
                      {"height", 3.25 + i % 40},
                      {"worth", i * 1.37 + 0.001},
                      {"built", Variant::FromDate(30000 + i % 9000)},
                      {"shape", Point(i % kPointsInRow * 10 + 0.125, i / kPointsInRow * 10 + 0.375)}});
    }
    Must(edit.Commit());
  }

  // Members are destroyed from the last to the first: the container and the connection go before
  // the geodatabase whose file they use.
  TestGeodatabase m_data;
  SqliteConnection m_bare;
  std::unique_ptr<Container> m_container;
};

enum class Kind { Integer, Number, Text, Date };
// The index of an entry is also its column in the statement of Scan. The key holds all the JSON
// between the previous value and this one, so the first also opens the feature. AppendPbf uses the
// kinds only.
constexpr std::pair<std::string_view, Kind> kColumns[] = {{R"({"attributes":{"object_id":)", Kind::Integer},
                                                          {R"(,"name":)", Kind::Text},
                                                          {R"(,"street":)", Kind::Text},
                                                          {R"(,"kind":)", Kind::Text},
                                                          {R"(,"number":)", Kind::Integer},
                                                          {R"(,"floors":)", Kind::Integer},
                                                          {R"(,"height":)", Kind::Number},
                                                          {R"(,"worth":)", Kind::Number},
                                                          {R"(,"built":)", Kind::Date},
                                                          {R"(,"global_id":)", Kind::Text}};

// The text must be fetched before its length, since fetching it may convert the value and so
// change the number of bytes. The view points into SQLite's memory and holds only until the
// statement steps on.
std::string_view TextAt(sqlite3_stmt* row, int column) {
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(row, column));
  return {text, static_cast<size_t>(sqlite3_column_bytes(row, column))};
}

Moment MomentAt(sqlite3_stmt* row, int column) {
  Moment moment = 0;
  ParseStoredDate(TextAt(row, column), &moment);
  return moment;
}

// A stored point ends in its two coordinates.
std::array<double, 2> PointOf(sqlite3_stmt* row) {
  const int column = std::size(kColumns);
  const auto* stored = static_cast<const char*>(sqlite3_column_blob(row, column));
  std::array<double, 2> point;
  // Counted back from the end, so the length of what precedes the coordinates does not matter.
  // Copied, because a blob need not be aligned for doubles.
  std::memcpy(point.data(), stored + sqlite3_column_bytes(row, column) - sizeof point, sizeof point);
  return point;
}

// For a double this writes the shortest digits that read back as the same value. These take at
// most 24 characters and a 64-bit integer at most 20, so the buffer suffices.
void AppendNumber(auto number, String& out) {
  char digits[32];
  out.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
}

// Text goes out without escaping, which is right only while the rows from Fill hold no quotes,
// backslashes or control characters. The comma before a feature depends on whether anything has
// been written, so the text must start empty.
void AppendJson(sqlite3_stmt* row, String& out) {
  if (!out.empty()) out += ',';
  for (int column = 0; const auto& [key, kind] : kColumns) {
    out += key;
    if (kind == Kind::Text) {
      (out += '"').append(TextAt(row, column)) += '"';
    } else if (kind == Kind::Number) {
      AppendNumber(sqlite3_column_double(row, column), out);
    } else {
      AppendNumber(kind == Kind::Date ? MomentAt(row, column) : sqlite3_column_int64(row, column), out);
    }
    ++column;
  }
  const auto [x, y] = PointOf(row);
  // The argument is evaluated before the call, so the key is in the text by the time the number is
  // added.
  AppendNumber(x, out += R"(},"geometry":{"type":"Point","coordinates":[)");
  AppendNumber(y, out += ',');
  out += "]}}";
}

// Seven bits to a byte, the lowest first, with the top bit set on all bytes but the last: 300
// becomes AC 02. The cast drops the higher bits that the loop has yet to write.
void AppendVarint(uint64_t number, String& out) {
  for (; number >= 0x80; number >>= 7) out += static_cast<char>(number | 0x80);
  out += static_cast<char>(number);
}

// Folds the sign into the lowest bit, so that small negative numbers stay short: 0, -1, 1, -2
// become 0, 1, 2, 3. The right shift gives all ones for a negative number and zero otherwise.
void AppendSigned(int64_t number, String& out) {
  AppendVarint(static_cast<uint64_t>(number) << 1 ^ (number >> 63), out);
}

// Writes the body straight into the output and sets its length afterwards. One byte is kept free
// for the length; from 128 bytes on a second is inserted, so a body of 200 gets C8 01. Two bytes
// reach to 16,383, which a body must not exceed. Positions are kept as indexes, because the string
// may move as it grows; an insertion by a nested message lies behind the outer start and leaves it
// valid.
void AppendMessage(char tag, String& out, const auto& appendBody) {
  (out += tag) += '\0';
  const size_t start = out.size();
  appendBody();
  const size_t size = out.size() - start;
  out[start - 1] = static_cast<char>(size < 0x80 ? size : size | 0x80);
  if (size >= 0x80) out.insert(start, 1, static_cast<char>(size >> 7));
}

// The byte before a value is its protobuf tag, the field number times eight plus the wire type:
// 0x19 is field 3 with eight fixed bytes, 0x28 field 5 and 0x10 field 2 as varints. The double is
// copied as it lies in memory, which is protobuf's order on a little-endian machine.
void AppendPbfValue(sqlite3_stmt* row, int column, String& out) {
  const Kind kind = kColumns[column].second;
  if (kind == Kind::Text) {
    AppendMessage(0x0A, out, [&] { out += TextAt(row, column); });
  } else if (kind == Kind::Number) {
    const double number = sqlite3_column_double(row, column);
    (out += '\x19').append(reinterpret_cast<const char*>(&number), sizeof number);
  } else if (kind == Kind::Date) {
    AppendSigned(MomentAt(row, column), out += '\x28');
  } else {
    AppendSigned(sqlite3_column_int64(row, column), out += '\x10');
  }
}

void AppendPbf(sqlite3_stmt* row, String& out) {
  // Static, so the reference is looked up once and not for every row.
  static const double resolution = Reference()->Tolerance().xyResolution;
  AppendMessage(0x4A, out, [&] {
    for (int column = 0; column < std::ssize(kColumns); ++column) {
      AppendMessage(0x0A, out, [&] { AppendPbfValue(row, column, out); });
    }
    AppendMessage(0x12, out, [&] {
      AppendMessage(0x1A, out += "\x08\x01", [&] {
        // Coordinates are sent as whole multiples of the resolution. With a resolution of 0.001,
        // for example, 50.125 would go out as 50125.
        for (const double coordinate : PointOf(row)) AppendSigned(std::llround(coordinate / resolution), out);
      });
    });
  });
}

// The writer is a template argument, so the compiler knows the function it calls for each row. The
// result holds the features alone, without what surrounds them in an answer.
template <auto append>
String BareFeatures() {
  String out;
  Town::Get().Scan([&](sqlite3_stmt* row) { append(row, out); });
  return out;
}

// Without an entity tag, which the service computes on top.
void BareLoop(benchmark::State& state, const char* format, String (*write)()) {
  // Before any timing, the bare features must occur in the service's answer byte for byte and in
  // one piece. Searching is enough, as the answer has a head and an end around them.
  if (Town::Get().Ask("plain", kEverything, format).Bytes().find(write()) == std::string_view::npos) {
    return state.SkipWithError("The bare loop writes other features than the service.");
  }
  for (auto _ : state) benchmark::DoNotOptimize(write());
}

void AllPoints(benchmark::State& state, const char* format) {
  Town& town = Town::Get();
  for (auto _ : state) benchmark::DoNotOptimize(town.Ask("plain", kEverything, format));
}

// 100 points. A window that moves is never in the cache.
void Window(benchmark::State& state, const char* service, bool moves) {
  // Shared by the threads and by all runs of this function, so a window that one benchmark has
  // used does not come back in another.
  static std::atomic<int64_t> requests = 0;
  Town& town = Town::Get();
  for (auto _ : state) {
    // A step of 1e-8 is the smallest that the eight decimals of the text can show. The points
    // nearest to the western edge lie at 1000.125, so the window keeps its 100 points for the
    // first 12.5 million requests.
    const double west = 1000 + (moves ? static_cast<double>(++requests) * 1e-8 : 0);
    const String input = Format(R"({"geometry": "%.8f,1000,1099,1099", "outFields": "*"})", west);
    benchmark::DoNotOptimize(town.Ask(service, input, "json"));
  }
  // Adds the rate of queries to the report, which makes the runs with one thread and with eight
  // comparable.
  state.SetItemsProcessed(state.iterations());
}

// Elapsed time is used, because the processor time of the calling thread would leave out work done
// on other threads.
void InMilliseconds(benchmark::internal::Benchmark* run) { run->Unit(benchmark::kMillisecond)->UseRealTime(); }

BENCHMARK_CAPTURE(BareLoop, json, "json", BareFeatures<AppendJson>)->Apply(InMilliseconds);
BENCHMARK_CAPTURE(AllPoints, json, "json")->Apply(InMilliseconds);
BENCHMARK_CAPTURE(BareLoop, pbf, "pbf", BareFeatures<AppendPbf>)->Apply(InMilliseconds);
BENCHMARK_CAPTURE(AllPoints, pbf, "pbf")->Apply(InMilliseconds);
BENCHMARK_CAPTURE(Window, no_cache, "plain", true)->Apply(InMilliseconds)->Threads(1)->Threads(8);
BENCHMARK_CAPTURE(Window, cache_miss, "cached", true)->Apply(InMilliseconds)->Threads(1)->Threads(8);
BENCHMARK_CAPTURE(Window, cache_hit, "cached", false)->Apply(InMilliseconds)->Threads(1)->Threads(8);

}  // namespace
}  // namespace kelvo::test
