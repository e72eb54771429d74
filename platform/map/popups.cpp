#include "map/popups.h"

#include <map>

#include "base/url_text.h"
#include "geodatabase/json_requests.h"
#include "map/layer_view.h"

namespace kelvo {
namespace {

String EscapeHtml(std::string_view text) {
  constexpr std::pair<const char*, const char*> kEntities[] = {
      {"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}, {"'", "&#39;"}};
  String escaped(text);
  for (const auto& [letter, entity] : kEntities) escaped = Replace(escaped, letter, entity);
  return escaped;
}

bool IsShown(const Field& field) { return CellKindOf(field.type) != Cell::Blob; }

// People read the name of a code; an address needs the code itself.
HRESULT ValueText(IRow* row, const Field& field, bool isForUrl, String* text) {
  Variant value;
  RETURN_IF_FAILED(row->GetValue(row->GetFields().Find(field.name), &value));
  if (value.IsNothing()) return S_OK;
  const CodedValue* code = field.domain && !isForUrl ? FindCode(*field.domain, value) : nullptr;
  const String plain = code ? code->name : ValueForJSON(value, field.type).AsText();
  *text += isForUrl ? PercentEncode(plain) : EscapeHtml(plain);
  return S_OK;
}

// Braces round anything but a published field stay as they are.
HRESULT FillIn(std::string_view content, const Fields& published, IRow* row, bool isForUrl, String* text) {
  for (size_t at = 0; at < content.size(); ++at) {
    const size_t end = content[at] == '{' ? content.find('}', at) : content.npos;
    const int field = end == content.npos ? -1 : published.Find(content.substr(at + 1, end - at - 1));
    if (field < 0 || !IsShown(published[field])) {
      *text += content[at];
      continue;
    }
    RETURN_IF_FAILED(ValueText(row, published[field], isForUrl, text));
    at = end;
  }
  return S_OK;
}

HRESULT TableOfValues(const Fields& published, IRow* row, String* text) {
  *text = "<table>";
  for (const Field& field : published) {
    if (!IsShown(field)) continue;
    *text += "<tr><th>" + EscapeHtml(field.alias.empty() ? field.name : field.alias) + "</th><td>";
    RETURN_IF_FAILED(ValueText(row, field, false, text));
    *text += "</td></tr>";
  }
  *text += "</table>";
  return S_OK;
}

HRESULT PopupOf(const LayerView& view, IRow* row, String* text) {
  const String& content = view.layer->Definition().popupContent;
  switch (view.layer->Info().popupType) {
    case LayerInfo::kTextPopup:
      return content.empty() ? TableOfValues(view.published, row, text)
                             : FillIn(content, view.published, row, false, text);
    case LayerInfo::kUrlPopup:
      if (!StartsWithNoCase(content, "http://") && !StartsWithNoCase(content, "https://")) return S_OK;
      return FillIn(content, view.published, row, true, text);
    default:
      return S_OK;
  }
}

}  // namespace

HRESULT MakePopups(IMapServer* server, int32_t layerId, std::string_view version, std::span<const int32_t> objectIds,
                   IStringArray** texts) {
  LayerView view;
  RETURN_IF_FAILED(OpenLayerView(server, layerId, version, -1, &view));
  QueryFilter filter{.where = view.restriction, .dates = view.dates, .ids = IdSet()};
  for (const int32_t id : objectIds) filter.ids->Add(id);
  ComPtr<ICursor> cursor;
  RETURN_IF_FAILED(view.table->Search(MakeFilter(std::move(filter)), true, cursor.Out()));

  std::map<int64_t, String> popups;
  ComPtr<IRow> row;
  HRESULT fetched = S_OK;
  while ((fetched = cursor->Next(row.Out())) == S_OK) RETURN_IF_FAILED(PopupOf(view, row, &popups[row->Id()]));
  RETURN_IF_FAILED(fetched);

  ComPtr<IStringArray> list;
  RETURN_IF_FAILED(CreateList(list.Out()));
  for (const int32_t id : objectIds) RETURN_IF_FAILED(list->Add(popups[id]));
  return list.CopyTo(texts);
}

}  // namespace kelvo
