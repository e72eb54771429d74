#pragma once

#include <forward_list>

#include "sql/tree/node.h"

// SQLite gets only what its indexes can serve and what it does exactly as we do: AND, OR, NOT, and comparisons of
// columns with values. Every other part of a tree becomes one call of kEvaluateFunction, which runs our evaluator. So
// the two cannot disagree, and no depth or length meets a limit of SQLite (whose parser ends at some 30 nested calls).
namespace kelvo::sql {

// kelvo_evaluate(program, column…). A program is a letter for the type of each column, a colon, and standard SQL that
// names the columns by their places: 'EB:UPPER("0") || "1"'. Before the colon may stand the zone of the stored dates:
// 'F@Europe/Vienna:"0" < KELVO_FROM_UTC(CURRENT_TIMESTAMP)'.
inline constexpr char kEvaluateFunction[] = "kelvo_evaluate";
// The same for the parts of a condition: what overflows is null. SQLite tries terms in an order of its own, also on
// rows that another term hides or that belong to another version, and a failure would tell what those rows hold.
inline constexpr char kEvaluateOrNullFunction[] = "kelvo_evaluate_or_null";

inline constexpr char kZoneMark = '@';
// Of a column whose cells may hold anything.
inline constexpr char kLooseLetter = 'Z';
constexpr char TypeLetter(FieldType type) { return static_cast<char>('A' + static_cast<int>(type)); }
constexpr FieldType TypeOfLetter(char letter) { return static_cast<FieldType>(letter - 'A'); }

struct StoreText {
  String sql;
  std::vector<Cell> values;
  // The bytes of values that are not the tree's.
  std::forward_list<String> texts;
};

// The column as something to order or group by: null for what does not fit it. Texts stay bare, for an index to serve.
String KeyColumn(const Field& field);

// What a program says between its letters and the colon. `dates` may be null.
String ZoneText(const DateZone* dates);

// Rejects a part for the evaluator that reads more columns than a function can take.
StoreText MakeStoreText(const Node& root, const DateZone* dates);

}  // namespace kelvo::sql
