#pragma once

#include "geodatabase/versions.h"
#include "json/document.h"
#include "map/map_server.h"
#include "module/platform.h"
#include "sibling/sibling_server.h"

// What a sibling server has edited, told as the feature service tells its own edits.
namespace orvane {

// Adds "exceededTransferLimit" and, unless that is true, "serviceEdits": the rows that were edited since the version's
// EditTracker started, in the map's reference or each in that of its data. It is also true where they cannot be told,
// for want of a feature service or of a history: the client reads anew either way.
void AddServiceEdits(IMapServer* map, IVersion* version, bool inSourceReference, IJSONObject* answer);

// Sends the events of the rows of the map's tables that were edited since the version's EditTracker started. The edit
// is saved, so a failure is only logged.
void TellSubscribers(SiblingServer& server, IVersion* version, Moment moment);

}  // namespace orvane
