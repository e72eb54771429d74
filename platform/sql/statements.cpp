#include <algorithm>

#include "base/text.h"
#include "com/error_info.h"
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

String Sentence(const SqlError& error) {
  const std::string_view sentence = TextOf(sqlValidateErrors, error.code);
  if (error.code == SqlError::kUnknownField) return Format(sentence, error.text);
  return error.text.empty() ? String(sentence) : Format("%s [%s]", sentence, error.text);
}

// `read` gives the result; here rejections become failures.
template <class Result, class Read>
HRESULT ReadInto(Result* result, SqlError* error, const Read& read) {
  if (!result) return E_POINTER;
  return Guarded([&] {
    Result made{};
    HRESULT code = S_OK;
    try {
      made = read();
    } catch (SqlError& rejection) {
      rejection.text.resize(FirstChars(rejection.text, kMaxQuotedCharacters).size());
      code = Refuse(E_INVALID_SQL, Sentence(rejection));
      if (error) *error = std::move(rejection);
    }
    *result = std::move(made);
    return code;
  });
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
  parser.ParseName();
  parser.Expect("SET");
  UpdatePlan plan;
  do {
    const int position = parser.ParseField();
    const Field& field = fields[position];
    const bool isTaken = std::any_of(plan.targets.begin(), plan.targets.end(),
                                     [&](const auto& target) { return target.first == position; });
    if (!field.editable || isTaken) Reject(SqlError::kSyntax, field.name);
    parser.Expect("=");
    plan.targets.emplace_back(position, sql::Compile(sql::AsValueOf(field, parser.ParseExpression())));
  } while (parser.Accept(","));
  if (parser.Accept("WHERE")) plan.condition = ReadCondition(parser);
  parser.ExpectEnd();
  return plan;
}

ExpressionPtr ReadSql(Parser& parser, SqlKind kind, const Fields& fields) {
  if (kind == SqlKind::Statement) return ReadUpdate(parser, fields).condition;
  if (kind == SqlKind::Where) return parser.AtEnd() ? nullptr : ReadCondition(parser);
  if (parser.AtEnd()) Reject(SqlError::kEmpty, "");
  NodePtr value = parser.ParseExpression();
  parser.ExpectEnd();
  return sql::Compile(sql::AsValue(std::move(value)));
}

void ReadSelectItems(Parser& parser, const Fields& fields, std::vector<SelectItem>* items) {
  if (parser.AtEnd() ? items->empty() : parser.Accept("*")) {
    for (int i = 0; i < fields.Count(); ++i)
      items->push_back({fields[i].name, sql::Compile(sql::MakeField(fields[i], i))});
    return;
  }
  NodePtr value = sql::AsValue(parser.ParseExpression());
  const bool hasOwnName = parser.Accept("AS");
  if (!hasOwnName && value->op != sql::Op::Field) Reject(SqlError::kSyntax, sql::StandardText(*value));
  String name = hasOwnName ? parser.ParseName() : value->text;
  items->push_back({std::move(name), sql::Compile(std::move(value))});
}

FieldType AggregateType(std::string_view kind, const sql::Node* argument) {
  if (kind == "count") return FieldType::BigInteger;
  const bool picks = kind == "min" || kind == "max";
  if (picks ? argument->type == sql::Type::Bytes : !sql::IsNumber(argument->type)) {
    Reject(SqlError::kTypes, sql::StandardText(*argument));
  }
  return picks || kind == "sum" ? sql::FieldTypeOf(argument->type) : FieldType::Double;
}

}  // namespace

HRESULT ParseSql(std::string_view text, SqlKind kind, const Fields& fields, ExpressionPtr* out, SqlError* error) {
  return ReadInto(out, error, [&] {
    Parser parser(text, fields);
    return ReadSql(parser, kind, fields);
  });
}

HRESULT ParseRule(std::string_view text, SqlKind kind, const Fields& fields, ExpressionPtr* out, SqlError* error) {
  return ReadInto(out, error, [&] {
    Parser parser(text, fields);
    parser.AllowClassReads();
    return ReadSql(parser, kind, fields);
  });
}

HRESULT ParseUpdate(std::string_view text, const Fields& fields, UpdatePlan* plan, SqlError* error) {
  return ReadInto(plan, error, [&] {
    Parser parser(text, fields);
    return ReadUpdate(parser, fields);
  });
}

HRESULT ParseFieldList(std::string_view text, const Fields& fields, std::vector<SelectItem>* items) {
  return ReadInto(items, nullptr, [&] {
    Parser parser(text, fields);
    std::vector<SelectItem> read;
    do {
      ReadSelectItems(parser, fields, &read);
      if (read.size() > kMaxSelectItems) Reject(SqlError::kTooDeep, read.back().name);
    } while (parser.Accept(","));
    parser.ExpectEnd();
    return read;
  });
}

HRESULT ParseOrderBy(std::string_view text, const Fields& fields, std::vector<OrderItem>* items) {
  return ReadInto(items, nullptr, [&] {
    Parser parser(text, fields);
    std::vector<OrderItem> read;
    if (parser.AtEnd()) return read;
    if (parser.Peek(1).Is("BY") && parser.Accept("ORDER")) parser.Expect("BY");
    do {
      const int field = parser.ParseField();
      const bool descending = !parser.Accept("ASC") && parser.Accept("DESC");
      // A second mention orders nothing.
      if (std::none_of(read.begin(), read.end(), [&](const OrderItem& item) { return item.field == field; })) {
        read.push_back({field, descending});
      }
    } while (parser.Accept(","));
    parser.ExpectEnd();
    return read;
  });
}

HRESULT ParseOrderBy(std::string_view text, const Fields& fields, String* clean) {
  if (!clean) return E_POINTER;
  std::vector<OrderItem> items;
  RETURN_IF_FAILED(ParseOrderBy(text, fields, &items));
  std::vector<String> texts;
  for (const OrderItem& item : items) {
    texts.push_back(sql::NameText(fields[item.field].name) + (item.descending ? " DESC" : " ASC"));
  }
  *clean = Join(texts, ", ");
  return S_OK;
}

HRESULT ParseHaving(std::string_view text, const Fields& fields, const Fields& results, Having* having,
                    SqlError* error) {
  return ReadInto(having, error, [&] {
    Having read;
    const auto addAggregate = [&](std::string_view kind, NodePtr argument, bool distinct) {
      const int position = results.Count() + static_cast<int>(read.aggregates.size());
      Field result{.name = Format("kelvo_aggregate_%d", position), .type = AggregateType(kind, argument.get())};
      while (results.Find(result.name) >= 0) result.name += '_';
      read.aggregates.push_back(
          {String(kind), argument ? sql::Compile(std::move(argument)) : nullptr, distinct, result});
      return sql::MakeField(result, position);
    };
    const sql::AggregateScope scope{fields, addAggregate};
    Parser parser(text, results);
    parser.AllowAggregates(&scope);
    if (!parser.AtEnd()) read.condition = ReadCondition(parser);
    return read;
  });
}

}  // namespace kelvo
