#include "fuzz.h"
#include "geometry/encoding.h"
#include "json/document.h"

namespace kelvo {

void Feed(std::string_view text) {
  const ComPtr<IJSONObject> object = TryParseJSON(text);
  if (!object) return;
  String written = object->ToText();
  Require(TryParseJSON(written), "what was written can be read");

  // Looking up coordinate systems would take all the time there is.
  object->Remove("spatialReference");
  Ignore(Guarded([&] { AppendShape(ReadShape(object, GeometryType::Any), false, &written); }));
}

}  // namespace kelvo
