/*
 * Makes the popup texts for rows of one layer. MakePopups fetches all asked rows with one search,
 * has PopupOf build a text for each, and puts the texts in the order of the ids. Depending on the
 * layer's popup type, the text is a filled-in content, a table of all shown fields, or an address.
 * Every value passes through ValueText, which escapes it for the place where it will stand.
 */
#include "map/popups.h"

#include <map>

#include "base/url_text.h"
#include "geodatabase/domains.h"
#include "geodatabase/json_requests.h"
#include "map/layer_view.h"

namespace kelvo {
namespace {

String EscapeHtml(std::string_view text) {
  // The ampersand must stay first: replaced later, it would turn the "&lt;" made from "<" into
  // "&amp;lt;".
  constexpr std::pair<const char*, const char*> kEntities[] = {
      {"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}, {"'", "&#39;"}};
  String escaped(text);
  for (const auto& [letter, entity] : kEntities) escaped = Replace(escaped, letter, entity);
  return escaped;
}

bool IsShown(const Field& field) { return CellKindOf(field.type) != Cell::Blob; }

// People read the name of a code; an address needs the code itself. All dates are as the clocks of the map show them.
String ValueText(const LayerView& view, IRow* row, const Field& field, bool isForUrl) {
  const TableInfo& table = *view.table->Info();
  const int position = table.fields.Find(field.name);
  Variant value = row->GetValue(position);
  if (value.IsNothing()) return {};
  const Variant subtype = table.subtypeField < 0 ? Variant() : row->GetValue(table.subtypeField);
  // The name is looked up before a date is shifted, with the stored value and the row's subtype.
  // If it is empty, the value itself is written.
  const String name = isForUrl ? "" : NameOfCode(table, position, subtype, value);
  if (value.Type() == VT_DATE && view.dates && view.dates->IsUtcField(field.name))
    value = Variant::FromDate(ToDate(view.dates->FromUtc(ToMoment(value.DateValue()))));
  const String plain = name.empty() ? ValueForJSON(value, field.type).AsText() : name;
  return isForUrl ? PercentEncode(plain) : EscapeHtml(plain);
}

// Braces round anything but a published field stay as they are.
String FillIn(const LayerView& view, IRow* row, bool isForUrl) {
  const std::string_view content = view.layer->Definition().popupContent;
  const Fields& published = view.published;
  String text;
  for (size_t at = 0; at < content.size(); ++at) {
    // Only a brace with a closing one after it can name a field. Otherwise just this letter is
    // copied and the scan goes on behind it, so in "{a {NAME}" the inner field is still filled in.
    const size_t end = content[at] == '{' ? content.find('}', at) : content.npos;
    const int field = end == content.npos ? -1 : published.Find(content.substr(at + 1, end - at - 1));
    if (field < 0 || !IsShown(published[field])) {
      text += content[at];
      continue;
    }
    text += ValueText(view, row, published[field], isForUrl);
    // The loop's own step then passes the closing brace. Inserted values are not scanned again, so
    // braces in them stay text.
    at = end;
  }
  return text;
}

String TableOfValues(const LayerView& view, IRow* row) {
  String text = "<table>";
  for (const Field& field : view.published) {
    if (!IsShown(field)) continue;
    text += "<tr><th>" + EscapeHtml(field.alias.empty() ? field.name : field.alias) + "</th><td>" +
            ValueText(view, row, field, false) + "</td></tr>";
  }
  return text + "</table>";
}

String PopupOf(const LayerView& view, IRow* row) {
  const String& content = view.layer->Definition().popupContent;
  switch (view.layer->Info().popupType) {
    case LayerInfo::kTextPopup:
      return content.empty() ? TableOfValues(view, row) : FillIn(view, row, false);
    case LayerInfo::kUrlPopup:
      // Tested before filling in, so the scheme has to stand in the content itself: "{LINK}" alone
      // gives an empty text, whatever the row holds.
      if (!StartsWithNoCase(content, "http://") && !StartsWithNoCase(content, "https://")) return {};
      return FillIn(view, row, true);
    default:
      return {};
  }
}

}  // namespace

std::vector<String> MakePopups(IMapServer* server, int32_t layerId, std::string_view version,
                               std::span<const int32_t> objectIds) {
  const LayerView view = OpenLayerView(server, layerId, version, -1);
  // The id set is engaged from the start, so an empty list asks for no rows instead of leaving ids
  // out of the filter.
  QueryFilter filter{.where = view.restriction, .dates = view.dates, .ids = IdSet()};
  for (const int32_t id : objectIds) filter.ids->Add(id);
  std::map<int64_t, String> popups;
  const ComPtr<ICursor> rows = view.table->Search(std::move(filter));
  while (const ComPtr<IRow> row = rows->NextRow()) popups[row->Id()] = PopupOf(view, row);

  std::vector<String> texts;
  // The map restores the asked order. For ids 7, 3, 7 with row 3 missing, the result is the text
  // of 7, an empty one, and the text of 7 again.
  for (const int32_t id : objectIds) texts.push_back(popups[id]);
  return texts;
}

}  // namespace kelvo
