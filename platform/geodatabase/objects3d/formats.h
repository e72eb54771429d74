#pragma once

#include <string_view>

// The formats of 3D models.
namespace kelvo::objects3d {

struct ModelFormat {
  std::string_view type, extension, contentType;
  // As kelvo-models calls it; empty for a format that is only kept.
  std::string_view exporter;
  bool isOneFile;
};

// Case is ignored; null for what is no format of models.
const ModelFormat* FindFormat(std::string_view type);

}  // namespace kelvo::objects3d
