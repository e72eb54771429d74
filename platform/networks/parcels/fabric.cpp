/*
 * Hooks the parcel fabric into the geodatabase as a dataset type and offers the outer calls on a
 * fabric. The two hooks, one for a changed row and one for rows that arrive, open the fabric by
 * its id and work through a Ledger. Building a Ledger checks the classes, which is all that
 * CheckFabric does. Edit hands the ledger to the work inside an all-or-nothing step.
 */
#include <map>

#include "geodatabase/work.h"
#include "geometry/stored.h"
#include "networks/controller_object.h"
#include "networks/parcel_operations.h"
#include "networks/parcels/arrivals.h"
#include "networks/parcels/ledger.h"

namespace kelvo::parcels {
namespace {

// Goes on only for a parcel point that is retired or that the table no longer holds. The stored
// box of a point has no extent, so its lower left corner is the point itself.
void ObserveRow(IWorkspace* workspace, int32_t id, const RowChange& change) {
  if (!IsShownAgain(change)) return;
  const TableInfoPtr info = change.table->Info();
  if (GetControl(workspace, id)->FindClass(info->id)->role != ClassRole::ParcelPoints) return;
  const bool isRetired = !change.after[info->fields.Find(kRetiredByRecord)].IsNull();
  // The version may have deleted what DEFAULT has.
  if (!isRetired && change.table->Count({.ids = IdSet{change.id}}) > 0) return;
  const std::optional<Envelope> box = TryStoredEnvelope(change.after[info->shape].View());
  if (!box || box->IsEmpty()) return;
  const auto fabric = OpenById<IParcelFabric>(workspace, id);
  KeepCorner(Ledger(fabric), {box->xMin, box->yMin});
}

std::vector<Guid> Receive(IWorkspace* workspace, int32_t id, ITable* table, const IdSet& rows, const IdSet& added) {
  const auto fabric = OpenById<IParcelFabric>(workspace, id);
  const Ledger ledger(fabric);
  // The table must belong to this fabric, as the answer of ClassOf is used without a test for
  // null.
  const FabricClass& of = *ledger.ClassOf(table);
  if (of.role == ClassRole::ParcelPolygons) KeepSides(ledger, of, rows);
  return ReceiveRows(ledger, of, added);
}

const KindRegistration kRegistration({.type = DatasetType::ParcelFabric,
                                      .open = OpenController<IParcelFabric>,
                                      .observe = ObserveRow,
                                      .receive = Receive,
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
    // The polygons name the type whichever class comes first; the name of the lines stands only
    // where no polygons follow or precede.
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
  // Within a unit of work that is already open the edit joins it and starts none of its own.
  if (!open || !open->IsOpen()) trial.Start();
  AllOrNothing(workspace, [&] { work(Ledger(fabric)); });
}

}  // namespace kelvo::parcels
