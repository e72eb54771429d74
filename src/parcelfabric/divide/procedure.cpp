/*
 * Finds and checks one parcel, computes its cuts and then writes the result. New and changed rows
 * are stored only in Write, so a refusal before it leaves the parcel as it was; undoing a failure
 * inside Write is left to the caller's edit. The methods hand their results on in the members, so
 * the order in Run is binding: class and parent, then the values, then the division.
 */
#include "parcelfabric/divide/procedure.h"

#include "base/text.h"
#include "geometry/measure.h"
#include "networks/windows.h"
#include "parcelfabric/divide/new_lines.h"
#include "parcelfabric/divide/new_parcels.h"
#include "parcelfabric/divide/profile.h"
#include "parcelfabric/divide/rows.h"
#include "parcelfabric/divide/stated_areas.h"
#include "parcelfabric/divide/stored_polygons.h"

namespace orvane::parcelfabric {
namespace {

using namespace parcelColumns;

// By DivideStep.
constexpr std::string_view kStepFailures[] = {
    "Calculate Divide Lines For Polygons Failed", "Split Parcel Lines Failed",          "Retire Parcel Feature Failed",
    "Add Parcels From Geometries Failed",         "Add Parcel Lines And Points Failed", "Update Area Failed"};

// One divide.
class Procedure {
 public:
  // The fabric, the parameters and the text are borrowed, so the object must not outlive the call
  // that made it.
  Procedure(IParcelFabric* fabric, const DivideParams& parameters, std::string_view* failedStep)
      : m_fabric(fabric), m_parameters(parameters), m_failedStep(failedStep), m_profile(parameters.record) {}

  HRESULT Run() {
    *m_failedStep = "Divide Parcel failed";
    // Failures from here to the calculation keep the general text. It is also there after a
    // success, so only the result tells whether it counts.
    RETURN_IF_FAILED(FindParent());
    if (!m_parent) return S_OK;
    RETURN_IF_FAILED(CheckParent());
    RETURN_IF_FAILED(ReadValues());
    RETURN_IF_FAILED(Step(DivideStep::CalculateLines, [&] { return CalculateLines(); }));
    // The calculation succeeds even when nothing is to be cut; empty pieces are the sign of that.
    // The refusal is logged as a failure to add parcels, not to calculate.
    if (m_division.pieces.empty()) return Fail(DivideStep::AddParcels, RefuseUndivided());
    // Asked ahead of Write, so that a record the fabric rejects stops the divide while the parcel
    // is still unchanged.
    RETURN_IF_FAILED(Fail(DivideStep::RetireParcel, m_fabric->CheckRecord(m_parameters.record)));
    return Write();
  }

 private:
  HRESULT Fail(DivideStep step, HRESULT result) {
    if (Failed(result)) *m_failedStep = kStepFailures[static_cast<size_t>(step)];
    return result;
  }

  template <class Work>
  HRESULT Step(DivideStep step, Work&& work) {
    return Fail(step, m_profile.Time(step, work));
  }

  HRESULT FindParent() {
    std::vector<ParcelType> types;
    RETURN_IF_FAILED(m_fabric->GetParcelTypes(&types));
    for (const ParcelType& type : types) {
      if (type.polygons && EqualNoCase(type.polygons->Name(), m_parameters.divideParcel.layer)) m_class = type.polygons;
    }
    // A missing class, like a missing row below, leaves m_parent null, which Run takes as nothing
    // to do.
    if (!m_class) return S_OK;
    RETURN_IF_FAILED(m_fabric->Prepare());
    const TableInfoPtr info = m_class->Info();
    const std::vector<ComPtr<IRow>> found = ReadRows(
        m_class, {.keyField = info->fields[info->globalId].name, .keys = {GuidText(m_parameters.divideParcel.id)}});
    if (!found.empty()) m_parent = found.front();
    return S_OK;
  }

  HRESULT CheckParent() const {
    const String id = GuidText(m_parameters.divideParcel.id);
    if (!ValueIn(m_parent, kRetiredByRecord).IsNothing())
      return Refuse(E_INVALIDARG, Format("The parcel %s is retired.", id));
    const Variant isSeed = ValueIn(m_parent, kIsSeed);
    // A seed field that is null or holds no integer counts as no seed.
    return isSeed.IsInteger() && isSeed.Integer() != 0 ? Refuse(E_INVALIDARG, Format("%s is a seed.", id)) : S_OK;
  }

  HRESULT ReadValues() {
    m_values = {.method = m_parameters.divideOption,
                .count = m_parameters.divideNumberOfParts,
                .leftSide = m_parameters.divideLeftSide,
                .distributeRemainder = m_parameters.divideDistributeRemainder};
    // Parts of one area that share the rest among them are proportional ones.
    if (m_values.method == DivideMethod::EqualArea && m_values.distributeRemainder)
      m_values.method = DivideMethod::ProportionalArea;
    const ComPtr<ISpatialReference> reference = ReferenceOf(m_fabric);
    const Unit unit = reference ? reference->LinearUnit() : Unit();
    // The method settled above decides between area and width. With a foot of 0.3048 m, a width of
    // 100 becomes 30.48 m, and an equal area of 1000 becomes 1000 * 0.09290304 = 92.90304 square
    // metres.
    m_values.size = m_parameters.dividePartAreaOrWidth *
                    (m_values.method == DivideMethod::EqualArea ? SquareOf(unit) : unit).factor;
    // A bearing of 90 degrees, east, becomes 0; a bearing of 0, north, becomes pi / 2.
    return BearingToAngle(m_parameters.divideLineBearing, &m_values.angle);
  }

  HRESULT CalculateLines() {
    std::vector<DividedPolygon> results;
    RETURN_IF_FAILED(CalculateDivideLinesForPolygons(m_class, {.objectIds = {m_parent->Id()}, .values = m_values},
                                                     &m_missedCrossing, &results));
    // One object id goes in, so the first result is the parent's. Without a result the division
    // stays empty, and Run refuses.
    if (!results.empty()) m_division = std::move(results.front());
    return S_OK;
  }

  HRESULT RefuseUndivided() const {
    return Refuse(E_INVALIDARG, m_missedCrossing ? "A dividing line would not cross the parcel in one stretch."
                                                 : "These values do not divide the parcel.");
  }

  HRESULT SplitLines() const {
    // A fabric without this interface can still be divided as long as its lines are not to be
    // split.
    const auto editing = query<IParcelEditing>(m_fabric);
    if (!editing) return E_NOINTERFACE;
    const int64_t parents[] = {m_parent->Id()};
    return editing->SplitLines(m_class, parents, &m_division.lines, m_parameters.record);
  }

  HRESULT Write() {
    const Guid& record = m_parameters.record;
    if (m_parameters.divideAssociatedLines)
      RETURN_IF_FAILED(Step(DivideStep::SplitLines, [&] { return SplitLines(); }));
    RETURN_IF_FAILED(Step(DivideStep::RetireParcel, [&] { return RetireParcelFeature(m_parent, record); }));
    // Filled when the parcels are added and read by the area update, which therefore has to come
    // later.
    std::vector<ComPtr<IRow>> parts;
    RETURN_IF_FAILED(Step(DivideStep::AddParcels, [&] {
      return AddParcelsFromGeometries(m_class, m_division.pieces, record, m_parent, &parts);
    }));
    RETURN_IF_FAILED(Step(DivideStep::AddLinesAndPoints, [&] {
      // The surveyed bearing is only written to the rows; the angle is what the lines are turned
      // to.
      return AddParcelLinesAndPoints(m_division.lines, m_fabric, record, m_parent, m_parameters.divideCogoLineBearing,
                                     m_values.angle);
    }));
    return Step(DivideStep::UpdateArea,
                [&] { return UpdateArea(m_parent, parts, m_values, m_parameters.defaultAreaUnit); });
  }

  IParcelFabric* m_fabric;
  const DivideParams& m_parameters;
  std::string_view* m_failedStep;
  ProfileLog m_profile;
  ComPtr<IFeatureClass> m_class;
  ComPtr<IRow> m_parent;
  DivideValues m_values;
  Division m_division;
  bool m_missedCrossing = false;
};

}  // namespace

HRESULT DivideParcelImpl(IParcelFabric* fabric, const DivideParams& parameters, std::string_view* failedStep) {
  return Procedure(fabric, parameters, failedStep).Run();
}

}  // namespace orvane::parcelfabric
