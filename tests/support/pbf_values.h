#pragma once

#include "com/variant.h"
#include "geodatabase/pbf_edits.h"

namespace kelvo::test {

// A text, a whole number, a date or null, as a client sends it. VT_EMPTY leaves the message empty.
inline void EncodeValue(const Variant& value, kelvoPBuffer::KelvoTypes_Value* message) {
  if (value.Type() == VT_NULL) message->set_is_null(true);
  if (value.Type() == VT_DATE) message->set_date(ToMoment(value.DateValue()));
  if (value.IsText()) message->set_text(String(value.Text()));
  if (value.IsInteger()) message->set_integer(value.Integer());
}

}  // namespace kelvo::test
