/*
 * Makes or changes the parcel fabrics of a plan. Each entry becomes a FabricDefinition that
 * DefineFabric applies, and a note is made only when that reports a change.
 */
#include "networks/parcels.h"
#include "plan/members.h"

namespace kelvo::plan {
namespace {

// A fabric lies where the parcels lie that it takes in.
ComPtr<ISpatialReference> ReferenceOf(Preparation& work, const FabricDefinition& fabric, std::string_view place) {
  ComPtr<ISpatialReference> reference;
  for (const String& type : fabric.parcelTypes) {
    // For a type 'lot' these are 'lot' and 'lot_lines'. Names that are not found are passed over,
    // and the first table with a reference decides.
    for (const String& name : {type, type + "_lines"}) {
      if (!work.Find(name, place)) continue;
      const ComPtr<ITable> present = work.RegisteredTable(name, place);
      if (!reference) reference = present->GetSpatialReference();
    }
  }
  return reference ? reference : work.Reference(place);
}

void MakeFabric(Preparation& work, EntryReader& entry) {
  FabricDefinition wanted{.name = ReadName(entry)};
  wanted.featureDataset = wanted.name + "_dataset";
  entry.Read("parcelTypes", &wanted.parcelTypes);
  if (bool enabled = true; entry.Read("enabled", &enabled)) wanted.enabled = enabled;
  const bool isNew = !work.Find(wanted.name, entry.Path());
  // A fabric that is there already is not held to the history that the plan gives new tables.
  if (isNew && work.newHistory != Registration::BranchVersioned) {
    FailAt(entry.Path(), "A fabric needs the history 'branches'.");
  }
  wanted.reference = ReferenceOf(work, wanted, entry.Path());
  const bool hasChanged = Check(entry.Path(), [&] { return DefineFabric(work.workspace, wanted); });
  if (hasChanged) work.Note(Format("%s: %s fabric", wanted.name, isNew ? "new" : "changed"));
}

}  // namespace

void MakeFabrics(Preparation& work, EntryReader& document) {
  document.ReadEach("fabrics", [&](EntryReader& entry) { MakeFabric(work, entry); });
}

}  // namespace kelvo::plan
