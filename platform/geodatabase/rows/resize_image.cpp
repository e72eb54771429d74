#include <dlfcn.h>
#include <gd.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/attachments.h"

namespace kelvo {
namespace {

constexpr int kJpegQuality = 85;
// A few bytes can announce a picture that fills the memory.
constexpr int64_t kMostPixels = 100'000'000;

// Loaded with the first picture. It brings some forty libraries for formats that we do not read, and with them every
// start of the program took a fifth longer.
void* FindInGd(const char* name) {
  static void* const library = dlopen("libgd.so.3", RTLD_LAZY | RTLD_LOCAL);
  void* function = library ? dlsym(library, name) : nullptr;
  if (!function) ThrowIfFailed(Refuse(E_FAIL, Format("Pictures cannot be resized: %s of libgd is missing.", name)));
  return function;
}

#define GD(function) reinterpret_cast<decltype(&function)>(FindInGd(#function))

using Image = std::unique_ptr<gdImage, decltype(&gdImageDestroy)>;

int64_t NumberAt(std::string_view bytes, size_t at, size_t size, bool bigEndian) {
  int64_t number = 0;
  for (size_t i = 0; i < size && at + size <= bytes.size(); ++i) {
    number = number << 8 | static_cast<uint8_t>(bytes[at + (bigEndian ? i : size - 1 - i)]);
  }
  return number;
}

double PixelsOfPng(std::string_view bytes) { return 1.0 * NumberAt(bytes, 16, 4, true) * NumberAt(bytes, 20, 4, true); }

// No frame is larger than the screen that the header names.
double PixelsOfGif(std::string_view bytes) { return 1.0 * NumberAt(bytes, 6, 2, false) * NumberAt(bytes, 8, 2, false); }

// Where the first segment of a JPEG file begins that `isWanted`; 0 when its segments lead to none.
template <class Test>
size_t FindSegment(std::string_view bytes, Test&& isWanted) {
  for (size_t at = 2; NumberAt(bytes, at, 1, true) == 0xFF;) {
    const int64_t marker = NumberAt(bytes, at + 1, 1, true);
    if (isWanted(marker, at)) return at;
    at += marker == 0xFF ? 1 : 2 + NumberAt(bytes, at + 2, 2, true);
  }
  return 0;
}

// Infinite for a file without a frame.
double PixelsOfJpeg(std::string_view bytes) {
  const size_t frame = FindSegment(bytes, [](int64_t marker, size_t) {
    return (marker & 0xF0) == 0xC0 && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
  });
  return frame > 0 ? 1.0 * NumberAt(bytes, frame + 5, 2, true) * NumberAt(bytes, frame + 7, 2, true) : HUGE_VAL;
}

// Phones store what their sensor sees, and note how it is to be turned: 1 upright, from 5 on by a quarter.
constexpr int64_t kUpright = 1, kFirstOnItsSide = 5;

int64_t OrientationOf(std::string_view bytes) {
  constexpr std::string_view kExif("Exif\0\0", 6);
  const size_t segment = FindSegment(bytes, [&](int64_t marker, size_t at) {
    return marker == 0xE1 && at + 4 < bytes.size() && bytes.substr(at + 4).starts_with(kExif);
  });
  if (segment == 0) return kUpright;
  const std::string_view notes = bytes.substr(segment + 4 + kExif.size());
  const bool bigEndian = notes.starts_with("MM");
  const size_t directory = NumberAt(notes, 4, 4, bigEndian);
  for (int64_t entry = 0; entry < NumberAt(notes, directory, 2, bigEndian); ++entry) {
    const size_t at = directory + 2 + entry * 12;
    if (NumberAt(notes, at, 2, bigEndian) != 0x112) continue;
    const int64_t orientation = NumberAt(notes, at + 8, 2, bigEndian);
    return orientation >= kUpright && orientation <= 8 ? orientation : kUpright;
  }
  return kUpright;
}

// The library writes pictures without that note.
void NoteOrientation(int64_t orientation, String* jpeg) {
  const char note[] = {'\xFF', '\xE1', 0, 34, 'E', 'x', 'i', 'f', 0, 0,
                       'M',    'M',    0, 42, 0,   0,   0,   8,   0, 1,
                       1,      0x12,   0, 3,  0,   0,   0,   1,   0, static_cast<char>(orientation),
                       0,      0,      0, 0,  0,   0};
  const size_t behindFirstSegment = 4 + NumberAt(*jpeg, 4, 2, true);
  jpeg->insert(behindFirstSegment, note, sizeof note);
}

double PixelsOfWebp(std::string_view bytes) {
  const auto bits = [&](size_t at, int shift, int count) {
    return static_cast<double>(NumberAt(bytes, at, 4, false) >> shift & ((1 << count) - 1));
  };
  const int64_t variant = NumberAt(bytes, 15, 1, true);
  if (variant == 'X') return (bits(24, 0, 24) + 1) * (bits(27, 0, 24) + 1);
  return variant == 'L' ? (bits(21, 0, 14) + 1) * (bits(21, 14, 14) + 1) : bits(26, 0, 14) * bits(26, 16, 14);
}

// Told by their first bytes: clients name content types as they please.
struct ImageFormat {
  size_t signatureAt;
  std::string_view signature;
  double (*pixels)(std::string_view bytes);
  gdImagePtr (*read)(int size, void* data);
  void* (*write)(gdImagePtr image, int* size);
};

constexpr ImageFormat kFormats[] = {
    {0, "\xFF\xD8\xFF", PixelsOfJpeg, [](int size, void* data) { return GD(gdImageCreateFromJpegPtr)(size, data); },
     [](gdImagePtr image, int* size) { return GD(gdImageJpegPtr)(image, size, kJpegQuality); }},
    {0, "\x89PNG", PixelsOfPng, [](int size, void* data) { return GD(gdImageCreateFromPngPtr)(size, data); },
     [](gdImagePtr image, int* size) { return GD(gdImagePngPtr)(image, size); }},
    {0, "GIF8", PixelsOfGif, [](int size, void* data) { return GD(gdImageCreateFromGifPtr)(size, data); },
     [](gdImagePtr image, int* size) { return GD(gdImageGifPtr)(image, size); }},
    {8, "WEBP", PixelsOfWebp, [](int size, void* data) { return GD(gdImageCreateFromWebpPtr)(size, data); },
     [](gdImagePtr image, int* size) { return GD(gdImageWebpPtr)(image, size); }},
};

const ImageFormat* FormatOf(std::string_view bytes) {
  for (const ImageFormat& format : kFormats) {
    if (bytes.size() > format.signatureAt && bytes.substr(format.signatureAt).starts_with(format.signature))
      return &format;
  }
  return nullptr;
}

// `onItsSide`: the width is that of the turned picture.
Image Shrunk(gdImage* source, int shownWidth, bool onItsSide) {
  const double scale = 1.0 * shownWidth / (onItsSide ? gdImageSY(source) : gdImageSX(source));
  const auto side = [&](int pixels) { return std::max(1, static_cast<int>(std::lround(pixels * scale))); };
  const int width = side(gdImageSX(source)), height = side(gdImageSY(source));
  Image image(GD(gdImageCreateTrueColor)(width, height), GD(gdImageDestroy));
  if (!image) throw std::bad_alloc();
  GD(gdImageAlphaBlending)(image.get(), 0);
  GD(gdImageSaveAlpha)(image.get(), 1);
  GD(gdImageCopyResampled)(image.get(), source, 0, 0, 0, 0, width, height, gdImageSX(source), gdImageSY(source));
  return image;
}

}  // namespace

HRESULT ResizeImage(Attachment* file, int32_t width) {
  if (!file) return E_POINTER;
  if (width <= 0) return Refuse(E_INVALIDARG, "The width of a picture must be above 0.");
  const ImageFormat* format = FormatOf(file->data);
  if (!format || file->data.size() > INT32_MAX || format->pixels(file->data) > kMostPixels) return S_FALSE;
  return Guarded([&] {
    const Image source(format->read(static_cast<int>(file->data.size()), file->data.data()), GD(gdImageDestroy));
    if (!source) return S_FALSE;
    const int64_t orientation = OrientationOf(file->data);
    const bool onItsSide = orientation >= kFirstOnItsSide;
    if ((onItsSide ? gdImageSY(source) : gdImageSX(source)) <= width) return S_FALSE;
    int size = 0;
    const std::unique_ptr<void, decltype(&gdFree)> bytes(
        format->write(Shrunk(source.get(), width, onItsSide).get(), &size), GD(gdFree));
    if (!bytes) return Refuse(E_FAIL, "The resized picture could not be written.");
    file->data.assign(static_cast<const char*>(bytes.get()), size);
    if (orientation != kUpright) NoteOrientation(orientation, &file->data);
    file->size = std::ssize(file->data);
    return S_OK;
  });
}

}  // namespace kelvo
