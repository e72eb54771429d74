/*
 * Rewrites rows and single texts as they leave the service: dates are retold, anonymous users are
 * blanked and markup in untrusted strings is encoded. MakeOutputHook works out once for a list of
 * fields which columns need which step, and the encoder that it returns then touches just those
 * columns of a row. EncodeText makes the same choices for one text from the field itself.
 */
#include "layer/output_encoding.h"

#include <forward_list>

#include "base/markup.h"
#include "layer/fields.h"
#include "layer/graphic_feature_layer.h"
#include "layer/time_fields.h"

namespace orvane {
namespace {

// What is done to each row on its way out; columns are positions in the row.
struct OutputEncoder {
  bool HasWork() const { return !dates.empty() || !userColumns.empty() || !untrustedColumns.empty(); }

  HRESULT operator()(std::span<Cell> cells) {
    TellDates(dates, cells);
    for (const int column : userColumns) {
      if (cells[column].kind == Cell::Text && IsAnonymous(cells[column].View())) cells[column] = Cell::OfText("");
    }
    // The texts of a row are kept until the next row comes, and a forward_list moves none of them
    // as more are added, so a view into one stays valid through the row.
    encodedTexts.clear();
    for (const int column : untrustedColumns) {
      Cell& cell = cells[column];
      if (cell.kind != Cell::Text || IsSafeText(cell.View())) continue;
      cell = Cell::OfText(encodedTexts.emplace_front(EncodeMarkup(cell.View())));
    }
    return S_OK;
  }

  std::vector<DateWay> dates;
  std::vector<int> userColumns, untrustedColumns;
  std::forward_list<String> encodedTexts;
};

std::vector<int> UserColumns(const Tracking& tracking, const Fields& fields) {
  std::vector<int> columns;
  for (const String* name : {&tracking.creator, &tracking.editor}) {
    // An unset name gives -1 and a name that is not found a negative position, so neither is used
    // as an index.
    if (const int column = name->empty() ? -1 : fields.Find(*name); column >= 0) columns.push_back(column);
  }
  return columns;
}

bool ProtectsOutput(const LayerProtection& protection) {
  return !protection.allFieldsTrusted && !protection.xssValidateInputOnly;
}

std::vector<int> UntrustedColumns(const GraphicFeatureLayer& layer, const Fields& fields) {
  std::vector<int> columns;
  if (!ProtectsOutput(layer.protection)) return columns;
  for (int column = 0; column < fields.Count(); ++column) {
    if (fields[column].type != FieldType::String) continue;
    const PropertyInfo* published = FindPropertyInfo(layer, fields[column].name);
    // A column for which the layer publishes no property is encoded like an untrusted one.
    if (!published || !published->trusted) columns.push_back(column);
  }
  return columns;
}

}  // namespace

RowHook MakeOutputHook(const GraphicFeatureLayer& layer, const Fields& fields, ITimeReference* client) {
  OutputEncoder encoder;
  encoder.dates = FindDateWays(layer, fields, client);
  encoder.userColumns = UserColumns(layer.tracking.editorTrackingInfo, fields);
  encoder.untrustedColumns = UntrustedColumns(layer, fields);
  return encoder.HasWork() ? RowHook(std::move(encoder)) : RowHook();
}

String EncodeText(const GraphicFeatureLayer& layer, const PropertyInfo& field, std::string_view text) {
  const Tracking& tracking = layer.tracking.editorTrackingInfo;
  const bool isUser = EqualNoCase(field.name, tracking.creator) || EqualNoCase(field.name, tracking.editor);
  // Comes before the question of trust, so an anonymous user is empty in a trusted field too.
  if (isUser && IsAnonymous(text)) return {};
  const bool isUntrusted = field.type == FieldType::String && !field.trusted && ProtectsOutput(layer.protection);
  return isUntrusted ? EncodeMarkup(text) : String(text);
}

void EncodePopupTexts(const GraphicFeatureLayer& layer, std::vector<String>* texts) {
  // Unlike in ProtectsOutput, xssValidateInputOnly has no say here: popup texts are encoded even
  // when it is set.
  if (layer.protection.allFieldsTrusted) return;
  for (String& text : *texts) text = EncodeMarkup(text);
}

}  // namespace orvane
