/*
 * Translates between content types and file extensions by one table, searched from the top in both
 * directions. Several rows may share an extension or a type, so the order of the rows decides
 * which partner is given. Both functions ignore ASCII case and have a fallback for what the table
 * lacks.
 */
#include "base/files.h"
#include "base/text.h"

namespace kelvo {

namespace {

// The extension stands without its dot. A row that repeats an extension further down serves
// ExtensionOf alone: "image/pjpeg" gives "jpg", but "jpg" gives "image/jpeg" from the first row.
// Likewise "htm" and "html" both give "text/html", which gives back "html".
struct ContentType {
  std::string_view extension;
  std::string_view type;
};

// In both directions the first row counts.
constexpr ContentType kContentTypes[] = {
    {"jpg", "image/jpeg"},
    {"jpeg", "image/jpeg"},
    {"jpg", "image/jpg"},
    {"jpg", "image/pjpeg"},
    {"png", "image/png"},
    {"gif", "image/gif"},
    {"bmp", "image/bmp"},
    {"tif", "image/tiff"},
    {"tiff", "image/tiff"},
    {"webp", "image/webp"},
    {"heic", "image/heic"},
    {"jp2", "image/jp2"},
    {"svg", "image/svg+xml"},
    {"txt", "text/plain"},
    {"csv", "text/csv"},
    {"html", "text/html"},
    {"htm", "text/html"},
    {"css", "text/css"},
    {"js", "text/javascript"},
    {"xml", "application/xml"},
    {"xml", "text/xml"},
    {"json", "application/json"},
    {"geojson", "application/geo+json"},
    {"pbf", "application/x-protobuf"},
    {"pdf", "application/pdf"},
    {"rtf", "application/rtf"},
    {"zip", "application/zip"},
    {"zip", "application/x-zip-compressed"},
    {"gz", "application/gzip"},
    {"tar", "application/x-tar"},
    {"7z", "application/x-7z-compressed"},
    {"gpkg", "application/geopackage+sqlite3"},
    {"sqlite", "application/vnd.sqlite3"},
    {"kml", "application/vnd.google-earth.kml+xml"},
    {"kmz", "application/vnd.google-earth.kmz"},
    {"gpx", "application/gpx+xml"},
    {"doc", "application/msword"},
    {"docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
    {"xls", "application/vnd.ms-excel"},
    {"xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"},
    {"ppt", "application/vnd.ms-powerpoint"},
    {"pptx", "application/vnd.openxmlformats-officedocument.presentationml.presentation"},
    {"mp3", "audio/mpeg"},
    {"m4a", "audio/mp4"},
    {"wav", "audio/wav"},
    {"wav", "audio/x-wav"},
    {"ogg", "audio/ogg"},
    {"mp4", "video/mp4"},
    {"mpg", "video/mpeg"},
    {"mpeg", "video/mpeg"},
    {"mov", "video/quicktime"},
    {"avi", "video/x-msvideo"},
    {"webm", "video/webm"},
    {"glb", "model/gltf-binary"},
    {"gltf", "model/gltf+json"},
    {"obj", "model/obj"},
};

}  // namespace

String ExtensionOf(std::string_view contentType) {
  // Parameters are cut off first: "Text/HTML; charset=utf-8" is looked up as "Text/HTML" and gives
  // "html".
  const std::string_view type = Trim(SplitOnce(contentType, ';').first);
  for (const ContentType& row : kContentTypes) {
    if (EqualAsciiNoCase(row.type, type)) return String(row.extension);
  }
  // No row has "dat", so ContentTypeOf turns it into "application/octet-stream", which in turn
  // gives "dat" here.
  return "dat";
}

String ContentTypeOf(std::string_view extension) {
  // Takes off a single dot, as in ".png"; an empty extension matches no row and gets the fallback.
  if (extension.starts_with('.')) extension.remove_prefix(1);
  for (const ContentType& row : kContentTypes) {
    if (EqualAsciiNoCase(row.extension, extension)) return String(row.type);
  }
  return "application/octet-stream";
}

}  // namespace kelvo
