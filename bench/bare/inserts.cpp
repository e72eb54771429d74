/*
 * Stores sites as rows whose shapes are GeoPackage blobs: a header that begins with "GP", then the
 * geometry as well-known binary. InsertSites opens one transaction, and for each site refills the
 * same strings, binds them to the one statement, steps it and resets it. The commit comes last,
 * together with the clearing of the busy mark.
 */
#include "bare/inserts.h"

#include <cmath>
#include <numbers>
#include <random>

namespace bare {
namespace {

constexpr uint32_t kVertices = 20;
constexpr uint8_t kLittleEndian = 1, kWithEnvelope = 2;
constexpr uint32_t kPoint = 1, kPolygon = 3, kMultiPolygon = 6;

// Appends the values as they lie in memory, so the little-endian flag holds only on a
// little-endian machine.
template <class... Values>
void Put(std::string* bytes, const Values&... values) {
  (bytes->append(reinterpret_cast<const char*>(&values), sizeof values), ...);
}

void WritePoint(const Site& site, std::string* bytes) {
  // The literal "GP" is an array of three bytes, and its closing zero serves as the header's
  // version byte.
  Put(bytes, "GP", kLittleEndian, kReference, kLittleEndian, kPoint, site.x, site.y);
}

void WritePolygon(const Site& site, std::string* bytes) {
  constexpr double kRadius = 9;
  Put(bytes, "GP", uint8_t{kLittleEndian | kWithEnvelope}, kReference);
  // The envelope's order is both x, then both y, unlike that of a window.
  Put(bytes, site.x - kRadius, site.x + kRadius, site.y - kRadius, site.y + kRadius);
  Put(bytes, kLittleEndian, kMultiPolygon, uint32_t{1}, kLittleEndian, kPolygon, uint32_t{1}, kVertices + 1);
  for (uint32_t vertex = 0; vertex <= kVertices; ++vertex) {
    // The remainder gives vertex 20 the angle of vertex 0, so the ring closes on exactly equal
    // coordinates. The sine of a full turn would not come out as exactly 0.
    const double angle = 2 * std::numbers::pi * (vertex % kVertices) / kVertices;
    Put(bytes, site.x + kRadius * std::cos(angle), site.y + kRadius * std::sin(angle));
  }
}

void WriteGlobalId(std::mt19937_64& random, std::string* text) {
  *text = "{xxxxxxxx-xxxx-4xxx-8xxx-xxxxxxxxxxxx}";
  uint64_t bits = 0;
  for (size_t i = 0; i < text->size(); ++i, bits >>= 4) {
    // A number of 64 bits lasts for 16 characters, as the fixed ones use up four bits too. The
    // text has 38, so it draws at 0, 16 and 32.
    if (i % 16 == 0) bits = random();
    if ((*text)[i] == 'x') (*text)[i] = "0123456789ABCDEF"[bits & 15];
  }
}

}  // namespace

void InsertSites(Database& database, std::span<const Site> sites, Shapes shapes) {
  // One moment for all rows, as in a unit of work; else the history's trigger would wind the clock for each.
  database.Execute("BEGIN IMMEDIATE; UPDATE kelvo_geodatabase SET last_moment = last_moment + 1, busy = 1");
  const Statement statement = database.Prepare(
      "INSERT INTO sites(shape, name, category, note, rating, visitors, height, price, opened, global_id) "
      "VALUES(?, ?, ?, ?, ?, ?, ?, ?, ?, ?)");
  sqlite3_stmt* const insert = statement.get();
  const auto bindText = [&](int parameter, const std::string& text) {
    // SQLITE_STATIC means that SQLite makes no copy: the text must stay unchanged until the step
    // is done. Therefore shape, opened and globalId live outside the loop.
    sqlite3_bind_text(insert, parameter, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
  };
  std::mt19937_64 random(std::random_device{}());
  std::string shape, opened, globalId;
  for (const Site& site : sites) {
    shape.clear();
    (shapes == Shapes::points ? WritePoint : WritePolygon)(site, &shape);
    opened = DateText(site.opened);
    WriteGlobalId(random, &globalId);
    sqlite3_bind_blob(insert, 1, shape.data(), static_cast<int>(shape.size()), SQLITE_STATIC);
    bindText(2, site.name);
    bindText(3, site.category);
    bindText(4, site.note);
    sqlite3_bind_int64(insert, 5, site.rating);
    sqlite3_bind_int64(insert, 6, site.visitors);
    sqlite3_bind_double(insert, 7, site.height);
    sqlite3_bind_double(insert, 8, site.price);
    bindText(9, opened);
    bindText(10, globalId);
    database.Check(sqlite3_step(insert));
    sqlite3_reset(insert);
  }
  database.Execute("UPDATE kelvo_geodatabase SET busy = 0; COMMIT");
}

}  // namespace bare
