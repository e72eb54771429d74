#pragma once

#include <vector>

#include "base/collections.h"
#include "geodatabase/attachments.h"
#include "module/value_object.h"

// Between the objects of the service's interfaces and the plain values of the functions behind them. Those that give
// no HRESULT throw HResultError, and belong inside Guarded or Produce.
namespace orvane {

// E_INVALIDARG for null.
template <class Interface>
Interface& Required(Interface* object) {
  if (!object) throw HResultError(E_INVALIDARG);
  return *object;
}

template <class T>
const T& ValueOf(IValueObject<T>* object) {
  return Required(object).Value();
}

template <class T>
std::vector<int64_t> IdsOf(IList<T>* list) {
  const std::span<const T> ids = Required(list).Items();
  return {ids.begin(), ids.end()};
}

std::vector<Attachment> AttachmentsOf(IAttachmentArray* array);

// `work` fills a value, which goes out as an object.
template <class T>
HRESULT Produce(IValueObject<T>** object, auto work) noexcept {
  if (!object) return E_POINTER;
  *object = nullptr;
  return Guarded([&] {
    T value;
    RETURN_IF_FAILED(work(&value));
    return ToObject(std::move(value)).CopyTo(object);
  });
}

// E_ID_TOO_LARGE and -1 for what does not fit.
HRESULT Narrow(int64_t wide, int32_t* narrow);
HRESULT MakeIdList(std::span<const int64_t> ids, ILongArray** list);
HRESULT MakeIdList(std::span<const int64_t> ids, ILongLongArray** list);

}  // namespace orvane
