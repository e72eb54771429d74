/*
 * Scales an encoded picture down to a given width and encodes it again in its own format.
 * ShrinkPicture picks a function from kFormats by name: JPEG is decoded by libjpeg, which can do
 * so at a reduced size, and the other formats by gd. Both ways then meet in Shrunk, which
 * resamples, and in Written, which encodes. An empty string means that the picture is no wider
 * than asked.
 */
#include "picture.h"

#include <gd.h>

#include <cstdio>
// It wants the line above.
#include <jpeglib.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <memory>
#include <new>
#include <stdexcept>
#include <vector>

namespace kelvo::models {
namespace {

constexpr int kJpegQuality = 85;

using Image = std::unique_ptr<gdImage, decltype(&gdImageDestroy)>;

// Phones store what their sensor sees, and note how it is to be turned: 1 upright, from 5 on by a quarter.
constexpr int kUpright = 1, kFirstOnItsSide = 5;

// The result is 0 if the number does not lie wholly within the bytes, so a directory offset that
// points outside looks like an empty directory. Both 01 12 in big-endian and 12 01 in
// little-endian order give 0x112.
uint32_t NumberAt(std::string_view bytes, size_t at, size_t size, bool bigEndian) {
  uint32_t number = 0;
  for (size_t i = 0; i < size && at + size <= bytes.size(); ++i) {
    number = number << 8 | static_cast<uint8_t>(bytes[at + (bigEndian ? i : size - 1 - i)]);
  }
  return number;
}

int OrientationOf(const jpeg_decompress_struct& jpeg) {
  constexpr std::string_view kExif("Exif\0\0", 6);
  for (const jpeg_marker_struct* marker = jpeg.marker_list; marker; marker = marker->next) {
    std::string_view notes(reinterpret_cast<const char*>(marker->data), marker->data_length);
    if (!notes.starts_with(kExif)) continue;
    notes.remove_prefix(kExif.size());
    const bool bigEndian = notes.starts_with("MM");
    // Offsets count from the byte-order mark, which is why the prefix had to go first. A directory
    // is a two-byte count, then entries of 12 bytes with the tag in front and the value 8 bytes
    // in.
    const size_t directory = NumberAt(notes, 4, 4, bigEndian);
    for (uint32_t entry = 0; entry < NumberAt(notes, directory, 2, bigEndian); ++entry) {
      const size_t at = directory + 2 + size_t{entry} * 12;
      if (NumberAt(notes, at, 2, bigEndian) != 0x112) continue;
      const auto orientation = static_cast<int>(NumberAt(notes, at + 8, 2, bigEndian));
      return orientation >= kUpright && orientation <= 8 ? orientation : kUpright;
    }
  }
  return kUpright;
}

// gd writes pictures without that note.
void NoteOrientation(int orientation, std::string* jpeg) {
  // The length of 34 counts itself but not the two marker bytes before it. What follows is a
  // big-endian directory with the single entry 0x112.
  const char note[] = {'\xFF', '\xE1', 0, 34, 'E', 'x', 'i', 'f', 0, 0,
                       'M',    'M',    0, 42, 0,   0,   0,   8,   0, 1,
                       1,      0x12,   0, 3,  0,   0,   0,   1,   0, static_cast<char>(orientation),
                       0,      0,      0, 0,  0,   0};
  // The length at offset 4 counts its own two bytes but not the four before them: a first segment
  // of length 16 puts the note at 20.
  const size_t behindFirstSegment = 4 + NumberAt(*jpeg, 4, 2, true);
  jpeg->insert(behindFirstSegment, note, sizeof note);
}

Image NewImage(int width, int height) {
  Image image(gdImageCreateTrueColor(width, height), gdImageDestroy);
  if (!image) throw std::bad_alloc();
  return image;
}

Image Shrunk(gdImage* source, double scale) {
  const auto side = [&](int pixels) { return std::max(1, static_cast<int>(std::lround(pixels * scale))); };
  Image image = NewImage(side(gdImageSX(source)), side(gdImageSY(source)));
  // Without blending, transparent pixels are copied together with their alpha instead of being
  // mixed into the new picture's black ground.
  gdImageAlphaBlending(image.get(), 0);
  gdImageSaveAlpha(image.get(), 1);
  gdImageCopyResampled(image.get(), source, 0, 0, 0, 0, gdImageSX(image.get()), gdImageSY(image.get()),
                       gdImageSX(source), gdImageSY(source));
  return image;
}

template <class Write, class... Options>
std::string Written(gdImage* image, Write write, Options... options) {
  int size = 0;
  const std::unique_ptr<void, decltype(&gdFree)> bytes(write(image, &size, options...), gdFree);
  if (!bytes) throw std::runtime_error("The picture cannot be written.");
  return {static_cast<const char*>(bytes.get()), static_cast<size_t>(size)};
}

void CopyRow(const jpeg_decompress_struct& jpeg, const JSAMPLE* from, int* to) {
  for (JDIMENSION x = 0; x < jpeg.output_width; ++x, from += jpeg.output_components) {
    int rgb[3] = {from[0], from[1], from[2]};
    if (jpeg.out_color_space == JCS_CMYK) {
      // Most programs write ink the other way round, and say who they are.
      const auto light = [&](int ink) { return jpeg.saw_Adobe_marker ? ink : MAXJSAMPLE - ink; };
      // Black dims each color: 200 under a black of 128, both taken as light, gives 200 * 128 /
      // 255 = 100.
      for (int& color : rgb) color = light(color) * light(from[3]) / MAXJSAMPLE;
    }
    to[x] = gdTrueColor(rgb[0], rgb[1], rgb[2]);
  }
}

// Most of the work is left out: the decoder itself can leave away all but an eighth of each side. Its failures end the
// process.
std::string ShrinkJpeg(std::string_view bytes, int width) {
  jpeg_error_mgr errors;
  jpeg_decompress_struct jpeg;
  jpeg.err = jpeg_std_error(&errors);
  jpeg_create_decompress(&jpeg);
  jpeg_mem_src(&jpeg, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
  // libjpeg drops these segments unless it is told to keep them before it reads the header.
  jpeg_save_markers(&jpeg, JPEG_APP0 + 1, 0xFFFF);
  jpeg_read_header(&jpeg, TRUE);

  const int orientation = OrientationOf(jpeg);
  const auto shownWidth = static_cast<int>(orientation >= kFirstOnItsSide ? jpeg.image_height : jpeg.image_width);
  if (shownWidth <= width) return {};
  jpeg.scale_num = 1;
  // Halves the decoded size as long as it stays at least twice the wanted width, which leaves
  // Shrunk enough pixels to average. From 4000 to 400 the denominator goes to 2 and 4 and stops,
  // so 1000 pixels are decoded.
  for (jpeg.scale_denom = 1; jpeg.scale_denom < 8 && shownWidth / 4 / static_cast<int>(jpeg.scale_denom) >= width;) {
    jpeg.scale_denom *= 2;
  }
  const bool isInInk = jpeg.jpeg_color_space == JCS_CMYK || jpeg.jpeg_color_space == JCS_YCCK;
  // libjpeg converts YCCK to CMYK but neither of them to RGB; CopyRow does that last step.
  jpeg.out_color_space = isInInk ? JCS_CMYK : JCS_RGB;
  jpeg_start_decompress(&jpeg);
  const Image image = NewImage(static_cast<int>(jpeg.output_width), static_cast<int>(jpeg.output_height));
  std::vector<JSAMPLE> row(size_t{jpeg.output_width} * jpeg.output_components);
  for (JSAMPLE* start = row.data(); jpeg.output_scanline < jpeg.output_height;) {
    // The row has to be looked up before the read, which moves output_scanline on.
    int* const to = image->tpixels[jpeg.output_scanline];
    jpeg_read_scanlines(&jpeg, &start, 1);
    CopyRow(jpeg, start, to);
  }

  // The decoder has done part of the shrinking already: from 4000 to 400 with a denominator of 4,
  // the rest is 0.4.
  const double scale = 1.0 * width / shownWidth * jpeg.scale_denom;
  std::string smaller = Written(Shrunk(image.get(), scale).get(), gdImageJpegPtr, kJpegQuality);
  // The pixels are still turned as they were stored, so the new file needs the note as well.
  if (orientation != kUpright) NoteOrientation(orientation, &smaller);
  return smaller;
}

template <gdImagePtr Read(int size, void* data), void* Write(gdImagePtr image, int* size)>
std::string Shrink(std::string_view bytes, int width) {
  const Image source(Read(static_cast<int>(bytes.size()), const_cast<char*>(bytes.data())), gdImageDestroy);
  if (!source) throw std::runtime_error("The picture cannot be read.");
  if (gdImageSX(source.get()) <= width) return {};
  return Written(Shrunk(source.get(), 1.0 * width / gdImageSX(source.get())).get(), Write);
}

constexpr struct {
  std::string_view name;
  std::string (*shrink)(std::string_view bytes, int width);
} kFormats[] = {{"jpeg", ShrinkJpeg},
                {"png", Shrink<gdImageCreateFromPngPtr, gdImagePngPtr>},
                {"gif", Shrink<gdImageCreateFromGifPtr, gdImageGifPtr>},
                {"webp", Shrink<gdImageCreateFromWebpPtr, gdImageWebpPtr>}};

}  // namespace

std::string ShrinkPicture(const BundleEntry& picture, int width) {
  for (const auto& [name, shrink] : kFormats) {
    // Names must match exactly: "JPEG" or "jpg" ends in the exception below.
    if (name == picture.name) return shrink(picture.bytes, width);
  }
  throw std::runtime_error("The format of the picture is not known.");
}

}  // namespace kelvo::models
