#include "com/stream.h"

#include <algorithm>

namespace kelvo {

namespace {

constexpr size_t kLargestPiece = size_t{1} << 30;

}  // namespace

HRESULT WriteBytes(IStream* stream, std::string_view bytes) noexcept {
  if (!stream) return E_POINTER;
  while (!bytes.empty()) {
    const auto size = static_cast<uint32_t>(std::min(bytes.size(), kLargestPiece));
    RETURN_IF_FAILED(stream->Write(bytes.data(), size));
    bytes.remove_prefix(size);
  }
  return S_OK;
}

String ReadRest(IStream* stream) {
  if (!stream) Fail(E_POINTER);
  uint64_t position = 0, size = 0;
  ThrowIfFailed(stream->Seek(0, SeekFrom::position, &position));
  ThrowIfFailed(stream->GetSize(&size));
  String content;
  // One byte more than expected finds the end in one read; a file may also be longer than its size says.
  for (size_t piece = size - std::min(size, position) + 1;; piece = std::max<size_t>(content.size(), 4096)) {
    const size_t filled = content.size();
    const auto wanted = static_cast<uint32_t>(std::min(piece, kLargestPiece));
    uint32_t read = 0;
    content.resize(filled + wanted);
    ThrowIfFailed(stream->Read(content.data() + filled, wanted, &read));
    content.resize(filled + read);
    if (read < wanted) return content;
  }
}

}  // namespace kelvo
