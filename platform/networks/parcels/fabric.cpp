#include <algorithm>

#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/work.h"
#include "networks/controller_object.h"
#include "networks/parcels.h"
#include "networks/parcels/definition.h"
#include "networks/parcels/operations.h"

namespace kelvo::parcels {
namespace {

class Fabric : public ControllerObject<IParcelFabric> {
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

class EditableFabric final : public Object<Fabric, IParcelEditing> {
 public:
  using Object::Object;

  HRESULT Build(const Envelope* area, const Guid& record) noexcept override {
    return Edit(parcels::Build, area, record);
  }
  HRESULT CreateSeeds(const Envelope* area, const Guid& record) noexcept override {
    return Edit(parcels::CreateSeeds, area, record);
  }
  HRESULT ShrinkToSeed(const Parcels& features) noexcept override { return Edit(parcels::ShrinkToSeed, features); }
  HRESULT Merge(const Parcels& parents, const Guid& record, std::string_view targetClass, const Guid& into,
                int32_t areaUnit, IPropertySet* overrides) noexcept override {
    return Edit(parcels::Merge, parents, record, targetClass, into, areaUnit, overrides);
  }
  HRESULT Clip(const Parcels& parents, const Guid& record, const Parcels& clippers, const Shape* clipper,
               int32_t option, int32_t areaUnit) noexcept override {
    return Edit(parcels::Clip, parents, record, clippers, clipper, option, areaUnit);
  }
  HRESULT TransferParcel(const ParcelReference& parcel, const Parcels& sources, const Parcels& targets,
                         const Guid& record, int32_t areaUnit) noexcept override {
    return Edit(parcels::TransferParcel, parcel, sources, targets, record, areaUnit);
  }
  HRESULT CopyLinesToParcelType(const Parcels& parents, const Guid& record, bool retireParents, bool lineAttributes,
                                bool polygonAttributes, std::string_view targetClass, int32_t subtype,
                                IPropertySet* overrides) noexcept override {
    return Edit(parcels::CopyLinesToParcelType, parents, record,
                LineCopy{retireParents, lineAttributes, polygonAttributes, targetClass, subtype, overrides});
  }
  HRESULT ChangeParcelType(const Parcels& features, std::string_view targetClass, int32_t subtype) noexcept override {
    return Edit(parcels::ChangeParcelType, features, targetClass, subtype);
  }
  HRESULT DuplicateParcels(const Parcels& features, std::string_view targetClass, int32_t subtype, int32_t count,
                           std::string_view updateField, int32_t start, int32_t increment, const Guid& record,
                           std::span<const FieldMapEntry> fields) noexcept override {
    return Edit(parcels::DuplicateParcels, features, record,
                Duplication{targetClass, subtype, count, updateField, start, increment, fields});
  }
  HRESULT DeleteParcels(const Parcels& features) noexcept override { return Edit(parcels::DeleteParcels, features); }
  HRESULT AssignFeaturesToRecord(const Parcels& features, const Guid& record, bool retired) noexcept override {
    return Edit(parcels::AssignFeaturesToRecord, features, record, retired);
  }
  HRESULT ReassignFeaturesToRecord(const Guid& source, const Guid& target, bool deleteSource) noexcept override {
    return Edit(parcels::ReassignFeaturesToRecord, source, target, deleteSource);
  }
  HRESULT UpdateParcelHistory(const Parcels& features, bool historic, const Guid& record) noexcept override {
    return Edit(parcels::UpdateParcelHistory, features, historic, record);
  }
  HRESULT AnalyzeByLeastSquares(const Parcels* features, int32_t type, double convergence) noexcept override {
    return Edit(parcels::AnalyzeByLeastSquares, features, type, convergence);
  }
  HRESULT ApplyLeastSquares(double movement, bool updateAttributes) noexcept override {
    return Edit(parcels::ApplyLeastSquares, movement, updateAttributes);
  }
  HRESULT SetParcelLineLabelPositions(const Parcels& features) noexcept override {
    return Edit(parcels::SetParcelLineLabelPositions, features);
  }
  HRESULT ReconstructFromSeeds(const Envelope& area, int32_t* count) noexcept override {
    if (!count) return E_POINTER;
    return Edit([&](const Ledger& ledger) { *count = parcels::ReconstructFromSeeds(ledger, area); });
  }
  HRESULT MergeParcelPoints(std::span<const Guid> points, const Guid& preserve, const Guid& location,
                            IPropertySet* overrides, bool removeLines, bool preview,
                            PointMerge* result) noexcept override {
    if (!result) return E_POINTER;
    *result = {};
    return Edit(parcels::MergeParcelPoints, PointChoice{points, preserve, location, overrides, removeLines, preview},
                result);
  }
  HRESULT SplitLines(IFeatureClass* polygons, std::span<const int64_t> parents, const Shape* cutters,
                     const Guid& record) noexcept override {
    if (!polygons) return E_POINTER;
    if (!cutters || cutters->IsEmpty()) return S_OK;
    return Edit(parcels::SplitLines, polygons->Name(), parents, *cutters, record);
  }

 private:
  // A unit of work that it starts itself is never saved.
  template <class Operation, class... Arguments>
  HRESULT Edit(Operation&& operation, const Arguments&... arguments) noexcept {
    const auto work = query<IUnitOfWork>(Owner());
    EditGuard trial(Owner());
    if (!work || !work->IsOpen()) RETURN_IF_FAILED(trial.Start());
    RETURN_IF_FAILED(Prepare());
    return AllOrNothing(Owner(), [&] {
      operation(Ledger(this), arguments...);
      return S_OK;
    });
  }
};

const KindRegistration kRegistration({.type = DatasetType::ParcelFabric,
                                      .open = OpenController<EditableFabric>,
                                      .copy = CopyController});

}  // namespace
}  // namespace kelvo::parcels
