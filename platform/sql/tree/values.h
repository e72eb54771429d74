#pragma once

#include <forward_list>

#include "sql/tree/node.h"

// The values that expressions compute with.
namespace kelvo::sql {

// The texts that one evaluation makes, and its work on them. Both are limited: REPLACE within REPLACE grows without
// end, and a search of one long text in another takes the product of their lengths.
class Scratch {
 public:
  // Throws E_TEXT_TOO_LONG when that many more bytes are too many.
  void Expect(size_t bytes);
  Cell Keep(String text);
  bool IsEmpty() const { return m_texts.empty(); }
  // Counts bytes that are read once more; throws E_TEXT_TOO_LONG when they are too many.
  void Reread(size_t bytes);
  // The bytes made and reread.
  size_t Work() const { return m_bytes + m_reread; }

 private:
  std::forward_list<String> m_texts;
  size_t m_bytes = 0, m_reread = 0;
};

Type TypeOf(FieldType type);
FieldType FieldTypeOf(Type type);

inline Cell Truth(bool value) { return Cell::OfInt(value); }
inline double RealOf(const Cell& number) {
  return number.kind == Cell::Real ? number.r : static_cast<double>(number.i);
}
// Null for infinity and NaN.
Cell FiniteOrNull(double value);
// Null outside the calendar.
Cell DateOrNull(Moment moment);
[[noreturn]] void ThrowOverflow();
// Whole when it is written so; null when it is no number.
Cell NumberFromText(std::string_view text);

// Whether CAST knows the way.
bool CanConvert(Type from, Type to);
// Null for a value that has no counterpart. A value of unknown type is taken as what its cell is.
Cell Convert(const Cell& value, Type from, Type to, Scratch& scratch);

// Between the cells of rows and the values inside a tree. A cell that does not fit its type is null.
Cell FromRow(const Cell& cell, Type type);
Cell ToRow(const Cell& value, Type type, Scratch& scratch);

}  // namespace kelvo::sql
