/*
 * Scales the picture of an attachment to a width. The format is told from the data, a Turn limits
 * how many pictures are worked on at once, and ReadConfined does the reading under fixed limits.
 * S_FALSE means that the attachment was left as it was.
 */
#include <unistd.h>

#include <algorithm>
#include <semaphore>

#include "base/confined_reader.h"
#include "base/deadline.h"
#include "com/error_info.h"
#include "geodatabase/attachments.h"

namespace kelvo {
namespace {

// Told by their first bytes: clients name content types as they please.
constexpr struct {
  size_t at;
  std::string_view signature, name;
} kFormats[] = {{0, "\xFF\xD8\xFF", "jpeg"}, {0, "\x89PNG", "png"}, {0, "GIF8", "gif"}, {8, "WEBP", "webp"}};

std::string_view FormatOf(std::string_view bytes) {
  for (const auto& [at, signature, name] : kFormats) {
    // The size is tested first because substr throws if it starts beyond the end.
    if (bytes.size() > at && bytes.substr(at).starts_with(signature)) return name;
  }
  return {};
}

// As many pictures are read at once as fit into an eighth of the memory.
class Turn {
 public:
  // Waits in short steps to look at the deadline between them. If that throws, the destructor does
  // not run, and no turn is given back that was not taken.
  Turn() {
    while (!s_free.try_acquire_for(std::chrono::milliseconds(50))) CheckDeadline();
  }
  Turn(const Turn&) = delete;
  ~Turn() { s_free.release(); }

 private:
  static int64_t CountAll() {
    const uint64_t memory = uint64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE);
    // With 16 GiB of memory and a limit of 512 MiB, four turns. At least one is kept, or a small
    // machine would wait forever.
    return static_cast<int64_t>(std::max<uint64_t>(memory / 8 / models::kPictureLimits.memory, 1));
  }

  static inline std::counting_semaphore<> s_free{CountAll()};
};

}  // namespace

HRESULT ResizeImage(Attachment* file, int32_t width) {
  if (!file) return E_POINTER;
  if (width <= 0) return Refuse(E_INVALIDARG, "The width of a picture must be above 0.");
  const std::string_view format = FormatOf(file->data);
  if (format.empty() || file->data.size() > INT32_MAX) return S_FALSE;
  return Guarded([&] {
    const Turn turn;
    const models::BundleEntry picture{format, file->data};
    const ConfinedReading reading = ReadConfined({&picture, 1}, {{std::to_string(width)}}, models::kPictureLimits);
    const auto made = models::ReadEntries(reading.answer);
    // The format must be the same as before, since the attachment's name and content type are not
    // changed.
    if (!made || made->empty() || made->front().name != format) return S_FALSE;
    file->data = made->front().bytes;
    file->size = std::ssize(file->data);
    return S_OK;
  });
}

}  // namespace kelvo
