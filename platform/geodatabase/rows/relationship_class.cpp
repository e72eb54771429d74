#include "geodatabase/rows/relationship_class.h"

#include <algorithm>
#include <unordered_map>

#include "geodatabase/each_row.h"
#include "geodatabase/store/table_object.h"
#include "sql/expression.h"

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

String KeyOf(const Cell& cell) { return cell.kind == Cell::Int ? std::to_string(cell.i) : String(cell.View()); }

// A side without history has one state only, and must not keep the other side from being read at a past moment.
ComPtr<Table> OpenHop(Workspace& workspace, int32_t dataset) {
  ComPtr<Table> table = workspace.OpenTable(dataset);
  if (workspace.State().IsPast() && table->Info()->registration == Registration::NotVersioned) {
    table = workspace.GetStore().At({})->OpenTable(dataset);
  }
  return table;
}

Reached Cross(Workspace& workspace, const Hop& hop, const Reached& reached) {
  const ComPtr<Table> table = OpenHop(workspace, hop.dataset);
  const TableInfoPtr info = table->Info();
  const String& objectId = info->fields[info->objectId].name;
  const String &in = hop.in.empty() ? objectId : hop.in, &out = hop.out.empty() ? objectId : hop.out;
  QueryFilter filter;
  filter.subFields = in == out ? QuoteName(in) : QuoteName(in) + ", " + QuoteName(out);
  filter.keyField = in;
  for (const auto& [key, sources] : reached) filter.keys.push_back(key);
  const ComPtr<ICursor> rows = table->Search(filter);

  const int inColumn = rows->Find(in), outColumn = rows->Find(out);
  Reached next;
  ForEachRow(*rows, [&](const Cell* row) {
    const auto from = reached.find(KeyOf(row[inColumn]));
    if (from == reached.end() || row[outColumn].IsNull()) return;
    std::vector<int64_t>& sources = next[KeyOf(row[outColumn])];
    sources.insert(sources.end(), from->second.begin(), from->second.end());
  });
  return next;
}

IdPairs FindPairs(Workspace& workspace, std::span<const Hop> hops, const IdSet& ids) {
  Reached reached;
  for (int64_t id : ids) reached[std::to_string(id)] = {id};
  for (const Hop& hop : hops) {
    if (!reached.empty()) reached = Cross(workspace, hop, reached);
  }
  IdPairs pairs;
  for (const auto& [id, sources] : reached) {
    for (int64_t source : sources) pairs.emplace_back(source, LeadingInteger(id));
  }
  std::sort(pairs.begin(), pairs.end());
  pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
  return pairs;
}

// IRelationshipClass on a class that has IDataset done.
template <class Dataset>
class RelationshipClass final : public Dataset {
 public:
  RelationshipClass(Workspace& workspace, const DatasetEntryPtr& entry)
      : Dataset(workspace, entry), m_info(*entry->relationship) {}

  const RelationshipInfo& Relationship() noexcept override { return m_info; }
  ComPtr<ITable> GetOriginClass() override { return this->Owner().OpenTable(m_info.origin); }
  ComPtr<ITable> GetDestinationClass() override { return this->Owner().OpenTable(m_info.destination); }

  ComPtr<ICursor> Related(const IdSet& ids, Role role, QueryFilter filter) override {
    IdSet related;
    for (const auto& [source, id] : Pairs(ids, role)) {
      if (!filter.ids || filter.ids->Contains(id)) related.Add(id);
    }
    filter.ids = std::move(related);
    return OpenHop(this->Owner(), role == Role::Origin ? m_info.destination : m_info.origin)->Search(filter, false);
  }

  IdPairs Pairs(const IdSet& ids, Role role) override {
    if (role != Role::Origin && role != Role::Destination) Fail(E_INVALIDARG);
    return FindPairs(this->Owner(), HopsFrom(role, m_info, *this->Entry()), ids);
  }

 private:
  const RelationshipInfo m_info;
};

// It is an IDataset twice; the second leads to the table's.
class LinkTable : public Object<Table, IRelationshipClass> {
 public:
  LinkTable(Workspace& workspace, const DatasetEntryPtr& entry) : Object<Table, IRelationshipClass>(workspace, entry) {}

  const String& Name() noexcept override { return Table::Name(); }
  DatasetType Type() noexcept override { return Table::Type(); }
  int32_t Id() noexcept override { return Table::Id(); }
  const Guid& CatalogId() noexcept override { return Table::CatalogId(); }
  bool IsSame(IDataset* other) noexcept override { return Table::IsSame(other); }
  ComPtr<IWorkspace> GetWorkspace() override { return Table::GetWorkspace(); }
  ComPtr<IFeatureDataset> GetParent() override { return Table::GetParent(); }
  ComPtr<ISpatialReference> GetSpatialReference() override { return Table::GetSpatialReference(); }
  Envelope GetExtent() override { return Table::GetExtent(); }
  void Describe(const DescribeOptions& options, IJSONObject* out) override { Table::Describe(options, out); }
};

}  // namespace

ComPtr<IDataset> MakeRelationshipClass(Workspace& workspace, const DatasetEntryPtr& entry) {
  if (entry->table) return query<IDataset>(Make<RelationshipClass<LinkTable>>(workspace, entry));
  return Make<RelationshipClass<DatasetObject<IRelationshipClass>>>(workspace, entry);
}

}  // namespace kelvo
