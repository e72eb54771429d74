#pragma once

#include <string_view>

#include "json/document.h"
#include "module/platform.h"

// The description of a layer or table.
namespace orvane {

class GraphicFeatureLayer;
class GraphicOrvane;

struct DescriptionOptions {
  // Those of the request, between commas.
  std::string_view capabilities;
  int32_t maxRecordCount = 0;
  // Domains as {"name": ...}.
  bool domainNamesOnly = false;
  // As a replica stores it: with the definition, with bare column names, without time zones and shape measures.
  bool forReplica = false;
};

// All that a client is told about one layer or table, the members about cached queries included. `mapDescription` is
// the map service's; the answer shares its members and may change them. Without one, what only the map knows is left
// out or at its default.
ComPtr<IJSONObject> QueryJSONLayer(const GraphicOrvane& service, const GraphicFeatureLayer& layer,
                                   IJSONObject* mapDescription, const DescriptionOptions& options);

// Adds the map service's limits to such a description; its "maxRecordCount" takes the place of the one there.
void WriteMaxRecordCounts(const GraphicOrvane& service, const GraphicFeatureLayer& layer, IJSONObject* description);

}  // namespace orvane
