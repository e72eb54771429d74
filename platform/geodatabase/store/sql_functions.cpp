/*
 * Supplies SQL functions and a collation written in C++: bounds, type, reference and size of
 * stored shapes, the reading of dates with dots, and tests of whole rows. RegisterStoreFunctions
 * hangs them on one connection, and has to run before a statement that names them is prepared
 * there. Where the input does not suit, most of the callbacks set no result, which SQLite takes as
 * null. The exception of a row test is stored in the test and reported to SQLite as a plain error,
 * for the caller to raise again after the step.
 */
#include "geodatabase/store/sql_functions.h"

#include <sqlite3.h>

#include "base/sqlite.h"
#include "base/text.h"
#include "base/time.h"
#include "geometry/measure.h"
#include "geometry/stored.h"

namespace kelvo {
namespace {

// SQLite compares this text when the pointer is read, so binding and reading must use the same
// one. It gets no copy, which is why the array is static. A value that plain SQL passes instead
// yields a null pointer.
constexpr char kTestPointer[] = "kelvo_test";

// Empty for what is no shape: a spatial index leaves such a row out.
Envelope EnvelopeOf(sqlite3_context* context, sqlite3_value* shape) {
  if (sqlite3_value_type(shape) != SQLITE_BLOB) return {};
  try {
    return TryStoredEnvelope(BytesOf(shape)).value_or(Envelope());
  } catch (const std::bad_alloc&) {
    // Nothing may be thrown through SQLite.
    sqlite3_result_error_nomem(context);
    return {};
  }
}

// The member pointer picks the side at compile time, so one body serves four functions. An empty
// box sets no number, and that also holds after EnvelopeOf has reported a lack of memory.
template <double Envelope::* side>
void Side(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Envelope box = EnvelopeOf(context, arguments[0]);
  if (!box.IsEmpty()) sqlite3_result_double(context, box.*side);
}

// Null stays null, but any other value that is no shape counts as empty: the text 'abc' gives 1.
void IsEmpty(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (sqlite3_value_type(arguments[0]) == SQLITE_NULL) return;
  sqlite3_result_int(context, EnvelopeOf(context, arguments[0]).IsEmpty());
}

std::optional<StoredHeader> HeaderOf(sqlite3_value* shape) {
  if (sqlite3_value_type(shape) != SQLITE_BLOB) return std::nullopt;
  return TryReadStoredHeader(BytesOf(shape));
}

void TypeName(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (const auto header = HeaderOf(arguments[0])) {
    // SQLITE_STATIC makes no copy, so typeName has to point to text that outlives this local
    // header.
    sqlite3_result_text(context, header->typeName, -1, SQLITE_STATIC);
  }
}

void SrsId(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (const auto header = HeaderOf(arguments[0])) sqlite3_result_int(context, header->srsId);
}

// Null for what is no shape.
template <double (*measure)(const Shape&)>
void Measure(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (sqlite3_value_type(arguments[0]) != SQLITE_BLOB) return;
  try {
    Shape shape;
    // The shape itself is read here, where Side and IsEmpty ask for no more than the envelope.
    if (TryReadStored(BytesOf(arguments[0]), nullptr, &shape)) sqlite3_result_double(context, measure(shape));
  } catch (const std::bad_alloc&) {
    sqlite3_result_error_nomem(context);
  }
}

// The tree of GeoPackage's geometry types; those not listed hang on GEOMETRY.
std::string_view ParentType(std::string_view type) {
  static constexpr std::pair<std::string_view, std::string_view> kParents[] = {
      {"LINESTRING", "CURVE"},
      {"CIRCULARSTRING", "CURVE"},
      {"COMPOUNDCURVE", "CURVE"},
      {"POLYGON", "CURVEPOLYGON"},
      {"CURVEPOLYGON", "SURFACE"},
      {"MULTILINESTRING", "MULTICURVE"},
      {"MULTIPOLYGON", "MULTISURFACE"},
      {"MULTIPOINT", "GEOMETRYCOLLECTION"},
      {"MULTICURVE", "GEOMETRYCOLLECTION"},
      {"MULTISURFACE", "GEOMETRYCOLLECTION"},
  };
  // One call climbs one level: MULTIPOLYGON gives MULTISURFACE, that gives GEOMETRYCOLLECTION, and
  // that gives an empty name, which ends the climb in IsAssignable.
  for (const auto& [child, parent] : kParents) {
    if (EqualNoCase(child, type)) return parent;
  }
  return {};
}

// Climbs from the actual type until it meets the expected one. POLYGON for SURFACE passes by way
// of CURVEPOLYGON and gives 1; POINT for CURVE runs out of parents and gives 0. The climb never
// arrives at GEOMETRY, which no entry names as a parent, so the last test lets it accept any type.
void IsAssignable(sqlite3_context* context, int, sqlite3_value** arguments) {
  const std::string_view expected = BytesOf(arguments[0]);
  std::string_view actual = BytesOf(arguments[1]);
  // Null or an empty name gives null, neither 0 nor 1.
  if (actual.empty()) return;
  while (!actual.empty() && !EqualNoCase(actual, expected)) actual = ParentType(actual);
  sqlite3_result_int(context, !actual.empty() || EqualNoCase(expected, "GEOMETRY"));
}

// "2.3.2021 13:45" becomes "2021-03-02 13:45". Null for any other text.
void ReadDayFirst(sqlite3_context* context, int, sqlite3_value** arguments) {
  try {
    const std::string_view text = Trim(BytesOf(arguments[0]));
    const std::string_view day = text.substr(0, text.find(' '));
    const std::vector<String> parts = Split(day, ".", false, false);
    // The lengths must be checked before padding: 2 - size is unsigned and would wrap for a part
    // of three digits.
    if (parts.size() != 3 || parts[0].size() > 2 || parts[1].size() > 2) return;
    const auto padded = [](const String& number) { return String(2 - number.size(), '0') + number; };
    const String iso = parts[2] + "-" + padded(parts[1]) + "-" + padded(parts[0]);
    Date ignored = 0;
    if (!ParseIso(iso, IsoParts::dateOnly, &ignored)) return;
    // The rest, from the first space on, is carried over as it stands; ParseIso has seen the date
    // alone.
    const String read = iso + String(text.substr(day.size()));
    // The text dies with this call, so SQLite has to make its own copy.
    sqlite3_result_text(context, read.data(), static_cast<int>(read.size()), SQLITE_TRANSIENT);
  } catch (const std::bad_alloc&) {
    sqlite3_result_error_nomem(context);
  }
}

// The first argument carries the test, the others are the columns of the row. No exception may
// pass through SQLite's C code, so it waits in the test while an ordinary error ends the
// statement; SqlText::Next raises it again.
void Test(sqlite3_context* context, int count, sqlite3_value** arguments) {
  auto* test = count > 0 ? static_cast<RowTest*>(sqlite3_value_pointer(arguments[0], kTestPointer)) : nullptr;
  if (!test) return sqlite3_result_error(context, "kelvo_test needs a bound test", -1);
  try {
    sqlite3_result_int(context, test->Passes({arguments + 1, arguments + count}));
  } catch (...) {
    test->failure = std::current_exception();
    sqlite3_result_error(context, "A row cannot be tested.", -1);
  }
}

// Texts that are no time stamps come first.
int CompareInstants(void*, int firstSize, const void* first, int secondSize, const void* second) {
  // Stamps are compared in UTC: 12:00+02:00 and 10:00Z of the same day are equal.
  const auto instant = [](const void* text, int size) -> std::optional<Moment> {
    Date utc = 0;
    if (!ParseIso({static_cast<const char*>(text), static_cast<size_t>(size)}, IsoParts::dateTime, &utc)) return {};
    return ToMoment(utc);
  };
  const auto a = instant(first, firstSize), b = instant(second, secondSize);
  // An empty optional is less than any moment, and equal to another empty one: all texts that are
  // no time stamps are therefore one value to this collation.
  return (a > b) - (a < b);
}

// An argument count of -1 lets SQLite accept any number of arguments, which is why Test checks the
// count itself.
struct Function {
  const char* name;
  int arguments;
  void (*call)(sqlite3_context*, int, sqlite3_value**);
};

constexpr Function kFunctions[] = {
    {"ST_MinX", 1, Side<&Envelope::xMin>},
    {"ST_MinY", 1, Side<&Envelope::yMin>},
    {"ST_MaxX", 1, Side<&Envelope::xMax>},
    {"ST_MaxY", 1, Side<&Envelope::yMax>},
    {"ST_IsEmpty", 1, IsEmpty},
    {"ST_GeometryType", 1, TypeName},
    {"ST_SRID", 1, SrsId},
    {"GPKG_IsAssignable", 2, IsAssignable},
    {"kelvo_length", 1, Measure<Length>},
    {"kelvo_area", 1, Measure<Area>},
    {"kelvo_day_first", 1, ReadDayFirst},
    {"kelvo_test", -1, Test},
};

}  // namespace

void RegisterStoreFunctions(sqlite3* connection) {
  for (const Function& function : kFunctions) {
    // SQLITE_INNOCUOUS keeps the functions callable from triggers and views where trusted_schema
    // is off. SQLITE_DETERMINISTIC promises SQLite equal results for equal arguments, so a RowTest
    // must not change its answer within one run.
    const int result = sqlite3_create_function(connection, function.name, function.arguments,
                                               SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS, nullptr,
                                               function.call, nullptr, nullptr);
    CheckSqlite(result, connection);
  }
  CheckSqlite(sqlite3_create_collation(connection, "kelvo_instant", SQLITE_UTF8, nullptr, CompareInstants), connection);
  RegisterValueList(connection);
  RegisterAggregates(connection);
}

// Without a destructor SQLite does not own the test: the caller keeps it alive for as long as it
// is bound.
void BindTest(sqlite3_stmt* statement, int parameter, RowTest* test) {
  sqlite3_bind_pointer(statement, parameter, test, kTestPointer, nullptr);
}

// The bytes are fetched before their count, since fetching may convert the value: a number comes
// back as its text. The memory is SQLite's, so the view must not be kept beyond the callback.
std::string_view BytesOf(sqlite3_value* value) {
  const void* bytes = sqlite3_value_blob(value);
  return bytes ? std::string_view(static_cast<const char*>(bytes), sqlite3_value_bytes(value)) : "";
}

}  // namespace kelvo
