/*
 * Keeps the position and document version for a stream class that supplies GetSize itself; Seek
 * needs that size only to count from the end.
 */
#pragma once

#include <cstdint>

#include "com/stream.h"

namespace kelvo {

// Position and document version of a stream; `Base` is an Object with IStream.
template <class Base>
class StreamBase : public Base {
 public:
  HRESULT Seek(int64_t offset, SeekFrom from, uint64_t* position) noexcept override {
    uint64_t origin = from == SeekFrom::position ? m_position : 0;
    if (from == SeekFrom::end) RETURN_IF_FAILED(this->GetSize(&origin));
    int64_t target;
    // The target is checked before m_position changes, so a failed Seek moves nothing: position 10
    // with offset -11 gives -1 and E_INVALIDARG. A target behind the end is accepted.
    if (__builtin_add_overflow(origin, offset, &target) || target < 0) return E_INVALIDARG;
    m_position = static_cast<uint64_t>(target);
    if (position) *position = m_position;
    return S_OK;
  }

  HRESULT GetDocumentVersion(int32_t* version) noexcept override {
    if (!version) return E_POINTER;
    *version = m_documentVersion;
    return S_OK;
  }

  HRESULT PutDocumentVersion(int32_t version) noexcept override {
    m_documentVersion = version;
    return S_OK;
  }

 protected:
  uint64_t m_position = 0;
  int32_t m_documentVersion = kCurrentDocumentVersion;
};

}  // namespace kelvo
