#include "fuzz.h"
#include "geometry/encoding.h"
#include "json/document.h"

namespace kelvo {

void Feed(std::string_view text) {
  ComPtr<IJSONObject> object, again;
  if (Failed(ParseJSON(text, object.Out()))) return;
  String written;
  Require(Succeeded(object->ToText(&written)), "what was read can be written");
  Require(Succeeded(ParseJSON(written, again.Out())), "what was written can be read");

  // Looking up coordinate systems would take all the time there is.
  Ignore(object->Remove("spatialReference"));
  Ignore(Guarded([&] { AppendShape(ReadShape(object, GeometryType::Any), false, &written); }));
}

}  // namespace kelvo
