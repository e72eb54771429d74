#pragma once

#include "geodatabase/versions.h"
#include "sibling/sibling_server.h"

// A sibling server is no way round what the feature service demands of an edit.
namespace orvane {

class GraphicFeatureLayer;

// The feature service's own layer, which knows those rules; null where it has none of that id.
const GraphicFeatureLayer* FindServedLayer(IMapServer* map, int32_t layerId);

// E_NO_SUCH_FIELD for a field that the class has and that all its layers hide.
void RefuseHiddenField(const SiblingServer& server, std::string_view className, std::string_view field);
// The same for the name of each value; they may be null.
void RefuseHiddenValues(const SiblingServer& server, std::string_view className, IPropertySet* values);

// E_ACCESSDENIED if, since the version's EditTracker started, a row was updated or deleted that ownership keeps from
// the caller. The edit must then be undone.
void RefuseEditsOfOthersRows(const SiblingServer& server, IVersion* version);

}  // namespace orvane
