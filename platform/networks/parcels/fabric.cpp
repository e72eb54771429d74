#include <map>

#include "geodatabase/work.h"
#include "networks/controller_object.h"
#include "networks/parcel_operations.h"
#include "networks/parcels/ledger.h"

namespace kelvo::parcels {
namespace {

const KindRegistration kRegistration({.type = DatasetType::ParcelFabric,
                                      .open = OpenController<IParcelFabric>,
                                      .copy = CopyController});

}  // namespace

void CheckFabric(IParcelFabric* fabric) { Ledger{fabric}; }

std::vector<ParcelType> ParcelTypesOf(IParcelFabric* fabric) {
  const ComPtr<IWorkspace> workspace = fabric->GetWorkspace();
  const std::vector<ControllerClass> members = fabric->GetClasses();
  std::map<int32_t, ParcelType> types;
  for (const ControllerClass& member : members) {
    if (member.parcelType == 0) continue;
    ParcelType& type = types[member.parcelType];
    const bool holdsParcels = member.role == ClassRole::ParcelPolygons;
    (holdsParcels ? type.polygons : type.lines) = OpenById<IFeatureClass>(workspace, member.classId);
    if (holdsParcels || type.name.empty()) type.name = member.name;
  }
  std::vector<ParcelType> inOrder;
  for (auto& [number, type] : types) inOrder.push_back(std::move(type));
  return inOrder;
}

void Edit(IParcelFabric* fabric, const Work<void(const Ledger&)>& work) {
  const ComPtr<IWorkspace> workspace = fabric->GetWorkspace();
  const auto open = query<IUnitOfWork>(workspace);
  EditGuard trial(workspace);
  if (!open || !open->IsOpen()) trial.Start();
  AllOrNothing(workspace, [&] { work(Ledger(fabric)); });
}

}  // namespace kelvo::parcels
