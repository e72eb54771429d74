#include "writers/member_table.h"

namespace orvane {

HRESULT WriteMembers(std::span<const MemberRow> rows, const Described& described, IJSONObject* json) {
  for (const MemberRow& row : rows) {
    if (row.condition(described)) RETURN_IF_FAILED(row.source(described, row.key, json));
  }
  return S_OK;
}

namespace members {

MemberRow::Condition Both(MemberRow::Condition first, MemberRow::Condition second) {
  return [first, second](const Described& described) { return first(described) && second(described); };
}

HRESULT FromMap(const Described& described, std::string_view key, IJSONObject* json) {
  Variant value;
  RETURN_IF_FAILED(described.map->GetVariant(key, &value));
  return value.IsNothing() ? S_FALSE : json->Add(key, value);
}

MemberRow::Source FromMapOr(Variant otherwise) {
  return [otherwise](const Described& described, std::string_view key, IJSONObject* json) {
    const HRESULT copied = FromMap(described, key, json);
    return copied == S_FALSE ? json->Add(key, otherwise) : copied;
  };
}

MemberRow::Source ArrayOf(HRESULT (*fill)(const Described&, IJSONArray*)) {
  return [fill](const Described& described, std::string_view key, IJSONObject* json) {
    ComPtr<IJSONArray> array;
    RETURN_IF_FAILED(json->AddArray(key, array.Out()));
    return fill(described, array);
  };
}

MemberRow::Source ObjectOf(HRESULT (*fill)(const Described&, IJSONObject*)) {
  return [fill](const Described& described, std::string_view key, IJSONObject* json) {
    ComPtr<IJSONObject> object;
    RETURN_IF_FAILED(json->AddObject(key, object.Out()));
    return fill(described, object);
  };
}

MemberRow::Source ObjectOf(std::vector<MemberRow> rows) {
  return [rows = std::move(rows)](const Described& described, std::string_view key, IJSONObject* json) {
    ComPtr<IJSONObject> object;
    RETURN_IF_FAILED(json->AddObject(key, object.Out()));
    return WriteMembers(rows, described, object);
  };
}

MemberRow::Source Texts(std::vector<std::string_view> texts) {
  return [texts = std::move(texts)](const Described&, std::string_view key, IJSONObject* json) {
    const ComPtr<IJSONArray> array = MakeJSONArray();
    for (const std::string_view text : texts) RETURN_IF_FAILED(array->Add(text));
    return json->Add(key, array);
  };
}

MemberRow::Source AddedBy(void (*add)(IJSONObject*)) {
  return [add](const Described&, std::string_view, IJSONObject* json) {
    add(json);
    return S_OK;
  };
}

}  // namespace members

}  // namespace orvane
