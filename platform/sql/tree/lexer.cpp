/*
 * Cuts a text into tokens in one pass: blanks are skipped, FirstToken takes the piece at the
 * front, and the loop in Tokenize goes on where that piece ends. Tokens are views into the
 * caller's text, so the text has to outlive them. What fits no token is thrown through Reject, so
 * a caller gets a complete list or none.
 */
#include "sql/tree/lexer.h"

#include <algorithm>

#include "base/text.h"
#include "sql/tree/node.h"

namespace kelvo::sql {

namespace {

using Kind = Token::Kind;

// Each becomes a node of a hundred times its size. A list of two million values still fits.
constexpr size_t kMaxTokens = 4'100'000;

// Longer ones first.
constexpr std::string_view kSymbols[] = {"<>", "!=", "<=", ">=", "||", "=", "<", ">",
                                         "+",  "-",  "*",  "/",  "(",  ")", ",", "."};
constexpr std::string_view kBeyondOneExpression[] = {"--", "/*", "*/", ";"};
constexpr std::string_view kReserved[] = {
    "AND",          "BETWEEN", "CASE",  "CURRENT_DATE", "CURRENT_TIME", "CURRENT_TIMESTAMP",
    "CURRENT_USER", "ELSE",    "FALSE", "IN",           "IS",           "LIKE",
    "NOT",          "NULL",    "OR",    "SELECT",       "THEN",         "TRUE",
    "WHEN",         "WHERE"};

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

// Keywords are ASCII: Unicode folding would take the long s for an S.
bool IsKeyword(std::string_view word, std::string_view keyword) {
  // Only `word` is folded, so `keyword` has to be in upper case; the lengths must agree too.
  return std::equal(word.begin(), word.end(), keyword.begin(), keyword.end(),
                    [](char a, char b) { return (a >= 'a' && a <= 'z' ? a - 'a' + 'A' : a) == b; });
}

size_t SkipWhile(std::string_view text, size_t at, bool (*test)(char)) {
  while (at < text.size() && test(text[at])) ++at;
  return at;
}

size_t EndOfNumber(std::string_view text) {
  size_t end = SkipWhile(text, 0, IsDigit);
  if (end < text.size() && text[end] == '.') end = SkipWhile(text, end + 1, IsDigit);
  // An exponent counts only with digits behind it. In "1e+" the number ends at 1, and the check
  // below then rejects "1e".
  if (end + 1 < text.size() && (text[end] == 'e' || text[end] == 'E')) {
    const size_t digits = end + (text[end + 1] == '+' || text[end + 1] == '-' ? 2 : 1);
    if (const size_t behind = SkipWhile(text, digits, IsDigit); behind > digits) end = behind;
  }
  // "12abc" is refused as a whole instead of becoming 12 and a name.
  if (const size_t word = SkipWhile(text, end, IsWordCharacter); word > end) {
    Reject(SqlError::kSyntax, text.substr(0, word));
  }
  return end;
}

// Needs a text that begins with something other than a blank. Numbers are tried before words,
// because digits are word characters as well.
Token FirstToken(std::string_view text) {
  // N'…' is a text like any other.
  if (text.starts_with("N'") || text.starts_with("n'")) text.remove_prefix(1);
  const char first = text[0];
  if (first == '\'' || first == '"') {
    const size_t end = EndOfQuoted(text, 0);
    if (end == text.npos) Reject(SqlError::kSyntax, text);
    return {first == '"' ? Kind::QuotedName : Kind::Text, text.substr(0, end)};
  }
  if (IsDigit(first) || (first == '.' && text.size() > 1 && IsDigit(text[1]))) {
    return {Kind::Number, text.substr(0, EndOfNumber(text))};
  }
  if (IsWordCharacter(first)) return {Kind::Word, text.substr(0, SkipWhile(text, 0, IsWordCharacter))};
  // Has to come before the symbols, or "--" would pass as two minus signs.
  for (const std::string_view mark : kBeyondOneExpression) {
    if (text.starts_with(mark)) Reject(SqlError::kNotAlone, mark);
  }
  for (const std::string_view symbol : kSymbols) {
    if (text.starts_with(symbol)) return {Kind::Symbol, text.substr(0, symbol.size())};
  }
  Reject(SqlError::kSyntax, text.substr(0, 1));
}

}  // namespace

bool Token::Is(std::string_view spelling) const {
  return (kind == Kind::Word || kind == Kind::Symbol) && IsKeyword(raw, spelling);
}

String Token::Content() const {
  if (kind != Kind::Text && kind != Kind::QuotedName) return String(raw);
  String content;
  // A quote inside can only be the first of a pair, so it is copied once and both are stepped
  // over: 'it''s' gives it's.
  for (size_t i = 1; i + 1 < raw.size(); i += raw[i] == raw[0] ? 2 : 1) content += raw[i];
  return content;
}

std::vector<Token> Tokenize(std::string_view text) {
  if (text.find('\0') != text.npos || !IsUtf8(text)) Reject(SqlError::kSyntax, "");
  std::vector<Token> tokens;
  for (size_t at = SkipWhile(text, 0, IsBlank); at < text.size(); at = SkipWhile(text, at, IsBlank)) {
    if (tokens.size() == kMaxTokens) Reject(SqlError::kTooDeep, "");
    const Token& token = tokens.emplace_back(FirstToken(text.substr(at)));
    // Taken from the token's end, not its length: for N'a' the view begins one byte late.
    at = token.raw.data() + token.raw.size() - text.data();
  }
  // Added for an empty text too: Parser::Peek needs at least one token.
  tokens.push_back({Kind::End, text.substr(text.size())});
  return tokens;
}

bool IsWordCharacter(char c) {
  // Setting this bit makes capitals small and turns nothing else in ASCII into a letter: "@"
  // becomes "`".
  const int small = c | 0x20;
  return IsDigit(c) || c == '_' || (small >= 'a' && small <= 'z') || static_cast<unsigned char>(c) >= 0x80;
}

bool IsReserved(std::string_view word) {
  return std::any_of(std::begin(kReserved), std::end(kReserved),
                     [&](std::string_view reserved) { return IsKeyword(word, reserved); });
}

size_t EndOfQuoted(std::string_view text, size_t start) {
  const char quote = text[start];
  // Behind a doubled quote the search goes on at `at + 2`, so ''' counts as never closed.
  for (size_t at = text.find(quote, start + 1); at != text.npos; at = text.find(quote, at + 2)) {
    if (at + 1 == text.size() || text[at + 1] != quote) return at + 1;
  }
  return text.npos;
}

}  // namespace kelvo::sql
