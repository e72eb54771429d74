#pragma once

#include <concepts>
#include <vector>

#include "base/collections.h"
#include "faces/value_faces.h"
#include "geodatabase/attachments.h"
#include "module/id_lists.h"

// Between the objects of the service's interfaces and the plain values of the functions behind them. Those that give
// no HRESULT throw HResultError, and belong inside Guarded or Produce.
namespace orvane {

// E_INVALIDARG for null.
template <class Interface>
Interface& Required(Interface* object) {
  if (!object) Fail(E_INVALIDARG);
  return *object;
}

template <class T>
const T& ValueOf(IValueObject<T>* object) {
  return Required(object).Value();
}

template <class T>
const T& ValueOf(ValueFace<T>* face) {
  return Required(ValueIn<T>(face));
}

template <class T>
std::vector<int64_t> IdsOf(IList<T>* list) {
  const std::span<const T> ids = Required(list).Items();
  return {ids.begin(), ids.end()};
}

std::vector<Attachment> AttachmentsOf(IAttachmentArray* array);
ComPtr<IStringArray> MakeTextList(const std::vector<String>& texts);

// `work` returns or fills a value, which goes out as an object.
template <class Face>
HRESULT Produce(Face** object, auto work) noexcept {
  if (!object) return E_POINTER;
  *object = nullptr;
  return Guarded([&] {
    typename Face::Struct value;
    if constexpr (std::invocable<decltype(work)>) {
      value = work();
    } else {
      RETURN_IF_FAILED(work(&value));
    }
    return ToFace(std::move(value)).CopyTo(object);
  });
}

}  // namespace orvane
