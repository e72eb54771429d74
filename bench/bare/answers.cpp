/*
 * Turns rows of the table "sites" into finished JSON or protobuf answers. Reader picks a prepared
 * statement and hands it to one of the two Write functions, which steps through it, appends row
 * after row to a Buffer and resets the statement for the next query. Finish then points the body
 * into that buffer and hashes it. The Put functions take the place to write at and return the
 * place behind what they wrote; their callers reserve the room.
 */
#include "bare/answers.h"

#include <openssl/sha.h>
#include <proj.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstring>

#include "bare/site.h"

namespace bare {
namespace {

constexpr char kSelect[] =
    "SELECT object_id, name, category, note, rating, visitors, height, price, opened, global_id, shape FROM sites";
// Finds boxes that overlap the window or touch it. The placeholders stand for west, south, east
// and north, in that order.
constexpr char kInWindow[] =
    " WHERE object_id IN (SELECT id FROM rtree_sites_shape WHERE maxx >= ? AND maxy >= ? AND minx <= ? AND miny <= ?)";
// Must keep the order of the columns in kSelect, since rows are read by position.
enum Column { kId, kName, kCategory, kNote, kRating, kVisitors, kHeight, kPrice, kOpened, kGlobalId, kShape };

constexpr size_t kLongestRow = 4096, kLongestNumber = 32;

// The view points into SQLite's own memory and ends with the next step or reset of the statement.
std::string_view Bytes(sqlite3_stmt* row, int column) {
  const auto* bytes = static_cast<const char*>(sqlite3_column_blob(row, column));
  return {bytes, static_cast<size_t>(sqlite3_column_bytes(row, column))};
}

// Copies instead of casting, because numbers in a shape stand at unaligned offsets such as 13. The
// bytes are taken in the machine's own order.
template <class T>
T At(const char* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

// Reads digits at fixed places, as UTC and without checking them, so the text needs at least 23
// characters. "1970-01-02T00:00:01.250Z" gives 86,401 seconds and then 86,401,250.
int64_t Milliseconds(std::string_view date) {
  const auto two = [&](size_t at) { return (date[at] - '0') * 10 + date[at + 1] - '0'; };
  const std::chrono::sys_days day = std::chrono::year(two(0) * 100 + two(2)) / two(5) / two(8);
  const int64_t seconds = int64_t{day.time_since_epoch().count()} * 86400 + two(11) * 3600 + two(14) * 60 + two(17);
  return seconds * 1000 + two(20) * 10 + date[22] - '0';
}

inline char* Put(char* at, std::string_view bytes) { return std::copy(bytes.begin(), bytes.end(), at); }

// Call this after the last write, since a growing buffer moves. Moving the answer itself keeps the
// body valid, because the heap block stays where it is.
void Finish(size_t start, Answer* answer) {
  answer->body = {answer->buffer.Data() + start, answer->buffer.Size() - start};
  answer->tag = EntityTag(answer->body);
}

namespace json {

char* PutInteger(char* at, int64_t number) { return std::to_chars(at, at + kLongestNumber, number).ptr; }

char* PutDouble(char* at, double number) {
  // With no precision given, this writes the fewest digits that read back as the same number, and
  // never an exponent.
  return std::to_chars(at, at + kLongestNumber, number, std::chars_format::fixed).ptr;
}

char* PutText(char* at, std::string_view text) {
  *at++ = '"';
  for (const char letter : text) {
    if (letter == '"' || letter == '\\') *at++ = '\\';
    *at++ = letter;
  }
  *at++ = '"';
  return at;
}

// Leaves the attributes object open; the shape's writer closes it with the brace it begins with.
char* PutAttributes(char* at, sqlite3_stmt* row) {
  at = PutInteger(Put(at, R"({"attributes":{"object_id":)"), sqlite3_column_int64(row, kId));
  at = PutText(Put(at, R"(,"name":)"), Bytes(row, kName));
  at = PutText(Put(at, R"(,"category":)"), Bytes(row, kCategory));
  at = PutText(Put(at, R"(,"note":)"), Bytes(row, kNote));
  at = PutInteger(Put(at, R"(,"rating":)"), sqlite3_column_int64(row, kRating));
  at = PutInteger(Put(at, R"(,"visitors":)"), sqlite3_column_int64(row, kVisitors));
  at = PutDouble(Put(at, R"(,"height":)"), sqlite3_column_double(row, kHeight));
  at = PutDouble(Put(at, R"(,"price":)"), sqlite3_column_double(row, kPrice));
  at = PutInteger(Put(at, R"(,"opened":)"), Milliseconds(Bytes(row, kOpened)));
  return PutText(Put(at, R"(,"global_id":)"), Bytes(row, kGlobalId));
}

char* PutPosition(char* at, double x, double y) { return Put(PutDouble(Put(PutDouble(Put(at, "["), x), ","), y), "]"); }

char* PutPoint(char* at, const char* shape) {
  at = Put(at, R"(},"geometry":{"type":"Point","coordinates":)");
  return PutPosition(at, At<double>(shape + kPointAt), At<double>(shape + kPointAt + 8));
}

char* PutPolygon(char* at, const char* shape, PJ* projection) {
  at = Put(at, R"(},"geometry":{"type":"Polygon","coordinates":[[)");
  const char* vertex = shape + kRingAt;
  // The count of vertices stands in the four bytes before the first one, and each vertex takes 16
  // bytes.
  for (uint32_t left = At<uint32_t>(vertex - 4); left > 0; --left, vertex += 16) {
    const PJ_COORD place = proj_trans(projection, PJ_FWD, {{At<double>(vertex), At<double>(vertex + 8), 0, HUGE_VAL}});
    at = Put(PutPosition(at, place.xy.x, place.xy.y), ",");
  }
  // Steps back over the comma behind the last vertex, so the ring must have at least one.
  return Put(at - 1, "]]");
}

template <class PutShape>
Answer Write(Database& database, sqlite3_stmt* row, std::string_view head, PutShape putShape) {
  Answer answer;
  Buffer& buffer = answer.buffer;
  buffer.End(Put(buffer.Room(head.size()), head));
  for (bool first = true; database.Check(sqlite3_step(row)) == SQLITE_ROW; first = false) {
    // Asked for anew with each row, because growing may move the buffer. The whole row, shape
    // included, has to fit.
    char* at = buffer.Room(kLongestRow);
    if (!first) *at++ = ',';
    at = PutAttributes(at, row);
    buffer.End(Put(putShape(at, static_cast<const char*>(sqlite3_column_blob(row, kShape))), "}}"));
  }
  sqlite3_reset(row);
  buffer.End(Put(buffer.Room(2), "]}"));
  Finish(0, &answer);
  return answer;
}

}  // namespace json

namespace pbf {

// Field numbers with their wire types.
constexpr char kFeatures = 1 << 3 | 2, kFeature = 9 << 3 | 2, kValue = 1 << 3 | 2, kGeometry = 2 << 3 | 2;
// The low three bits are the wire type: 0 is a varint, 1 is eight bytes, 2 is a length with
// content.
constexpr char kText = 1 << 3 | 2, kInteger = 2 << 3, kNumber = 3 << 3 | 1, kDate = 5 << 3, kCoordinates = 3 << 3 | 2;
// Of the type point, with one part of one vertex.
constexpr std::string_view kPointStart = "\x08\x01\x12\x01\x04";
// One byte for the tag and at most ten for a 64-bit varint.
constexpr size_t kLongestHead = 11;

// Seven bits to a byte, lowest first, with the high bit set while more follow: 300 becomes AC 02.
char* PutVarint(char* at, uint64_t number) {
  for (; number >= 0x80; number >>= 7) *at++ = static_cast<char>(number | 0x80);
  *at++ = static_cast<char>(number);
  return at;
}

// Zigzag keeps small negative numbers short: 0, -1, 1, -2 become 0, 1, 2, 3.
char* PutSigned(char* at, int64_t number) { return PutVarint(at, number << 1 ^ number >> 63); }

// For a content below 128 bytes that has been written from `at + 2` to `end`.
char* Enclose(char* at, char tag, char* end) {
  at[0] = tag;
  at[1] = static_cast<char>(end - at - 2);
  return end;
}

// The content starts at 2, behind the tag and length that Enclose fills in afterwards. The number
// 5 becomes 0A 02 10 0A.
char* PutInteger(char* at, char tag, int64_t number) {
  at[2] = tag;
  return Enclose(at, kValue, PutSigned(at + 3, number));
}

char* PutDouble(char* at, double number) {
  at[2] = kNumber;
  return Enclose(at, kValue, Put(at + 3, {reinterpret_cast<const char*>(&number), sizeof number}));
}

// Two envelopes, each with a length of one byte, so the text may have 125 bytes at most.
char* PutText(char* at, std::string_view text) {
  return Enclose(at, kValue, Enclose(at + 2, kText, Put(at + 4, text)));
}

char* PutPoint(char* at, const char* shape, double resolution) {
  // Adding a half before the cut rounds positive places to the nearest cell: 1234.56 at a
  // resolution of 0.5 gives 2469.
  const auto cell = [&](size_t place) { return static_cast<int64_t>(At<double>(shape + place) / resolution + 0.5); };
  char* const coordinates = Put(at + 2, kPointStart);
  char* const end = PutSigned(PutSigned(coordinates + 2, cell(kPointAt)), cell(kPointAt + 8));
  return Enclose(at, kGeometry, Enclose(coordinates, kCoordinates, end));
}

// Values carry no names, so their order alone tells which field each belongs to.
char* PutFeature(char* at, sqlite3_stmt* row, double resolution) {
  at = PutInteger(at, kInteger, sqlite3_column_int64(row, kId));
  at = PutText(at, Bytes(row, kName));
  at = PutText(at, Bytes(row, kCategory));
  at = PutText(at, Bytes(row, kNote));
  at = PutInteger(at, kInteger, sqlite3_column_int64(row, kRating));
  at = PutInteger(at, kInteger, sqlite3_column_int64(row, kVisitors));
  at = PutDouble(at, sqlite3_column_double(row, kHeight));
  at = PutDouble(at, sqlite3_column_double(row, kPrice));
  at = PutInteger(at, kDate, Milliseconds(Bytes(row, kOpened)));
  at = PutText(at, Bytes(row, kGlobalId));
  return PutPoint(at, static_cast<const char*>(sqlite3_column_blob(row, kShape)), resolution);
}

Answer Write(Database& database, sqlite3_stmt* row, std::string_view head, double resolution) {
  Answer answer;
  Buffer& buffer = answer.buffer;
  // The outer length is known only at the end, so room for the longest tag and length is left in
  // front.
  buffer.End(Put(buffer.Room(kLongestHead + head.size()) + kLongestHead, head));
  char feature[kLongestRow];
  while (database.Check(sqlite3_step(row)) == SQLITE_ROW) {
    // Written aside first, because the feature's length has to stand before it.
    const std::string_view bytes(feature, PutFeature(feature, row, resolution));
    char* at = buffer.Room(kLongestRow);
    *at++ = kFeature;
    buffer.End(Put(PutVarint(at, bytes.size()), bytes));
  }
  sqlite3_reset(row);
  char front[kLongestHead] = {kFeatures};
  const std::string_view outer(front, PutVarint(front + 1, buffer.Size() - kLongestHead));
  // Set right against the head, with the unused bytes before it left out of the body. For 300
  // bytes of content it takes 3 bytes and starts at 8.
  Put(buffer.Data() + kLongestHead - outer.size(), outer);
  Finish(kLongestHead - outer.size(), &answer);
  return answer;
}

}  // namespace pbf
}  // namespace

char* Buffer::Room(size_t size) {
  // Taking twice what is needed keeps moves rare: a first request for 100 bytes reserves 200.
  // Pointers handed out earlier are void after a move.
  if (m_size + size > m_capacity) {
    m_capacity = 2 * (m_size + size);
    m_bytes.reset(static_cast<char*>(std::realloc(m_bytes.release(), m_capacity)));
    if (!m_bytes) throw std::bad_alloc();
  }
  return m_bytes.get() + m_size;
}

std::string EntityTag(std::string_view body) {
  unsigned char digest[SHA256_DIGEST_LENGTH];
  SHA256(reinterpret_cast<const unsigned char*>(body.data()), body.size(), digest);
  std::string tag;
  for (const unsigned char byte : digest) tag += {"0123456789abcdef"[byte / 16], "0123456789abcdef"[byte % 16]};
  return tag;
}

Reader::Reader(const std::string& file)
    : m_database(file),
      m_all(m_database.Prepare(kSelect)),
      m_inWindow(m_database.Prepare(std::string(kSelect) + kInWindow)) {}

Answer Reader::PointsAsJson(std::string_view head) {
  return json::Write(m_database, m_all.get(), head, json::PutPoint);
}

Answer Reader::PointsAsJson(std::string_view head, const Window& window) {
  int parameter = 0;
  // Parameters count from 1. All four are set on each call, as a reset keeps the old values.
  for (const double side : {window.west, window.south, window.east, window.north}) {
    sqlite3_bind_double(m_inWindow.get(), ++parameter, side);
  }
  return json::Write(m_database, m_inWindow.get(), head, json::PutPoint);
}

Answer Reader::PointsAsPbf(std::string_view head, double resolution) {
  return pbf::Write(m_database, m_all.get(), head, resolution);
}

Answer Reader::PolygonsAsJson(std::string_view head) {
  // Made on first use and kept for later calls. CRS84 puts longitude before latitude.
  if (!m_projection) {
    const std::string from = "EPSG:" + std::to_string(kReference);
    m_projection.reset(proj_create_crs_to_crs(nullptr, from.c_str(), "OGC:CRS84", nullptr), proj_destroy);
  }
  return json::Write(m_database, m_all.get(), head,
                     [&](char* at, const char* shape) { return json::PutPolygon(at, shape, m_projection.get()); });
}

}  // namespace bare
