/*
 * Rewrites a copy of an expression tree so that dates which meet in one comparison count alike,
 * either in UTC or in the local time of a zone. InZone copies the tree and calls Settle, which
 * gathers the dates of one comparison, decides for UTC or local time and replaces the nodes in
 * place. Truths nested inside a value are settled apart while the dates are gathered. The original
 * tree is left as it was.
 */
#include "sql/tree/zones.h"

#include <algorithm>

#include "sql/tree/checker.h"
#include "sql/tree/values.h"

namespace kelvo::sql {
namespace {

NodePtr Copy(const Node& node) {
  auto copy = std::make_unique<Node>(Node{.op = node.op,
                                          .type = node.type,
                                          .depth = node.depth,
                                          .negated = node.negated,
                                          .readsRow = node.readsRow,
                                          .value = node.value,
                                          .text = node.text,
                                          .field = node.field,
                                          .fieldType = node.fieldType,
                                          .hasForeignOrder = node.hasForeignOrder,
                                          .function = node.function,
                                          .offset = node.offset,
                                          .dates = node.dates});
  // The cell is made again from the copy's own text, so that it does not depend on the original
  // node.
  if (node.value.kind == Cell::Text) copy->value = Cell::OfText(copy->text);
  for (const NodePtr& operand : node.operands) copy->operands.push_back(Copy(*operand));
  if (node.op == Op::In) SortList(*copy);
  return copy;
}

class Dates {
 public:
  explicit Dates(const DateZonePtr& zone) : m_zone(zone) {}

  bool IsInUtc(std::string_view field, Type type) const {
    return type == Type::Stamp || (type == Type::Date && m_zone->IsUtcField(field));
  }

  // Settles the dates that meet in a comparison, or in a value by itself, and tells whether they count in UTC. What is
  // compared further inside is a matter of its own.
  bool Settle(NodePtr& node, bool inUtc = false) const {
    // Each side settles by itself: in "a > b AND c > d" the first pair may count in UTC and the
    // second in local time.
    if (node->op == Op::And || node->op == Op::Or || node->op == Op::Not) {
      for (NodePtr& operand : node->operands) Settle(operand);
      return false;
    }
    std::vector<NodePtr*> dates;
    // The pointers lead to slots in the tree. Gathered nodes have no operands, so replacing one
    // cannot destroy the slot of another.
    Gather(node, &dates);
    const auto isColumn = [](const NodePtr* date) { return (*date)->op == Op::Field; };
    const auto isMoment = [&](const NodePtr* date) { return isColumn(date) && IsInUtc((*date)->text, (*date)->type); };
    const auto first = std::ranges::find_if(dates, isColumn);
    // A date that is written out is one of the column that it stands beside.
    const bool writesLocal = first != dates.end() && !isMoment(*first);
    // One column in UTC is enough to take the others there, since the caller may want UTC or a
    // column may force it, but nothing forces local time.
    inUtc |= std::ranges::any_of(dates, isMoment);
    for (NodePtr* date : dates) inUtc ? PutUtc(*date, writesLocal) : PutLocal(*date);
    // Literals in the list may have moved by the zone's offset, so its order is made again.
    if (node->op == Op::In) SortList(*node);
    return inUtc;
  }

 private:
  void Gather(NodePtr& node, std::vector<NodePtr*>* dates) const {
    // A DateOnly or TimeOnly has no zone unless it is the current one, which depends on where the
    // clock is read.
    const bool hasZone = node->type == Type::Date || (node->type == Type::Stamp && node->op == Op::Field) ||
                         (IsTemporal(node->type) && node->op == Op::Current);
    if (node->operands.empty() && hasZone) dates->push_back(&node);
    for (NodePtr& operand : node->operands) {
      if (operand->type == Type::Truth) {
        Settle(operand);
      } else {
        Gather(operand, dates);
      }
    }
  }

  void PutUtc(NodePtr& date, bool writesLocal) const {
    // A literal with an offset is in UTC already. One without is moved only when the first column
    // beside it is local; otherwise it is taken as UTC.
    if (date->op == Op::Literal && writesLocal && !date->offset && !date->value.IsNull()) {
      date = MakeLiteral(Cell::OfDate(m_zone->ToUtc(date->value.i)), Type::Date);
    } else if (date->op == Op::Field && !IsInUtc(date->text, date->type)) {
      date = MakeMoved(Op::ToUtc, std::move(date), m_zone);
    }
  }

  void PutLocal(NodePtr& date) const {
    if (date->op == Op::Literal && date->offset) {
      date = MakeLiteral(Cell::OfDate(m_zone->FromUtc(date->value.i)), Type::Date);
    } else if (date->op == Op::Current) {
      // The move to local time comes before the cast: two hours ahead of UTC, 23:30 is 01:30 of
      // the next day, which a day cut off first would miss.
      const Type type = date->type;
      date = MakeCast(MakeMoved(Op::FromUtc, MakeCurrent(Type::Date), m_zone), type);
    }
  }

  // Only a reference, so the zone must outlive this object. InZone uses it within one call.
  const DateZonePtr& m_zone;
};

}  // namespace

NodePtr InZone(const Node& root, const DateZonePtr& zone, const Field* target) {
  const Dates dates(zone);
  NodePtr node = Copy(root);
  // With a target column the result must count as that column does. Without one, only a Stamp is
  // wanted in UTC.
  const bool wantsUtc = target ? dates.IsInUtc(target->name, TypeOf(target->type)) : node->type == Type::Stamp;
  const bool isColumn = !target && node->op == Op::Field;
  const bool isInUtc = dates.Settle(node, wantsUtc);
  // Only the way from UTC to local is left to do here, as Settle already brings dates to UTC when
  // that is wanted. A column that stands alone is returned as it is stored.
  const bool moves = node->type == Type::Date && isInUtc && !wantsUtc && !isColumn;
  return moves ? MakeMoved(Op::FromUtc, std::move(node), zone) : std::move(node);
}

}  // namespace kelvo::sql
