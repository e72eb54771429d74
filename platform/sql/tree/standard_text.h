#pragma once

#include <functional>

#include "sql/tree/node.h"

// Writes a tree as standard SQL again.
namespace kelvo::sql {

// Gives the text that stands for a field.
using FieldNamer = std::function<String(const Node& field)>;

// How a text for our own evaluator names ToUtc and FromUtc. Others go without: whoever reads them knows the zone.
inline constexpr char kToUtcFunction[] = "KELVO_TO_UTC", kFromUtcFunction[] = "KELVO_FROM_UTC";

// The parser reads it back as a tree with the same values and no more levels.
String StandardText(const Node& node, const FieldNamer& nameOf = {});

// In quotes where it needs them.
String NameText(std::string_view name);
String LiteralText(const Cell& value, Type type);
// Of a comparison or another operator with two sides; the same in SQLite.
std::string_view OperatorText(Op op);

}  // namespace kelvo::sql
