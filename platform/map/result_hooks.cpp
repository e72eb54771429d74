#include "map/result_hooks.h"

#include "geodatabase/time_transformer.h"
#include "map/layer_view.h"

namespace kelvo {
namespace {

// Time stamps of editor tracking may be stored in UTC already.
HRESULT MakeUtcHook(const LayerView& view, const Field& field, RowHook* hook) {
  const TableInfoPtr info = view.table->Info();
  const Tracking& tracking = info->tracking;
  const bool isStamp =
      !field.name.empty() && (EqualNoCase(field.name, tracking.created) || EqualNoCase(field.name, tracking.edited));
  if (!view.zone || field.type != FieldType::Date || (isStamp && tracking.utc)) return S_OK;
  constexpr int kOnlyColumn[] = {0};
  ComPtr<ITimeReference> utc;
  ComPtr<ITimeValueTransformer> transformer;
  RETURN_IF_FAILED(CreateTimeReference("UTC", utc.Out()));
  RETURN_IF_FAILED(CreateTimeTransformer(kOnlyColumn, view.zone, utc, transformer.Out()));
  if (transformer) *hook = [transformer](std::span<Cell> cells) { return transformer->Transform(cells); };
  return S_OK;
}

}  // namespace

// Cell by cell, since several may show the same field.
HRESULT MakeResultHook(const LayerView& view, std::span<const Field> shown, RowHook* hook) {
  std::vector<RowHook> hooks;
  for (const Field& field : shown) {
    // The feature service knows the zone of a date only by its field.
    const bool asksService = *view.outputRules && !(field.name.empty() && field.type == FieldType::Date);
    RowHook* ofCell = &hooks.emplace_back();
    const HRESULT made = asksService ? (*view.outputRules)(view.layer->Info().id, field, ofCell) : S_FALSE;
    RETURN_IF_FAILED(made == S_FALSE ? MakeUtcHook(view, field, ofCell) : made);
  }
  *hook = [hooks = std::move(hooks)](std::span<Cell> cells) {
    for (size_t i = 0; i < hooks.size(); ++i) {
      if (hooks[i]) RETURN_IF_FAILED(hooks[i](cells.subspan(i, 1)));
    }
    return S_OK;
  };
  return S_OK;
}

}  // namespace kelvo
