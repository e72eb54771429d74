/*
 * Sets up a layer's tracking fields and ownership rules, and answers from that state what users
 * may do with the rows of others. Initialization checks the time zones, then copies the table's
 * tracking info into the layer. The permission functions and the field helpers read that copy, so
 * they need the initialization to have run.
 */
#include "layer/editor_tracking.h"

#include <algorithm>

#include "layer/fields.h"
#include "layer/initialization.h"
#include "layer/time_fields.h"
#include "module/diagnostic_texts.h"
#include "module/log.h"

namespace orvane {
namespace {

constexpr char kInitializeEditorTrackingAndAccessControl[] =
    "GraphicFeatureLayer::InitializeEditorTrackingAndAccessControl";

// The views point into the layer's own strings, so the list must not outlive them or a change of
// the tracking info.
std::vector<std::string_view> TrackingFields(const GraphicFeatureLayer& layer) {
  const Tracking& tracking = layer.tracking.editorTrackingInfo;
  std::vector<std::string_view> names = {tracking.creator, tracking.created, tracking.editor, tracking.edited};
  // A role without a field has an empty name, which must not be looked up as a field.
  std::erase(names, "");
  return names;
}

bool IsOwnerControlled(const GraphicFeatureLayer& layer) {
  // Without a recorded creator no row can be told to belong to someone else, so the switch alone
  // is not enough.
  return layer.tracking.ownershipBasedAccessControl.enabled && !layer.tracking.editorTrackingInfo.creator.empty();
}

}  // namespace

void InitializeEditorTrackingAndAccessControl(GraphicFeatureLayer& layer, const LayerInit& init) {
  const String subject = layer.DataSourceTypeAndName();
  const TableInfoPtr info = layer.source.table->Info();
  if (!info->tracking.enabled) {
    LogStep(kInitializeEditorTrackingAndAccessControl,
            "Editor Tracking is not enabled on %s. It cannot have ownership-based access control for features.",
            subject);
    return;
  }

  LayerTracking& tracking = layer.tracking;
  // These read the table's info, since the layer's copy is filled only further down.
  tracking.createdIsTimeField = IsTimeField(layer, info->tracking.created);
  tracking.editedIsTimeField = IsTimeField(layer, info->tracking.edited);
  for (const String& field : {info->tracking.created, info->tracking.edited}) {
    if (!IsTimeField(layer, field)) continue;
    LogStep(kInitializeEditorTrackingAndAccessControl,
            "Field: %s in %s is used for Editor Tracking and Time Aware Properties.", field, subject);
  }
  // The zones matter only for a field that is both a tracking date and a time field, as its values
  // would otherwise be read in two zones. If either reference is null there is nothing to compare,
  // and the layer is accepted.
  if ((tracking.createdIsTimeField || tracking.editedIsTimeField) && init.editorTrackingTimeReference &&
      layer.time.timeReference && !EqualObjects(init.editorTrackingTimeReference, layer.time.timeReference)) {
    LogStep(kInitializeEditorTrackingAndAccessControl, "Editor Tracking Time Reference for %s is %s.", subject,
            TimeZoneToString(init.editorTrackingTimeReference));
    LogStep(kInitializeEditorTrackingAndAccessControl, "Time Slider Properties Time Reference for %s is %s.", subject,
            TimeZoneToString(layer.time.timeReference));
    Fail(LogAndRefuse(E_FAIL, kInitializeEditorTrackingAndAccessControl,
                      "Service Time Reference for Editor Tracking does not match with Time Reference of Time Slider "
                      "Properties of %s.",
                      subject));
  }

  // The copy comes first, since it would overwrite the zone and the reference set after it.
  tracking.editorTrackingInfo = info->tracking;
  tracking.editorTrackingInfo.timeZone = init.editorTrackingTimeZone;
  tracking.editorTrackingInfo.reference = init.editorTrackingTimeReference;
  // Has to follow the copy, from which it takes the field names.
  PutEditorTrackingFieldsEditable(layer, false);

  const OwnershipAccess& ofService = layer.source.mapLayer->Ownership();
  if (ofService.enabled && !info->tracking.creator.empty()) {
    LogStep(kInitializeEditorTrackingAndAccessControl,
            "%s has a Creator field. It will be used for ownership-based access control for features.", subject);
    tracking.ownershipBasedAccessControl = ofService;
  }
}

bool AllowOthersToQuery(const GraphicFeatureLayer& layer) {
  // The stored permission counts only under owner control. With ownership on but no creator field,
  // othersMayQuery = false still gives true.
  return !IsOwnerControlled(layer) || layer.tracking.ownershipBasedAccessControl.othersMayQuery;
}

bool AllowOthersToUpdate(const GraphicFeatureLayer& layer) {
  return !IsOwnerControlled(layer) || layer.tracking.ownershipBasedAccessControl.othersMayUpdate;
}

bool AllowOthersToDelete(const GraphicFeatureLayer& layer) {
  return !IsOwnerControlled(layer) || layer.tracking.ownershipBasedAccessControl.othersMayDelete;
}

void PutEditorTrackingFieldsEditable(GraphicFeatureLayer& layer, bool editable) {
  for (const std::string_view name : TrackingFields(layer)) SetPropertyEditable(layer, name, editable);
}

bool HasAllEditorTrackingFields(const GraphicFeatureLayer& layer) {
  // True also for a layer without tracking fields, as the list is then empty.
  return std::ranges::all_of(TrackingFields(layer),
                             [&](std::string_view name) { return FindPropertyInfo(layer, name) != nullptr; });
}

}  // namespace orvane
