// The parcel fabric server's routes, and the two classes that a host or a program can create.

#include <list>

#include "module/com_object.h"
#include "module/object_map.h"
#include "parcelfabric/divide/new_lines.h"
#include "parcelfabric/divide/new_parcels.h"
#include "parcelfabric/divide/stated_areas.h"
#include "parcelfabric/interfaces.h"
#include "parcelfabric/operations.h"
#include "parcelfabric/resources.h"
#include "parcelfabric/runner.h"
#include "request/jobs.h"

namespace orvane::parcelfabric {
namespace {

// The resources, and a route for each operation. All of those are for editors, previews too.
struct Routes {
  Routes() {
    for (const ParcelOperation& row : ParcelOperations()) {
      const char* parameters = parameterNames.emplace_back(row.keys.Names()).c_str();
      rows.push_back({"", row.operation, RunOperation, Editors(row.operation), parameters, "json"});
      capabilities += Format(capabilities.empty() ? "%s" : ",%s", row.operation);
    }
  }

  std::vector<Route<ParcelServer>> rows = {
      {"", "", HandleREST_RootResource, kEverybody},
      {"parcelFabricLayers", "", HandleREST_ParcelFabricLayersResource, kEverybody},
      {"parcelFabricLayers/*", "", HandleREST_ParcelFabricLayerResource, kEverybody},
      {"jobs", "", Unsupported<kNoJobs>, kEverybody},
      {"jobs/*", "", HandleREST_JobResource, kEverybody},
  };
  std::list<String> parameterNames;
  String capabilities;
};

const Routes& TheRoutes() {
  static const Routes routes;
  return routes;
}

RestDispatcher InitREST(ParcelServer& server) {
  const MethodTrace trace("ParcelFabricServer::InitREST");
  return RestDispatcher(server, TheRoutes().rows, CheckCapabilities);
}

constexpr ClassIdentity kParcelFabricServerClass = {kParcelFabricServerClassId, "ParcelFabricServer"};
constexpr ClassIdentity kEditingServerFunctionsClass = {kEditingServerFunctionsClassId, "EditingServerFunctions"};

class ParcelFabricServer final : public ComObject<ParcelServer, IParcelFabricServer, IParcelServerFunctions> {
 public:
  ParcelFabricServer() : ComObject(kParcelFabricServerClass.name, TheRoutes().capabilities, InitREST(*this)) {}

  const ClassIdentity& Identity() const noexcept override { return kParcelFabricServerClass; }

  HRESULT DivideParcel(IParcelFabric* fabric, const ParcelReference& parcel, const Guid& record, int32_t option,
                       int32_t numberOfParts, double partAreaOrWidth, double cogoLineBearing, double lineBearing,
                       bool leftSide, int32_t defaultAreaUnit, bool distributeRemainder, bool divideAssociatedLines,
                       bool layerIsClassName) noexcept override {
    if (!fabric || !layerIsClassName) return E_INVALIDARG;
    return Guarded([&] {
      const bool isMethod = !TextOf(divideOptions, option).empty();
      std::string_view failedStep;
      return DivideParcelImpl(fabric,
                              {.divideParcel = parcel,
                               .record = record,
                               .divideOption = isMethod ? static_cast<DivideMethod>(option) : DivideMethod::EqualWidth,
                               .divideNumberOfParts = numberOfParts,
                               .dividePartAreaOrWidth = partAreaOrWidth,
                               .divideLineBearing = lineBearing,
                               .divideCogoLineBearing = cogoLineBearing,
                               .divideLeftSide = leftSide,
                               .divideDistributeRemainder = distributeRemainder,
                               .divideAssociatedLines = divideAssociatedLines,
                               .defaultAreaUnit = defaultAreaUnit},
                              &failedStep);
    });
  }
};

class EditingServerFunctions final : public ComObject<IEditingServerFunctions> {
 public:
  const ClassIdentity& Identity() const noexcept override { return kEditingServerFunctionsClass; }

  HRESULT CalculateDivideLinesForPolygons(ITable* parcels, const PolygonsToDivide& what, IMap* map,
                                          bool* missedCrossing,
                                          std::vector<DividedPolygon>* results) noexcept override {
    if (!parcels) return E_INVALIDARG;
    if (!missedCrossing || !results) return E_POINTER;
    return Guarded([&] {
      PolygonsToDivide chosen = what;
      if (map) RETURN_IF_FAILED(map->GetSpatialReference(chosen.reference.Out()));
      return parcelfabric::CalculateDivideLinesForPolygons(parcels, chosen, missedCrossing, results);
    });
  }

  HRESULT AddParcelsFromGeometries(IParcelFabric* fabric, IFeatureClass* parcelClass, std::span<const Shape> polygons,
                                   const Guid& record, IRow* parent,
                                   std::vector<ComPtr<IRow>>* newParcels) noexcept override {
    if (!fabric || !parcelClass) return E_INVALIDARG;
    if (!newParcels) return E_POINTER;
    return Guarded(
        [&] { return parcelfabric::AddParcelsFromGeometries(parcelClass, polygons, record, parent, newParcels); });
  }

  HRESULT AddParcelLinesAndPoints(const Shape& lines, IParcelFabric* fabric, const Guid& record, IRow* parent,
                                  double direction, double referenceAngle) noexcept override {
    if (!fabric || !parent) return E_INVALIDARG;
    return Guarded([&] {
      return parcelfabric::AddParcelLinesAndPoints(lines, fabric, record, parent, direction, referenceAngle);
    });
  }

  HRESULT RetireParcelFeature(IRow* parcel, const Guid& record) noexcept override {
    return parcel ? Guarded([&] { return parcelfabric::RetireParcelFeature(parcel, record); }) : E_INVALIDARG;
  }

  HRESULT RetireAndCopyParcelFeature(IRow* parcel, const Guid& record, IRow** copy) noexcept override {
    if (!parcel) return E_INVALIDARG;
    return copy ? Guarded([&] { return parcelfabric::RetireAndCopyParcelFeature(parcel, record, copy); }) : E_POINTER;
  }

  HRESULT UpdateArea(IRow* parent, std::span<const ComPtr<IRow>> newParcels, IRow* extraParcel,
                     const DivideValues& values, int32_t partAreaUnit) noexcept override {
    if (!parent) return E_INVALIDARG;
    return Guarded([&] {
      std::vector<ComPtr<IRow>> parcels(newParcels.begin(), newParcels.end());
      if (extraParcel) parcels.emplace_back(extraParcel);
      return parcelfabric::UpdateArea(parent, parcels, values, partAreaUnit);
    });
  }
};

constexpr ObjectMapEntry kClasses[] = {EntryOf<ParcelFabricServer>(kParcelFabricServerClass),
                                       EntryOf<EditingServerFunctions>(kEditingServerFunctionsClass)};
const ObjectMapRegistration kRegistration(kClasses);

}  // namespace
}  // namespace orvane::parcelfabric
