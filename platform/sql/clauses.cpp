/*
 * Works on SQL conditions as text and as trees. FirstPiece cuts text into quoted pieces, words and
 * single characters, and the functions that scan text step through it with that, so nothing inside
 * quotes is mistaken for SQL. A Condition collects parts that are joined only on demand, by Text
 * for storing or sending and by Read for searching.
 */
#include <algorithm>

#include "base/text.h"
#include "sql/condition.h"
#include "sql/conversions.h"
#include "sql/tree/lexer.h"
#include "sql/tree/standard_text.h"
#include "sql/tree/values.h"

namespace kelvo {

namespace {

// The quoted piece, word or other character that the text begins with; empty at a quote that is never closed.
std::string_view FirstPiece(std::string_view text) {
  // Needs a text that is not empty; the callers' loops see to that.
  if (text[0] == '\'' || text[0] == '"') {
    const size_t end = sql::EndOfQuoted(text, 0);
    return text.substr(0, end == text.npos ? 0 : end);
  }
  size_t end = 1;
  while (end < text.size() && sql::IsWordCharacter(text[0]) && sql::IsWordCharacter(text[end])) ++end;
  return text.substr(0, end);
}

bool IsBalanced(std::string_view text) {
  int64_t open = 0;
  // Stops once more are closed than opened: "1=1) OR (1=1" falls to -1 at its first parenthesis
  // and fails, although the totals match.
  while (!text.empty() && open >= 0) {
    const std::string_view piece = FirstPiece(text);
    if (piece.empty()) return false;
    open += (piece == "(") - (piece == ")");
    text.remove_prefix(piece.size());
  }
  return open == 0;
}

}  // namespace

String BindUser(std::string_view text, std::string_view user) {
  String bound;
  while (!text.empty()) {
    std::string_view piece = FirstPiece(text);
    // Takes the rest as it is after an unclosed quote. An empty piece would remove nothing and the
    // loop would never end.
    if (piece.empty()) piece = text;
    text.remove_prefix(piece.size());
    if (!sql::Token{sql::Token::Kind::Word, piece}.Is("CURRENT_USER")) {
      bound += piece;
      continue;
    }
    // Next to another quote the two would read as one text.
    if (bound.ends_with('\'')) bound += ' ';
    bound += QuoteText(user);
    // The call form goes as a whole: for the user ann, "owner = CURRENT_USER()" becomes "owner =
    // 'ann'".
    if (text.starts_with("()")) text.remove_prefix(2);
    if (text.starts_with('\'')) bound += ' ';
  }
  return bound;
}

// Compares whole pieces, so a quoted 'CURRENT_DATE' or a longer word that contains it does not
// count.
bool ReadsClock(std::string_view text) {
  while (!text.empty()) {
    const std::string_view piece = FirstPiece(text);
    if (piece.empty()) return false;
    const sql::Token word{sql::Token::Kind::Word, piece};
    if (word.Is("CURRENT_DATE") || word.Is("CURRENT_TIME") || word.Is("CURRENT_TIMESTAMP")) return true;
    text.remove_prefix(piece.size());
  }
  return false;
}

Condition::Condition(std::string_view text) {
  if (!Trim(text).empty()) m_parts.push_back({.text = String(text)});
}

Condition::Condition(ExpressionPtr tree) {
  if (tree) m_parts.push_back({.tree = std::move(tree)});
}

// A single part comes back unchanged. Three parts a, b and c give "((a) AND (b)) AND (c)". The
// leading parenthesis put before an unbalanced pair keeps the text unbalanced through every
// further join.
String Condition::Text() const {
  String all;
  for (const Part& part : m_parts) {
    const String text = part.tree ? part.tree->Text() : part.text;
    all = &part == m_parts.data()
              ? text
              : Format("%s(%s) AND (%s)", IsBalanced(all) && IsBalanced(text) ? "" : ") ", all, text);
  }
  return all;
}

void Condition::SetDates(const DateZonePtr& dates) {
  for (Part& part : m_parts) {
    if (!part.dates) part.dates = dates;
  }
}

std::vector<ExpressionPtr> Condition::Read(const Fields& columns) const {
  std::vector<ExpressionPtr> tests;
  for (const Part& part : m_parts) {
    ExpressionPtr test = part.tree;
    // A tree made for other columns is written out and parsed again against these.
    if (!test || !test->Fits(columns)) test = ParseSql(test ? test->Text() : part.text, SqlKind::Where, columns);
    if (test) tests.push_back(InZone(test, part.dates));
  }
  return tests;
}

Condition And(Condition a, Condition b) {
  if (a.IsEmpty()) return b;
  std::ranges::move(b.m_parts, std::back_inserter(a.m_parts));
  return a;
}

// Compares wording only: a tree equals a text that reads the same, and date zones do not count.
bool operator==(const Condition& a, const Condition& b) { return a.Text() == b.Text(); }

// The two answers complement each other. Without an owner field all rows are one's own and none
// are others'. With one, rows whose owner is null go to the others, which needs its own test
// because <> does not hold for null.
String OwnedBy(std::string_view field, std::string_view user, bool own) {
  if (field.empty()) return own ? "" : "1 = 0";
  return Format(own ? "UPPER(%1) = %2" : "(UPPER(%1) <> %2 OR %1 IS NULL)", sql::NameText(field),
                QuoteText(ToUpper(user)));
}

std::optional<String> Literal(const Variant& value, FieldType type) {
  String memory;
  const std::optional<Cell> cell = VariantToCell(value, type, &memory);
  // No literal for a value that does not convert to the type, nor for a blob.
  if (!cell || cell->kind == Cell::Blob) return std::nullopt;
  return sql::LiteralText(sql::FromRow(*cell, sql::TypeOf(type)), sql::TypeOf(type));
}

}  // namespace kelvo
