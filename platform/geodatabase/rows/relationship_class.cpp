/*
 * Finds which rows of two classes are related by walking from table to table over key fields.
 * HopsFrom lays out the way, Cross takes all keys over one table with a single search, and
 * FindPairs repeats this until the keys are the object ids of the far side. Pairs returns the
 * result as it is, and Related uses it to limit a search there.
 */
#include <algorithm>
#include <unordered_map>

#include "geodatabase/each_row.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {
namespace {

using IdPairs = std::vector<std::pair<int64_t, int64_t>>;
// For each key that a walk has reached, the rows from which it set out.
using Reached = std::unordered_map<String, std::vector<int64_t>>;

// A table on the way from one side to the other: entered by one field, left by another. Empty is the object id.
struct Hop {
  int32_t dataset;
  String in, out;
};

// Two hops when the destination holds the foreign key, three when the relationship has a table of
// its own. From the origin without such a table: origin by id to originKey, then destination by
// originForeignKey to id. From the destination the same way is walked backwards, so each hop also
// swaps its entry and exit.
std::vector<Hop> HopsFrom(Role role, const RelationshipInfo& info, const DatasetEntry& own) {
  std::vector<Hop> hops = {{info.origin, "", info.originKey}};
  if (own.table) hops.push_back({own.id, info.originForeignKey, info.destinationForeignKey});
  hops.push_back({info.destination, own.table ? info.destinationKey : info.originForeignKey, ""});
  if (role == Role::Destination) {
    std::reverse(hops.begin(), hops.end());
    for (Hop& hop : hops) std::swap(hop.in, hop.out);
  }
  return hops;
}

// Makes an integer 7 and a text "7" the same key, so the two sides may store it in different
// types.
String KeyOf(const Cell& cell) { return cell.kind == Cell::Int ? std::to_string(cell.i) : String(cell.View()); }

// A side without history has one state only, and must not keep the other side from being read at a past moment.
ComPtr<ITable> OpenHop(IWorkspace& workspace, int32_t dataset) {
  ComPtr<ITable> table = workspace.OpenTable(dataset);
  if (workspace.State().IsPast() && table->Info()->registration == Registration::NotVersioned) {
    table = workspace.GetStore().At({})->OpenTable(dataset);
  }
  return table;
}

Reached Cross(IWorkspace& workspace, const Hop& hop, const Reached& reached) {
  const ComPtr<ITable> table = OpenHop(workspace, hop.dataset);
  const TableInfoPtr info = table->Info();
  const String& objectId = info->fields[info->objectId].name;
  const String &in = hop.in.empty() ? objectId : hop.in, &out = hop.out.empty() ? objectId : hop.out;
  QueryFilter filter;
  // A hop can enter and leave by one field, which is then asked for once.
  filter.subFields = in == out ? QuoteName(in) : QuoteName(in) + ", " + QuoteName(out);
  filter.keyField = in;
  for (const auto& [key, sources] : reached) filter.keys.push_back(key);
  const ComPtr<ICursor> rows = table->Search(filter);

  const int inColumn = rows->Find(in), outColumn = rows->Find(out);
  Reached next;
  ForEachRow(*rows, [&](const Cell* row) {
    const auto from = reached.find(KeyOf(row[inColumn]));
    // A row whose key text is not among those sought is passed over, and a null on the way out
    // leads nowhere.
    if (from == reached.end() || row[outColumn].IsNull()) return;
    std::vector<int64_t>& sources = next[KeyOf(row[outColumn])];
    // Several rows may lead to one key, so the same source can be added twice; FindPairs removes
    // the repeats.
    sources.insert(sources.end(), from->second.begin(), from->second.end());
  });
  return next;
}

IdPairs FindPairs(IWorkspace& workspace, std::span<const Hop> hops, const IdSet& ids) {
  Reached reached;
  // At the start each id is reached from itself alone.
  for (int64_t id : ids) reached[std::to_string(id)] = {id};
  for (const Hop& hop : hops) {
    if (!reached.empty()) reached = Cross(workspace, hop, reached);
  }
  IdPairs pairs;
  for (const auto& [id, sources] : reached) {
    // The last hop leaves by the object id, so the keys are now ids written as text.
    for (int64_t source : sources) pairs.emplace_back(source, LeadingInteger(id));
  }
  // std::unique drops only neighbours, hence the sort. Repeats come about when, for example, two
  // rows of the table between join the same pair.
  std::sort(pairs.begin(), pairs.end());
  pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
  return pairs;
}

}  // namespace

IRelationshipClass::IRelationshipClass(IWorkspace& workspace, const DatasetEntryPtr& entry)
    : Object(workspace, entry), m_info(*entry->relationship) {}

bool IRelationshipClass::Answers(const Guid& iid) {
  // Without a table of its own, the relationship denies the interfaces of a table.
  return Entry()->table || std::ranges::count(ITable::kIids, iid) == 0;
}

ComPtr<ITable> IRelationshipClass::GetOriginClass() { return Owner().OpenTable(m_info.origin); }

ComPtr<ITable> IRelationshipClass::GetDestinationClass() { return Owner().OpenTable(m_info.destination); }

ComPtr<ICursor> IRelationshipClass::Related(const IdSet& ids, Role role, QueryFilter filter) {
  IdSet related;
  for (const auto& [source, id] : Pairs(ids, role)) {
    if (!filter.ids || filter.ids->Contains(id)) related.Add(id);
  }
  // Ids already in the filter were intersected above. If nothing is related, an empty set is put
  // in, not the absence of one.
  filter.ids = std::move(related);
  // The role is that of the given ids, so the rows come from the opposite side.
  return OpenHop(Owner(), role == Role::Origin ? m_info.destination : m_info.origin)->Search(filter, false);
}

IdPairs IRelationshipClass::Pairs(const IdSet& ids, Role role) {
  if (role != Role::Origin && role != Role::Destination) Fail(E_INVALIDARG);
  return FindPairs(Owner(), HopsFrom(role, m_info, *Entry()), ids);
}

}  // namespace kelvo
