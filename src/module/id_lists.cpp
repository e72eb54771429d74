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

HRESULT MakeIdList(std::span<const int64_t> ids, ILongArray** list) {
  ComPtr<ILongArray> made;
  RETURN_IF_FAILED(CreateList(made.Out()));
  for (const int64_t id : ids) {
    int32_t narrow = 0;
    RETURN_IF_FAILED(Narrow(id, &narrow));
    RETURN_IF_FAILED(made->Add(narrow));
  }
  return made.CopyTo(list);
}

HRESULT MakeIdList(std::span<const int64_t> ids, ILongLongArray** list) {
  ComPtr<ILongLongArray> made;
  RETURN_IF_FAILED(CreateList(made.Out()));
  for (const int64_t id : ids) RETURN_IF_FAILED(made->Add(id));
  return made.CopyTo(list);
}

}  // namespace orvane
