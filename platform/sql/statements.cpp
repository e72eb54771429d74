/*
 * Reads conditions, values, updates, select lists, sort orders and HAVING clauses from SQL text.
 * Each entry point sets a Parser on the text and its fields, takes the clauses in order and
 * insists on the end of the text, so leftovers are an error. Expression trees are first made to
 * fit their use, as a condition or a value, and then compiled. Positions in the results refer to
 * the Fields that were passed in, so callers must use them with the same columns.
 */
#include <algorithm>

#include "base/text.h"
#include "json/vocabulary.h"
#include "sql/expression.h"
#include "sql/tree/checker.h"
#include "sql/tree/compiled.h"
#include "sql/tree/parser.h"
#include "sql/tree/standard_text.h"
#include "sql/tree/values.h"

namespace kelvo {

namespace {

using sql::NodePtr;
using sql::Parser;
using sql::Reject;

// A text may be megabytes long; its error is read by people.
constexpr size_t kMaxQuotedCharacters = 200;
// As many columns as a result of SQLite can have; "*,*,*,…" must not fill the memory first.
constexpr size_t kMaxSelectItems = 2000;

String Sentence(int32_t reason, std::string_view piece) {
  const std::string_view sentence = TextOf(sqlValidateErrors, reason);
  // The sentence for an unknown field has a place for the name within it; the others get the piece
  // in brackets behind them.
  if (reason == SqlError::kUnknownField) return Format(sentence, piece);
  return piece.empty() ? String(sentence) : Format("%s [%s]", sentence, piece);
}

// To the end of the text.
ExpressionPtr ReadCondition(Parser& parser) {
  NodePtr condition = parser.ParseExpression();
  parser.ExpectEnd();
  return sql::Compile(sql::AsCondition(std::move(condition)));
}

UpdatePlan ReadUpdate(Parser& parser, const Fields& fields) {
  if (parser.AtEnd()) Reject(SqlError::kEmpty, "");
  parser.Expect("UPDATE");
  // The table's name is read and dropped: the columns come from the given fields, whatever table
  // the text names.
  parser.ParseName();
  parser.Expect("SET");
  UpdatePlan plan;
  do {
    const int position = parser.ParseField();
    const Field& field = fields[position];
    // A column may be set only once. Targets are kept by position, so two spellings of one name
    // count as the same column.
    const bool isTaken = std::any_of(plan.targets.begin(), plan.targets.end(),
                                     [&](const auto& target) { return target.first == position; });
    if (!field.editable || isTaken) Reject(SqlError::kSyntax, field.name);
    parser.Expect("=");
    // The value is fitted to its own field, which is why the field has to be known before the
    // expression is compiled.
    plan.targets.emplace_back(position, sql::Compile(sql::AsValueOf(field, parser.ParseExpression())));
  } while (parser.Accept(","));
  // Without WHERE the condition stays as the plan was made.
  if (parser.Accept("WHERE")) plan.condition = ReadCondition(parser);
  parser.ExpectEnd();
  return plan;
}

ExpressionPtr ReadSql(Parser& parser, SqlKind kind, const Fields& fields) {
  // The assignments are parsed and checked like any update, but only the condition is handed back.
  if (kind == SqlKind::Statement) return ReadUpdate(parser, fields).condition;
  // An empty condition is valid and gives null, while an empty value is rejected below.
  if (kind == SqlKind::Where) return parser.AtEnd() ? nullptr : ReadCondition(parser);
  if (parser.AtEnd()) Reject(SqlError::kEmpty, "");
  NodePtr value = parser.ParseExpression();
  parser.ExpectEnd();
  return sql::Compile(sql::AsValue(std::move(value)));
}

void ReadSelectItems(Parser& parser, const Fields& fields, std::vector<SelectItem>* items) {
  // An empty text means all columns, but only while there are no items yet: the end after "a,"
  // goes on to ParseExpression instead of adding every column.
  if (parser.AtEnd() ? items->empty() : parser.Accept("*")) {
    for (int i = 0; i < fields.Count(); ++i)
      items->push_back({fields[i].name, sql::Compile(sql::MakeField(fields[i], i))});
    return;
  }
  NodePtr value = sql::AsValue(parser.ParseExpression());
  const bool hasOwnName = parser.Accept("AS");
  // A plain field lends its own name to the result; anything computed, such as "a + 1", needs AS.
  if (!hasOwnName && value->op != sql::Op::Field) Reject(SqlError::kSyntax, sql::StandardText(*value));
  // The name is taken here because the next line moves the tree away.
  String name = hasOwnName ? parser.ParseName() : value->text;
  items->push_back({std::move(name), sql::Compile(std::move(value))});
}

FieldType AggregateType(std::string_view kind, const sql::Node* argument) {
  // Must come first, since a count may have no argument; all other kinds read it.
  if (kind == "count") return FieldType::BigInteger;
  const bool picks = kind == "min" || kind == "max";
  if (picks ? argument->type == sql::Type::Bytes : !sql::IsNumber(argument->type)) {
    Reject(SqlError::kTypes, sql::StandardText(*argument));
  }
  // min, max and sum keep the type of their argument, and the remaining kinds give a Double.
  return picks || kind == "sum" ? sql::FieldTypeOf(argument->type) : FieldType::Double;
}

}  // namespace

SqlError::SqlError(int32_t reason, std::string_view piece)
    : HResultError(E_INVALID_SQL, Sentence(reason, FirstChars(piece, kMaxQuotedCharacters))),
      reason(reason),
      piece(FirstChars(piece, kMaxQuotedCharacters)) {}

ExpressionPtr ParseSql(std::string_view text, SqlKind kind, const Fields& fields) {
  Parser parser(text, fields);
  return ReadSql(parser, kind, fields);
}

ExpressionPtr ParseRule(std::string_view text, SqlKind kind, const Fields& fields) {
  Parser parser(text, fields);
  // The only difference from ParseSql: a rule may also read from classes.
  parser.AllowClassReads();
  return ReadSql(parser, kind, fields);
}

UpdatePlan ParseUpdate(std::string_view text, const Fields& fields) {
  Parser parser(text, fields);
  return ReadUpdate(parser, fields);
}

std::vector<SelectItem> ParseFieldList(std::string_view text, const Fields& fields) {
  Parser parser(text, fields);
  std::vector<SelectItem> items;
  do {
    ReadSelectItems(parser, fields, &items);
    // Checked after each item, so a repeated "*" overshoots the limit by at most one set of
    // columns before it stops.
    if (items.size() > kMaxSelectItems) Reject(SqlError::kTooDeep, items.back().name);
  } while (parser.Accept(","));
  parser.ExpectEnd();
  return items;
}

std::vector<OrderItem> ParseOrderBy(std::string_view text, const Fields& fields) {
  Parser parser(text, fields);
  std::vector<OrderItem> items;
  if (parser.AtEnd()) return items;
  // Looking one word ahead lets a column be called "order": "order DESC" sorts by it, and only
  // "ORDER BY" is skipped as a prefix.
  if (parser.Peek(1).Is("BY") && parser.Accept("ORDER")) parser.Expect("BY");
  do {
    const int field = parser.ParseField();
    // With neither word the order is ascending.
    const bool descending = !parser.Accept("ASC") && parser.Accept("DESC");
    // A second mention orders nothing.
    if (std::none_of(items.begin(), items.end(), [&](const OrderItem& item) { return item.field == field; })) {
      items.push_back({field, descending});
    }
  } while (parser.Accept(","));
  parser.ExpectEnd();
  return items;
}

// Brings a sort order into one form, with each column once and its direction written out: "ORDER
// BY a, b DESC, a" becomes a ASC, b DESC, with the names as NameText writes them.
String CleanOrderBy(std::string_view text, const Fields& fields) {
  std::vector<String> texts;
  for (const OrderItem& item : ParseOrderBy(text, fields)) {
    texts.push_back(sql::NameText(fields[item.field].name) + (item.descending ? " DESC" : " ASC"));
  }
  return Join(texts, ", ");
}

// The condition is read against the result columns. Each aggregate in it is replaced by a field
// placed after them, so the rows it is run on must carry the aggregates' values there, in the
// order of having.aggregates.
Having ParseHaving(std::string_view text, const Fields& fields, const Fields& results) {
  Having having;
  const auto addAggregate = [&](std::string_view kind, NodePtr argument, bool distinct) {
    // With three results the first aggregate gets position 3 and the name kelvo_aggregate_3, the
    // next one 4. An aggregate written twice gets two places.
    const int position = results.Count() + static_cast<int>(having.aggregates.size());
    // The type is worked out before the argument is moved into the list below.
    Field result{.name = Format("kelvo_aggregate_%d", position), .type = AggregateType(kind, argument.get())};
    while (results.Find(result.name) >= 0) result.name += '_';
    having.aggregates.push_back(
        {String(kind), argument ? sql::Compile(std::move(argument)) : nullptr, distinct, result});
    return sql::MakeField(result, position);
  };
  const sql::AggregateScope scope{fields, addAggregate};
  Parser parser(text, results);
  // The parser gets a pointer to the scope, and the scope's callback fills `having` during the
  // parse, so both are declared before it.
  parser.AllowAggregates(&scope);
  if (!parser.AtEnd()) having.condition = ReadCondition(parser);
  return having;
}

}  // namespace kelvo
