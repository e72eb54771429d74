/*
 * Reads typed values from the JSON input of a request and settles what an unusable one means. The
 * Take overloads try the native JSON form, and several fall back to a text form. Their S_FALSE
 * covers a key that is absent as well as one that cannot be read; SettleKey tells these apart with
 * IsGiven and turns them into failures as the parameter's Need demands.
 */
#include "request/parameters.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "geometry/encoding.h"

namespace orvane {
namespace {

template <class T>
HRESULT Keep(std::optional<T> read, T* value) {
  // *value stays untouched, so a default that the caller has put there survives.
  if (!read) return S_FALSE;
  *value = std::move(*read);
  return S_OK;
}

}  // namespace

HRESULT Take(IJSONObject* input, std::string_view key, bool* value) { return Keep(Member<bool>(input, key), value); }

HRESULT Take(IJSONObject* input, std::string_view key, int64_t* value) {
  // A number is tried first, then its text form, so 12 and "12" both give 12.
  if (Keep(Member<int64_t>(input, key), value) == S_OK) return S_OK;
  return Keep(ParseInteger(Member<String>(input, key).value_or("")), value);
}

HRESULT Take(IJSONObject* input, std::string_view key, int32_t* value) {
  int64_t number = 0;
  // Read at 64 bits first, so that 3000000000 is refused instead of being cut down to a wrong
  // 32-bit number.
  if (Take(input, key, &number) != S_OK || !std::in_range<int32_t>(number)) return S_FALSE;
  *value = static_cast<int32_t>(number);
  return S_OK;
}

HRESULT Take(IJSONObject* input, std::string_view key, double* value) {
  auto number = Member<double>(input, key);
  if (!number) number = ParseNumber(Member<String>(input, key).value_or(""));
  // NaN counts as unreadable: every ordered comparison with it is false, so later range checks
  // could not be relied on.
  return number && std::isnan(*number) ? S_FALSE : Keep(number, value);
}

HRESULT Take(IJSONObject* input, std::string_view key, String* value) {
  return GetValidatedStringParameter(input, key, value);
}

HRESULT Take(IJSONObject* input, std::string_view key, Guid* value) {
  return Keep(GuidOf(Member<String>(input, key).value_or("")), value);
}

HRESULT Take(IJSONObject* input, std::string_view key, std::vector<int64_t>* value) {
  const auto array = Member<ComPtr<IJSONArray>>(input, key).value_or(nullptr);
  const String text = Member<String>(input, key).value_or("");
  // An empty text counts as no list, but an empty array passes and gives an empty list.
  if (!array && text.empty()) return S_FALSE;
  ObjectIdList list = ParseObjectIdList(array, text);
  // All or nothing. ParseObjectIdList skips nulls without rejecting them, so the count is compared
  // too: [1,null,3] gives two ids for three elements and is refused.
  if (!list.rejected.empty() || (array && std::ssize(list.ids) != array->Count())) return S_FALSE;
  *value = std::move(list.ids);
  return S_OK;
}

HRESULT Take(IJSONObject* input, std::string_view key, std::vector<int32_t>* value) {
  std::vector<int64_t> ids;
  const auto fits = [](int64_t id) { return std::in_range<int32_t>(id); };
  // One id beyond 32 bits refuses the whole list, before *value is changed.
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
  // Gathered apart, so that an element that is no text leaves *value as it was.
  std::vector<String> texts(array->Count());
  for (int32_t i = 0; i < array->Count(); ++i) {
    if (array->Get(i, &texts[i]) != S_OK) return S_FALSE;
  }
  *value = std::move(texts);
  return S_OK;
}

HRESULT Take(IJSONObject* input, std::string_view key, Shape* value) {
  Shape shape;
  // A failed read ends as S_FALSE here, and Readable drops the error words it left with the
  // thread.
  if (!IsGiven(input, key) || !Readable(ReadShapeParameter(input, key, GeometryType::Any, &shape))) return S_FALSE;
  *value = std::move(shape);
  return S_OK;
}

HRESULT Take(IJSONObject* input, std::string_view key, ComPtr<ISpatialReference>* value) {
  ComPtr<ISpatialReference> reference = ParseSpatialReferenceParameter(input, key);
  if (!reference) return S_FALSE;
  *value = std::move(reference);
  return S_OK;
}

HRESULT Take(IJSONObject* input, std::string_view key, ComPtr<IJSONObject>* value) {
  return Keep(Member<ComPtr<IJSONObject>>(input, key), value);
}

HRESULT Take(IJSONObject* input, std::string_view key, ComPtr<IJSONArray>* value) {
  return Keep(Member<ComPtr<IJSONArray>>(input, key), value);
}

HRESULT TakeNumbers(IJSONObject* input, std::string_view key, ComPtr<IJSONArray>* value) {
  if (Take(input, key, value) == S_OK) return S_OK;
  std::vector<String> pieces;
  // The fallback for a text between commas: "1,a" becomes the array [1,"a"], since a piece that is
  // no integer is kept as text. An array that was sent is handed on without a look at its
  // elements.
  if (!IsGiven(input, key) || Take(input, key, &pieces) != S_OK) return S_FALSE;
  *value = MakeJSONArray();
  for (const String& piece : pieces) {
    const std::optional<int64_t> number = ParseInteger(piece);
    (*value)->Put(number ? Variant(*number) : Variant(piece));
  }
  return S_OK;
}

HRESULT ReadShapeParameter(IJSONObject* input, std::string_view key, GeometryType expected, Shape* shape) {
  if (const auto object = Member<ComPtr<IJSONObject>>(input, key)) return ReadShape(*object, expected, shape);
  return ParseShape(Member<String>(input, key).value_or(""), expected, shape);
}

bool Readable(HRESULT result) {
  // S_FALSE is unreadable too, but only a failure has its error information cleared.
  if (Failed(result)) ClearErrorInfo();
  return result == S_OK;
}

// A failure passes through unchanged, and S_FALSE is judged by need. Lenient lets it stand. An
// absent key fails only when Required. A key that was given but not understood fails with
// E_PARAMETER_VALUE, except under Binding, where it stays S_FALSE and is noted in passedOver.
HRESULT SettleKey(HRESULT read, std::string_view key, Need need, RequestParameters* parameters) {
  if (read == S_FALSE && need != Need::Lenient) {
    if (!IsGiven(parameters->input, key)) {
      if (need == Need::Required) read = E_PARAMETER_MISSING;
    } else if (need != Need::Binding) {
      read = E_PARAMETER_VALUE;
    } else if (parameters->passedOver.empty()) {
      // Only the first such key is kept; badKey, in contrast, takes the latest failure.
      parameters->passedOver = key;
    }
  }
  if (Failed(read)) parameters->badKey = key;
  return read;
}

}  // namespace orvane
