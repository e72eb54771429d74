#pragma once

// Whether layers can go offline together. The ids are those of layers and tables that the service has; each failure
// is logged and has its words.

#include <span>

#include "geodatabase/replicas.h"
#include "module/platform.h"

namespace orvane {

class GraphicOrvane;

inline constexpr char kLayersShareDataset[] =
    "Failed to create replica. Multiple layers are referencing a dataset, which is not supported.";

// One generation can stand for them only when they keep the same kind of history. NotVersioned without layers.
Registration FindSharedRegistration(const GraphicOrvane& service, std::span<const int32_t> layerIds);
// A client must be able to keep them.
void CheckEditorTrackingFieldsVisibility(const GraphicOrvane& service, std::span<const int32_t> layerIds);
// Of the relationships that lie wholly among the layers.
void CheckRelationshipKeyFieldsVisibility(const GraphicOrvane& service, std::span<const int32_t> layerIds);
// Whether their rows can be known again, and their changes told, as a replica of that description needs.
void ValidateDatasets(const GraphicOrvane& service, std::span<const int32_t> layerIds,
                      const ReplicaDescription& description, bool returnAttachments);

}  // namespace orvane
