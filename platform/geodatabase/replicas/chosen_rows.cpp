// The rows of a replica as filters, for those who read them where they are.

#include "geodatabase/replicas/scope.h"

namespace kelvo {

HRESULT ChooseReplicaRows(IWorkspace* workspace, const ReplicaDescription& description,
                          std::vector<QueryFilter>* filters) {
  return Guarded([&] {
    replicas::Scope scope(replicas::NeedWorkspace(workspace), description);
    filters->assign(description.datasets.size(), {.ids = IdSet()});
    for (const replicas::Share& share : scope.Shares()) (*filters)[share.dataset] = scope.Filter(share, 0);
    return S_OK;
  });
}

}  // namespace kelvo
