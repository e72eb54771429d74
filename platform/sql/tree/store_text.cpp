#include "sql/tree/store_text.h"

#include <algorithm>

#include "base/text.h"
#include "sql/tree/standard_text.h"

namespace kelvo::sql {

namespace {

// All well inside SQLite's limits: 1000 levels, 32766 parameters, 127 arguments, 100 entries on its parser's stack.
constexpr size_t kMaxTerms = 400;
constexpr int kMaxNesting = 8;
constexpr size_t kMaxParametersOfList = 16;
constexpr size_t kMaxColumns = 126;

// Sorts behind every text that begins alike.
constexpr char kLastCharacter[] = "\U0010FFFF";

bool IsPlain(const NodePtr& node) { return !IsTemporal(node->type) && (node->op == Op::Field || !node->readsRow); }

// The column of a node that is a date or a day whose text begins with that day; else null.
const Node* DayColumn(const Node& node) {
  const Node& column = node.op == Op::Cast && node.type == Type::Date ? node[0] : node;
  return column.op == Op::Field && (column.type == Type::Date || column.type == Type::DateOnly) ? &column : nullptr;
}

void AppendJSONText(std::string_view text, String* json) {
  *json += '"';
  for (const char c : text) {
    if (c == '"' || c == '\\' || static_cast<unsigned char>(c) < ' ') {
      *json += Format("\\u%04x", static_cast<int>(c));
    } else {
      *json += c;
    }
  }
  *json += '"';
}

String JSONList(std::span<const Cell> items) {
  String json;
  for (const Cell& item : items) {
    json += json.empty() ? '[' : ',';
    if (item.kind == Cell::Text) {
      AppendJSONText(item.View(), &json);
    } else {
      json += item.IsNull() ? "null" : std::to_string(item.i);
    }
  }
  return json + ']';
}

class Translator {
 public:
  explicit Translator(const DateZone* dates) : m_zone(ZoneText(dates)) {}

  StoreText Translate(const Node& root) {
    if (root.type == Type::Truth) {
      m_function = kEvaluateOrNullFunction;
      Condition(root, 0, true);
    } else {
      Value(root);
    }
    return std::move(m_out);
  }

 private:
  void Write(std::string_view sql) { m_out.sql += sql; }

  void Bind(const Cell& value) {
    Write("?");
    m_out.values.push_back(value);
  }

  void BindText(String text) { Bind(Cell::OfText(m_out.texts.emplace_front(std::move(text)))); }

  void Value(const Node& node) {
    // A date column holds texts of several forms; the evaluator answers in one.
    if (node.op == Op::Field && node.type != Type::Date) return Write(QuoteName(node.text));
    if (node.op == Op::Literal && node.value.kind != Cell::Date) return Bind(node.value);
    Evaluated(node);
  }

  void Evaluated(const Node& node) {
    std::vector<int> fields;
    String letters, columns;
    const String text = StandardText(node, [&](const Node& field) {
      const size_t place = std::find(fields.begin(), fields.end(), field.field) - fields.begin();
      if (place == fields.size()) {
        if (place == kMaxColumns) Reject(SqlError::kTooDeep, field.text);
        fields.push_back(field.field);
        letters += TypeLetter(field.fieldType);
        columns += ", " + QuoteName(field.text);
      }
      return QuoteName(std::to_string(place));
    });
    Write(Format("%s(", m_function));
    BindText(letters + m_zone + ":" + text);
    Write(columns + ")");
  }

  // `filters`: no NOT stands above, so false and unknown are the same to the search.
  void Condition(const Node& node, int nesting, bool filters) {
    const bool isLogical = node.op == Op::And || node.op == Op::Or || node.op == Op::Not;
    Write("(");
    if (isLogical && nesting < kMaxNesting && m_terms + node.operands.size() <= kMaxTerms) {
      Logical(node, nesting, filters);
    } else if (!PlainPredicate(node)) {
      if (filters && !node.negated) IndexRange(node);
      Evaluated(node);
    }
    Write(")");
  }

  void Logical(const Node& node, int nesting, bool filters) {
    m_terms += node.operands.size();
    for (size_t i = 0; i < node.operands.size(); ++i) {
      if (node.op == Op::Not) Write("NOT ");
      if (i > 0) Write(node.op == Op::And ? " AND " : " OR ");
      Condition(node[i], nesting + 1, filters && node.op != Op::Not);
    }
  }

  // False, with nothing written, when it is not one of columns and values alone.
  bool PlainPredicate(const Node& node) {
    if (node.op == Op::IsNull && node[0].op == Op::Field) {
      Write(QuoteName(node[0].text) + (node.negated ? " IS NOT NULL" : " IS NULL"));
      return true;
    }
    if (!IsComparison(node.op) && node.op != Op::Between && node.op != Op::In) return false;
    if (!std::all_of(node.operands.begin(), node.operands.end(), IsPlain)) return false;
    // SQLite does not read every real number back from a text as it was.
    const std::vector<Cell>& list = node.sortedList;
    const bool isLong = node.operands.size() > 1 + kMaxParametersOfList;
    const auto isReal = [](const Cell& item) { return item.kind == Cell::Real; };
    if (isLong && (list.empty() || std::any_of(list.begin(), list.end(), isReal))) return false;

    Value(node[0]);
    Write(Format(" %s%s %s", node.negated ? "NOT " : "", OperatorText(node.op), node.op == Op::In ? "(" : ""));
    if (isLong) {
      Write("SELECT value FROM json_each(");
      BindText(JSONList(list));
      Write(")");
    }
    for (size_t i = 1; !isLong && i < node.operands.size(); ++i) {
      if (i > 1) Write(node.op == Op::In ? ", " : " AND ");
      Value(node[i]);
    }
    if (node.op == Op::In) Write(")");
    return true;
  }

  // Bounds on the column's text that hold for every row which the predicate takes, each followed by AND. An index
  // serves them, and the evaluator decides among the few rows left.
  void IndexRange(const Node& node) {
    if (node.op == Op::Like) return PrefixRange(node);
    if (node.op == Op::Between) {
      DayRange(node[0], Op::GreaterOrEqual, node[1]);
      DayRange(node[0], Op::LessOrEqual, node[2]);
    } else if (IsComparison(node.op) && node.op != Op::NotEqual) {
      const bool isLess = node.op == Op::Less || node.op == Op::LessOrEqual;
      DayRange(node[0], node.op, node[1]);
      DayRange(node[1], node.op == Op::Equal ? Op::Equal : isLess ? Op::Greater : Op::Less, node[0]);
    }
  }

  void DayRange(const Node& date, Op op, const Node& bound) {
    const Node* column = DayColumn(date);
    if (!column || bound.readsRow) return;
    // The text of a date with an offset may begin with another day than its moment has. Beyond the calendar is no
    // bound.
    const int slack = column->type == Type::Date ? 2 : 0;
    const auto writeDay = [&](std::string_view comparison, int days, std::string_view open) {
      Write(Format("%s %s ifnull(date(substr(", QuoteName(column->text), comparison));
      Value(bound);
      Write(Format(", 1, 10), '%d days'), '%s') AND ", days, open));
    };
    if (op != Op::Less && op != Op::LessOrEqual) writeDay(">=", -slack, "");
    if (op != Op::Greater && op != Op::GreaterOrEqual) writeDay("<", slack + 1, "~");
  }

  void PrefixRange(const Node& like) {
    if (like[0].op != Op::Field || like[1].op != Op::Literal) return;
    const String& pattern = like[1].text;
    const size_t escape = like.operands.size() > 2 ? pattern.find(like[2].text) : pattern.npos;
    const String prefix = pattern.substr(0, std::min(pattern.find_first_of("%_"), escape));
    if (prefix.empty()) return;
    Write(QuoteName(like[0].text) + " BETWEEN ");
    BindText(prefix);
    Write(" AND ");
    BindText(prefix + kLastCharacter);
    Write(" AND ");
  }

  const String m_zone;
  StoreText m_out;
  const char* m_function = kEvaluateFunction;
  size_t m_terms = 0;
};

}  // namespace

// A colon ends the part of the text in which it stands.
String ZoneText(const DateZone* dates) { return dates ? kZoneMark + Replace(dates->Name(), ":", ".") : String(); }

StoreText MakeStoreText(const Node& root, const DateZone* dates) { return Translator(dates).Translate(root); }

}  // namespace kelvo::sql
