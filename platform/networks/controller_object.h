#pragma once

#include <map>

#include "networks/topology.h"

// For the kinds of controller themselves: the base of their objects, and what their DatasetKind needs.
namespace kelvo {

// S_FALSE and null when the controller has no class of that role.
HRESULT OpenClassOf(IWorkspace* workspace, const Control& control, ClassRole role, ITable** table);

// IControllerDataset, done.
template <class Interface>
class ControllerObject : public ControllingDataset<Interface> {
 public:
  using ControllingDataset<Interface>::ControllingDataset;

  bool IsEnabled() noexcept override { return this->GetControl()->enabled; }

  HRESULT GetTopology(ITopology** topology) noexcept override {
    if (!topology) return E_POINTER;
    *topology = nullptr;
    const int32_t id = this->Type() == DatasetType::Topology ? this->Id() : this->GetControl()->topology;
    return id > 0 ? OpenById(this->Owner(), id, topology) : S_FALSE;
  }

  HRESULT GetClass(ClassRole role, ITable** table) noexcept override {
    return OpenClassOf(this->Owner(), *this->GetControl(), role, table);
  }

  HRESULT GetClasses(std::vector<ControllerClass>* classes) noexcept override {
    if (!classes) return E_POINTER;
    return Guarded([&] {
      *classes = this->GetControl()->classes;
      return S_OK;
    });
  }

  ClassRole RoleOf(int64_t classId) noexcept override {
    const ControlPtr control = this->GetControl();
    const ControllerClass* found = control->FindClass(classId);
    return found ? found->role : ClassRole::None;
  }
};

// DatasetKind::open for a class that derives from ControllerObject.
template <class Controller>
HRESULT OpenController(IWorkspace* workspace, int32_t id, IDataset** dataset) {
  return Make<Controller>(workspace, id).CopyTo(dataset);
}

// DatasetKind::copy for every kind; a fabric brings its topology. `classNames` leads from the names of the classes that
// were copied to those of their copies.
HRESULT CopyController(IDataset* from, IWorkspace* to, const std::map<String, String>& classNames);

// At namespace scope, it registers the kind when the library is loaded.
struct KindRegistration {
  explicit KindRegistration(const DatasetKind& kind) { RegisterDatasetKind(kind); }
};

}  // namespace kelvo
