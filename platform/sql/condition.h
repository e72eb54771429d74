#pragma once

#include "sql/date_zone.h"
#include "sql/expression.h"

namespace kelvo {

// What rows must meet: parts that hold together. One that somebody else said goes on as the tree that was read of it.
// Our own may be written as texts, which the search reads against the columns of its table.
class Condition {
 public:
  struct Part {
    String text{};
    // In place of the text.
    ExpressionPtr tree{};
    // Of the dates that it speaks of.
    DateZonePtr dates{};
  };

  // Holds for every row, as do an empty text and a null tree.
  Condition() = default;
  Condition(std::string_view text);
  Condition(const String& text) : Condition(std::string_view(text)) {}
  Condition(const char* text) : Condition(std::string_view(text)) {}
  Condition(ExpressionPtr tree);

  bool IsEmpty() const { return m_parts.empty(); }
  const std::vector<Part>& Parts() const { return m_parts; }
  // The same in one text, for what is stored or sent. A part that is not balanced in itself ("1=1) OR (1=1") gives one
  // that no parser takes, so it cannot undo the others.
  String Text() const;

  // Says how the dates are stored, for all parts that do not know it yet.
  void SetDates(const DateZonePtr& dates);
  // What a search of these columns tests.
  std::vector<ExpressionPtr> Read(const Fields& columns) const;

  friend Condition And(Condition a, Condition b);

 private:
  std::vector<Part> m_parts;
};

Condition And(Condition a, Condition b);
bool operator==(const Condition& a, const Condition& b);

}  // namespace kelvo
