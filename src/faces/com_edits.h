#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "geodatabase/attachments.h"
#include "geodatabase/filter.h"
#include "module/table_edit.h"

// The bodies of the edit methods of IGraphicOrvane, 2 and 3, and of the SOAP operations of the same names. Each times
// itself, checks its layer and runs the engine. After a failure the results hold the rows that were tried.
namespace orvane {

class GraphicOrvane;

// IGraphicOrvane knows neither, and passes `{}`.
struct ComEditOptions {
  std::string_view gdbVersion;
  bool rollbackOnFailure = false;
};

HRESULT Add(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId, const DataObjects& features,
            EditResults* results);
HRESULT Update(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId, const DataObjects& updates,
               EditResults* results);
// E_POINTER without a filter; the where clause may be empty.
HRESULT Delete(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId, std::string_view whereClause,
               IQueryFilter* filter);
HRESULT DeleteByID(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId,
                   std::span<const int64_t> objectIds, EditResults* results);

// `capabilities` are those of a SOAP request. A COM caller has none, and may do everything.
HRESULT ApplyEdits(GraphicOrvane& service, const ComEditOptions& options, std::optional<std::string_view> capabilities,
                   const TableEdits& edits, TableEditResults* results);

HRESULT AddAttachments(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId,
                       std::span<const Attachment> attachments, EditResults* results);
HRESULT UpdateAttachments(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId,
                          std::vector<Attachment> attachments, EditResults* results);
HRESULT DeleteAttachments(GraphicOrvane& service, const ComEditOptions& options, int32_t layerId,
                          std::span<const int64_t> attachmentIds, EditResults* results);

}  // namespace orvane
