#pragma once

#include "base/text.h"
#include "geometry/stored.h"
#include "support/geodatabase.h"

namespace orvane::test {

// As a SOAP client writes it who names no types.
inline String GeometryElement(const char* name, const Variant& value) {
  const Shape shape = kelvo::test::ShapeOf(value);
  String bytes;
  WriteStored(shape, 0, &bytes);
  return Format("<%1><Type>%2</Type><Shape>%3</Shape></%1>", name, static_cast<int32_t>(shape.type),
                EncodeBase64(bytes));
}

}  // namespace orvane::test
