/*
 * Declares the edits on a parcel fabric, grouped by the source file that holds them. Apart from
 * SeedIn, each works through the ledger that it is handed, and many also take the record that the
 * change is booked to. The structs gather the choices for one edit and own nothing: their texts,
 * spans and property sets must outlive the call.
 */
#pragma once

#include "networks/parcels/ledger.h"

// The work of IParcelEditing, which tells what each does.
namespace kelvo::parcels {

// building.cpp
void Build(const Ledger& ledger, const Envelope* area, const Guid& record);
int32_t ReconstructFromSeeds(const Ledger& ledger, const Envelope& area);
// The area is a pointer here and may be null, while ReconstructFromSeeds needs a real one.
void CreateSeeds(const Ledger& ledger, const Envelope* area, const Guid& record);
// Works in place: the row stays and gets the seed as its shape, the seed flag, and nulls for its
// calculated area and misclose.
void ShrinkToSeed(const Ledger& ledger, const Parcels& features);
// A square around the interior point of each part.
Shape SeedIn(const Shape& polygon);

// reshaping.cpp
void Merge(const Ledger& ledger, const Parcels& named, const Guid& record, std::string_view targetClass,
           const Guid& into, int32_t areaUnit, IPropertySet* overrides);
void Clip(const Ledger& ledger, const Parcels& named, const Guid& record, const Parcels& clippers, const Shape* clipper,
          int32_t option, int32_t areaUnit);
void TransferParcel(const Ledger& ledger, const ParcelReference& named, const Parcels& sources, const Parcels& targets,
                    const Guid& record, int32_t areaUnit);

// completing.cpp
// Gives the current parcels the lines, points and measures that they lack, as polygons from elsewhere do. True when it
// had to.
bool CompleteParcels(const Ledger& ledger);

// copying.cpp
struct LineCopy {
  bool retireParents, lineAttributes, polygonAttributes;
  std::string_view targetClass;
  int32_t subtype;
  IPropertySet* overrides;
};
struct Duplication {
  std::string_view targetClass;
  int32_t subtype, count;
  std::string_view updateField;
  int32_t start, increment;
  std::span<const FieldMapEntry> fields;
};
void CopyLinesToParcelType(const Ledger& ledger, const Parcels& named, const Guid& record, const LineCopy& how);
void DuplicateParcels(const Ledger& ledger, const Parcels& named, const Guid& record, const Duplication& how);
void ChangeParcelType(const Ledger& ledger, const Parcels& named, std::string_view targetClass, int32_t subtype);

// records.cpp
void AssignFeaturesToRecord(const Ledger& ledger, const Parcels& named, const Guid& record, bool retired);
// Rewrites both columns, that of the creating and that of the retiring record, before the row of
// the source may be deleted.
void ReassignFeaturesToRecord(const Ledger& ledger, const Guid& source, const Guid& target, bool deleteSource);
// Features already in the wanted state are skipped, so a retired parcel keeps the record that
// retired it first.
void UpdateParcelHistory(const Ledger& ledger, const Parcels& named, bool historic, const Guid& record);
// Removes the rows of the parcels themselves, where UpdateParcelHistory only marks them.
void DeleteParcels(const Ledger& ledger, const Parcels& named);

// adjustment.cpp
void AnalyzeByLeastSquares(const Ledger& ledger, const Parcels* named, int32_t type, double convergence);

// moving.cpp
struct PointChoice {
  std::span<const Guid> points;
  Guid preserve, location;
  IPropertySet* overrides;
  bool removeLines, preview;
};
void ApplyLeastSquares(const Ledger& ledger, double movement, bool updateAttributes);
void MergeParcelPoints(const Ledger& ledger, const PointChoice& how, PointMerge* result);

// lines.cpp
void SetParcelLineLabelPositions(const Ledger& ledger, const Parcels& named);
void SplitLines(const Ledger& ledger, std::string_view polygons, std::span<const int64_t> parents, Shape cutters,
                const Guid& record);

}  // namespace kelvo::parcels
