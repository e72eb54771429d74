#pragma once

#include "networks/network/tables.h"

// Rows that stand for several units, as a cable does for its strands. See INetwork::Divide and Combine.
namespace kelvo::network {

struct Units {
  int32_t first = -1, last = -1;

  bool IsGiven() const { return first >= 0 && first <= last; }
  bool Contains(const Units& other) const { return first <= other.first && other.last <= last; }
  bool Meets(const Units& other) const { return first <= other.last && other.first <= last; }
  int64_t Count() const { return int64_t{last} - first + 1; }
  friend bool operator==(const Units&, const Units&) = default;
};

inline Units UnitsOf(const AssociationEnd& end) { return {end.firstUnit, end.lastUnit}; }
inline Units UnitsOf(IRow* row) { return {NumberOf(row, kFirstUnit), NumberOf(row, kLastUnit)}; }

// A row of a source with the units that it stands for.
struct Group {
  Row row;
  int32_t sourceId;
  Guid id;
  Units units;
};

std::vector<Guid> Divide(const Tables& tables, int32_t sourceId, const Guid& id, std::span<const int32_t> counts,
                         const MayEditRow& mayCut, std::vector<Guid>* connectedEdges);
// Gives the rows that went.
std::vector<Guid> Combine(const Tables& tables, int32_t sourceId, std::span<const Guid> ids);

// Throws E_INVALIDARG where the end names units that its feature does not have.
void CheckUnitsOf(const AssociationEnd& end, IRow* feature);

// An association at a row that has become `parts` goes to those that have its units. `held` are the units of an end
// that names none. Gives the rows that it has become.
std::vector<Row> ShareOut(const Tables& tables, IRow* row, const EndColumns& side, std::span<const Group> parts,
                          Units held);
// At an edge's start or end ranges of equal length go unit by unit also where the association names none. So before
// either row is divided or combined, both ends get theirs: else that would lose pairs, or make some up.
void NameBoundUnits(const Tables& tables, const Tables& known, IRow* row);
// The same for an edit that changes the units of the row on that side.
void KeepPairs(const Tables& tables, IRow* row, const EndColumns& side, Units before, Units after);

}  // namespace kelvo::network
