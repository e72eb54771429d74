/*
 * Takes shapes, references, transformations and type words out of a request's JSON. The Take
 * functions answer false for what is absent or unreadable; those for objects go through TakeBy,
 * which catches the reader's exception, and those for words through TakeType. ReadShapeParameter
 * lets the exception out, so its caller learns the reason.
 */
#include "geometry/parameters.h"

#include "geometry/encoding.h"

namespace kelvo {
namespace {

// `read` refuses what it cannot read by an exception.
template <class T, class Read>
bool TakeBy(IJSONObject* input, std::string_view key, T* value, Read&& read) {
  // An absent key and a failed read both give false and leave `value` as it was, so a default put
  // there beforehand survives. Exceptions other than HResultError pass through.
  if (!IsGiven(input, key)) return false;
  try {
    *value = read(input->GetVariant(key));
    return true;
  } catch (const HResultError&) {
    return false;
  }
}

// Makes a null result an exception, which TakeBy turns into false.
template <class T>
ComPtr<T> Given(ComPtr<T> read) {
  if (!read) Fail(E_INVALIDARG);
  return read;
}

template <class T>
bool TakeType(const std::optional<T>& type, T* value) {
  *value = type.value_or(*value);
  return type.has_value();
}

}  // namespace

bool Take(IJSONObject* input, std::string_view key, Shape* value) {
  return TakeBy(input, key, value, [&](const Variant&) { return ReadShapeParameter(input, key, GeometryType::Any); });
}

// True with a null `value` means a reference that was read but is not usable; false means none
// could be read.
bool Take(IJSONObject* input, std::string_view key, ComPtr<ISpatialReference>* value) {
  return TakeBy(input, key, value, [](const Variant& given) {
    const ComPtr<ISpatialReference> read = Given(ReadReference(given));
    return IsUsable(read) ? read : nullptr;
  });
}

bool Take(IJSONObject* input, std::string_view key, ComPtr<IGeoTransformation>* value) {
  return TakeBy(input, key, value, [](const Variant& given) { return Given(ReadTransformation(given)); });
}

bool Take(IJSONObject* input, std::string_view key, std::vector<ComPtr<IGeoTransformation>>* value) {
  return TakeBy(input, key, value, ReadTransformations);
}

bool Take(IJSONObject* input, std::string_view key, GeometryType* value) {
  return TakeType(GeometryTypeOf(Member<String>(input, key).value_or("")), value);
}

bool Take(IJSONObject* input, std::string_view key, SpatialRelation* value) {
  return TakeType(SpatialRelationOf(Member<String>(input, key).value_or("")), value);
}

Shape ReadShapeParameter(IJSONObject* input, std::string_view key, GeometryType expected) {
  if (const auto object = Member<ComPtr<IJSONObject>>(input, key)) return ReadShape(*object, expected);
  return ParseShape(Member<String>(input, key).value_or(""), expected);
}

}  // namespace kelvo
