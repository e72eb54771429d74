#pragma once

#include <functional>
#include <optional>

#include "sql/tree/lexer.h"
#include "sql/tree/node.h"

// Makes a tree of the tokens of SQL.
namespace kelvo::sql {

// How a HAVING condition gets its aggregates.
struct AggregateScope {
  // What the names inside an aggregate mean.
  const Fields& fields;
  // Gives the node that stands for the aggregate; the argument of COUNT(*) is null.
  std::function<NodePtr(std::string_view kind, NodePtr argument, bool distinct)> add;
};

// Reads expressions by recursive descent; the statements around them are read with its other methods.
class Parser {
 public:
  Parser(std::string_view text, const Fields& fields) : m_tokens(Tokenize(text)), m_fields(&fields) {}

  void AllowClassReads() { m_mayReadClasses = true; }
  // Allows calls of kToUtcFunction and kFromUtcFunction.
  void AllowZone(DateZonePtr dates) { m_dates = std::move(dates); }
  void AllowAggregates(const AggregateScope* scope) { m_aggregates = scope; }

  NodePtr ParseExpression();
  // Plain or quoted, perhaps qualified.
  String ParseName();
  // The position of the field that is named next.
  int ParseField();

  const Token& Peek(size_t ahead = 0) const { return m_tokens[std::min(m_next + ahead, m_tokens.size() - 1)]; }
  bool AtEnd() const { return Peek().kind == Token::Kind::End; }
  // Takes the next token when it is this keyword or symbol.
  bool Accept(std::string_view spelling);
  void Expect(std::string_view spelling);
  void ExpectEnd() const;

 private:
  class Level;

  const Token& Take();
  [[noreturn]] void RejectNext() const;

  NodePtr ParseChain(Op op);
  NodePtr ParseNegation();
  NodePtr ParsePredicate();
  NodePtr ParseConcatenation();
  NodePtr ParseSum();
  NodePtr ParseProduct();
  NodePtr ParseSigned();
  NodePtr ParsePrimary();
  NodePtr ParseNumber(bool negative);
  NodePtr ParseWord();
  NodePtr ParseDateLiteral();
  NodePtr ParseInterval();
  NodePtr ParseCase();
  Nodes ParseList();

  // These begin behind the opening parenthesis and end before the closing one.
  NodePtr ParseCall(const Token& name);
  NodePtr ParseAggregate(const Token& name, std::string_view kind);
  NodePtr ParseCast();
  NodePtr ParseTrim();
  NodePtr ParseExtract();
  Nodes ParseArguments(std::initializer_list<std::string_view> separators);

  std::vector<Token> m_tokens;
  size_t m_next = 0;
  int m_level = 0;
  const Fields* m_fields;
  const AggregateScope* m_aggregates = nullptr;
  bool m_mayReadClasses = false;
  DateZonePtr m_dates;
};

// Counts one pair of parentheses or one CASE while it is read.
class Parser::Level {
 public:
  explicit Level(Parser& parser) : m_level(parser.m_level) {
    if (++m_level > kMaxDepth) Reject(SqlError::kTooDeep, "");
  }
  ~Level() { --m_level; }

 private:
  int& m_level;
};

}  // namespace kelvo::sql
