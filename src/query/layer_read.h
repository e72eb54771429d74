#pragma once

#include <functional>
#include <string_view>

#include "layer/query_preparation.h"

// The frame round every read of the service, whichever door it came through.
namespace orvane {

class GraphicOrvane;
class ServerAndRestLogReporter;

// How a read shows in the log.
struct ReadMethod {
  // "GraphicOrvane::GetCount_Internal" and "GetCount".
  const char *name, *operation;
  int32_t beginCode, endCode, level;
};

// Finds the version of a service with versioned data: E_NO_SUCH_VERSION with "Failed to find Version '%s'.". Nothing
// needs to be read anew, since rows are always the newest committed.
HRESULT RefreshVersion(const GraphicOrvane& service, std::string_view gdbVersion, Moment historicMoment);

// For the user who asks on this thread.
LayerRequest RequestOfCaller(std::string_view gdbVersion, Moment historicMoment = -1);

// Times the read, finds its layer (message 7019) and version, and logs a failure of `read`. Gives S_OK or the failure.
HRESULT RunLayerRead(const GraphicOrvane& service, const ReadMethod& method, int32_t layerId,
                     const LayerRequest& request, const std::function<HRESULT(GraphicFeatureLayer&)>& read);

// Answers 400 with `text` and the failure's words as a detail; a missing version speaks for itself.
HRESULT RefuseFailedRead(const ServerAndRestLogReporter& reporter, HRESULT failure, std::string_view text);

// Answers 400 when the layer's dates go out in database time and the client has not said that it knows; else S_OK.
HRESULT RequireKnownTimeReference(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer,
                                  bool timeReferenceUnknownClient);

}  // namespace orvane
