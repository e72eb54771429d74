#pragma once

#include <assimp/IOSystem.hpp>
#include <span>

#include "base/bundle.h"

namespace kelvo::models {

// The only files that assimp gets to see: a model may name any file of the machine, and would have it copied into its
// output.
class GivenFiles final : public Assimp::IOSystem {
 public:
  // They must outlive it.
  explicit GivenFiles(std::span<const BundleEntry> files) : m_files(files) {}

  bool Exists(const char* name) const override { return Find(name) != nullptr; }
  char getOsSeparator() const override { return '/'; }
  Assimp::IOStream* Open(const char* name, const char* mode) override;
  void Close(Assimp::IOStream* file) override;

 private:
  const BundleEntry* Find(std::string_view name) const;

  std::span<const BundleEntry> m_files;
};

}  // namespace kelvo::models
