#pragma once

#include "com/persist.h"

namespace kelvo::test {

// What the object is after it has been saved to a stream and loaded again.
inline HRESULT CopyByStream(IUnknown* source, IUnknown** copy) {
  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  RETURN_IF_FAILED(SaveObject(source, stream, false));
  RETURN_IF_FAILED(stream->Seek(0, SeekFrom::start));
  return LoadObject(stream, copy);
}

}  // namespace kelvo::test
