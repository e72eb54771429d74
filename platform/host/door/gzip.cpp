#include "host/door/gzip.h"

#include <libdeflate.h>

#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace kelvo {
namespace {

// The others cost several times as much for a few percent.
constexpr int kFastestLevel = 1;

using Compressor = std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)>;

// A new compressor costs more than a map window's bytes do, and there are too many connections to give each its own.
class Compressors {
 public:
  Compressor Take() {
    const std::lock_guard lock(m_mutex);
    if (m_idle.empty()) return {libdeflate_alloc_compressor(kFastestLevel), libdeflate_free_compressor};
    Compressor taken = std::move(m_idle.back());
    m_idle.pop_back();
    return taken;
  }

  void GiveBack(Compressor compressor) {
    const std::lock_guard lock(m_mutex);
    if (m_idle.size() < m_mostIdle) m_idle.push_back(std::move(compressor));
  }

 private:
  const size_t m_mostIdle = size_t{2} * std::thread::hardware_concurrency();
  std::mutex m_mutex;
  std::vector<Compressor> m_idle;
};

}  // namespace

bool Gzip(std::string_view bytes, String* packed) {
  static Compressors compressors;
  Compressor compressor = compressors.Take();
  if (!compressor) return false;
  // Of a large answer only the pages that are written take memory.
  const auto room = std::make_unique_for_overwrite<char[]>(bytes.size());
  const size_t size = libdeflate_gzip_compress(compressor.get(), bytes.data(), bytes.size(), room.get(), bytes.size());
  compressors.GiveBack(std::move(compressor));
  packed->assign(room.get(), size);
  return size > 0;
}

}  // namespace kelvo
