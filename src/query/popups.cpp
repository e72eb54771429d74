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
        const bool isPublished = EqualNoCase(gdbVersion, service.data.versionName);
        ComPtr<IStringArray> texts;
        ThrowIfFailed(service.map.server->QueryPopups(layerId, isPublished ? "" : gdbVersion, objectIds, texts.Out()));
        if (service.settings.xssValidateInputOnly) return texts;
        std::vector<String> encoded(texts->Items().begin(), texts->Items().end());
        EncodePopupTexts(layer, &encoded);
        texts->RemoveAll();
        for (const String& text : encoded) ThrowIfFailed(texts->Add(text));
        return texts;
      });
}

}  // namespace orvane
