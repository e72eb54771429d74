#include "sql/tree/store_text.h"

#include <algorithm>

#include "base/text.h"
#include "sql/conversions.h"
#include "sql/tree/standard_text.h"
#include "sql/tree/values.h"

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

// Other programs put texts among numbers, and blobs among texts. Answers show null for them, so every search must take
// them for null. SQLite sorts numbers before texts and texts before blobs: what fits a column stands before this.
std::string_view EndOf(const Node& column) {
  if (column.op != Op::Field || column.type == Type::Unknown || column.fieldType == FieldType::OID) return "";
  return IsNumber(column.type) ? "''" : IsText(column.type) ? "x''" : "";
}

// Compared byte by byte where SQLite lacks the order that the column asks for.
String NameOf(const Node& column) { return QuoteName(column.text) + (column.hasForeignOrder ? " COLLATE BINARY" : ""); }

// The column with null for what does not fit it.
String GuardedName(const Node& column) {
  const String name = NameOf(column);
  if (column.type == Type::TimeOnly) return Format("iif(%1 GLOB '[0-9]*:[0-9]*', %1, NULL)", name);
  if (IsTemporal(column.type)) return Format("iif(%1 GLOB '[0-9]*-[0-9]*-[0-9]*', %1, NULL)", name);
  const std::string_view end = EndOf(column);
  return end.empty() ? name : Format("iif(%1 < %2, %1, NULL)", name, end);
}

// Whether the predicate takes what stands behind the end of that operand.
bool ReachesEnd(Op op, size_t operand) {
  if (operand == 0) return op == Op::Greater || op == Op::GreaterOrEqual;
  return op == Op::Less || op == Op::LessOrEqual || (op == Op::Between && operand == 2);
}

// The column that an equality compares with literals, where these have several forms in the file; else null.
const Node* ManyFormedColumn(const Node& predicate) {
  if (predicate.op != Op::Equal && predicate.op != Op::NotEqual && predicate.op != Op::In) return nullptr;
  const auto isValue = [](const NodePtr& item) {
    return item->op == Op::Literal && (IsNumber(item->type) || item->type == Type::Text);
  };
  if (!std::all_of(predicate.operands.begin() + 1, predicate.operands.end(), isValue)) return nullptr;
  const Node& column = predicate[0].op == Op::Cast ? predicate[0][0] : predicate[0];
  const bool isLoose = column.op == Op::Field && column.type == Type::Unknown;
  return isLoose || (predicate[0].op == Op::Field && column.fieldType == FieldType::Single) ? &column : nullptr;
}

// Some programs widen 32-bit numbers on their way into the file: 0.10000000149011612 is shown as 0.1.
double Widened(double shown) {
  const double wide = static_cast<float>(shown);
  return ShortenedSingle(wide) == shown ? wide : shown;
}

// Whether the predicate orders a column of such numbers against that operand, a literal.
bool IsBoundOfSingle(const Node& predicate, size_t place) {
  const Op op = predicate.op;
  const Node& column = predicate[place == 0 ? 1 : 0];
  return (op == Op::Between || (IsComparison(op) && op != Op::Equal && op != Op::NotEqual)) &&
         predicate[place].op == Op::Literal && predicate[place].value.kind == Cell::Real && column.op == Op::Field &&
         column.fieldType == FieldType::Single;
}

// That literal, moved so that both forms of the number lie on the same side of it.
Cell BoundOfSingle(const Node& predicate, size_t place) {
  const Op op = predicate.op;
  const bool isLarger = place == 0 ? op == Op::Less || op == Op::GreaterOrEqual
                                   : op == Op::Greater || op == Op::LessOrEqual || place == 2;
  const double shown = predicate[place].value.r, wide = Widened(shown);
  return Cell::OfReal(isLarger ? std::max(shown, wide) : std::min(shown, wide));
}

String TextOfNumber(const Cell& number) {
  return number.kind == Cell::Int ? std::to_string(number.i) : NumberText(RealOf(number));
}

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
    } else if (root.op == Op::Field && root.fieldType == FieldType::Single) {
      // Both forms of a number are one group.
      Evaluated(root);
    } else {
      // Texts stay bare, so that an index can group them.
      Value(root, !IsText(root.type));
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

  // `guards`: what does not fit a column becomes null in its place.
  void Value(const Node& node, bool guards = false) {
    // A date column holds texts of several forms; the evaluator answers in one.
    if (node.op == Op::Field && node.type != Type::Date) {
      return Write(guards ? GuardedName(node) : NameOf(node));
    }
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
        letters += field.type == Type::Unknown ? kLooseLetter : TypeLetter(field.fieldType);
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
    } else if (!NullTest(node) && !Equality(node, filters) && !PlainPredicate(node, filters)) {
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

  // False, with nothing written, when it is not one of a column.
  bool NullTest(const Node& node) {
    if (node.op != Op::IsNull || node[0].op != Op::Field) return false;
    const String name = NameOf(node[0]);
    const std::string_view end = EndOf(node[0]);
    Write(name + (node.negated ? " IS NOT NULL" : " IS NULL"));
    if (IsTemporal(node[0].type)) {
      Write(node.negated ? " AND " : " OR ");
      Evaluated(node);
    } else if (!end.empty()) {
      Write(Format(node.negated ? " AND %s < %s" : " OR %s >= %s", name, end));
    }
    return true;
  }

  // Lists the literals in each form that the column may hold, for an index to find.
  bool Equality(const Node& node, bool filters) {
    const Node* column = ManyFormedColumn(node);
    if (!column || node.operands.size() > 1 + kMaxParametersOfList) return false;
    const bool isNegated = node.negated || node.op == Op::NotEqual;
    Value(*column, isNegated || !filters);
    Write(isNegated ? " NOT IN (" : " IN (");
    for (size_t i = 1; i < node.operands.size(); ++i) {
      const Cell& literal = node[i].value;
      if (i > 1) Write(", ");
      Bind(literal);
      if (literal.IsNull()) continue;
      Write(", ");
      if (column->type != Type::Unknown) {
        Bind(literal.kind == Cell::Real ? Cell::OfReal(Widened(literal.r)) : literal);
      } else if (literal.kind != Cell::Text) {
        BindText(TextOfNumber(literal));
      } else {
        const Cell number = NumberFromText(literal.View());
        Bind(!number.IsNull() && TextOfNumber(number) == literal.View() ? number : literal);
      }
    }
    Write(")");
    return true;
  }

  // Makes a predicate null where one of its columns holds what does not fit, and gives what ends that. Round the whole:
  // within an expression a text would lose the way in which its column compares.
  String OpenGuard(const Node& predicate) {
    String fits;
    for (const NodePtr& operand : predicate.operands) {
      const std::string_view end = operand->readsRow ? EndOf(*operand) : "";
      if (!end.empty()) fits += Format("%s%s < %s", fits.empty() ? "" : " AND ", NameOf(*operand), end);
    }
    if (fits.empty()) return "";
    Write("iif(" + fits + ", ");
    return ", NULL)";
  }

  // False, with nothing written, when it is not one of columns and values alone.
  bool PlainPredicate(const Node& node, bool filters) {
    if (!IsComparison(node.op) && node.op != Op::Between && node.op != Op::In) return false;
    if (!std::all_of(node.operands.begin(), node.operands.end(), IsPlain)) return false;
    // SQLite does not read every real number back from a text as it was.
    const std::vector<Cell>& list = node.sortedList;
    const bool isLong = node.operands.size() > 1 + kMaxParametersOfList;
    const auto isReal = [](const Cell& item) { return item.kind == Cell::Real; };
    if (isLong && (list.empty() || std::any_of(list.begin(), list.end(), isReal))) return false;

    const auto columns = std::ranges::count_if(node.operands, [](const NodePtr& operand) { return operand->readsRow; });
    const bool mayUseIndex = filters && columns == 1 && !node.negated && node.op != Op::NotEqual;
    // BETWEEN and IN may know their answer though one of their bounds or items is null.
    const bool isGuarded = !mayUseIndex && (IsComparison(node.op) || (columns == 1 && node[0].readsRow));
    String bounds = isGuarded ? OpenGuard(node) : String();
    const auto writeOperand = [&](size_t i) {
      IsBoundOfSingle(node, i) ? Bind(BoundOfSingle(node, i)) : Value(node[i], !mayUseIndex && !isGuarded);
      const std::string_view end = EndOf(node[i]);
      if (mayUseIndex && !end.empty() && ReachesEnd(node.op, i)) {
        bounds += Format(" AND %s < %s", NameOf(node[i]), end);
      }
    };
    writeOperand(0);
    Write(Format(" %s%s %s", node.negated ? "NOT " : "", OperatorText(node.op), node.op == Op::In ? "(" : ""));
    if (isLong) {
      Write("SELECT value FROM json_each(");
      BindText(JSONList(list));
      Write(")");
    }
    for (size_t i = 1; !isLong && i < node.operands.size(); ++i) {
      if (i > 1) Write(node.op == Op::In ? ", " : " AND ");
      writeOperand(i);
    }
    if (node.op == Op::In) Write(")");
    Write(bounds);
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
    Write(NameOf(like[0]) + " BETWEEN ");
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

String KeyColumn(const Field& field) {
  Node column;
  column.op = Op::Field;
  column.type = field.isLoose ? Type::Unknown : TypeOf(field.type);
  column.fieldType = field.type;
  column.text = field.name;
  column.hasForeignOrder = field.hasForeignOrder;
  return IsText(column.type) ? NameOf(column) : GuardedName(column);
}

// A colon ends the part of the text in which it stands.
String ZoneText(const DateZone* dates) { return dates ? kZoneMark + Replace(dates->Name(), ":", ".") : String(); }

StoreText MakeStoreText(const Node& root, const DateZone* dates) { return Translator(dates).Translate(root); }

}  // namespace kelvo::sql
