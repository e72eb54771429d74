// The parcel fabric server's routes, and the class that a host or a program creates.

#include "module/com_object.h"
#include "module/object_map.h"
#include "parcelfabric/divide.h"
#include "parcelfabric/interfaces.h"
#include "parcelfabric/operations.h"
#include "parcelfabric/resources.h"
#include "parcelfabric/runner.h"
#include "request/jobs.h"

namespace orvane::parcelfabric {
namespace {

// The resources, and a route for each operation. All of those are for editors, previews too.
struct Routes {
  // The member initializers have run by now, so the operations follow the resources in the table
  // and the capabilities start out empty.
  Routes() {
    for (const ParcelOperation& row : ParcelOperations()) {
      rows.push_back({"", row.operation, RunOperation, Editors(row.operation), row.keys, "json"});
      capabilities += Format(capabilities.empty() ? "%s" : ",%s", row.operation);
    }
  }

  // Resources are told apart by path and name no operation; the rows added above are the reverse,
  // an operation on the empty path.
  std::vector<Route<ParcelServer>> rows = {
      {"", "", HandleREST_RootResource, kEverybody},
      {"parcelFabricLayers", "", HandleREST_ParcelFabricLayersResource, kEverybody},
      {"parcelFabricLayers/*", "", HandleREST_ParcelFabricLayerResource, kEverybody},
      {"jobs", "", Unsupported<kNoJobs>, kEverybody},
      {"jobs/*", "", HandleREST_JobResource, kEverybody},
  };
  String capabilities;
};

// Built once, at the first call, and shared by the servers, so nothing in it may depend on one
// server.
const Routes& TheRoutes() {
  static const Routes routes;
  return routes;
}

// Runs among the arguments of the base constructor, when no base of the server exists yet: the
// reference may be passed on here, but nothing may be called through it.
RestDispatcher InitREST(ParcelServer& server) {
  const MethodTrace trace("ParcelFabricServer::InitREST");
  return RestDispatcher(server, TheRoutes().rows, CheckCapabilities);
}

constexpr ClassIdentity kParcelFabricServerClass = {kParcelFabricServerClassId, "ParcelFabricServer"};

class ParcelFabricServer final : public ComObject<ParcelServer, IParcelFabricServer, IParcelServerFunctions> {
 public:
  ParcelFabricServer() : ComObject(kParcelFabricServerClass.name, TheRoutes().capabilities, InitREST(*this)) {}

  const ClassIdentity& Identity() const noexcept override { return kParcelFabricServerClass; }

  HRESULT DivideParcel(IParcelFabric* fabric, const ParcelReference& parcel, const Guid& record, int32_t option,
                       int32_t numberOfParts, double partAreaOrWidth, double cogoLineBearing, double lineBearing,
                       bool leftSide, int32_t defaultAreaUnit, bool distributeRemainder, bool divideAssociatedLines,
                       bool layerIsClassName) noexcept override {
    if (!fabric || !layerIsClassName) return E_INVALIDARG;
    // An option without a text in divideOptions is not refused but falls back to equal width,
    // which keeps the cast below to known values.
    const bool isMethod = !TextOf(divideOptions, option).empty();
    // DivideParcelImpl throws when the divide fails and this method is noexcept, so the exception
    // has to end inside EditInProcess.
    return EditInProcess(fabric, [&](const parcels::Ledger& ledger) {
      DivideParcelImpl(
          ledger,
          {.divideParcel = parcel,
           .record = record,
           .divideOption = isMethod ? static_cast<parcels::DivideMethod>(option) : parcels::DivideMethod::EqualWidth,
           .divideNumberOfParts = numberOfParts,
           .dividePartAreaOrWidth = partAreaOrWidth,
           .divideLineBearing = lineBearing,
           .divideCogoLineBearing = cogoLineBearing,
           .divideLeftSide = leftSide,
           .divideDistributeRemainder = distributeRemainder,
           .divideAssociatedLines = divideAssociatedLines,
           .defaultAreaUnit = defaultAreaUnit},
          nullptr);
    });
  }
};

constexpr ObjectMapEntry kServerClasses[] = {EntryOf<ParcelFabricServer>(kParcelFabricServerClass)};
// Its constructor runs with the module's other statics, so the class is registered without a call
// from elsewhere.
const ObjectMapRegistration kServerRegistration(kServerClasses);

}  // namespace
}  // namespace orvane::parcelfabric
