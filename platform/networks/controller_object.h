#pragma once

#include <map>

#include "networks/controller.h"

// For the kinds of controller themselves: what their DatasetKind needs.
namespace kelvo {

// Null when the controller has no class of that role.
ComPtr<ITable> OpenClassOf(IWorkspace* workspace, const Control& control, ClassRole role);

template <class Controller>
ComPtr<IDataset> OpenController(IWorkspace& workspace, const DatasetEntryPtr& entry) {
  return Make<Controller>(workspace, entry);
}

// DatasetKind::copy for every kind; a fabric brings its topology. `classNames` leads from the names of the classes that
// were copied to those of their copies.
void CopyController(IDataset* from, IWorkspace* to, const std::map<String, String>& classNames);

// At namespace scope, it registers the kind when the library is loaded.
struct KindRegistration {
  explicit KindRegistration(const DatasetKind& kind) { RegisterDatasetKind(kind); }
};

}  // namespace kelvo
