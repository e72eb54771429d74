#pragma once

#include <map>
#include <memory>

#include "base/text.h"

namespace kelvo {

class IWorkspace;
struct Catalogue;
struct DatasetEntry;

// What a service has learnt of the datasets of a file when it started.
class KnownStructure {
 public:
  // As the workspace knows them.
  void Learn(IWorkspace& workspace);
  // Whether a dataset has come, gone or changed since. One that another program is still writing counts only once it is
  // whole.
  bool HasChanged(IWorkspace& workspace);

 private:
  std::map<String, std::shared_ptr<const DatasetEntry>, NoCaseLess> m_datasets;
  // The last one in which nothing had changed, and whether all of its tables were whole.
  std::shared_ptr<const Catalogue> m_seen;
  bool m_wasWhole = true;
};

}  // namespace kelvo
