#pragma once

#include "sql/tree/node.h"

// Makes the nodes of a tree. Each function checks the types of its operands, puts in the conversions that they need,
// and rejects what does not fit or is too deep.
namespace kelvo::sql {

template <class... Operands>
Nodes ListOf(Operands... operands) {
  Nodes nodes;
  (nodes.push_back(std::move(operands)), ...);
  return nodes;
}

// Bytes are copied.
NodePtr MakeLiteral(const Cell& value, Type type);
NodePtr MakeField(const Field& field, int position);
NodePtr MakeCurrent(Type type);

// Anew, after a literal of an IN has changed.
void SortList(Node& in);

// AND, OR, NOT.
NodePtr MakeLogical(Op op, Nodes operands);
// Comparisons, IN, BETWEEN, IS NULL, LIKE.
NodePtr MakePredicate(Op op, Nodes operands, bool negated = false);
NodePtr MakeArithmetic(Op op, NodePtr left, NodePtr right);
NodePtr MakeNegation(NodePtr operand);
// Both forms of CASE, COALESCE, NULLIF.
NodePtr MakeChoice(Op op, Nodes operands);
NodePtr MakeCast(NodePtr operand, Type type);
NodePtr MakeCall(std::string_view name, Nodes arguments);
NodePtr MakeReadClass(Nodes arguments);
// ToUtc, FromUtc.
NodePtr MakeMoved(Op op, NodePtr date, DateZonePtr dates);

NodePtr AsCondition(NodePtr node);
NodePtr AsValue(NodePtr node);
// Gives the cells that the field stores.
NodePtr AsValueOf(const Field& field, NodePtr node);

}  // namespace kelvo::sql
