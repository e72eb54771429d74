/*
 * Keeps a stream's content in one string of bytes, which Read and Write reach at the position held
 * by the base class. It is a value too, saved as counted bytes, cloned and compared. Load and
 * CopyFrom put new content in through Become, which also rewinds.
 */
#include "com/class_table.h"
#include "com/storable_value.h"
#include "com/stream_base.h"

namespace kelvo {

namespace {

class MemoryStream : public StreamBase<StorableValue<MemoryStream, IMemoryStream>> {
 public:
  static constexpr Guid kClassId = kMemoryStreamClass;

  explicit MemoryStream(String bytes = {}) : m_bytes(std::move(bytes)) {}

  HRESULT Read(void* buffer, uint32_t size, uint32_t* read) noexcept override {
    if (!buffer && size > 0) return E_POINTER;
    // At or past the end nothing is copied and the answer is still S_OK; the count tells the
    // caller. The test also keeps copy from throwing, as it does for a position beyond the size.
    const bool any = size > 0 && m_position < m_bytes.size();
    const size_t count = any ? m_bytes.copy(static_cast<char*>(buffer), size, m_position) : 0;
    m_position += count;
    if (read) *read = static_cast<uint32_t>(count);
    return S_OK;
  }

  HRESULT Write(const void* data, uint32_t size, uint32_t* written) noexcept override {
    if (written) *written = 0;
    if (size == 0) return S_OK;
    if (!data) return E_POINTER;
    return Guarded([&] {
      // replace throws for a position beyond the end, so a gap is first filled with zero bytes.
      // With 10 bytes and position 8, writing 4 replaces the last two and grows the content to 12.
      if (m_position > m_bytes.size()) m_bytes.resize(m_position);
      m_bytes.replace(m_position, size, static_cast<const char*>(data), size);
      m_position += size;
      if (written) *written = size;
      return S_OK;
    });
  }

  HRESULT GetSize(uint64_t* size) noexcept override {
    if (!size) return E_POINTER;
    *size = m_bytes.size();
    return S_OK;
  }

  HRESULT Commit() noexcept override { return S_OK; }

  std::string_view Bytes() noexcept override { return m_bytes; }

  HRESULT GetVariant(Variant* bytes) noexcept override {
    if (!bytes) return E_POINTER;
    return Guarded([&] {
      *bytes = Variant::FromBytes(m_bytes);
      return S_OK;
    });
  }

  HRESULT Reserve(uint64_t size) noexcept override {
    return Guarded([&] {
      m_bytes.reserve(size);
      return S_OK;
    });
  }

  HRESULT Load(IStream* stream) noexcept override {
    String bytes;
    RETURN_IF_FAILED(ReadValue(stream, &bytes));
    Become(std::move(bytes));
    return S_OK;
  }

  HRESULT Save(IStream* stream, bool) noexcept override { return WriteValue(stream, m_bytes); }

  HRESULT CopyFrom(const MemoryStream& other) {
    // The bytes are copied before Become runs, so a failed copy leaves this object as it was.
    Become(other.m_bytes);
    m_documentVersion = other.m_documentVersion;
    return S_OK;
  }

  bool Equals(const MemoryStream& other) const { return m_bytes == other.m_bytes; }

 private:
  void Become(String bytes) noexcept {
    m_bytes = std::move(bytes);
    m_position = 0;
  }

  String m_bytes;
};

constexpr ClassInfo kClasses[] = {
    {kMemoryStreamClass, "MemoryStream", nullptr, nullptr, true, CreateInstanceOf<MemoryStream>}};
const ClassRegistration kRegistration(kClasses);

}  // namespace

ComPtr<IMemoryStream> CreateMemoryStream(String bytes) { return Make<MemoryStream>(std::move(bytes)); }

}  // namespace kelvo
