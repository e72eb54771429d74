#pragma once

#include <map>

#include "geodatabase/objects3d.h"
#include "module/platform.h"

// The models of one applyEdits. A conversion can take a minute, and nobody else could edit meanwhile if it ran under
// the write lock. So they are converted first, and the edit finds them here.
namespace orvane {

class ConvertedModels {
 public:
  // Those that these asset maps make up, as far as there is room to keep them. Whatever is wrong with the asset maps is
  // left for the edit to find.
  void ConvertAhead(ITable* features, IJSONArray* assetMaps);
  // In the formats of every new object, or with `errors`. The same files under the same names are converted once.
  ConvertedObject Convert(const AssetList& input);

 private:
  bool HasRoom() const;
  void ConvertEach(ITable* features, IJSONArray* assetMaps);

  // By names and hashes of the input, which is not among the outputs here.
  std::map<std::vector<String>, ConvertedObject> m_kept;
  size_t m_keptBytes = 0;
};

}  // namespace orvane
