#pragma once

#include <cstdint>

// The codes of parameters that are one of a few words.
namespace orvane {

// Their texts stand in json/vocabulary.h: `TextOf(multipatchOptions, static_cast<int32_t>(option))`.

enum class EditsUploadFormat : int32_t { None = 0, JSON = 1, PBF = 2 };
enum class AppendUploadFormat : int32_t { None = 0, FileGdb = 1, PBF = 2, CSV = 3 };
enum class ServiceEditsOption : int32_t { None = 0, OriginalAndCurrentFeatures = 1 };
enum class SqlFormat : int32_t { Standard = 0, Native = 1, None = 2 };
enum class FeatureEncoding : int32_t { Default = 1, CompressedShapeBuffer = 2 };

enum class MultipatchOption : int32_t {
  EmbedMaterials = 0,
  XyFootprint = 1,
  ExternalizeTextures = 2,
  StripMaterials = 3,
  Extent = 4,
  BoundingBoxMultipatch = 5,
};

}  // namespace orvane
