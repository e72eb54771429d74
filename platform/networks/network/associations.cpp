/*
 * Checks, stores, changes and finds the associations of a network, each a row that joins two
 * features of its sources. CheckAssociations and InsertAssociations are separate passes over the
 * same list, and both report through `current` how far they came, so that a caller can name the
 * one that failed. AssociationIn and PutAssociation translate between a row and the struct, and
 * the other functions go through them to read or write the ends. Existence and rules are judged
 * against what Surroundings has read beforehand, so a long list does not cost a feature search for
 * each entry.
 */
#include "networks/network/associations.h"

#include <map>
#include <set>

#include "base/text.h"
#include "json/vocabulary.h"
#include "networks/making.h"
#include "networks/network/edited_rows.h"
#include "networks/network/unit_heirs.h"
#include "networks/network/units.h"

namespace kelvo::network {
namespace {

std::string_view WordFor(AssociationType type) {
  return TextOf(utilityNetworkAssociationTypes, static_cast<int32_t>(type));
}

// Must pass before the other checks: they look up the source of each end without testing whether
// it was found.
void CheckBasics(const Tables& tables, const Association& association) {
  if (!IsValid(association.type)) Reject(E_INVALIDARG, Format("There is no association type %d.", association.type));
  for (const AssociationEnd& end : {association.from, association.to}) {
    if (!tables.FindSource(end.sourceId)) Reject(E_INVALIDARG, Format("The network has no source %d.", end.sourceId));
    if (end.id == kNullGuid) Reject(E_INVALIDARG, "An association needs the global ids of two features.");
  }
}

void CheckNumbers(const Tables& tables, const Association& association) {
  for (const AssociationEnd& end : {association.from, association.to}) {
    tables.CheckTerminal(end.sourceId, end.terminalId);
    // Both numbers at -1 mean the whole row. 3 to 3 is a range of one unit; 5 to 2 is refused, and
    // so is -1 to 4, where only one number is given.
    const bool isWhole = end.firstUnit == -1 && end.lastUnit == -1;
    if (isWhole || (end.firstUnit >= 0 && end.firstUnit <= end.lastUnit)) continue;
    Reject(E_INVALIDARG, Format("The units %d to %d are no range.", end.firstUnit, end.lastUnit));
  }
  const double percent = association.percentAlong.value_or(0);
  // Written as a negation so that NaN, for which both comparisons are false, is refused too. An
  // absent percent passes as 0.
  if (!(percent >= 0 && percent <= 1)) Reject(E_INVALIDARG, "The percent along an edge must lie between 0 and 1.");
}

// What the network knows of the pairs in a list of associations; one search for each table.
class Surroundings {
 public:
  // Groups the feature ids of both ends by source, so that each source table is searched once for
  // the whole list. `tables` is kept by reference and must outlive this object.
  Surroundings(const Tables& tables, std::span<const Association> associations, bool areLate)
      : m_tables(tables), m_areLate(areLate) {
    std::map<int32_t, std::vector<Guid>> named;
    for (const Association& one : associations) {
      for (const AssociationEnd& end : {one.from, one.to}) named[end.sourceId].push_back(end.id);
    }
    for (const auto& [sourceId, ids] : named) {
      // An unknown source is passed over rather than refused, because no association is current
      // yet; CheckBasics refuses it later, when `current` points at the right one.
      if (tables.FindSource(sourceId)) m_features[sourceId] = FindExisting(tables.OpenSource(sourceId), ids);
    }
    if (tables.control->Find(ClassRole::Rules)) ReadRules();
  }

  void Check(const Association& association) const {
    const auto& [type, from, to] = std::tie(association.type, association.from, association.to);
    for (const AssociationEnd& end : {from, to}) {
      // For a late association, a feature that has gone or given up units may have left them to
      // other rows, so neither its existence nor its units can be held against this end.
      if (m_areLate && MayHaveHeirs(m_tables, end)) continue;
      if (!m_features.at(end.sourceId).contains(end.id))
        Reject(E_NOT_FOUND, Format("%s has no feature %s.", NameOf(end), GuidText(end.id)));
      if (end.firstUnit >= 0) CheckUnitsOf(end, FindRow(m_tables.OpenSource(end.sourceId), end.id));
    }
    if (m_rules.empty() || m_rules.contains({type, from.sourceId, to.sourceId})) return;
    // Connectivity has no direction: a rule from source 1 to source 2 also allows 2 to 1. For the
    // other types that pair needs a rule of its own.
    if (type == AssociationType::Connectivity && m_rules.contains({type, to.sourceId, from.sourceId})) return;
    Reject(E_INVALIDARG, Format("No rule allows %s from %s to %s.", WordFor(type), NameOf(from), NameOf(to)));
  }

 private:
  const String& NameOf(const AssociationEnd& end) const { return m_tables.FindSource(end.sourceId)->name; }

  void ReadRules() {
    ForEachRow(m_tables.Open(ClassRole::Rules), {}, [&](IRow* row) {
      m_rules.emplace(static_cast<AssociationType>(NumberOf(row, kType)), NumberOf(row, kFrom.source),
                      NumberOf(row, kTo.source));
    });
  }

  const Tables& m_tables;
  const bool m_areLate;
  std::map<int32_t, GuidSet> m_features;
  std::set<std::tuple<AssociationType, int32_t, int32_t>> m_rules;
};

// Units are not compared, so several stored associations that join the same two features by
// different units all match one name. For connectivity, a stored A to B also matches B to A.
bool HasSameEnds(const Association& stored, const Association& named) {
  const auto same = [](const AssociationEnd& a, const AssociationEnd& b) {
    return a.id == b.id && a.sourceId == b.sourceId && a.terminalId == b.terminalId;
  };
  const bool isReversed =
      named.type == AssociationType::Connectivity && same(stored.from, named.to) && same(stored.to, named.from);
  return stored.type == named.type && (isReversed || (same(stored.from, named.from) && same(stored.to, named.to)));
}

}  // namespace

Association AssociationIn(IRow* row) {
  Association association{.id = GlobalIdOf(row), .type = static_cast<AssociationType>(NumberOf(row, kType))};
  for (const EndColumns& columns : kEnds) {
    association.*columns.end = {GuidIn(row, columns.feature), NumberOf(row, columns.source),
                                NumberOf(row, columns.terminal), NumberOf(row, columns.firstUnit),
                                NumberOf(row, columns.lastUnit)};
  }
  association.contentVisible = NumberOf(row, kContentVisible) > 0;
  // A null column leaves the percent unset, which keeps "not given" apart from 0, the start of the
  // edge.
  if (const Variant percent = ValueIn(row, kPercentAlong); !percent.IsNothing())
    association.percentAlong = percent.Number();
  return association;
}

// Writes all but the global id: InsertAssociations sets that itself, and an update must leave it
// alone.
void PutAssociation(IRow* row, const Association& association) {
  PutNumber(row, kType, static_cast<int32_t>(association.type));
  for (const EndColumns& columns : kEnds) {
    const AssociationEnd& end = association.*columns.end;
    PutInto(row, columns.feature, GuidText(end.id));
    PutNumber(row, columns.source, end.sourceId);
    PutNumber(row, columns.terminal, end.terminalId);
    PutNumber(row, columns.firstUnit, end.firstUnit);
    PutNumber(row, columns.lastUnit, end.lastUnit);
  }
  PutNumber(row, kContentVisible, association.contentVisible);
  // An absent percent is written as an empty value, not skipped. InsertAssociations uses one row
  // for the whole list, and would otherwise hand the percent of one association on to the next.
  PutInto(row, kPercentAlong, association.percentAlong ? Variant(*association.percentAlong) : Variant());
}

// Throws at the first association that fails, with its index left in `current`; after success
// `current` equals the size of the list. The checks go from cheap to costly, and the basic level
// reads no features or rules at all.
void CheckAssociations(const Tables& tables, std::span<const Association> associations, Check check, size_t* current) {
  std::optional<Surroundings> surroundings;
  if (check != Check::Basic) surroundings.emplace(tables, associations, check == Check::OfLateOne);
  for (*current = 0; *current < associations.size(); ++*current) {
    const Association& association = associations[*current];
    CheckBasics(tables, association);
    if (!surroundings) continue;
    CheckNumbers(tables, association);
    surroundings->Check(association);
  }
}

// Checks nothing itself. The object ids come back in the order of the list, one for each
// association, whether its global id was given or made here.
std::vector<int64_t> InsertAssociations(const Tables& tables, std::span<const Association> associations,
                                        size_t* current) {
  const ComPtr<ITable> table = tables.Open(ClassRole::Associations);
  const ComPtr<IInsertCursor> cursor = table->OpenInsert(false);
  const Row row = table->CreateRow();
  std::vector<int64_t> objectIds(associations.size());
  for (*current = 0; *current < associations.size(); ++*current) {
    const Association& association = associations[*current];
    PutAssociation(row, association);
    PutInto(row, kGlobalIdColumn, GuidText(association.id == kNullGuid ? NewGuid() : association.id));
    objectIds[*current] = cursor->Insert(row);
  }
  return objectIds;
}

void UpdateAssociation(const Tables& tables, const Guid& id, IPropertySet* attributes) {
  const Row row = FindRow(tables.Open(ClassRole::Associations), id);
  if (!row) Reject(E_NOT_FOUND, Format("There is no association %s.", GuidText(id)));
  // The changes are laid over the stored association and the whole is checked again, before
  // anything is put into the row. A failure therefore leaves the stored row untouched.
  Association association = AssociationIn(row);
  ReadChangeableColumns(attributes, &association);
  CheckNumbers(tables, association);
  PutAssociation(row, association);
  row->Store();
}

// Gathers the candidates for the whole list first, by id or by feature, and then matches each name
// in memory. One name may match several rows, and all of them are returned; a single name without
// a match fails the whole call.
IdSet FindAssociations(const Tables& tables, std::span<const Association> associations) {
  const ComPtr<ITable> table = tables.Open(ClassRole::Associations);
  std::vector<Guid> ids, features;
  for (const Association& named : associations) {
    if (named.id != kNullGuid) ids.push_back(named.id);
    if (named.id == kNullGuid) features.insert(features.end(), {named.from.id, named.to.id});
  }
  std::map<Guid, int64_t> byId;
  std::multimap<Guid, Row> byFrom;
  for (const Row& row : RowsWith(table, kGlobalIdColumn, ids)) byId[GlobalIdOf(row)] = row->Id();
  // The search is by the stored `from` end, but with the features of both named ends. Connectivity
  // named as A to B may be stored as B to A, and is then found under B.
  for (const Row& row : RowsWith(table, kFrom.feature, features)) byFrom.emplace(GuidIn(row, kFrom.feature), row);

  IdSet found;
  for (const Association& named : associations) {
    std::vector<int64_t> matches;
    if (const auto stored = byId.find(named.id); stored != byId.end()) matches.push_back(stored->second);
    for (const Guid& feature : {named.from.id, named.to.id}) {
      const auto [first, last] = byFrom.equal_range(feature);
      // A name with an id is settled by that id alone; its ends are not looked at.
      for (auto one = first; named.id == kNullGuid && one != last; ++one) {
        if (HasSameEnds(AssociationIn(one->second), named)) matches.push_back(one->second->Id());
      }
    }
    if (matches.empty()) {
      Reject(E_NO_SUCH_ROW, named.id != kNullGuid ? Format("There is no association %s.", GuidText(named.id))
                                                  : Format("There is no such association of %s and %s.",
                                                           GuidText(named.from.id), GuidText(named.to.id)));
    }
    found.AddAll(matches);
  }
  return found;
}

}  // namespace kelvo::network
