#include "fuzz.h"
#include "geometry/encoding.h"
#include "geometry/stored.h"

namespace kelvo {

void Feed(std::string_view bytes) {
  Envelope envelope;
  StoredHeader header;
  Ignore(StoredEnvelope(bytes, &envelope));
  Ignore(ReadStoredHeader(bytes, &header));
  for (const ShapeFormat format : {ShapeFormat::Json, ShapeFormat::Pbf, ShapeFormat::Compact}) {
    String answer;
    Ignore(ShapeEncoder({.format = format, .z = true, .m = true, .curves = format != ShapeFormat::Json})
               .Append(bytes, &answer));
  }

  Shape shape, again;
  String stored;
  if (Failed(ReadStored(bytes, nullptr, &shape)) || Failed(WriteStored(shape, 0, &stored))) return;
  Require(Succeeded(ReadStored(stored, nullptr, &again)), "what was stored can be read");
}

}  // namespace kelvo
