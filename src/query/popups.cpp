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

ComPtr<IStringArray> QueryHTMLPopups(GraphicOrvane& service, std::string_view gdbVersion, int32_t layerId,
                                     ILongArray* objectIds) {
  if (!service.layers.GetLayer(layerId)) Fail(E_INVALIDARG);
  return RunLayerRead(
      service, kQueryPopups, layerId, RequestOfCaller(gdbVersion), [&](const GraphicFeatureLayer& layer) {
        RequireQueries(layer);
        if (!objectIds) Fail(E_POINTER);
        const std::string_view version = EqualNoCase(gdbVersion, service.data.versionName) ? "" : gdbVersion;
        std::vector<String> texts = service.map.server->QueryPopups(layerId, version, objectIds->Items());
        if (!service.settings.xssValidateInputOnly) EncodePopupTexts(layer, &texts);
        ComPtr<IStringArray> popups;
        ThrowIfFailed(CreateList(popups.Out()));
        for (const String& text : texts) ThrowIfFailed(popups->Add(text));
        return popups;
      });
}

}  // namespace orvane
