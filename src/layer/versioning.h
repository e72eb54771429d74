#pragma once

#include "layer/graphic_feature_layer.h"

// Which history a layer has, and what follows from it.
namespace orvane {

// Fills `layer.versioning`; after the fields and the attachments.
void InitVersionAndChangeTrackingInfo(GraphicFeatureLayer& layer);

// These ask the catalogue each time, and are false where there is no such table.
bool IsVersioned(const GraphicFeatureLayer& layer);
bool IsBranched(const GraphicFeatureLayer& layer);
// Whether it can be read at a past moment.
bool IsArchived(const GraphicFeatureLayer& layer);
bool IsAttachmentTableArchived(const GraphicFeatureLayer& layer);

// Archiving alone, or branches: the histories from which the changes between two moments can be told.
bool RecordsEditMoments(Registration registration);
// False for data with traditional versions.
bool IsNotVersionedRegistration(const GraphicFeatureLayer& layer);

bool HasLastEditTime(const GraphicFeatureLayer& layer);
// -1 where none is kept, 0 for never.
Date GetLastEditDate(const GraphicFeatureLayer& layer);
// Of its rows or their attachments; 0 for never, and where none is kept.
Moment GetLastEditMoment(const GraphicFeatureLayer& layer);
bool IsFullTextIndexSupported(const GraphicFeatureLayer& layer);

}  // namespace orvane
