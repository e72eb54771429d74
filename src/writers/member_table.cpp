/*
 * Writes a description from a table of rows. WriteMembers goes through the rows in order and,
 * where a row's condition holds for the layer, lets the row's source write its key. The functions
 * in members make such conditions and sources as closures, which hold only their own arguments and
 * get the layer at each call.
 */
#include "writers/member_table.h"

#include "layer/description_members.h"

namespace orvane {

void WriteMembers(std::span<const MemberRow> rows, const Described& described, IJSONObject* json) {
  for (const MemberRow& row : rows) {
    if (row.condition(described)) row.source(described, row.key, json);
  }
}

namespace members {

MemberRow::Condition Both(MemberRow::Condition first, MemberRow::Condition second) {
  // The second is asked only when the first holds, so it may rely on what the first has checked.
  return [first, second](const Described& described) { return first(described) && second(described); };
}

bool FromMap(const Described& described, std::string_view key, IJSONObject* json) {
  const Variant value = described.map->GetVariant(key);
  if (!value.IsNothing()) json->Put(key, value);
  return !value.IsNothing();
}

MemberRow::Source FromMapOr(Variant otherwise) {
  return [otherwise](const Described& described, std::string_view key, IJSONObject* json) {
    // FromMap has already written the member when it returns true.
    if (!FromMap(described, key, json)) json->Put(key, otherwise);
  };
}

MemberRow::Source ArrayOf(void (*fill)(const Described&, IJSONArray*)) {
  return [fill](const Described& described, std::string_view key, IJSONObject* json) {
    const ComPtr<IJSONArray> array = json->AddArray(key);
    fill(described, array);
  };
}

MemberRow::Source ObjectOf(void (*fill)(const Described&, IJSONObject*)) {
  return [fill](const Described& described, std::string_view key, IJSONObject* json) {
    fill(described, json->AddObject(key));
  };
}

MemberRow::Source ObjectOf(std::vector<MemberRow> rows) {
  return [rows = std::move(rows)](const Described& described, std::string_view key, IJSONObject* json) {
    // The inner rows are judged against the same layer, and may hold objects of rows themselves.
    WriteMembers(rows, described, json->AddObject(key));
  };
}

MemberRow::Source Texts(std::vector<std::string_view> texts) {
  // Only the views are kept, so the characters must outlive the source, as literals do.
  return [texts = std::move(texts)](const Described&, std::string_view key, IJSONObject* json) {
    const ComPtr<IJSONArray> array = MakeJSONArray();
    for (const std::string_view text : texts) array->Put(text);
    json->Put(key, array);
  };
}

MemberRow::Source AddedBy(void (*add)(IJSONObject*)) {
  return [add](const Described&, std::string_view, IJSONObject* json) { add(json); };
}

}  // namespace members

}  // namespace orvane
