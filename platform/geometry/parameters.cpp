#include "geometry/parameters.h"

#include "geometry/encoding.h"

namespace kelvo {
namespace {

// `read` refuses what it cannot read by an exception.
template <class T, class Read>
HRESULT TakeBy(IJSONObject* input, std::string_view key, T* value, Read&& read) {
  Variant given;
  if (!IsGiven(input, key) || input->GetVariant(key, &given) != S_OK) return S_FALSE;
  try {
    *value = read(given);
    return S_OK;
  } catch (const HResultError&) {
    return S_FALSE;
  }
}

template <class T>
ComPtr<T> Given(ComPtr<T> read) {
  if (!read) Fail(E_INVALIDARG);
  return read;
}

template <class T>
HRESULT TakeType(const std::optional<T>& type, T* value) {
  *value = type.value_or(*value);
  return type ? S_OK : S_FALSE;
}

}  // namespace

HRESULT Take(IJSONObject* input, std::string_view key, Shape* value) {
  return TakeBy(input, key, value, [&](const Variant&) { return ReadShapeParameter(input, key, GeometryType::Any); });
}

HRESULT Take(IJSONObject* input, std::string_view key, ComPtr<ISpatialReference>* value) {
  return TakeBy(input, key, value, [](const Variant& given) {
    const ComPtr<ISpatialReference> read = Given(ReadReference(given));
    return IsUsable(read) ? read : nullptr;
  });
}

HRESULT Take(IJSONObject* input, std::string_view key, ComPtr<IGeoTransformation>* value) {
  return TakeBy(input, key, value, [](const Variant& given) { return Given(ReadTransformation(given)); });
}

HRESULT Take(IJSONObject* input, std::string_view key, std::vector<ComPtr<IGeoTransformation>>* value) {
  return TakeBy(input, key, value, ReadTransformations);
}

HRESULT Take(IJSONObject* input, std::string_view key, GeometryType* value) {
  return TakeType(GeometryTypeOf(Member<String>(input, key).value_or("")), value);
}

HRESULT Take(IJSONObject* input, std::string_view key, SpatialRelation* value) {
  return TakeType(SpatialRelationOf(Member<String>(input, key).value_or("")), value);
}

Shape ReadShapeParameter(IJSONObject* input, std::string_view key, GeometryType expected) {
  if (const auto object = Member<ComPtr<IJSONObject>>(input, key)) return ReadShape(*object, expected);
  return ParseShape(Member<String>(input, key).value_or(""), expected);
}

}  // namespace kelvo
