#pragma once

#include <map>

#include "networks/topology.h"

// For the kinds of controller themselves: the base of their objects, and what their DatasetKind needs.
namespace kelvo {

// Null when the controller has no class of that role.
ComPtr<ITable> OpenClassOf(IWorkspace* workspace, const Control& control, ClassRole role);

// IControllerDataset, done.
template <class Interface>
class ControllerObject : public ControllingDataset<Interface> {
 public:
  using ControllingDataset<Interface>::ControllingDataset;

  bool IsEnabled() noexcept override { return this->GetControl()->enabled; }

  ComPtr<ITopology> GetTopology() override {
    const int32_t id = this->Type() == DatasetType::Topology ? this->Id() : this->GetControl()->topology;
    return id > 0 ? OpenById<ITopology>(this->Owner(), id) : nullptr;
  }

  ComPtr<ITable> GetClass(ClassRole role) override { return OpenClassOf(this->Owner(), *this->GetControl(), role); }

  std::vector<ControllerClass> GetClasses() override { return this->GetControl()->classes; }

  ClassRole RoleOf(int64_t classId) noexcept override {
    const ControlPtr control = this->GetControl();
    const ControllerClass* found = control->FindClass(classId);
    return found ? found->role : ClassRole::None;
  }
};

// DatasetKind::open for a class that derives from ControllerObject.
template <class Controller>
ComPtr<IDataset> OpenController(IWorkspace* workspace, int32_t id) {
  return Make<Controller>(workspace, id);
}

// DatasetKind::copy for every kind; a fabric brings its topology. `classNames` leads from the names of the classes that
// were copied to those of their copies.
void CopyController(IDataset* from, IWorkspace* to, const std::map<String, String>& classNames);

// At namespace scope, it registers the kind when the library is loaded.
struct KindRegistration {
  explicit KindRegistration(const DatasetKind& kind) { RegisterDatasetKind(kind); }
};

}  // namespace kelvo
