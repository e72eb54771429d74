#include "sql/store_functions.h"

#include <sqlite3.h>

#include <cmath>
#include <utility>

#include "base/caller.h"
#include "base/deadline.h"
#include "base/text.h"
#include "sql/conversions.h"
#include "sql/tree/evaluator.h"
#include "sql/tree/parser.h"
#include "sql/tree/store_text.h"

namespace kelvo {

namespace {

std::string_view TextOfValue(sqlite3_value* value) {
  const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(value));
  return {text, text ? static_cast<size_t>(sqlite3_value_bytes(value)) : 0};
}

[[gnu::always_inline]] inline Cell CellOf(sqlite3_value* value, Cell::Kind wanted, const DateZone* dates) {
  switch (sqlite3_value_type(value)) {
    case SQLITE_INTEGER:
      if (wanted == Cell::Real) return RealCellOf(sqlite3_value_int64(value));
      // A column without a type, such as a computed one of a view, is a text field but keeps numbers as they are.
      if (wanted == Cell::Text) return Cell::OfText(TextOfValue(value));
      return wanted == Cell::Int ? Cell::OfInt(sqlite3_value_int64(value)) : Cell();
    case SQLITE_FLOAT: {
      const double number = sqlite3_value_double(value);
      if (wanted == Cell::Real) return Cell::OfReal(number);
      if (wanted == Cell::Text) return Cell::OfText(TextOfValue(value));
      const bool isWhole = number == std::trunc(number) && std::abs(number) < 0x1p63;
      return wanted == Cell::Int && isWhole ? Cell::OfInt(static_cast<int64_t>(number)) : Cell();
    }
    case SQLITE_TEXT: {
      if (wanted == Cell::Text) return Cell::OfText(TextOfValue(value));
      Moment moment = 0;
      return wanted == Cell::Date && ParseStoredDate(TextOfValue(value), &moment, dates) ? Cell::OfDate(moment)
                                                                                         : Cell();
    }
    case SQLITE_BLOB: {
      if (wanted != Cell::Blob) return {};
      const auto* bytes = static_cast<const char*>(sqlite3_value_blob(value));
      return Cell::OfBlob({bytes, bytes ? static_cast<size_t>(sqlite3_value_bytes(value)) : 0});
    }
    default:
      return {};
  }
}

Cell CellAsHeld(sqlite3_value* value) {
  constexpr Cell::Kind kByType[] = {Cell::Null, Cell::Int, Cell::Real, Cell::Text, Cell::Blob, Cell::Null};
  static_assert(SQLITE_INTEGER == 1 && SQLITE_FLOAT == 2 && SQLITE3_TEXT == 3 && SQLITE_BLOB == 4 && SQLITE_NULL == 5);
  return CellOf(value, kByType[sqlite3_value_type(value)], nullptr);
}

bool IsDateText(std::string_view text, FieldType type) {
  const std::optional<DateParts> parts = ParseDateParts(text);
  return parts && (type == FieldType::TimeOnly ? parts->hasTime : parts->hasDay);
}

// Over all rows, an expression may work on this many bytes, and on that many for each of its own and of the rows'.
constexpr size_t kFreeWork = 32 << 20, kWorkOfByte = 200;
// SQLite looks at the clock once in a thousand calls. After one that has worked on so many bytes we do it ourselves.
constexpr size_t kLongWork = 64 << 10;

thread_local Moment t_now = 0;

// What one call of the function in one run of a statement keeps from row to row.
class Program {
 public:
  explicit Program(std::string_view text) : m_textSize(text.size()) {
    const auto [columns, expression] = SplitOnce(text, ':');
    const auto [letters, zone] = SplitOnce(columns, sql::kZoneMark);
    if (!zone.empty()) m_dates = DateZone::Named(Replace(zone, ".", ":"));
    for (const char letter : letters) {
      const bool isLoose = letter == sql::kLooseLetter;
      const FieldType type = isLoose ? FieldType::String : sql::TypeOfLetter(letter);
      m_columns.Add({.name = std::to_string(m_columns.Count()), .type = type, .isLoose = isLoose});
    }
    sql::Parser parser(expression, m_columns);
    parser.AllowZone(m_dates);
    m_root = parser.ParseExpression();
    parser.ExpectEnd();
    m_row.resize(letters.size());
    m_environment.user = CurrentCaller().user;
    m_environment.now = t_now;
  }

  Cell Run(std::span<sqlite3_value*> columns, sql::Scratch& scratch) {
    if (columns.size() != m_row.size()) Fail(E_UNEXPECTED, "The columns do not fit the expression.");
    if (m_work > m_allowedWork) Fail(E_INVALID_SQL, "The expression makes or searches too much text.");
    m_allowedWork += kWorkOfByte * m_textSize;
    for (int i = 0; i < m_columns.Count(); ++i) {
      m_row[i] = m_columns[i].isLoose ? CellAsHeld(columns[i]) : ReadCell(columns[i], m_columns[i], m_dates.get());
      if (m_row[i].kind == Cell::Text) m_allowedWork += kWorkOfByte * m_row[i].size;
    }
    return sql::Evaluate(*m_root, m_row.data(), m_environment, scratch);
  }

  Cell RunOrNull(std::span<sqlite3_value*> columns, sql::Scratch& scratch) {
    try {
      return Run(columns, scratch);
    } catch (const HResultError& failure) {
      if (failure.code != DISP_E_OVERFLOW && failure.code != E_TEXT_TOO_LONG) throw;
      return {};
    }
  }

  // A short expression that stays just within the limits of one row must not do so for a million rows.
  void Charge(const sql::Scratch& scratch) { m_work += scratch.Work(); }

 private:
  size_t m_textSize, m_work = 0, m_allowedWork = kFreeWork;
  DateZonePtr m_dates;
  Fields m_columns;
  sql::NodePtr m_root;
  std::vector<Cell> m_row;
  SqlEnvironment m_environment;
};

void SetText(sqlite3_context* context, std::string_view text) {
  sqlite3_result_text64(context, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

void SetResult(sqlite3_context* context, const Cell& result) {
  switch (result.kind) {
    case Cell::Null:
      return sqlite3_result_null(context);
    case Cell::Int:
      return sqlite3_result_int64(context, result.i);
    case Cell::Real:
      return sqlite3_result_double(context, result.r);
    case Cell::Text:
      return SetText(context, result.View());
    case Cell::Blob:
      return sqlite3_result_blob64(context, result.bytes, result.size, SQLITE_TRANSIENT);
    case Cell::Date:
      return SetText(context, StoredDateText(result.i).View());
  }
}

// Whether another expression, or other values, would do.
bool IsOfExpression(const std::exception& failure) {
  const auto* known = dynamic_cast<const HResultError*>(&failure);
  return known && (known->code == DISP_E_OVERFLOW || known->code == E_TEXT_TOO_LONG || known->code == E_INVALID_SQL);
}

template <auto kRun>
void EvaluateInStore(sqlite3_context* context, int count, sqlite3_value** arguments) {
  try {
    if (count < 1) Fail(E_UNEXPECTED, "The expression is missing.");
    std::unique_ptr<Program> made;
    auto* program = static_cast<Program*>(sqlite3_get_auxdata(context, 0));
    if (!program) program = (made = std::make_unique<Program>(TextOfValue(arguments[0]))).get();
    sql::Scratch scratch;
    const Cell result = (program->*kRun)({arguments + 1, arguments + count}, scratch);
    program->Charge(scratch);
    if (scratch.Work() > kLongWork && IsPastDeadline()) return sqlite3_result_error_code(context, SQLITE_INTERRUPT);
    SetResult(context, result);
    // Last, since SQLite may destroy it at once.
    if (made) sqlite3_set_auxdata(context, 0, made.release(), [](void* kept) { delete static_cast<Program*>(kept); });
  } catch (const std::exception& failure) {
    sqlite3_result_error(context, failure.what(), -1);
    if (IsOfExpression(failure)) sqlite3_result_error_code(context, SQLITE_FORMAT);
  }
}

}  // namespace

void RegisterSqlFunctions(sqlite3* connection) {
  // Deterministic within a statement, which lets a value without columns be computed once and used with an index.
  // Direct only: the views and triggers of a foreign file have no business with it.
  const int flags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_DIRECTONLY;
  const auto add = [&](const char* name, auto function) {
    return sqlite3_create_function_v2(connection, name, -1, flags, nullptr, function, nullptr, nullptr, nullptr) ==
           SQLITE_OK;
  };
  const bool added = add(sql::kEvaluateFunction, EvaluateInStore<&Program::Run>) &&
                     add(sql::kEvaluateOrNullFunction, EvaluateInStore<&Program::RunOrNull>);
  if (!added) Fail(E_DATABASE);
}

ClockScope::ClockScope(Moment now) noexcept : m_outer(std::exchange(t_now, now)) {}

ClockScope::~ClockScope() { t_now = m_outer; }

String StoreKey(const Field& field, const DateZone* dates) {
  const bool isMoment = field.type == FieldType::Date || field.type == FieldType::TimestampOffset;
  if (!isMoment || field.isLoose) return sql::KeyColumn(field);
  return Format("%s('%s%s:CAST(\"0\" AS TIMESTAMP)', %s)", sql::kEvaluateFunction, sql::TypeLetter(field.type),
                sql::ZoneText(dates), QuoteName(field.name));
}

Cell ReadCell(sqlite3_value* value, const CellForm& form, const DateZone* dates) {
  // Among texts a number stays one.
  if (form.isLoose && form.kind == Cell::Text && sqlite3_value_type(value) != SQLITE_TEXT) return CellAsHeld(value);
  Cell cell = CellOf(value, form.kind, dates);
  if (form.type == FieldType::Single && cell.kind == Cell::Real) cell.r = ShortenedSingle(cell.r);
  if (cell.kind == Cell::Text && IsDateType(form.type) && !IsDateText(cell.View(), form.type)) cell = {};
  return cell.IsNull() && form.isLoose ? CellAsHeld(value) : cell;
}

int ReadCells(sqlite3_stmt* statement, std::span<const CellForm> forms, Cell* cells, const DateZone* dates) {
  int misfit = -1;
  for (int column = 0; column < std::ssize(forms); ++column) {
    sqlite3_value* value = sqlite3_column_value(statement, column);
    cells[column] = ReadCell(value, forms[column], dates);
    if (!cells[column].IsNull() || sqlite3_value_type(value) == SQLITE_NULL) continue;
    // A fraction in a column of whole numbers, where other programs may put it, and in the sum of one.
    if (forms[column].kind == Cell::Int) cells[column] = CellOf(value, Cell::Real, dates);
    if (cells[column].IsNull() && misfit < 0) misfit = column;
  }
  return misfit;
}

}  // namespace kelvo
