#pragma once

#include <array>
#include <assimp/Importer.hpp>
#include <span>
#include <string>
#include <vector>

#include "base/bundle.h"

namespace kelvo::models {

struct MadeFile {
  std::string name, bytes;
};

// A model in memory, in metres and with its textures. Failures are thrown, in words for the client.
class Model {
 public:
  // The first file is the model; the others are what it may name.
  explicit Model(std::span<const BundleEntry> files);

  // The low x, y and z, then the high ones.
  std::array<double, 6> Bounds() const;
  // Adds the file of that name and all that it needs beside it. `exporter` is one of assimp's.
  void Export(const std::string& exporter, const std::string& name, std::vector<MadeFile>* made) const;

 private:
  Assimp::Importer m_importer;
  const aiScene* m_scene = nullptr;
};

}  // namespace kelvo::models
