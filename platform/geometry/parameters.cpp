#include "geometry/parameters.h"

#include "geometry/encoding.h"

namespace kelvo {
namespace {

template <class Read, class T>
HRESULT TakeBy(Read&& read, IJSONObject* input, std::string_view key, T* value) {
  Variant given;
  T taken{};
  if (!IsGiven(input, key) || input->GetVariant(key, &given) != S_OK || !Readable(read(given, &taken))) return S_FALSE;
  *value = std::move(taken);
  return S_OK;
}

template <class T>
HRESULT TakeType(IJSONObject* input, std::string_view key, T* value) {
  return TakeBy([](const Variant& given, T* taken) { return ParseType(given.Text(), taken); }, input, key, value);
}

}  // namespace

HRESULT Take(IJSONObject* input, std::string_view key, Shape* value) {
  Shape shape;
  if (!IsGiven(input, key) || !Readable(ReadShapeParameter(input, key, GeometryType::Any, &shape))) return S_FALSE;
  *value = std::move(shape);
  return S_OK;
}

HRESULT Take(IJSONObject* input, std::string_view key, ComPtr<ISpatialReference>* value) {
  const auto read = [](const Variant& given, ComPtr<ISpatialReference>* taken) {
    const HRESULT result = ReadReference(given, taken->Out());
    if (!IsUsable(*taken)) taken->Reset();
    return result;
  };
  return TakeBy(read, input, key, value);
}

HRESULT Take(IJSONObject* input, std::string_view key, ComPtr<IGeoTransformation>* value) {
  const auto read = [](const Variant& given, auto* taken) { return ReadTransformation(given, taken->Out()); };
  return TakeBy(read, input, key, value);
}

HRESULT Take(IJSONObject* input, std::string_view key, std::vector<ComPtr<IGeoTransformation>>* value) {
  return TakeBy(ReadTransformations, input, key, value);
}

HRESULT Take(IJSONObject* input, std::string_view key, GeometryType* value) { return TakeType(input, key, value); }

HRESULT Take(IJSONObject* input, std::string_view key, SpatialRelation* value) { return TakeType(input, key, value); }

HRESULT ReadShapeParameter(IJSONObject* input, std::string_view key, GeometryType expected, Shape* shape) {
  if (const auto object = Member<ComPtr<IJSONObject>>(input, key)) return ReadShape(*object, expected, shape);
  return ParseShape(Member<String>(input, key).value_or(""), expected, shape);
}

}  // namespace kelvo
