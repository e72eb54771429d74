// What GDAL reads in an export of random rows is what it reads in their own file.

#include <random>

#include "exports.h"
#include "support/land.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

class RandomRows {
 public:
  explicit RandomRows(const TestGeodatabase& data) : m_table(data.Open("land")) {
    for (int i = 0; i < 40; ++i) {
      const auto orNothing = [&](const Variant& value) { return Below(8) ? value : Variant::Null(); };
      Insert(m_table, {{"n", orNothing(Below(2'000'000) - 1'000'000)},
                       {"size", orNothing(std::ldexp(Below(1'000'000) - 500'000, Below(40) - 20))},
                       {"label", orNothing(SomeText())},
                       {"shape", SomeIslands()}});
    }
  }

 private:
  int Below(int end) { return static_cast<int>(m_random() % end); }

  // Between brackets, since some formats do without blanks at the ends.
  String SomeText() {
    constexpr const char* kPieces[] = {"a",  "ä",  "😀",    "\"",  "'",  ",",   ";",  "\n", "\t", " ",
                                       "<b", "/>", "&amp;", "]]>", "\\", "%41", "\r", "=1", "#",  "null"};
    String text = "[";
    for (int left = Below(14); left > 0; --left) text += kPieces[Below(std::size(kPieces))];
    return text + "]";
  }

  // One or two on a grid of quarters, each with up to two lakes.
  Variant SomeIslands() {
    Shape islands;
    for (int part = Below(2); part >= 0; --part) {
      const double x = 20 * part - 10, y = Below(40) - 20, right = x + 8 + Below(40) / 4.0,
                   top = y + 8 + Below(40) / 4.0;
      std::vector<Vertices> rings = {{{x, y}, {right, y}, {right, top}, {x, top}}};
      for (int lake = Below(3); lake > 0; --lake) {
        const double west = x + 4 * lake - 3, south = y + 1 + Below(4) / 4.0;
        rings.push_back({{west, south}, {west + 2, south + 1}, {west + 1, south + 3}});
      }
      const Shape island = ShapeOf(Polygon(rings));
      islands.IsEmpty() ? void(islands = island) : islands.AddPart(island);
    }
    return AsValue(islands);
  }

  std::mt19937 m_random{Seed(1)};
  ComPtr<ITable> m_table;
};

// Of a multipolygon and of its only polygon the text is the same.
String WithoutMulti(String row) {
  for (const auto& [multi, single] : {std::pair("MULTIPOLYGON", "POLYGON"), {"(((", "(("}, {")))", "))"}})
    row = Replace(row, multi, single);
  return row;
}

TEST(RandomExports, AreReadAsTheirRowsAre) {
  TestGeodatabase data;
  data.Create(Class("land").Polygons(kWgs84).Integer("n").Double("size").Text("label", 200));
  const RandomRows random(data);
  ExportService service(data);
  const char* const fields = "n,size,label,shape";
  const std::vector<String> rows = ReadBack(data.Path(), fields);
  for (const char* format : {"geojson", "kml", "shapefile"}) {
    const std::vector<String> exported = ReadBack(service.Export(format), fields);
    ASSERT_EQ(exported.size(), rows.size()) << format;
    for (size_t i = 1; i < rows.size(); ++i) ASSERT_EQ(WithoutMulti(exported[i]), WithoutMulti(rows[i])) << format;
  }
}

}  // namespace
}  // namespace kelvo::test
