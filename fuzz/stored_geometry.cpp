/*
 * Hands the bytes to the readers of stored geometry and to the encoder in three formats, then
 * checks that a shape that was read and stored again can be read back.
 */
#include "fuzz.h"
#include "geometry/encoding.h"
#include "geometry/stored.h"

namespace kelvo {

void Feed(std::string_view bytes) {
  TryStoredEnvelope(bytes);
  TryReadStoredHeader(bytes);
  for (const ShapeFormat format : {ShapeFormat::Json, ShapeFormat::Pbf, ShapeFormat::Compact}) {
    String answer;
    ShapeEncoder encoder({.format = format, .z = true, .m = true, .curves = format != ShapeFormat::Json});
    Ignore(Guarded([&] { encoder.Append(bytes, &answer); }));
  }

  Shape shape, again;
  String stored;
  if (!TryReadStored(bytes, nullptr, &shape) || TryWriteStored(shape, 0, &stored)) return;
  Require(TryReadStored(stored, nullptr, &again), "what was stored can be read");
}

}  // namespace kelvo
