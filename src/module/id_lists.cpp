#include "module/id_lists.h"

#include <utility>

#include "base/log.h"

namespace orvane {

HRESULT Narrow(int64_t wide, int32_t* narrow) {
  if (!narrow) return E_POINTER;
  const bool fits = std::in_range<int32_t>(wide);
  *narrow = fits ? static_cast<int32_t>(wide) : -1;
  if (!fits) LogOIDConversionError(wide);
  return fits ? S_OK : E_ID_TOO_LARGE;
}

template <>
ComPtr<ILongArray> MakeIdList(std::span<const int64_t> ids) {
  ComPtr<ILongArray> list;
  ThrowIfFailed(CreateList(list.Out()));
  for (const int64_t id : ids) {
    int32_t narrow = 0;
    ThrowIfFailed(Narrow(id, &narrow));
    ThrowIfFailed(list->Add(narrow));
  }
  return list;
}

template <>
ComPtr<ILongLongArray> MakeIdList(std::span<const int64_t> ids) {
  ComPtr<ILongLongArray> list;
  ThrowIfFailed(CreateList(list.Out()));
  for (const int64_t id : ids) ThrowIfFailed(list->Add(id));
  return list;
}

}  // namespace orvane
