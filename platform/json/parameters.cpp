#include "json/parameters.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/markup.h"
#include "com/error_info.h"

namespace kelvo {
namespace {

template <class T>
HRESULT Keep(std::optional<T> read, T* value) {
  if (!read) return S_FALSE;
  *value = std::move(*read);
  return S_OK;
}

std::optional<int64_t> WholeNumber(double number) {
  // The next whole number above the largest has no double of its own.
  constexpr double kBeyond = 9223372036854775808.0;
  const bool isWhole = number >= -kBeyond && number < kBeyond && std::trunc(number) == number;
  return isWhole ? std::optional(static_cast<int64_t>(number)) : std::nullopt;
}

std::optional<int64_t> IntegerOf(std::string_view text) {
  if (const auto number = ParseInteger(text)) return number;
  return WholeNumber(ParseNumber(text).value_or(NAN));
}

std::optional<int64_t> IntegerOf(const Variant& value) {
  if (value.IsInteger()) return value.Integer();
  if (value.IsDouble()) return WholeNumber(value.Number());
  return value.IsText() ? IntegerOf(value.Text()) : std::nullopt;
}

}  // namespace

bool IsGiven(IJSONObject* input, std::string_view key) {
  const JSONKind kind = input->Kind(key);
  if (kind != JSONKind::text) return kind > JSONKind::null;
  const String text(Trim(Member<String>(input, key).value_or("")));
  return !text.empty() && text != "null";
}

HRESULT Take(IJSONObject* input, std::string_view key, bool* value) {
  if (const auto flag = Member<bool>(input, key)) return Keep(flag, value);
  int64_t number = -1;
  if (Take(input, key, &number) != S_OK || number < 0 || number > 1) return S_FALSE;
  *value = number == 1;
  return S_OK;
}

HRESULT Take(IJSONObject* input, std::string_view key, int64_t* value) {
  Variant given;
  RETURN_IF_FAILED(input->GetVariant(key, &given));
  return Keep(IntegerOf(given), value);
}

HRESULT Take(IJSONObject* input, std::string_view key, int32_t* value) {
  int64_t number = 0;
  if (Take(input, key, &number) != S_OK || !std::in_range<int32_t>(number)) return S_FALSE;
  *value = static_cast<int32_t>(number);
  return S_OK;
}

HRESULT Take(IJSONObject* input, std::string_view key, double* value) {
  auto number = Member<double>(input, key);
  if (!number) number = ParseNumber(Member<String>(input, key).value_or(""));
  return number && std::isnan(*number) ? S_FALSE : Keep(number, value);
}

HRESULT Take(IJSONObject* input, std::string_view key, String* value) {
  auto text = Member<String>(input, key);
  if (text && !IsSafeText(*text)) return RefuseParameter(E_FAIL, key);
  return Keep(std::move(text), value);
}

HRESULT Take(IJSONObject* input, std::string_view key, Guid* value) {
  return Keep(GuidOf(Member<String>(input, key).value_or("")), value);
}

HRESULT Take(IJSONObject* input, std::string_view key, std::vector<int64_t>* value) {
  std::vector<int64_t> ids;
  const auto add = [&](const auto& item) {
    const std::optional<int64_t> id = IntegerOf(item);
    if (id) ids.push_back(*id);
    return id.has_value();
  };
  if (const auto array = Member<ComPtr<IJSONArray>>(input, key)) {
    Variant item;
    for (int32_t i = 0, count = (*array)->Count(); i < count; ++i) {
      if ((*array)->GetVariant(i, &item) != S_OK || !add(item)) return S_FALSE;
    }
  } else {
    if (!IsGiven(input, key)) return S_FALSE;
    const auto text = Member<String>(input, key);
    if (!text) return S_FALSE;
    for (const std::string_view item : Split(*text, ",[]")) {
      if (!add(item)) return S_FALSE;
    }
  }
  *value = std::move(ids);
  return S_OK;
}

HRESULT Take(IJSONObject* input, std::string_view key, std::vector<int32_t>* value) {
  std::vector<int64_t> ids;
  const auto fits = [](int64_t id) { return std::in_range<int32_t>(id); };
  if (Take(input, key, &ids) != S_OK || !std::ranges::all_of(ids, fits)) return S_FALSE;
  value->assign(ids.begin(), ids.end());
  return S_OK;
}

HRESULT Take(IJSONObject* input, std::string_view key, std::vector<String>* value) {
  if (const auto text = Member<String>(input, key)) {
    *value = Split(*text, ",");
    return S_OK;
  }
  ComPtr<IJSONArray> array;
  if (Take(input, key, &array) != S_OK) return S_FALSE;
  std::vector<String> texts(array->Count());
  for (int32_t i = 0; i < array->Count(); ++i) {
    if (array->Get(i, &texts[i]) != S_OK) return S_FALSE;
  }
  *value = std::move(texts);
  return S_OK;
}

HRESULT Take(IJSONObject* input, std::string_view key, ComPtr<IJSONObject>* value) {
  return Keep(Member<ComPtr<IJSONObject>>(input, key), value);
}

HRESULT Take(IJSONObject* input, std::string_view key, ComPtr<IJSONArray>* value) {
  return Keep(Member<ComPtr<IJSONArray>>(input, key), value);
}

HRESULT TakeListed(IJSONObject* input, std::string_view key, String* value) {
  ComPtr<IJSONArray> array;
  if (Take(input, key, &array) != S_OK) return Take(input, key, value);
  std::vector<String> items;
  for (int32_t i = 0; i < array->Count(); ++i) {
    Variant item;
    RETURN_IF_FAILED(array->GetVariant(i, &item));
    if (item.Object() || item.IsNothing()) return S_FALSE;
    items.push_back(item.AsText());
  }
  String joined = Join(items, ",");
  if (!IsSafeText(joined)) return RefuseParameter(E_FAIL, key);
  *value = std::move(joined);
  return S_OK;
}

HRESULT TakeNumbers(IJSONObject* input, std::string_view key, ComPtr<IJSONArray>* value) {
  if (Take(input, key, value) == S_OK) return S_OK;
  std::vector<String> pieces;
  if (!IsGiven(input, key) || Take(input, key, &pieces) != S_OK) return S_FALSE;
  *value = MakeJSONArray();
  for (const String& piece : pieces) {
    const std::optional<int64_t> number = ParseInteger(piece);
    (*value)->Put(number ? Variant(*number) : Variant(piece));
  }
  return S_OK;
}

bool Readable(HRESULT result) {
  if (Failed(result)) ClearErrorInfo();
  return result == S_OK;
}

HRESULT SettleKey(HRESULT read, std::string_view key, Need need, RequestParameters* parameters) {
  if (read == S_FALSE && need != Need::Lenient) {
    if (IsGiven(parameters->input, key)) {
      read = RefuseParameter(E_PARAMETER_VALUE, key);
    } else if (need == Need::Required) {
      read = E_PARAMETER_MISSING;
    }
  }
  if (Failed(read) && parameters->badKey.empty()) parameters->badKey = key;
  return read;
}

}  // namespace kelvo
