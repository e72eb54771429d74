#include "networks/network/units.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/deadline.h"
#include "base/text.h"
#include "networks/network/associations.h"

namespace kelvo::network {
namespace {

void SetUnits(AssociationEnd* end, Units units) {
  std::tie(end->firstUnit, end->lastUnit) = std::tie(units.first, units.last);
}

void StoreUnits(IRow* row, Units units) {
  PutNumber(row, kFirstUnit, units.first);
  PutNumber(row, kLastUnit, units.last);
  row->Store();
}

void Store(IRow* row, const Association& association) {
  PutAssociation(row, association);
  row->Store();
}

Group FindGroup(const Tables& tables, int32_t sourceId, const Guid& id) {
  const ComPtr<ITable> table = tables.OpenSource(sourceId);
  const Fields& fields = table->Info()->fields;
  if (fields.Find(kFirstUnit) < 0 || fields.Find(kLastUnit) < 0) {
    Reject(E_INVALIDARG, Format("The rows of %s have no units.", table->Name()));
  }
  const Row row = FindRow(table, id);
  if (!row) Reject(E_NOT_FOUND, Format("%s has no feature %s.", table->Name(), GuidText(id)));
  if (!UnitsOf(row).IsGiven()) Reject(E_INVALIDARG, Format("%s has no range of units.", GuidText(id)));
  return {row, sourceId, id, UnitsOf(row)};
}

std::vector<Row> AssociationsAt(ITable* associations, const EndColumns& side, const Group& group) {
  return RowsNaming(associations, side.source, side.feature, group.sourceId, group.id);
}

// Ranges of equal length go unit by unit, which says more than that they are bound.
bool ArePaired(Units here, Units there) { return here.Count() > 1 && here.Count() == there.Count(); }

const EndColumns& Opposite(const EndColumns& side) { return side.end == kFrom.end ? kTo : kFrom; }

// Stores an association that binds all units of the one end to all of the other. Where its ranges are of equal length
// it would pass for one that goes unit by unit: then it does without its own where that means the same, or becomes two.
// At an edge's start or end it does not mean the same (see NameBoundUnits). Gives the rows.
std::vector<Row> StoreUnpaired(IRow* row, Association association, const EndColumns& side, Units ofFeature) {
  AssociationEnd& here = association.*side.end;
  const bool isPaired = ArePaired(UnitsOf(here), UnitsOf(association.*Opposite(side).end));
  if (isPaired && association.type < AssociationType::EdgeStart && UnitsOf(here) == ofFeature) {
    SetUnits(&here, {});
  } else if (isPaired) {
    const int32_t last = std::exchange(here.lastUnit, here.firstUnit);
    const Row rest = CopyOf(row);
    Store(row, association);
    SetUnits(&here, {here.firstUnit + 1, last});
    Store(rest, association);
    return {row, rest};
  }
  Store(row, association);
  return {row};
}

// Of an edge that the association binds unit by unit at its start or end. None for others.
Units UnitsOfPairedEdge(const Tables& tables, const Association& association) {
  const auto& [from, to] = std::tie(association.from, association.to);
  const bool isLoop = to.sourceId == from.sourceId && to.id == from.id;
  if (association.type < AssociationType::EdgeStart || isLoop || !ArePaired(UnitsOf(from), UnitsOf(to))) return {};
  const Row edge = FindRow(tables.OpenSource(to.sourceId), to.id);
  return edge ? UnitsOf(edge) : Units();
}

// With the ranges of both rows where it names none, if it binds the units of an edge at its start or end.
// One that `known` has not is new since, and has its own.
Association WithUnitsAtEdge(const Tables& tables, const Tables& known, const Association& association) {
  if (association.type < AssociationType::EdgeStart) return association;
  Association named = association;
  for (const EndColumns& side : kEnds) {
    AssociationEnd& end = named.*side.end;
    Row feature = FindRow(known.OpenSource(end.sourceId), end.id);
    if (!feature && &known != &tables) feature = FindRow(tables.OpenSource(end.sourceId), end.id);
    if (!feature || !UnitsOf(feature).IsGiven()) return association;
    if (!UnitsOf(end).IsGiven()) SetUnits(&end, UnitsOf(feature));
  }
  return named;
}

class Division {
 public:
  Division(const Tables& tables, const MayEditRow& mayCut, std::vector<Guid>* connectedEdges)
      : m_tables(tables),
        m_associations(tables.Open(ClassRole::Associations)),
        m_mayCut(mayCut),
        m_connectedEdges(connectedEdges) {}

  // `starts` has the first unit of every part but the first.
  std::vector<Guid> Run(const Group& whole, const std::set<int32_t>& starts) {
    const std::vector<Group> parts = MakeParts(whole, starts);
    for (const EndColumns& side : kEnds) {
      for (const Row& row : AssociationsAt(m_associations, side, whole)) {
        NameBoundUnits(m_tables, m_tables, row);
        ShareOut(row, side, parts);
      }
    }
    StoreUnits(parts.front().row, parts.front().units);
    for (const auto& [edge, cuts] : m_edgeCuts) {
      const Group group = FindGroup(m_tables, edge.first, edge.second);
      if (!m_mayCut(m_tables.FindSource(group.sourceId)->classId, group.row->Id())) {
        Reject(E_ACCESSDENIED, "A connected edge would have to be divided too, and may not be edited.");
      }
      const std::vector<Guid> pieces = Division(m_tables, m_mayCut, nullptr).Run(group, cuts);
      m_connectedEdges->insert(m_connectedEdges->end(), pieces.begin(), pieces.end());
    }
    std::vector<Guid> ids;
    for (const Group& part : parts) ids.push_back(part.id);
    return ids;
  }

  // The first part that it reaches keeps the row. Ranges of equal length go unit by unit, so both are cut. `held` are
  // the units of an end that names none, if they may be others than those of the parts. Gives the rows that the
  // association has become.
  std::vector<Row> ShareOut(IRow* row, const EndColumns& side, std::span<const Group> parts, Units held = {}) {
    const Association original = AssociationIn(row);
    const bool cutsEdges = m_connectedEdges && side.end == kFrom.end;
    const Units ofEdge = cutsEdges ? UnitsOfPairedEdge(m_tables, original) : Units();
    const Units named = UnitsOf(original.*side.end), there = UnitsOf(original.*Opposite(side).end);
    const Units here = named.IsGiven() ? named : held;
    std::vector<Row> shares;
    for (const Group& part : parts) {
      const Units shared = {std::max(here.first, part.units.first), std::min(here.last, part.units.last)};
      if (here.IsGiven() && !shared.IsGiven()) continue;
      Association share = original;
      AssociationEnd& far = share.*Opposite(side).end;
      (share.*side.end).id = part.id;
      if (named.IsGiven() || (here.IsGiven() && shared != part.units)) SetUnits(&(share.*side.end), shared);
      const bool goesByUnit = named.IsGiven() && there.IsGiven() && here.Count() == there.Count();
      if (goesByUnit)
        SetUnits(&far, {there.first + (shared.first - here.first), there.last - (here.last - shared.last)});
      if (!shares.empty() && far.firstUnit > ofEdge.first && far.firstUnit <= ofEdge.last) {
        m_edgeCuts[{far.sourceId, far.id}].insert(far.firstUnit);
      }
      Row stored = shares.empty() ? Row(row) : CopyOf(row);
      if (goesByUnit) Store(stored, share);
      std::ranges::move(goesByUnit ? std::vector{stored} : StoreUnpaired(stored, share, side, part.units),
                        std::back_inserter(shares));
    }
    return shares;
  }

 private:
  static std::vector<Group> MakeParts(const Group& whole, const std::set<int32_t>& starts) {
    std::vector<Group> parts = {whole};
    for (const int32_t start : starts) {
      parts.back().units.last = start - 1;
      parts.push_back({CopyOf(whole.row), whole.sourceId, {}, {start, whole.units.last}});
    }
    for (Group& part : parts) {
      // The first keeps all units until the others have taken over their associations.
      if (&part != &parts.front()) StoreUnits(part.row, part.units);
      part.id = GlobalIdOf(part.row);
    }
    return parts;
  }

  const Tables& m_tables;
  const ComPtr<ITable> m_associations;
  const MayEditRow& m_mayCut;
  // Null while an edge is divided, which takes no further edges along.
  std::vector<Guid>* const m_connectedEdges;
  std::map<std::pair<int32_t, Guid>, std::set<int32_t>> m_edgeCuts;
};

// An association of one of the rows that are combined. One that held for the whole row has been given its units.
struct Share {
  Row row;
  Association association;
  bool wasWhole = false;

  bool IsPaired() const { return !wasWhole && ArePaired(UnitsOf(association.from), UnitsOf(association.to)); }
  // One unit on each side is a pair, whatever is said.
  bool GoesByUnit() const {
    const int64_t here = UnitsOf(association.from).Count(), there = UnitsOf(association.to).Count();
    return here == there && (here == 1 || !wasWhole);
  }
};

// Makes one of two shares that continue each other, as a division leaves them.
bool Extend(Share* earlier, const Share& later, const EndColumns& side) {
  Share joined{earlier->row, earlier->association};
  const Association& next = later.association;
  AssociationEnd &here = joined.association.*side.end, &far = joined.association.*Opposite(side).end;
  const AssociationEnd &nextHere = next.*side.end, &nextFar = next.*Opposite(side).end;
  const bool goesOn = UnitsOf(far).IsGiven() && int64_t{far.lastUnit} + 1 == nextFar.firstUnit &&
                      earlier->GoesByUnit() && later.GoesByUnit();
  joined.wasWhole = !goesOn && earlier->wasWhole && later.wasWhole;
  const auto facts = [](const Association& one) {
    return std::tie(one.type, one.contentVisible, one.percentAlong, one.from.sourceId, one.from.id, one.from.terminalId,
                    one.to.sourceId, one.to.id, one.to.terminalId);
  };
  if (facts(joined.association) != facts(next) || int64_t{here.lastUnit} + 1 != nextHere.firstUnit) return false;
  if (!goesOn && UnitsOf(far) != UnitsOf(nextFar)) return false;
  here.lastUnit = nextHere.lastUnit;
  far.lastUnit = nextFar.lastUnit;
  // Two that lead to the same units are one only if no pairing is lost or made up by that.
  if (!goesOn && (earlier->IsPaired() || later.IsPaired() || joined.IsPaired())) return false;
  *earlier = std::move(joined);
  return true;
}

// `parts` by ascending units. Only shares that meet where two parts did are joined.
void GatherAssociations(ITable* associations, const EndColumns& side, std::span<const Group> parts,
                        const Group& whole) {
  std::vector<Share> shares;
  for (const Group& part : parts) {
    for (const Row& row : AssociationsAt(associations, side, part)) {
      CheckDeadline();
      Share share{row, AssociationIn(row)};
      AssociationEnd& here = share.association.*side.end;
      here.id = whole.id;
      share.wasWhole = !UnitsOf(here).IsGiven();
      if (share.wasWhole) SetUnits(&here, part.units);
      const auto takesIt = [&](Share& earlier) { return Extend(&earlier, share, side); };
      if (here.firstUnit == part.units.first && std::ranges::any_of(shares, takesIt)) {
        row->Delete();
      } else {
        shares.push_back(std::move(share));
      }
    }
  }
  for (Share& share : shares) {
    AssociationEnd& here = share.association.*side.end;
    if (share.wasWhole && UnitsOf(here) == whole.units) SetUnits(&here, {});
    if (share.wasWhole) {
      StoreUnpaired(share.row, share.association, side, whole.units);
    } else {
      Store(share.row, share.association);
    }
  }
}

// Of two at one terminal the later goes with its feature.
void GatherSubnetworkSources(ITable* subnetworks, int32_t sourceId, std::span<const Guid> ids) {
  std::set<int32_t> terminals;
  for (const Guid& id : ids) {
    for (const Row& row : RowsNaming(subnetworks, kSourceId, kFeatureId, sourceId, id)) {
      if (!terminals.insert(NumberOf(row, kTerminalId)).second || id == ids.front()) continue;
      PutInto(row, kFeatureId, GuidText(ids.front()));
      row->Store();
    }
  }
}

}  // namespace

void NameBoundUnits(const Tables& tables, const Tables& known, IRow* row) {
  const Association present = AssociationIn(row), named = WithUnitsAtEdge(tables, known, present);
  if (named.from != present.from || named.to != present.to) Store(row, named);
}

void KeepPairs(const Tables& tables, IRow* row, const EndColumns& side, Units before, Units after) {
  Association association = AssociationIn(row);
  if (association.type < AssociationType::EdgeStart || UnitsOf(association.*side.end).IsGiven()) return;
  SetUnits(&(association.*side.end), before);
  association = WithUnitsAtEdge(tables, tables, association);
  const Units there = UnitsOf(association.*Opposite(side).end);
  if (ArePaired(before, there) || ArePaired(after, there)) Store(row, association);
}

std::vector<Row> ShareOut(const Tables& tables, IRow* row, const EndColumns& side, std::span<const Group> parts,
                          Units held) {
  return Division(tables, {}, nullptr).ShareOut(row, side, parts, held);
}

std::vector<Guid> Divide(const Tables& tables, int32_t sourceId, const Guid& id, std::span<const int32_t> counts,
                         const MayEditRow& mayCut, std::vector<Guid>* connectedEdges) {
  const Group whole = FindGroup(tables, sourceId, id);
  std::set<int32_t> starts;
  int64_t sum = 0;
  for (const int32_t count : counts) {
    if (count < 1) Reject(E_INVALIDARG, "Each part needs at least one unit.");
    if (sum > 0 && sum < whole.units.Count()) starts.insert(static_cast<int32_t>(whole.units.first + sum));
    sum += count;
  }
  if (sum != whole.units.Count()) {
    Reject(E_INVALIDARG,
           Format("%s has %d units, but the parts add up to %d.", GuidText(id), whole.units.Count(), sum));
  }
  return Division(tables, mayCut, connectedEdges).Run(whole, starts);
}

std::vector<Guid> Combine(const Tables& tables, int32_t sourceId, std::span<const Guid> ids) {
  if (ids.size() < 2) Reject(E_INVALIDARG, "It takes two features or more to combine them.");
  std::vector<Group> parts;
  for (const Guid& id : ids) parts.push_back(FindGroup(tables, sourceId, id));
  Group whole = parts.front();
  std::ranges::sort(parts, {}, [](const Group& part) { return part.units.first; });
  for (size_t i = 1; i < parts.size(); ++i) {
    const Units &before = parts[i - 1].units, &after = parts[i].units;
    if (int64_t{before.last} + 1 == after.first) continue;
    Reject(E_INVALIDARG,
           Format("The units %d to %d and %d to %d do not join.", before.first, before.last, after.first, after.last));
  }
  const ComPtr<ITable> associations = tables.Open(ClassRole::Associations);
  for (const Group& part : parts) {
    for (const EndColumns& side : kEnds) {
      for (const Row& row : AssociationsAt(associations, side, part)) NameBoundUnits(tables, tables, row);
    }
  }
  whole.units = {parts.front().units.first, parts.back().units.last};
  StoreUnits(whole.row, whole.units);
  for (const EndColumns& side : kEnds) GatherAssociations(associations, side, parts, whole);
  if (tables.control->Find(ClassRole::Subnetworks))
    GatherSubnetworkSources(tables.Open(ClassRole::Subnetworks), sourceId, ids);
  for (const Group& part : parts) {
    if (part.id != whole.id) part.row->Delete();
  }
  return {ids.begin() + 1, ids.end()};
}

void CheckUnitsOf(const AssociationEnd& end, IRow* feature) {
  const Units wanted = UnitsOf(end), present = UnitsOf(feature);
  if (!wanted.IsGiven() || !present.IsGiven() || present.Contains(wanted)) return;
  Reject(E_INVALIDARG, Format("%s has the units %d to %d, not %d to %d.", GuidText(end.id), present.first, present.last,
                              wanted.first, wanted.last));
}

}  // namespace kelvo::network
