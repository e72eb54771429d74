/*
 * Asks the map server for the popup texts of chosen features within a logged read of one layer,
 * and encodes them before they go out unless the settings limit such protection to input.
 */
#include "query/popups.h"

#include "layer/output_encoding.h"
#include "layer/queries.h"
#include "query/layer_read.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr ReadMethod kQueryPopups{"GraphicOrvane::QueryHTMLPopups2", "QueryHTMLPopups", LogCode::QueryHTMLPopupsBegin,
                                  LogCode::QueryHTMLPopupsEnd, kLogStep};

}  // namespace

std::vector<String> QueryHTMLPopups(GraphicOrvane& service, std::string_view gdbVersion, int32_t layerId,
                                    std::span<const int32_t> objectIds) {
  if (!service.layers.GetLayer(layerId)) Fail(E_INVALIDARG);
  return RunLayerRead(
      service, kQueryPopups, layerId, RequestOfCaller(gdbVersion), [&](const GraphicFeatureLayer& layer) {
        RequireQueries(layer);
        // The service's own version, compared without regard to case, is not passed on by name.
        // Any other name goes to the map server as the caller gave it.
        const std::string_view version = EqualNoCase(gdbVersion, service.data.versionName) ? "" : gdbVersion;
        std::vector<String> texts = service.map.server->QueryPopups(layerId, version, objectIds);
        if (!service.settings.xssValidateInputOnly) EncodePopupTexts(layer, &texts);
        return texts;
      });
}

}  // namespace orvane
