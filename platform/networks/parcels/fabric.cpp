#include <algorithm>

#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/work.h"
#include "networks/controller_object.h"
#include "networks/parcel_operations.h"
#include "networks/parcels/definition.h"
#include "networks/parcels/ledger.h"

namespace kelvo::parcels {
namespace {

class Fabric final : public ControllerObject<IParcelFabric> {
 public:
  using ControllerObject::ControllerObject;

  HRESULT Prepare() noexcept override {
    return Guarded([&] {
      const ControlPtr control = GetControl();
      if (control == m_checked) return S_OK;
      if (!control->Find(ClassRole::Records) || !control->Find(ClassRole::ParcelPoints)) {
        return Refuse(E_FAIL, Format("The fabric '%s' lacks its records or its points.", Name()));
      }
      for (const ControllerClass& member : control->classes) {
        ComPtr<ITable> table;
        RETURN_IF_FAILED(OpenById(Owner(), member.classId, table.Out()));
        RETURN_IF_FAILED(CheckClass(*table->Info(), member.role));
      }
      m_checked = control;
      return S_OK;
    });
  }

  HRESULT CheckRecord(const Guid& record) noexcept override {
    if (record == kNullGuid) return Refuse(E_INVALIDARG, "A record is needed.");
    return Guarded([&] {
      ComPtr<ITable> records;
      RETURN_IF_FAILED(Prepare());
      RETURN_IF_FAILED(GetClass(ClassRole::Records, records.Out()));
      const TableInfoPtr info = records->Info();
      int64_t count = 0;
      RETURN_IF_FAILED(records->Count(
          MakeFilter({.keyField = info->fields[info->globalId].name, .keys = {GuidText(record)}}), &count));
      return count > 0 ? S_OK : Refuse(E_NOT_FOUND, Format("There is no record %s.", record));
    });
  }

  HRESULT GetParcelTypes(std::vector<ParcelType>* types) noexcept override {
    if (!types) return E_POINTER;
    types->clear();
    return Guarded([&] {
      std::vector<ParcelType> found;
      const ControlPtr control = GetControl();
      for (const ControllerClass& member : control->classes) {
        if (member.parcelType == 0) continue;
        auto type = std::ranges::find(found, member.parcelType, &ParcelType::number);
        if (type == found.end()) type = found.insert(type, {.number = member.parcelType, .large = member.isLarge});
        const bool holdsParcels = member.role == ClassRole::ParcelPolygons;
        RETURN_IF_FAILED(OpenById(Owner(), member.classId, (holdsParcels ? type->polygons : type->lines).Out()));
        if (holdsParcels || type->name.empty()) type->name = member.name;
      }
      *types = std::move(found);
      return S_OK;
    });
  }

 private:
  ControlPtr m_checked;
};

const KindRegistration kRegistration({.type = DatasetType::ParcelFabric,
                                      .open = OpenController<Fabric>,
                                      .copy = CopyController});

}  // namespace

void Edit(IParcelFabric* fabric, const std::function<void(const Ledger&)>& work) {
  ComPtr<IWorkspace> workspace;
  ThrowIfFailed(fabric->GetWorkspace(workspace.Out()));
  const auto open = query<IUnitOfWork>(workspace);
  EditGuard trial(workspace);
  if (!open || !open->IsOpen()) ThrowIfFailed(trial.Start());
  ThrowIfFailed(fabric->Prepare());
  ThrowIfFailed(AllOrNothing(workspace, [&] {
    work(Ledger(fabric));
    return S_OK;
  }));
}

}  // namespace kelvo::parcels
