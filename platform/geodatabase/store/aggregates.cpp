/*
 * Adds aggregates for variance, standard deviation, percentiles and extents to a SQLite
 * connection. Each is a struct with Add, called for every row, and Answer, which sets the result
 * and must leave the state usable, as a window asks for it again after further rows. The templates
 * Step, Value and Final fit such a struct to SQLite's callbacks: Step creates it at the first row,
 * and Final deletes it. Exceptions are turned into SQL errors there, since they must not pass
 * through SQLite's C code.
 */
#include <sqlite3.h>

#include <algorithm>
#include <cmath>

#include "base/sqlite.h"
#include "com/error_info.h"
#include "geodatabase/store/row_checks.h"
#include "geodatabase/store/sql_functions.h"
#include "geometry/stored.h"

namespace kelvo {
namespace {

// Nulls, texts and blobs are passed over, even a text that looks like a number.
bool IsNumber(sqlite3_value* value) {
  const int type = sqlite3_value_type(value);
  return type == SQLITE_INTEGER || type == SQLITE_FLOAT;
}

// Of a sample. Sums the squares round the running mean: those of the values themselves would cancel out.
template <bool root>
struct Variance {
  void Add(sqlite3_value** arguments) {
    if (!IsNumber(arguments[0])) return;
    // Counted from the first value, so that the mean of large values loses no digits.
    if (count == 0) origin = sqlite3_value_double(arguments[0]);
    // For 2, 4 and 9 the origin is 2 and the values are 0, 2 and 7. The mean goes 0, 1, 3 and the
    // squares 0, 2, 26, which gives 26 / 2 = 13.
    const double value = sqlite3_value_double(arguments[0]) - origin;
    const double distance = value - mean;
    mean += distance / ++count;
    squares += distance * (value - mean);
  }

  void Answer(sqlite3_context* context) {
    // One value has no sample variance. Where no result is set, SQLite answers null.
    if (count < 2) return;
    const double variance = squares / (count - 1);
    sqlite3_result_double(context, root ? std::sqrt(variance) : variance);
  }

  double count = 0, origin = 0, mean = 0, squares = 0;
};

// The arguments are the value, the share from 0 to 1, whether the answer must be one of the
// values, and whether the order is descending. For the last, values are negated on the way in and
// again on the way out.
struct Percentile {
  void Add(sqlite3_value** arguments) {
    if (!IsNumber(arguments[0])) return;
    share = std::clamp(sqlite3_value_double(arguments[1]), 0.0, 1.0);
    discrete = sqlite3_value_int(arguments[2]);
    sign = sqlite3_value_int(arguments[3]) ? -1 : 1;
    values.push_back(sign * sqlite3_value_double(arguments[0]));
  }

  void Answer(sqlite3_context* context) {
    if (values.empty()) return;
    const double count = static_cast<double>(values.size());
    // 0.07 * 100 is a little more than 7.
    const double place = discrete ? std::max(std::ceil(share * count * (1 - 1e-14)) - 1, 0.0) : share * (count - 1);
    // For 10, 20, 30, 40 and a share of 0.5, the discrete place is 1, which gives 20. The
    // continuous place is 1.5, which gives 20 and half the way to 30, so 25.
    const auto below = values.begin() + static_cast<ptrdiff_t>(place);
    std::nth_element(values.begin(), below, values.end());
    double value = *below;
    if (const double rest = place - std::floor(place); rest > 0) {
      // nth_element has put nothing smaller behind `below`, so the least of those is the next in
      // order. There is one, since a place with a fraction lies before the last value.
      value += rest * (*std::min_element(below + 1, values.end()) - value);
    }
    sqlite3_result_double(context, sign * value);
  }

  std::vector<double> values;
  double share = 0, sign = 1;
  bool discrete = false;
};

// Of a shape, and the id and class of its row. A malformed shape fails it, or is passed over.
template <bool passesOver>
struct Extent {
  void Add(sqlite3_value** arguments) {
    if (sqlite3_value_type(arguments[0]) != SQLITE_BLOB) return;
    const std::optional<Envelope> box = TryStoredEnvelope(BytesOf(arguments[0]));
    if (!box && !passesOver) FailStoredShape(BytesOf(arguments[2]), sqlite3_value_int64(arguments[1]));
    if (box) all.Union(*box);
  }

  void Answer(sqlite3_context* context) {
    if (all.IsEmpty()) return;
    String bytes;
    WriteStored(PolygonShape(all), 0, &bytes);
    // SQLITE_TRANSIENT has SQLite copy the bytes, which end with this function.
    sqlite3_result_blob64(context, bytes.data(), bytes.size(), SQLITE_TRANSIENT);
  }

  Envelope all;
};

void Report(sqlite3_context* context, HRESULT result) {
  if (result == E_OUTOFMEMORY) return sqlite3_result_error_nomem(context);
  if (Succeeded(result)) return;
  const std::optional<ErrorInfo> reason = TakeErrorInfo();
  sqlite3_result_error(context, reason ? reason->description.c_str() : "A value cannot be read.", -1);
}

// SQLite keeps a pointer to the state, null before the first row.
template <class State>
State** PlaceOf(sqlite3_context* context) {
  // SQLite clears this memory when it first hands it out and gives the same for each call of one
  // group. It gives null when memory runs out.
  return static_cast<State**>(sqlite3_aggregate_context(context, sizeof(State*)));
}

template <class State>
void Step(sqlite3_context* context, int, sqlite3_value** arguments) {
  Report(context, Guarded([&] {
           State** state = PlaceOf<State>(context);
           if (!state) throw std::bad_alloc();
           // Only the pointer lies in SQLite's memory, which is freed without running a
           // destructor.
           if (!*state) *state = new State;
           (*state)->Add(arguments);
         }));
}

template <class State>
void Value(sqlite3_context* context) {
  State** state = PlaceOf<State>(context);
  // Without rows there is no state, and the answer is null.
  if (state && *state) Report(context, Guarded([&] { (*state)->Answer(context); }));
}

template <class State>
void Final(sqlite3_context* context) {
  Value<State>(context);
  // SQLite also calls this when a query is broken off, so the state is freed then too.
  if (State** state = PlaceOf<State>(context)) delete std::exchange(*state, nullptr);
}

// Our windows all begin with their partition, so no row ever leaves one.
void Inverse(sqlite3_context* context, int, sqlite3_value**) {
  sqlite3_result_error(context, "This aggregate takes no sliding window.", -1);
}

template <class State>
void Register(sqlite3* connection, const char* name, int arguments) {
  // SQLite expects Final before Value here. All states share these callbacks, so the name and the
  // number of arguments alone tell the functions apart in SQL.
  const int result = sqlite3_create_window_function(connection, name, arguments, SQLITE_UTF8 | SQLITE_DETERMINISTIC,
                                                    nullptr, Step<State>, Final<State>, Value<State>, Inverse, nullptr);
  CheckSqlite(result, connection);
}

}  // namespace

void RegisterAggregates(sqlite3* connection) {
  Register<Variance<false>>(connection, "kelvo_var", 1);
  Register<Variance<true>>(connection, "kelvo_stddev", 1);
  Register<Percentile>(connection, "kelvo_percentile", 4);
  Register<Extent<false>>(connection, "kelvo_extent", 3);
  Register<Extent<true>>(connection, "kelvo_readable_extent", 3);
}

}  // namespace kelvo
