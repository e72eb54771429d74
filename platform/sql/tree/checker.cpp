/*
 * Builds an expression tree from the bottom up. Each maker takes over finished operands, works out
 * the type they can share, converts them to it and joins them under a new node that knows its own
 * type, depth and whether it needs a row. Literals are converted on the spot, while computed
 * operands get a Cast node that runs for each row. What does not fit leaves through Reject, so a
 * maker that returns has a tree whose types the evaluator can rely on.
 */
#include "sql/tree/checker.h"

#include <algorithm>
#include <map>
#include <optional>

#include "base/text.h"
#include "sql/conversions.h"
#include "sql/tree/functions.h"
#include "sql/tree/standard_text.h"

namespace kelvo::sql {

namespace {

// From this length on the equalities in a chain of OR become lists, which an index serves in one step.
constexpr size_t kLongChain = 16;

// The message shows the node as text, so call this before the node is moved away.
[[noreturn]] void RejectType(const Node& node) { Reject(SqlError::kTypes, StandardText(node)); }

bool IsLiteral(const Node& node) { return node.op == Op::Literal; }

// Depth and readsRow are drawn from the operands, which must therefore be finished before they
// come here.
NodePtr MakeNode(Op op, Type type, Nodes operands) {
  auto node = std::make_unique<Node>(Node{.op = op, .type = type, .operands = std::move(operands)});
  for (const NodePtr& operand : node->operands) {
    node->depth = std::max(node->depth, operand->depth + 1);
    node->readsRow |= operand->readsRow;
  }
  // Tested at each new node, so code that walks the tree by recursion has a bounded stack.
  if (node->depth > kMaxDepth) Reject(SqlError::kTooDeep, "");
  return node;
}

// Empty when the text is no date or names no offset, so a written offset of zero can still be told
// from none.
std::optional<int16_t> OffsetOf(std::string_view date) {
  const std::optional<DateParts> parts = ParseDateParts(Trim(date));
  return parts && parts->hasOffset ? std::optional(parts->offsetMinutes) : std::nullopt;
}

// A literal is converted at once, so that one that is no such value is refused and not taken for null.
NodePtr Coerce(NodePtr node, Type type) {
  if (node->type == type) return node;
  // MakeCast comes back here only for literals, which never take this line, so the two cannot call
  // each other without end.
  if (!IsLiteral(*node)) return MakeCast(std::move(node), type);
  if (!CanConvert(node->type, type)) RejectType(*node);
  // 2^63 is the first real beyond the 64-bit integers. Written with a negation, the test refuses
  // NaN as well.
  if (type == Type::Integer && node->type == Type::Real && !(std::abs(node->value.r) < 0x1p63)) RejectType(*node);
  Scratch scratch;
  const Cell value = Convert(node->value, node->type, type, scratch);
  // Convert answers null for a text that is no such value, as 'abc' for a number. A literal that
  // was null before stays allowed.
  if (value.IsNull() && !node->value.IsNull()) RejectType(*node);
  NodePtr literal = MakeLiteral(value, type);
  // The offset is read from the old node, as the new literal has the text of the converted value.
  if (type == Type::Date) literal->offset = OffsetOf(node->text);
  return literal;
}

// Clients write numbers in quotes and flags as TRUE.
NodePtr AsNumber(NodePtr node) {
  if (IsNumber(node->type)) return node;
  if (node->type == Type::Unknown) {
    // A column that may hold anything is read as Real, so that a fraction in it is not lost.
    const Type type = IsLiteral(*node) ? Type::Integer : Type::Real;
    return Coerce(std::move(node), type);
  }
  // Only literals are taken as numbers here. A computed text or condition needs a CAST or a CASE
  // of its own.
  if (!IsLiteral(*node) || (node->type != Type::Text && node->type != Type::Truth)) RejectType(*node);
  // A flag is already held as a whole number, so TRUE passes on as 1.
  const Cell number = node->type == Type::Text ? NumberFromText(node->text) : node->value;
  if (number.IsNull()) RejectType(*node);
  return MakeLiteral(number, number.kind == Cell::Int ? Type::Integer : Type::Real);
}

// Comparing: the operands are only held against each other. Choosing: one of them becomes the
// result, so its type must suit them all.
enum class Purpose { Comparing, Choosing };

// The type to which both sides can be brought, or nothing. An Integer beside a Real gives Real.
// Two text types that differ are compared as Guid, but a result that may be either of them is
// Text.
std::optional<Type> Join(Type a, Type b, Purpose purpose) {
  if (a == b || b == Type::Unknown) return a;
  if (a == Type::Unknown) return b;
  if (IsNumber(a) && IsNumber(b)) return Type::Real;
  if (IsText(a) && IsText(b)) return purpose == Purpose::Comparing ? Type::Guid : Type::Text;
  if (HasDay(a) && HasDay(b)) return Type::Date;
  return std::nullopt;
}

// What is computed decides first, then literals that tell their type, and last those in quotes.
Type CommonType(const std::vector<NodePtr*>& nodes, Purpose purpose) {
  // Turn 0 is for computed operands, 1 for literals with a type of their own, 2 for literals in
  // quotes.
  const auto turnOf = [](const Node& node) { return !IsLiteral(node) ? 0 : node.type == Type::Text ? 2 : 1; };
  Type common = Type::Unknown;
  for (int turn = 0; turn < 3; ++turn) {
    for (NodePtr* slot : nodes) {
      if (turnOf(**slot) != turn) continue;
      // A literal in quotes beside a number is parsed at once, so whether it is whole or real
      // takes part in the common type.
      if (turn > 0 && IsNumber(common)) *slot = AsNumber(std::move(*slot));
      const Node& node = **slot;
      if (IsInterval(node.type) || node.type == Type::Bytes) RejectType(node);
      // Such a literal follows the type found so far instead of changing it: a quoted date beside
      // a date column, or a plain number beside a text. Unify converts it afterwards.
      const bool adapts =
          (turn == 2 && IsTemporal(common)) || (turn == 1 && common == Type::Text && IsNumber(node.type));
      const std::optional<Type> joined = adapts ? common : Join(common, node.type, purpose);
      if (!joined) RejectType(node);
      common = *joined;
    }
  }
  // Stamps are compared as dates, even when the operands are stamps throughout.
  if (purpose == Purpose::Comparing && common == Type::Stamp) return Type::Date;
  // Beside a column that may hold anything, a time of day or a fraction counts too.
  const auto isLoose = [](const NodePtr* node) { return (*node)->op == Op::Field && (*node)->type == Type::Unknown; };
  if (std::ranges::none_of(nodes, isLoose)) return common;
  // As DateOnly, a loose cell with 10:30 on a day would equal that day; as Integer, 1.5 could pass
  // for a whole number.
  return common == Type::DateOnly ? Type::Date : common == Type::Integer ? Type::Real : common;
}

// Converts the operands in place through their slots and returns the type they now share, save for
// compared numbers, which may stay a mix of Integer and Real.
Type Unify(const std::vector<NodePtr*>& nodes, Purpose purpose) {
  const Type common = CommonType(nodes, purpose);
  for (NodePtr* slot : nodes) {
    // Whole and real numbers compare exactly as they are.
    if (purpose == Purpose::Comparing && IsNumber(common) && (*slot)->type == Type::Unknown)
      *slot = AsNumber(std::move(*slot));
    // Brought to Real, 9007199254740993 would turn into 9007199254740992 and equal it.
    if (purpose == Purpose::Comparing && IsNumber(common)) continue;
    *slot = Coerce(std::move(*slot), common);
  }
  return common;
}

// The pointers lead into the vector, so it must not grow or move while they are in use.
std::vector<NodePtr*> Slots(Nodes& nodes) {
  std::vector<NodePtr*> slots;
  for (NodePtr& node : nodes) slots.push_back(&node);
  return slots;
}

// By the letters of Function::parameters.
NodePtr AsArgument(NodePtr node, char parameter) {
  const Type type = node->type;
  // Open operands have no firm type yet and may become what the parameter asks for.
  const bool isOpen = type == Type::Unknown || (IsLiteral(*node) && type == Type::Text);
  switch (parameter) {
    case 'N':
      return AsNumber(std::move(node));
    case 'I':
    case 'i':
      return Coerce(AsNumber(std::move(node)), Type::Integer);
    case 'D':
    case 'H':
      // A full date has both a day and a time, so it serves either letter unchanged.
      if (type == Type::Date) return node;
      if (!isOpen && !IsTemporal(type)) RejectType(*node);
      return Coerce(std::move(node), parameter == 'D' ? Type::DateOnly : Type::TimeOnly);
    default:
      if (IsText(type)) return node;
      // 'T' insists on text, whereas 'A' also turns other values into text; so CONCAT takes a
      // number and UPPER does not.
      if (parameter == 'T' && !isOpen) RejectType(*node);
      return Coerce(std::move(node), Type::Text);
  }
}

// The left side may be a value of another type, matched by its text; the pattern must itself be
// text.
void CheckLike(Nodes& operands) {
  operands[0] = AsArgument(std::move(operands[0]), 'A');
  operands[1] = AsArgument(std::move(operands[1]), 'T');
  if (operands.size() < 3) return;
  const Node& escape = *operands[2];
  // The evaluator takes the escape straight from the literal without evaluating it, so a computed
  // one cannot be allowed.
  if (!IsLiteral(escape) || escape.type != Type::Text || CountChars(escape.text) != 1) RejectType(escape);
}

// Turns x = 1 OR z > 4 OR x = 2 OR y = 3 into z > 4 OR x IN (1, 2) OR y IN (3). The order changes,
// which does not alter the truth of an OR.
Nodes GatherEqualities(Nodes alternatives) {
  Nodes gathered;
  std::map<int, Nodes> listOfField;
  for (NodePtr& alternative : alternatives) {
    Nodes& sides = alternative->operands;
    // The op is tested first because an alternative such as the literal TRUE has no operands to
    // look at. An equality with the literal on the left stays as it is.
    if (alternative->op != Op::Equal || sides[0]->op != Op::Field || !IsLiteral(*sides[1])) {
      gathered.push_back(std::move(alternative));
      continue;
    }
    Nodes& list = listOfField[sides[0]->field];
    // The first equality of a field lends its Field node as the operand that IN tests; those of
    // later ones are dropped.
    if (list.empty()) list.push_back(std::move(sides[0]));
    list.push_back(std::move(sides[1]));
  }
  for (auto& [field, list] : listOfField) gathered.push_back(MakePredicate(Op::In, std::move(list)));
  return gathered;
}

// A date and an interval or a number of days; or two dates, which give the days between them.
NodePtr MakeDateArithmetic(Op op, NodePtr date, NodePtr other) {
  // Dates can be neither multiplied nor divided.
  if (op != Op::Add && op != Op::Subtract) RejectType(*date);
  if (date->type == Type::TimeOnly) {
    if (other->type != Type::Span) RejectType(*other);
    return MakeNode(op, Type::TimeOnly, ListOf(std::move(date), std::move(other)));
  }
  Type result = Type::Date;
  // One date less another: both become full dates and the result is a Real, such as 1.5 for 36
  // hours. A sum of two dates goes on to AsNumber, which refuses it.
  if (op == Op::Subtract && HasDay(other->type)) {
    other = Coerce(std::move(other), Type::Date);
    result = Type::Real;
  } else if (!IsInterval(other->type)) {
    other = AsNumber(std::move(other));
  }
  // Decides whether a pure day stays one. A span of 48 hours is 172,800,000 milliseconds, a
  // multiple of a day, and keeps DateOnly; 36 hours needs a full Date.
  const bool isWholeDays = other->type == Type::Integer || other->type == Type::Months ||
                           (other->type == Type::Span && other->value.i % kMillisecondsPerDay == 0);
  if (date->type == Type::DateOnly && isWholeDays) {
    result = Type::DateOnly;
  } else {
    date = Coerce(std::move(date), Type::Date);
  }
  return MakeNode(op, result, ListOf(std::move(date), std::move(other)));
}

}  // namespace

NodePtr MakeLiteral(const Cell& value, Type type) {
  NodePtr node = MakeNode(Op::Literal, type, {});
  node->text = value.View();
  // The cell points into node->text. It stays valid as the node passes from owner to owner, since
  // only the pointer moves, but not when the text is changed.
  node->value = value.kind == Cell::Text ? Cell::OfText(node->text) : value;
  return node;
}

NodePtr MakeField(const Field& field, int position) {
  // A loose column counts as Unknown whatever its declared type, which is kept in fieldType.
  NodePtr node = MakeNode(Op::Field, field.isLoose ? Type::Unknown : TypeOf(field.type), {});
  node->readsRow = true;
  node->text = field.name;
  node->field = position;
  node->fieldType = field.type;
  node->hasForeignOrder = field.hasForeignOrder;
  return node;
}

// Leaves the list empty when an item is not a literal; the evaluator then compares item by item.
// The sorted cells are copies that may point into the literals' texts, so a changed literal makes
// the list stale.
void SortList(Node& in) {
  in.sortedList.clear();
  if (!std::all_of(in.operands.begin() + 1, in.operands.end(), [](const NodePtr& item) { return IsLiteral(*item); })) {
    return;
  }
  for (size_t i = 1; i < in.operands.size(); ++i) in.sortedList.push_back(in[i].value);
  // The evaluator's binary search orders by CompareCells too; the two must stay alike.
  std::sort(in.sortedList.begin(), in.sortedList.end(),
            [](const Cell& a, const Cell& b) { return CompareCells(a, b) < 0; });
}

NodePtr MakeCurrent(Type type) { return MakeNode(Op::Current, type, {}); }

NodePtr MakeLogical(Op op, Nodes operands) {
  Nodes flat;
  for (NodePtr& operand : operands) {
    // (a AND b) AND c becomes one node with three operands, which keeps long chains shallow. The
    // inner operands were checked when their own node was made.
    if (op == Op::Not || operand->op != op) {
      flat.push_back(AsCondition(std::move(operand)));
    } else {
      std::move(operand->operands.begin(), operand->operands.end(), std::back_inserter(flat));
    }
  }
  if (op == Op::Or && flat.size() >= kLongChain) flat = GatherEqualities(std::move(flat));
  // Sixteen equalities on one column have become a single IN by now, which needs no OR round it.
  if (op != Op::Not && flat.size() == 1) return std::move(flat[0]);
  return MakeNode(op, Type::Truth, std::move(flat));
}

NodePtr MakePredicate(Op op, Nodes operands, bool negated) {
  if (op == Op::Like) {
    CheckLike(operands);
  } else if (op != Op::IsNull) {
    Unify(Slots(operands), Purpose::Comparing);
  } else if (IsInterval(operands[0]->type)) {
    RejectType(*operands[0]);
  }
  NodePtr node = MakeNode(op, Type::Truth, std::move(operands));
  node->negated = negated;
  // Only after Unify, as the list must hold the converted values.
  if (op == Op::In) SortList(*node);
  return node;
}

NodePtr MakeArithmetic(Op op, NodePtr left, NodePtr right) {
  // 5 + date is turned round so that the date stands on the left. 5 - date is not, and AsNumber
  // refuses it.
  if (op == Op::Add && IsTemporal(right->type)) std::swap(left, right);
  if (IsTemporal(left->type)) return MakeDateArithmetic(op, std::move(left), std::move(right));
  left = AsNumber(std::move(left));
  right = AsNumber(std::move(right));
  // Two whole numbers give a whole one, so 7 / 2 is 3. The type is taken before the operands are
  // moved away.
  const Type type = left->type == right->type ? left->type : Type::Real;
  return MakeNode(op, type, ListOf(std::move(left), std::move(right)));
}

NodePtr MakeNegation(NodePtr operand) {
  operand = AsNumber(std::move(operand));
  const Type type = operand->type;
  return MakeNode(Op::Negate, type, ListOf(std::move(operand)));
}

// Operands are laid out as WHEN, THEN, ..., ELSE, for CaseOf with the subject in front. The last
// one is always taken as the ELSE, so the caller must supply it.
NodePtr MakeChoice(Op op, Nodes operands) {
  std::vector<NodePtr*> results, compared;
  if (op == Op::Coalesce || op == Op::NullIf) {
    results = Slots(operands);
  } else {
    if (op == Op::CaseOf) compared.push_back(&operands[0]);
    for (size_t i = compared.size(); i + 1 < operands.size(); i += 2) {
      if (op == Op::Case) operands[i] = AsCondition(std::move(operands[i]));
      if (op == Op::CaseOf) compared.push_back(&operands[i]);
      results.push_back(&operands[i + 1]);
    }
    results.push_back(&operands.back());
  }
  // Has something to do for CaseOf only; otherwise the list is empty.
  Unify(compared, Purpose::Comparing);
  // Otherwise a Guid and a text would both be chosen as Text, and the comparison would go by
  // spelling.
  if (op == Op::NullIf && operands[0]->type == Type::Guid) Unify(results, Purpose::Comparing);
  const Type type = Unify(results, Purpose::Choosing);
  return MakeNode(op, type, std::move(operands));
}

NodePtr MakeCast(NodePtr operand, Type type) {
  // Nothing is cast to a condition, so a computed number cannot stand where a truth is needed.
  if (!CanConvert(operand->type, type) || type == Type::Truth) RejectType(*operand);
  // Converted for each row, its offset would be lost.
  if (type == Type::Date && IsLiteral(*operand) && OffsetOf(operand->text)) return Coerce(std::move(operand), type);
  // Unlike Coerce, this leaves a literal to be converted when the tree runs, where a failure gives
  // null instead of a rejection.
  return operand->type == type ? std::move(operand) : MakeNode(Op::Cast, type, ListOf(std::move(operand)));
}

NodePtr MakeCall(std::string_view name, Nodes arguments) {
  const Function* function = FindFunction(name);
  if (!function) Reject(SqlError::kUnknownFunction, name);
  std::string_view parameters = function->parameters;
  const bool repeats = parameters.ends_with('+');
  if (repeats) parameters.remove_suffix(1);
  // Capitals sort before 'a' and mark required parameters: "TIi" needs two arguments and takes
  // three. The '+' sorts before 'a' as well, so it had to go first.
  const size_t needed = std::count_if(parameters.begin(), parameters.end(), [](char letter) { return letter < 'a'; });
  if (arguments.size() < needed || (!repeats && arguments.size() > parameters.size())) Reject(SqlError::kSyntax, name);

  Type numbers = Type::Integer;
  for (size_t i = 0; i < arguments.size(); ++i) {
    // Arguments beyond the letters follow the last one, as the third and later of "AA+".
    arguments[i] = AsArgument(std::move(arguments[i]), parameters[std::min(i, parameters.size() - 1)]);
    if (arguments[i]->type == Type::Real) numbers = Type::Real;
  }
  // Without a fixed result the arguments decide: MOD(7, 2) is Integer, MOD(7, 2.5) is Real.
  NodePtr node =
      MakeNode(Op::Call, function->result == Type::Unknown ? numbers : function->result, std::move(arguments));
  node->function = function;
  return node;
}

// Needs at least one argument, since the last is read unasked. Three arguments give an Integer;
// with another count the type stays open.
NodePtr MakeReadClass(Nodes arguments) {
  // The names are literals, so that the classes which a rule reads are known before it runs.
  for (size_t i = 0; i + 1 < arguments.size(); ++i) {
    if (!IsLiteral(*arguments[i]) || arguments[i]->type != Type::Text) RejectType(*arguments[i]);
  }
  arguments.back() = AsValue(std::move(arguments.back()));
  const Type type = arguments.size() == 3 ? Type::Integer : Type::Unknown;
  return MakeNode(Op::ReadClass, type, std::move(arguments));
}

// Nothing is converted here: the operand must already be a Date.
NodePtr MakeMoved(Op op, NodePtr date, DateZonePtr dates) {
  NodePtr node = MakeNode(op, Type::Date, ListOf(std::move(date)));
  node->dates = std::move(dates);
  return node;
}

// A computed operand must already be a truth, since MakeCast refuses that target; a literal may
// still be converted.
NodePtr AsCondition(NodePtr node) { return Coerce(std::move(node), Type::Truth); }

NodePtr AsValue(NodePtr node) {
  if (node->type == Type::Truth || IsInterval(node->type)) RejectType(*node);
  return node;
}

NodePtr AsValueOf(const Field& field, NodePtr node) {
  const Type type = TypeOf(field.type);
  // TRUE is stored as 1; a computed condition is refused by AsNumber.
  if (IsNumber(type) && node->type == Type::Truth) node = AsNumber(std::move(node));
  const bool isTimeOfDate = type == Type::TimeOnly && IsTemporal(node->type);
  // Join only tells whether the types go together; its answer is not used as the type. A date for
  // a time field has no join and is let through separately.
  if (!Join(type, node->type, Purpose::Choosing) && !isTimeOfDate) {
    Reject(SqlError::kTypes, field.name + " = " + StandardText(*node));
  }
  // Rounded before the cast, so that 2.5 is stored as 3.
  if (type == Type::Integer && node->type == Type::Real) node = MakeCall("ROUND", ListOf(std::move(node)));
  return Coerce(std::move(node), type);
}

}  // namespace kelvo::sql
