/*
 * Works out the capabilities text that a description shows, for the whole service or for one
 * layer. Both overloads parse the host's text, settle change tracking from the versioning of the
 * tables, and leave the last adjustments to TextFor.
 */
#include "rest/resource_capabilities.h"

#include <algorithm>

#include "layer/abilities.h"
#include "layer/versioning.h"
#include "module/service_capabilities.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

bool CanReportChanges(const GraphicFeatureLayer& layer) {
  return RecordsEditMoments(layer.versioning.registrationType);
}

String TextFor(const GraphicOrvane& service, ServiceCapabilities capabilities) {
  // Starts from empty capabilities and copies just query and extract, so whatever else was passed
  // or worked out is dropped for a file geodatabase.
  if (service.data.workspaceKind == WorkspaceKind::FileGeodatabase) {
    ServiceCapabilities reading;
    reading.canQuery = capabilities.canQuery;
    reading.extract = capabilities.extract;
    return reading.ToString();
  }
  // Any one right to change rows brings editing with it: create alone gives create and editing.
  capabilities.editing |= capabilities.canCreate || capabilities.canUpdate || capabilities.canDelete;
  return capabilities.ToString();
}

}  // namespace

String ResourceCapabilities(const GraphicOrvane& service, std::string_view capabilities) {
  const OrvaneLayers::View& layers = service.layers.GetDataObjectTables();
  ServiceCapabilities told(capabilities);
  // What the host already passed stays. std::all_of is true for an empty view, so a service
  // without tables gets change tracking too.
  told.changeTracking |=
      std::all_of(layers.begin(), layers.end(), [](const auto& entry) { return CanReportChanges(*entry.second); });
  const bool takesEdits =
      std::any_of(layers.begin(), layers.end(), [](const auto& entry) { return SupportsEditing(*entry.second); });
  return TextFor(service, takesEdits ? told : told.ForReading());
}

String ResourceCapabilities(const GraphicOrvane& service, const GraphicFeatureLayer& layer,
                            std::string_view capabilities) {
  ServiceCapabilities told(capabilities);
  told.changeTracking = CanReportChanges(layer);
  return TextFor(service, told);
}

}  // namespace orvane
