#include <map>

#include "geodatabase/dataset.h"

namespace kelvo {
namespace {

// Filled before any workspace is opened, so readers need no lock.
std::map<DatasetType, DatasetKind>& Kinds() {
  static std::map<DatasetType, DatasetKind> kinds;
  return kinds;
}

}  // namespace

void RegisterDatasetKind(const DatasetKind& kind) { Kinds()[kind.type] = kind; }

const DatasetKind* FindDatasetKind(DatasetType type) {
  const auto found = Kinds().find(type);
  return found == Kinds().end() ? nullptr : &found->second;
}

}  // namespace kelvo
