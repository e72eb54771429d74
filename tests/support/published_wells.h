#pragma once

#include "base/text.h"
#include "json/document.h"
#include "layer/graphic_feature_layer.h"
#include "layer/initialization.h"
#include "support/geodatabase.h"

namespace orvane {

// The words of the thread's last failure.
inline String TakeErrorText() { return TakeErrorInfo().value_or(ErrorInfo{}).description; }

// The feature class "wells" as the one layer of a map, which hides its field "secret".
inline ComPtr<GraphicFeatureLayer> PublishWells(const test::TestGeodatabase& data, std::string_view zone = "UTC") {
  const path file = data.Folder() / "wells.map.json";
  WriteWholeFile(file, Format(R"({"kelvoMap": 1, "name": "Wells", "database": "%s", "timeZone": "%s",
      "layers": [{"id": 0, "name": "Wells", "source": "wells", "fields": [{"name": "secret", "visible": false}]}]})",
                              data.Path(), zone));
  const auto map = Make<IMapServer>();
  map->Load(file.native());
  auto layer = Make<GraphicFeatureLayer>();
  InitByLayer(*layer, {.mapServer = map, .mapLayer = map->GetLayer(0)});
  return layer;
}

}  // namespace orvane
